#ifndef INPUTMETHOD_KEYBOARD_DECODER_BASE_TEXT_SPAN_H_
#define INPUTMETHOD_KEYBOARD_DECODER_BASE_TEXT_SPAN_H_

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace keyboard {
namespace decoder {

class InputContext;
class TextSpan;

// Tests and changes of the spans that the text around the cursor is made of.

std::vector<int32_t> TextSpanCodepoints(const TextSpan& span);
int TextSpanCharLength(const TextSpan& span);

// A text that starts with an emoji also makes the span an emoji separator.
void TextSpanSetText(TextSpan* span, std::string_view text, bool strip_zero_width_spaces);

// Has text, and nothing but white space.
bool TextSpanIsAllWhitespace(const TextSpan& span);
// Has neither text nor touch points.
bool TextSpanIsEmpty(const TextSpan& span);
// Came by itself behind a word or a punctuation mark.
bool TextSpanIsAutomaticSpace(const TextSpan& span);
// Was typed by one tap on the space key.
bool TextSpanIsSingleSpaceKey(const TextSpan& span);
// Was entered at once: glided, picked or dictated. What follows it gets a blank.
bool TextSpanIsWholeWord(const TextSpan& span);
// Holds a gesture whose finger is still down.
bool TextSpanIsGestureInProgress(const TextSpan& span);
// Is a transliterated span, other than a partial selection, with n characters.
bool TextSpanHasCharLength(const TextSpan& span, int n);
bool TextSpanIsGestureWithOriginal(const TextSpan& span);
// Is a word with a period and something else in it.
bool TextSpanContainsPeriod(const TextSpan& span);
bool TextSpanHasNoSpaceScriptChar(const TextSpan& span);
// What was typed, also when a correction has taken its place.
const std::string& TextSpanLiteral(const TextSpan& span);

// Makes the span's text its literal candidate.
void TextSpanCopyTextToCandidate(TextSpan* span);
// Moves the literal entry of the candidates into the place of the literal candidate when both have
// the same text; otherwise drops the literal candidate.
void ReconcileSpanCandidate(TextSpan* span);
void ClearSpanCandidate(TextSpan* span);

// Keeps `depth` levels of original and deleted spans below the span, which may be null.
void TruncateSpanHistory(TextSpan* span, int depth);

// The code points of the spans from `first` up to `end`. The cursor is the place among them where
// the selection starts, -1 when it lies outside.
std::vector<int32_t> ContextCodepointsWithCursor(const InputContext& context, int first, int end,
                                                 int* cursor);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_BASE_TEXT_SPAN_H_
