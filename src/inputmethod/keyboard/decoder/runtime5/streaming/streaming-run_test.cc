/*
 * Checks that a StreamingRun follows text as it grows, gives each span the right end frame and
 * refuses text that is not a continuation. A fixture stands in for the decoder: Start begins a
 * run, and Decode advances it and reports frame counts by a fixed rule, so that expected ends can
 * be worked out by hand. In the context strings "|" parts the spans and the brackets hold the
 * composing ones. The tests share one run_ that carries over from line to line, so the order of
 * the lines within a test matters.
 */
#include "inputmethod/keyboard/decoder/runtime5/streaming/streaming-run.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <string_view>

#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "testing/context-text.h"
#include "testing/languages.h"
#include "testing/typing.h"

namespace keyboard {
namespace decoder {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

class StreamingRunTest : public ::testing::Test {
 protected:
  // With one tap for each character.
  static InputContext Typed(std::string_view line) {
    InputContext context = ContextOf(line);
    // The space gets a tap too: "teh| |[c^]" has five points.
    for (TextSpan& span : *context.mutable_spans()) {
      *span.mutable_touch_data() = fixtures::Taps(span.text());
    }
    return context;
  }

  // As a decoder does: n taps make 2n - 1 frames.
  bool Decode(const InputContext& context) {
    if (!run_.Advance(context, rules_)) return false;
    // Five taps make 9 frames. The frames have to be noted after Advance, since SetFrames files
    // them under the number of points the run then holds.
    const int frames = 2 * run_.touch_data().touch_points_size() - 1;
    run_.SetFrames(frames);
    run_.SetLastSpanEnd(context.end_of_composing_span_index() - run_.start(), frames);
    return true;
  }

  void Start(const InputContext& context) {
    // Restart alone leaves the span ends empty; the first Decode fills them in.
    run_.Restart(context);
    ASSERT_TRUE(Decode(context));
  }

  DecodingContext decoding_context_;
  std::unique_ptr<LanguageUtilsInterface> language_ =
      MakeLanguageUtils(&decoding_context_, LanguageParams("en"));
  // Reads language_, which therefore has to be declared before it.
  StreamingRun::Rules rules_{language_.get(), /*parts_gestures=*/false,
                             /*frames_after_letter=*/2, /*frames_after_space=*/0};
  StreamingRun run_;
};

TEST_F(StreamingRunTest, WordsEndWhereTheSpaceDoes) {
  Start(Typed("[t^]"));
  for (const char* line : {"[te^]", "[teh^]", "teh| |[^]", "teh| |[c^]", "teh| |[ca^]"}) {
    ASSERT_TRUE(Decode(Typed(line))) << line;
  }
  // "teh" with its space is four taps, so 2 * 4 - 1 = 7 frames, and with "ca" there are six taps
  // and 11.
  EXPECT_THAT(run_.span_ends(), ElementsAre(7, -1, 11));
  EXPECT_EQ(run_.SpanBegin(0), 0);
  EXPECT_EQ(run_.SpanBegin(2), 7);

  // What a correction replaced was typed all the same.
  InputContext corrected = Typed("the| |[car^]");
  TextSpan* span = corrected.mutable_spans(0);
  span->set_source(TextSpan::AUTO_CORRECTION);
  // Without touches of its own the correction makes GetSpanTouchData go on to the original span,
  // whose taps for "teh" are the ones in the run.
  span->clear_touch_data();
  *span->mutable_original_span() = Typed("[teh^]").spans(0);
  EXPECT_TRUE(Decode(corrected));
  EXPECT_EQ(TextSpanLiteral(*span), "teh");
}

TEST_F(StreamingRunTest, LettersEndWhereAGestureBegins) {
  for (const std::string line : {"so|[^]", "so| |[^]"}) {
    Start(Typed("[so^]"));
    InputContext context = Typed(line);
    // The line with two spans has no space to decode. In the other the space has to be decoded
    // before the gesture comes, so that its frames are known.
    ASSERT_TRUE(context.spans_size() == 2 || Decode(context));
    *context.mutable_spans()->rbegin()->mutable_touch_data() = fixtures::Gesture("on");
    ASSERT_TRUE(run_.Advance(context, rules_));
    // Both ways lead to 5: two letters make 3 frames and frames_after_letter adds 2, or three taps
    // with the space make 5 and frames_after_space adds 0.
    EXPECT_EQ(run_.span_ends()[0], 5) << line;
  }
}

TEST_F(StreamingRunTest, EndsWhereTheTextIsAnother) {
  Start(Typed("[teh^]"));
  ASSERT_TRUE(Decode(Typed("teh| |[^]")));
  // Tried on a copy, so that run_ itself does not change.
  EXPECT_FALSE(StreamingRun(run_).Advance(Typed("teh| | |[^]"), rules_));
  const InputContext context = Typed("teh| |[ca^]");
  ASSERT_TRUE(Decode(context));
  EXPECT_TRUE(run_.Matches(context, rules_));

  const char* const kOthers[] = {
      "teh| |[c^]",   // a backspace
      "the| |[ca^]",  // edited
      "teh|,|[ca^]",  // no space
      "[ca^]",        // cut by the store
      "so| |teh| |[ca^]",
  };
  for (const char* line : kOthers) {
    EXPECT_FALSE(run_.Matches(Typed(line), rules_)) << line;
    StreamingRun run = run_;
    EXPECT_FALSE(run.Advance(Typed(line), rules_)) << line;
  }
  InputContext picked = context;
  // The touches are still the same; the source alone makes the run refuse the text.
  picked.mutable_spans(0)->set_source(TextSpan::SUGGESTION);
  EXPECT_FALSE(run_.Matches(picked, rules_));
  run_.Drop();
  EXPECT_FALSE(run_.Advance(context, rules_));
}

TEST_F(StreamingRunTest, TellsLettersWithoutAPlaceApart) {
  InputContext context = Typed("[e^]");
  TouchPoint* const letter =
      context.mutable_spans(0)->mutable_touch_data()->mutable_touch_points(0);
  // With the place the same before and after, only the code can tell the letters apart.
  letter->set_x(-1);
  letter->set_y(-1);
  Start(context);
  EXPECT_TRUE(run_.Matches(context, rules_));
  letter->set_tapped_code(0xE9);
  EXPECT_FALSE(run_.Matches(context, rules_));
}

TEST_F(StreamingRunTest, MergesSpans) {
  Start(Typed("[a^]"));
  ASSERT_TRUE(Decode(Typed("a| |[^]")));
  ASSERT_TRUE(Decode(Typed("a| |[b^]")));
  ASSERT_TRUE(Decode(Typed("a| |b| |[^]")));
  ASSERT_TRUE(Decode(Typed("a| |b| |[c^]")));
  // The points at the ends of "a ", "b " and "c" number 2, 4 and 5, which makes 3, 7 and 9 frames.
  ASSERT_THAT(run_.span_ends(), ElementsAre(3, -1, 7, -1, 9));
  run_.MergeSpans(2, 5);
  EXPECT_THAT(run_.span_ends(), ElementsAre(3, -1, 9));
  // Only three entries are left, so the end lies outside the run and the whole run is dropped.
  run_.MergeSpans(2, 5);  // which it does not know
  EXPECT_THAT(run_.span_ends(), IsEmpty());
  EXPECT_TRUE(run_.empty());
}

// The last place of a moving finger does not come again.
TEST_F(StreamingRunTest, FollowsAFinger) {
  const TouchData gesture = fixtures::GestureAlong({{0, 0}, {10, 0}, {20, 0}, {30, 0}});
  InputContext context = ContextOf("[^]");
  TouchData* touches = context.mutable_spans(0)->mutable_touch_data();
  *touches = gesture;
  // The run begins while the finger is under way and then gets the whole gesture. All four points
  // are expected, as the gesture's end is not a mere move that CompareSpan would leave out.
  touches->mutable_touch_points()->RemoveLast();
  run_.Restart(context);
  *touches = gesture;
  EXPECT_TRUE(run_.Advance(context, rules_));
  EXPECT_EQ(run_.touch_data().touch_points_size(), 4);
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
