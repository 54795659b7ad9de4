#include "inputmethod/keyboard/decoder/base/keyboard-layout.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <string>
#include <thread>

#include "testing/typing.h"

namespace keyboard {
namespace decoder {
namespace {

TEST(KeyboardLayoutTest, ComparesWhatDecodersUse) {
  const struct {
    bool equal;
    std::function<void(KeyboardLayout*)> change;
  } kCases[] = {
      {true, [](KeyboardLayout* l) { l->set_name("9key"); }},
      {true, [](KeyboardLayout* l) { l->add_dynamic_keys(); }},
      {true, [](KeyboardLayout* l) { l->mutable_keys(3)->set_exclude_from_decoding(true); }},
      {false, [](KeyboardLayout* l) { l->set_key_height(1); }},
      {false, [](KeyboardLayout* l) { l->set_width(1); }},
      {false, [](KeyboardLayout* l) { l->mutable_keys()->RemoveLast(); }},
      {false, [](KeyboardLayout* l) { l->mutable_keys(3)->set_label("x"); }},
      {false, [](KeyboardLayout* l) { l->mutable_keys(3)->set_height(1); }},
      {false, [](KeyboardLayout* l) { l->mutable_keys(3)->set_x(NAN); }},
  };
  const KeyboardLayout layout = fixtures::QwertyLayout();
  for (const auto& c : kCases) {
    KeyboardLayout changed = layout;
    c.change(&changed);
    EXPECT_EQ(KeyboardLayoutsEqual(layout, changed), c.equal) << &c - kCases;
  }
}

TEST(KeyboardLayoutTest, FindsKeys) {
  KeyboardLayout layout = fixtures::QwertyLayout();
  layout.mutable_keys(1)->set_exclude_from_decoding(true);
  EXPECT_EQ(GetKeyGeometry(layout, 'w'), &layout.keys(1));
  EXPECT_EQ(GetVisibleKeyGeometry(layout, 'w'), nullptr);
  EXPECT_EQ(GetVisibleKeyGeometry(layout, 'E'), nullptr);
  EXPECT_EQ(GetVisibleKeyGeometryAnyCase(layout, 'E'), &layout.keys(2));
  EXPECT_EQ(GetVisibleKeyGeometryAnyCase(layout, 0xC9), &layout.keys(2));  // É
  EXPECT_EQ(FindNearestKey(layout, 150, 75, false)->code(), 'w');
  EXPECT_EQ(FindNearestKey(layout, 150, 75, true)->code(), 'q');  // as near as e
  EXPECT_EQ(FindNearestKey(KeyboardLayout(), 150, 75, true), nullptr);
}

std::string TypedText(const TouchData& data) {
  std::string text;
  for (const TouchPoint& point : data.touch_points()) text += point.tapped_code();
  return text;
}

TEST(KeyboardLayoutTest, TypesWithNoise) {
  KeyboardLayout layout = fixtures::QwertyLayout();
  const TouchData exact = SynthesizeNoisyTouchData("Ab 1", 0, 0, layout);
  EXPECT_EQ(TypedText(exact), "Ab 1");
  EXPECT_EQ(exact.touch_points(0).x(), 100);
  EXPECT_EQ(exact.touch_points(0).y(), 225);
  EXPECT_EQ(exact.touch_points(3).x(), -INFINITY);  // no such key

  const std::string text(4000, 'G');
  TouchData noisy;
  TouchData again;
  for (TouchData* data : {&noisy, &again}) {
    std::thread([&] { *data = SynthesizeNoisyTouchData(text, 0.5, 0.25, layout); }).join();
  }
  EXPECT_EQ(noisy.SerializeAsString(), again.SerializeAsString());
  double x = 0, y = 0, xx = 0, yy = 0, xy = 0;
  for (const TouchPoint& point : noisy.touch_points()) {
    const double dx = point.x() - 500, dy = point.y() - 225;
    x += dx, y += dy, xx += dx * dx, yy += dy * dy, xy += dx * dy;
    const int32_t hit = FindNearestKey(layout, point.x(), point.y(), true)->code();
    EXPECT_EQ(point.tapped_code(), hit == ' ' ? 'G' : std::toupper(hit));
  }
  const double n = text.size();
  EXPECT_NEAR(x / n, 0, 3);
  EXPECT_NEAR(y / n, 0, 1.5);
  EXPECT_NEAR(std::sqrt(xx / n), 50, 2);
  EXPECT_NEAR(std::sqrt(yy / n), 25, 1);
  EXPECT_NEAR(xy / n / 1250, 0, 0.06);
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
