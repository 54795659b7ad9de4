/*
 * Checks which keys a layout yields, how far points lie from keys, and which pairs of keys lie in
 * a given direction. Layouts go through Create, which gives null when no key is left to decode,
 * and keys are then addressed by index. The pairs are held against a plain search over the keys'
 * centers.
 */
#include "inputmethod/keyboard/decoder/base/keyboard.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <set>

#include "testing/typing.h"

namespace keyboard {
namespace decoder {
namespace {

TEST(KeyboardTest, LeavesOutKeysThatAreNotDecoded) {
  KeyboardLayout layout;
  EXPECT_EQ(Keyboard::Create(layout), nullptr);
  layout.add_keys()->set_code(0);
  layout.add_keys()->set_code(-5);
  layout.add_keys()->set_code('a');
  layout.mutable_keys(2)->set_exclude_from_decoding(true);
  EXPECT_EQ(Keyboard::Create(layout), nullptr);
  layout.add_keys()->set_code('b');
  layout.add_keys()->set_code('b');
  // A key whose x is NaN still counts, so the size is 2, and a code that occurs twice gives the
  // index of its first key.
  layout.mutable_keys(4)->set_x(NAN);
  const auto keyboard = Keyboard::Create(layout);
  EXPECT_EQ(keyboard->size(), 2);
  EXPECT_EQ(keyboard->GetKeyIndex('b'), 0);
  EXPECT_EQ(keyboard->GetKeyIndex('a'), -1);
}

TEST(KeyboardTest, FindsKeys) {
  const auto keyboard = Keyboard::Create(fixtures::QwertyLayout());
  EXPECT_EQ(keyboard->NearestKeyCode(440, 260), 'f');
  EXPECT_EQ(keyboard->NearestKeyCode(450, 225), 'f');  // half way to g
  const int space = keyboard->GetKeyIndex(' ');
  EXPECT_EQ(keyboard->SquaredDistanceToKey(600, 535, space), 100);  // from its middle line
  EXPECT_EQ(keyboard->SquaredDistanceToKey(660, 525, space), 100);
  EXPECT_EQ(keyboard->SquaredDistanceToKey(340, 525, space), 100);
  EXPECT_EQ(keyboard->Distance(keyboard->GetKeyIndex('q'), keyboard->GetKeyIndex('r')), 300);
}

TEST(KeyboardTest, FindsPairsInDirection) {
  const auto keyboard = Keyboard::Create(fixtures::QwertyLayout());
  std::mt19937 random(1);
  std::uniform_real_distribution<double> angles(-M_PI, M_PI);
  for (int run = 0; run < 200; ++run) {
    const double angle = run == 0 ? M_PI : run == 1 ? -M_PI : angles(random);
    // A multiset, so that a pair that is reported twice counts 2 and fails.
    std::multiset<std::pair<int, int>> found;
    for (const auto& pair : keyboard->KeyPairsInDirection(angle)) {
      found.emplace(pair.from, pair.to);
    }
    for (int from = 0; from < keyboard->size(); ++from) {
      for (int to = 0; to < keyboard->size(); ++to) {
        if (from == to) continue;
        const Point a = keyboard->center(from), b = keyboard->center(to);
        // The remainder closes the gap at half a turn: directions 3.1 and -3.1 differ by 6.2,
        // which becomes about -0.08, not nearly a full turn.
        const double deviation =
            std::abs(std::remainder(std::atan2(b.y - a.y, b.x - a.x) - angle, 2 * M_PI));
        if (std::abs(deviation - M_PI / 4) < 1e-5) continue;  // either answer is right
        EXPECT_EQ(found.count({from, to}), deviation < M_PI / 4 ? 1u : 0u)
            << angle << ": " << from << " to " << to;
      }
    }
  }
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
