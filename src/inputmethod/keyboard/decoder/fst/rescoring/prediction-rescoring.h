#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_RESCORING_PREDICTION_RESCORING_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_RESCORING_PREDICTION_RESCORING_H_

#include <cstdint>
#include <vector>

#include "speech/decoder2/rescoring/rescoring_components.h"

namespace keyboard {
namespace decoder {

// Replaces the cost of a word, as if the main model knew it, by the one mixed with the user's own
// models, and moves the state past it. False, without a change, when they don't know the word.
bool RescoreLabel(const speech_decoder::RescoringComponents& rescoring, int32_t label,
                  int32_t* state, float* cost);

// The mixed cost of a word of several labels that costs `cost` as a whole.
float RescoreSequence(const speech_decoder::RescoringComponents& rescoring,
                      const std::vector<int32_t>& labels, int32_t state, float cost);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_RESCORING_PREDICTION_RESCORING_H_
