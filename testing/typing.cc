/*
 * Makes keyboard touches for tests, all on or measured against the one layout that QwertyLayout
 * builds. Taps and TapsAt give separate ACTION_DOWN points that carry the code of their key.
 * Gesture samples straight lines between keys and leaves it to GestureAlong to turn the places
 * into one stroke. Every point goes through AddPoint, which also sets the time.
 */
#include "testing/typing.h"

#include "inputmethod/keyboard/decoder/base/keyboard.h"
#include "util/utf8/utf8.h"

namespace fixtures {
namespace {

using keyboard::decoder::Key;
using keyboard::decoder::KeyboardLayout;
using keyboard::decoder::TouchAction;
using keyboard::decoder::TouchData;
using keyboard::decoder::TouchPoint;

constexpr int kSamplesPerMove = 4;
constexpr int kMillisPerSample = 20;

void AddKey(char code, float x, float y, float width, KeyboardLayout* layout) {
  Key* key = layout->add_keys();
  key->set_code(code);
  key->set_x(x);
  key->set_y(y);
  key->set_width(width);
  key->set_height(150);
  key->set_label(std::string(1, code));
}

TouchPoint* AddPoint(TouchAction action, float x, float y, TouchData* data) {
  // The time follows from the points already there, so points must be added in order: the first is
  // at 0 ms, the third at 40 ms.
  const int time = data->touch_points_size() * kMillisPerSample;
  TouchPoint* point = data->add_touch_points();
  point->set_action(action);
  point->set_pointer_id(0);
  point->set_x(x);
  point->set_y(y);
  point->set_time(time);
  return point;
}

const Key& FindKey(const KeyboardLayout& layout, int32_t code) {
  for (const Key& key : layout.keys()) {
    if (key.code() == code) return key;
  }
  // Never fails: callers that care must compare the code of the result with the one they asked
  // for.
  return Key::default_instance();
}

}  // namespace

KeyboardLayout QwertyLayout() {
  KeyboardLayout layout;
  layout.set_key_width(100);
  layout.set_key_height(150);
  layout.set_width(1000);
  layout.set_height(600);
  const struct {
    std::string_view keys;
    // Places are the centres of keys: "q" at x = 50 with a width of 100 reaches from 0 to 100.
    float x, y;  // of the first key
  } kRows[] = {{"qwertyuiop", 50, 75}, {"asdfghjkl", 100, 225}, {"zxcvbnm", 200, 375}};
  for (const auto& row : kRows) {
    float x = row.x;
    for (const char code : row.keys) {
      AddKey(code, x, row.y, 100, &layout);
      x += 100;
    }
  }
  AddKey(' ', 500, 525, 400, &layout);
  return layout;
}

TouchData Taps(std::string_view text) {
  const KeyboardLayout layout = QwertyLayout();
  TouchData data;
  for (const int32_t code : CodepointsFromUtf8(text)) {
    const Key& key = FindKey(layout, code);
    TouchPoint* const point = AddPoint(keyboard::decoder::ACTION_DOWN, key.x(), key.y(), &data);
    point->set_tapped_code(code);
    if (key.code() != code) {  // touches at the same place would be the same letter
      point->set_x(-1);
      point->set_y(-1);
    }
  }
  return data;
}

TouchData TapsAt(const Places& places) {
  // Built on the first call and kept until the program ends, since the layout never changes.
  static const auto* const keyboard = keyboard::decoder::Keyboard::Create(QwertyLayout()).release();
  TouchData data;
  for (const auto& [x, y] : places) {
    int nearest = 0;
    for (int key = 1; key < keyboard->size(); ++key) {
      // A strict comparison, so of two keys equally near the one with the lower index wins.
      if (keyboard->SquaredDistanceToKey(x, y, key) <
          keyboard->SquaredDistanceToKey(x, y, nearest)) {
        nearest = key;
      }
    }
    AddPoint(keyboard::decoder::ACTION_DOWN, x, y, &data)->set_tapped_code(keyboard->code(nearest));
  }
  return data;
}

TouchData GestureAlong(const Places& places) {
  TouchData data;
  data.set_is_gesture(true);
  for (const auto& [x, y] : places) AddPoint(keyboard::decoder::ACTION_MOVE, x, y, &data);
  if (!places.empty()) {
    // The order matters for a single place, whose only point is both last and first: it ends up as
    // ACTION_DOWN.
    data.mutable_touch_points()->rbegin()->set_action(keyboard::decoder::ACTION_UP);
    data.mutable_touch_points()->begin()->set_action(keyboard::decoder::ACTION_DOWN);
  }
  return data;
}

TouchData Gesture(std::string_view keys) {
  const KeyboardLayout layout = QwertyLayout();
  Places places;
  // Adding to i instead of subtracting from the size keeps an empty text from wrapping around.
  // Fewer than two keys give a gesture without points.
  for (size_t i = 0; i + 1 < keys.size(); ++i) {
    const Key& from = FindKey(layout, keys[i]);
    const Key& to = FindKey(layout, keys[i + 1]);
    // Later moves skip step 0, which is the last sample of the move before. Two keys give 5 points
    // and three give 9; a doubled letter stays in place for 4 more samples, or 80 ms.
    for (int step = i == 0 ? 0 : 1; step <= kSamplesPerMove; ++step) {
      const float t = static_cast<float>(step) / kSamplesPerMove;
      places.emplace_back(from.x() + t * (to.x() - from.x()), from.y() + t * (to.y() - from.y()));
    }
  }
  return GestureAlong(places);
}

}  // namespace fixtures
