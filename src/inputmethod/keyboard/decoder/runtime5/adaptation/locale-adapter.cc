/*
 * Carries what the modules learn for one language to the decoder's parameters and to the state
 * that gets stored. Learning changes the modules; the decoder sees it at the end of a pass or when
 * settings are applied, and the state catches up when modules are replaced or the unsaved state is
 * asked for. Both are compared with what was handed over last, so that unchanged data doesn't go
 * out again.
 */
#include "inputmethod/keyboard/decoder/runtime5/adaptation/locale-adapter.h"

#include <utility>

#include "base/logging.h"

namespace keyboard {
namespace decoder {
namespace adaptation {
namespace {

template <typename Message>
bool AreEqual(const Message& a, const Message& b) {
  return a.SerializeAsString() == b.SerializeAsString();
}

}  // namespace

// Counts the given state as saved and the base parameters as pushed. There are no modules before
// ApplySettings, so nothing is learnt until then.
LocaleAdapter::LocaleAdapter(Language language, AdaptationState state, const StatsLogger* logger,
                             std::unique_ptr<AdaptationCallbackInterface> callback)
    : language_(std::move(language)),
      logger_(logger),
      callback_(std::move(callback)),
      state_(std::move(state)),
      saved_state_(state_),
      pushed_params_(language_.base_params) {}

void LocaleAdapter::SaveModules() {
  for (const auto& module : modules_) module->SaveState(&state_);
}

void LocaleAdapter::ApplySettings(const AdaptationSettings& settings) {
  // Must come first, as the new modules start from `state_`: what the old ones learnt since the
  // last save would be lost.
  SaveModules();
  modules_ = MakeAdaptationModules(
      {logger_, language_.locale_id, language_.base_params, settings, state_});
  // With overrides the modules still shape the parameters, but the adapter doesn't count as
  // learning.
  is_learning_ = !settings.has_overrides() && !modules_.empty();
  PushParams();
}

bool LocaleAdapter::PushParams() {
  // Starts from the base each time, so that a module that is gone leaves no trace in the
  // parameters.
  DecoderAdaptationParams params = language_.base_params;
  for (const auto& module : modules_) module->ApplyToParams(&params);
  if (AreEqual(params, pushed_params_)) return false;
  VLOG(2) << "Pushing all params for'" << language_.locale << "'.";
  pushed_params_ = std::move(params);
  callback_->PushParams(pushed_params_);
  return true;
}

void LocaleAdapter::Learn(const SpanEvaluation& evaluation, AdaptationInfo* info) {
  for (const auto& module : modules_) module->Learn(evaluation, info);
}

void LocaleAdapter::FinishLearning() {
  for (const auto& module : modules_) module->LogStats();
  logger_->LogOperation(Operation::kLearn);
  if (language_.locale_id == 0) logger_->LogOperation(Operation::kLearnWithoutLocaleId);
  if (PushParams()) logger_->LogOperation(Operation::kPushParams);
}

std::optional<AdaptationState> LocaleAdapter::GetUnsavedState() {
  SaveModules();
  // While the saved state is unknown, everything counts as unsaved. Returning the state doesn't
  // mark it as saved: that takes a call of SetSavedState.
  if (saved_state_.has_value() && AreEqual(state_, *saved_state_)) return std::nullopt;
  return state_;
}

// The current parameters are those last pushed, so steps learnt since then don't show yet.
AdaptationDebugStatePerLocale LocaleAdapter::GetDebugState() const {
  AdaptationDebugStatePerLocale state;
  state.set_locale(language_.locale);
  for (const auto& module : modules_) state.add_module_names(std::string(module->GetName()));
  *state.mutable_base_params() = language_.base_params;
  *state.mutable_current_params() = pushed_params_;
  return state;
}

}  // namespace adaptation
}  // namespace decoder
}  // namespace keyboard
