/*
 * Adds a space behind a punctuation mark or a closing double quote, and takes that space away
 * again on a backspace. Transform looks at the first touch point of a key press that is already in
 * the text, lets CheckEnabled and ShouldAutospace decide, and then puts a separator span before
 * the empty span where the next word will be composed. DeleteAutospace knows the space by the
 * source AUTOSPACE_AFTER_PUNCTUATION that Transform gave it, so both must use the same one.
 * Between calls nothing is remembered here: what the two share lies in the InputContext.
 */
#include "inputmethod/keyboard/decoder/runtime5/transform/autospace-punctuation-transformer.h"

#include <string>
#include <string_view>

#include "base/logging.h"
#include "i18n/utf8/keyboard_text.h"
#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/metrics/pelltrax-logger-interface.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/proto/touch-points.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-interface.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/span-edits.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

// 0xFF02 is the full-width form of the quote.
bool IsDoubleQuote(int32_t c) { return c == '"' || c == 0xFF02; }
bool IsAutospaceCharacter(int32_t c) { return c == '!' || c == ',' || c == '.' || c == '?'; }

}  // namespace

AutospacePunctuationTransformer::AutospacePunctuationTransformer(
    const LanguageUtilsInterface* language_utils, const DecodingContext* decoding_context,
    PelltraxLoggerInterface* pelltrax_logger)
    : language_utils_(CHECK_NOTNULL(language_utils)),
      decoding_context_(CHECK_NOTNULL(decoding_context)),
      pelltrax_logger_(pelltrax_logger) {}

// The language and the decoding context must both agree. DeleteAutospace asks as well, so once
// either turns this off, a space that came earlier is no longer taken back here.
bool AutospacePunctuationTransformer::CheckEnabled() const {
  VLOG(3) << "In AutospacePunctuationTransformer:CheckEnabled";
  if (!language_utils_->IsAutospaceAfterPunctuationEnabled()) {
    VLOG(2) << "AutospaceAfterPunctuation is disabled in current language";
    return false;
  }
  if (!decoding_context_->autospace_after_punctuation()) {
    VLOG(2) << "AutospaceAfterPunctuation should be disabled due to experiment params in decoding "
               "context";
    return false;
  }
  VLOG(3) << "AutospacePunctuationTransformer is enabled";
  return true;
}

bool AutospacePunctuationTransformer::ShouldAutospace(const TouchPoint& touch_point,
                                                      const InputContext& context) const {
  VLOG(3) << "Determine if autospace should occur in ic: " << InputContextDebugString(context);
  if (!touch_point.has_tapped_code()) {
    VLOG(2) << "TouchPoint has no tapped code. Do not autospace.";
    return false;
  }
  // Stands before the test for quotes, so a quote typed in the middle of a span gets no space
  // either.
  if (IsCursorInsideSpan(context, context.end_of_selection_span_index())) return false;
  const int32_t code = touch_point.tapped_code();
  // The quote just typed is counted too. In "hi" between quotes the first makes one, which is odd,
  // and the second makes two. Text behind the cursor does not matter here, as it does for the
  // marks below.
  if (IsDoubleQuote(code) && decoding_context_->quotation_mark_spacing() &&
      HasEvenNumberOfQuotations(context, code)) {
    return true;  // it closes what another one has opened
  }
  if (!IsAutospaceCharacter(code)) return false;
  if (const std::string text_after = GetTextAfterCursor(context); !text_after.empty()) {
    VLOG(3) << "Cursor is in the middle of the IC. Do not autospace. Text_after: ~" << text_after
            << "~";
    return false;
  }
  VLOG(2) << "tapped code: " << code << "; literal ~"
          << (touch_point.has_text() ? touch_point.text() : CodepointsToUtf8({code}))
          << "~; is_candidate_for_autospace";
  // One character is cut off below, so there must be something before the cursor.
  if (!GetCodepointBeforeCursor(context, 1).has_value()) return false;
  // Has to stay a named string, because word is a view into it.
  const std::string word_and_punctuation = GetTextPrecedingCursor(context);
  VLOG(3) << "word_and_punctuation: ~" << word_and_punctuation << "~";
  // Counts characters and not bytes, as the text is UTF-8. From "well," this leaves "well".
  const std::string_view word =
      FirstCharacters(word_and_punctuation, Utf8LengthInChars(word_and_punctuation) - 1);
  VLOG(3) << "word before cursor: " << word;
  // In a run of marks such as "what?!" the part before the last one ends in "?". That is enough,
  // and the question whether it can be decoded is not asked.
  if (IsAutospaceCharacter(NthCodepointFromEnd(word, 0))) {
    VLOG(3) << "word before cursor ends in punctuation: ~" << word << "~";
    return true;
  }
  if (!language_utils_->IsDecodable(word)) {
    VLOG(3) << "word before cursor is non decodable. Not autospacing: ~" << word << "~";
    return false;
  }
  return true;
}

void AutospacePunctuationTransformer::Transform(const TouchData& touch_data,
                                                InputContext* context) const {
  VLOG(3) << "In AutospacePunctuationTransformer:Transform. " << InputContextDebugString(*context);
  // The test for empty touch points must come before touch_points(0) is read.
  if (touch_data.touch_points().empty() || !IsValidFor(*context) || !CheckEnabled()) return;
  const bool should_autospace = ShouldAutospace(touch_data.touch_points(0), *context);
  VLOG(2) << "Should add space span after punctuation: " << should_autospace;
  if (!should_autospace) return;

  const int start = context->start_of_composing_span_index();
  if (!IsEmptyComposingSpan(*context, start)) {
    VLOG(2) << "Span " << start << " ~" << context->spans(start).text()
            << "~ is not a composing span. Inserting another.";
    // A cursor right before a word gets its new span in front of that word, otherwise behind the
    // composing region.
    const bool before_word = IsCursorAtStartOfNonEmptySpan(*context, start);
    InsertCursorSpan(before_word ? start : context->end_of_composing_span_index(), context);
  }
  const TextSpan* space = InsertSeparatorSpan(context->start_of_composing_span_index(),
                                              TextSpan::AUTOSPACE_AFTER_PUNCTUATION, context);
  VLOG(3) << "Trying to log space committed in autospace transformer";
  // space points into the context, so it is used before the next edit of the spans.
  if (pelltrax_logger_ != nullptr) pelltrax_logger_->LogSpaceCommitted(*space);
  DropNeedlessSpaceBehindCursor(context);
  // Read again, since the space has taken a place before the composing span.
  const int next_word = context->start_of_composing_span_index();
  if (language_utils_->IsStartOfSentence(*context, next_word)) {
    VLOG(2) << "language_utils_ determines index " << next_word << " is a start of sentence";
    context->mutable_spans(next_word)->set_starts_sentence(true);
  }
  VLOG(3) << "End of AutospacePunctuationTransformer:Transform. "
          << InputContextDebugString(*context);
}

bool AutospacePunctuationTransformer::DeleteAutospace(InputContext* context) const {
  if (!IsValidFor(*context) || HasSelection(*context) || context->revertible_span_index() < 0 ||
      !CheckEnabled()) {
    return false;
  }
  // After Transform the cursor stands in an empty span behind the space. With the spans "hi", ".",
  // " " and "" it goes from 3 back to 2.
  int index = context->end_of_selection_span_index();
  while (index >= 0 && context->spans(index).text().empty()) --index;
  // A blank the user typed has another source and is not taken here; the text is checked too, in
  // case the span holds more than whitespace.
  if (index < 0 || context->spans(index).source() != TextSpan::AUTOSPACE_AFTER_PUNCTUATION ||
      !TextSpanIsAllWhitespace(context->spans(index))) {
    VLOG(2) << "autospace deleter did not find any spans to delete";
    return false;
  }
  VLOG(2) << "space_span_index: " << index;
  VLOG(3) << "Trying to log space deleted in autospace transformer";
  // Logged before the deletion, after which the span is gone.
  if (pelltrax_logger_ != nullptr) pelltrax_logger_->LogSpaceDeleted(context->spans(index));
  DeleteSpan(index, /*keep_deleted=*/false, context);
  // Undoes the mark Transform may have set: without the space the next letters go on from the
  // punctuation.
  context->mutable_spans(context->start_of_composing_span_index())->clear_starts_sentence();
  return true;
}

}  // namespace decoder
}  // namespace keyboard
