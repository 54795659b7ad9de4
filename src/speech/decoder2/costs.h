#ifndef SPEECH_DECODER2_COSTS_H_
#define SPEECH_DECODER2_COSTS_H_

namespace speech_decoder {

// The cost of an impossible choice, and of no hypothesis at all. Any cost from here on means the
// same.
inline constexpr float kImpossible = 1e20f;

}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_COSTS_H_
