/*
 * Checks predictors made by the factory against small models with known costs and against a plain
 * reimplementation of the back-off walk on a larger generated one. Other tests change the user's
 * words while a predictor is alive, to show that its cached lists don't go stale, and cover stored
 * predictions, compound pieces and missing parts. Most go through MakePredictor and compare with
 * ExpectNear.
 */
#include "inputmethod/keyboard/decoder/fst/prediction/next-word-predictor.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <set>

#include "inputmethod/keyboard/decoder/fst/context/word-context.h"
#include "inputmethod/keyboard/decoder/fst/prediction/next-word-predictor-factory.h"
#include "inputmethod/keyboard/decoder/fst/proto/fst-model-params.pb.h"
#include "testing/keyboard-model.h"
#include "testing/user-model.h"

namespace keyboard {
namespace decoder {
namespace {

// The parts hold plain pointers into the model and the user's words, so both must outlive the
// predictor that is returned.
std::unique_ptr<NextWordPredictorInterface> MakePredictor(
    const fixtures::KeyboardModel& model, speech_decoder::keyboard::RescoringModel* user_words,
    const fst::PrecomputedPredictionsData& precomputed = {},
    const fst::FstModelParams& params = {}) {
  NextWordPredictorParts parts;
  parts.main_lm = model.lm.get();
  parts.word_symbols = &model.word_symbols;
  parts.rescoring_model = user_words;
  return MakeNextWordPredictor(parts, params, precomputed);
}

void ExpectNear(const WordPredictions& actual, const WordPredictions& expected,
                const std::string& what) {
  // A failed size check leaves this helper, though not the calling test, and so keeps the loop
  // from indexing past the shorter list.
  ASSERT_EQ(actual.size(), expected.size()) << what;
  for (size_t i = 0; i < actual.size(); ++i) {
    EXPECT_EQ(actual[i].first, expected[i].first) << what;
    EXPECT_NEAR(actual[i].second, expected[i].second, 0.001) << what;
  }
}

TEST(NextWordPredictorTest, PredictsWhatFollowsAContext) {
  const auto model =
      fixtures::BuildKeyboardModel(fixtures::SmallWordCounts(), fixtures::SmallPairCounts());
  const auto predictor = MakePredictor(model, nullptr);
  fst::LmWordContext context(&model.word_symbols, *model.lm, nullptr);
  // Costs above 10 belong to words that were not found after the context and come from the unigram
  // state with its penalty. The unknown word in "hello xyz" cuts off the context, so "the" costs
  // 11.386 there, just as it does for empty text.
  const struct {
    std::string text;
    WordPredictions predictions;
  } kCases[] = {
      {"<S>", {{"good", 0.992f}, {"hello", 1.183f}, {"how", 1.294f}, {"the", 14.255f}}},
      {"good", {{"morning", 0.553f}, {"night", 0.981f}, {"the", 14.312f}}},
      {"<S> hello", {{"world", 0.043f}, {"the", 14.518f}}},
      {"", {{"the", 11.386f}, {"you", 12.079f}, {"he", 12.303f}}},
      {"hello xyz", {{"the", 11.386f}}},
      {"good", {}},
  };
  for (const auto& c : kCases) {
    context.SetText(c.text);
    // Each case asks for as many words as it lists, so the last one asks for none and must get an
    // empty result although "good" has followers.
    const int32_t count = c.predictions.size();
    ExpectNear(predictor->Predict(&context, count), c.predictions, c.text);
  }
  // The empty string is dropped on the way to labels, which leaves "hello" as the context.
  EXPECT_EQ(predictor->Predict({"", "hello"}, 1).front().first, "world");
}

// What PredictFromLm should find, word by word. Words without a context cost a penalty. Their list
// holds it, so that it is paid on top of what backing off to the list costs.
std::vector<float> ExpectedCosts(const fixtures::KeyboardModel& model, int32_t start, size_t count,
                                 bool has_list) {
  std::map<int32_t, float> costs;
  float offset = 0;
  for (int32_t state = start; state != -1;) {
    // State 0 is the unigram state and 10 the back-off cost. With a back-off weight w and an arc
    // weight a, a word reached by one back-off costs 10 + w + a when the arcs are read, and 20 + w
    // + a when it comes from the list.
    if (state == 0 && (has_list || state == start)) offset += 10;
    int32_t next = -1;
    float backoff = 0;
    for (::fst::ArcIterator<::fst::StdConstFst> it(*model.lm, state); !it.Done(); it.Next()) {
      const ::fst::StdArc& arc = it.Value();
      if (arc.olabel == 0) {
        next = arc.nextstate;
        backoff = 10 + arc.weight.Value();
      } else {
        // The walk goes from the longest context to shorter ones, and emplace keeps the first cost
        // of a label, as the predictor does with words it already has.
        costs.emplace(arc.olabel, offset + arc.weight.Value());
      }
    }
    // Added after the loop, so that words of this state don't pay for leaving it.
    offset += backoff;
    state = next;
  }
  std::vector<float> sorted;
  for (const auto& [label, cost] : costs) sorted.push_back(cost);
  std::sort(sorted.begin(), sorted.end());
  sorted.resize(std::min(count, sorted.size()));
  return sorted;
}

// More words than there are contexts in the cache, and in the end more than its lists hold.
TEST(NextWordPredictorTest, FindsTheCheapestWordsOfTheModel) {
  std::vector<fixtures::WordCount> words;
  std::vector<fixtures::PairCount> pairs;
  fixtures::GenerateCounts(300, 2000, &words, &pairs);
  const auto model = fixtures::BuildKeyboardModel(words, pairs);
  const auto predictor = MakePredictor(model, nullptr);
  speech::NgramFstState lm_state(*model.lm, true);
  // The second round of 5 can be served from lists made for 20. With 40 the unigram list is too
  // short to be used, so the penalty is expected once instead of twice.
  for (const int32_t count : {5, 20, 5, 40}) {
    // The cache is built for 100 states, so 130 contexts push it past its limit and results must
    // hold with or without a cached list.
    for (size_t i = 0; i < 130; ++i) {
      const std::vector<std::string> context = {words[i].word};
      // Predict on a list of words starts from the sentence start, so the expected state must not
      // start from the unigram state.
      const std::vector<float> expected = ExpectedCosts(
          model, lm_state.GetState({model.Label(words[i].word)}, /*from_unigram=*/false), count,
          /*has_list=*/count <= 20);
      const WordPredictions predictions = predictor->Predict(context, count);
      ASSERT_EQ(predictions.size(), expected.size());
      for (size_t j = 0; j < expected.size(); ++j) {
        ASSERT_NEAR(predictions[j].second, expected[j], 0.001) << context[0] << " " << j;
      }
      // A repeated call may be answered from the cache and has to give exactly the same words and
      // costs.
      EXPECT_EQ(predictor->Predict(context, count), predictions);
    }
  }
}

TEST(NextWordPredictorTest, MixesInTheUsersOwnWords) {
  std::vector<fixtures::WordCount> words = fixtures::SmallWordCounts();
  // These words are in the model but rare, so "ee" can reach the top three only with the user's
  // help.
  for (const char* word : {"aa", "bb", "cc", "dd", "ee"}) words.push_back({word, 1});
  auto model = fixtures::BuildKeyboardModel(words, fixtures::SmallPairCounts());
  // Added after the model was built, so no arc carries this label and only the user's side can
  // propose it.
  model.word_symbols.AddSymbol("wichita");
  const std::vector<std::string> context = {"good"};
  // The baseline comes from a predictor without user words; the same list must return once
  // everything is forgotten.
  const WordPredictions before = MakePredictor(model, nullptr)->Predict(context, 3);

  // A rare word, one that is likely anyway, and one that the main model doesn't know.
  fixtures::UserModel user_words(model.word_symbols, *model.lm, fixtures::SmallModelParams());
  user_words.Learn("good ee", 8);
  user_words.Learn("night");
  user_words.Learn("wichita");
  const auto predictor = MakePredictor(model, user_words.rescoring());
  const WordPredictions boosted = predictor->Predict(context, 3);
  // The cost -log(0.8) is about 0.223, which puts "ee" first and pushes the third word of the
  // baseline out.
  ExpectNear(boosted, {{"ee", -std::log(0.8f)}, before[0], before[1]}, "boosted");
  EXPECT_EQ(predictor->Predict(context, 3), boosted);
  // Learned while the predictor exists, so it must consult the user's model on each call. At
  // -log(0.1), about 2.303, the word comes last of four.
  user_words.Learn("good wichita");
  ExpectNear({predictor->Predict(context, 4).back()}, {{"wichita", -std::log(0.1f)}},
             "the word unknown to the model");

  for (const char* word : {"ee", "night", "wichita", "good"}) user_words.Forget(word);
  // Fails if a list shaped by the user's words had been kept in the cache.
  ExpectNear(predictor->Predict(context, 3), before, "forgotten");
}

TEST(NextWordPredictorTest, ForgetsWithTheUser) {
  const auto model =
      fixtures::BuildKeyboardModel(fixtures::SmallWordCounts(), fixtures::SmallPairCounts());
  fixtures::UserModel user_words(model.word_symbols, *model.lm, fixtures::SmallModelParams());
  // Learned before the predictor is made, so a user's influence on the lists cached at loading
  // would show up after Forget.
  user_words.Learn("good night", 8);
  const auto predictor = MakePredictor(model, user_words.rescoring());
  EXPECT_EQ(predictor->Predict({"good"}, 1).front().first, "night");
  user_words.Forget("night");
  EXPECT_EQ(predictor->Predict({"good"}, 1).front().first, "morning");
}

TEST(NextWordPredictorTest, StartsWithThePredictionsOfTheModel) {
  const auto model =
      fixtures::BuildKeyboardModel(fixtures::SmallWordCounts(), fixtures::SmallPairCounts());
  fst::PrecomputedPredictionsData data =
      MakePredictor(model, nullptr)->GetPrecomputedPredictionsData();
  // The list without a context comes first, then the one for the sentence start.
  ASSERT_EQ(data.predictions_for_state_size(), 2);
  EXPECT_EQ(data.predictions_for_state(0).state(), 0);
  EXPECT_EQ(data.predictions_for_state(1).state(), 1);
  const fst::Prediction& best = data.predictions_for_state(0).prediction(0);
  EXPECT_EQ(model.Word(best.label(0)), "the");
  EXPECT_NEAR(best.cost(), 11.386, 0.001);

  // Reading the arcs would give 11.386, so a cost of 3 proves that the stored list was used.
  data.mutable_predictions_for_state(0)->mutable_prediction(0)->set_cost(3);
  fst::LmWordContext context(&model.word_symbols, *model.lm, nullptr);
  // The two versions lie on either side of the limit in the factory: the first still gets the
  // penalty, 3 + 10 = 13, and the second keeps its 3.
  for (const auto& [version, cost] : std::map<int32_t, float>{{20170515, 13}, {20170516, 3}}) {
    fst::FstModelParams params;
    params.set_lm_content_version(version);
    const auto predictor = MakePredictor(model, nullptr, data, params);
    // The stored list is used only if it holds at least as many words as are asked for here.
    const WordPredictions predictions = predictor->Predict(&context, 18);
    const auto the = std::find_if(predictions.begin(), predictions.end(),
                                  [](const auto& p) { return p.first == "the"; });
    ASSERT_NE(the, predictions.end());
    EXPECT_EQ(the->second, cost);
  }
}

TEST(NextWordPredictorTest, PredictsNeitherPiecesOfCompoundsNorWhatIsNoWord) {
  ::fst::SymbolTable symbols;
  ::fst::StdVectorFst lm;
  symbols.AddSymbol("<epsilon>", 0);
  lm.SetStart(lm.AddState());
  // Labels run from 1 to 4 in this order and double as arc weights, so with the penalty of 10
  // "haus" costs 11 and "tür" 14.
  for (const char* word : {"haus", "+tür", "haus+", "tür"}) {
    const int32_t label = symbols.AddSymbol(word);
    lm.AddArc(0, ::fst::StdArc(label, label, label, 0));
  }
  const int32_t no_word = symbols.AddSymbol("</S>");
  // The infinite weight must keep this label out of the list even though it has a symbol.
  lm.AddArc(0, ::fst::StdArc(no_word, no_word, ::fst::StdArc::Weight::Zero(), 0));
  lm.AddArc(0, ::fst::StdArc(99, 99, 1, 0));  // a label without a symbol
  fst::FstModelParams params;
  // The marker makes the factory choose the compound predictor, which the cast below confirms.
  params.set_marker_characters("+");
  const auto predictor = MakeNextWordPredictor({&lm, &symbols}, params);
  ExpectNear(predictor->Predict({"haus"}, 9), {{"haus", 11}, {"tür", 14}}, "");
  auto* const compound = dynamic_cast<CompoundNextWordPredictor*>(predictor.get());
  ASSERT_NE(compound, nullptr);
  // The piece "+tür" has a symbol but is refused as a word, so it gets -1 just like the unknown
  // "xyz".
  EXPECT_EQ(compound->WordsToLabels({"haus", "+tür", "xyz"}), (std::vector<int32_t>{1, -1, -1}));
}

TEST(NextWordPredictorTest, NeedsAModel) {
  const auto model = fixtures::BuildKeyboardModel({{"a", 1}}, {});
  // The factory must return null before it touches the model, as the predictor's constructor would
  // abort on a null one.
  EXPECT_EQ(MakeNextWordPredictor({nullptr, &model.word_symbols}, {}), nullptr);
  EXPECT_EQ(MakeNextWordPredictor({model.lm.get(), nullptr}, {}), nullptr);
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
