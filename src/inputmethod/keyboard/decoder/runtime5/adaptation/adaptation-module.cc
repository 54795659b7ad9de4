#include "inputmethod/keyboard/decoder/runtime5/adaptation/adaptation-module.h"

#include <algorithm>
#include <utility>

namespace keyboard {
namespace decoder {
namespace adaptation {
namespace {

// Values that the host has set.
class AdaptationOverrideModule : public AdaptationModule {
 public:
  explicit AdaptationOverrideModule(const AdaptationOverrides& overrides) : overrides_(overrides) {}

  std::string_view GetName() const override { return "AdaptationOverride"; }

  void ApplyToParams(DecoderAdaptationParams* params) const override {
    for (const LmAdaptationParams& value : overrides_.lm_params()) {
      for (LmAdaptationParams& lm : *params->mutable_lm_params()) {
        if (lm.lm_type() != value.lm_type()) continue;
        lm.set_lm_scale(value.lm_scale());
        lm.set_oov_cost(value.oov_cost());
      }
    }
  }

 private:
  const AdaptationOverrides overrides_;
};

}  // namespace

std::vector<std::unique_ptr<AdaptationModule>> MakeAdaptationModules(const ModuleSource& source) {
  std::vector<std::unique_ptr<AdaptationModule>> modules;
  if (source.settings.has_overrides()) {
    modules.push_back(std::make_unique<AdaptationOverrideModule>(source.settings.overrides()));
    return modules;
  }
  for (const auto make :
       {MakeAutocorrectionAdaptation, MakeLmScaleAdaptation, MakeOovCostAdaptation,
        MakeTapCompletionCostModule, MakeGestureCompletionCostModule}) {
    if (auto module = make(source)) modules.push_back(std::move(module));
  }
  return modules;
}

const CandidateEvaluation& TopCandidate(const SpanEvaluation& evaluation) {
  const CandidateEvaluation& typed = evaluation.primary_candidate();
  if (evaluation.other_candidates().empty()) return typed;
  const CandidateEvaluation& first = evaluation.other_candidates(0);
  return evaluation.has_primary_candidate() && first.score() <= typed.score() ? typed : first;
}

const CandidateEvaluation& FinalCandidate(const SpanEvaluation& evaluation) {
  if (evaluation.primary_candidate().text_is_final()) return evaluation.primary_candidate();
  const auto& others = evaluation.other_candidates();
  const auto found = std::find_if(others.begin(), others.end(),
                                  [](const auto& candidate) { return candidate.text_is_final(); });
  return found == others.end() ? CandidateEvaluation::default_instance() : *found;
}

}  // namespace adaptation
}  // namespace decoder
}  // namespace keyboard
