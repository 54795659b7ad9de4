/*
 * Checks the mixing arithmetic, its inverse, the pairing check of Initialize, and how a language
 * model and a combiner work together in RescoringComponents. FirstCombiner supplies the missing
 * Combine by way of CombineScores, and Params builds its parameters from text. OneWordLm is a
 * model small enough that each expected cost and state can be worked out by hand.
 */
#include "speech/decoder2/rescoring/weight_combiner.h"

#include <google/protobuf/text_format.h>
#include <gtest/gtest.h>

#include "speech/decoder2/rescoring/rescoring_components.h"
#include "speech/decoder2/rescoring/rescoring_lm_params.pb.h"

namespace speech_decoder {
namespace {

// Combines with the parameters of the first component.
class FirstCombiner : public WeightCombiner {
 public:
  using WeightCombiner::WeightCombiner;
  // Needs at least one component, since it reads combined[0]. The three-argument overload is
  // hidden in this class but still forwards here when called through the base.
  std::pair<int32_t, float> Combine(float lattice, const std::vector<float>& scores) override {
    std::vector<float> combined;
    CombineScores(lattice, scores, &combined);
    return {0, combined[0]};
  }
};

// An empty text leaves every field unset, so the cases with "" test the defaults. A parse failure
// is reported with the text but does not stop the test.
WeightCombinationParams Params(const char* text) {
  WeightCombinationParams params;
  EXPECT_TRUE(google::protobuf::TextFormat::ParseFromString(text, &params)) << text;
  return params;
}

TEST(WeightCombinerTest, MixesAsTheParametersSay) {
  // The first row pins the defaults: the rescoring cost replaces the lattice cost. Later rows
  // change one thing each, such as 0.5 * 2 + 0.5 * 4 = 3, a sum of 1 raised to the floor of 3, and
  // log(e^0 + 1) = 0.693147.
  const struct {
    const char* params;
    float lattice, rescore, combined;
  } kCases[] = {
      {"", 2, 5, 5},
      {"lm_mixing_method: LM_MIXING_METHOD_MIN", 2, 5, 2},
      {"lm_mixing_method: LM_MIXING_METHOD_MAX", 2, 5, 5},
      {"lm_mixing_method: LM_MIXING_METHOD_MAX", 6, 5, 6},
      {"positive_biasing: true", 2, 5, 2},
      {"positive_biasing: false", 2, 1, 2},
      {"lattice_lm_scale: 0.5 rescore_lm_scale: 0.5", 2, 4, 3},
      {"min_rescoring_weight: 3", 9, 1, 3},
      {"local_normalization: true", 9, 0, 0.693147f},
      {"", 2, kNoScore, kNoScore},
  };
  for (const auto& c : kCases) {
    const FirstCombiner combiner({"a"}, {Params(c.params)}, 0);
    std::vector<float> combined;
    combiner.CombineScores(c.lattice, {c.rescore}, &combined);
    // An assertion rather than an expectation, because the next line indexes the vector.
    ASSERT_EQ(combined.size(), 1u);
    EXPECT_FLOAT_EQ(combined[0], c.combined) << c.params;
  }
}

TEST(WeightCombinerTest, LatticeScoresInvertCombineScores) {
  // The second set gives 0.5 * 3 + 4 = 5.5 before normalization. Undoing the logarithm returns
  // 5.5, and (5.5 - 4) / 0.5 is 3 again, up to float rounding.
  for (const char* params : {"lattice_lm_scale: 0.25 rescore_lm_scale: 0.75",
                             "lattice_lm_scale: 0.5 local_normalization: true"}) {
    const FirstCombiner combiner({"a"}, {Params(params)}, 0);
    std::vector<float> combined, lattice;
    combiner.CombineScores(3, {4}, &combined);
    combiner.LatticeScores(combined[0], {4}, &lattice);
    EXPECT_NEAR(lattice[0], 3, 1e-4) << params;
  }
}

TEST(WeightCombinerTest, RefusesUnpairedParameters) {
  EXPECT_EQ(FirstCombiner({"a", "b"}, {Params("")}, 0).Initialize().message(),
            "different number of identifiers and weight params 2 vs 1");
  // Two empty lists do pair up, so only the second check of Initialize can refuse them.
  EXPECT_EQ(FirstCombiner({}, {}, 0).Initialize().message(), "invalid number of identifiers.");
  EXPECT_TRUE(FirstCombiner({"a"}, {Params("")}, 0).Initialize().ok());
}

// Knows word 7 alone, at cost 1, and counts words in its states.
class OneWordLm : public RescoringLm {
 public:
  int32_t ContextState() const override { return 0; }
  bool ScoreNextWord(int32_t state, int32_t label, float, std::vector<float>* scores,
                     int32_t* next_state) override {
    // Refuses before writing anything, so the outputs keep the caller's values.
    if (label != 7) return false;
    *scores = {1};
    *next_state = state + 1;
    return true;
  }

 private:
  util::Status InitializeLm(const RescoringLmParams&) override { return {}; }
};

TEST(RescoringComponentsTest, ReplacesTheCostOfKnownWordsOnly) {
  const RescoringComponents components(
      std::make_unique<OneWordLm>(),
      std::make_unique<FirstCombiner>(std::vector<std::string>{"a"},
                                      std::vector<WeightCombinationParams>{Params("")}, 0));
  // With default parameters the model's cost of 1 replaces 5, and state 3 moves on to 4. The
  // impossible -1 shows that `next` was really written.
  float cost = 5;
  int32_t next = -1;
  EXPECT_TRUE(components.Rescore(3, 7, &cost, &next));
  EXPECT_EQ(cost, 1);
  EXPECT_EQ(next, 4);
  // Restored so that the refused word can be seen to leave the cost alone.
  cost = 5;
  EXPECT_FALSE(components.Rescore(3, 8, &cost, &next));
  EXPECT_EQ(cost, 5);
}

TEST(RescoringLmTest, LabelsBeyondTheVocabularyAreOutside) {
  OneWordLm lm;
  // Without a vocabulary no label counts as outside.
  EXPECT_FALSE(lm.IsLabelOutsideSet(1));
  // Indexed by label: 0 is listed as absent and 1 as present, while 2 and -1 fall off either end.
  const std::vector<bool> vocabulary = {false, true};
  lm.SetVocabulary(&vocabulary);
  EXPECT_TRUE(lm.IsLabelOutsideSet(0));
  EXPECT_FALSE(lm.IsLabelOutsideSet(1));
  EXPECT_TRUE(lm.IsLabelOutsideSet(2));
  EXPECT_TRUE(lm.IsLabelOutsideSet(-1));
}

}  // namespace
}  // namespace speech_decoder
