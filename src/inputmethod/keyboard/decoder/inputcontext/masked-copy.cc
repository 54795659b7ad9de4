/*
 * Makes a copy of a context in which the shape of the text can still be seen but not its letters,
 * digits, keys or touch places. The copy is walked span by span, and the `Mask` overloads go down
 * through touch points, candidates and the nested spans of the history. Text is replaced character
 * by character, while data that is not worth masking in part is cleared whole. The context passed
 * in stays as it is.
 */
#include "inputmethod/keyboard/decoder/inputcontext/masked-copy.h"

#include "i18n/utf8/unicode_property.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

constexpr std::string_view kPlainCharacters = "!,.:;?@";

// The first test that holds decides, so accented letters keep only their case. Letters without
// case, such as Chinese ones, and digits outside ASCII end up as '*'.
char MaskedCharacter(int32_t codepoint) {
  if (IsLowerCodepoint(codepoint)) return 'a';
  if (IsUpperCodepoint(codepoint)) return 'A';
  if (IsWhitespaceCodepoint(codepoint)) return ' ';
  if (codepoint >= '0' && codepoint <= '9') return '0';
  // The range check has to come before the cast: U+4E2C cut to one byte would be 0x2C, a comma,
  // and would pass as a plain character.
  if (codepoint < 0x80 &&
      kPlainCharacters.find(static_cast<char>(codepoint)) != kPlainCharacters.npos) {
    return static_cast<char>(codepoint);
  }
  return '*';
}

void Mask(std::string* text) { *text = MaskTextForDebug(*text); }

void Mask(TouchData* touch_data) {
  for (TouchPoint& point : *touch_data->mutable_touch_points()) {
    point.clear_x();
    point.clear_y();
    point.clear_tapped_code();
    if (point.has_text()) Mask(point.mutable_text());
  }
}

void Mask(DecodedCandidate* candidate) {
  // The presence checks matter, here and below: `mutable_` accessors would create a missing field,
  // and the copy would then claim fields that the original lacks.
  if (candidate->has_text()) Mask(candidate->mutable_text());
  if (candidate->has_capitalized_input_text()) Mask(candidate->mutable_capitalized_input_text());
  if (candidate->has_ui_description()) Mask(candidate->mutable_ui_description());
  if (candidate->has_input_text()) Mask(candidate->mutable_input_text());
  candidate->clear_ends_with_word_piece();
}

void MaskCandidates(TextSpan* span) {
  for (DecodedCandidate& candidate : *span->mutable_candidates()) Mask(&candidate);
  for (DecodedCandidate& candidate : *span->mutable_offered_candidates()) Mask(&candidate);
  if (span->has_typed_text_candidate()) Mask(span->mutable_typed_text_candidate());
  if (span->has_literal_candidate()) Mask(span->mutable_literal_candidate());
  for (PartialCommit& commit : *span->mutable_partial_commits()) {
    if (commit.has_candidate()) Mask(commit.mutable_candidate());
  }
  for (TextViewCandidate& candidate : *span->mutable_text_view_candidates()) {
    for (std::string& text : *candidate.mutable_texts()) Mask(&text);
  }
}

void Mask(TextSpan* span) {
  if (span->has_text()) Mask(span->mutable_text());
  if (span->has_transliteration()) Mask(span->mutable_transliteration());
  if (span->has_touch_data()) Mask(span->mutable_touch_data());
  MaskCandidates(span);
  // Each nested span goes through this same function, so older versions of a text are masked at
  // every level.
  if (span->has_original_span()) Mask(span->mutable_original_span());
  if (span->has_deleted_span()) Mask(span->mutable_deleted_span());
  if (span->has_span_27()) Mask(span->mutable_span_27());
  if (span->has_adaptation_info()) {
    span->mutable_adaptation_info()->clear_tap_completion_cost_step();
    span->mutable_adaptation_info()->clear_gesture_completion_cost_step();
  }
  // Decoder calls recorded in here hold composing text and candidates of their own, so the whole
  // message goes.
  span->clear_instrumentation();
  span->clear_deleted_touch_points();
  span->clear_deleted_touch_point_indexes();
  span->clear_suggestion_mode();
  span->clear_current_locale_id();
  span->clear_vocabulary_locale_ids();
}

}  // namespace

InputContext MakeMaskedInputContextCopy(const InputContext& context) {
  InputContext copy = context;
  for (TextSpan& span : *copy.mutable_spans()) Mask(&span);
  copy.clear_dynamic_key_mappings();
  copy.clear_last_candidate_id();
  copy.clear_morse_code();
  copy.clear_morse_action();
  return copy;
}

std::string MaskTextForDebug(std::string_view text) {
  std::string masked;
  for (const int32_t codepoint : CodepointsFromUtf8(text)) masked += MaskedCharacter(codepoint);
  return masked;
}

}  // namespace decoder
}  // namespace keyboard
