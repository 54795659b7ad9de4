#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_MODEL_LM_ACCUMULATOR_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_MODEL_LM_ACCUMULATOR_H_

#include <fst/accumulator.h>
#include <fst/fst.h>

#include <memory>
#include <string>

#include "inputmethod/keyboard/decoder/fst/proto/fst-model-params.pb.h"
#include "speech/portable/fst/compact/const_accumulator_data.h"

namespace keyboard {
namespace decoder {
namespace fst {

// The sums of a language model's arc weights that looking ahead needs take a while to compute, so
// they are kept in a file.

// Null after an ERROR line for a file that cannot be read or is not for this language model; null
// for no path.
std::unique_ptr<speech::ConstFastLogAccumulatorData> ReadAccumulatorFile(
    const std::string& path, const ::fst::Fst<::fst::StdArc>& lm);

// The sums from the file at the path, which is made if need be and takes the place of those for
// other versions of the model. Without a path, or when there is anything wrong with the file, they
// are computed in memory. Null only for a null language model.
std::shared_ptr<::fst::FastLogAccumulatorData> GetOrCreateAccumulator(
    const std::string& path, const FstModelParams& params, const ::fst::Fst<::fst::StdArc>* lm);

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_MODEL_LM_ACCUMULATOR_H_
