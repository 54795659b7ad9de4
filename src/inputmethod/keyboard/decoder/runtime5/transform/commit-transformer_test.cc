#include "inputmethod/keyboard/decoder/runtime5/transform/commit-transformer.h"

#include <gtest/gtest.h>

#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-delegator.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/segmentation-transformers.h"
#include "testing/context-text.h"
#include "testing/languages.h"
#include "testing/scripted-decoder.h"

namespace keyboard {
namespace decoder {
namespace {

// Remembers what it is asked to cut.
class Segmentation : public SegmentationTransformersInterface {
 public:
  mutable std::vector<std::pair<int, std::string>> spans;

  int SegmentSpan(InputContext*, const DecodedCandidate& candidate, int index) const override {
    spans.emplace_back(index, candidate.text());
    return 0;
  }
  AutoCommitResult AutoCommit(const DecodingContext&, InputContext*, Candidates*,
                              std::string*) const override {
    return AutoCommitResult::kNothing;
  }
};

class CommitTransformerTest : public ::testing::Test {
 protected:
  CommitTransformerTest() {
    params_.set_auto_correction(true);
    decoding_context_.SetRuntimeParams(params_);
  }

  // A finished gesture with a candidate, in the last composing span.
  static void AddGesture(InputContext* context, TouchAction last_action = ACTION_UP) {
    TextSpan* span = context->mutable_spans(LastComposingSpanIndex(*context));
    span->mutable_touch_data()->set_is_gesture(true);
    span->mutable_touch_data()->add_touch_points()->set_action(ACTION_DOWN);
    span->mutable_touch_data()->add_touch_points()->set_action(last_action);
    span->add_candidates()->set_text("world");
  }

  KeyboardRuntimeParams params_;
  DecodingContext decoding_context_;
  LanguageUtilsDelegator language_{MakeLanguageUtils(&decoding_context_, LanguageParams("en"))};
  fixtures::ScriptedDecoder decoder_;
  Segmentation segmentation_;
  CommitTransformer commit_{&language_, &decoding_context_, &decoder_, &segmentation_};
};

TEST_F(CommitTransformerTest, FinishesAGestureWhenTheFingerLifts) {
  InputContext context = ContextOf("hello|[^]");
  context.set_shift_mode(SHIFT_MODE_NEXT);
  context.mutable_spans(0)->set_source(TextSpan::GESTURE);
  context.mutable_spans(0)->set_segment_id(1);
  context.set_segment_counter(1);
  InputContext in_progress = context;
  AddGesture(&in_progress, ACTION_MOVE);
  commit_.Transform(&in_progress);
  EXPECT_EQ(LineOf(in_progress), "hello|[^]");

  AddGesture(&context);
  commit_.Transform(&context);
  EXPECT_EQ(LineOf(context), "hello| |[world^]");
  EXPECT_TRUE(context.revertible_shift_mode().revertible());
  EXPECT_EQ(context.revertible_shift_mode().shift_mode(), SHIFT_MODE_NEXT);
  EXPECT_EQ(context.revertible_span_index(), 2);

  // Letters that it goes on from stay where they were typed.
  context = ContextOf("a|[b|^]");
  AddGesture(&context);
  commit_.Transform(&context);
  EXPECT_EQ(LineOf(context), "a|[b|world^]");
}

TEST_F(CommitTransformerTest, HiddenGesturesCannotBeTakenBack) {
  params_.set_hide_composing(true);
  decoding_context_.SetRuntimeParams(params_);
  InputContext context = ContextOf("[^]");
  AddGesture(&context);
  commit_.Transform(&context);
  EXPECT_EQ(LineOf(context), "[world^]");
  EXPECT_TRUE(context.composing_hidden());
  EXPECT_EQ(context.revertible_span_index(), -1);
  EXPECT_FALSE(context.has_revertible_shift_mode());
}

TEST_F(CommitTransformerTest, CapitalizesAWordBehindDictatedPunctuation) {
  params_.set_auto_capitalization(true);
  params_.set_caps_mode(KeyboardRuntimeParams::CAPS_MODE_SENTENCES);
  decoding_context_.SetRuntimeParams(params_);
  const struct {
    TextSpan::Source mark;
    int latest_id;
    TextSpan::Source word;
    std::string_view after;
  } kCases[] = {{TextSpan::VOICE_IME, 4, TextSpan::TAP, "hello|.| |[Ss^a]"},
                {TextSpan::TAP, 3, TextSpan::TAP, "hello|!| |[Ss^a]"},
                {TextSpan::TAP, 4, TextSpan::TAP, "hello|!|[ß^a]"},
                {TextSpan::TAP, 3, TextSpan::USER_EDIT, "hello|!|[ß^a]"}};  // it was there before
  for (const auto& c : kCases) {
    InputContext context = ContextOf("hello|.|[ß^a]");  // title case has two letters
    context.mutable_spans(0)->set_source(TextSpan::VOICE_IME);
    context.mutable_spans(0)->set_segment_id(3);
    context.set_segment_counter(c.latest_id);
    context.mutable_spans(1)->set_source(c.mark);
    context.mutable_spans(2)->set_source(c.word);
    // A word and a full stop that were typed would be an address.
    if (c.mark == TextSpan::TAP) context.mutable_spans(1)->set_text("!");
    commit_.Transform(&context);
    EXPECT_EQ(LineOf(context), c.after);
  }
}

TEST_F(CommitTransformerTest, ADictatedNumberStaysWhole) {
  InputContext context = ContextOf(".|5|.|[a^]");  // the session has forgotten what was before
  for (int i = 0; i < 2; ++i) context.mutable_spans(i)->set_source(TextSpan::VOICE_IME);
  commit_.Transform(&context);
  EXPECT_EQ(LineOf(context), ".|[5.a^]");
}

TEST_F(CommitTransformerTest, NumbersDictatedWordsAheadOfTheLast) {
  InputContext context = ContextOf("[two| |words| |ok^]");
  for (TextSpan& span : *context.mutable_spans()) span.set_source(TextSpan::VOICE_IME);
  commit_.Transform(&context);
  EXPECT_EQ(LineOf(context), "two| |words| |[ok^]");
  EXPECT_EQ(context.spans(2).segment_id(), 3);
  EXPECT_EQ(context.spans(4).segment_id(), 0);
}

TEST_F(CommitTransformerTest, LeavesWhatTheUserTookBack) {
  const struct {
    TextSpan::Source original;
    std::string_view text, after;
  } kCases[] = {{TextSpan::TAP, "[teh| ^]", "teh| |[^]"},
                {TextSpan::USER_EDIT, "[teh| ^]", "teh| |[^]"},
                {TextSpan::GESTURE, "[teh| ^]", "the| |[^]"},
                {TextSpan::TAP, "[t.eh| ^]", "the| |[^]"}};
  for (const auto& c : kCases) {
    InputContext context = ContextOf(c.text);
    context.mutable_spans(0)->mutable_original_span()->set_source(c.original);
    DecodedCandidate* candidate = context.mutable_spans(0)->add_candidates();
    candidate->set_text("the");
    candidate->set_is_autocorrection(true);
    commit_.Transform(&context);
    EXPECT_EQ(LineOf(context), c.after);
  }
}

TEST_F(CommitTransformerTest, CutsTheCorrectedSpanWhereItIsNow) {
  // Writes a correction of one word into the span, and another span before it.
  class Decoder : public fixtures::ScriptedDecoder {
    void ApplySpanResults(InputContext* context, int index, int candidate, TextSpan::Source source,
                          bool all_spans) override {
      ScriptedDecoder::ApplySpanResults(context, index, candidate, source, all_spans);
      InsertSeparatorSpan(index, TextSpan::AUTO_GENERATED, context);
    }
  } decoder;
  commit_.SetDecoder(&decoder);
  InputContext context = ContextOf("a|[helloworld| ^]");
  DecodedCandidate* candidate = context.mutable_spans(1)->add_candidates();
  candidate->set_text("hello world");
  candidate->set_is_autocorrection(true);
  commit_.Transform(&context);
  EXPECT_EQ(LineOf(context), "a| |hello world| |[^]");
  ASSERT_EQ(segmentation_.spans.size(), 1u);
  EXPECT_EQ(segmentation_.spans[0].first, 2);
}

TEST_F(CommitTransformerTest, RemovesEmptyWordsBeforeTheComposingRegion) {
  InputContext context = ContextOf("||a| |[b^]");
  context.mutable_spans(0)->set_at_cut_edge(true);
  context.set_revertible_span_index(2);
  commit_.Transform(&context);
  EXPECT_EQ(LineOf(context), "a| |[b^]");
  EXPECT_TRUE(context.spans(0).at_cut_edge());
  EXPECT_EQ(context.revertible_span_index(), 0);
}

TEST_F(CommitTransformerTest, PartsOfAPickedWordShareAnId) {
  InputContext context = ContextOf("ni|[hao| ^]");
  context.mutable_spans(0)->set_source(TextSpan::PARTIAL_SELECTION);
  context.mutable_spans(0)->set_segment_id(7);
  context.mutable_spans(1)->set_source(TextSpan::PARTIAL_SELECTION);
  commit_.Transform(&context);
  EXPECT_EQ(context.spans(1).segment_id(), 7);
}

TEST_F(CommitTransformerTest, MarksWhatTheDecoderCannotProduce) {
  InputContext context = ContextOf("a123| |x.y| |[b^]");
  context.mutable_spans(2)->add_candidates();
  context.mutable_spans(4)->set_not_decodable(true);
  commit_.Transform(&context);
  EXPECT_TRUE(context.spans(0).not_decodable());
  EXPECT_FALSE(context.spans(2).not_decodable());
  EXPECT_FALSE(context.spans(4).not_decodable());
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
