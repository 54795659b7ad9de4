// How much each of the user's language models counts, and what a word costs that it doesn't know.

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>
#include <map>
#include <memory>
#include <utility>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/proto/language-model-descriptor.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/adaptation/adaptation-module.h"

namespace keyboard {
namespace decoder {
namespace adaptation {
namespace {

// What the main model and one of the user's models say of a word, as log-probabilities; 0 when the
// model doesn't know it.
struct LmOpinion {
  float main;
  float own;
};

// Whether the value should grow (1), shrink (-1) or stay, as seen from the candidate that led and
// the one that the user wanted.
using Judge = int (*)(const LmOpinion& top, const LmOpinion& wanted);

// Each model counts less when it pushed the wrong word, more when it stood up for the right one.
int JudgeScale(const LmOpinion& top, const LmOpinion& wanted) {
  const auto or_never = [](float score) {
    return score == 0 ? -std::numeric_limits<float>::infinity() : score;
  };
  const float own_top = or_never(top.own);
  const float own_wanted = or_never(wanted.own);
  if (own_top > top.main && own_top > own_wanted) return -1;
  if (own_wanted > wanted.main && own_wanted > own_top) return 1;
  return 0;
}

// Words that only the user's model knows cost more when one led wrongly, less when one was wanted.
int JudgeOovCost(const LmOpinion& top, const LmOpinion& wanted) {
  const auto is_new = [](const LmOpinion& word) { return word.own != 0 && word.main == 0; };
  return is_new(top) - is_new(wanted);
}

// One of the two values, and where it stands in all the messages.
struct Value {
  std::string_view name;
  Judge judge;
  Operation called, relevant, adjusted;
  const StepAdaptationSettings& (AdaptationSettings::*settings)() const;
  float (LmAdaptationParams::*get)() const;
  void (LmAdaptationParams::*set)(float);
  const PerLmStepAdaptationState& (AdaptationState::*state)() const;
  PerLmStepAdaptationState* (AdaptationState::*mutable_state)();
  PerLmAdaptationInfo* (AdaptationInfo::*mutable_info)();
  void (StatsLogger::*log)(int lm_type, float value) const;
};

constexpr Value kLmScale = {"LM Scale",
                            JudgeScale,
                            Operation::kLmScaleCalled,
                            Operation::kLmScaleRelevant,
                            Operation::kLmScaleAdjusted,
                            &AdaptationSettings::lm_scale,
                            &LmAdaptationParams::lm_scale,
                            &LmAdaptationParams::set_lm_scale,
                            &AdaptationState::lm_scale,
                            &AdaptationState::mutable_lm_scale,
                            &AdaptationInfo::mutable_lm_scale,
                            &StatsLogger::LogLmScale};

constexpr Value kOovCost = {"OOV Cost",
                            JudgeOovCost,
                            Operation::kOovCostCalled,
                            Operation::kOovCostRelevant,
                            Operation::kOovCostAdjusted,
                            &AdaptationSettings::oov_cost,
                            &LmAdaptationParams::oov_cost,
                            &LmAdaptationParams::set_oov_cost,
                            &AdaptationState::oov_cost,
                            &AdaptationState::mutable_oov_cost,
                            &AdaptationInfo::mutable_oov_cost,
                            &StatsLogger::LogOovCost};

bool Validate(const StepAdaptationSettings& settings) {
  if (settings.type() != ABSOLUTE) {
    LOG(ERROR) << "No other type than the Absolute one is supported yet.";
    return false;
  }
  if (!(settings.learning_step() >= 0)) {
    LOG(ERROR) << "The learning step is not supposed to be negative.";
    return false;
  }
  if (!(settings.min_value() <= settings.max_value())) {
    LOG(ERROR) << "Invalid per LM step adaptation settings. "
               << "The min penalty is greater than the max penalty. (" << settings.min_value()
               << ":" << settings.max_value() << ")";
    return false;
  }
  return true;
}

// Reads numbers that a message keeps for some types of language models: bit n is set for type n,
// and each bit has a number.
class PerTypeReader {
 public:
  PerTypeReader(int32_t bits, const google::protobuf::RepeatedField<float>* numbers,
                float when_missing)
      : bits_(bits), numbers_(*numbers), when_missing_(when_missing) {}

  bool HasMoreFrom(int type) const { return bits_ >> type != 0; }

  // 0 for a type without a bit. To be called for each type in turn.
  float Next(int type) {
    if ((bits_ >> type & 1) == 0) return 0;
    return next_ < numbers_.size() ? numbers_[next_++] : when_missing_;
  }

 private:
  const uint32_t bits_;
  const google::protobuf::RepeatedField<float>& numbers_;
  const float when_missing_;
  int next_ = 0;
};

class PerLmAdaptation : public AdaptationModule {
 public:
  PerLmAdaptation(const Value& value, const ModuleSource& source)
      : value_(value),
        logger_(source.logger),
        locale_id_(source.locale_id),
        settings_((source.settings.*value.settings)()) {
    for (const LmAdaptationParams& lm : source.base_params.lm_params()) {
      Set(lm.lm_type(), (lm.*value_.get)());
    }
    for (const PerLmValue& lm : (source.state.*value_.state)().values()) {
      Set(lm.lm_type(), lm.value());
    }
  }

  std::string_view GetName() const override { return value_.name; }

  void ApplyToParams(DecoderAdaptationParams* params) const override {
    for (LmAdaptationParams& lm : *params->mutable_lm_params()) {
      const auto found = by_type_.find(lm.lm_type());
      if (found != by_type_.end()) (lm.*value_.set)(found->second);
    }
  }

  void SaveState(AdaptationState* state) const override {
    PerLmStepAdaptationState* const saved = (state->*value_.mutable_state)();
    std::map<int, float> all = by_type_;
    for (const PerLmValue& lm : saved->values()) all.emplace(lm.lm_type(), lm.value());
    saved->clear_values();
    for (const auto& [type, value] : all) {
      PerLmValue* const lm = saved->add_values();
      lm->set_lm_type(type);
      lm->set_value(value);
    }
  }

  void LogStats() const override {
    for (const auto& [type, value] : by_type_) (logger_->*value_.log)(type, value);
  }

  void Learn(const SpanEvaluation& evaluation, AdaptationInfo* span_info) override {
    logger_->LogOperation(value_.called);
    PerLmAdaptationInfo* const info = (span_info->*value_.mutable_info)();
    const CandidateEvaluation& top = TopCandidate(evaluation);
    const CandidateEvaluation& wanted = FinalCandidate(evaluation);
    const bool is_relevant = IsRelevant(evaluation, top, wanted);
    if (is_relevant) logger_->LogOperation(value_.relevant);
    if (!is_relevant && info->flags() == 0) return;
    const float half_step = settings_.learning_step() / 2;
    if (half_step == 0) return;

    constexpr float kLowest = std::numeric_limits<float>::lowest();
    PerTypeReader applied(info->flags(), &info->values(), 0);
    PerTypeReader top_scores(top.lm_mask(), &top.lm_type_scores(), kLowest);
    PerTypeReader wanted_scores(wanted.lm_mask(), &wanted.lm_type_scores(), kLowest);
    PerLmAdaptationInfo new_info;
    LmOpinion top_opinion = {0, 0}, wanted_opinion = {0, 0};
    bool adjusted = false;
    for (int type = 0; type < 32; ++type) {
      if (!applied.HasMoreFrom(type) && !top_scores.HasMoreFrom(type) &&
          !wanted_scores.HasMoreFrom(type)) {
        break;
      }
      const float old_step = applied.Next(type);
      top_opinion.own = top_scores.Next(type);
      wanted_opinion.own = wanted_scores.Next(type);
      float step = 0;
      if (type == LanguageModelDescriptor::MAIN) {
        top_opinion.main = top_opinion.own;
        wanted_opinion.main = wanted_opinion.own;
      } else if (type > LanguageModelDescriptor::MAIN && is_relevant) {
        step = settings_.learning_step() * value_.judge(top_opinion, wanted_opinion);
      }
      if (std::abs(step - old_step) > half_step) {
        if (Add(type, step - old_step)) {
          adjusted = true;
        } else {
          step = 0;
        }
      }
      if (std::abs(step) > half_step) {
        new_info.set_flags(static_cast<int32_t>(new_info.flags() | uint32_t{1} << type));
        new_info.add_values(step);
      }
    }
    if (adjusted) logger_->LogOperation(value_.adjusted);
    *info = std::move(new_info);
  }

 private:
  // Another word than the one that led was wanted, and all is this language's business.
  bool IsRelevant(const SpanEvaluation& evaluation, const CandidateEvaluation& top,
                  const CandidateEvaluation& wanted) const {
    return evaluation.span_info().locale_id() == locale_id_ && top.locale_id() == locale_id_ &&
           wanted.locale_id() == locale_id_ && top.score() < 0 && top.score() > wanted.score() &&
           wanted.text_is_final() &&
           evaluation.final_span_info().source() != TextSpan::AUTO_CORRECTION;
  }

  void Set(int type, float value) {
    by_type_[type] = std::min(std::max(value, settings_.min_value()), settings_.max_value());
  }

  // False when there is no such model.
  bool Add(int type, float difference) {
    const auto found = by_type_.find(type);
    if (found == by_type_.end()) return false;
    Set(type, found->second + difference);
    return true;
  }

  const Value& value_;
  const StatsLogger* const logger_;
  const int locale_id_;
  const StepAdaptationSettings settings_;
  std::map<int, float> by_type_;  // by type of language model
};

std::unique_ptr<AdaptationModule> Make(const Value& value, const ModuleSource& source) {
  const StepAdaptationSettings& settings = (source.settings.*value.settings)();
  if (settings.type() == UNSPECIFIED || !Validate(settings)) return nullptr;
  return std::make_unique<PerLmAdaptation>(value, source);
}

}  // namespace

std::unique_ptr<AdaptationModule> MakeLmScaleAdaptation(const ModuleSource& source) {
  return Make(kLmScale, source);
}

std::unique_ptr<AdaptationModule> MakeOovCostAdaptation(const ModuleSource& source) {
  return Make(kOovCost, source);
}

}  // namespace adaptation
}  // namespace decoder
}  // namespace keyboard
