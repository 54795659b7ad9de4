#ifndef TESTING_TYPING_H_
#define TESTING_TYPING_H_

#include <string_view>
#include <utility>
#include <vector>

#include "inputmethod/keyboard/decoder/proto/keyboard.pb.h"
#include "inputmethod/keyboard/decoder/proto/touch-points.pb.h"

namespace fixtures {

// The letters "a" to "z" on three rows of keys, 100 wide and 150 high, and a space bar below them.
keyboard::decoder::KeyboardLayout QwertyLayout();

// One tap on the centre of the key of each character; where there is no key, its code says it all.
keyboard::decoder::TouchData Taps(std::string_view text);

// Taps at these places, each on the key nearest to it.
using Places = std::vector<std::pair<float, float>>;  // x and y
keyboard::decoder::TouchData TapsAt(const Places& places);

// One finger that passes these places.
keyboard::decoder::TouchData GestureAlong(const Places& places);

// One finger that goes straight from key to key, from the first one down to the last one up.
keyboard::decoder::TouchData Gesture(std::string_view keys);

}  // namespace fixtures

#endif  // TESTING_TYPING_H_
