/*
 * Drives KeyCorrectionManager from outside: a fixture lays out four keys, feeds predictions and
 * sends taps with explicit times, then reads the response and the logged histograms. The manager
 * remembers the last tap, so the outcome of a tap depends on the taps before it, and many tests
 * first tap "e" to leave the key under test. Parameters go in before the layout, and predictions
 * follow the layout. The last test skips the manager and checks the scores of
 * KeyCorrectionSpatialModel directly.
 */
#include "inputmethod/keyboard/decoder/runtime5/keycorrection/key-correction-manager.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>
#include <string>

#include "inputmethod/keyboard/decoder/metrics/pelltrax-logger-interface.h"
#include "inputmethod/keyboard/decoder/runtime5/keycorrection/key-correction-spatial-model.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "testing/languages.h"
#include "testing/usage-log.h"

namespace keyboard {
namespace decoder {
namespace {

// The code is below 0, which is what KeyCorrectionUtils::IsFunctionalKey tests, so the spatial
// model does not list this key as a neighbour to move a tap to.
constexpr int kGlobeKey = -10011;

// The position is the centre of the key: "q" at 5 with width 10 covers x from 0 up to, but not
// including, 10. No label is set, so KeyString falls back to the code.
Key* AddKey(int code, float x, float y, KeyboardLayout* layout) {
  Key* key = layout->add_keys();
  key->set_code(code);
  key->set_x(x);
  key->set_y(y);
  key->set_width(10);
  key->set_height(10);
  return key;
}

// Two rows of keys, 10 by 10: q, w and e above the globe key.
KeyboardLayout SmallLayout() {
  KeyboardLayout layout;
  layout.set_key_width(10);
  layout.set_key_height(10);
  layout.set_width(30);
  layout.set_height(20);
  AddKey('q', 5, 5, &layout);
  AddKey('w', 15, 5, &layout);
  AddKey('e', 25, 5, &layout);
  AddKey(kGlobeKey, 5, 15, &layout);
  return layout;
}

class KeyCorrectionManagerTest : public ::testing::Test {
 protected:
  // The prediction is a capital "W" while KeyString gives "w" for the key, so the tests that
  // expect a move to "w" also check that case does not matter.
  KeyCorrectionManagerTest() {
    params_.set_enable_key_correction(true);
    manager_.SetKeyCorrectionParams(params_);
    manager_.SetKeyboardLayout(SmallLayout());
    manager_.UpdateKeyPredictions({{"W", 0.5}});
    Tap(25, 5, 0);  // the first tap counts as one after 0, 0, which lies in "q"
  }

  // The key that the tap goes to, 0 when it is left alone.
  int Tap(float x, float y, int64_t time, bool measure_from_earlier_stamp = false) {
    KeyCorrectionRequest request;
    request.set_x(x);
    request.set_y(y);
    request.set_event_time(time);
    request.set_measure_from_earlier_stamp(measure_from_earlier_stamp);
    // The response is a member that lives through the whole test, so it is emptied first;
    // otherwise a key code from an earlier tap could be read as the result of this one.
    response_.Clear();
    manager_.PerformKeyCorrection(request, &response_);
    return response_.key_code();
  }

  // The order of these members matters: the manager keeps pointers to the language utilities and
  // the log, so both are declared before it and destroyed after it.
  DecodingContext decoding_context_;
  const std::unique_ptr<LanguageUtilsInterface> language_utils_ =
      MakeLanguageUtils(&decoding_context_, LanguageParams("en"));
  fixtures::UsageLog log_;
  KeyCorrectionManager manager_{language_utils_.get(), &log_};
  KeyCorrectionParams params_;
  KeyCorrectionResponse response_;
};

TEST_F(KeyCorrectionManagerTest, MovesAnUnclearTapToThePredictedKey) {
  // 9.5 still lies in "q", but just half a unit from the left edge of "w" at 10, and "w" is the
  // predicted key.
  EXPECT_EQ(Tap(9.5, 5, 1000), 'w');
  EXPECT_TRUE(response_.did_key_correct());
  // The list also covers the tap in the fixture's constructor, which went through the same log.
  EXPECT_EQ(log_.histograms["KeyCorrection.operations"], (std::vector<int64_t>{1, 2}));
}

TEST_F(KeyCorrectionManagerTest, LeavesOtherTaps) {
  EXPECT_EQ(Tap(8, 5, 1000), 0) << "in the middle of the key";
  EXPECT_EQ(Tap(9.5, 5, 2000), 0) << "on the same key again";
  // Same place as the tap before, so the flag alone makes the difference.
  EXPECT_EQ(Tap(9.5, 5, 3000, true), 'w') << "unless the host says that it is the same tap";
  // "e" begins at 20, so this tap hits its left edge and moves to the left. The tap before it was
  // in "q", so it does not count as a repeat.
  EXPECT_EQ(Tap(20.5, 5, 4000), 'w');
  EXPECT_EQ(Tap(100, 5, 5000), 0);

  manager_.UpdateKeyPredictions({{"w", 0.5}, {"q", 0.1}});
  // The tap before this one lay outside the layout, so the result comes from the prediction for
  // "q" and not from a repeated key.
  EXPECT_EQ(Tap(9.5, 5, 6000), 0) << "the tapped key is predicted, too";
  manager_.UpdateKeyPredictions({{"e", 0.5}});
  Tap(25, 5, 7000);
  // "e" is no neighbour of "q": 10 units lie between them, 100 when squared, and the limit for
  // keys of this size is 0.22 * 100 = 22.
  EXPECT_EQ(Tap(9.5, 5, 8000), 0) << "no neighbour is predicted";
}

TEST_F(KeyCorrectionManagerTest, SwitchedOffForgetsPredictions) {
  manager_.SetKeyCorrectionParams(KeyCorrectionParams());
  manager_.UpdateKeyPredictions({{"w", 0.5}});
  EXPECT_EQ(Tap(9.5, 5, 1000), 0);
  EXPECT_EQ(log_.histograms["KeyCorrection.exceptions"].back(), 2);
  manager_.SetKeyCorrectionParams(params_);
  // Leaves "q" first, so that the next tap is not refused as a repeat; what keeps it in place is
  // that the predictions sent while correction was off were not kept.
  Tap(25, 5, 2000);
  EXPECT_EQ(Tap(9.5, 5, 3000), 0);
  EXPECT_EQ(log_.histograms["KeyCorrection.exceptions"].back(), 1);
}

// All scores grow alike, so that only a factor below 0 shows: it turns their order round.
TEST_F(KeyCorrectionManagerTest, WeighsScoresByTheTimeSinceTheLastTap) {
  params_.set_speed_limit(100);
  const struct {
    float instant_factor;
    // The cases fit a factor that rises in a straight line from the instant factor at 0 ms to 1 at
    // the speed limit of 100 ms. From -1 it crosses 0 at 50 ms, from -3 at 75 ms, so the delays
    // lie just beside these points. The last case lies beyond the limit.
    int delay, key;
  } kCases[] = {{-1, 49, 0}, {-1, 51, 'w'}, {-3, 74, 0}, {-3, 76, 'w'}, {3, 200, 'w'}};
  int time = 0;
  for (const auto& c : kCases) {
    params_.set_instant_tap_time_factor(c.instant_factor);
    manager_.SetKeyCorrectionParams(params_);
    // The time runs on through all cases, and the tap on "e" sets the start from which the delay
    // is measured.
    Tap(25, 5, time += 1000);
    EXPECT_EQ(Tap(9.5, 5, time += c.delay), c.key) << c.instant_factor << " " << c.delay;
  }
}

TEST_F(KeyCorrectionManagerTest, DropsAQuickTapOnTheGlobeKey) {
  // The fixture tapped "e" at time 0, so this tap comes from another key after 100 ms. Further
  // down, 500 ms after "e" is no longer quick.
  Tap(5, 15, 100);
  EXPECT_TRUE(response_.fast_tap_from_outside());
  Tap(5, 15, 200);
  EXPECT_FALSE(response_.fast_tap_from_outside()) << "the last tap was there, too";
  Tap(25, 5, 300);
  Tap(5, 15, 800);
  EXPECT_FALSE(response_.fast_tap_from_outside());

  Tap(25, 5, 900);
  TouchData press;
  press.add_touch_points()->set_tapped_code(kGlobeKey);
  press.mutable_touch_points(0)->set_x(5);
  press.mutable_touch_points(0)->set_y(15);
  press.mutable_touch_points(0)->set_time(1000);
  // False means that the press was not moved; that it was removed shows in the number of points.
  EXPECT_FALSE(manager_.CorrectKeyPress(&press));
  EXPECT_EQ(press.touch_points_size(), 0);
  EXPECT_FALSE(manager_.CorrectKeyPress(&press)) << "no point at all";
}

TEST_F(KeyCorrectionManagerTest, KeepsTheCaseOfAKeyPress) {
  // No text is set on the point, so ReplaceTappedKey takes the case from the tapped code.
  const struct { int tapped, typed; } kCases[] = {{'q', 'w'}, {'Q', 'W'}};
  int time = 0;
  for (const auto& c : kCases) {
    Tap(25, 5, time += 1000);
    TouchData press;
    TouchPoint* point = press.add_touch_points();
    point->set_tapped_code(c.tapped);
    point->set_x(9.5);
    point->set_y(5);
    point->set_time(time += 1000);
    EXPECT_TRUE(manager_.CorrectKeyPress(&press));
    EXPECT_EQ(point->tapped_code(), c.typed);
    EXPECT_TRUE(point->key_corrected());
  }
}

TEST_F(KeyCorrectionManagerTest, RefusesLayoutsWithoutSizes) {
  KeyboardLayout layout = SmallLayout();
  // One key without a width is enough to refuse the whole layout. The fixture has already set a
  // valid one, so this also checks that the former layout is no longer used.
  layout.mutable_keys(1)->clear_width();
  manager_.SetKeyboardLayout(layout);
  EXPECT_EQ(Tap(9.5, 5, 1000), 0);
  EXPECT_FALSE(manager_.IsKeyAtPointInPredictionsCache(15, 5));
}

TEST_F(KeyCorrectionManagerTest, ShowsTheBorders) {
  // Must be on before the layout is set again, because the visualizer is built along with the
  // layout's models.
  params_.set_enable_visualizer(true);
  manager_.SetKeyCorrectionParams(params_);
  KeyboardLayout layout = SmallLayout();
  layout.mutable_keys(2)->set_x(28);  // reaches out of the layout
  manager_.SetKeyboardLayout(layout);
  manager_.UpdateKeyPredictions({{"w", 0.5}});
  const KeyCorrectionVisualInfo info = manager_.GetKeyCorrectionVisualInfo();
  ASSERT_EQ(info.cells_size(), 30 * 20);
  std::string middle_row;
  // Cells are stored column by column, 20 to a column, so this reads row 5. The winners along it
  // are "q" for 0 to 3, "w" for 4 to 19, none for 20 to 22, "w" for 23 to 26 and "e" from 27 on.
  // Both cells beside a change are marked, such as 3 and 4.
  for (int x = 0; x < 30; ++x) middle_row += info.cells(x * 20 + 5) ? '|' : '.';
  // "w" takes what lies between the equal scores at 3.5 and 26.5; from 20 to 23 there is no key.
  EXPECT_EQ(middle_row, "...||..............||.||..||..");

  // The width alone exceeds the visualizer's limit of 4,000,000, so none is made and the info
  // stays empty.
  layout.set_width(1e9);
  manager_.SetKeyboardLayout(layout);
  EXPECT_EQ(manager_.GetKeyCorrectionVisualInfo().cells_size(), 0);
}

TEST(KeyGaussianTest, IsFlatOverTheCoreOfALargeKey) {
  using keycorrection::KeyCorrectionSpatialModel;
  KeyboardLayout layout = SmallLayout();
  const KeyCorrectionSpatialModel model(layout, 1, 1);
  // By hand: the enlarged width is 15, so the variance is 1.68 + 0.0075 * 225 = 3.3675. The point
  // is 4 units from the centre of "q" and 6 from that of "w".
  EXPECT_NEAR(model.gaussian(0).Score(9, 5), 0.0041576, 1e-7);
  EXPECT_NEAR(model.gaussian(1).Score(9, 5), 0.00021339, 1e-8);

  layout.mutable_keys(0)->set_width(20);
  const KeyCorrectionSpatialModel wide(layout, 1, 1);
  // The enlarged width is 30 against a common 15, so the flat part reaches 7.5 to each side of 5,
  // up to 12.5. 12 lies inside it and 13 outside.
  EXPECT_EQ(wide.gaussian(0).Score(5, 5), wide.gaussian(0).Score(12, 5));
  EXPECT_GT(wide.gaussian(0).Score(12, 5), wide.gaussian(0).Score(13, 5));
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
