/*
 * Drives the updater through one fixture that stands in for the session. A test sets the typed
 * text with `Type` or `Gesture`, changes the vocabulary, the parameters, the shortcuts or the
 * request, and hands results to the fixture's `Update`. That builds a fresh updater, runs it on
 * the context and returns the texts left in the first span, with a star before the correction. The
 * context lives on between calls, so a second `Update` in a test also shows that the candidates of
 * the first one are replaced and not added to.
 */
#include "inputmethod/keyboard/decoder/runtime5/reply/decoder-results-response-updater.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <limits>
#include <set>

#include "inputmethod/keyboard/decoder/proto/language-model-descriptor.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/candidates/candidate-alignment.h"
#include "inputmethod/keyboard/decoder/runtime5/candidates/candidate-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/keycorrection/key-correction-manager.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "testing/context-text.h"
#include "testing/languages.h"
#include "testing/scripted-decoder.h"
#include "testing/typing.h"
#include "testing/usage-log.h"

namespace keyboard {
namespace decoder {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

// One bit per type of model, at the place of the type's number, so that the sources of a word can
// be joined with `|`.
constexpr int kMain = 1 << LanguageModelDescriptor::MAIN;
constexpr int kHistory = 1 << LanguageModelDescriptor::USER_HISTORY;

// Knows the words that it is told about.
struct Vocabulary : DecoderResultsResponseUpdater::DecoderUtils {
  std::map<std::string, int, std::less<>> sources;
  std::set<std::string, std::less<>> blacklist, greylist;

  int32_t GetVocabularySources(std::string_view text) const override {
    const auto found = sources.find(text);
    return found == sources.end() ? 0 : found->second;
  }
  bool IsBlacklisted(std::string_view text) const override { return blacklist.count(text) > 0; }
  bool IsBlacklistedCandidate(const DecodedCandidate& candidate) const override {
    return IsBlacklisted(candidate.text());
  }
  // The length of the word, negated, from the main model; half of it from the history.
  LmScores ScoreWithLanguageModels(std::string_view,
                                   const std::vector<LmScoreRequest>& requests) const override {
    // One list per request and in it one score per name, both in the order asked. For "hello" the
    // main model gives -5 and any other -2.5; a word missing from `sources` gets minus infinity
    // from each.
    LmScores scores;
    for (const LmScoreRequest& request : requests) {
      scores.emplace_back();
      const bool known = sources.count(request.text) > 0;
      for (const std::string& name : request.lm_names) {
        const float score = -static_cast<float>(request.text.size()) / (name == "main" ? 1 : 2);
        scores.back().push_back(known ? score : -std::numeric_limits<float>::infinity());
      }
    }
    return scores;
  }
  // The count in a set is 0 or 1, so a listed word lies above a threshold of 0.5 and any other
  // word below it.
  float GetGreylistScore(std::string_view word) const override { return greylist.count(word); }
  std::vector<std::string> GetLanguageModelsForSource(int type) const override {
    if (type == LanguageModelDescriptor::MAIN) return {"main"};
    if (type == LanguageModelDescriptor::USER_HISTORY) return {"old history", "history"};
    return {};
  }
};

// Sets neither a kind nor an `lm_mask`; a test that needs a kind sets it on the returned
// candidate.
DecodedCandidate Result(const std::string& text, float score = -5) {
  DecodedCandidate result;
  result.set_text(text);
  result.set_score(score);
  RebuildAlignment(&result);
  return result;
}

class ResponseUpdaterTest : public ::testing::Test {
 protected:
  ResponseUpdaterTest() {
    params_.set_auto_correction(true);
    params_.set_auto_capitalization(true);
    params_.set_caps_mode(KeyboardRuntimeParams::CAPS_MODE_SENTENCES);
    request_.set_num_candidates(10);
    for (const char* word : {"hello", "hollow", "help", "omw"}) vocabulary_.sources[word] = kMain;
    // "gello" is not among the known words, which leaves room for a correction to "hello".
    Type("gello");
  }

  // Replaces the whole context, so a source or a deleted span that a test has set on the old span
  // is gone afterwards. The parameters, the vocabulary and `typed_text_count` stay as they are.
  void Type(std::string_view text) {
    context_ = ContextOf("[" + std::string(text) + "^]");
    *span()->mutable_touch_data() = fixtures::Taps(text);
    input_.typed_text = text;
    input_.may_autocorrect = true;
  }
  // A gesture that has not become a word yet.
  void Gesture() {
    // `may_autocorrect` is not touched and is still true from the `Type` call in the constructor,
    // so the best word of a gesture can get its star.
    context_ = ContextOf("[^]");
    span()->set_source(TextSpan::GESTURE);
    *span()->mutable_touch_data() = fixtures::Gesture("hello");
    input_.typed_text.clear();
  }
  TextSpan* span() { return context_.mutable_spans(0); }

  // The candidates, the correction with a star before it.
  std::vector<std::string> Update(const std::vector<DecodedCandidate>& results) {
    // Done on each call, so that a test may change `params_` between two calls. The metadata is
    // cleared too, and then lists only what this call has blacklisted.
    decoding_context_.SetRuntimeParams(params_);
    metadata_.Clear();
    MakeUpdater().Update({results.begin(), results.end()}, input_);
    std::vector<std::string> texts;
    for (const DecodedCandidate& candidate : span()->candidates()) {
      texts.push_back((candidate.is_autocorrection() ? "*" : "") + candidate.text());
    }
    return texts;
  }
  // The updater gets pointers to the members of the fixture and a reference to `request_`, so it
  // must not outlive the test. Its context text says that a sentence starts here.
  DecoderResultsResponseUpdater MakeUpdater() {
    DecoderResultsResponseUpdater::Dependencies dependencies;
    dependencies.decoder = &decoder_;
    dependencies.decoding_context = &decoding_context_;
    dependencies.experiment_params = &experiment_params_;
    dependencies.language_utils = language_utils_.get();
    dependencies.decoder_utils = &vocabulary_;
    dependencies.shortcuts = &shortcuts_;
    dependencies.emoji_shortcuts = &emoji_shortcuts_;
    dependencies.key_correction_manager = &key_correction_manager_;
    return DecoderResultsResponseUpdater(dependencies, request_, "<S>", &context_, &metadata_);
  }

  fixtures::ScriptedDecoder decoder_;
  DecodingContext decoding_context_;
  KeyboardRuntimeParams params_;
  DecoderExperimentParams experiment_params_;
  // Members are initialised in the order of their declaration: this one takes the address of
  // `decoding_context_`, and `key_correction_manager_` below takes the pointer held here and the
  // address of `log_`. Keep them in this order.
  const std::unique_ptr<LanguageUtilsInterface> language_utils_ =
      MakeLanguageUtils(&decoding_context_, LanguageParams("en"));
  Vocabulary vocabulary_;
  ShortcutMapping shortcuts_;
  EmojiShortcutMapping emoji_shortcuts_;
  fixtures::UsageLog log_;
  KeyCorrectionManager key_correction_manager_{language_utils_.get(), &log_};
  KeyboardDecoderRequest request_;
  InputContext context_;
  DecoderResponseMetadata metadata_;
  DecoderResultsResponseUpdater::Input input_;
};

TEST_F(ResponseUpdaterTest, OffersTypedTextAndCorrection) {
  EXPECT_THAT(Update({Result("hello"), Result("hollow")}),
              ElementsAre("gello", "*hello", "hollow"));
  EXPECT_EQ(span()->candidates(0).kind(), DecodedCandidate::KIND_TYPED_TEXT);
  EXPECT_EQ(span()->candidates(1).candidate_id(), 2);
  // The typed text is offered even when the decoder has found nothing.
  EXPECT_THAT(Update({}), ElementsAre("gello"));
}

TEST_F(ResponseUpdaterTest, CorrectsNothingWithoutReason) {
  const std::vector<DecodedCandidate> results = {Result("hello")};
  // Reads `input_` and `params_` at the time of the call, so each case below changes one condition
  // and calls `Type` to restore the span and the input before the next. The word must still be
  // offered, only without the star.
  const auto expect_no_correction = [&](const char* reason) {
    EXPECT_THAT(Update(results), ElementsAre(input_.typed_text, "hello")) << reason;
  };
  input_.may_autocorrect = false;
  expect_no_correction("the decoder says no");
  Type("gello");
  // The deleted word differs from the result in its capital, so case must not count in the
  // comparison.
  span()->mutable_deleted_span()->set_text("Hello");
  expect_no_correction("the user deleted this word");
  Type("gello");
  span()->set_source(TextSpan::USER_EDIT);
  expect_no_correction("the user edited the word");
  Type("www");
  expect_no_correction("an address begins");
  Type("gello");
  decoder_.options.emplace();
  decoder_.options->criteria_absent = false;
  decoder_.options->criteria.set_min_score_gap_type_0(100);
  expect_no_correction("the model wants a better one");
  // Without the reset the last case would pass because of the gap of 100 and prove nothing about
  // the parameter.
  decoder_.options.reset();
  params_.set_auto_correction(false);
  expect_no_correction("corrections are off");
}

// A result equal to the typed text is merged into the typed candidate: that one takes the score of
// -3 and keeps its kind, and "help" does not appear twice.
TEST_F(ResponseUpdaterTest, KnownTypedTextStays) {
  Type("help");
  EXPECT_THAT(Update({Result("help", -3), Result("hello", -7)}), ElementsAre("help", "hello"));
  EXPECT_EQ(span()->candidates(0).score(), -3) << "it knows what the decoder thinks of it";
  EXPECT_EQ(span()->candidates(0).kind(), DecodedCandidate::KIND_TYPED_TEXT);
}

// One capital alone, as in "G" or "G'", says only that the word begins with a capital, so "hello"
// becomes "Hello"; it takes "GELLO" to get "HELLO". The vocabulary knows "hello" but not the
// changed forms, which would score minus infinity. The -5 therefore shows that the models are
// asked for the text as the decoder gave it.
TEST_F(ResponseUpdaterTest, FollowsTheCaseOfTheTypedText) {
  const struct {
    std::string_view typed;
    std::string candidate;
  } kCases[] = {{"Gello", "Hello"}, {"GELLO", "HELLO"}, {"gello", "hello"},
                {"G", "Hello"},     {"G'", "Hello"}};
  for (const auto& c : kCases) {
    Type(c.typed);
    Update({Result("hello")});
    EXPECT_EQ(span()->candidates(1).text(), c.candidate);
    EXPECT_THAT(span()->candidates(1).lm_type_scores(), ElementsAre(-5)) << "the model's own case";
  }
  // In German the capital form is longer.
  Type("STRASE");
  // The ß turns into SS, so six characters become seven, and lengths taken from the decoder's form
  // no longer fit.
  Update({Result("straße")});
  EXPECT_THAT(GetCandidateWords(span()->candidates(1)), ElementsAre("STRASSE"));
  // An address has none.
  Type("Ann");
  Update({Result("anna@example.com")});
  EXPECT_EQ(span()->candidates(1).text(), "anna@example.com");
}

// "hello" takes the capital of "Gello" and then equals the later result "Hello". One candidate
// remains, with the sources of both spellings: main from "hello", history from "Hello". The
// blacklist holds only "hollow", so that word is caught, and reported, in the decoder's case. The
// empty result leaves no trace.
TEST_F(ResponseUpdaterTest, DropsDuplicatesAndBlacklistedWords) {
  vocabulary_.sources["Hello"] = kHistory;
  vocabulary_.blacklist = {"hollow"};
  Type("Gello");
  EXPECT_THAT(
      Update({Result("hello"), Result("hollow"), Result("Hello"), Result(""), Result("help")}),
      ElementsAre("Gello", "*Hello", "Help"));
  EXPECT_EQ(span()->candidates(1).lm_mask(), kMain | kHistory);
  EXPECT_THAT(metadata_.blacklisted_texts(), ElementsAre("hollow"));
  EXPECT_TRUE(span()->blacklisted_candidate_dropped());
}

// With one candidate wanted, "hello" takes the only place and "help" is dropped. The typed text
// does not count against the limit, and neither does the reading part "hell".
TEST_F(ResponseUpdaterTest, CountsResults) {
  request_.set_num_candidates(1);
  DecodedCandidate extra = Result("hell");
  extra.set_kind(DecodedCandidate::KIND_READING_PART);
  EXPECT_THAT(Update({Result("hello"), Result("help"), extra}),
              ElementsAre("gello", "*hello", "hell"));
}

TEST_F(ResponseUpdaterTest, ExpandsShortcuts) {
  shortcuts_["omw"] = {"on my way", false};
  Type("Omw");
  // The shortcut is found although it is stored as "omw", and its expansion takes the capital of
  // the typed "Omw". Nothing gets a star here.
  EXPECT_THAT(Update({Result("now")}), ElementsAre("Omw", "On my way", "Now"));
  vocabulary_.blacklist = {"on my way"};
  // A blacklisted expansion is dropped like a result, and reported as it is stored, without the
  // capital.
  EXPECT_THAT(Update({}), ElementsAre("Omw"));
  EXPECT_THAT(metadata_.blacklisted_texts(), ElementsAre("on my way"));

  emoji_shortcuts_["en"][":)"] = "😀";
  Type(":)");
  // Unlike the expansion above, the emoji comes before the typed text.
  EXPECT_THAT(Update({}), ElementsAre("😀", ":)"));
}

TEST_F(ResponseUpdaterTest, GestureStartsWithItsBestWord) {
  Gesture();
  DecodedCandidate best = Result("don't");
  // The letters that the gesture went through, where they differ from the word, become a candidate
  // of their own right after it. Once they are cleared below, that candidate is gone.
  best.set_input_text("dont");
  EXPECT_THAT(Update({best, Result("done")}), ElementsAre("*don't", "dont", "done"));
  best.clear_input_text();
  EXPECT_THAT(Update({best, Result("done")}), ElementsAre("*don't", "done"));

  // An expansion takes the star away from the word. `leads` decides only which of the two comes
  // first.
  shortcuts_["don't"] = {"do not", false};
  EXPECT_THAT(Update({best, Result("done")}), ElementsAre("don't", "do not", "done"));
  shortcuts_["don't"].leads = true;
  EXPECT_THAT(Update({best, Result("done")}), ElementsAre("do not", "don't", "done"));

  // The last touch point is now a move, so the gesture has not ended. Only the best word is given,
  // and the shortcut, which is still set, is left out.
  span()->mutable_touch_data()->mutable_touch_points()->rbegin()->set_action(ACTION_MOVE);
  EXPECT_THAT(Update({best, Result("done")}), ElementsAre("*don't")) << "one while it goes on";
}

// The original span holds the word that the gesture gave before. It is moved behind the next best
// one, not removed, so the user can still go back to it.
TEST_F(ResponseUpdaterTest, RepeatedGestureGivesAnotherWord) {
  Gesture();
  span()->mutable_original_span()->set_text("hello");
  EXPECT_THAT(Update({Result("hello"), Result("hollow")}), ElementsAre("*hollow", "hello"));
}

// Three settings work together: the threshold alone changes nothing, `greylist` turns the check
// on, and without learning from the history it is off again. A greylisted word loses the star and
// its place before "hollow", but it stays in the list.
TEST_F(ResponseUpdaterTest, PassesOverWordsThatAreAlwaysUndone) {
  params_.set_user_history_learning(true);
  params_.mutable_experiment_values()->set_greylist_threshold(0.5);
  vocabulary_.greylist = {"hello"};
  EXPECT_THAT(Update({Result("hello"), Result("hollow")}),
              ElementsAre("gello", "*hello", "hollow"));
  params_.mutable_experiment_values()->set_greylist(true);
  EXPECT_THAT(Update({Result("hello"), Result("hollow")}),
              ElementsAre("gello", "*hollow", "hello"));
  params_.set_user_history_learning(false);
  EXPECT_THAT(Update({Result("hello"), Result("hollow")}),
              ElementsAre("gello", "*hello", "hollow"));
}

TEST_F(ResponseUpdaterTest, SortsResultsByKind) {
  DecodedCandidate how_are;
  CandidateAlignmentBuilder two_words(&how_are);
  // Each word gets its own boundary, word mark and group, and no space is passed between them.
  // `Finish` comes once, after the last word.
  for (const char* text : {"how", "are"}) {
    two_words.AddBoundary();
    two_words.AddText(text);
    two_words.MarkWord(1);
    two_words.EndGroup(1);
  }
  two_words.Finish();
  DecodedCandidate unfinished = Result("hell");
  unfinished.set_ends_with_word_piece(true);
  DecodedCandidate phrase = Result("hello you");
  phrase.set_is_multi_word(true);
  params_.set_inline_multi_word_suggestions(true);
  decoder_.punctuation = {"!", "?"};
  DecodedCandidate mark = Result("?");
  mark.set_kind(DecodedCandidate::KIND_PUNCTUATION);
  Update({Result("hello"), how_are, unfinished, phrase, Result("😀"), Result("b2"), Result("22"),
          Result("!"), mark});
  std::vector<int> kinds;
  for (const DecodedCandidate& candidate : span()->candidates()) kinds.push_back(candidate.kind());
  // The kinds by number, in the order of the list; the 1 in front is the typed text. Nine results
  // and the typed text make nine candidates, not ten, so one result gives no candidate of its own.
  EXPECT_THAT(kinds, ElementsAre(1, 0, 7, 13, 14, 3, 5, 6, 2));
}

// "Hello" is not new since "hello" is known, so case does not matter. "gello" is known from the
// history alone and stays new until it has been typed three times: 2 is still new, 3 is not. A
// single character such as "x" is not marked even when no model knows it.
TEST_F(ResponseUpdaterTest, MarksNewWords) {
  params_.set_mark_unknown_words(true);
  vocabulary_.sources["gello"] = kHistory;
  const struct {
    std::string_view typed;
    int count;
    bool is_new;
  } kCases[] = {{"xyzzy", 0, true},
                {"Hello", 0, false},
                {"gello", 2, true},
                {"gello", 3, false},
                {"x", 0, false}};
  for (const auto& c : kCases) {
    Type(c.typed);
    input_.typed_text_count = c.count;
    Update({});
    EXPECT_EQ(span()->candidates(0).is_new_word(), c.is_new) << c.typed << c.count;
  }
}

// One score per type, not per model: -5 from the main model, minus infinity for the contacts, for
// which the vocabulary names no model, and a single -2.5 for the history although it names two.
// Both of those would give the same number, so the test does not tell which was asked.
TEST_F(ResponseUpdaterTest, ScoresByTypeOfModel) {
  vocabulary_.sources["hello"] = kMain | kHistory | 1 << LanguageModelDescriptor::CONTACTS;
  Update({Result("hello")});
  EXPECT_THAT(span()->candidates(1).lm_type_scores(),
              ElementsAre(-5, -std::numeric_limits<float>::infinity(), -2.5));
}

TEST_F(ResponseUpdaterTest, RecordsOnRequest) {
  request_.set_record_instrumentation(true);
  Update({});
  // A decode without results records nothing; the count of one call after the second `Update`
  // confirms it.
  EXPECT_FALSE(span()->has_instrumentation());
  Update({Result("hello")});
  ASSERT_EQ(span()->instrumentation().decoder_calls_size(), 1);
  const DecoderCallInstrumentation& call = span()->instrumentation().decoder_calls(0);
  // One tap for each letter of "gello". The two candidates below are the typed text and "hello".
  EXPECT_EQ(call.touch_data().touch_points_size(), 5);
  EXPECT_EQ(call.left_context(), "<S>");
  EXPECT_EQ(call.candidates_size(), 2);
}

TEST_F(ResponseUpdaterTest, HidesWordsAmongMoreCharacters) {
  Update({Result("hello"), Result("é")});
  // A new updater on which `Update` has not run: the marking works from the candidates already in
  // the context. "gello" stays since it is the typed text, and "é" since characters are counted,
  // not its two bytes.
  MakeUpdater().MarkMultiCharacterCandidates();
  std::vector<bool> hidden;
  for (const auto& candidate : span()->candidates()) hidden.push_back(candidate.hide_from_strip());
  EXPECT_THAT(hidden, ElementsAre(false, true, false));
}

// Calls the updater directly, because the fixture's `Update` reads the first span afterwards and
// there is none. The parameters must then be set by hand.
TEST_F(ResponseUpdaterTest, SurvivesAContextWithoutSpans) {
  context_ = InputContext();
  decoding_context_.SetRuntimeParams(params_);
  Candidates results;
  *results.Add() = Result("hello");
  MakeUpdater().Update(results, input_);
  EXPECT_EQ(context_.spans_size(), 0);
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
