#include "inputmethod/keyboard/decoder/lm/dynamic/dynamic-lm-manager.h"

#include <utility>

#include "absl/strings/str_join.h"
#include "base/logging.h"
#include "inputmethod/keyboard/decoder/metrics/metrics-manager.h"
#include "inputmethod/keyboard/decoder/proto/metrics.pb.h"

namespace keyboard::decoder::lm {
namespace {

// Whole days since a word was last used; -1 for a word that was not.
int64_t DaysSince(uint32_t last_use, uint32_t now) {
  constexpr uint32_t kSecondsPerDay = 86400;
  if (last_use == 0 || last_use > now) return -1;
  return (now - last_use) / kSecondsPerDay;
}

}  // namespace

DynamicLmManager::DynamicLmManager(const android::AndroidDecoderParams& params,
                                   int32_t max_ngram_order)
    : params_(params.dynamic_lm_params()),
      options_{max_ngram_order > 0 ? max_ngram_order : params_.max_ngram_order(),
               params_.max_size()} {}

DynamicLmManager::~DynamicLmManager() = default;

DynamicLm* DynamicLmManager::Find(std::string_view path) const {
  const auto model = lms_.find(path);
  return model == lms_.end() ? nullptr : model->second.get();
}

bool DynamicLmManager::Load(const LanguageModelDescriptor& descriptor, bool create_if_missing) {
  MutexLock lock(&mutex_);
  if (Find(descriptor.file_path()) != nullptr) return false;
  auto model = DynamicLm::Open(descriptor, options_, create_if_missing);
  if (model == nullptr) return false;
  model->SetMinDenominators(params_.unigram_min_denominator(), params_.ngram_min_denominator());
  lms_.emplace(descriptor.file_path(), std::move(model));
  return true;
}

bool DynamicLmManager::Unload(std::string_view path) {
  MutexLock lock(&mutex_);
  const auto model = lms_.find(path);
  if (model == lms_.end()) return false;
  lms_.erase(model);
  return true;
}

bool DynamicLmManager::Flush(std::string_view path) {
  MutexLock lock(&mutex_);
  DynamicLm* const model = Find(path);
  return model != nullptr && model->Flush();
}

bool DynamicLmManager::IncrementNgram(std::string_view path, std::string_view term,
                                      std::string_view context, const Increment& increment) {
  MutexLock lock(&mutex_);
  DynamicLm* const model = Find(path);
  if (model == nullptr) {
    LOG(ERROR) << "Cannot increment: unknown lm_filename: " << path;
    return false;
  }
  if (increment.delta > 0) {
    metrics::MetricsManager::GetInstance()->RecordLongHistogram(
        increment.out_of_vocabulary ? metrics::DYNAMIC_LM_USER_HISTORY_OOV_USAGE_INTERVAL
                                    : metrics::DYNAMIC_LM_USER_HISTORY_INVOCAB_USAGE_INTERVAL,
        DaysSince(model->GetTermTimestamp(term), increment.time));
  }
  const int32_t count =
      model->IncrementNgram(term, context, {increment.delta, /*max_count=*/0, increment.time});
  return increment.delta > 0 ? count == increment.delta : increment.delta < 0 && count == 0;
}

bool DynamicLmManager::RemoveTerm(std::string_view path, std::string_view term) {
  MutexLock lock(&mutex_);
  DynamicLm* const model = Find(path);
  return model != nullptr && model->RemoveTerm(term);
}

uint64_t DynamicLmManager::EmptyCleared() {
  MutexLock lock(&mutex_);
  uint64_t clearings = 0;
  for (const auto& [path, model] : lms_) {
    model->EmptyIfCleared();
    clearings += model->NumClearings();
  }
  return clearings;
}

int32_t DynamicLmManager::GetTermCount(std::string_view path, std::string_view term,
                                       std::string_view context) const {
  ReaderMutexLock lock(&mutex_);
  const DynamicLm* const model = Find(path);
  return model == nullptr ? 0 : model->GetNgramCount(term, context);
}

std::vector<std::string> DynamicLmManager::GetLmsContainingTerm(std::string_view term) const {
  ReaderMutexLock lock(&mutex_);
  std::vector<std::string> paths;
  for (const auto& [path, model] : lms_) {
    if (model->ContainsTerm(term)) paths.push_back(path);
  }
  return paths;
}

bool DynamicLmManager::ContainsTerm(std::string_view term) const {
  return !GetLmsContainingTerm(term).empty();
}

bool DynamicLmManager::ContainsTerm(std::string_view term,
                                    LanguageModelDescriptor::LanguageModelType type) const {
  ReaderMutexLock lock(&mutex_);
  for (const auto& [path, model] : lms_) {
    if (model->descriptor().type() == type && model->ContainsTerm(term)) return true;
  }
  return false;
}

std::vector<DynamicLm*> DynamicLmManager::GetAllLms() const {
  ReaderMutexLock lock(&mutex_);
  std::vector<DynamicLm*> models;
  for (const auto& [path, model] : lms_) models.push_back(model.get());
  return models;
}

std::string DynamicLmManager::DescribeLms(absl::Span<const std::string> names) {
  if (names.size() == 1) return names[0];
  std::vector<std::string> shown;
  for (const std::string& name : names) {
    if (!name.empty()) shown.push_back(name);
  }
  return absl::StrJoin(shown, ",");
}

}  // namespace keyboard::decoder::lm
