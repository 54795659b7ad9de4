// What the rest of a word costs that was not typed, and so how eagerly words are completed.

#include <cmath>
#include <memory>

#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/adaptation/adaptation-module.h"
#include "inputmethod/keyboard/decoder/runtime5/adaptation/step-adapted-value.h"

namespace keyboard {
namespace decoder {
namespace adaptation {
namespace {

bool IsTapped(int source) { return source == TextSpan::TAP || source == TextSpan::AUTO_CORRECTION; }

// Whether the word of a span was made by taps, or by a gesture, before anything was picked for it.
bool CameFromTaps(const SpanInfo& span) {
  return IsTapped(span.source()) || span.source() == TextSpan::USER_EDIT ||
         (span.source() == TextSpan::SUGGESTION && IsTapped(span.original_source()));
}

bool CameFromGesture(const SpanInfo& span) {
  return span.source() == TextSpan::GESTURE ||
         (span.source() == TextSpan::SUGGESTION && span.original_source() == TextSpan::GESTURE);
}

// One of the two costs, and where it stands in all the messages.
struct Cost {
  std::string_view name;
  bool (*is_eligible)(const SpanInfo& span);
  Operation raised, lowered, unchanged;
  const StepAdaptationSettings& (AdaptationSettings::*settings)() const;
  float (DecoderAdaptationParams::*get)() const;
  void (DecoderAdaptationParams::*set)(float);
  const StepAdaptationState& (AdaptationState::*state)() const;
  StepAdaptationState* (AdaptationState::*mutable_state)();
  float (AdaptationInfo::*get_applied)() const;
  void (AdaptationInfo::*set_applied)(float);
  void (StatsLogger::*log)(float value) const;
};

constexpr Cost kTapCost = {"TapCompletionCost",
                           CameFromTaps,
                           Operation::kTapCompletionCostRaised,
                           Operation::kTapCompletionCostLowered,
                           Operation::kTapCompletionCostUnchanged,
                           &AdaptationSettings::tap_completion_cost,
                           &DecoderAdaptationParams::tap_completion_cost,
                           &DecoderAdaptationParams::set_tap_completion_cost,
                           &AdaptationState::tap_completion_cost,
                           &AdaptationState::mutable_tap_completion_cost,
                           &AdaptationInfo::tap_completion_cost_step,
                           &AdaptationInfo::set_tap_completion_cost_step,
                           &StatsLogger::LogTapCompletionCost};

constexpr Cost kGestureCost = {"GestureCompletionCost",
                               CameFromGesture,
                               Operation::kGestureCompletionCostRaised,
                               Operation::kGestureCompletionCostLowered,
                               Operation::kGestureCompletionCostUnchanged,
                               &AdaptationSettings::gesture_completion_cost,
                               &DecoderAdaptationParams::gesture_completion_cost,
                               &DecoderAdaptationParams::set_gesture_completion_cost,
                               &AdaptationState::gesture_completion_cost,
                               &AdaptationState::mutable_gesture_completion_cost,
                               &AdaptationInfo::gesture_completion_cost_step,
                               &AdaptationInfo::set_gesture_completion_cost_step,
                               &StatsLogger::LogGestureCompletionCost};

class CompletionCostAdaptation : public AdaptationModule {
 public:
  CompletionCostAdaptation(const Cost& cost, const ModuleSource& source)
      : cost_(cost),
        logger_(source.logger),
        locale_id_(source.locale_id),
        value_((source.base_params.*cost.get)(), (source.settings.*cost.settings)()) {
    const StepAdaptationState& state = (source.state.*cost_.state)();
    if (state.has_value()) value_.Set(state.value());
  }

  std::string_view GetName() const override { return cost_.name; }

  void ApplyToParams(DecoderAdaptationParams* params) const override {
    (params->*cost_.set)(value_.Get());
  }

  void SaveState(AdaptationState* state) const override {
    (state->*cost_.mutable_state)()->set_value(value_.Get());
  }

  void LogStats() const override { (logger_->*cost_.log)(value_.Get()); }

  void Learn(const SpanEvaluation& evaluation, AdaptationInfo* info) override {
    if (!(value_.step() > 0)) return;
    const float wanted = value_.step() * Judge(evaluation);
    const float difference = wanted - (info->*cost_.get_applied)();
    if (std::abs(difference) < value_.step() / 2) return;
    (info->*cost_.set_applied)(wanted);
    const bool changed = value_.Add(difference);
    logger_->LogOperation(!changed         ? cost_.unchanged
                          : difference > 0 ? cost_.raised
                                           : cost_.lowered);
  }

 private:
  // 1 when a completion led and the word was complete, -1 when a completion was wanted.
  int Judge(const SpanEvaluation& evaluation) const {
    if (!cost_.is_eligible(evaluation.span_info())) return 0;
    const CandidateEvaluation& top = TopCandidate(evaluation);
    const CandidateEvaluation& wanted = FinalCandidate(evaluation);
    if (!IsOurs(top) || !IsOurs(wanted)) return 0;
    return top.ends_with_word_piece() - wanted.ends_with_word_piece();
  }

  bool IsOurs(const CandidateEvaluation& candidate) const {
    return candidate.locale_id() == locale_id_ ||
           candidate.kind() == DecodedCandidate::KIND_TYPED_TEXT;
  }

  const Cost& cost_;
  const StatsLogger* const logger_;
  const int locale_id_;
  StepAdaptedValue value_;
};

std::unique_ptr<AdaptationModule> Make(const Cost& cost, const ModuleSource& source) {
  const StepAdaptationSettings& settings = (source.settings.*cost.settings)();
  if (settings.type() == UNSPECIFIED || !StepAdaptedValue::Validate(settings)) return nullptr;
  return std::make_unique<CompletionCostAdaptation>(cost, source);
}

}  // namespace

std::unique_ptr<AdaptationModule> MakeTapCompletionCostModule(const ModuleSource& source) {
  return Make(kTapCost, source);
}

std::unique_ptr<AdaptationModule> MakeGestureCompletionCostModule(const ModuleSource& source) {
  return Make(kGestureCost, source);
}

}  // namespace adaptation
}  // namespace decoder
}  // namespace keyboard
