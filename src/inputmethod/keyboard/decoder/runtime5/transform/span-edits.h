#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_SPAN_EDITS_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_SPAN_EDITS_H_

namespace keyboard {
namespace decoder {

class InputContext;
class LanguageUtilsInterface;
class TextSpan;

// Small edits that several transformers share.

// Whatever changes the text of a span calls this: a correction of the text before the change must
// not replace the one after it.
void DropAutocorrections(TextSpan* span);

// A change of the text may leave touches that stand for no character any more, or for another one.
// Without them the word is decoded from its letters.
void DropStrayTouches(TextSpan* span);

// Makes the keys of a span its text when nothing has transliterated them. A span that is left
// behind keeps what was typed.
void KeepTypedKeys(TextSpan* span);
// Does so for the span that is being typed, before something else goes on behind it.
void KeepTypedKeysAtCursor(InputContext* context);

// Whether the span holds dictated text that the next update replaces.
bool IsPendingDictation(const TextSpan& span);

// Parts a word that was entered at once from one that it came right before. The cursor stays before
// that space.
void InsertSpaceBehind(int index, const LanguageUtilsInterface& language_utils,
                       InputContext* context);
// The space goes with its word, and makes room for what is typed there and wants none behind it,
// such as a space, a hyphen or a bracket.
void DropNeedlessSpaceBehindCursor(InputContext* context);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_SPAN_EDITS_H_
