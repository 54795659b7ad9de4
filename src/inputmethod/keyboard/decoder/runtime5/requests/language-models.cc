#include <algorithm>
#include <iterator>
#include <vector>

#include "inputmethod/keyboard/decoder/runtime5/adaptation/adaptation-learner.h"
#include "inputmethod/keyboard/decoder/runtime5/android-decoder-wrapper.h"
#include "inputmethod/keyboard/decoder/runtime5/learning/blacklist-assembly.h"
#include "inputmethod/keyboard/decoder/runtime5/learning/user-history-learner.h"
#include "inputmethod/keyboard/decoder/runtime5/learning/vocabulary-store.h"
#include "inputmethod/keyboard/decoder/runtime5/streaming/android-decoder-interface.h"

namespace keyboard {
namespace decoder {

bool AndroidDecoderWrapper::LoadLanguageModel(const LanguageModelDescriptor& descriptor) {
  if (!parts_.decoder->LoadLanguageModel(descriptor.file_path(), descriptor.language_code(),
                                         descriptor.language_variant())) {
    return false;
  }
  parts_.vocabulary_store->AddDescriptor(descriptor.type(), descriptor);
  for (const LanguageModelDescriptor& model : TakePendingModels(descriptor.language_code())) {
    LoadDynamicLanguageModel(model);
  }
  return true;
}

// They leave the list before they are loaded, since loading may come back to it.
std::vector<LanguageModelDescriptor> AndroidDecoderWrapper::TakePendingModels(
    const std::string& language_code) {
  MutexLock lock(&pending_models_mutex_);
  const auto taken =
      std::stable_partition(pending_models_.begin(), pending_models_.end(),
                            [&](const auto& m) { return m.language_code() != language_code; });
  std::vector<LanguageModelDescriptor> models(std::make_move_iterator(taken),
                                              std::make_move_iterator(pending_models_.end()));
  pending_models_.erase(taken, pending_models_.end());
  return models;
}

// Answers whether it was waiting. Who has unloaded a model must not find it open later on.
bool AndroidDecoderWrapper::DropPendingModel(const std::string& path) {
  MutexLock lock(&pending_models_mutex_);
  const auto kept = std::remove_if(pending_models_.begin(), pending_models_.end(),
                                   [&](const auto& model) { return model.file_path() == path; });
  const bool was_pending = kept != pending_models_.end();
  pending_models_.erase(kept, pending_models_.end());
  return was_pending;
}

bool AndroidDecoderWrapper::LoadDynamicLanguageModel(const LanguageModelDescriptor& descriptor) {
  if (descriptor.type() == LanguageModelDescriptor::BLACKLIST) {
    return parts_.blacklist->LoadBlacklist(descriptor);
  }
  int locale_id;
  {
    // Together, so that a main model that arrives meanwhile finds this one.
    MutexLock lock(&pending_models_mutex_);
    locale_id = parts_.decoder->GetDecoderIdByName(descriptor.language_code());
    if (locale_id == 0) {
      pending_models_.push_back(descriptor);
      return true;
    }
  }
  const bool is_history = descriptor.type() == LanguageModelDescriptor::USER_HISTORY;
  if (!parts_.decoder->LoadDynamicLm(descriptor, /*create_if_missing=*/is_history)) return false;
  if (is_history) {
    parts_.user_history_learner->SetUserHistoryDescriptor(parts_.decoder.get(), descriptor,
                                                          locale_id);
  }
  parts_.vocabulary_store->AddDescriptor(descriptor.type(), descriptor);
  return true;
}

void AndroidDecoderWrapper::UnloadLanguageModel(const LanguageModelDescriptor& descriptor) {
  if (descriptor.type() == LanguageModelDescriptor::BLACKLIST) {
    parts_.blacklist->UnloadBlacklist(descriptor);
    return;
  }
  if (DropPendingModel(descriptor.file_path())) return;
  if (descriptor.type() == LanguageModelDescriptor::USER_HISTORY) {
    ForgetUnfinishedWord();
    parts_.user_history_learner->RemoveUserHistoryDescriptor(parts_.decoder.get(),
                                                             descriptor.file_path());
  }
  parts_.vocabulary_store->RemoveDescriptor(descriptor.type(), descriptor);
  parts_.decoder->UnloadDynamicLm(descriptor.file_path());
}

bool AndroidDecoderWrapper::FlushPersonalizedDataToDisk() {
  bool ok = parts_.user_history_learner->FlushAll(parts_.decoder.get());
  ok &= parts_.blacklist->SaveAll();
  ok &= parts_.adaptation_learner->FlushToDisk();
  return ok;
}

void AndroidDecoderWrapper::FinishLearning() {
  ForgetUnfinishedWord();
  parts_.user_history_learner->ApplyPending(parts_.decoder.get(), /*release_blacklisted=*/true);
  FlushPersonalizedDataToDisk();
}

}  // namespace decoder
}  // namespace keyboard
