/*
 * Checks the text span helpers on small spans built by hand. Some tests judge a span once; others
 * change one span step by step, so the order of their statements matters and an expectation holds
 * just for the state reached above it. Text goes in through TextSpanSetText where the emoji marks
 * count, and through the plain setter elsewhere. No state passes from one test to the next.
 */
#include "inputmethod/keyboard/decoder/base/text-span.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"

namespace keyboard {
namespace decoder {
namespace {

using testing::ElementsAre;

TextSpan SpanOf(std::string_view text) {
  TextSpan span;
  TextSpanSetText(&span, text, false);
  return span;
}

void AddCandidate(TextSpan* span, DecodedCandidate::Kind kind, const char* text) {
  DecodedCandidate* candidate = span->add_candidates();
  candidate->set_kind(kind);
  candidate->set_text(text);
}

TEST(TextSpanTest, JudgesTexts) {
  const struct {
    const char* text;
    int length;
    bool whitespace, period, no_space_script, emoji;
  } kCases[] = {
      {"", 0, false, false, false, false},         {"\u00A0\u3000", 2, true, false, false, false},
      {"\u3000ab", 3, false, false, false, false}, {"e.g", 3, false, true, false, false},
      {".", 1, false, false, false, false},        {"ab中", 3, false, false, true, false},
      {"😀.", 2, false, false, false, true},
  };
  for (const auto& c : kCases) {
    TextSpan span = SpanOf(c.text);
    // With the source fixed to an automatic one, the answer depends on the text alone, so both
    // checks share the whitespace column; the empty text is no space.
    span.set_source(TextSpan::AUTOSPACE_AFTER_PUNCTUATION);
    // The length counts code points, not bytes: the no-break and the ideographic space take five
    // bytes in UTF-8 and count as 2.
    EXPECT_EQ(TextSpanCharLength(span), c.length) << c.text;
    EXPECT_EQ(TextSpanIsAllWhitespace(span), c.whitespace) << c.text;
    EXPECT_EQ(TextSpanIsAutomaticSpace(span), c.whitespace) << c.text;
    EXPECT_EQ(TextSpanContainsPeriod(span), c.period) << c.text;
    EXPECT_EQ(TextSpanHasNoSpaceScriptChar(span), c.no_space_script) << c.text;
    EXPECT_EQ(span.is_emoji(), c.emoji) << c.text;
    EXPECT_EQ(span.is_separator(), c.emoji) << c.text;
  }
  TextSpan span;
  TextSpanSetText(&span, "a\u200Bb", true);
  EXPECT_EQ(span.text(), "ab");
}

TEST(TextSpanTest, JudgesTouches) {
  TextSpan span;
  EXPECT_TRUE(TextSpanIsEmpty(span));
  TouchPoint* point = span.mutable_touch_data()->add_touch_points();
  point->set_tapped_code(' ');
  EXPECT_FALSE(TextSpanIsEmpty(span));
  EXPECT_TRUE(TextSpanIsSingleSpaceKey(span));
  EXPECT_FALSE(TextSpanIsGestureInProgress(span));

  // The same point stops being a space tap once the data is a gesture. Its action is still unset,
  // which counts as a finger that is down.
  span.mutable_touch_data()->set_is_gesture(true);
  EXPECT_FALSE(TextSpanIsSingleSpaceKey(span));
  EXPECT_TRUE(TextSpanIsGestureInProgress(span));
  point->set_action(ACTION_UP);
  EXPECT_FALSE(TextSpanIsGestureInProgress(span));

  span.set_source(TextSpan::GESTURE);
  EXPECT_FALSE(TextSpanIsGestureWithOriginal(span));
  // Calling the mutable accessor is enough to make the field present, even with nothing in it.
  span.mutable_original_span();
  EXPECT_TRUE(TextSpanIsGestureWithOriginal(span));

  span.set_text("你好");
  EXPECT_FALSE(TextSpanHasCharLength(span, 2));
  // The 2 is counted in the text; the transliteration has five letters and just has to be there.
  span.set_transliteration("nihao");
  EXPECT_TRUE(TextSpanHasCharLength(span, 2));
  span.set_source(TextSpan::PARTIAL_SELECTION);
  EXPECT_FALSE(TextSpanHasCharLength(span, 2));
}

TEST(TextSpanTest, MovesTheLiteralCandidateOutOfTheList) {
  TextSpan span = SpanOf("teh");
  AddCandidate(&span, DecodedCandidate::KIND_WORD, "the");
  TextSpanCopyTextToCandidate(&span);  // nothing to move yet
  EXPECT_EQ(span.literal_candidate().text(), "teh");

  AddCandidate(&span, DecodedCandidate::KIND_TYPED_TEXT, "teh");
  // The score tells the moved entry from the earlier copy, which has the same text.
  span.mutable_candidates(1)->set_score(-3);
  ReconcileSpanCandidate(&span);
  EXPECT_EQ(span.literal_candidate().score(), -3);
  ASSERT_EQ(span.candidates_size(), 1);
  EXPECT_EQ(span.candidates(0).text(), "the");
  EXPECT_TRUE(span.candidates(0).is_autocorrection());

  // The literal is still "teh", so this entry does not match it: the literal goes and both
  // candidates stay.
  AddCandidate(&span, DecodedCandidate::KIND_TYPED_TEXT, "ten");
  ReconcileSpanCandidate(&span);
  EXPECT_FALSE(span.has_literal_candidate());
  EXPECT_EQ(span.candidates_size(), 2);
}

TEST(TextSpanTest, CutsTheHistoryAtADepth) {
  TextSpan span;
  // Three levels down one branch and two down the other, so a depth of 2 cuts just the third.
  span.mutable_original_span()->mutable_deleted_span()->mutable_original_span();
  span.mutable_deleted_span()->mutable_original_span();
  TruncateSpanHistory(&span, 2);
  EXPECT_TRUE(span.deleted_span().has_original_span());
  EXPECT_TRUE(span.original_span().has_deleted_span());
  EXPECT_FALSE(span.original_span().deleted_span().has_original_span());
  TruncateSpanHistory(&span, 0);
  EXPECT_FALSE(span.has_original_span() || span.has_deleted_span());
  TruncateSpanHistory(nullptr, 1);
}

TEST(TextSpanTest, FindsTheCursorAmongTheCodepoints) {
  InputContext context;
  for (const char* text : {"né", " ", "xyz"}) context.add_spans()->set_text(text);
  context.set_start_of_selection_span_index(2);
  context.set_start_of_selection_character_index(1);
  int cursor;
  EXPECT_THAT(ContextCodepointsWithCursor(context, 0, 3, &cursor),
              ElementsAre('n', 0xE9, ' ', 'x', 'y', 'z'));
  // Two characters of the first span, one blank and one character into the third give 4.
  EXPECT_EQ(cursor, 4);
  // The selection starts in span 2, which the exclusive end leaves out.
  EXPECT_THAT(ContextCodepointsWithCursor(context, 1, 2, &cursor), ElementsAre(' '));
  EXPECT_EQ(cursor, -1);
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
