/*
 * Checks the diffs between two contexts from the side of a client. The broad test applies random
 * diffs to a TextField and compares the result with what FieldOf reads from the new context alone,
 * so it depends on no particular form of the diff. The others build contexts from short lines of
 * text and look at single fields: minimal changes, new words, the strip, inline suggestions and
 * dictation alternatives.
 */
#include "inputmethod/keyboard/decoder/inputcontext/client-diff.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <string>

#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "testing/context-text.h"
#include "testing/text-field.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

// What a client shows of a context, from the context alone.
TextField FieldOf(const InputContext& context) {
  TextField field;
  const ComposingText composing = GetComposingTextAroundCursor(context);
  field.composing_before = composing.before_cursor;
  field.composing_after = composing.after_cursor;
  field.selected = GetSelectedText(context);
  // The text after the cursor begins with the rest of the composing region, which the field holds
  // separately.
  field.after = GetTextAfterCursor(context).substr(composing.after_cursor.size());
  const std::string all = JoinTexts(SpansBetween(context, 0, context.spans_size()));
  // What is left once the other parts are taken off the end. For "so| |[i^t]" that is 5 characters
  // less 1 before and 1 after the cursor, which leaves "so ".
  field.before = all.substr(0, all.size() - field.after.size() - composing.after_cursor.size() -
                                   field.selected.size() - composing.before_cursor.size());
  return field;
}

// In these lines "|" divides spans, square brackets hold the composing region, "^" is the cursor
// and "<>" a selection.
ClientDiff DiffOf(std::string_view before, std::string_view after) {
  return BuildClientDiff(ContextOf(before), ContextOf(after));
}

TEST(ClientDiffTest, TextFieldEndsWithTheNewText) {
  // The fixed seed makes a failing case come back on the next run.
  std::mt19937 random(5);
  const auto below = [&](int n) { return static_cast<int>(random() % n); };
  const auto random_context = [&] {
    // Chosen for characters that share bytes: "é" and "è" have the same first byte, "中" and "丮"
    // the same first two. Empty texts and ones such as "a", "aé" and "ab" make equal texts fall
    // into different spans.
    static constexpr const char* kTexts[] = {"",   " ",  "é",  "è", "a", "aé", "ab",
                                             "中", "丮", "。", "😀", "",  "ba"};
    InputContext context;
    const int size = 1 + below(6);
    for (int i = 0; i < size; ++i) {
      TextSpanSetText(context.add_spans(), kTexts[below(std::size(kTexts))], false);
      // No candidates are added here, so such a span in the composing region hides the region.
      context.mutable_spans(i)->set_not_decodable(below(8) == 0);
    }
    const int start = below(size);
    // The end is exclusive and the region holds at least one span: with a size of 5 and a start of
    // 2 it is 3, 4 or 5.
    const int end = start + 1 + below(size - start);
    context.set_start_of_composing_span_index(start);
    context.set_end_of_composing_span_index(end);
    std::pair<int, int> places[2];
    for (auto& [span, character] : places) {
      span = start + below(end - start);
      // The place behind the last character is possible too.
      character = below(TextSpanCharLength(context.spans(span)) + 1);
    }
    // Two times out of three the places become one, which makes a cursor instead of a selection.
    if (below(3) > 0) places[1] = places[0];
    // Pairs sort by span and then by character, which puts the start of the selection before its
    // end.
    std::sort(std::begin(places), std::end(places));
    context.set_start_of_selection_span_index(places[0].first);
    context.set_start_of_selection_character_index(places[0].second);
    context.set_end_of_selection_span_index(places[1].first);
    context.set_end_of_selection_character_index(places[1].second);
    context.set_composing_hidden(below(4) == 0);
    return context;
  };
  for (int i = 0; i < 20000; ++i) {
    const InputContext before = random_context();
    const InputContext after = random_context();
    // Taken from the old context, the field has nothing but the diff to bring it to the new one.
    TextField field = FieldOf(before);
    const ClientDiff diff = BuildClientDiff(before, after);
    const std::string what = LineOf(before) + " to " + LineOf(after);
    ASSERT_TRUE(field.Apply(diff)) << what;
    ASSERT_EQ(field.line(), FieldOf(after).line()) << what;
    // The replaced text starts where the common prefix was cut off; a first byte that continues a
    // character would mean a cut inside one.
    for (const std::string* text : {&diff.text_field_diff().replaced_text_before(),
                                    &diff.text_field_diff().new_text_after()}) {
      ASSERT_TRUE(text->empty() || !IsUtf8Continuation(text->front())) << what;
    }
  }
}

TEST(ClientDiffTest, SaysOnlyWhatChanges) {
  EXPECT_FALSE(DiffOf("so| |[it^]", "so| |[it^]").has_text_field_diff());

  // Typing on changes the composing region, which is sent whole, and nothing beside it.
  const TextFieldDiff typed = DiffOf("so| |[i^]", "so| |[it^]").text_field_diff();
  EXPECT_EQ(typed.replaced_text_before() + typed.new_text_before(), "");
  EXPECT_EQ(typed.composing_text_before_cursor(), "it");

  InputContext corrected = ContextOf("so| |the| |[^]");
  corrected.mutable_spans(2)->set_source(TextSpan::AUTO_CORRECTION);
  const TextFieldDiff committed =
      BuildClientDiff(ContextOf("so| |[teh^]"), corrected).text_field_diff();
  // "teh" was composed and goes with the old region, so there is nothing to replace; the corrected
  // text ends before the space.
  EXPECT_EQ(committed.replaced_text_before(), "");
  EXPECT_EQ(committed.new_text_before(), "the ");
  EXPECT_EQ(committed.autocorrected_text(), "the");

  // A cursor in the same text, another selection of the same length.
  EXPECT_TRUE(DiffOf("[so^on]", "[soo^n]").has_text_field_diff());
  EXPECT_TRUE(DiffOf("[<so>]", "[<as>]").has_text_field_diff());
}

TEST(ClientDiffTest, CommittedNewWord) {
  InputContext before = ContextOf("[teh^]");
  DecodedCandidate* typed = before.mutable_spans(0)->mutable_typed_text_candidate();
  typed->set_text("teh");
  typed->set_kind(DecodedCandidate::KIND_TYPED_TEXT);
  typed->set_is_new_word(true);
  const auto is_new = [&](const char* after) {
    return BuildClientDiff(before, ContextOf(after)).text_field_diff().committed_new_word();
  };
  // The text must stay as typed and the region must move past it: "the" is another word, and in
  // the last case the region still starts at the same span.
  EXPECT_TRUE(is_new("teh| |[^]"));
  EXPECT_FALSE(is_new("the| |[^]"));
  EXPECT_FALSE(is_new("[teh^s]"));
}

TEST(ClientDiffTest, SuggestionsForTheStrip) {
  InputContext after = ContextOf("so| |[th^]");
  after.set_suggestion_mode(SUGGESTION_MODE_COMPLETION);
  const auto add = [&](const char* text, DecodedCandidate::Kind kind) {
    DecodedCandidate* candidate = after.mutable_spans(2)->add_candidates();
    candidate->set_text(text);
    candidate->set_kind(kind);
    // The new candidate is already counted, so the ids run from 1 in the order of the calls.
    candidate->set_candidate_id(after.spans(2).candidates_size());
    return candidate;
  };
  add("the", DecodedCandidate::KIND_WORD);
  add("th", DecodedCandidate::KIND_TYPED_TEXT);
  add("hidden", DecodedCandidate::KIND_WORD)->set_hide_from_strip(true);
  add("these days", DecodedCandidate::KIND_INLINE_PHRASE);
  add("this week", DecodedCandidate::KIND_INLINE_PHRASE)->set_is_autocorrection(true);
  const auto texts = [](const SuggestionDiff& diff) {
    std::string all;
    for (const DecodedCandidate& candidate : diff.candidates()) all += candidate.text() + ",";
    return all;
  };
  const SuggestionDiff diff = BuildSuggestionDiff(ContextOf("so| |[t^]"), after, FetchSuggestions);
  // "hidden" is kept out by its flag and "these days" as an inline phrase; "this week" is one too,
  // but also an autocorrection.
  EXPECT_EQ(texts(diff), "the,th,this week,");
  EXPECT_EQ(diff.suggestion_mode(), SUGGESTION_MODE_COMPLETION);

  InputContext before = after;
  // Leaves "the" as the one candidate shown before, so the rest counts as new.
  before.mutable_spans(2)->mutable_candidates()->DeleteSubrange(1, 4);
  const SuggestionDiff more = BuildSuggestionDiff(before, after, GetMoreSuggestions);
  EXPECT_EQ(texts(more), "th,this week,");
  EXPECT_TRUE(more.more_suggestions());

  // Inline, the part behind what is typed, also once the next word has begun.
  add("the same one", DecodedCandidate::KIND_INLINE_PHRASE);
  // Three phrases start with "th"; the last of them is sent, without those two characters.
  EXPECT_EQ(BuildClientDiff(before, after).inline_suggestion_diff().completion_suffix(),
            "e same one");
  InputContext next = ContextOf("so| |the| |[sa^]");
  *next.mutable_spans(2)->mutable_candidates() = after.spans(2).candidates();
  // The candidates hang on "the", two spans before the region, so the typed text is "the sa" and 6
  // characters are taken off.
  EXPECT_EQ(BuildClientDiff(after, next).inline_suggestion_diff().completion_suffix(), "me one");
}

TEST(ClientDiffTest, AlternativesOfADictationCountFromTheChangedText) {
  InputContext after = ContextOf("so| |two| |wörds|[^]");
  // The starts are left at 0, so the offsets come from the spans alone.
  for (const int i : {2, 4}) {
    after.mutable_spans(i)->add_text_view_candidates()->set_length(i);
  }
  const ClientDiff diff = BuildClientDiff(ContextOf("so| |[^]"), after);
  EXPECT_EQ(diff.text_field_diff().new_text_before(), "two wörds");
  ASSERT_EQ(diff.text_view_suggestion_diff().candidates_size(), 2);
  EXPECT_EQ(diff.text_view_suggestion_diff().candidates(0).start(), 0);
  // "two" and the space make 4 characters.
  EXPECT_EQ(diff.text_view_suggestion_diff().candidates(1).start(), 4);
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
