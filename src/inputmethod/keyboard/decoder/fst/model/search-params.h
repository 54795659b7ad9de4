#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_MODEL_SEARCH_PARAMS_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_MODEL_SEARCH_PARAMS_H_

#include "inputmethod/keyboard/decoder/fst/proto/fst-model-params.pb.h"
#include "speech/decoder2/fst_search_params.pb.h"

namespace keyboard {
namespace decoder {
namespace fst {

// What a decoder session adds to the search parameters of a model, where the model leaves it open.
struct SearchParamsDefaults {
  bool use_secondary = false;          // the model's second set, if it has one
  bool reset_omission_states = false;  // no decode depends on the one before it
  bool enable_first_key_omission = false;
};

speech_decoder::FstSearchParams ConfigureSearchParams(const FstModelParams& params,
                                                      const SearchParamsDefaults& defaults);

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_MODEL_SEARCH_PARAMS_H_
