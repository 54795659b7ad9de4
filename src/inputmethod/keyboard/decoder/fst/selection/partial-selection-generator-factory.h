#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_SELECTION_PARTIAL_SELECTION_GENERATOR_FACTORY_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_SELECTION_PARTIAL_SELECTION_GENERATOR_FACTORY_H_

#include <memory>

#include "inputmethod/keyboard/decoder/fst/result/partial-selection-generator-interface.h"

namespace keyboard {
namespace decoder {

class KeyboardLayout;

namespace fst {

class FstModel;

// The generator that the model's parameters ask for; null when they ask for none. The model must
// outlive it.
std::unique_ptr<PartialSelectionGeneratorInterface> CreatePartialSelectionGenerator(
    const FstModel* model, const KeyboardLayout* layout, UnigramCostFn unigram_cost,
    PointOfFrameFn point_of_frame, FrameOfPointFn frame_of_point);

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_SELECTION_PARTIAL_SELECTION_GENERATOR_FACTORY_H_
