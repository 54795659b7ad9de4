/*
 * Applies a key press or a scrub delete to the session's context. OnKeyPress sends a backspace to
 * HandleDelete, which tries in turn to remove an autospace, to revert, to delete a word and to
 * delete a character; other keys go through the key press, commit and autospace transformers.
 * Learning, shift, dynamic keys and the client diff then follow from the changed context. Word and
 * scrub deletes both select the text first and call the delete transformer with a count of 0, so
 * that the selection says what goes.
 */
#include <algorithm>
#include <string>
#include <utility>

#include "base/logging.h"
#include "i18n/utf8/emoji.h"
#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/inputcontext/input-context-parser.h"
#include "inputmethod/keyboard/decoder/runtime5/android-decoder-wrapper.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-delegator.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/autospace-punctuation-transformer.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/commit-transformer.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/delete-transformer.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/key-press-transformer.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/revert-transformer.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/span-edits.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

constexpr int kDeleteKey = 8;
constexpr int kMaxDeletedWordLength = 10;  // in characters

// Whether a backspace that deletes words by now does so at this repeat.
bool IsWordDeleteDue(const DecodingContext& params, int repeat) {
  // Repeats that reach this threshold are all due. Below it, every period-th one is: with a period
  // of 3 and a threshold of 20, repeat 18 deletes, 19 doesn't, and 20 and 21 do.
  if (repeat >= params.word_delete_every_repeat()) return true;
  const int period = params.word_delete_repeat_period();
  // The first test also keeps a period of 0 out of the modulo.
  return period <= 0 || repeat % period == 0;
}

std::string AllText(const InputContext& context) {
  return JoinTexts(SpansBetween(context, 0, context.spans_size()));
}

// The result points into the context and is good until its spans change. Null means that there is
// no text before the cursor. A separator counts as text here.
const TextSpan* LastTextBeforeCursor(const InputContext& context) {
  const SpanView spans = GetTextSpanTextsBeforeCursor(context);
  const auto last = std::find_if(spans.rbegin(), spans.rend(),
                                 [](const TextSpan* span) { return !span->text().empty(); });
  return last == spans.rend() ? nullptr : *last;
}

// The last word before the cursor with what stands behind it. A phrase that was picked is one span.
std::string LastWordBeforeCursor(const InputContext& context) {
  std::string text = GetTextPrecedingCursor(context);
  // At index 0 nothing of the cursor's span is before the cursor, so the span is left out.
  const bool is_in_span = context.end_of_selection_character_index() > 0;
  const SpanView spans =
      SpansBetween(context, 0, context.end_of_selection_span_index() + (is_in_span ? 1 : 0));
  const auto phrase = std::find_if(spans.rbegin(), spans.rend(), [](const TextSpan* span) {
    return !span->is_separator() && !span->text().empty();
  });
  // With nothing but separators before the cursor, all of that text is returned.
  if (phrase == spans.rend()) return text;
  const size_t word_end = text.find_last_not_of(' ', (*phrase)->text().size() - 1);
  if (word_end != text.npos) text.erase(0, text.rfind(' ', word_end) + 1);
  return text;
}

// Selects this many characters before the end of the selection; there are that many.
void SelectBeforeCursor(int count, InputContext* context) {
  int span = context->end_of_selection_span_index();
  int length = context->end_of_selection_character_index();
  // Walks back span by span. With "hello", " " and "wor", the cursor after "wor" and a count of 5,
  // 2 are left after "wor" and 1 after the space, so the selection starts at index 4 of "hello"
  // and covers "o wor". If the text were shorter than the count, the index would come out
  // negative.
  while (length < count && span > 0) {
    count -= length;
    length = TextSpanCharLength(context->spans(--span));
  }
  // The composing range is stretched over all spans that the selection touches, the cursor's own
  // included.
  context->set_start_of_composing_span_index(span);
  context->set_end_of_composing_span_index(context->end_of_selection_span_index() + 1);
  context->set_start_of_selection_span_index(span);
  context->set_start_of_selection_character_index(length - count);
}

}  // namespace

KeyPressResponse AndroidDecoderWrapper::OnKeyPress(const KeyPressRequest& request) {
  KeyPressResponse response;
  Edit edit(DecodeTouch, request.request_metadata());
  // Exactly one touch point is a key press. For any other number the context isn't touched.
  if (!StartEdit(&edit, &response) || request.touch_data().touch_points_size() != 1) {
    return response;
  }
  DecoderResponseMetadata* const metadata = response.mutable_metadata();
  InputContext* const context = edit.after.get();
  const TouchPoint& key = request.touch_data().touch_points(0);
  const KeyboardRuntimeParams::KeyboardMode mode = parts_.decoding_context->keyboard_mode();
  bool reverted = false;
  int morse_code = 0;
  MorseAction morse_action = MORSE_ACTION_NONE;
  if (key.tapped_code() == kDeleteKey) {
    reverted = HandleDelete(key.repeat_count(), metadata, context);
  } else {
    context->set_revertible_span_index(-1);
    context->clear_revertible_shift_mode();
    parts_.key_press->Transform(request.touch_data(), context);
    if (mode == KeyboardRuntimeParams::KEYBOARD_MODE_MORSE) {
      // Code and action are read before HandleDelete, which may change the context. They go into
      // the response at the end.
      morse_code = std::max(context->morse_code(), 0);
      morse_action = context->morse_action();
      if (morse_action == MORSE_ACTION_DELETE) {
        reverted = HandleDelete(key.repeat_count(), metadata, context);
      }
      // The delete has been carried out here, so the client isn't told of it. Only actions with a
      // higher value are passed on.
      if (morse_action <= MORSE_ACTION_DELETE) morse_action = MORSE_ACTION_NONE;
    }
    // A Morse sign is no text yet, and no full stop.
    if (mode != KeyboardRuntimeParams::KEYBOARD_MODE_MORSE ||
        AllText(*edit.before) != AllText(*context)) {
      parts_.commit->Transform(context);
      parts_.autospace->Transform(request.touch_data(), context);
    }
  }
  // Runs for deletions as well, and before shift and dynamic keys are updated.
  LearnFromInputContextChange(*edit.before, context);

  // A revert brings back the shift mode that was stored with it, instead of one worked out from
  // the text. The stored mode is used once and then cleared.
  if (reverted && context->revertible_shift_mode().revertible()) {
    context->set_shift_mode(context->revertible_shift_mode().shift_mode());
    context->clear_revertible_shift_mode();
  } else {
    UpdateShiftState(*parts_.language_utils, *parts_.decoding_context, context);
  }
  VLOG(2) << "revert_applied_successfully: " << reverted
          << "; new shift_mode: " << context->shift_mode();
  UpdateDynamicKeys(context);
  const bool transliterating = mode == KeyboardRuntimeParams::KEYBOARD_MODE_TRANSLITERATION;
  if (transliterating) AddLiteralCandidatesToComposing(context);

  // Suggestions go out with the key press in transliteration mode alone, where the literal
  // candidates have just been added.
  FinishEdit(edit, /*send_suggestions=*/transliterating, metadata, response.mutable_client_diff());
  // A code of 0 means that there is no Morse sign to show; an action isn't sent without a code
  // either.
  if (morse_code > 0) {
    KeyboardDiff* const keyboard = response.mutable_client_diff()->mutable_keyboard_diff();
    keyboard->set_morse_code(morse_code);
    if (morse_action != MORSE_ACTION_NONE) keyboard->set_morse_action(morse_action);
  }
  return response;
}

// Takes back what the engine did last, or deletes. Answers whether something was taken back.
bool AndroidDecoderWrapper::HandleDelete(int repeat, DecoderResponseMetadata* metadata,
                                         InputContext* context) {
  // Counts as a deletion, not as a revert: the answer false makes OnKeyPress work out the shift
  // mode from the text.
  if (parts_.autospace->DeleteAutospace(context)) return false;
  if (parts_.revert->Transform(context)) return true;
  if (!HandleWordDelete(repeat, metadata, context)) {
    // One character can be several code points, such as a letter with a combining mark, and they
    // are deleted together.
    const int count = NumCodepointsInLastCharacter(*context);
    VLOG(2) << "HandleCharacterDelete: " << count << " codepoints to delete";
    parts_.deletion->Transform(context, count);
    metadata->set_delete_skipped(false);
  }
  // "hello@" is a word again without its last character, and no address is one without its end.
  TextSpan* const span = context->mutable_spans(context->end_of_selection_span_index());
  // A span at a cut edge may be just part of a word, so its flag stays as it is.
  if (!span->at_cut_edge()) span->set_not_decodable(!parts_.commit->IsSpanFinished(*span));
  AskForMoreText(*context, metadata);
  return false;
}

// A backspace that is held long enough deletes words. False when it has to delete a character.
bool AndroidDecoderWrapper::HandleWordDelete(int repeat, DecoderResponseMetadata* metadata,
                                             InputContext* context) {
  const DecodingContext& params = *parts_.decoding_context;
  // The first press has repeat 0 and never deletes a word, even with a start threshold of 0.
  const bool is_held = repeat > 0 && repeat >= params.word_delete_start_repeat();
  if (!is_held || !params.word_delete_on_repeat()) return false;
  const TextSpan* const span = LastTextBeforeCursor(*context);
  if (span == nullptr) {
    LOG(WARNING) << "Could not find nonempty text span before cursor";
  } else if (TextSpanHasNoSpaceScriptChar(*span)) {
    VLOG(2) << "Nonempty text span ~" << span->text()
            << "~ contains unsegmented script. Not word deleting";
    // Such scripts put no spaces between words, so there is no word to find this way and the
    // caller deletes a character at this repeat.
    return false;
  }
  if (!IsWordDeleteDue(params, repeat)) {
    // True without any deletion: the repeat is used up, and HandleDelete must not fall back to a
    // character. The flag tells the client that nothing went.
    metadata->set_delete_skipped(true);
    return true;
  }
  metadata->set_delete_skipped(false);
  KeepTypedKeysAtCursor(context);
  // The split can rearrange the spans, so `span` from above must not be used after it.
  parts_.language_utils->SplitCursorSpanIntoWords(context);
  const std::string text = LastWordBeforeCursor(*context);
  VLOG(3) << "text preceding cursor: ~" << text << "~";
  if (ContainsEmojiPart(text)) {
    VLOG(2) << "text contains emoji; reverting to character delete: " << text;
    // The caller then deletes one character, on the context as it is after the split.
    return false;
  }
  // At most ten code points go at a time, so a longer word takes several repeats.
  const int count = std::min(Utf8CodepointCount(text), kMaxDeletedWordLength);
  VLOG(3) << "sending " << count << " codepoints to delete transformer";
  // Of a transliterated word the text counts, which may have other letters than there were keys.
  if (!HasSelection(*context)) SelectBeforeCursor(count, context);
  // An existing selection is deleted as it is, without being widened to a word.
  parts_.deletion->Transform(context, 0);
  return true;
}

// Deleting goes on soon where the client has more text than the session.
void AndroidDecoderWrapper::AskForMoreText(const InputContext& context,
                                           DecoderResponseMetadata* metadata) const {
  // The text loses the letters of a deleted key with the next suggestions, unless it is parsed anew
  // before.
  if (IsCursorAtEndOfTypedSpan(context)) return;
  // A first span at a cut edge means that the field goes on before it. Text that is short but
  // complete needs no request for more.
  if (context.spans_size() > 0 && context.spans(0).at_cut_edge() &&
      NumCodepointsBeforeCursor(context) < parts_.decoding_context->pruned_context_min_length()) {
    metadata->set_needs_more_text(true);
  }
}

ScrubDeleteResponse AndroidDecoderWrapper::OnScrubDelete(const ScrubDeleteRequest& request) {
  ScrubDeleteResponse response;
  Edit edit(ScrubDeleteFinish, request.request_metadata());
  if (!StartEdit(&edit, &response)) return response;

  InputContext* const context = edit.after.get();
  const int count = Utf8CodepointCount(request.text());
  // The client may delete text that the session doesn't hold. The context is then parsed anew with
  // that text as the selection and what follows the cursor behind it; otherwise selecting
  // backwards is enough.
  if (NumCodepointsBeforeCursor(*context) < count) {
    ParseInputContextRequest parse;
    parse.set_selected_text(request.text());
    parse.set_text_after_selection(GetTextAfterCursor(*context));
    parse.set_text_before_cut(true);  // or deleting would stop there
    *parse.mutable_input_context() = std::move(*context);
    *context = parser_->Parse(parts_.decoding_context->caps_mode(), parse);
    if (const int error = CheckContext(*context); error != 0) {
      response.set_input_context_error(error);
      // Returns ahead of FinishEdit, so an unusable context isn't taken over.
      return response;
    }
  } else {
    SelectBeforeCursor(count, context);
  }
  // Taken again with the selection in place but before the deletion, so that learning compares
  // against a text that has the deleted part, even when it came from the request.
  edit.before = std::make_shared<const InputContext>(*context);
  DecoderResponseMetadata* const metadata = response.mutable_metadata();
  parts_.deletion->Transform(context, 0);
  AskForMoreText(*context, metadata);
  LearnFromInputContextChange(*edit.before, context);
  CommitUserHistory(*context, /*release_blacklisted=*/false, metadata);
  SettleEdit(context);
  FinishEdit(edit, /*send_suggestions=*/false, metadata, response.mutable_client_diff());
  return response;
}

}  // namespace decoder
}  // namespace keyboard
