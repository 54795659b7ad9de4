#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_CONTEXT_EXCERPTS_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_CONTEXT_EXCERPTS_H_

namespace keyboard {
namespace decoder {

class InputContext;
class PredictionContext;
class TrainingContext;

// What others get to see of the text around the cursor.

// All of it, with everything that was ever offered for each word.
TrainingContext MakeTrainingContext(const InputContext& context);

// The words and separators up to the composing end, by sentences. Empty for a context without a
// composing region. Its locale stays unset.
PredictionContext MakePredictionContext(const InputContext& context);

// The language (`locale_id`) of most spans up to the composing end; 0 when none is known.
int DominantLanguage(const InputContext& context);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_CONTEXT_EXCERPTS_H_
