/*
 * Adapts decoder parameters by locale and keeps what was learnt in files. Load reads a stored
 * state and wraps it in a LocaleAdapter, Learn hands evaluated spans to the adapter with their
 * locale id, and FlushToDisk writes back what is unsaved. Settings and adapters are shared under
 * mutex_, which is not held while files are read or written, so that learning can go on. Whoever
 * needs both locks takes flush_mutex_ first.
 */
#include "inputmethod/keyboard/decoder/runtime5/adaptation/adaptation-learner.h"

#include <algorithm>
#include <utility>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/proto/decoder-evaluation.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/adaptation/input-context-evaluator.h"

namespace keyboard {
namespace decoder {
namespace adaptation {

AdaptationLearner::AdaptationLearner(std::string state_directory,
                                     const LanguageUtilsInterface* language_utils,
                                     OstrelLoggerInterface* log)
    : language_utils_(CHECK_NOTNULL(language_utils)),
      logger_(log),
      store_(std::move(state_directory)) {}

// The serialised forms are compared, so settings equal to the present ones do not reach the
// adapters again. The settings are kept for adapters that are loaded later.
void AdaptationLearner::UpdateSettings(const AdaptationSettings& settings) {
  MutexLock lock(&mutex_);
  if (settings.SerializeAsString() == settings_.SerializeAsString()) return;
  VLOG(2) << "Updating settings.";
  settings_ = settings;
  for (const auto& [id, adapter] : adapters_) adapter->ApplySettings(settings_);
}

// An invalid locale also removes the adapter that had this id. A false result need not mean
// failure: with a missing file the adapter is installed all the same and starts from an empty
// state.
bool AdaptationLearner::Load(std::string_view locale, int locale_id,
                             const DecoderAdaptationParams& base,
                             std::unique_ptr<AdaptationCallbackInterface> callback) {
  VLOG(2) << "AdaptationLearner::Load(" << locale_id << "): '" << locale << "'";
  LocaleAdapter::Language language = {std::string(locale), locale_id, base};
  if (!StateStore::IsValidLocale(language.locale)) {
    LOG(ERROR) << (locale.empty() ? "Cannot load empty locale." : "Cannot load invalid locale.");
    MutexLock lock(&mutex_);
    adapters_.erase(locale_id);
    return false;
  }
  AdaptationState state;
  const FileReading reading = store_.Load(language.locale, &state);
  // There is a file but it could not be read. FlushToDisk checks this mark and leaves such a file
  // alone instead of writing over it.
  language.is_file_unread = reading != FileReading::kDone && reading != FileReading::kMissing;
  // What was learnt for other parameters says nothing about these.
  if (state.params_version() != base.params_version()) state.Clear();
  // Needed after Clear and for a state without a file: otherwise the version would not match at
  // the next Load and the learning would be thrown away.
  state.set_params_version(base.params_version());
  // The adapter gets a pointer to logger_. Members are destroyed in reverse order, so adapters_
  // goes before logger_.
  auto adapter = std::make_unique<LocaleAdapter>(std::move(language), std::move(state), &logger_,
                                                 std::move(callback));
  MutexLock lock(&mutex_);
  // Done under the same lock as the insertion, so that no UpdateSettings can fall between the two
  // and miss this adapter.
  adapter->ApplySettings(settings_);
  adapters_[locale_id] = std::move(adapter);
  return reading == FileReading::kDone;
}

// Works in three steps: copy the unsaved states under mutex_, write them without it, then take it
// again to note the outcome. flush_mutex_ is held throughout, so two flushes cannot write at once.
// Returns false if no locale is loaded, if a write fails or if an unsaved state had to be held
// back.
bool AdaptationLearner::FlushToDisk() {
  VLOG(2) << "AdaptationLearner::FlushToDisk";
  MutexLock flush_lock(&flush_mutex_);
  std::map<int, std::pair<std::string, AdaptationState>> unsaved;
  bool saved_all = true;
  {
    MutexLock lock(&mutex_);
    if (adapters_.empty()) {
      LOG(ERROR) << "Flushing to disk while no locale is loaded.";
      return false;
    }
    for (const auto& [id, adapter] : adapters_) {
      auto state = adapter->GetUnsavedState();
      if (!state) continue;
      if (adapter->is_file_unread()) {
        saved_all = false;
      } else {
        unsaved[id] = {adapter->locale(), *std::move(state)};
      }
    }
  }
  // Typing goes on meanwhile.
  for (auto& [id, saved] : unsaved) {
    auto& [locale, state] = saved;
    const bool is_saved = store_.Save(locale, state);
    saved_all &= is_saved;
    MutexLock lock(&mutex_);
    // While the file was written, Load may have removed this adapter or put another locale under
    // its id; the outcome would not apply to that one.
    const auto adapter = adapters_.find(id);
    if (adapter == adapters_.end() || adapter->second->locale() != locale) continue;
    // What could not be written now may be later, over what was saved before: save again then.
    adapter->second->SetSavedState(is_saved ? std::optional(std::move(state)) : std::nullopt);
  }
  return saved_all;
}

bool AdaptationLearner::IsLearning() const {
  return std::any_of(adapters_.begin(), adapters_.end(),
                     [](const auto& entry) { return entry.second->IsLearning(); });
}

void AdaptationLearner::Learn(const InputContext& before, InputContext* after) {
  MutexLock lock(&mutex_);
  if (!IsLearning()) return;
  VLOG(2) << "Learning.";
  // The callback picks the adapter by the span's locale id and skips spans whose id has none. It
  // runs with mutex_ held by Learn; the annotation tells this to the thread-safety analysis, which
  // looks at a lambda as a function of its own.
  EvaluateChanges(
      before, *language_utils_, logger_,
      [this](const SpanEvaluation& evaluation, AdaptationInfo* info) REQUIRES(mutex_) {
        const auto adapter = adapters_.find(evaluation.span_info().locale_id());
        if (adapter != adapters_.end()) adapter->second->Learn(evaluation, info);
      },
      after);
  // Comes after all spans have been evaluated, and reaches adapters that got none as well.
  for (const auto& [id, adapter] : adapters_) adapter->FinishLearning();
}

int AdaptationLearner::GetLearningState() {
  MutexLock lock(&mutex_);
  return IsLearning() ? 5 : 0;
}

AdaptationDebugState AdaptationLearner::GetDebugState() {
  AdaptationDebugState state;
  MutexLock lock(&mutex_);
  *state.mutable_settings() = settings_;
  // The map is sorted, so the entries come in ascending order of locale id, whether or not an
  // adapter is learning.
  for (const auto& [id, adapter] : adapters_) *state.add_per_locale() = adapter->GetDebugState();
  return state;
}

}  // namespace adaptation
}  // namespace decoder
}  // namespace keyboard
