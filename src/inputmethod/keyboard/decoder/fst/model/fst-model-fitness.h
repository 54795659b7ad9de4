#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_MODEL_FST_MODEL_FITNESS_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_MODEL_FST_MODEL_FITNESS_H_

#include <fst/symbol-table.h>

#include "inputmethod/keyboard/decoder/fst/proto/fst-model-params.pb.h"

namespace keyboard {
namespace decoder {
namespace fst {

// Whether the key symbols of a model file can be used: they need "sil", the space between words,
// and a table over all pairs of them has to fit into memory.
bool AreValidKeySymbols(const ::fst::SymbolTable& key_symbols);

// What a `LatencyAdaptingDecoder` can be made with. Anything will do while adaptation is off.
bool AreValidLatencyAdaptationParams(const LatencyAdaptationParams& params);

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_MODEL_FST_MODEL_FITNESS_H_
