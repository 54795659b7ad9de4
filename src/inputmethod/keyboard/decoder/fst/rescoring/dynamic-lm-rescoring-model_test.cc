/*
 * Tests the user's models in two settings. With a Typist, a small keyboard model is written to
 * disk, loaded and typed on, and the candidates are compared before and after the user model
 * learns or forgets. With the Rescoring struct there is no search, and costs, states and
 * parameters are asked for directly. Most expected costs are the negative logarithm of a count
 * over a denominator, where a minimum replaces a smaller total.
 */
#include "inputmethod/keyboard/decoder/fst/rescoring/dynamic-lm-rescoring-model.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "inputmethod/keyboard/decoder/fst/model/fst-model.h"
#include "inputmethod/keyboard/decoder/fst/words/bise-symbols.h"
#include "inputmethod/keyboard/decoder/fst/words/weight-discounter.h"
#include "inputmethod/keyboard/decoder/lm/dynamic/dynamic-lm.h"
#include "inputmethod/keyboard/decoder/proto/decoder-adaptation.pb.h"
#include "speech/decoder2/rescoring/rescoring_lm_params.pb.h"
#include "speech/portable/fst/augmented_symbol_table.h"
#include "testing/keyboard-model.h"
#include "testing/typing.h"
#include "testing/typist.h"
#include "testing/user-model.h"

namespace keyboard::decoder {
namespace {

using fixtures::Taps;
using fixtures::Typist;
using fst::FstModel;
using fst::FstModelParams;
using speech_decoder::kNoScore;

// Goes by way of files, so loading is tested as well. The directory is local, so the model must be
// loaded before the function returns.
std::unique_ptr<FstModel> MakeModel(const FstModelParams& params) {
  const fixtures::TemporaryDirectory directory;
  const auto model =
      fixtures::BuildKeyboardModel(fixtures::SmallWordCounts(), fixtures::SmallPairCounts(),
                                   {/*literals=*/false, /*user_words=*/true});
  CHECK(fixtures::WriteKeyboardModel(model, params, directory.path()));
  return FstModel::LoadFromDirectory(directory.path());
}

// With an order of 3 a word is seen after up to two others, with 1 without any context. The type
// decides which entry of the model's parameters applies.
lm::DynamicLm MakeUserModel(int max_order = 3, const std::string& path = "") {
  LanguageModelDescriptor descriptor;
  descriptor.set_file_path(path);
  descriptor.set_type(LanguageModelDescriptor::USER_HISTORY);
  descriptor.set_version_code(LanguageModelDescriptor::VERSION_MUTABLE_TRIEMAP);
  lm::DynamicLm::Options options;
  options.max_ngram_order = max_order;
  // The braces build the result in place, so the model needs neither a copy nor a move.
  return {descriptor, options};
}

// Sets the context anew on each call and keeps the order of the list, so front() is the search's
// first choice. Scores are negated into costs: a score of -3.62 becomes 3.62, and lower is better.
std::vector<std::pair<std::string, float>> Candidates(Typist* typist, std::string_view context,
                                                      std::string_view typed) {
  typist->SetContext(context);
  std::vector<std::pair<std::string, float>> candidates;
  const auto list = typist->Type(Taps(typed));
  for (const auto& h : list.hypotheses()) candidates.emplace_back(h.text, -h.score());
  return candidates;
}

// The tests declare the user model before the typist, which holds a pointer to it, so that the
// typist is destroyed first.
class UserModelInSearchTest : public testing::Test {
 protected:
  // With nullptr the typist works without a user model, which gives the results to compare with.
  std::unique_ptr<Typist> MakeTypist(lm::DynamicLm* user_model) {
    Typist::Parts parts;
    parts.user_model = user_model;
    return Typist::Create(*model_, std::move(parts));
  }

  const std::unique_ptr<FstModel> model_ = MakeModel(fixtures::SmallModelParams());
};

TEST_F(UserModelInSearchTest, KnowsNothingAndChangesNothing) {
  auto user_model = MakeUserModel();
  const auto typist = MakeTypist(&user_model), without = MakeTypist(nullptr);
  for (const char* typed : {"hrllo", "wrd", "good nighr", "goodmorning"}) {
    const auto candidates = Candidates(without.get(), "<S>", typed);
    // Two empty lists would be equal too, so there must be something to compare.
    EXPECT_GT(candidates.size(), 1u);
    // Texts, order and costs have to match exactly, with no tolerance: an empty user model must
    // not shift a cost even by rounding.
    EXPECT_EQ(Candidates(typist.get(), "<S>", typed), candidates) << typed;
  }
}

TEST_F(UserModelInSearchTest, ExpectsWhatTheUserHasTyped) {
  auto user_model = MakeUserModel();
  const auto typist = MakeTypist(&user_model);
  // Checked before anything is learnt, so that the change further down can only come from
  // learning.
  EXPECT_NE(Candidates(typist.get(), "good", "zorblx").front().first, "zorblax");
  EXPECT_EQ(Candidates(typist.get(), "hello", "hekd").front().first, "held");
  // The typist has already decoded by now; what it learns must count in the next search without a
  // new typist.
  typist->Learn("<S> good zorblax", 3);
  typist->Learn("hello help");
  EXPECT_EQ(Candidates(typist.get(), "good", "zorblx").front().first, "zorblax");
  EXPECT_EQ(Candidates(typist.get(), "hello", "hekp").front().first, "help");
}

TEST_F(UserModelInSearchTest, ForgetsWhatIsRemoved) {
  auto user_model = MakeUserModel();
  const auto typist = MakeTypist(&user_model);
  const auto before = Candidates(typist.get(), "good", "hekp");
  typist->Learn("good help", 3);
  typist->Learn("hello world");
  // Shows that learning had an effect at all; otherwise the last comparison would prove nothing.
  EXPECT_NE(Candidates(typist.get(), "good", "hekp"), before);
  user_model.RemoveTerm("help");
  // If the search still held the old id, the counts of the new word would make "help" cheaper, and
  // the list would differ from `before`.
  typist->Learn("good zorblax", 3);  // gets the id of the word that went
  EXPECT_EQ(Candidates(typist.get(), "good", "hekp"), before);
}

TEST_F(UserModelInSearchTest, RemembersTheNextDay) {
  const fixtures::TemporaryDirectory directory;
  const std::string path = directory.path() + "/history";
  const auto predictions = [](Typist* typist) {
    typist->SetContext("good");
    return typist->Predict(2);
  };
  {
    // The inner block ends the first typist and the first model before the second model reads the
    // same file.
    auto user_model = MakeUserModel(3, path);
    const auto typist = MakeTypist(&user_model);
    EXPECT_EQ(predictions(typist.get()).front().first, "morning");
    typist->Learn("good zorblax", 8);
    // The second model knows nothing but what this writes.
    EXPECT_TRUE(user_model.Flush());
  }
  auto user_model = MakeUserModel(3, path);
  ASSERT_EQ(user_model.Load(), lm::DynamicLm::LoadResult::kLoaded);
  const auto typist = MakeTypist(&user_model);
  EXPECT_EQ(predictions(typist.get()).front().first, "zorblax");
  // Eight sightings after "good" are divided by the minimum of 10, not by 8, which gives a cost of
  // about 0.22. A single lost count would give 0.36 and fail.
  EXPECT_NEAR(predictions(typist.get()).front().second, -std::log(0.8), 0.01);
  EXPECT_EQ(Candidates(typist.get(), "good", "zorblx").front().first, "zorblax");
}

// Words are spelled letter by letter; the user's models know them as a whole.
TEST(UserModelInCharacterModelTest, SpellingCostsWhatTheWholeWordDoes) {
  FstModelParams params = fixtures::SmallModelParams();
  params.set_lm_type(fst::CHAR_LM);
  params.set_word_terminator_symbol(fixtures::kWordTerminator);
  // Three sightings must make "held" cheaper. Over 1000, the minimum that the word test below
  // works with, 3 would be rarer than the 3 in 400 of the main model; over 10 they are more
  // frequent.
  params.mutable_dynamic_lm_params(0)->set_min_unigram_denominator(10);
  const auto costs_of = [](const std::vector<std::pair<std::string, float>>& candidates) {
    // If a text comes twice the map keeps the first, which the search ranked higher.
    return std::map<std::string, float>(candidates.begin(), candidates.end());
  };
  // The response decides whether MakeLm sees histories as kept. The costs must come out the same
  // either way.
  for (const auto response : {speech_decoder::FstSearchParams::WORD_TOKEN_LATTICE,
                              speech_decoder::FstSearchParams::RESCORED_WORD_LATTICE}) {
    params.mutable_search_params()->set_response(response);
    const fixtures::TemporaryDirectory directory;
    ASSERT_TRUE(fixtures::WriteKeyboardModel(
        fixtures::BuildCharacterModel(fixtures::SmallWordCounts()), params, directory.path()));
    const auto model = FstModel::LoadFromDirectory(directory.path());
    ASSERT_NE(model, nullptr);
    auto user_model = MakeUserModel();
    Typist::Parts parts;
    parts.user_model = &user_model;
    const auto typist = Typist::Create(*model, std::move(parts));
    ASSERT_NE(typist, nullptr);
    EXPECT_NEAR(costs_of(Candidates(typist.get(), "<S>", "hello"))["hello"], 3.62, 0.02);
    // The wrong letter costs about 2.04 more than the right one above.
    EXPECT_NEAR(costs_of(Candidates(typist.get(), "<S>", "hwllo"))["hello"], 5.66, 0.02);
    auto costs = costs_of(Candidates(typist.get(), "<S>", "hel"));
    EXPECT_NEAR(costs["held"], 10.24, 0.02);

    typist->Learn("held", 3);
    // The word goes from 3 in 400 to 3 in 10, so its cost falls by log 40, about 3.69, from 10.24
    // to about 6.55. The spelling must carry the whole difference, no more and no less.
    costs["held"] -= std::log(400 / 3.0) - std::log(10 / 3.0);
    const auto learnt = costs_of(Candidates(typist.get(), "<S>", "hel"));
    // Only "held" was taught, so the other words must keep their costs although they share letters
    // with it. A word missing from the candidates makes at() throw.
    for (const char* word : {"held", "help", "hello", "hold", "world"}) {
      EXPECT_NEAR(learnt.at(word), costs.at(word), 0.01) << word;
    }
  }
}

// The model proposes no word that it forbids. The user may type and teach it like any other.
TEST(UserModelInCharacterModelTest, ForbiddenWordsAreOnlyTyped) {
  FstModelParams params = fixtures::SmallModelParams();
  params.set_lm_type(fst::CHAR_LM);
  params.set_word_terminator_symbol(fixtures::kWordTerminator);
  const fixtures::KeyboardModel parts = fixtures::BuildCharacterModel(fixtures::SmallWordCounts());
  const fixtures::TemporaryDirectory directory;
  ASSERT_TRUE(fixtures::WriteKeyboardModel(parts, params, directory.path()));
  // The discounter's key is made of the labels of the letters, one byte each, and not of the
  // letters themselves.
  std::string he;
  for (const char* letter : {"h", "e"}) he += static_cast<char>(parts.Label(letter));

  std::vector<std::vector<std::pair<std::string, float>>> answers[2];
  for (const bool forbids : {false, true}) {
    // Loaded again for each round, so that the discounter and what was learnt stay out of the
    // other one.
    const auto model = FstModel::LoadFromDirectory(directory.path());
    if (forbids) {
      // Has to be set before the typist is made, because MakeLm hands the discounter on when the
      // rescoring model is initialized.
      model->set_weight_discounter(
          std::make_unique<WeightDiscounter>(1, std::map<std::string, uint8_t>{{he, 254}}));
    }
    auto user_model = MakeUserModel();
    Typist::Parts typist_parts;
    typist_parts.user_model = &user_model;
    const auto typist = Typist::Create(*model, std::move(typist_parts));
    // Typed in full before it is taught, and with a wrong letter afterwards. Both lists go into
    // the comparison at the end.
    answers[forbids].push_back(Candidates(typist.get(), "good", "held"));
    typist->Learn("good held", 3);
    answers[forbids].push_back(Candidates(typist.get(), "good", "hekd"));
    EXPECT_EQ(answers[forbids].back().front().first, "held");
    const auto predictions = typist->Predict(9);
    // Here the two rounds must differ: "held" is predicted after "good" only where its beginning
    // isn't forbidden.
    EXPECT_EQ(std::any_of(predictions.begin(), predictions.end(),
                          [](const auto& word) { return word.first == "held"; }),
              !forbids);
    const auto completed = typist->Type(Taps("he"), /*with_completions=*/true);
    // A forbidden beginning must not bring an infinite cost into the list, even when completions
    // are asked for.
    for (const auto& h : completed.hypotheses()) EXPECT_TRUE(std::isfinite(h.score())) << h.text;
  }
  // Typing must not notice the ban, before or after learning, down to the exact costs.
  EXPECT_EQ(answers[true], answers[false]);
}

// A model of whole words or segments with one of the user's, but no search.
struct Rescoring {
  // Leaves Init to the tests, which may add symbols first. The parts point to one another, so an
  // object must stay where it was made.
  Rescoring(const fixtures::KeyboardModel& words, const FstModelParams& params, int max_order = 3,
            const DecoderAdaptationParams& adaptation = {})
      : symbols(words.word_symbols), user_model(MakeUserModel(max_order)) {
    model.set_params(params);
    // A copy, because one test makes several of these from the same words.
    model.set_lm_fst(std::unique_ptr<const ::fst::StdFst>(words.lm->Copy()));
    if (params.lm_type() == fst::BISE_LM) {
      model.set_bise_symbols(std::make_unique<fst::BiseSymbols>(&symbols, params));
    }
    rescoring = std::make_unique<DynamicLmRescoringModel>(std::vector{&user_model}, &symbols,
                                                          &model, adaptation);
  }
  int32_t Label(const std::string& word) const { return static_cast<int32_t>(symbols.Find(word)); }

  // The order matters: members are destroyed from the last to the first, so `rescoring` goes
  // before what it points to, and the model with its segment symbols before `symbols`.
  speech::AugmentedSymbolTable symbols;
  FstModel model;
  lm::DynamicLm user_model;
  std::unique_ptr<DynamicLmRescoringModel> rescoring;
};

TEST(DynamicLmRescoringModelTest, ScoresWordsAfterAContext) {
  const auto words = fixtures::BuildKeyboardModel(fixtures::SmallWordCounts(), {});
  for (const int max_order : {1, 3}) {
    Rescoring r(words, fixtures::SmallModelParams(), max_order);
    ASSERT_TRUE(r.rescoring->Init({}));
    fixtures::Teach("good night", 5, &r.user_model);
    // Leaves a label that was valid once and has no word now.
    const int32_t removed = r.symbols.AddSymbol("gone");
    r.symbols.RemoveSymbol(removed);
    const int32_t state = r.rescoring->ContextState({r.Label("good")}, false);
    const auto cost = [&](int32_t label) { return r.rescoring->Costs(state, label, 0)[0]; };
    // With order 1 the context is ignored: 5 in at least 1000 words, a cost of about 5.30. With
    // order 3 it is 5 in at least 10 after "good", about 0.69.
    EXPECT_NEAR(cost(r.Label("night")), -std::log(max_order == 1 ? 5 / 1000.0 : 5 / 10.0), 0.001);
    // No label at all, a word that the user never typed, a removed one and one far beyond the
    // table: each must give `kNoScore` and no crash.
    for (const int32_t unknown : {-1, r.Label("world"), removed, removed + 1000}) {
      EXPECT_EQ(cost(unknown), kNoScore) << unknown;
    }
  }
}

TEST(DynamicLmRescoringModelTest, TakesItsParametersFromModelAndAdaptation) {
  const auto words = fixtures::BuildKeyboardModel(fixtures::SmallWordCounts(), {});
  const struct {
    LanguageModelDescriptor::LanguageModelType type;
    std::optional<float> adapted_scale;  // from a request, so anything
    // In the second case the entry doesn't fit the user model's type, so 1 and 6 are the defaults
    // of the message. In the last one NaN leaves the scale at 0.5, while the cost of 3 is still
    // taken.
    float scale, oov_cost;
  } kCases[] = {
      {LanguageModelDescriptor::USER_HISTORY, std::nullopt, 0.5, 4},
      {LanguageModelDescriptor::CONTACTS, std::nullopt, 1, 6},  // another kind of model
      {LanguageModelDescriptor::USER_HISTORY, 0.25, 0.25, 3},
      {LanguageModelDescriptor::USER_HISTORY, 1.5, 1, 3},
      {LanguageModelDescriptor::USER_HISTORY, NAN, 0.5, 3},
  };
  for (const auto& c : kCases) {
    FstModelParams params;
    fst::DynamicLmParams* const lm_params = params.add_dynamic_lm_params();
    lm_params->set_type(c.type);
    lm_params->set_oov_cost(4);
    // Not usable as a denominator. Init must replace it and succeed all the same.
    lm_params->set_min_unigram_denominator(0);
    lm_params->mutable_weight_combination_params()->set_rescore_lm_scale(0.5);
    DecoderAdaptationParams adaptation;
    if (c.adapted_scale) {
      LmAdaptationParams* const adapted = adaptation.add_lm_params();
      adapted->set_lm_type(c.type);
      adapted->set_lm_scale(*c.adapted_scale);
      // Differs from the entry's 4, so the result tells which of the two was used.
      adapted->set_oov_cost(3);
    }
    Rescoring r(words, params, 3, adaptation);
    ASSERT_TRUE(r.rescoring->Init({}));
    ASSERT_EQ(r.rescoring->user_models().size(), 1u);
    EXPECT_EQ(r.rescoring->user_models()[0].rescore_scale, c.scale);
    EXPECT_EQ(r.rescoring->user_models()[0].oov_cost, c.oov_cost);
  }
}

TEST(DynamicLmRescoringModelTest, GathersTheSegmentsOfAWord) {
  const auto words =
      fixtures::BuildSegmentModel({{{"hel", "lo"}, 2}, {{"he", "llo"}, 1}, {{"you"}, 1}});
  FstModelParams params = fixtures::SmallModelParams();
  params.set_lm_type(fst::BISE_LM);
  Rescoring r(words, params);
  // The user's model knows whole words, so these need labels of their own beside those of their
  // segments.
  r.symbols.AddSymbol("hello");
  r.symbols.AddSymbol("you");
  ASSERT_TRUE(r.rescoring->Init({}));
  // "hello" follows "you" 4 times; over the minimum of 10 that is 0.4, the probability expected
  // below.
  fixtures::Teach("you hello you", 4, &r.user_model);

  // A context that ends inside a word still has its beginning after a reset.
  r.rescoring->SetContext({r.Label("S___you"), r.Label("B___hel")}, false);
  speech_decoder::RescoringLm& lm = *r.rescoring->components()->lm();
  lm.Reset();
  std::vector<float> scores;
  int32_t end = -1;
  ASSERT_TRUE(lm.ScoreNextWord(lm.ContextState(), r.Label("E___lo"), 2, &scores, &end));
  // First the user's cost of the whole word, then the main cost of its segments. That is only the
  // 2 of the last one, since the first came with the context.
  EXPECT_THAT(scores, testing::ElementsAre(testing::FloatNear(-std::log(0.4f), 0.001), 2));

  // Another way to cut the word leads to the same state.
  int32_t state = r.rescoring->ContextState({r.Label("S___you")}, false);
  for (const char* segment : {"B___he", "E___llo"}) {
    // Only the scores of the last segment are checked, once the word is complete.
    scores.clear();
    ASSERT_TRUE(lm.ScoreNextWord(state, r.Label(segment), 3, &scores, &state));
  }
  // This time both segments were scored, so their main costs add up to 3 + 3 = 6.
  EXPECT_THAT(scores, testing::ElementsAre(testing::FloatNear(-std::log(0.4f), 0.001), 6));
  // The state depends on the words so far and not on how they were cut, so paths with different
  // segments can meet.
  EXPECT_EQ(state, end);
}

}  // namespace
}  // namespace keyboard::decoder
