/*
 * Puts rows of lattice costs and scores through the combiner and checks which model it names and
 * what cost it returns.
 */
#include "inputmethod/keyboard/decoder/fst/rescoring/keyboard-weight-combiner.h"

#include <gtest/gtest.h>

#include "speech/decoder2/rescoring/rescoring_lm_params.pb.h"

namespace keyboard {
namespace decoder {
namespace {

using speech_decoder::kNoScore;

TEST(KeyboardWeightCombinerTest, CombinesTheCostsOfAWord) {
  const struct {
    fst::LmType lm_type;
    bool outside_set;
    float lattice;
    // For segments one extra cost follows, that of the pieces together: {6, 8} beside a lattice
    // cost of 10 gives 10 + 6 - 8 = 8.
    std::vector<float> scores;  // of one or two user models, and the extra ones of the type
    int32_t component;
    float cost;
  } kCases[] = {
      {fst::WORD_LM, false, 5, {3}, 0, 3},
      {fst::WORD_LM, false, 5, {7}, 0, 5},  // never dearer than without
      {fst::WORD_LM, false, 5, {4, 3}, 1, 3},
      {fst::WORD_LM, false, 5, {3, 3}, 0, 3},
      {fst::WORD_LM, false, 5, {kNoScore, kNoScore}, -1, kNoScore},
      {fst::WORD_LM, false, kNoScore, {2}, 0, 8},
      {fst::WORD_LM, true, 5, {kNoScore, 4}, 1, 10},
      {fst::WORD_LM, true, 5, {kNoScore, kNoScore}, 0, 15},
      {fst::BISE_LM, false, 10, {6, 8}, 0, 8},
      {fst::BISE_LM, false, 10, {6, kNoScore}, 0, 6},
      {fst::CHAR_LM, false, 2, {3, 9, 7}, 0, -2},         // 3 instead of 7
      {fst::CHAR_LM, false, 2, {3, 9, kNoScore}, 0, 11},  // 3 + 6 beside the 2
      {fst::CHAR_LM, false, 2, {kNoScore, kNoScore, kNoScore}, -1, kNoScore},
  };
  speech_decoder::WeightCombinationParams params;
  params.set_positive_biasing(true);
  for (const auto& c : kCases) {
    // Extra costs belong to no model and are taken off the count: {3, 9, 7} with CHAR_LM has one
    // model.
    const int extra = c.lm_type == fst::CHAR_LM ? 2 : c.lm_type == fst::BISE_LM ? 1 : 0;
    const size_t num_models = c.scores.size() - extra;
    // Each model asks 6 for a word that the main model lacks, so a score of 2 without a lattice
    // cost becomes 2 + 6 = 8.
    KeyboardWeightCombiner combiner(std::vector<std::string>(num_models),
                                    std::vector(num_models, params),
                                    std::vector<float>(num_models, 6), c.lm_type);
    // The extra costs count as weights, too.
    EXPECT_EQ(combiner.num_weights(), static_cast<int32_t>(c.scores.size()));
    const auto [component, cost] = combiner.Combine(c.lattice, c.scores, c.outside_set);
    EXPECT_EQ(component, c.component) << &c - kCases;
    EXPECT_FLOAT_EQ(cost, c.cost) << &c - kCases;
  }
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
