/*
 * Checks the rows that the extractor makes from typed and swiped fixtures, and the scaling of
 * `InputStatistics`. The fixture builds a table of 27 symbols, and each `Extract` call makes a new
 * extractor from the current `options_`, so a test can change an option between two calls and
 * nothing carries over. Frames are compared by their segment and point, then by single places in
 * the row.
 */
#include "inputmethod/keyboard/spatial_model/feature-extractor.h"

#include <gtest/gtest.h>

#include <string>
#include <utility>
#include <vector>

#include "testing/typing.h"

namespace keyboard {
namespace spatial_model {
namespace {

using decoder::TouchData;

// Four kinds of touch, one time and four shape values come before it.
constexpr int kFirstKey = 9;  // "<space>", then the letters

class FeatureExtractorTest : public testing::Test {
 protected:
  // The order gives the labels: 0 for the space, 1 to 26 for the letters. The `offset` helper
  // below counts on it.
  FeatureExtractorTest() {
    symbols_.AddSymbol("<space>");
    for (char letter = 'a'; letter <= 'z'; ++letter) symbols_.AddSymbol(std::string(1, letter));
  }

  std::vector<FeatureFrame> Extract(const std::vector<TouchData>& segments) {
    const auto extractor = TouchDataFeatureExtractor::Create(symbols_, options_);
    extractor->UpdateKeyboardLayout(fixtures::QwertyLayout());
    return extractor->ExtractFeatures(segments, 0, 0);
  }
  static std::vector<std::pair<int, int>> Points(const std::vector<FeatureFrame>& frames) {
    std::vector<std::pair<int, int>> points;
    for (const FeatureFrame& frame : frames) points.emplace_back(frame.segment, frame.point);
    return points;
  }

  ::fst::SymbolTable symbols_;
  NeuralSpatialModelOptions options_;
};

TEST_F(FeatureExtractorTest, DescribesTaps) {
  const auto frames = Extract({fixtures::Taps("a s"), fixtures::Taps("a")});
  // All but the space twice.
  EXPECT_EQ(Points(frames), (std::vector<std::pair<int, int>>{
                                {0, 0}, {0, 0}, {0, 1}, {0, 2}, {0, 2}, {1, 0}, {1, 0}}));
  const std::vector<float>& a = frames[0].features;
  ASSERT_EQ(a.size(), 9u + 2 * 27);
  EXPECT_EQ(std::vector<float>(a.begin(), a.begin() + 5), (std::vector<float>{1, 0, 0, 0, 0}));
  // The letter s has label 19, so its offsets are at 9 + 38 = 47 and 48.
  const auto offset = [](const std::vector<float>& features, char key) {
    const int symbol = key == ' ' ? 0 : key - 'a' + 1;
    return std::make_pair(features[kFirstKey + 2 * symbol], features[kFirstKey + 2 * symbol + 1]);
  };
  EXPECT_EQ(offset(a, 'a'), std::make_pair(0.0f, 0.0f));
  EXPECT_EQ(offset(a, 's'), std::make_pair(-1.0f, 0.0f));
  EXPECT_EQ(offset(a, 'q'), std::make_pair(0.5f, 1.0f));
  EXPECT_EQ(offset(a, ' '), std::make_pair(-1.0f, -2.0f));
  // Frame 2 is the space, point 1, since the first tap fills frames 0 and 1.
  EXPECT_FLOAT_EQ(frames[2].features[4], 0.02);  // seconds after the first tap
  EXPECT_EQ(frames[5].features[4], 0);           // times of another stroke may start anew

  TouchData nowhere = fixtures::Taps("s");
  // Without x the tap is placed at the centre of its key, s, which lies one key width right of a.
  nowhere.mutable_touch_points(0)->clear_x();
  EXPECT_EQ(offset(Extract({nowhere})[0].features, 'a'), std::make_pair(1.0f, 0.0f));
}

TEST_F(FeatureExtractorTest, PassesOverSamplesThatLieCloseTogether) {
  const std::vector<TouchData> segments = {fixtures::Gesture("qw")};  // 25 apart
  EXPECT_EQ(Extract(segments).size(), 5u);
  options_.mutable_feature_extractor_options()->set_min_sample_distance(0.6);
  const auto frames = Extract(segments);
  // Point 3 is 75 from the start and the first beyond the minimum. Point 4 is only 25 further, but
  // it ends the gesture.
  EXPECT_EQ(Points(frames), (std::vector<std::pair<int, int>>{{0, 0}, {0, 3}, {0, 4}}));
  EXPECT_EQ(frames[1].features[2], 1);  // moved
  EXPECT_EQ(frames[2].features[1], 1);  // lifted
}

TEST_F(FeatureExtractorTest, KnowsCornersAndCanDoWithout) {
  options_.mutable_feature_extractor_options()->set_use_time_feature(false);
  auto frames = Extract({fixtures::Gesture("qpq")});
  ASSERT_EQ(frames.size(), 9u);
  for (int i = 0; i < 9; ++i) {
    EXPECT_EQ(frames[i].features[4], 0);
    // The nine samples turn back at p, the fifth of them, and nowhere else.
    EXPECT_EQ(frames[i].features[5], i == 4) << i;
  }
  options_.mutable_feature_extractor_options()->set_use_touch_sequence_features(false);
  frames = Extract({fixtures::Gesture("qpq")});
  // The four shape places are gone from the row, not just set to 0.
  EXPECT_EQ(frames[0].features.size(), 5u + 2 * 27);
}

TEST(InputStatisticsTest, ConstantFeaturesStayNumbers) {
  InputStatisticsProto proto;
  proto.set_num_samples(3);
  for (const float value : {0.1f, 2.0f}) proto.add_feature_sums(3 * value);
  // The mean of squares falls just below the square of the mean, so without the lower bound of 0
  // the root would be NaN.
  proto.add_feature_square_sums(3 * 0.1f * 0.1f * 0.99999f);  // as rounding leaves it
  proto.add_feature_square_sums(3 * 13);                      // mean 2, deviation 3
  std::vector<float> features = {0.1f, 8};
  InputStatistics(proto).Normalize(&features);
  // A comparison with NaN is false, so this catches NaN as well as huge values.
  EXPECT_TRUE(std::abs(features[0]) < 1e3) << features[0];
  // 39 / 3 - 2 * 2 = 9 gives deviation 3, and (8 - 2) / 3 = 2.
  EXPECT_FLOAT_EQ(features[1], 2);
  proto.set_num_samples(0);
  EXPECT_EQ(InputStatistics(proto).num_features(), 0);
}

}  // namespace
}  // namespace spatial_model
}  // namespace keyboard
