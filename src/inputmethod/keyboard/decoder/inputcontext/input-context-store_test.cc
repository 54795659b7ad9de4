/*
 * Checks the store's versions, timestamps, suggestion modes and cuts, then pruning, masking and
 * operation names. The texts use a short notation: bars divide spans, square brackets hold the
 * composing region, a caret is the cursor and a tilde an empty span. The fixture plays the client,
 * which sends the last sequence number it has seen with each edit, so the numbers in a test must
 * follow the order of its calls.
 */
#include "inputmethod/keyboard/decoder/inputcontext/input-context-store.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <utility>

#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/inputcontext/masked-copy.h"
#include "inputmethod/keyboard/decoder/inputcontext/pruning.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "testing/context-text.h"
#include "testing/languages.h"

namespace keyboard {
namespace decoder {
namespace {

class InputContextStoreTest : public ::testing::Test {
 protected:
  // `seen` is the last sequence number the client knows. Equal timestamps are accepted, so tests
  // that don't depend on time can leave it at 0.
  static DecoderRequestMetadata Request(int seen, int64_t timestamp = 0) {
    DecoderRequestMetadata metadata;
    metadata.set_input_context_sequence_number(seen);
    metadata.set_input_context_timestamp(timestamp);
    return metadata;
  }

  // One edit, from the text that the store gives out.
  ClientDiff Edit(const DecoderRequestMetadata& metadata, InputContext after) {
    // Stays empty when the store hands out no context, since the update is then skipped. A test of
    // a refused update has to call the store itself.
    ClientDiff diff;
    if (auto before = store_.GetInputContextForOperation(DecodeTouch, metadata)) {
      store_.UpdateInputContext(DecodeTouch, std::move(before),
                                std::make_shared<InputContext>(std::move(after)), metadata, {},
                                &diff);
    }
    return diff;
  }

  std::string StoredLine() {
    return LineOf(store_.MakeGetInputContextResponse({}).input_context());
  }

  // The order of these members matters: each points to the one before it, and as members are
  // destroyed in reverse, the language utilities outlive the store.
  DecodingContext decoding_context_;
  const std::unique_ptr<LanguageUtilsInterface> language_utils_ =
      MakeLanguageUtils(&decoding_context_, LanguageParams("en"));
  InputContextStore store_{language_utils_.get()};
};

TEST_F(InputContextStoreTest, ClientOneStepBehindGetsTheEarlierText) {
  EXPECT_EQ(store_.ResetInputContext(ContextOf("[a^]"), Request(0)), 1);
  InputContext after = ContextOf("[ab^]");
  after.set_last_candidate_id(9);
  const ClientDiff diff = Edit(Request(1), after);
  EXPECT_EQ(diff.sequence_number(), 2);
  EXPECT_EQ(diff.text_field_diff().composing_text_before_cursor(), "ab");
  EXPECT_FALSE(diff.has_suggestion_diff());

  // The store is at 2 now. A client still at 1 goes on from the text before the edit, while the
  // candidate id is already the newer 9.
  auto context = store_.GetInputContextForOperation(DecodeTouch, Request(1));
  ASSERT_NE(context, nullptr);
  EXPECT_EQ(LineOf(*context), "[a^]");
  EXPECT_EQ(context->last_candidate_id(), 9);  // ids are never given out twice
  context = store_.GetInputContextForOperation(DecodeTouch, Request(2));
  ASSERT_NE(context, nullptr);
  EXPECT_EQ(LineOf(*context), "[ab^]");
}

TEST_F(InputContextStoreTest, StaleRequestsChangeNothing) {
  store_.ResetInputContext(ContextOf("[a^]"), Request(0, 50));
  EXPECT_EQ(store_.GetInputContextForOperation(DecodeTouch, Request(1, 49)), nullptr);
  ClientDiff diff;
  // `before` is made by hand because the store gave none. The refused update still reports the
  // sequence number in force, but no text.
  store_.UpdateInputContext(DecodeTouch, std::make_shared<InputContext>(ContextOf("[a^]")),
                            std::make_shared<InputContext>(ContextOf("[b^]")), Request(1, 49), {},
                            &diff);
  EXPECT_EQ(diff.sequence_number(), 1);
  EXPECT_FALSE(diff.has_text_field_diff());
  EXPECT_EQ(StoredLine(), "[a^]");
  EXPECT_EQ(Edit(Request(1, 50), ContextOf("[b^]")).sequence_number(), 2);
}

TEST_F(InputContextStoreTest, SuggestionModeFollowsTheText) {
  // An empty composing region alone doesn't settle the mode: with nothing before it the field is
  // empty, after a space a next word is due, and after a full stop a new sentence.
  const struct {
    const char* context;
    SuggestionMode mode;
  } kCases[] = {
      {"[^]", SUGGESTION_MODE_EMPTY_FIELD},         {"[a^]", SUGGESTION_MODE_COMPLETION},
      {"hi| |[^]", SUGGESTION_MODE_NEXT_WORD},      {"hi|.|[^]", SUGGESTION_MODE_SENTENCE_START},
      {"hi| |[<you>]", SUGGESTION_MODE_COMPLETION},
  };
  for (const auto& c : kCases) {
    store_.ResetInputContext(ContextOf(c.context), Request(0));
    EXPECT_EQ(store_.GetSuggestionMode(), c.mode) << c.context;
  }
  store_.ResetInputContext(InputContext(), Request(0));  // of a text that was no UTF-8
}

TEST_F(InputContextStoreTest, KeepsSomeTextBeforeTheCursor) {
  KeyboardRuntimeParams params;
  params.set_prune_trigger_length(12);
  params.set_prune_trigger_depth(5);
  params.set_prune_kept_length(5);
  params.set_prune_kept_depth(2);
  params.set_keep_input_context_snapshot(true);
  params.set_input_context_history_size(2);
  store_.SetParams(params);
  store_.ResetInputContext(ContextOf("[^]"), Request(0));
  // 3 + 1 + 3 + 1 + 3 makes 11 characters, one short of the trigger, so the text stays whole.
  Edit(Request(1), ContextOf("one| |two| |[thr^]"));
  EXPECT_EQ(StoredLine(), "one| |two| |[thr^]");
  // The next letter makes 12. Counting back from the cursor, "thre" gives 4 and the space 5, which
  // is enough to keep, so the cut falls before that space.
  Edit(Request(2), ContextOf("one| |two| |[thre^]"));
  EXPECT_EQ(StoredLine(), " |[thre^]");
  EXPECT_TRUE(store_.MakeGetInputContextResponse({}).input_context().spans(0).at_cut_edge());

  GetInputContextRequest request;
  request.set_take_saved_snapshot(true);
  EXPECT_EQ(LineOf(store_.MakeGetInputContextResponse(request).saved_snapshot()),
            "one| |two| |[thre^]");
  // Taking the snapshot empties it, so the second request finds no spans.
  EXPECT_EQ(store_.MakeGetInputContextResponse(request).saved_snapshot().spans_size(), 0);
  GetDebugInputContextResponse debug;
  store_.GetDebugInputContext(&debug);
  // With a history size of 2, three contexts come back; index 1 holds the text before the cut, its
  // letters masked.
  ASSERT_EQ(debug.input_contexts_size(), 3);
  EXPECT_EQ(LineOf(debug.input_contexts(1)), "aaa| |aaa| |[aaaa^]");

  // The client gives up all of its composing text for what is stored of it; a space may come
  // before.
  Edit(Request(3), ContextOf("one| |[two| |three| |four^]"));
  // Five characters reach back only to the last space, but a cut there would split the composing
  // region, so it moves to the span before "two".
  EXPECT_EQ(StoredLine(), " |[two| |three| |four^]");
  Edit(Request(4), ContextOf("four|two|~|[three^]"));
  // The span before the composing text is empty, so the cut moves one span further back and keeps
  // "two".
  EXPECT_EQ(StoredLine(), "two|~|[three^]");
}

TEST(PruningTest, CountsHistory) {
  // 2 + 1 + 1 characters, and depth 1 for each span. Reaching a limit is enough, so a maximum of 4
  // triggers and 5 does not.
  InputContext context = ContextOf("ab| |[c^]");
  EXPECT_FALSE(NeedsPruning(5, 2, context));
  EXPECT_TRUE(NeedsPruning(4, 2, context));
  TextSpan* original = context.mutable_spans(0)->mutable_original_span();
  original->set_text("x");
  // The first span is now four levels deep: "ab", "x", a deleted span without text, and "y". The
  // two added letters raise the length from 4 to 6.
  original->mutable_deleted_span()->mutable_original_span()->set_text("y");
  EXPECT_TRUE(NeedsPruning(6, 9, context));
  EXPECT_TRUE(NeedsPruning(99, 4, context));
  EXPECT_FALSE(NeedsPruning(99, 5, context));
  PruneStoredContext(40, 2, &context);
  EXPECT_FALSE(NeedsPruning(99, 4, context));
}

// Every text, key and place of a touch that a context can hold is "secret" or 77.
TEST(MaskedCopyTest, TellsNothing) {
  const std::string secret = "secret";
  TextSpan span;
  TouchPoint* point = span.mutable_touch_data()->add_touch_points();
  point->set_text(secret);
  point->set_tapped_code(77);
  point->set_x(77);
  point->set_y(77);
  point->set_time(5);
  *span.add_deleted_touch_points() = *point;
  DecodedCandidate candidate;
  candidate.set_text(secret);
  candidate.set_capitalized_input_text(secret);
  candidate.set_ui_description(secret);
  candidate.set_input_text(secret);
  span.set_text(secret);
  span.set_transliteration(secret);
  *span.add_candidates() = candidate;
  *span.add_offered_candidates() = candidate;
  *span.mutable_typed_text_candidate() = candidate;
  *span.mutable_literal_candidate() = candidate;
  *span.add_partial_commits()->mutable_candidate() = candidate;
  span.add_text_view_candidates()->add_texts(secret);
  DecoderCallInstrumentation* call = span.mutable_instrumentation()->add_decoder_calls();
  call->set_composing_text(secret);
  *call->add_candidates() = candidate;
  // Copied before the three assignments, so that each nested span gets the same content and none
  // of them contains another.
  const TextSpan nested = span;
  *span.mutable_original_span() = nested;
  *span.mutable_deleted_span() = nested;
  *span.mutable_span_27() = nested;
  InputContext context;
  *context.add_spans() = span;
  context.set_morse_code(77);

  const InputContext copy = MakeMaskedInputContextCopy(context);
  // Searches the serialized bytes, which covers text at any depth, but only in fields that were
  // filled above. A new text field has to be set there to be tested.
  EXPECT_EQ(copy.SerializeAsString().find(secret), std::string::npos);
  EXPECT_EQ(copy.spans(0).original_span().candidates(0).text(), "aaaaaa");
  const TouchPoint& masked = copy.spans(0).deleted_span().touch_data().touch_points(0);
  EXPECT_FALSE(masked.has_x() || masked.has_y() || masked.has_tapped_code());
  EXPECT_EQ(masked.time(), 5);
  EXPECT_EQ(copy.spans(0).deleted_touch_points_size(), 0);
  EXPECT_FALSE(copy.has_morse_code());
  EXPECT_EQ(MaskTextForDebug("Hi, 42 é!"), "Aa, 00 a!");
}

TEST(DecoderOperationNameTest, KnowsWhatHasAName) {
  EXPECT_EQ(DecoderOperationName(DecodeGestureEnd), "DecodeGestureEnd");
  // The fallback shows the numeric value; an enumerator such as GetMoreSuggestions can end up
  // there as well.
  EXPECT_EQ(DecoderOperationName(22), "UNKNOWN_DECODER_OPERATIONS(22)");
  EXPECT_EQ(DecoderOperationName(GetMoreSuggestions), "UNKNOWN_DECODER_OPERATIONS(33)");
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
