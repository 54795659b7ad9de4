#include "inputmethod/keyboard/decoder/runtime5/fst/spatial-model-factory.h"

#include "inputmethod/keyboard/decoder/fst/bikey/bikey-model.h"

namespace keyboard {
namespace decoder {
namespace {

fst::BikeyModelParams BikeyParams(const fst::FstModelParams& model_params,
                                  const KeyboardLayout& layout,
                                  const DecoderExperimentParams& experiments) {
  fst::BikeyModelParams params = model_params.bikey_model_params();
  if (experiments.override_skip_silence_cost()) params.set_separator_cost(experiments.value_4());
  if (experiments.value_15() > 0) params.set_spatial_score_scale(experiments.value_15());
  if (experiments.force_9key_spatial_model() || layout.name() == "9key") {
    params.set_nine_key_layout(true);
    params.MergeFrom(model_params.nine_key_bikey_model_params());
  }
  return params;
}

}  // namespace

// A model that comes with a neural spatial model is to use it here when the experiments say so,
// alone or mixed with this one.
std::unique_ptr<fst::SpatialModel> MakeSpatialModel(const fst::FstModel& model,
                                                    const KeyboardLayout& layout,
                                                    const DecoderExperimentParams& experiments) {
  return std::make_unique<fst::BikeyModel>(layout, BikeyParams(model.params(), layout, experiments),
                                           *model.key_symbols());
}

}  // namespace decoder
}  // namespace keyboard
