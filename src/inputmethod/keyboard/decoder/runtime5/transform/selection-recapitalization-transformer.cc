#include "inputmethod/keyboard/decoder/runtime5/transform/selection-recapitalization-transformer.h"

#include <string>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-interface.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/span-edits.h"

namespace keyboard {
namespace decoder {
namespace {

// Makes the selected text one span of its own.
void IsolateSelection(InputContext* context) {
  FitSelectionToSpans(context);
  if (IsSelectionEndInsideSpan(*context)) {
    SplitTextSpan(context->end_of_selection_span_index(),
                  context->end_of_selection_character_index(), context);
  }
  if (IsSelectionStartInsideSpan(*context)) {
    SplitTextSpan(context->start_of_selection_span_index(),
                  context->start_of_selection_character_index(), context);
  }
  const int start = context->start_of_selection_span_index();
  const int end = context->end_of_selection_span_index();
  if (start < end) {
    MergeFollowingSpans(start, end - start, /*keep_last_candidates=*/false, context);
    // A gesture with a tap behind it would look like one that goes on.
    DropStrayTouches(context->mutable_spans(start));
  }
  // Suggestions for a word of which it is a part would go to what is left behind it.
  context->set_start_of_composing_span_index(start);
  context->set_end_of_composing_span_index(start + 1);
}

std::string NextCase(const LanguageUtilsInterface& language_utils, const std::string& current,
                     const std::string& original) {
  const auto is_title = [&](const std::string& text) { return language_utils.IsTitleCase(text); };
  const auto is_upper = [&](const std::string& text) { return language_utils.IsUpperCase(text); };
  const std::string lower = language_utils.ToLowerCase(original);
  if (language_utils.IsLowerCase(current)) {
    return is_title(original) ? original : language_utils.CapitalizeWords(lower);
  }
  // Before the next test, which a single letter passes, too.
  if (is_upper(current)) return is_title(original) || is_upper(original) ? lower : original;
  if (is_title(current)) {
    return is_upper(original) ? original : language_utils.ToUpperCase(original);
  }
  return lower;
}

// Whether the text is the original in one of the cases that it goes through.
bool IsRecased(const LanguageUtilsInterface& language_utils, const std::string& text,
               const std::string& original) {
  const std::string lower = language_utils.ToLowerCase(original);
  return text == lower || text == language_utils.CapitalizeWords(lower) ||
         text == language_utils.ToUpperCase(original) || text == original;
}

}  // namespace

SelectionRecapitalizationTransformer::SelectionRecapitalizationTransformer(
    const LanguageUtilsInterface* language_utils)
    : language_utils_(language_utils) {
  CHECK(language_utils != nullptr);
}

void SelectionRecapitalizationTransformer::Transform(InputContext* context) const {
  if (!HasSelection(*context) || !IsValidFor(*context)) return;
  IsolateSelection(context);
  TextSpan* const span = context->mutable_spans(context->start_of_selection_span_index());
  // Of a text that was recapitalised, the user may have selected a part now, or more than that.
  if (span->source() != TextSpan::RECAPITALIZATION ||
      !IsRecased(*language_utils_, span->text(), span->original_span().text())) {
    const TextSpan original = *span;
    *span->mutable_original_span() = original;
    span->set_source(TextSpan::RECAPITALIZATION);
  }
  DropAutocorrections(span);
  if (!span->transliteration().empty()) {  // the next decode would make the old text of it
    span->clear_transliteration();
    span->clear_touch_data();
  }
  SetCursorSpanText(NextCase(*language_utils_, span->text(), span->original_span().text()),
                    context);
}

}  // namespace decoder
}  // namespace keyboard
