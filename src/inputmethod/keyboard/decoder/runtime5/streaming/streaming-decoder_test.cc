/*
 * Checks StreamingDecoder through its public methods, mostly with scripted languages whose words,
 * costs and results a test sets by hand, and in two tests with small real models. The fixture's
 * factory makes the languages and leaves a pointer to the latest one, so that a test can script it
 * before a decode and read back what it was given. Contexts are built from one-line texts, go
 * through Decode or ApplySpanResults, and are compared by text, score or spans. Whatever the
 * factory reads must be set before the load that it is meant for.
 */
#include "inputmethod/keyboard/decoder/runtime5/streaming/streaming-decoder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <cmath>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <thread>
#include <utility>
#include <vector>

#include "inputmethod/keyboard/decoder/runtime5/fst/make-personalized-decoder.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-delegator.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "testing/context-text.h"
#include "testing/keyboard-model.h"
#include "testing/languages.h"
#include "testing/scripted-language.h"
#include "testing/span-groups.h"
#include "testing/typing.h"

namespace keyboard {
namespace decoder {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

// One word of a scripted result. Its end counts from the start of the input, not of the word.
// Tapped text of n keys spans 2n - 1 frames here, so "cut" ends at 5. In "ab c" the first word
// takes the space with it and ends at 5, the second at 7.
struct Word {
  std::string text;
  int end = 0;  // frame
};

// Lays the words end to end, the first from 0: {"zut", 3}, {"alors", 5} becomes 0 to 3 and 3 to 5.
// So the ends must be given in rising order. Scores are negated costs, and -1 beats -2.
fst::FstDecoderHypothesis Hypothesis(const std::vector<Word>& words, float score) {
  std::vector<fst::HypothesisAlignment> alignment;
  for (const Word& word : words) {
    // Must be read before the new entry is added, since back() would then be that entry.
    const int start = alignment.empty() ? 0 : alignment.back().end;
    alignment.emplace_back();
    alignment.back().text = word.text;
    alignment.back().start = start;
    alignment.back().end = word.end;
  }
  return fst::FstDecoderHypothesis(std::move(alignment), 0, score, false, false);
}

std::vector<std::string> Texts(const Candidates& candidates) {
  std::vector<std::string> texts;
  for (const DecodedCandidate& candidate : candidates) texts.push_back(candidate.text());
  return texts;
}

// A test starts with a decoder that has no languages. Ids are given in the order of loading, from
// 1, so tests that name an id depend on the order of their Load calls.
class StreamingDecoderTest : public ::testing::Test {
 protected:
  StreamingDecoderTest() : languages_(MakeLanguageUtils(&decoding_context_, EnglishParams())) {
    StreamingDecoder::Options options;
    options.decoding_context = &decoding_context_;
    options.language_utils = &languages_;
    // Captures the fixture, so loads_ and while_loading_ are looked up at each load and not when
    // the decoder is made.
    options.decoder_factory = [this](const PersonalizedDecoderOptions& made_from) {
      auto language = std::make_unique<fixtures::ScriptedLanguage>();
      language->locale = made_from.locale;
      // Copied before while_loading_ runs. Params that are set during the load can therefore reach
      // the language only through the decoder, afterwards.
      language->experiment_params = made_from.experiment_params;
      language->loads = loads_;
      // Taken before the return hands the ownership over. The pointer is good for as long as the
      // decoder keeps the language.
      last_ = language.get();
      if (while_loading_) while_loading_();
      return language;
    };
    decoder_ = std::make_unique<StreamingDecoder>(std::move(options));
  }

  // These bad phrases belong to the language utils; a scripted language has bad_words of its own.
  // The phrase of two words lets a test see whether a candidate is judged together with the word
  // before it.
  static KeyboardLanguageParams EnglishParams() {
    KeyboardLanguageParams params = LanguageParams("en");
    params.add_bad_phrases("zut");
    params.add_bad_phrases("zut alors");
    return params;
  }

  // The path can be empty because a scripted language reads no file. The factory sets last_ during
  // the call, so it is the language just loaded.
  fixtures::ScriptedLanguage* Load(std::string_view locale) {
    EXPECT_TRUE(decoder_->LoadLanguageModel("", locale, ""));
    return last_;
  }

  // From now on, models are read from their files.
  void UseRealModels() {
    // The new decoder replaces the scripted one, and languages loaded into that one go with it, so
    // this has to come before the loads of a test. The layout belongs to the decoder as well and
    // is set anew.
    StreamingDecoder::Options options;
    options.decoding_context = &decoding_context_;
    options.language_utils = &languages_;
    options.decoder_factory = MakePersonalizedDecoder;
    decoder_ = std::make_unique<StreamingDecoder>(std::move(options));
    decoder_->SetKeyboardLayout(fixtures::QwertyLayout());
  }

  // Gives taps to every span, separators included, as if the whole line had been typed.
  static InputContext Typed(std::string_view line) {
    InputContext context = ContextOf(line);
    for (TextSpan& span : *context.mutable_spans()) {
      *span.mutable_touch_data() = fixtures::Taps(span.text());
    }
    return context;
  }

  // Drops the decoder's answer, which tells whether the text should be corrected. Tests that check
  // it call the decoder directly.
  Candidates Decode(InputContext* context) {
    Candidates candidates;
    decoder_->Decode(context, &candidates, nullptr);
    return candidates;
  }

  // Members are destroyed in reverse order. The decoder holds plain pointers to the context and
  // the languages, so it is declared after them and goes first.
  DecodingContext decoding_context_;
  LanguageUtilsDelegator languages_;
  // Whether the languages made from now on load successfully.
  bool loads_ = true;
  // When set, runs in the middle of a load, on the thread that loads.
  std::function<void()> while_loading_;
  fixtures::ScriptedLanguage* last_ = nullptr;
  std::unique_ptr<StreamingDecoder> decoder_;
};

// The user may be typing in another language, which would wait here for ever.
TEST_F(StreamingDecoderTest, AnswersWhileALanguageLoads) {
  Load("en")->words = {{"may", 1}};
  DecoderExperimentParams params;
  params.set_commas_as_spaces(true);
  while_loading_ = [&] {
    EXPECT_THAT(decoder_->GetDecodersContainingWord("may", /*main_lm_only=*/true), ElementsAre(1));
    decoder_->SetKeyboardLayout(fixtures::QwertyLayout());
    decoder_->SetDecoderExperimentParams(params);
  };
  // The factory copied the params before they were changed, so a true here shows that the decoder
  // passed the newer ones on once the model was there.
  EXPECT_TRUE(Load("de")->experiment_params.commas_as_spaces()) << "it came meanwhile";
}

TEST_F(StreamingDecoderTest, LanguagesAreNumberedAsTheyCome) {
  std::thread other;
  while_loading_ = [&] {
    // The load of "de" runs this callback too. Without the check it would assign to a thread that
    // is still to be joined, which ends the program.
    if (other.joinable()) return;
    other = std::thread([&] { decoder_->LoadLanguageModel("", "de", ""); });
    std::this_thread::sleep_for(std::chrono::milliseconds(20));  // time to come first
  };
  decoder_->LoadLanguageModel("", "en", "");
  other.join();
  EXPECT_EQ(decoder_->GetDecoderIdByName("en"), 1);
}

// With a real model. The word costs what the search alone says, 3.847, and 3 for being another one
// than the typed text, which costs 8 and 2.5 for each key.
TEST_F(StreamingDecoderTest, ScoresWordAndTypedText) {
  fst::FstModelParams params = fixtures::SmallModelParams();
  params.mutable_bikey_model_params()->set_lattice_literals_start_penalty(8);
  const fixtures::TemporaryDirectory directory;
  ASSERT_TRUE(fixtures::WriteKeyboardModel(
      fixtures::BuildKeyboardModel(fixtures::SmallWordCounts(), fixtures::SmallPairCounts()),
      params, directory.path()));
  UseRealModels();
  ASSERT_TRUE(decoder_->LoadLanguageModel(directory.path(), "en", ""));

  InputContext context = Typed("[gello^]");
  context.mutable_spans(0)->set_starts_sentence(true);
  std::map<std::string, float> scores;
  for (const DecodedCandidate& candidate : Decode(&context)) {
    scores.emplace(candidate.text(), candidate.score());
  }
  // The costs are negated: 3.847 + 3 = 6.847 for the word, and 8 + 5 * 2.5 = 20.5 for the five
  // keys of the typed text.
  EXPECT_NEAR(scores["hello"], -6.847, 1e-3);
  EXPECT_NEAR(scores["gello"], -20.5, 1e-3);
}

TEST_F(StreamingDecoderTest, ALanguageThatDoesNotLoadLeavesNoTrace) {
  DecoderExperimentParams params;
  params.set_use_neural_spatial_model(true);
  decoder_->SetDecoderExperimentParams(params);
  fixtures::ScriptedLanguage* const english = Load("en");
  loads_ = false;
  EXPECT_FALSE(decoder_->LoadLanguageModel("nowhere", "de", ""));
  // A single language gets the neural model when the params ask for it, but two do not, as the end
  // of the test shows. The failed load must not count as a second one.
  EXPECT_TRUE(english->experiment_params.use_neural_spatial_model());
  EXPECT_EQ(languages_.NumLanguages(), 1);

  loads_ = true;
  fixtures::ScriptedLanguage* const french = Load("fr");
  // 2 and not 3, as the failed load used up no id.
  EXPECT_EQ(decoder_->GetDecoderIdByName("fr"), 2);
  EXPECT_EQ(languages_.GetLanguages(), (std::vector<std::string>{"en", "fr"}));
  // Sent again, so that both are given the params now that there are two.
  decoder_->SetDecoderExperimentParams(params);
  EXPECT_FALSE(english->experiment_params.use_neural_spatial_model());
  EXPECT_FALSE(french->experiment_params.use_neural_spatial_model());
}

// Without a language there is no decoder to ask, yet each call has to return: with no candidates,
// with false, or with minus infinity as the score from a locale that is not loaded.
TEST_F(StreamingDecoderTest, AnswersWithoutLanguages) {
  InputContext context = Typed("[a^]");
  EXPECT_THAT(Decode(&context), IsEmpty());
  Candidates candidates;
  EXPECT_FALSE(decoder_->DecodeLiteral("", "<S>", false, 0, &candidates));
  decoder_->UpdateStreamingState(5, &context, &candidates);
  EXPECT_FALSE(decoder_->IsBadPhrase("a b", true));
  EXPECT_EQ(decoder_->ScoreWithLanguageModels("", {{"a", {"en"}}}), (LmScores{{-INFINITY}}));
  decoder_->AddOrIncrementTerm("", "a", "", 1, 0, 1);
  EXPECT_TRUE(decoder_->GetActiveDecoderOptions());
}

TEST_F(StreamingDecoderTest, BadWordsDontLead) {
  Load("en")->result.hypotheses = {Hypothesis({{"zut", 5}}, -1),
                                   Hypothesis({{"zut", 3}, {"alors", 5}}, -2),
                                   Hypothesis({{"but", 5}}, -3), Hypothesis({{"cut", 5}}, -4)};
  InputContext context = Typed("[cut^]");
  // "zut" has the best score but is bad, so the typed text goes to the top although it scores
  // lowest. The bad word may stay further down, while "zut alors" is gone.
  EXPECT_THAT(Texts(Decode(&context)),
              ElementsAre("cut", "zut", "but"));  // "cut" is what was typed
  Candidates candidates;
  EXPECT_FALSE(decoder_->Decode(&context, &candidates, nullptr)) << "nor does what follows correct";
  // From here on, the bad word that would have led is removed instead of being moved down.
  decoder_->SetDropBadTopCandidate(true);
  EXPECT_THAT(Texts(Decode(&context)), ElementsAre("cut", "but"));
  // The bad phrase is "zut alors", which forms only together with the end of the preceding text.
  // After "so" the same candidate is fine.
  EXPECT_TRUE(decoder_->IsBadCandidate("alors", "oh so zut", true));
  EXPECT_TRUE(decoder_->IsBadCandidate("alors", "oh so zut ", true)) << "as a next word";
  EXPECT_FALSE(decoder_->IsBadCandidate("alors", "so", true));
  // The same context is corrected once no bad word leads, so it was "zut" that held the correction
  // back before.
  last_->result.hypotheses = {Hypothesis({{"but", 5}}, -3)};
  EXPECT_TRUE(decoder_->Decode(&context, &candidates, nullptr));

  last_->result.hypotheses = {Hypothesis({{"but", 5}}, -30)};
  context = Typed("[zut^]");
  EXPECT_FALSE(decoder_->Decode(&context, &candidates, nullptr)) << "no word of the model";
}

TEST_F(StreamingDecoderTest, SwitchesLanguagesOnlyForAGain) {
  fixtures::ScriptedLanguage* const english = Load("en");
  fixtures::ScriptedLanguage* const german = Load("de");
  // The numbers are costs. German is cheaper for "was" by 3 - 2 = 1, which is less than the switch
  // cost of 2, so the word stays in the language that was active before it.
  english->words = {{"the", 1}, {"was", 3}};
  german->words = {{"der", 1}, {"was", 2}};
  for (auto* language : {english, german}) language->params.set_language_switch_cost(2);
  // Next words come from the language that the text before them is in.
  const auto language_after = [&](std::string_view text) {
    // Both are cleared, so a context found afterwards was set by this call. That the two differ
    // then shows that just one language was asked.
    english->context.clear();
    german->context.clear();
    Candidates candidates;
    decoder_->DecodeLiteral("", text, false, 0, &candidates);
    EXPECT_NE(english->context.empty(), german->context.empty());
    return german->context.empty() ? "en" : "de";
  };
  EXPECT_EQ(language_after("the"), "en");
  EXPECT_EQ(language_after("was"), "en");
  EXPECT_EQ(language_after("der"), "de");
  EXPECT_EQ(language_after("was"), "de");
  EXPECT_EQ(language_after("the"), "en");
  // Found although the list has it in lower case.
  EXPECT_EQ(language_after("Der"), "de");
  EXPECT_EQ(language_after("the"), "en");
  // The gain of 1 is now more than 0.5. The cost of the language that is switched to decides, as
  // English still has 2.
  german->params.set_language_switch_cost(0.5);
  EXPECT_EQ(language_after("was"), "de");
  // Goes back to English first. German would otherwise be the active language, and the next check
  // would not be about a switch.
  language_after("the");
  // Raises German's cost for "was" to 2 + 1 = 3, level with English, so there is nothing to gain.
  german->params.set_language_cost_offset(1);
  EXPECT_EQ(language_after("was"), "en");
}

TEST_F(StreamingDecoderTest, WhatAnotherLanguageKnowsIsNotBad) {
  fixtures::ScriptedLanguage* const english = Load("en");
  english->bad_words = {"die", "kut"};
  EXPECT_TRUE(decoder_->IsBadPhrase("die", true));
  fixtures::ScriptedLanguage* const german = Load("de");
  // That German knows "die" is enough to clear it. "kut" is in neither list of words and stays
  // bad.
  german->words = {{"die", 1}};
  EXPECT_FALSE(decoder_->IsBadPhrase("die", true));
  EXPECT_TRUE(decoder_->IsBadPhrase("kut", true));
}

// The German model has no bad phrases of its own.
TEST_F(StreamingDecoderTest, CorrectsToAWordThatIsBadInAnotherLanguage) {
  const fixtures::TemporaryDirectory directory;
  UseRealModels();
  const auto load = [&](const std::string& locale, const std::vector<fixtures::WordCount>& words,
                        const char* bad_word) {
    const fixtures::KeyboardModel model = fixtures::BuildKeyboardModel(words, {});
    fst::FstModelParams params = fixtures::SmallModelParams();
    if (bad_word != nullptr) params.add_phrases()->add_label(model.Label(bad_word));
    // A folder for each locale, so that the second model does not overwrite the first.
    const std::string path = directory.path() + "/" + locale;
    return fixtures::WriteKeyboardModel(model, params, path) &&
           decoder_->LoadLanguageModel(path, locale, "");
  };
  const auto best = [this] {
    InputContext context = Typed("[hekl^]");
    return Texts(Decode(&context)).front();
  };
  ASSERT_TRUE(load("en", {{"the", 100}, {"hell", 10}}, "hell"));
  // English alone calls "hell" bad, so the typed text leads. German knows the word without
  // objecting to it, and then it may lead.
  EXPECT_EQ(best(), "hekl");
  ASSERT_TRUE(load("de", {{"das", 100}, {"hell", 10}}, nullptr));
  EXPECT_EQ(best(), "hell");
}

// Each edit has its price, and says so.
TEST_F(StreamingDecoderTest, PricesEdits) {
  // The change is added to the scripted score of -1. "usa" to "USA" ends at -1 - 5 = -6: 2 for the
  // case of a word outside the vocabulary, and 3 more. "K" pays these 3 as well, but "I" does not,
  // since the model knows it. An accent is free in "café" and costs 7 on a single letter.
  const struct {
    std::string typed, word;
    int64_t reasons;
    float change;
  } kCases[] = {
      {"teh", "the", 16, -3},      {"the", "the", 0, 0},    {"dont", "don't", 1024, -1},
      {"a", "b", 4, -9},           {"the", "The", 32, -2},  {"may", "May", 32, -4},
      {"usa", "USA", 32 | 64, -5}, {"cafe", "café", 0, 0},  {"coop", "co-op", 128 | 1024, -4},
      {"a", "á", 8, -7},           {"ni", "你", 0, 0},      {"nihao", "你好", 2, -6},
      {"i", "I", 32, -2},          {"k", "K", 32 | 64, -5},
  };
  fixtures::ScriptedLanguage* const english = Load("en");
  // With "may" in the vocabulary, "May" pays the case penalty of 4, where "The" pays 2.
  english->words = {{"may", 1}, {"I", 1}};
  // The penalties all differ, so that one taken for another shows in the score.
  english->params.set_connector_insertion_penalty(1);
  english->params.set_case_change_penalty_in_vocab(4);
  english->params.set_case_change_penalty_oov(2);
  english->params.set_cjk_candidate_penalty(6);
  DecoderExperimentParams switches;
  switches.set_single_char_accent_penalty(7);
  decoder_->SetDecoderExperimentParams(switches);
  for (const auto& c : kCases) {
    // The word has to reach the last frame of the input: 2 * 3 - 1 = 5 for "teh". size() counts
    // bytes, which are letters here because the typed texts are ASCII.
    english->result.hypotheses = {
        Hypothesis({{c.word, 2 * static_cast<int>(c.typed.size()) - 1}}, -1)};
    InputContext context = Typed("[" + c.typed + "^]");
    const Candidates candidates = Decode(&context);
    ASSERT_FALSE(candidates.empty()) << c.word;
    EXPECT_EQ(candidates[0].text(), c.word);
    EXPECT_EQ(candidates[0].score_adjustment_bits(), c.reasons) << c.word;
    EXPECT_FLOAT_EQ(candidates[0].score(), -1 + c.change) << c.word;
  }
}

TEST_F(StreamingDecoderTest, KeyProbabilitiesOfLargeCosts) {
  fixtures::ScriptedLanguage* const english = Load("en");
  english->result.hypotheses = {Hypothesis({{"a", 1}}, -1)};
  // e^-200 is about 1e-87, too small for a float, so the costs have to be compared with the lowest
  // one before they are turned into probabilities. The differences 0, 0 and 200 then give one half
  // each and nothing.
  english->result.keys = {{"a", 200}, {"b", 200}, {"c", 400}};
  InputContext context = Typed("[a^]");
  Candidates candidates;
  fst::KeyPredictions keys;
  decoder_->Decode(&context, &candidates, &keys);
  EXPECT_EQ(keys, (fst::KeyPredictions{{"a", 0.5}, {"b", 0.5}, {"c", 0}}));
}

// A decode may have widened the composing region; the next one must not judge by that.
TEST_F(StreamingDecoderTest, ForgetsWhatTheLastDecodeWantedToCorrect) {
  fixtures::ScriptedLanguage* const english = Load("en");
  english->words = {{"ax", 1}};
  english->result.hypotheses = {Hypothesis({{"ab", 3}}, -1), Hypothesis({{"ax", 3}}, -2)};
  InputContext context = Typed("[ab^]");
  Decode(&context);
  context = Typed("ab| |[^]");
  decoder_->Decode(&context, nullptr, nullptr);
  english->result.hypotheses = {Hypothesis({{"ax", 5}, {"c", 7}}, -1),
                                Hypothesis({{"ab", 5}, {"d", 7}}, -2)};
  std::vector<std::string> candidates[2];
  for (const bool widened : {false, true}) {
    context = Typed("ab| |[c^]");
    // Both passes decode the same text after the same words. Only the start of the composing
    // region differs, so texts and scores must come out equal.
    if (widened) context.set_start_of_composing_span_index(0);
    for (const DecodedCandidate& candidate : Decode(&context)) {
      candidates[widened].push_back(candidate.text() + std::to_string(candidate.score()));
    }
  }
  // Without this check, two empty lists would pass as equal.
  EXPECT_EQ(candidates[0].size(), 3u);
  EXPECT_EQ(candidates[0], candidates[1]);
}

TEST_F(StreamingDecoderTest, MoreSuggestionsForTheSameText) {
  fixtures::ScriptedLanguage* const english = Load("en");
  english->result.hypotheses = {Hypothesis({{"good", 7}}, -1)};
  english->result.partial_selections = {Hypothesis({{"go", 3}}, -5), Hypothesis({{"g", 1}}, -6)};
  InputContext context = Typed("[good^]");
  Decode(&context);
  Candidates more;
  // A count of 1 adds "go", the better of the two partial selections, behind the candidates of the
  // last decode.
  decoder_->UpdateStreamingState(1, &context, &more);
  EXPECT_THAT(Texts(more), ElementsAre("good", "go"));

  more.Clear();
  // The kept results are for "good". They say nothing about a text with one more letter, so none
  // are offered.
  InputContext other = Typed("[goodn^]");
  decoder_->UpdateStreamingState(1, &other, &more);
  EXPECT_THAT(more, IsEmpty());
}

TEST_F(StreamingDecoderTest, AGestureKeepsItsCandidatesWhileTheFingerMoves) {
  fixtures::ScriptedLanguage* const english = Load("en");
  const TouchData whole = fixtures::GestureAlong({{0, 0}, {10, 0}, {20, 0}, {30, 0}, {40, 0}});
  InputContext context = ContextOf("[^]");
  context.mutable_spans(0)->set_source(TextSpan::GESTURE);
  // Restores all five points before it cuts, since the call before has shortened the list.
  const auto decode_points = [&](int count) {
    TouchData* touches = context.mutable_spans(0)->mutable_touch_data();
    *touches = whole;
    touches->mutable_touch_points()->DeleteSubrange(count, 5 - count);
    return Texts(Decode(&context));
  };
  english->result.hypotheses = {Hypothesis({{"hello", 5}}, -1)};
  EXPECT_THAT(decode_points(3), ElementsAre("hello"));
  // From here the language finds nothing, so the "hello" that still appears was kept from the
  // decode before.
  english->result.hypotheses.clear();
  EXPECT_THAT(decode_points(4), ElementsAre("hello"));
  decode_points(5);  // the finger is up
  EXPECT_THAT(decode_points(5), IsEmpty());
}

TEST_F(StreamingDecoderTest, NumbersHaveNoCorrections) {
  // For a typed "2-" the better scored "to" is removed and nothing is corrected. For "tp" both
  // candidates stay.
  Load("en")->result.hypotheses = {Hypothesis({{"to", 3}}, -1), Hypothesis({{"2-", 3}}, -2)};
  Candidates candidates;
  EXPECT_FALSE(decoder_->DecodeLiteral("2-", "<S>", false, 0, &candidates));
  EXPECT_THAT(Texts(candidates), ElementsAre("2-"));
  EXPECT_TRUE(decoder_->DecodeLiteral("tp", "<S>", false, 0, &candidates));
  EXPECT_THAT(Texts(candidates), ElementsAre("to", "2-"));

  // The touches remain those of "tp", so the text of the span alone makes the difference. "x-2" is
  // numeric too, although it starts with a letter.
  for (const char* text : {"22", "x-2", "tp"}) {
    InputContext context = Typed("[tp^]");
    context.mutable_spans(0)->set_text(text);
    const bool is_word = std::string_view(text) == "tp";
    EXPECT_EQ(decoder_->Decode(&context, &candidates, nullptr), is_word) << text;
    EXPECT_EQ(Texts(candidates).front() == "to", is_word) << text;
  }
}

TEST_F(StreamingDecoderTest, ASelectedPageIsNoWord) {
  Load("en")->result.hypotheses = {Hypothesis({{std::string(300, 'a'), 300}}, -1)};
  // The limit on the length lies between the two: 40 letters are decoded, while 300 give nothing
  // even though the language has a hypothesis.
  for (const int length : {40, 300}) {
    Candidates candidates;
    decoder_->DecodeLiteral(std::string(length, 'b'), "<S>", false, 0, &candidates);
    EXPECT_EQ(candidates.empty(), length == 300);
  }
}

// Chosen candidates in the text

void AddCandidate(const std::vector<SpanGroup>& groups, TextSpan* span) {
  DecodedCandidate candidate = CandidateOf(groups);
  // The id of the language loaded first, which is English in the tests that call this.
  candidate.set_locale_id(1);
  *span->add_candidates() = std::move(candidate);
}

TEST_F(StreamingDecoderTest, WritesCandidatesIntoSpans) {
  // In the lines, | separates spans, the brackets hold the composing region, ^ is the cursor and <
  // > a selection. A group is a text and the number of spans that it covers, 1 unless given.
  // {"keyboard", 3} takes up "key", the space and "board"; {" ", 0} is a space that has no span
  // yet.
  const struct {
    std::string_view before;
    std::vector<SpanGroup> groups;
    TextSpan::Source source;
    bool all_spans;
    std::string_view after;
  } kCases[] = {
      {"[gello^]", {{"hello"}}, TextSpan::AUTO_CORRECTION, true, "[hello^]"},
      {"gold| |[night^]",
       {{"good"}, {" "}, {"night"}},
       TextSpan::AUTO_CORRECTION,
       true,
       "good| |[night^]"},
      {"gold| |[nigth^]",
       {{"good"}, {" "}, {"night"}},
       TextSpan::AUTO_CORRECTION,
       false,
       "gold| |[night^]"},
      // One word for three spans, alone and with another one behind it.
      {"a| |key| |[board^]", {{"keyboard", 3}}, TextSpan::AUTO_CORRECTION, true, "a| |[keyboard^]"},
      {"key| |board| |[ix^]",
       {{"keyboard", 3}, {" "}, {"is"}},
       TextSpan::AUTO_CORRECTION,
       true,
       "keyboard| |[is^]"},
      // A space that nobody typed.
      {"hello|[^]", {{"hello"}, {" ", 0}, {"world"}}, TextSpan::GESTURE, true, "hello| |[world^]"},
      {"gold|[nigth^]",
       {{"good"}, {" ", 0}, {"night"}},
       TextSpan::AUTO_CORRECTION,
       false,
       "gold| |[night^]"},
      // One that is there already.
      {"gold| |[nigth^]",
       {{"good"}, {" ", 0}, {"night"}},
       TextSpan::AUTO_CORRECTION,
       true,
       "good| |[night^]"},
      {"[<gel>lo]", {{"hello"}}, TextSpan::SUGGESTION, true, "[<hel>lo]"},
      {"[gello^]", {{""}}, TextSpan::AUTO_CORRECTION, true, "[gello^]"},
      // More spans than there are.
      {"[board^]", {{"keyboard", 3}}, TextSpan::AUTO_CORRECTION, true, "[board^]"},
  };
  Load("en");
  for (const auto& c : kCases) {
    InputContext context = ContextOf(c.before);
    // The candidate belongs to the last composing span, and its groups are counted back from
    // there, even to spans before the region. {"keyboard", 3} needs three spans, so with
    // "[board^]" alone nothing is written.
    const int last = context.end_of_composing_span_index() - 1;
    AddCandidate(c.groups, context.mutable_spans(last));
    decoder_->ApplySpanResults(&context, last, 0, c.source, c.all_spans);
    EXPECT_EQ(LineOf(context), c.after);
  }
}

// How a candidate was chosen decides what becomes of the words that it covers, and whether they can
// still be corrected together with the next one.
TEST_F(StreamingDecoderTest, WhoChoosesDecidesWhatIsWritten) {
  // The spans "wir", " ", "the", " " and "night" have the indices 0 to 4, so 4 is "night", and -1
  // means that there is nothing to take back. In words, < comes before the former text and
  // parentheses hold the other candidates. Where the last text lacks "night", that word is still
  // in the run and can change together with the next one; otherwise a new run has begun after it.
  const struct {
    TextSpan::Source source, source_of_the;
    bool is_unfinished;
    // Each with what it was before, what else was offered, and a star once it is committed.
    std::string_view words;
    int revertible;           // the first word that a backspace takes back
    std::string_view before;  // the text that the next decode goes on from
  } kCases[] = {
      {TextSpan::AUTO_CORRECTION, TextSpan::TAP, false, "wir* the* night<nigth(nights)*", 4,
       "wir  the  "},
      {TextSpan::AUTO_CORRECTION, TextSpan::TAP, true, "wir* the* night<nigth(nights)*", 4,
       "wir  the  night  "},
      {TextSpan::SUGGESTION, TextSpan::TAP, false, "wir* the<the* night<nigth*", -1,
       "wir  the  night  "},
      {TextSpan::SUGGESTION, TextSpan::USER_EDIT, false, "wir* the<the* night<nigth*", -1,
       "wir  the  night  "},
      {TextSpan::SUGGESTION, TextSpan::VOICE_IME, false, "wir* the* night<nigth*", -1,
       "wir  the  night  "},
      {TextSpan::GESTURE, TextSpan::TAP, false, "wir* the night<nigth(the night)(nights)", 4,
       "wir  the  "},
  };
  fixtures::ScriptedLanguage* const english = Load("en");
  english->words = {{"the", 1}, {"night", 1}};
  english->params.set_reset_streaming_score_margin(100);  // no word is ever clear
  Load("de")->words = {{"wir", 1}};
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.source);
    InputContext context;
    const auto type = [&](std::string_view line, const std::vector<Word>& words) {
      std::vector<Word> others = words;
      // A rival that differs by one letter and scores 1 less, which is well within the margin of
      // 100.
      others.back().text += "s";
      english->result.hypotheses = {Hypothesis(words, -1), Hypothesis(others, -2)};
      context = Typed(line);
      Decode(&context);
    };
    // Decoded word by word, as a user types it, so that "night" joins a run that "the" has begun.
    // "the" ends at 5, or at 7 with its space, and the nine keys of "the nigth" end at 17.
    type("wir| |[the^]", {{"the", 5}});
    type("wir| |the| |[nigth^]", {{"the", 7}, {"night", 17}});
    context.mutable_spans(2)->set_source(c.source_of_the);
    AddCandidate({{"the"}, {" "}, {"night"}}, context.mutable_spans(4));
    context.mutable_spans(4)->mutable_candidates(0)->set_ends_with_word_piece(c.is_unfinished);
    AddCandidate({{"nights"}}, context.mutable_spans(4));
    decoder_->ApplySpanResults(&context, 4, 0, c.source, true);

    std::string words;
    for (const TextSpan& span : context.spans()) {
      words += span.text();
      if (span.has_original_span()) words += "<" + span.original_span().text();
      for (const DecodedCandidate& other : span.candidates()) words += "(" + other.text() + ")";
      if (span.segment_id() != 0) words += "*";
    }
    EXPECT_EQ(words, c.words);
    EXPECT_EQ(context.revertible_span_index(), c.revertible);
    EXPECT_EQ(context.spans(0).locale_id(), 2);
    EXPECT_EQ(context.spans(4).locale_id(), 1);

    // Adds a space and "x" as spans 5 and 6. The composing region then runs from 6 to 7, the end
    // not included.
    const InputContext next_word = Typed(" |x");
    for (const TextSpan& span : next_word.spans()) *context.add_spans() = span;
    context.set_start_of_composing_span_index(6);
    context.set_end_of_composing_span_index(7);
    context.set_start_of_selection_span_index(6);
    context.set_end_of_selection_span_index(6);
    Decode(&context);
    EXPECT_EQ(english->context, c.before);
  }
}

TEST_F(StreamingDecoderTest, AChosenWordSetsTheLanguage) {
  Load("en")->words = {{"the", 1}, {"was", 1}};
  Load("de")->words = {{"der", 1}, {"was", 1}};
  // Returns the language that was active before this choice, so what a choice did shows in the
  // answer to the next one.
  const auto choose = [this](const char* word, int locale_id) {
    InputContext context = Typed("[wax^]");
    AddCandidate({{word}}, context.mutable_spans(0));
    context.mutable_spans(0)->mutable_candidates(0)->set_locale_id(locale_id);
    decoder_->ApplySpanResults(&context, 0, 0, TextSpan::SUGGESTION, true);
    return context.spans(0).current_locale_id();  // the language until then
  };
  const struct {
    bool keeps_for_known_words;
    const char* word;
    int locale_id;
  } kCases[] = {{false, "was", 2}, {true, "was", 1}, {true, "der", 2}};
  for (const auto& c : kCases) {
    DecoderExperimentParams params;
    params.set_keep_language_for_known_words(c.keeps_for_known_words);
    decoder_->SetDecoderExperimentParams(params);
    // Starts each case from English. The last call then reads what the middle one left: with the
    // switch on, "was" keeps English, which knows it, while "der" still changes to German.
    choose("the", 1);
    choose(c.word, 2);
    EXPECT_EQ(choose("the", 1), c.locale_id) << c.word;
  }
}

TEST_F(StreamingDecoderTest, ACorrectionKeepsWhatItReplaces) {
  Load("en");
  InputContext context = Typed("key| |[board^]");
  TextSpan* span = context.mutable_spans(2);
  AddCandidate({{"keyboard", 3}}, span);
  AddCandidate({{"keyboards", 3}}, span);
  AddCandidate({{"boat"}}, span);
  span->mutable_candidates(0)->set_is_autocorrection(true);
  span->mutable_candidates(1)->set_candidate_id(77);
  decoder_->ApplySpanResults(&context, 2, 0, TextSpan::AUTO_CORRECTION, true);

  ASSERT_EQ(context.spans_size(), 1);
  const TextSpan& joined = context.spans(0);
  EXPECT_EQ(joined.source(), TextSpan::AUTO_CORRECTION);
  EXPECT_EQ(joined.original_span().text(), "key board");
  // 3 + 1 + 5 taps, so the one for the space is kept too.
  EXPECT_EQ(joined.original_span().touch_data().touch_points_size(), 9);
  EXPECT_EQ(context.revertible_span_index(), 0);
  std::vector<std::string> texts;
  std::set<int> ids;
  for (const DecodedCandidate& candidate : joined.candidates()) {
    texts.push_back(candidate.text());
    ids.insert(candidate.candidate_id());
    EXPECT_TRUE(candidate.alignment().empty()) << "it stands for one span now";
  }
  EXPECT_THAT(texts, ElementsAre("keyboard", "keyboards"));  // "boat" was for "board" alone
  EXPECT_EQ(ids.size(), 2u);
  // An id that was set stays. The candidate without one has been given a new id, which must be
  // neither 0 nor the same.
  EXPECT_EQ(ids.count(77), 1u);
  EXPECT_EQ(ids.count(0), 0u);
}

TEST_F(StreamingDecoderTest, APickedWordCanStillBeChangedToAnother) {
  Load("en");
  for (const bool is_phrase : {false, true}) {
    InputContext context = Typed("[wax^]");
    for (const char* word : {"was", "way"}) AddCandidate({{word}}, context.mutable_spans(0));
    context.mutable_spans(0)->mutable_candidates(0)->set_is_multi_word(is_phrase);
    decoder_->ApplySpanResults(&context, 0, 0, TextSpan::SUGGESTION, true);
    // A chosen phrase loses its alternatives. A single word keeps both candidates, the chosen one
    // among them.
    EXPECT_EQ(context.spans(0).candidates_size(), is_phrase ? 0 : 2);
  }
}

// Other engines know words for it.
TEST_F(StreamingDecoderTest, AWordTakesThePlaceOfAnEmoji) {
  Load("en");
  for (const bool is_word : {true, false}) {
    InputContext context = ContextOf("[^]");
    TextSpan* const span = context.mutable_spans(0);
    TextSpanSetText(span, "😀", /*strip_zero_width_spaces=*/false);
    AddCandidate({{is_word ? "happy" : "😃"}}, span);
    decoder_->ApplySpanResults(&context, 0, 0, TextSpan::SUGGESTION, true);
    // The span of an emoji is marked as a separator. Both marks have to go when a word takes its
    // place, and stay for another emoji.
    EXPECT_EQ(span->is_separator(), !is_word);
    EXPECT_EQ(span->is_emoji(), !is_word);
  }
}

TEST_F(StreamingDecoderTest, CommitsTheBeginningOfASpan) {
  Load("en");
  // "goodnight" has nine letters. A length of 4 leaves "night" as a span that is still being
  // composed; 9 and 100 leave no rest, so the whole span is replaced.
  for (const int length : {4, 9, 100}) {  // the length comes from the client
    InputContext context = Typed("[goodnight^]");
    AddCandidate({{"good"}}, context.mutable_spans(0));
    context.mutable_spans(0)->mutable_candidates(0)->set_partial_selection_length(length);
    decoder_->ApplySpanResults(&context, 0, 0, TextSpan::SUGGESTION, true);
    EXPECT_EQ(context.spans(0).text(), "good");
    const bool leaves_rest = length == 4;
    ASSERT_EQ(context.spans_size(), leaves_rest ? 2 : 1);
    EXPECT_EQ(context.start_of_composing_span_index(), leaves_rest ? 1 : 0);
    if (leaves_rest) {
      EXPECT_EQ(context.spans(1).text(), "night");
    }
  }
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
