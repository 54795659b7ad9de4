#ifndef SPEECH_PORTABLE_MARISA_MARISA_IMAGE_H_
#define SPEECH_PORTABLE_MARISA_MARISA_IMAGE_H_

#include <cstddef>

namespace speech {

// Whether the trie library can use the data without leaving them. It checks sizes only, and then
// follows whatever numbers it finds. False also for images of the older generation.
bool IsSoundMarisaImage(const void* data, size_t size);

}  // namespace speech

#endif  // SPEECH_PORTABLE_MARISA_MARISA_IMAGE_H_
