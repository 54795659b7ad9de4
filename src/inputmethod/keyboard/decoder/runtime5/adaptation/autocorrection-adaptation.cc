// How dear it is to keep the typed text: the dearer, the more is corrected.

#include <algorithm>
#include <cmath>
#include <memory>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/adaptation/adaptation-module.h"

namespace keyboard {
namespace decoder {
namespace adaptation {
namespace {

using Settings = AutocorrectionAdaptationSettings;

bool IsNotNegative(float value, const char* name) {
  if (value >= 0) return true;
  LOG(ERROR) << "The " << name << " should not be negative.";
  return false;
}

bool IsRange(float min, float max) {
  if (min <= max) return true;
  LOG(ERROR) << "Invalid autocorrection adaptation settings. "
             << "The min penalty is greater than the max penalty. (" << min << ":" << max << ")";
  return false;
}

bool Validate(const Settings& s) {
  return IsNotNegative(s.bad_autocorrection_step(), "bad_autocorrection_step") &&
         IsNotNegative(s.missed_autocorrection_step(), "missed_autocorrection_step") &&
         IsNotNegative(s.any_autocorrection_step(), "any_autocorrection_step") &&
         IsNotNegative(s.revert_step(), "revert_step") &&
         IsNotNegative(s.outlier_distance(), "outlier_distance") &&
         IsRange(s.min_literal_start_penalty(), s.max_literal_start_penalty()) &&
         IsNotNegative(s.any_autocorrection_relative_step(), "any_autocorrection_relative_step") &&
         IsNotNegative(s.revert_relative_step(), "revert_relative_step") &&
         IsRange(s.min_literal_start_penalty_factor(), s.max_literal_start_penalty_factor());
}

class AutocorrectionAdaptation : public AdaptationModule {
 public:
  explicit AutocorrectionAdaptation(const ModuleSource& source)
      : logger_(source.logger),
        locale_id_(source.locale_id),
        settings_(source.settings.autocorrection()) {
    const float base = source.base_params.literal_start_penalty();
    const auto relative_or = [base](float factor, float value) {
      return base > 0 && factor > 0 ? factor * base : value;
    };
    const Settings& s = settings_;
    min_ = relative_or(s.min_literal_start_penalty_factor(), s.min_literal_start_penalty());
    max_ = relative_or(s.max_literal_start_penalty_factor(), s.max_literal_start_penalty());
    any_step_ = relative_or(s.any_autocorrection_relative_step(), s.any_autocorrection_step());
    revert_step_ = relative_or(s.revert_relative_step(), s.revert_step());
    for (const float step :
         {s.missed_autocorrection_step(), s.bad_autocorrection_step(), any_step_, revert_step_}) {
      if (step > 0 && (min_difference_ == 0 || step / 10 < min_difference_)) {
        min_difference_ = step / 10;
      }
    }
    VLOG(1) << "Adaptation precomputed values:"
            << "\n  min_literal_start_penalty: " << min_
            << "\n  max_literal_start_penalty: " << max_
            << "\n  any_autocorrection_step: " << any_step_ << "\n  revert_step: " << revert_step_
            << "\n  min_update_difference: " << min_difference_;
    const AutocorrectionAdaptationState& state = source.state.autocorrection();
    if (!state.initialized()) LOG(WARNING) << "Autocorrection adaptation state was empty.";
    penalty_ = Clamp(state.initialized() ? state.literal_start_penalty() : base);
  }

  std::string_view GetName() const override { return "Autocorrection"; }

  void ApplyToParams(DecoderAdaptationParams* params) const override {
    params->set_literal_start_penalty(penalty_);
  }

  void SaveState(AdaptationState* state) const override {
    state->mutable_autocorrection()->set_literal_start_penalty(penalty_);
    state->mutable_autocorrection()->set_initialized(true);
  }

  void LogStats() const override { logger_->LogLiteralStartPenalty(penalty_); }

  void Learn(const SpanEvaluation& evaluation, AdaptationInfo* info) override {
    logger_->LogOperation(Operation::kAutocorrectionCalled);
    const float wanted = JudgeOffer(evaluation) + JudgeOutcome(evaluation.span_info());
    if (min_difference_ == 0) return;
    const float difference = wanted - info->literal_start_penalty_step();
    if (std::abs(difference) < min_difference_) return;
    info->set_literal_start_penalty_step(wanted);
    const float before = penalty_;
    penalty_ = Clamp(penalty_ + difference);
    logger_->LogOperation(penalty_ == before ? Operation::kPenaltyUnchanged
                          : difference > 0   ? Operation::kPenaltyRaised
                                             : Operation::kPenaltyLowered);
  }

 private:
  // Whether the first candidate should have corrected the text, or should not have.
  float JudgeOffer(const SpanEvaluation& evaluation) const {
    if (!IsRelevant(evaluation)) return 0;
    logger_->LogOperation(Operation::kAutocorrectionRelevant);
    const CandidateEvaluation& first = evaluation.other_candidates(0);
    const CandidateEvaluation& typed = evaluation.primary_candidate();
    float step = 0;
    if (first.is_autocorrection() && !first.text_is_final() && typed.text_is_final()) {
      step = -settings_.bad_autocorrection_step();
    } else if (!first.is_autocorrection() && first.text_is_final()) {
      step = settings_.missed_autocorrection_step();
    }
    if (step == 0 || settings_.outlier_distance() <= 0) return step;
    const bool is_outlier = std::abs(first.score() - typed.score()) > settings_.outlier_distance();
    logger_->LogOperation(is_outlier ? Operation::kAutocorrectionOutlier
                                     : Operation::kAutocorrectionNoOutlier);
    return is_outlier ? 0 : step;
  }

  // The text was typed as no model knows it, something else was offered, and the user left one of
  // them standing.
  bool IsRelevant(const SpanEvaluation& evaluation) const {
    const SpanInfo& span = evaluation.span_info();
    const CandidateEvaluation& typed = evaluation.primary_candidate();
    if (span.locale_id() != locale_id_ || span.has_original_span() ||
        !evaluation.has_primary_candidate() || typed.lm_mask() != 0 ||
        typed.locale_id() != locale_id_ || evaluation.other_candidates().empty()) {
      return false;
    }
    const CandidateEvaluation& first = evaluation.other_candidates(0);
    return first.autocorrect_eligible() && first.locale_id() == locale_id_ &&
           evaluation.final_span_info().matches_final() &&
           evaluation.final_span_info().source() != TextSpan::AUTO_CORRECTION;
  }

  // Whether a correction was accepted or taken back.
  float JudgeOutcome(const SpanInfo& span) const {
    if (span.source() == TextSpan::AUTO_CORRECTION) {
      logger_->LogOperation(Operation::kAutocorrectionAccepted);
      return any_step_;
    }
    if (span.original_source() == TextSpan::AUTO_CORRECTION &&
        (span.source() == TextSpan::TAP || span.source() == TextSpan::REVERT) &&
        !span.original_text_is_final()) {
      logger_->LogOperation(Operation::kAutocorrectionReverted);
      return -revert_step_;
    }
    return 0;
  }

  float Clamp(float penalty) const { return std::min(std::max(penalty, min_), max_); }

  const StatsLogger* const logger_;
  const int locale_id_;
  const Settings settings_;
  float min_, max_;
  float any_step_;  // for each correction that stays
  float revert_step_;
  float min_difference_ = 0;  // smaller changes are rounding errors
  float penalty_;
};

}  // namespace

std::unique_ptr<AdaptationModule> MakeAutocorrectionAdaptation(const ModuleSource& source) {
  const Settings& settings = source.settings.autocorrection();
  if (!settings.enabled() || !Validate(settings)) return nullptr;
  return std::make_unique<AutocorrectionAdaptation>(source);
}

}  // namespace adaptation
}  // namespace decoder
}  // namespace keyboard
