#include "inputmethod/keyboard/decoder/fst/spatial-model-factory.h"

#include <utility>

#include "inputmethod/keyboard/decoder/fst/bikey/bikey-model.h"
#include "inputmethod/keyboard/decoder/fst/mixed-spatial-model.h"
#include "inputmethod/keyboard/decoder/fst/neural-models.h"
#include "inputmethod/keyboard/spatial_model/neural-spatial-model.h"

namespace keyboard {
namespace decoder {
namespace {

fst::BikeyModelParams BikeyParams(const fst::FstModelParams& model_params,
                                  const KeyboardLayout& layout,
                                  const DecoderExperimentParams& experiments) {
  fst::BikeyModelParams params = model_params.bikey_model_params();
  if (experiments.override_skip_silence_cost())
    params.set_separator_cost(experiments.bikey_skip_silence_cost());
  if (experiments.bikey_spatial_score_scale() > 0)
    params.set_spatial_score_scale(experiments.bikey_spatial_score_scale());
  if (experiments.force_9key_spatial_model() || layout.name() == "9key") {
    params.set_nine_key_layout(true);
    params.MergeFrom(model_params.nine_key_bikey_model_params());
  }
  return params;
}

std::unique_ptr<fst::SpatialModel> MakeNeuralSpatialModel(
    const fst::FstModel& model, const KeyboardLayout& layout,
    const DecoderExperimentParams& experiments) {
  spatial_model::NeuralSpatialModel::Overrides overrides;
  overrides.has_skip_silence_cost = experiments.override_skip_silence_cost();
  overrides.skip_silence_cost = experiments.nsm_skip_silence_cost();
  overrides.spatial_score_scale = experiments.nsm_spatial_score_scale();
  auto neural = spatial_model::NeuralSpatialModel::Create(model.neural_spatial_model(), overrides);
  if (neural != nullptr) neural->SetKeyboardLayout(layout);
  return neural;
}

}  // namespace

std::unique_ptr<fst::SpatialModel> MakeSpatialModel(const fst::FstModel& model,
                                                    const KeyboardLayout& layout,
                                                    const DecoderExperimentParams& experiments,
                                                    ModelWords* words) {
  if (UsesNeuralSpatialModelAlone(model, experiments)) {
    return MakeNeuralSpatialModel(model, layout, experiments);
  }
  auto geometry = std::make_unique<fst::BikeyModel>(
      layout, BikeyParams(model.params(), layout, experiments), *model.key_symbols());
  geometry->set_is_usual_word([words](std::string_view word) { return words->IsUsual(word); });
  if (!experiments.use_neural_spatial_model() || model.neural_spatial_model() == nullptr) {
    return geometry;
  }
  auto neural = MakeNeuralSpatialModel(model, layout, experiments);
  if (neural == nullptr) return nullptr;
  return std::make_unique<fst::MixedSpatialModel>(std::move(geometry), std::move(neural));
}

}  // namespace decoder
}  // namespace keyboard
