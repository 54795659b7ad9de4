#ifndef INPUTMETHOD_KEYBOARD_DECODER_INPUTCONTEXT_PRUNING_H_
#define INPUTMETHOD_KEYBOARD_DECODER_INPUTCONTEXT_PRUNING_H_

namespace keyboard {
namespace decoder {

class InputContext;

// Keep the stored text small. Texts of earlier versions of a span and of deleted spans count, too;
// a span without any has depth 1.

bool NeedsPruning(int max_length, int max_depth, const InputContext& context);

// Cuts the text before the cursor and before the composing region to about `length` characters, and
// the history of every span to `depth` levels. The text after the cursor stays.
void PruneStoredContext(int length, int depth, InputContext* context);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_INPUTCONTEXT_PRUNING_H_
