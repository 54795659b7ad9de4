/*
 * Checks phrase prediction with a table in place of a language model and a stub in place of the
 * neural one. Predictors are made through the factory, so its conditions are exercised as well.
 * The fixture's context is shared by the calls of a test, which is why the tests compare its text
 * before and after. Expected costs are sums of table entries and, in the plain predictor, a
 * penalty for each word.
 */
#include "inputmethod/keyboard/decoder/fst/prediction/multi-word-predictor.h"

#include <gtest/gtest.h>

#include <cmath>
#include <map>
#include <string>

#include "inputmethod/keyboard/decoder/fst/context/word-context.h"
#include "inputmethod/keyboard/decoder/fst/prediction/multi-word-predictor-factory.h"
#include "inputmethod/keyboard/decoder/fst/proto/precomputed-predictions.pb.h"

namespace keyboard {
namespace decoder {
namespace {

using speech_decoder::keyboard::WordCompletion;

// Predicts by the last word of the context.
class TablePredictor : public NextWordPredictorInterface {
 public:
  explicit TablePredictor(std::map<std::string, WordPredictions> table)
      : table_(std::move(table)) {}

  // Only the overload that takes a context has answers, so a search that asked by a list of words
  // would find nothing.
  WordPredictions Predict(const std::vector<std::string>&, int32_t) override { return {}; }
  WordPredictions Predict(fst::WordContextInterface* context, int32_t count) override {
    const std::string& text = context->text();
    // Without a blank, rfind gives npos, and adding 1 wraps it to 0, so the whole text is the key.
    // An unknown word gets an empty entry and thus no predictions.
    WordPredictions predictions = table_[text.substr(text.rfind(' ') + 1)];
    if (predictions.size() > static_cast<size_t>(count)) predictions.resize(count);
    return predictions;
  }
  fst::PrecomputedPredictionsData GetPrecomputedPredictionsData() override { return {}; }

 private:
  std::map<std::string, WordPredictions> table_;
};

// Prefers phrases of a certain length, or none at all.
class LengthModel : public ::keyboard::lm::GraphRescoringModelInterface {
 public:
  neural::FloatMatrix ComputePosteriors(const neural::FloatMatrix& input) override {
    last_input = input;
    // One column for each phrase length that the caller offers. Setting rows to 2 yields a shape
    // the caller does not expect.
    neural::FloatMatrix posteriors(rows, input.cols());
    // Lengths count from 1 and columns from 0. A length outside the input leaves the columns
    // without a favourite.
    if (best_length >= 1 && best_length <= input.cols()) posteriors(0, best_length - 1) = 1;
    return posteriors;
  }
  int32_t num_inputs() const override { return 2; }
  int32_t num_outputs() const override { return outputs; }

  // Public, so that a test can change the answers between calls to the same predictor.
  int32_t best_length = 0;
  int32_t rows = 1;
  int32_t outputs = 1;
  neural::FloatMatrix last_input{0, 0};
};

class MultiWordPredictorTest : public testing::Test {
 protected:
  // Some words of the table, such as "extraordinary", get no symbol. That is enough for Predict,
  // which works with text; only words in completions are looked up as labels.
  MultiWordPredictorTest()
      : next_words_({{"how", {{"are", 1}, {"is", 2}}},
                     {"are", {{"you", 0.5}, {"they", 3}}},
                     {"you", {{"ok", 0.25}}},
                     {"is", {{"it", 1}}},
                     {"好", {{"吗", 1}}},
                     {"吗", {{"ok", 1}}},
                     {"an", {{"extraordinary", 1}, {"a", 1}}},
                     {"a", {{"extraordinary", 1}}},
                     {"odd", {{"one", -1}, {"two", 1}}}}) {
    symbols_.AddSymbol("<epsilon>", 0);
    for (const char* word : {"how", "are", "is", "you", "they", "ok", "it", "who", "odd"}) {
      symbols_.AddSymbol(word);
    }
    // One bare state is all the context needs here, as the predictions come from the table.
    lm_.SetStart(lm_.AddState());
    context_ = std::make_unique<fst::LmWordContext>(&symbols_, lm_, nullptr);
  }

  std::unique_ptr<MultiWordPredictorInterface> MakePredictor(int32_t min_words, int32_t max_words,
                                                             int32_t branching,
                                                             LengthModel* model = nullptr) {
    MultiWordParams params;
    params.min_words = min_words;
    params.max_words = max_words;
    params.branching = branching;
    params.word_penalty = 0.5;
    params.gesture_word_penalty = 0.25;
    params.cost_threshold = 2;
    // Passing a model is what turns graph rescoring on. The default parameters have to count as a
    // word model, or the factory would return null.
    return MakeMultiWordPredictor({&next_words_, &symbols_, model != nullptr, model}, {}, params);
  }

  WordPredictions Predict(MultiWordPredictorInterface* predictor, const std::string& text) {
    context_->SetText(text);
    // No entry of the table has more than two words, so asking for 9 cuts nothing off.
    WordPredictions predictions = predictor->Predict(context_.get(), 9);
    EXPECT_EQ(context_->text(), text);
    return predictions;
  }

  // Of one word each.
  std::vector<WordCompletion> MakeCompletions(
      const std::vector<std::pair<std::string, float>>& words) const {
    std::vector<WordCompletion> completions;
    for (const auto& [word, cost] : words) {
      const int32_t label = symbols_.Find(word);
      // The cost is stored twice because the threshold is compared with the last word's cost,
      // while the total belongs to the completion.
      completions.push_back({{{0, label, 0, 5, 1, cost}}, 1, cost});
    }
    return completions;
  }

  std::string Text(const WordCompletion& completion) const {
    std::string text;
    for (const auto& segment : completion.path) {
      text += (text.empty() ? "" : " ") + symbols_.Find(segment.olabel);
    }
    return text;
  }

  TablePredictor next_words_;
  ::fst::SymbolTable symbols_;
  ::fst::StdVectorFst lm_;
  std::unique_ptr<fst::LmWordContext> context_;
};

TEST_F(MultiWordPredictorTest, FollowsLikelyWords) {
  // Each word adds its table cost and 0.5. "are you ok" is 1.5 + 1 + 0.75 = 3.25. A phrase is
  // listed right before its own extensions, so "is" comes after everything that starts with "are".
  // With a branching of 1, "is" is still listed but gets no successor.
  const struct {
    int32_t min_words, max_words, branching;
    std::string text;
    WordPredictions predictions;
  } kCases[] = {
      {1, 1, 0, "how", {{"are", 1.5}, {"is", 2.5}}},
      // "they" costs too much.
      {1,
       3,
       0,
       "how",
       {{"are", 1.5}, {"are you", 2.5}, {"are you ok", 3.25}, {"is", 2.5}, {"is it", 4}}},
      {2, 2, 0, "how", {{"are you", 2.5}, {"is it", 4}}},
      {1, 2, 1, "how", {{"are", 1.5}, {"are you", 2.5}, {"is", 2.5}}},
      {1, 2, 0, "are", {{"you", 1}, {"you ok", 1.75}, {"they", 3.5}}},
      {1, 2, 0, "你好", {{"吗", 1.5}, {"吗ok", 3}}},
      {1, 2, 0, "an", {{"extraordinary", 1.5}, {"a", 1.5}}},  // no long phrases
      {1, 2, 0, "unheard", {}},
  };
  for (const auto& c : kCases) {
    const auto predictor = MakePredictor(c.min_words, c.max_words, c.branching);
    EXPECT_EQ(Predict(predictor.get(), c.text), c.predictions) << c.text;
  }
  // A missing context gives no predictions and is not an error.
  EXPECT_TRUE(MakePredictor(1, 2, 0)->Predict(nullptr, 9).empty());
}

TEST_F(MultiWordPredictorTest, ExtendsTheBestCompletions) {
  // A branching of 2 lets the two cheapest completions go on, which leaves "it" in third place
  // without phrases.
  const auto predictor = MakePredictor(1, 2, 2);
  std::vector<WordCompletion> completions =
      MakeCompletions({{"it", 1.9}, {"you", 1.5}, {"how", 0.5}});
  context_->SetText("so");
  predictor->ExtendCompletions({/*is_gesture=*/true}, context_.get(), &completions);
  EXPECT_EQ(context_->text(), "so");
  // "how are you" has ten characters with the blank before it.
  ASSERT_EQ(completions.size(), 8u);
  // The completions themselves stay, cheapest first, and the phrases are appended after them in
  // the order of the search.
  const std::vector<std::string> expected = {"how",         "you",    "it",        "how are",
                                             "how are you", "how is", "how is it", "you ok"};
  for (size_t i = 0; i < expected.size(); ++i) EXPECT_EQ(Text(completions[i]), expected[i]);
  const WordCompletion& phrase = completions[4];
  EXPECT_EQ(phrase.input_cost, 1);
  // A gesture raises the penalty to 0.5 + 0.25 = 0.75 per word, so "are" adds 1.75 and "you" adds
  // 1.25.
  EXPECT_EQ(phrase.graph_cost, 0.5 + 1.75 + 1.25);
  // The typed word ends at frame 5, and the added words take the last frame before that end.
  EXPECT_EQ(phrase.path[2].start_frame, 4);
  EXPECT_EQ(phrase.path[2].end_frame, 5);
  EXPECT_EQ(phrase.path[2].graph_cost, 1.25);
}

TEST_F(MultiWordPredictorTest, LetsAModelDecideOnTheLength) {
  LengthModel model;
  const auto predictor = MakePredictor(1, 3, 0, &model);
  // When the model favours no length, the longest phrase wins. "one" has a cost of -1, which as a
  // probability would be above 1, so the model's wish for two words has no effect there.
  const struct {
    int32_t best_length;
    std::string text, phrase;
  } kCases[] = {
      {1, "how", "are"},        {2, "how", "are you"},
      {3, "how", "are you ok"}, {0, "how", "are you ok"},  // none is better than the others
      {2, "you", "ok"},                                    // nothing follows
      {2, "odd", "one"},                                   // no probability
  };
  for (const auto& c : kCases) {
    model.best_length = c.best_length;
    EXPECT_EQ(Predict(predictor.get(), c.text).front().first, c.phrase) << c.text;
  }
  model.best_length = 3;
  Predict(predictor.get(), "how");
  // Allows two words at most, so the input must have two columns although the request before it
  // could use three.
  Predict(MakePredictor(1, 2, 0, &model).get(), "are");
  EXPECT_EQ(model.last_input.cols(), 2);
  // The first row holds probabilities of the whole phrase: "you ok" costs 0.5 + 0.25 = 0.75,
  // without the word penalty.
  EXPECT_FLOAT_EQ(model.last_input(0, 1), std::exp(-0.75));
  EXPECT_EQ(model.last_input(1, 0), 3);  // "you"
  EXPECT_EQ(model.last_input(1, 1), 6);  // "you ok"
  // An output of the wrong shape is ignored, and the one-word phrase comes first.
  model.rows = 2;
  EXPECT_EQ(Predict(predictor.get(), "how").front().first, "are");
}

TEST_F(MultiWordPredictorTest, LetsAModelExtendCompletions) {
  LengthModel model;
  model.best_length = 2;
  const auto predictor = MakePredictor(1, 3, 0, &model);
  // With a threshold of 2, "is" and "you" cost too much to go on, while "are" lies exactly on it
  // and does. "who" is cheapest but has no entry in the table.
  std::vector<WordCompletion> completions =
      MakeCompletions({{"is", 4}, {"you", 3}, {"are", 2}, {"how", 1}, {"who", 0.5}});
  context_->SetText("so");
  predictor->ExtendCompletions({false, /*text_length=*/2}, context_.get(), &completions);
  EXPECT_EQ(context_->text(), "so");
  // Unlike the plain predictor, this one replaces a completion by its phrase, so the number stays
  // at five.
  ASSERT_EQ(completions.size(), 5u);
  EXPECT_EQ(Text(completions[0]), "who");
  EXPECT_EQ(Text(completions[1]), "how are");
  // 1 for "how" and 1 for "are"; no penalty is added here.
  EXPECT_EQ(completions[1].graph_cost, 2);
  EXPECT_EQ(Text(completions[2]), "are you");
  EXPECT_EQ(completions[3].path.size() + completions[4].path.size(), 2u);
  EXPECT_EQ(model.last_input(1, 0), 2);  // " are" without the two that were typed
}

TEST_F(MultiWordPredictorTest, NeedsWordsAndAFittingModel) {
  fst::FstModelParams params;
  LengthModel model;
  // Captures by reference, so the changes to the model and the parameters below count from the
  // next call on.
  const auto make = [&](bool use_model) {
    return MakeMultiWordPredictor({&next_words_, &symbols_, use_model, &model}, params, {1, 2});
  };
  EXPECT_NE(make(true), nullptr);
  model.outputs = 2;
  EXPECT_EQ(make(true), nullptr);
  // The same unfitting model does no harm when rescoring is off.
  EXPECT_NE(make(false), nullptr);
  params.set_lm_type(fst::CHAR_LM);
  // A character model is refused even where no rescoring is asked for.
  EXPECT_EQ(make(false), nullptr);
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
