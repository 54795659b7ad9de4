/*
 * Checks how typing becomes training examples: a request with taps and a gesture goes through
 * ConvertToTfExamples, and the features that come out are compared with fixed numbers.
 * SmallRequest builds the request span by span with AddSpan, MakeFeaturizer sets which stretches
 * of spans are wanted, and Integers reads a list back out of an example. The tests alter their own
 * copy of the request to add a span, unbalance its lists or empty the layout.
 */
#include "inputmethod/keyboard/spatial_model/portable_training/spatial-model-featurizer.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "testing/typing.h"

namespace keyboard {
namespace spatial_model {
namespace portable {
namespace {

// In the spans below, action 0 begins a touch, 2 moves it and 1 ends it.
struct Touch {
  int action;
  float x, y;
  int time;
};

void AddSpan(const std::string& label, ExtractionPattern pattern, const std::vector<Touch>& touches,
             SpatialSequence* sequence) {
  // Labels, patterns and touch data are parallel lists: a span has the same index in all three, so
  // each gets one entry here, even when there are no touches.
  sequence->add_labels(label);
  sequence->add_patterns(pattern);
  decoder::TouchData* const data = sequence->add_touch_data();
  for (const Touch& touch : touches) {
    decoder::TouchPoint* const point = data->add_touch_points();
    point->set_action(static_cast<decoder::TouchAction>(touch.action));
    point->set_x(touch.x);
    point->set_y(touch.y);
    point->set_time(touch.time);
  }
}

// "hi" in two taps, "to" in a gesture.
SpatialModelFeaturizerRequest SmallRequest() {
  SpatialModelFeaturizerRequest request;
  *request.mutable_keyboard_layout() = fixtures::QwertyLayout();
  SpatialSequence* const sequence = request.mutable_spatial_sequence();
  AddSpan("hi", TAP_NO_ORIGIN,
          {{0, 590, 230, 0}, {1, 592, 232, 60}, {0, 760, 80, 200}, {1, 760, 80, 250}}, sequence);
  AddSpan("to", GESTURE_NO_ORIGIN,
          {{0, 450, 75, 1000},
           {2, 560, 75, 1040},
           {2, 570, 75, 1050},
           {2, 700, 100, 1080},
           {2, 850, 75, 1120},
           {1, 851, 75, 1150}},
          sequence);
  return request;
}

SpatialModelFeaturizer MakeFeaturizer(int min, int max, const std::string& include = "",
                                      const std::string& exclude = "") {
  SpatialModelFeaturizerParams params;
  // The counts bound how many neighbouring spans make one example; with -1 for both, the whole
  // request becomes a single one.
  params.set_min_span_count(min);
  params.set_max_span_count(max);
  params.set_include_patterns(include);
  params.set_exclude_patterns(exclude);
  return SpatialModelFeaturizer(params);
}

std::vector<int64_t> Integers(const tensorflow::Example& example, const std::string& key) {
  const auto& features = example.features().feature();
  // A missing feature reads as an empty list, so a size of 0 does not tell the two apart.
  if (features.count(key) == 0) return {};
  const auto& values = features.at(key).int64_list().value();
  return {values.begin(), values.end()};
}

TEST(SpatialModelFeaturizerTest, DescribesLabelsAndTouches) {
  const auto response = MakeFeaturizer(-1, -1).ConvertToTfExamples(SmallRequest());
  ASSERT_TRUE(response.has_value());
  ASSERT_EQ(response->examples_size(), 1);
  const tensorflow::Example& example = response->examples(0);
  // Of the gesture's six points four are left: 570 and 850 are gone. The distance 142.215 is the
  // straight line from 560 to 700, but 153.069 runs through 850: 152.069 to there and 1 more to
  // 851. Duration reaches from the kept point before to the one after, so 560 has 1080 - 1000 =
  // 80. Direction 0.0996687 is atan(25 / 250), the slope from 450 to 700.
  const struct {
    const char* key;
    std::vector<float> values;
  } kFloats[] = {
      {"layout/width", {1000}},
      {"touch-points/x", {590, 760, 450, 560, 700, 851}},
      {"touch-points/distance", {0, 226.716f, 0, 110, 142.215f, 153.069f}},
      {"touch-points/duration", {0, 0, 0, 80, 110, 0}},
      {"touch-points/direction", {0, 0, 0.0996687f, 0.0996687f, 0, 0}},
      {"touch-points/curvature", {0, 0, 0, 0.0996687f, 0.0996687f, 0}},
  };
  for (const auto& c : kFloats) {
    const auto& values = example.features().feature().at(c.key).float_list().value();
    ASSERT_EQ(values.size(), static_cast<int>(c.values.size())) << c.key;
    for (int i = 0; i < values.size(); ++i) EXPECT_NEAR(values[i], c.values[i], 1e-3) << c.key << i;
  }
  using List = std::vector<int64_t>;
  EXPECT_EQ(Integers(example, "touch-points/code"), (List{'h', 'i', 't', 'y', 'u', 'o'}));
  EXPECT_EQ(Integers(example, "touch-points/action"), (List{0, 0, 0, 2, 2, 1}));
  EXPECT_EQ(Integers(example, "touch-points/span"), (List{0, 0, 1, 1, 1, 1}));
  EXPECT_EQ(Integers(example, "touch-points/count"), List{6});
  EXPECT_EQ(Integers(example, "labels/code"), (List{'h', 'i', 't', 'o'}));
  EXPECT_EQ(Integers(example, "labels/pattern"), (List{1, 1, 9, 9}));
  EXPECT_EQ(Integers(example, "layout/keys/count"), List{27});
}

TEST(SpatialModelFeaturizerTest, ChoosesStretchesByLengthAndPattern) {
  SpatialModelFeaturizerRequest request = SmallRequest();
  AddSpan("a", AUTO_GENERATED, {}, request.mutable_spatial_sequence());
  // The spans hold 2, 2 and 1 letters. Lengths 1 to 2 give the single spans first, then the pairs
  // with 2 + 2 = 4 and 2 + 1 = 3. Length 0 gives an empty stretch at each of the four positions
  // around three spans. An included pattern must occur in at least one span of a stretch; an
  // excluded one drops the stretches that contain it.
  const struct {
    int min, max;
    std::string include, exclude;
    std::vector<size_t> label_counts;  // of each example
  } kCases[] = {
      {1, 2, "", "", {2, 2, 1, 4, 3}},
      {2, 1, "", "", {}},
      {0, 0, "", "", {0, 0, 0, 0}},
      {3, 2147483647, "", "", {5}},
      {1, 2, "TAP_GESTURE:nothing::GESTURE_NO_ORIGIN", "", {2, 4, 3}},
      {1, 2, "", "AUTO_GENERATED", {2, 2, 4}},
  };
  for (const auto& c : kCases) {
    const auto response =
        MakeFeaturizer(c.min, c.max, c.include, c.exclude).ConvertToTfExamples(request);
    ASSERT_TRUE(response.has_value());
    std::vector<size_t> counts;
    for (const auto& example : response->examples()) {
      counts.push_back(Integers(example, "labels/code").size());
    }
    EXPECT_EQ(counts, c.label_counts) << c.min << " to " << c.max << c.include << c.exclude;
  }
}

TEST(SpatialModelFeaturizerTest, RefusesWhatItCannotConvert) {
  SpatialModelFeaturizerRequest uneven = SmallRequest();
  // This label has no pattern and no touch data, so the parallel lists differ in length.
  uneven.mutable_spatial_sequence()->add_labels("lonely");
  EXPECT_FALSE(MakeFeaturizer(-1, -1).ConvertToTfExamples(uneven).has_value());
  SpatialModelFeaturizerRequest without_keys = SmallRequest();
  without_keys.mutable_keyboard_layout()->clear_keys();
  EXPECT_FALSE(MakeFeaturizer(-1, -1).ConvertToTfExamples(without_keys).has_value());
  // Nothing wanted, nothing converted.
  EXPECT_TRUE(MakeFeaturizer(1, 1, "TAP_GESTURE").ConvertToTfExamples(without_keys).has_value());
}

}  // namespace
}  // namespace portable
}  // namespace spatial_model
}  // namespace keyboard
