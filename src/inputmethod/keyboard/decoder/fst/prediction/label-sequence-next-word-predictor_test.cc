/*
 * Checks next-word prediction over characters on a hand-built model, small enough that the
 * expected costs can be added up from its arcs. The fixture lays out one state per context and
 * shared states for the letters between them. The tests first walk the model label by label, then
 * ask predictors for whole words, and at last add discounts, a precomputed list and learnt user
 * words. Predictors refer to the fixture's model and symbols, which must therefore outlive them.
 */
#include "inputmethod/keyboard/decoder/fst/prediction/label-sequence-next-word-predictor.h"

#include <fst/arcsort.h>
#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <map>
#include <string>

#include "inputmethod/keyboard/decoder/fst/context/word-context.h"
#include "testing/keyboard-model.h"
#include "testing/user-model.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

constexpr float kInfinity = std::numeric_limits<float>::infinity();
// These must agree with the states 0, 1 and 2 that AddStates(3) hands out in the fixture; the
// states for letters come after them.
constexpr int32_t kUnigramState = 0, kStartState = 1, kAfterAb = 2;

// A language model over characters that knows "ab", "ac", "é" and, likelier after "ab", "é" again.
class CharLmTest : public testing::Test {
 protected:
  CharLmTest() {
    // Labels follow the order of adding: _ is 1, a 2, b 3, c 4, é 5 and x 6. Tests that write
    // labels as numbers depend on it.
    symbols_.AddSymbol("<epsilon>", 0);
    for (const char* symbol : {"_", "a", "b", "c", "é", "x"}) symbols_.AddSymbol(symbol);
    lm_.AddStates(3);
    lm_.SetStart(kStartState);
    // Label 0 marks the arcs for backing off. Leaving the start costs 0.5 and leaving the context
    // "ab" costs 0.25.
    lm_.AddArc(kStartState, ::fst::StdArc(0, 0, 0.5, kUnigramState));
    lm_.AddArc(kAfterAb, ::fst::StdArc(0, 0, 0.25, kUnigramState));
    // The symbols have to exist by now, since AddWord looks them up. Sorting comes after the last
    // word because an arc added later could break the order of labels.
    AddWord(kUnigramState, "ab", 1, kAfterAb);
    AddWord(kUnigramState, "ac", 2, kUnigramState);
    AddWord(kUnigramState, "é", 3, kUnigramState);
    AddWord(kAfterAb, "é", 0.5, kUnigramState);
    ::fst::ArcSort(&lm_, ::fst::ILabelCompare<::fst::StdArc>());
  }

  // Turns "ab_" into {2, 3, 1}. A character without a symbol becomes -1, which is what Find
  // returns for it.
  std::vector<int32_t> Labels(std::string_view text) const {
    std::vector<int32_t> labels;
    for (const int32_t c : CodepointsFromUtf8(text)) {
      labels.push_back(symbols_.Find(CodepointsToUtf8({c})));
    }
    return labels;
  }

  std::unique_ptr<SubwordNextWordPredictor> MakePredictor(
      speech_decoder::keyboard::RescoringModel* user_words = nullptr,
      const WeightDiscounter* discounter = nullptr,
      const fst::PrecomputedPredictionsData& data = {}) const {
    NextWordPredictorParts parts;
    parts.main_lm = &lm_;
    parts.word_symbols = &symbols_;
    parts.rescoring_model = user_words;
    parts.weight_discounter = discounter;
    return std::make_unique<SubwordNextWordPredictor>(parts, UserModelParams(), data);
  }

  // The predictor and the user model are built from the same parameters, so both take "_" as the
  // end of a word.
  static fst::FstModelParams UserModelParams() {
    fst::FstModelParams params = fixtures::SmallModelParams();
    params.set_lm_type(fst::CHAR_LM);
    params.set_word_terminator_symbol("_");
    return params;
  }

  ::fst::SymbolTable symbols_;
  ::fst::StdVectorFst lm_;

 private:
  // Words share their first characters; the end of the word carries the cost.
  void AddWord(int32_t state, std::string_view word, float cost, int32_t next_state) {
    for (const int32_t label : Labels(word)) {
      int32_t next = -1;
      // Reuses an arc that already has this letter: "ac" shares the "a" of "ab" and adds a state
      // only for "c".
      for (::fst::ArcIterator<::fst::StdVectorFst> it(lm_, state); !it.Done(); it.Next()) {
        if (it.Value().ilabel == label) next = it.Value().nextstate;
      }
      if (next == -1) {
        next = lm_.AddState();
        lm_.AddArc(state, ::fst::StdArc(label, label, 0, next));
      }
      state = next;
    }
    // The end label leads to a context state instead of a letter state, so the next word starts
    // where its history says.
    const int32_t end = symbols_.Find("_");
    lm_.AddArc(state, ::fst::StdArc(end, end, cost, next_state));
  }
};

TEST_F(CharLmTest, StateFollowsWholeWords) {
  SubwordLmFstState state(lm_, /*match_output=*/true);
  // From the start, "ab_" costs 0.5 for backing off and 1 for the word. "ab_ac_" costs 1, then
  // 0.25 for leaving the context, then 2. A word the model lacks costs infinity but still ends in
  // the unigram state, while a missing start state stays -1.
  const struct {
    std::string text;
    int32_t start, state;
    float cost;
  } kCases[] = {
      {"", kStartState, kStartState, 0},
      {"ab_", kStartState, kAfterAb, 1.5},
      {"ab_é_", kUnigramState, kUnigramState, 1.5},
      {"ab_ac_", kUnigramState, kUnigramState, 3.25},  // backs off for "ac"
      {"ab_x_", kUnigramState, kUnigramState, kInfinity},
      {"ab_", -1, -1, kInfinity},
  };
  for (const auto& c : kCases) {
    const auto [reached, cost] = state.Walk(Labels(c.text), c.start);
    EXPECT_EQ(reached, c.state) << c.text;
    // Exact comparison works because the costs are sums of binary fractions.
    EXPECT_EQ(cost, c.cost) << c.text;
  }
  float cost;
  // The zeros between the labels change nothing: this is "ab_" from the start state, again 1.5.
  EXPECT_EQ(state.Clone()->GetState({0, 2, 0, 3, 1}, /*from_unigram=*/false, &cost), kAfterAb);
  EXPECT_EQ(cost, 1.5);
  EXPECT_EQ(state.GetState({-1}, /*from_unigram=*/true), kUnigramState);
}

TEST_F(CharLmTest, PredictsSpelledWords) {
  const auto predictor = MakePredictor();
  fst::CharLmWordContext context(&symbols_, lm_, symbols_.Find("_"), nullptr);
  // Words found by backing off pay 10 on top of the arc. After "ab", the word "ab" costs 10 + 0.25
  // + 1 = 11.25, while "é" is known there and costs just 0.5. Its dearer unigram form does not
  // show up a second time.
  const struct {
    std::string text;
    WordPredictions predictions;
  } kCases[] = {
      {"ab", {{"é", 0.5f}, {"ab", 11.25f}, {"ac", 12.25f}}},
      {"<S>", {{"ab", 11.5f}, {"ac", 12.5f}, {"é", 13.5f}}},
      {"", {{"ab", 11}, {"ac", 12}, {"é", 13}}},
      {"", {{"ab", 11}}},
      {"ab", {{"é", 0.5f}, {"ab", 11.25f}}},
      {"ac ab", {{"é", 0.5f}, {"ab", 11.25f}, {"ac", 12.25f}}},
  };
  // The second round must give the same answers once the predictor has lists kept from the first,
  // also when a case wants fewer words than were kept.
  for (int repetition = 0; repetition < 2; ++repetition) {
    for (const auto& c : kCases) {
      context.SetText(c.text);
      EXPECT_EQ(predictor->Predict(&context, c.predictions.size()), c.predictions) << c.text;
    }
  }
  // There is no symbol for "w", so "aw" yields no labels and the sequence begins anew with "é".
  EXPECT_EQ(predictor->WordsToLabels({"ac", "aw", "é"}), Labels("ac_é_"));

  // The penalty for words without a context is in their list, and paid on top of backing off to it.
  const auto with_list = MakePredictor();
  // Asking without a context first makes the predictor keep that list. In it "ab" costs 11, and
  // reaching it from the start adds 0.5 and 10 again, which gives 21.5.
  with_list->PredictLabels({}, /*at_sentence_start=*/false, 3);
  EXPECT_EQ(with_list->PredictLabels({}, /*at_sentence_start=*/true, 2),
            (WordPredictions{{"ab", 21.5f}, {"ac", 22.5f}}));

  // What it has to say without a context serves the next one.
  fst::PrecomputedPredictionsData data = predictor->GetPrecomputedPredictionsData();
  fst::Prediction* const best = data.mutable_predictions_for_state(0)->mutable_prediction(0);
  EXPECT_EQ(std::vector<int32_t>(best->label().begin(), best->label().end()), Labels("ab_"));
  // A cost the model itself would not give proves that the answer below comes from the list.
  best->set_cost(4);
  context.SetText("");
  EXPECT_EQ(MakePredictor(nullptr, nullptr, data)->Predict(&context, 1).front().second, 4);
}

TEST_F(CharLmTest, AddsDiscounts) {
  // The keys are labels without the end label: 2 and 3 spell "ab". Its discount is 4 times 0.5, so
  // "ab" rises from 11 to 13 and falls behind "ac".
  const WeightDiscounter discounter(0.5, {{std::string("\2\3", 2), 4}, {std::string("\5"), 254}});
  const WordPredictions expected = {{"ac", 12}, {"ab", 13}};  // "é" is forbidden
  EXPECT_EQ(MakePredictor(nullptr, &discounter)->PredictLabels({}, false, 9), expected);

  // Nor does the model's list of predictions allow it.
  fst::PrecomputedPredictionsData data;
  fst::PredictionsForState* const state = data.add_predictions_for_state();
  state->set_state(kUnigramState);
  fst::Prediction* const forbidden = state->add_prediction();
  for (const int32_t label : Labels("é_")) forbidden->add_label(label);
  forbidden->set_cost(kInfinity);
  fixtures::UserModel user_words(symbols_, lm_, UserModelParams());
  EXPECT_EQ(MakePredictor(user_words.rescoring(), &discounter, data)->PredictLabels({}, false, 1),
            (WordPredictions{{"ac", 12}}));
}

TEST_F(CharLmTest, AddsTheUsersOwnWords) {
  for (const char* word : {"ab", "ac", "cab", "qu"}) symbols_.AddSymbol(word);
  fixtures::UserModel user_words(symbols_, lm_, UserModelParams());
  const auto predictor = MakePredictor(user_words.rescoring());
  // Learning happens after the predictor was made, so it has to consult the user model at the time
  // of the request.
  for (const char* words : {"ab ac", "ab cab", "ab qu"}) user_words.Learn(words);
  const WordPredictions predictions = predictor->PredictLabels(Labels("ab_"), false, 9);
  ASSERT_EQ(predictions.size(), 4u);
  // This is 0.25 for backing off plus 2 for the word, without the 10 that the model's own
  // predictions pay. "qu" is absent from the list because its letters have no symbols, whereas
  // "cab" has labels but no path in the model.
  EXPECT_EQ(predictions[1], std::make_pair(std::string("ac"), 2.25f));  // as it is spelled
  EXPECT_EQ(predictions[3].first, "cab");                               // no way to spell it
  EXPECT_EQ(predictions[3].second, std::numeric_limits<float>::max());
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
