#ifndef TESTING_SYLLABLES_H_
#define TESTING_SYLLABLES_H_

#include <map>
#include <string>
#include <string_view>

#include "inputmethod/keyboard/decoder/fst/proto/syllable-set.pb.h"

namespace fixtures {

// The bytes of a model's "syllables.bin" that start `offset` bytes into a larger file.
std::string SyllableFile(
    const std::map<std::string, keyboard::decoder::fst::SyllableSet>& sets_by_keys, int offset = 0);

}  // namespace fixtures

#endif  // TESTING_SYLLABLES_H_
