/*
 * Checks what picking a suggestion does to the text: a test writes the input context as a line,
 * runs the transformer on it and compares the line that comes out. In these lines a bar parts two
 * spans, brackets enclose the composing region and the caret is the cursor. `Pick` builds a fresh
 * context with one candidate in it, while `PickAgain` runs on whatever `context_` holds, so a test
 * that needs special spans fills `context_` first and calls `PickAgain` itself.
 */
#include "inputmethod/keyboard/decoder/runtime5/transform/suggestion-transformer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/candidates/candidate-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-delegator.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "testing/context-text.h"
#include "testing/languages.h"
#include "testing/scripted-decoder.h"
#include "testing/typing.h"

namespace keyboard {
namespace decoder {
namespace {

class SuggestionTransformerTest : public ::testing::Test {
 protected:
  SuggestionTransformerTest() {
    // Setting it here is not enough: only `Pick` hands `params_` to the decoding context. A test
    // that goes straight to `PickAgain` runs without this flag.
    params_.set_auto_space_after_suggestion(true);
    SetLanguage("en");
  }

  void SetLanguage(std::string_view code) {
    KeyboardLanguageParams language = LanguageParams(code);
    // The last mark takes more than one byte in UTF-8, so a list that is cut by bytes would fail
    // the count of three in `OffersPunctuation`.
    language.set_punctuation_suggestions(".,é");
    languages_ =
        std::make_unique<LanguageUtilsDelegator>(MakeLanguageUtils(&decoding_context_, language));
  }

  // The line after the candidate was picked from the span with the cursor.
  std::string Pick(std::string_view line, DecodedCandidate candidate) {
    // Done on each pick, so that a flag changed between two picks counts for the second.
    decoding_context_.SetRuntimeParams(params_);
    context_ = ContextOf(line);
    // Has to be the id that `PickAgain` asks for, or the pick finds nothing.
    candidate.set_candidate_id(7);
    *context_.mutable_spans(context_.end_of_selection_span_index())->add_candidates() = candidate;
    return PickAgain();
  }
  std::string PickAgain() {
    // A new transformer for each pick: what a second pick knows of the first cannot come from this
    // object.
    const SuggestionTransformer transformer(languages_.get(), &decoding_context_, &decoder_,
                                            /*segmentation=*/nullptr);
    transformer.Transform(&context_, 7);
    return LineOf(context_);
  }

  static DecodedCandidate Candidate(const std::string& text, DecodedCandidate::Kind kind) {
    DecodedCandidate candidate;
    candidate.set_text(text);
    candidate.set_kind(kind);
    candidate.set_locale_id(1);
    return candidate;
  }

  // Declared before `languages_`, which is built with its address, so that it is destroyed after
  // it.
  DecodingContext decoding_context_;
  KeyboardRuntimeParams params_;
  std::unique_ptr<LanguageUtilsDelegator> languages_;
  fixtures::ScriptedDecoder decoder_;
  InputContext context_;
};

TEST_F(SuggestionTransformerTest, WritesTheWordIntoTheText) {
  // A word gets a space behind it, unless one is there already: "[hel^]| |you" keeps its one space
  // and the cursor stops before it. A full stop at the end becomes a span of its own, so "ok."
  // gives "ok" and ".", while the inner one of "a.m." stays in the word.
  const struct {
    std::string_view before, word, after;
    DecodedCandidate::Kind kind = DecodedCandidate::KIND_WORD;
  } kCases[] = {
      {"[hel^]", "hello", "hello| |[^]"},
      {"hello| |[^]", "world", "hello| |world| |[^]"},
      {"hello|[^]", "world", "hello| |world| |[^]"},
      {"[he^l]", "hello", "hello| |[^]"},
      {"[hel^]| |you", "hello", "hello|[^]| |you"},
      {"[hel^]", "hel", "hel| |[^]", DecodedCandidate::KIND_TYPED_TEXT},
      {"[o^]", "ok.", "ok|.| |[^]"},
      {"[a^]", "a.m.", "a.m|.| |[^]"},
  };
  for (const auto& c : kCases) {
    EXPECT_EQ(Pick(c.before, Candidate(std::string(c.word), c.kind)), c.after) << c.before;
  }
  params_.set_auto_space_after_suggestion(false);
  EXPECT_EQ(Pick("[hel^]", Candidate("hello", DecodedCandidate::KIND_WORD)), "hello|[^]");
}

TEST_F(SuggestionTransformerTest, RemembersWhatWasThere) {
  Pick("[o^]", Candidate("ok.", DecodedCandidate::KIND_WORD));
  // Both pieces of the split word, "ok" and ".", remember the whole "ok." and are numbered.
  for (const int span : {0, 1}) {
    EXPECT_EQ(context_.spans(span).original_span().text(), "ok.");
    EXPECT_NE(context_.spans(span).segment_id(), 0);
  }
  // Behind "ok", "." and the space, span 3 is the empty one with the cursor.
  EXPECT_TRUE(context_.spans(3).starts_sentence());

  // Picking among suggestions keeps the list.
  context_ = ContextOf("[hello^]");
  // This span holds an earlier pick, "hello". Only the second candidate gets the id, so the pick
  // has to change the text to "help" and still leave both candidates, the original text and the
  // edge flag in place.
  TextSpan* span = context_.mutable_spans(0);
  span->set_source(TextSpan::SUGGESTION);
  span->set_segment_id(3);
  span->set_at_cut_edge(true);
  *span->add_candidates() = Candidate("hello", DecodedCandidate::KIND_WORD);
  *span->add_candidates() = Candidate("help", DecodedCandidate::KIND_WORD);
  span->mutable_candidates(1)->set_candidate_id(7);
  EXPECT_EQ(PickAgain(), "help| |[^]");
  EXPECT_EQ(context_.spans(0).candidates_size(), 2);
  EXPECT_EQ(context_.spans(0).original_span().text(), "hello");
  EXPECT_TRUE(context_.spans(0).at_cut_edge());
}

// The host still shows the suggestions for it.
TEST_F(SuggestionTransformerTest, APickForAFinishedWordLeavesTheNextOneAlone) {
  // The candidate sits in span 0 and the cursor in a later one: in a word just begun, right behind
  // the word, or before more text. What follows "hello" has to come out unchanged, with no second
  // space.
  for (const std::string rest : {"| |[y^]", "|[^]", "| |[^]|you"}) {
    context_ = ContextOf("hello" + rest);
    TextSpan* const span = context_.mutable_spans(0);
    span->set_segment_id(3);
    *span->add_candidates() = Candidate("help", DecodedCandidate::KIND_WORD);
    span->mutable_candidates(0)->set_candidate_id(7);
    EXPECT_EQ(PickAgain(), "help" + rest);
  }
  EXPECT_EQ(Pick("[am^]", Candidate("a.m.", DecodedCandidate::KIND_WORD)), "a.m|.| |[^]");
  // The first pick left "a.m" and "." as two spans. Picking the same candidate again puts one span
  // in their place and adds neither a full stop nor a space.
  EXPECT_EQ(PickAgain(), "a.m.| |[^]");

  // The cursor was put before the word since.
  Pick("[am^]", Candidate("a.m.", DecodedCandidate::KIND_WORD));
  MoveCursorToEndOfSpan(0, &context_);
  // The helper leaves the cursor behind "a.m"; setting both character indexes to 0 moves it before
  // the word. The pick then puts it behind the full stop, in front of the space that is there.
  context_.set_start_of_selection_character_index(0);
  context_.set_end_of_selection_character_index(0);
  EXPECT_EQ(PickAgain(), "a.m|.|[^]| |");
}

TEST_F(SuggestionTransformerTest, PunctuationTakesItsPlace) {
  // A comma changes places with a single space before it, so "hello| |" becomes "hello|,| |". An
  // opening bracket takes the space away and gets none behind it. Where there was no space none is
  // added, and two spaces stay as they are. A word still being composed is kept as typed: "hel"
  // and "!" give "hel|!|".
  const struct {
    std::string_view before, mark, after;
  } kCases[] = {
      {"hello| |[^]", ",", "hello|,| |[^]"}, {"hello| |[^]", "(", "hello|(|[^]"},
      {"hello|[^]", ",", "hello|,|[^]"},     {"[^]", ".", ".|[^]"},
      {"[hel^]", "!", "hel|!|[^]"},          {"hello| | |[^]", ",", "hello| | |,|[^]"},
  };
  for (const auto& c : kCases) {
    EXPECT_EQ(Pick(c.before, Candidate(std::string(c.mark), DecodedCandidate::KIND_PUNCTUATION)),
              c.after)
        << c.before << c.mark;
  }
  Pick("hello| |[^]", Candidate(".", DecodedCandidate::KIND_PUNCTUATION));
  // Span 1 is the full stop, as the space before it has gone; span 3 is the cursor span behind the
  // new space.
  EXPECT_EQ(context_.spans(1).source(), TextSpan::PUNCTUATION_SUGGESTION);
  EXPECT_TRUE(context_.spans(1).is_separator());
  EXPECT_TRUE(context_.spans(3).starts_sentence());
}

TEST_F(SuggestionTransformerTest, OffersPunctuation) {
  const SuggestionTransformer transformer(languages_.get(), &decoding_context_, &decoder_, nullptr);
  // Asserted, not just expected, because the lines below read index 2.
  ASSERT_EQ(transformer.GetPunctuationCandidates().size(), 3u);
  EXPECT_EQ(transformer.GetPunctuationCandidates()[2].text(), "é");
  EXPECT_EQ(transformer.GetPunctuationCandidates()[2].kind(), DecodedCandidate::KIND_PUNCTUATION);
}

TEST_F(SuggestionTransformerTest, SyllablesTakeTheirKeys) {
  // Four letters with one tap each. The candidate stands for the first two, "πά", so it takes two
  // touches along, and "ωσ" stays in the composing region with the taps from 'v' on.
  context_ = ContextOf("[πάωσ^]");
  TextSpan* span = context_.mutable_spans(0);
  span->set_transliteration(span->text());
  *span->mutable_touch_data() = fixtures::Taps("pavs");
  *span->add_candidates() = Candidate("Πα", DecodedCandidate::KIND_TRANSLITERATED_PART);
  span->mutable_candidates(0)->set_candidate_id(7);
  span->mutable_candidates(0)->set_capitalized_input_text("πά");
  // Each case below starts again from this copy, since a pick rewrites `context_`.
  const InputContext before = context_;

  EXPECT_EQ(PickAgain(), "Πα|[ωσ^]");
  EXPECT_EQ(context_.spans(0).source(), TextSpan::PARTIAL_SELECTION);
  EXPECT_EQ(context_.spans(0).touch_data().touch_points_size(), 2);
  EXPECT_EQ(context_.spans(1).touch_data().touch_points(0).tapped_code(), 'v');
  EXPECT_EQ(context_.spans(1).transliteration(), "ωσ");

  context_ = before;
  // Now the candidate stands for all four letters, so nothing is left to compose.
  context_.mutable_spans(0)->mutable_candidates(0)->set_capitalized_input_text("πάωσ");
  EXPECT_EQ(PickAgain(), "Πα|[^]");
  context_ = before;
  // The letters no longer begin with "πά", so the candidate does not fit them and the pick changes
  // nothing.
  context_.mutable_spans(0)->set_transliteration("άλλα");
  EXPECT_EQ(PickAgain(), LineOf(before)) << "typed on since";
  // A word that has lost its keys goes as a whole, and once.
  context_ = before;
  context_.mutable_spans(0)->clear_transliteration();
  context_.mutable_spans(0)->mutable_candidates(0)->clear_capitalized_input_text();
  EXPECT_EQ(PickAgain(), "Πα|[^]");
  EXPECT_EQ(PickAgain(), "Πα|[^]");
  // Letters whose touches are not known stay, too.
  context_ = before;
  context_.mutable_spans(0)->clear_touch_data();
  EXPECT_EQ(PickAgain(), "Πα|[ωσ^]");
}

TEST_F(SuggestionTransformerTest, IgnoresUnknownCandidates) {
  // No candidate is attached here, so id 7 matches none.
  context_ = ContextOf("[hel^]");
  EXPECT_EQ(PickAgain(), "[hel^]");
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
