#include "inputmethod/keyboard/decoder/runtime5/transform/delete-transformer.h"

#include <algorithm>
#include <string>
#include <vector>

#include "absl/strings/match.h"
#include "base/logging.h"
#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/metrics/pelltrax-logger-interface.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/span-edits.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

void DeleteLastKey(int index, InputContext* context) {
  TextSpan* span = context->mutable_spans(index);
  std::string* keys = span->mutable_transliteration();
  const size_t key = Utf8PrevCharStart(keys->data(), keys->data() + keys->size()) - keys->data();
  // The text may still end with the key as it was typed. With the last key all of the text goes.
  if (key > 0 && absl::EndsWith(span->text(), keys->substr(key))) {
    span->mutable_text()->resize(span->text().size() - (keys->size() - key));
    if (context->end_of_selection_span_index() == index) {
      context->set_end_of_selection_character_index(TextSpanCharLength(*span));
    }
  }
  keys->resize(key);
  DropAutocorrections(span);
  AddLiteralCandidate(index, context);
  if (span->segment_id() == 0) span->set_edited(true);
  auto* touch_points = span->mutable_touch_data()->mutable_touch_points();
  if (touch_points->empty()) {
    LOG(ERROR) << "Missing touch data for tapped transliteration";
  } else {
    touch_points->RemoveLast();
  }
}

// Selects `count` code points before the cursor, as far as there are so many. Keys that are still
// to be transliterated are no text: they go at once.
void SelectBeforeCursor(int count, InputContext* context) {
  int index = context->start_of_selection_span_index();
  int character = context->start_of_selection_character_index();
  while (count > 0) {
    if (TextSpanHasCharLength(context->spans(index), character)) {
      DeleteLastKey(index, context);
      --count;
      const TextSpan& span = context->spans(index);
      character = span.transliteration().empty() ? 0 : TextSpanCharLength(span);
    } else if (character > 0) {
      const int selected = std::min(count, character);
      character -= selected;
      count -= selected;
    } else if (index > 0) {
      character = TextSpanCharLength(context->spans(--index));
    } else {
      break;
    }
  }
  context->set_start_of_selection_span_index(index);
  context->set_start_of_selection_character_index(character);
}

// A word that lost keys from the empty span behind it is typed on: the next decode looks at the
// composing region alone.
void ReturnToTypedWord(InputContext* context) {
  const int word = context->start_of_selection_span_index();
  const int end = context->end_of_selection_span_index() + 1;
  if (IsCursorAtEndOfTypedSpan(*context) && NumCodepointsInSpans(*context, word + 1, end) == 0) {
    DeleteSpans(word + 1, end, {}, context);
  }
}

// What the user may want back: a whole word that was changed or committed, or more than one span.
bool IsWorthKeeping(const std::vector<const TextSpan*>& spans) {
  if (spans.size() != 1) return spans.size() > 1;
  const TextSpan& span = *spans.front();
  return span.is_separator() || span.segment_id() != 0 || span.has_original_span();
}

// Words that nothing parts any more are one word.
void JoinWordBehindCursor(InputContext* context) {
  const int index = context->end_of_selection_span_index();
  if (IsEmptyComposingSpan(*context, index) || index + 1 >= context->spans_size() ||
      context->spans(index).is_separator() || context->spans(index + 1).is_separator()) {
    return;
  }
  MergeFollowingSpans(index, 1, /*keep_last_candidates=*/false, context);
  DropStrayTouches(context->mutable_spans(index));
}

}  // namespace

DeleteTransformer::DeleteTransformer(const DecodingContext* decoding_context,
                                     PelltraxLoggerInterface* pelltrax_logger)
    : decoding_context_(CHECK_NOTNULL(decoding_context)), pelltrax_logger_(pelltrax_logger) {}

void DeleteTransformer::Transform(InputContext* context, int count) const {
  if (count < 0 || !IsValidFor(*context)) return;
  if (!IsCursorAtEndOfTypedSpan(*context) &&
      count > NumCodepointsInSpans(*context, 0, context->spans_size())) {
    return;
  }
  if (!HasSelection(*context)) {
    SelectBeforeCursor(count, context);
    ReturnToTypedWord(context);
  }
  if (HasSelection(*context)) {
    FitSelectionToSpans(context);
    const std::vector<const TextSpan*> selected = GetFullySelectedSpans(*context);
    for (const TextSpan* span : selected) {
      if (span->text() == " " && pelltrax_logger_ != nullptr) {
        pelltrax_logger_->LogSpaceDeleted(*span);
      }
    }
    DeleteSelectedText(/*keep_deleted=*/IsWorthKeeping(selected), context);
    JoinWordBehindCursor(context);
  }
  DropNeedlessSpaceBehindCursor(context);
  context->set_composing_hidden(
      decoding_context_->hide_composing() ||
      IsCursorInsideSpan(*context, context->end_of_selection_span_index()));
}

}  // namespace decoder
}  // namespace keyboard
