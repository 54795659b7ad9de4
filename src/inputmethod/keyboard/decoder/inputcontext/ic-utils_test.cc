/*
 * Runs span edits and queries on contexts written as one line of text. In such a line, bars stand
 * between spans, square brackets enclose the composing region, `^` is the cursor, and `<` and `>`
 * are the ends of a selection. `ContextOf` builds the context and `LineOf` writes it back, so one
 * comparison covers text, span borders, region and cursor together. What a line does not show,
 * such as ids, originals and touch points, is set and read through the fields of the spans.
 */
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>

#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "testing/context-text.h"

namespace keyboard {
namespace decoder {
namespace {

using testing::ElementsAre;

TEST(IcEditsTest, IndexesFollowTheSpans) {
  using Edit = std::function<void(InputContext*)>;
  const auto insert = [](int index) {
    // Copies `index`: the edit runs in the loop at the end of the test, when this lambda has long
    // returned and a reference would dangle.
    return [=](InputContext* context) { InsertEmptySpans(index, 2, context); };
  };
  const auto remove = [](int start, int end) {
    return [=](InputContext* context) { DeleteSpans(start, end, {}, context); };
  };
  const auto split = [](int index, int character) {
    return [=](InputContext* context) { SplitTextSpan(index, character, context); };
  };
  const auto merge = [](int index, int count) {
    return [=](InputContext* context) { MergeFollowingSpans(index, count, false, context); };
  };
  // Inserting at 5 in four spans, or deleting up to 3 of two, changes nothing, while merging 5
  // where two follow joins those two. Characters are code points: "née" cut at 3 is cut behind its
  // last letter, so the second part is empty.
  const struct {
    const char* before;
    Edit edit;
    const char* after;
  } kCases[] = {
      // At the composing start the region moves, at its end it stays.
      {"a| |[b^]|c", insert(2), "a| |||[b^]|c"},
      {"a| |[b^]|c", insert(3), "a| |[b^]|||c"},
      {"a| |[b^]|c", insert(5), "a| |[b^]|c"},
      {"a| |[b^]", [](InputContext* c) { InsertCursorSpan(1, c); }, "a|[^]| |b"},

      {"a| |[b^]", remove(0, 1), " |[b^]"},
      {"a| |[b^]", remove(2, 3), "a|[ ^]"},
      {"a| |[b^]|c", remove(2, 3), "a|[ ^]|c"},
      {"[a^]| |b", remove(0, 1), "[^]| |b"},
      {"a|[b^]", remove(0, 2), "[^]"},
      {"a|[b^]", remove(1, 3), "a|[b^]"},

      {"[wor^ld]", split(0, 3), "[wor^|ld]"},
      {"[w<orl>d]", split(0, 1), "[w|<orl>d]"},
      {"[w<orl>d]", split(0, 2), "[w<o|rl>d]"},
      {"[né^e]", split(0, 3), "[né^e|]"},
      {"[no^]", split(0, 2), "[no^|]"},

      {"a|b|[c^d]", merge(0, 2), "[abc^d]"},
      {"[a^]|b|c", merge(0, 5), "[a^bc]"},
      {"é|[<b>]", merge(0, 1), "[é<b>]"},

      {"a|b|[c^]", [](InputContext* c) { MoveCursorToEndOfSpan(0, c); }, "[a^]|b|c"},
      {"a|[b|<c>]", [](InputContext* c) { MoveCursorToEndOfSpan(2, c); }, "a|[b|<c>]"},
      {"a|[^]", [](InputContext* c) { SetCursorSpanText("né", c); }, "a|[<né>]"},
  };
  for (const auto& c : kCases) {
    InputContext context = ContextOf(c.before);
    c.edit(&context);
    EXPECT_EQ(LineOf(context), c.after) << c.before;
  }
}

TEST(IcEditsTest, ACorrectionOfAPartIsNotTakenBack) {
  InputContext context = ContextOf("the|[cat^]");
  context.mutable_spans(0)->set_source(TextSpan::AUTO_CORRECTION);
  context.mutable_spans(0)->mutable_original_span()->set_text("teh");
  // "teh" was the original of "the" alone. If the joined span kept it, a revert would put "teh" in
  // the place of "thecat".
  MergeFollowingSpans(0, 1, false, &context);
  EXPECT_EQ(LineOf(context), "[thecat^]");
  EXPECT_FALSE(context.spans(0).has_original_span());
}

TEST(IcEditsTest, RevertibleSpanMovesOnlyWhenThereIsOne) {
  InputContext context = ContextOf("a| |[b^]");
  context.set_revertible_span_index(2);
  InsertEmptySpan(0, &context);
  EXPECT_EQ(context.revertible_span_index(), 3);
  DeleteSpan(1, false, &context);
  EXPECT_EQ(context.revertible_span_index(), 2);
  DeleteSpan(2, false, &context);
  EXPECT_EQ(context.revertible_span_index(), -1);
  // An unset index has to stay unset: moving it along would set the field and so name a span that
  // nobody chose.
  context.clear_revertible_span_index();
  InsertEmptySpan(0, &context);
  EXPECT_FALSE(context.has_revertible_span_index());
}

TEST(IcEditsTest, DeletesSelectedText) {
  // What is left of a word behind the selection becomes a span outside the composing region:
  // "wo<rl>d" gives "wo" to type on and a separate "d". A selection across several spans leaves
  // the cursor at the end of the first part.
  const struct {
    const char *before, *after;
  } kCases[] = {
      {"[a^]", "[a^]"},
      {"[wo<rl>d]", "[wo^]|d"},
      {"[<world>]", "[^]"},
      {"[<wor>ld]", "[^]|ld"},
      {"a| |[<b>]| |c", "a| |[^]| |c"},  // never left in a separator
      {"a|~|[<b>]", "a|~|[^]"},          // not even in an empty one
      {"a|[< >]|b", "[a^]|b"},
      {"[né<e| |b]|ée>| |c", "[né^]| |c"},
      {"[one<| |two>]", "[one^]"},  // what stands before the selection is none of it
      {"[one |<two>]", "[one ^]"},
      {"[one t<wo>]", "[one t^]"},
      {"[one <two>]", "one| |[^]"},  // a blank inside a span becomes one of its own
      {"[a<b|>cd]", "[a<b|>cd]"},
  };
  for (const auto& c : kCases) {
    InputContext context = ContextOf(c.before);
    DeleteSelectedText(false, &context);
    EXPECT_EQ(LineOf(context), c.after) << c.before;
  }
}

TEST(IcEditsTest, KeepsWhatWasDeleted) {
  InputContext context = ContextOf("so| |[the| |end^]");
  // Saving a deleted span takes an id from this counter, and the spans are saved from the back:
  // "end" gets 8, the blank 9.
  context.set_segment_counter(7);
  TextSpan* corrected = context.mutable_spans(2);
  corrected->mutable_original_span()->set_text("teh");
  corrected->mutable_original_span()->set_segment_id(3);
  DeleteSpansOptions options;
  options.keep_deleted = true;
  DeleteSpans(3, 5, options, &context);
  EXPECT_EQ(LineOf(context), "so| |[the^]");
  const TextSpan& first = context.spans(2).deleted_span();
  EXPECT_EQ(first.text(), " ");
  EXPECT_EQ(first.segment_id(), 9);
  EXPECT_EQ(first.deleted_span().text(), "end");
  EXPECT_EQ(first.deleted_span().segment_id(), 8);

  DeleteSpans(2, 3, options, &context);
  // What is kept is the original "teh", not its correction "the". Two spans are left, so index 2
  // asks about the place behind the last one.
  EXPECT_EQ(GetDeletedSpanBefore(context, 2)->text(), "teh");

  // Without a span before, the new cursor span takes it.
  DeleteSpans(0, 2, options, &context);
  EXPECT_EQ(LineOf(context), "[^]");
  EXPECT_EQ(context.spans(0).deleted_span().text(), "so");
}

TEST(IcEditsTest, EditedWordKeepsItsOriginal) {
  InputContext context = ContextOf("[hell<o>]");
  context.mutable_spans(0)->set_segment_id(4);
  // One touch point for each of the five characters, coded 'a' to 'e', lets the edit find the one
  // that belongs to the "o": index 4, code 'e'.
  for (int i = 0; i < 5; ++i) {
    context.mutable_spans(0)->mutable_touch_data()->add_touch_points()->set_tapped_code('a' + i);
  }
  DeleteSelectedText(false, &context);
  const TextSpan& span = context.spans(0);
  EXPECT_EQ(span.text(), "hell");
  EXPECT_EQ(span.source(), TextSpan::USER_EDIT);
  EXPECT_EQ(span.original_span().text(), "hello");
  EXPECT_EQ(span.segment_id(), 0);
  EXPECT_EQ(span.touch_data().touch_points_size(), 4);
  // Ends the test on a wrong size, since element 0 of an empty list must not be read below.
  ASSERT_EQ(span.deleted_touch_points_size(), 1);
  EXPECT_EQ(span.deleted_touch_points(0).tapped_code(), 'e');
  EXPECT_THAT(span.deleted_touch_point_indexes(), ElementsAre(4));
}

TEST(IcEditsTest, AttachesTouchesAtTheCursor) {
  // A span with text does not take the touches in: a new empty span at the cursor does, and what
  // stands behind the cursor leaves the region, like the "c" of "b^c". A selection gives way
  // first.
  const struct {
    const char *before, *after;
  } kCases[] = {
      {"a| |[^]", "a| |[^]"},      {"a| |[bc^]|d", "a| |[bc|^]|d"}, {"a| |[b^c]", "a| |[b|^]|c"},
      {"a| |[^bc]", "a| |[^]|bc"}, {"a| |[<bc>]", "a| |[^]"},
  };
  TouchData touch_data;
  touch_data.add_touch_points()->set_tapped_code('x');
  for (const auto& c : kCases) {
    InputContext context = ContextOf(c.before);
    AttachTouchDataToComposing(touch_data, &context);
    EXPECT_EQ(LineOf(context), c.after) << c.before;
    const TextSpan& span = context.spans(context.end_of_selection_span_index());
    EXPECT_EQ(span.touch_data().touch_points_size(), 1) << c.before;
  }
}

TEST(IcEditsTest, LiteralComesSecondAmongTheCandidates) {
  InputContext context = ContextOf("[teh^]");
  TextSpan* span = context.mutable_spans(0);
  span->set_transliteration("teh");
  for (const char* text : {"the", "teh", "ten"}) span->add_candidates()->set_text(text);
  const auto texts = [&] {
    std::vector<std::string> result;
    for (const DecodedCandidate& candidate : span->candidates()) result.push_back(candidate.text());
    return result;
  };
  AddLiteralCandidate(0, &context);
  EXPECT_THAT(texts(), ElementsAre("the", "teh", "ten"));
  EXPECT_EQ(span->candidates(1).kind(), DecodedCandidate::KIND_TYPED_TEXT);
  EXPECT_EQ(span->candidates(1).candidate_id(), 1);
  // With another literal the old typed candidate has to go, or "teh" would stay beside "te".
  // Without a literal, the second place is given up.
  span->set_transliteration("te");
  AddLiteralCandidatesToComposing(&context);
  EXPECT_THAT(texts(), ElementsAre("the", "te", "ten"));
  span->clear_transliteration();
  AddLiteralCandidate(0, &context);
  EXPECT_THAT(texts(), ElementsAre("the", "ten"));
}

TEST(IcEditsTest, RemovesTriplesOfNonJoinersBeforeTheCursor) {
  InputContext context = ContextOf("[ق\u200C\u200C\u200Cل^\u200C\u200C\u200C]");
  EXPECT_TRUE(RemoveZwnjTriplesBeforeCursor(&context));
  // Three of the five characters before the cursor go, so it moves from 5 to 2. The run behind it
  // does not count, which is why the next call answers false.
  EXPECT_EQ(LineOf(context), "[قل^\u200C\u200C\u200C]");
  EXPECT_FALSE(RemoveZwnjTriplesBeforeCursor(&context));
}

TEST(IcQueriesTest, OneBackspaceRemovesOneCharacter) {
  // Of two flags, four code points, just the last two go. A family of three is three people and
  // two joiners, so 5. An accent goes with its letter, whereas a Thai or Devanagari vowel sign
  // goes alone. An empty cursor span passes the question to the span before.
  const struct {
    const char* text;
    int codepoints;
  } kCases[] = {
      {"[^]", 0},
      {"[a^]", 1},
      {"é|[^]", 1},
      {"ae\u0301|[^]", 2},
      {"[e\u0301\u0323^]", 3},
      {"[👍🏽^]", 2},
      {"[❤️^]", 2},
      {"[1️⃣^]", 3},
      {"[🇩🇪🇫🇷^]", 2},
      {"[👨‍👩‍👧^]", 5},
      {"[👩‍❤️‍👨^]", 6},
      {"[🤷‍♀️^]", 4},
      {"[🏴󠁧󠁢󠁥󠁮󠁧󠁿^]", 7},
      {"[ที่^]", 1},
      {"[한^]", 1},
      {"[क्षि^]", 1},
      {"[e\u0301^x]", 2},
      {"[ශ්\u200Dර^]", 3},
      {"[क्\u200D| ^]", 1},
      {"[क्\u200D😀^]", 1},
  };
  for (const auto& c : kCases) {
    EXPECT_EQ(NumCodepointsInLastCharacter(ContextOf(c.text)), c.codepoints) << c.text;
  }
}

TEST(IcQueriesTest, TextsAroundTheCursor) {
  const struct {
    const char *context, *preceding, *selected, *after;
  } kCases[] = {
      {"good| |night| |[^moon]", "night ", "", "moon"},  // nothing from behind the cursor
      {"[né^e]| |b", "né", "", "e b"},
      {"hi|,| |[^]", "hi, ", "", ""},
      {"hi|,|[ ^]", "hi, ", "", ""},
      {"[^]", "", "", ""},
      {"a|[é<e| |b>é]|.", "e b", "e b", "é."},
  };
  for (const auto& c : kCases) {
    const InputContext context = ContextOf(c.context);
    EXPECT_EQ(GetTextPrecedingCursor(context), c.preceding) << c.context;
    EXPECT_EQ(GetSelectedText(context), c.selected) << c.context;
    EXPECT_EQ(GetTextAfterCursor(context), c.after) << c.context;
  }
}

TEST(IcQueriesTest, ReadsBackFromTheCursor) {
  const InputContext context = ContextOf("né|,|[^]");
  // Counting passes over the empty span and crosses span borders: "," is 0, "é" 1, "n" 2, and
  // there is nothing at 3.
  EXPECT_EQ(GetCodepointBeforeCursor(context, 0), ',');
  EXPECT_EQ(GetCodepointBeforeCursor(context, 1), 0xE9);
  EXPECT_EQ(GetCodepointBeforeCursor(context, 2), 'n');
  EXPECT_EQ(GetCodepointBeforeCursor(context, 3), std::nullopt);
  // The context is a temporary, so the span pointer must not outlive this expression.
  EXPECT_EQ(GetLastWordSpanBeforeCursor(ContextOf("né| |[^]"))->text(), "né");
}

TEST(IcQueriesTest, CountsQuotationMarks) {
  EXPECT_TRUE(HasEvenNumberOfQuotations(ContextOf("\"|a|[\"^]"), '"'));
  EXPECT_FALSE(HasEvenNumberOfQuotations(ContextOf("\"|a|[^]"), '"'));
  // Marks are compared by code point, so the full-width one counts when asked for by its own
  // number. In the last case the selection makes the answer true, though there is one mark.
  EXPECT_FALSE(HasEvenNumberOfQuotations(ContextOf("＂|a|[^]"), 0xFF02));
  EXPECT_TRUE(HasEvenNumberOfQuotations(ContextOf("\"|[<a>]"), '"'));
}

TEST(IcQueriesTest, MarksSentencesForTheDecoder) {
  InputContext context = ContextOf("Hi|.| |So| |[it^]");
  for (const int i : {0, 3}) context.mutable_spans(i)->set_starts_sentence(true);
  EXPECT_EQ(GetTextWithSentenceMarkers(context, 3), "<S> Hi .  <S>");
  EXPECT_EQ(FindPreviousCommittedSpan(context, 5), 3);
  // Span 3 starts a sentence, so no word counts as coming before it; the language search below
  // still goes back from it to span 0.
  EXPECT_EQ(FindPreviousCommittedSpan(context, 3), -1);
  context.mutable_spans(0)->set_locale_id(2);
  EXPECT_EQ(FindRecentSpanLanguage(context, 3), 2);
  EXPECT_EQ(FindRecentSpanLanguage(context, 5), 0);  // not beyond the sentence
}

TEST(IcQueriesTest, DebugString) {
  InputContext context = ContextOf("a| |[b^]");
  // The log has no name for this source and prints "(bad source)"; the other two spans show the
  // TAP that `ContextOf` gives.
  context.mutable_spans(2)->set_source(TextSpan::SEGMENTATION);
  EXPECT_EQ(InputContextDebugString(context),
            "InputContext: composing_span_index=(2, 3], selection_character_index=(1, 1], size=3. "
            "TAP, TAP, (bad source), InputContext text: |a| |b|");
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
