#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_SPATIAL_MODEL_FACTORY_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_SPATIAL_MODEL_FACTORY_H_

#include <memory>

#include "inputmethod/keyboard/decoder/fst/model-words.h"
#include "inputmethod/keyboard/decoder/fst/model/fst-model.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard.pb.h"
#include "inputmethod/keyboard/spatial_model/spatial-model.h"

namespace keyboard {
namespace decoder {

// The spatial model that the experiments choose, for one layout: the geometry of the keys, the
// network that comes with the keyboard model, or the one for taps and the other for gestures. Null
// when it cannot be made. `words` must outlive it.
std::unique_ptr<fst::SpatialModel> MakeSpatialModel(const fst::FstModel& model,
                                                    const KeyboardLayout& layout,
                                                    const DecoderExperimentParams& experiments,
                                                    ModelWords* words);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_SPATIAL_MODEL_FACTORY_H_
