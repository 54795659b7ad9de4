#ifndef INPUTMETHOD_KEYBOARD_DECODER_LM_DYNAMIC_TWIDDLER_DYNAMIC_LM_H_
#define INPUTMETHOD_KEYBOARD_DECODER_LM_DYNAMIC_TWIDDLER_DYNAMIC_LM_H_

#include <cstdint>

#include "google/protobuf/repeated_field.h"

namespace keyboard::decoder {

class ContextualCandidate;

namespace lm {

class DynamicLm;
class TwiddlerState;

// The phrases that the host offers are kept twice: whole, in a TwiddlerState, and as n-grams in a
// language model of their own.

// Adds phrases to both, in place of all others unless `append` is set.
void UpdateTwiddler(const google::protobuf::RepeatedPtrField<ContextualCandidate>& candidates,
                    bool append, int64_t timestamp, DynamicLm* model, TwiddlerState* state);

// Drops what is older than a time (0: nothing from the model), and the rarest words of a model that
// has grown to `max_terms`.
void PruneTwiddler(int64_t timestamp, int32_t max_terms, int32_t target_terms, DynamicLm* model,
                   TwiddlerState* state);

}  // namespace lm
}  // namespace keyboard::decoder

#endif  // INPUTMETHOD_KEYBOARD_DECODER_LM_DYNAMIC_TWIDDLER_DYNAMIC_LM_H_
