/*
 * Fills in the search parameters that a model leaves open, partly from its own key model and
 * partly from the session's defaults. It works on a copy, so the model's parameters stay as they
 * are.
 */
#include "inputmethod/keyboard/decoder/fst/model/search-params.h"

#include "speech/decoder2/contrib/keyboard/keyboard_fst_decoder_params.pb.h"

namespace keyboard {
namespace decoder {
namespace fst {

speech_decoder::FstSearchParams ConfigureSearchParams(const FstModelParams& params,
                                                      const SearchParamsDefaults& defaults) {
  // The second set is used if it is both asked for and present; otherwise the first one serves.
  speech_decoder::FstSearchParams search_params =
      defaults.use_secondary && params.has_secondary_search_params()
          ? params.secondary_search_params()
          : params.search_params();
  auto* const keyboard_params =
      search_params.MutableExtension(speech_decoder::keyboard::KeyboardFstDecoderParams::id);
  // Tests for presence and not for the value, so a cost of 0 set by the model is kept.
  if (!keyboard_params->has_omission_cost()) {
    keyboard_params->set_omission_cost(params.bikey_model_params().omission_cost());
  }
  if (!keyboard_params->has_reset_omission_states()) {
    keyboard_params->set_reset_omission_states(defaults.reset_omission_states);
  }
  if (!keyboard_params->has_enable_first_key_omission()) {
    keyboard_params->set_enable_first_key_omission(defaults.enable_first_key_omission);
  }
  return search_params;
}

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard
