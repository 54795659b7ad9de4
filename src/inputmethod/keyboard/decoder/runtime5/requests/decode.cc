/*
 * Answers requests for suggestions: Decode for the current text or gesture, GetMoreSuggestions for
 * a longer list. Both open an Edit, let a SuggestionRun work on its `after` context and close with
 * FinishEdit, while `before` serves for comparison. Decode first tries to get by with the
 * candidates that the composing span has already. For a gesture it also prepares the span and runs
 * the commit and shift steps on both sides of the run.
 */
#include <algorithm>
#include <cstdint>
#include <limits>
#include <string>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/android-decoder-wrapper.h"
#include "inputmethod/keyboard/decoder/runtime5/candidates/candidate-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/keycorrection/key-correction-manager.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-delegator.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "inputmethod/keyboard/decoder/runtime5/requests/suggestion-run.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/commit-transformer.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

DecoderOperation OperationFor(const KeyboardDecoderRequest& request) {
  const TouchData& touches = request.touch_data();
  if (!touches.is_gesture()) return FetchSuggestions;
  // A gesture has ended when its last point is a lift of the finger. One without points counts as
  // still going on.
  const bool ended =
      !touches.touch_points().empty() && touches.touch_points().rbegin()->action() == ACTION_UP;
  return ended ? DecodeGestureEnd : DecodeGesture;
}

// Gives the gesture a span: a new one, or the one that it has so far, or that waits for a word.
void PrepareGestureSpan(const TouchData& gesture, const LanguageUtilsInterface& language_utils,
                        InputContext* context) {
  // What a backspace could have taken back belongs to the time before this gesture, as with a key
  // press in OnKeyPress.
  context->set_revertible_span_index(-1);
  context->clear_revertible_shift_mode();
  TextSpan* span = context->mutable_spans(LastComposingSpanIndex(*context));
  if (!TextSpanIsEmpty(*span) && !TextSpanIsGestureInProgress(*span)) {
    AttachTouchDataToComposing(gesture, context);
    // Attaching can change which span is the last composing one, so index and pointer are fetched
    // again. The old pointer must not be used after it.
    const int last = LastComposingSpanIndex(*context);
    language_utils.UpdateSentenceStarts(context, last);
    span = context->mutable_spans(last);
    span->set_source(TextSpan::GESTURE);
  } else {
    *span->mutable_touch_data() = gesture;
    // These were made for the gesture as it was so far. Its points have just been replaced, not
    // extended, so a request has to bring the gesture from its start.
    span->clear_candidates();
  }
  if (gesture.touch_points().empty()) return;
  TouchPoint* const first = span->mutable_touch_data()->mutable_touch_points(0);
  if (first->action() != ACTION_DOWN) {
    LOG(ERROR) << "Gesture does not start with action down.";
    // The repair is made in the span's copy; the request stays as it came.
    first->set_action(ACTION_DOWN);
  }
}

// What the engines and logs see of what was offered, in the modes that predict.
void RememberOffer(InputContext* context) {
  const SuggestionMode mode = context->suggestion_mode();
  if (mode != SUGGESTION_MODE_NEXT_WORD && mode != SUGGESTION_MODE_SENTENCE_START &&
      mode != SUGGESTION_MODE_EMPTY_FIELD)
    return;
  TextSpan* const span = context->mutable_spans(LastComposingSpanIndex(*context));
  // MergeFrom appends, so candidates offered earlier for this span stay in the list.
  span->mutable_offered_candidates()->MergeFrom(span->candidates());
  span->set_suggestion_mode(mode);
}

void AddNextCodes(const Candidates& results, bool composing,
                  const LanguageUtilsInterface& language_utils, DecoderResponseMetadata* metadata) {
  const auto lower_case = [&](int32_t code) {
    // Lower case can be longer than one code point: the full mapping of "İ" is "i" with a
    // combining dot. The first one is taken then, and the code itself if nothing comes back.
    const std::vector<int32_t> codes =
        CodepointsFromUtf8(language_utils.ToLowerCase(CodepointsToUtf8({code})));
    return codes.empty() ? code : codes.front();
  };
  for (const auto& [code, probability] : PredictNextCode(results, !composing, lower_case)) {
    // The two lists run in parallel: a code and its probability have the same index.
    metadata->add_next_codes(code);
    metadata->add_next_code_log_probabilities(probability);
  }
}

// The typed text is no candidate where the host shows it anyway. The span remembers it.
void RemoveComposingTextCandidate(InputContext* context) {
  const std::string text = JoinComposingTexts(*context);
  if (text.empty()) return;
  TextSpan* const span = context->mutable_spans(LastComposingSpanIndex(*context));
  auto* const candidates = span->mutable_candidates();
  const auto found = std::find_if(candidates->begin(), candidates->end(),
                                  [&](const auto& candidate) { return candidate.text() == text; });
  if (found == candidates->end()) return;
  // The candidate is kept when the last span alone makes up the text. With "new", " " and "york"
  // composing, "new york" is removed without being remembered. The copy has to come before the
  // erase, which invalidates `found`.
  if (text == span->text()) *span->mutable_typed_text_candidate() = *found;
  candidates->erase(found);
}

// Candidates that the client has already keep their ids and all that is known of them.
void KeepOldCandidates(const InputContext& before, InputContext* after) {
  const int last = LastComposingSpanIndex(*after);
  // Spans are matched by index, and a span that is new in `after` has no counterpart.
  if (last >= before.spans_size()) return;
  const auto& old_candidates = before.spans(last).candidates();
  for (DecodedCandidate& candidate : *after->mutable_spans(last)->mutable_candidates()) {
    const auto old = std::find_if(old_candidates.begin(), old_candidates.end(), [&](const auto& c) {
      // The kind has to match too, since the whole old candidate replaces the new one.
      return c.text() == candidate.text() && c.kind() == candidate.kind();
    });
    if (old != old_candidates.end()) candidate = *old;
  }
}

// Who types fast presses the next key before suggestions were asked for: the candidates of the span
// are for fewer letters then, or for the next word that could come there.
bool AreCandidatesForText(const TextSpan& span) {
  if (span.source() != TextSpan::TAP && span.source() != TextSpan::USER_EDIT) return true;
  const auto is_typed_text = [&](const DecodedCandidate& candidate) {
    return candidate.kind() == DecodedCandidate::KIND_TYPED_TEXT && candidate.text() == span.text();
  };
  // Both places count, because RemoveComposingTextCandidate may have moved the typed text out of
  // the list. If the span says "hel" and its typed text candidate is still "he", the answer is
  // false.
  return is_typed_text(span.typed_text_candidate()) ||
         std::any_of(span.candidates().begin(), span.candidates().end(), is_typed_text);
}

int Sum(int64_t a, int64_t b) {
  // The sum is made in 64 bits, so two values near the int maximum give that maximum instead of
  // overflowing. A negative sum becomes 0.
  constexpr int64_t kMax = std::numeric_limits<int>::max();
  return static_cast<int>(std::clamp<int64_t>(a + b, 0, kMax));
}

}  // namespace

// The list was made for this very text, and nothing speaks for a new one.
bool AndroidDecoderWrapper::CanReuseCandidates(const KeyboardDecoderRequest& request,
                                               const InputContext& context) const {
  const int start = context.start_of_composing_span_index();
  // Just one span may be composing, as the candidates of a single span are looked at below.
  if (request.has_touch_data() || context.end_of_composing_span_index() != start + 1 ||
      parts_.decoding_context->keyboard_mode() ==
          KeyboardRuntimeParams::KEYBOARD_MODE_TRANSLITERATION) {
    return false;
  }
  const TextSpan& span = context.spans(start);
  const bool is_finished = span.source() == TextSpan::AUTO_CORRECTION || span.segment_id() > 0;
  // The request can waive the tests for a finished span and matching text, but not the checks of
  // the list that follow.
  if (!request.reuse_held_candidates() && !(is_finished && AreCandidatesForText(span))) {
    return false;
  }
  const SessionDecoderUtils utils = MakeDecoderUtils();
  // A single candidate that is blacklisted or covers several spans is enough to have the whole
  // list made anew.
  return !span.candidates().empty() &&
         std::none_of(span.candidates().begin(), span.candidates().end(),
                      [&](const DecodedCandidate& candidate) {
                        return CountSpans(candidate) > 1 || utils.IsBlacklistedCandidate(candidate);
                      });
}

KeyboardDecoderResponse AndroidDecoderWrapper::Decode(const KeyboardDecoderRequest& request) {
  KeyboardDecoderResponse response;
  Edit edit(OperationFor(request), request.request_metadata());
  if (!StartEdit(&edit, &response)) return response;
  // Done ahead of the shortcut below, so that old key predictions go away on that path too.
  parts_.key_correction->ClearKeyPredictions();
  DecoderResponseMetadata* const metadata = response.mutable_metadata();
  if (CanReuseCandidates(request, *edit.before)) {
    // The context hasn't been changed here, so nothing is learned or committed to the history.
    FinishEdit(edit, /*send_suggestions=*/true, metadata, response.mutable_client_diff());
    return response;
  }

  InputContext* const context = edit.after.get();
  const bool is_gesture = request.touch_data().is_gesture();
  if (is_gesture) {
    // The run works on this context, so the gesture needs its span, and commit and shift must be
    // settled, before the run is created.
    PrepareGestureSpan(request.touch_data(), *parts_.language_utils, context);
    parts_.commit->Transform(context);
    UpdateShiftState(*parts_.language_utils, *parts_.decoding_context, context);
  }

  SuggestionRun run(this, request, context, metadata);
  run.Decode();
  run.FilterResults();
  run.UpdateCandidates();

  if (is_gesture) {
    // The run has updated the span since the first pass, so commit and shift are worked out again.
    parts_.commit->Transform(context);
    UpdateShiftState(*parts_.language_utils, *parts_.decoding_context, context);
    ClearDynamicKeyMappingTexts(context);
  } else {
    RememberOffer(context);
    if (request.predict_next_codes()) {
      AddNextCodes(run.results(), !run.composing_text().empty(), *parts_.language_utils, metadata);
    }
  }
  CommitUserHistory(*context, /*release_blacklisted=*/true, metadata);
  if (is_gesture || run.changed_text()) LearnFromInputContextChange(*edit.before, context);

  // From here on the candidate list is adapted for the client. History and learning come earlier
  // and see the typed text candidate while it is still in the list.
  const DecodingContext& params = *parts_.decoding_context;
  if (is_gesture ? params.hold_typed_text_candidate_for_gestures()
                 : params.hold_typed_text_candidate_for_taps()) {
    RemoveComposingTextCandidate(context);
  }
  if (params.keyboard_mode() == KeyboardRuntimeParams::KEYBOARD_MODE_TRANSLITERATION) {
    AddLiteralCandidatesToComposing(context);
  }
  // Comes after the last step that adds or removes candidates, and looks the span up afresh.
  ReconcileSpanCandidate(context->mutable_spans(LastComposingSpanIndex(*context)));
  FinishEdit(edit, /*send_suggestions=*/true, metadata, response.mutable_client_diff());
  return response;
}

GetMoreSuggestionsResponse AndroidDecoderWrapper::GetMoreSuggestions(
    const GetMoreSuggestionsRequest& request) {
  GetMoreSuggestionsResponse response;
  Edit edit(DecoderOperation::GetMoreSuggestions, request.request_metadata());
  if (!StartEdit(&edit, &response)) return response;

  KeyboardDecoderRequest decoder_request;
  *decoder_request.mutable_request_metadata() = request.request_metadata();
  // The run gets a request without touch data, so it works from the context alone.
  decoder_request.set_num_candidates(Sum(request.int_1(), request.int_2()));
  SuggestionRun run(this, decoder_request, edit.after.get(), response.mutable_metadata());
  run.FindMore();
  run.FilterResults();
  // Without results the candidates that are there stay.
  if (!run.results().empty()) run.UpdateCandidates();
  // Has to follow UpdateCandidates, whose new entries it overwrites with the old ones, and to
  // precede the marking, which would otherwise be lost on the entries replaced.
  KeepOldCandidates(*edit.before, edit.after.get());
  run.MarkMultiCharacterCandidates();

  FinishEdit(edit, /*send_suggestions=*/true, response.mutable_metadata(),
             response.mutable_client_diff());
  // Set on the finished diff, after FinishEdit has had its turn with it.
  response.mutable_client_diff()->mutable_suggestion_diff()->set_more_suggestions(true);
  return response;
}

}  // namespace decoder
}  // namespace keyboard
