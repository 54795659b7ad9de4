/*
 * Holds the open user models of a decoder by file path, and answers questions about them or
 * changes them under locks. The manager's mutex is taken first and the lock of a model second.
 * IncrementNgram and RemoveTerm go through Change, which keeps the known version of the lexicon in
 * step with their own edits. TakeChangesByOthers compares that version with the current one and so
 * finds the edits made elsewhere. A path has to be loaded first; for others the operations return
 * false or zero.
 */
#include "inputmethod/keyboard/decoder/lm/dynamic/dynamic-lm-manager.h"

#include <algorithm>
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
  // A time later than `now` has to be caught here, because the unsigned subtraction would wrap
  // around. Otherwise 100000 and 200000 are 100000 seconds apart, which is 1 whole day.
  if (last_use == 0 || last_use > now) return -1;
  return (now - last_use) / kSecondsPerDay;
}

}  // namespace

// The options are read from `params_`, which must therefore stay declared before `options_`.
DynamicLmManager::DynamicLmManager(const android::AndroidDecoderParams& params,
                                   int32_t max_ngram_order)
    : params_(params.dynamic_lm_params()),
      options_{max_ngram_order > 0 ? max_ngram_order : params_.max_ngram_order(),
               params_.max_size(), params_.unigram_min_denominator(),
               params_.ngram_min_denominator()} {}

DynamicLmManager::~DynamicLmManager() = default;

// The pointer is good only while the caller holds the mutex, for Unload destroys the entry.
const SharedDynamicLm* DynamicLmManager::Find(std::string_view path) const {
  const auto entry = lms_.find(path);
  return entry == lms_.end() ? nullptr : entry->second.model.get();
}

template <typename Operation>
auto DynamicLmManager::Change(Entry* entry, const Operation& operation) {
  // Held to the end, so that nobody else's change can slip in between the two looks at the
  // version.
  const SharedDynamicLm::Access model = entry->model->Lock();
  // With known version 4 and lexicon at 4, an operation that moves it to 5 makes 5 known. With the
  // lexicon already at 6, somebody else's change is still unreported, so 4 stays and
  // TakeChangesByOthers will find it.
  const bool is_known = entry->known_version == model->lexicon_version();
  const auto result = operation(*model);
  if (is_known) entry->known_version = model->lexicon_version();
  return result;
}

bool DynamicLmManager::Load(const LanguageModelDescriptor& descriptor, bool create_if_missing) {
  MutexLock lock(&mutex_);
  if (Find(descriptor.file_path()) != nullptr) return false;
  auto model = SharedDynamicLm::Open(SharedDynamicLm::User::kDecoder, descriptor, options_,
                                     create_if_missing);
  if (model == nullptr) return false;
  // Another path may have led there.
  const std::vector<DynamicLm*> open = AllLms();
  // Compares the models themselves and not their paths. With two entries for one model, Hold would
  // lock it twice.
  if (std::find(open.begin(), open.end(), model->model()) != open.end()) return false;
  // Read before `model` is moved into the entry. Words that are there from the start thus don't
  // count as changes.
  const uint64_t version = model->Lock()->lexicon_version();
  lms_.emplace(descriptor.file_path(), Entry{std::move(model), version});
  return true;
}

bool DynamicLmManager::Unload(std::string_view path) {
  MutexLock lock(&mutex_);
  const auto entry = lms_.find(path);
  if (entry == lms_.end()) return false;
  lms_.erase(entry);
  return true;
}

bool DynamicLmManager::IsLoaded(std::string_view path) const {
  ReaderMutexLock lock(&mutex_);
  return Find(path) != nullptr;
}

bool DynamicLmManager::Flush(std::string_view path) {
  MutexLock lock(&mutex_);
  const SharedDynamicLm* const model = Find(path);
  return model != nullptr && model->Flush();
}

bool DynamicLmManager::IncrementNgram(std::string_view path, std::string_view term,
                                      std::string_view context, const Increment& increment) {
  MutexLock lock(&mutex_);
  const auto entry = lms_.find(path);
  if (entry == lms_.end()) {
    LOG(ERROR) << "Cannot increment: unknown lm_filename: " << path;
    return false;
  }
  return Change(&entry->second, [&](DynamicLm& model) {
    // Asked before the increment, for only the comparison with the state afterwards shows whether
    // the word came or went.
    const bool was_known = model.ContainsTerm(term);
    // Only a positive count without context is measured, so longer n-grams don't add to the
    // histogram. The old time has to be read before IncrementNgram is given the new one.
    if (increment.delta > 0 && context.empty()) {
      metrics::MetricsManager::GetInstance()->RecordLongHistogram(
          increment.out_of_vocabulary ? metrics::DYNAMIC_LM_USER_HISTORY_OOV_USAGE_INTERVAL
                                      : metrics::DYNAMIC_LM_USER_HISTORY_INVOCAB_USAGE_INTERVAL,
          DaysSince(model.GetTermTimestamp(term), increment.time));
    }
    model.IncrementNgram(term, context,
                         {increment.delta, /*max_count=*/0, increment.time, /*alone=*/true});
    return model.ContainsTerm(term) != was_known;
  });
}

bool DynamicLmManager::RemoveTerm(std::string_view path, std::string_view term) {
  MutexLock lock(&mutex_);
  const auto entry = lms_.find(path);
  return entry != lms_.end() &&
         Change(&entry->second, [term](DynamicLm& model) { return model.RemoveTerm(term); });
}

bool DynamicLmManager::TakeChangesByOthers() {
  MutexLock lock(&mutex_);
  bool changed = false;
  for (auto& [path, entry] : lms_) {
    const uint64_t version = entry.model->Lock()->lexicon_version();
    // Stores the new version and compares the old one with it. The loop doesn't stop at the first
    // difference, or the other models would be reported again next time.
    changed |= std::exchange(entry.known_version, version) != version;
  }
  return changed;
}

int32_t DynamicLmManager::GetTermCount(std::string_view path, std::string_view term,
                                       std::string_view context) const {
  ReaderMutexLock lock(&mutex_);
  const SharedDynamicLm* const model = Find(path);
  // A model that isn't open gives 0, just like an n-gram that was never counted.
  return model == nullptr ? 0 : model->Lock()->GetNgramCount(term, context);
}

std::vector<std::string> DynamicLmManager::GetLmsContainingTerm(std::string_view term) const {
  ReaderMutexLock lock(&mutex_);
  std::vector<std::string> paths;
  for (const auto& [path, entry] : lms_) {
    if (entry.model->Lock()->ContainsTerm(term)) paths.push_back(path);
  }
  return paths;
}

bool DynamicLmManager::ContainsTerm(std::string_view term) const {
  ReaderMutexLock lock(&mutex_);
  return std::any_of(lms_.begin(), lms_.end(), [term](const auto& entry) {
    // The lock lasts for this one check, so the models are looked at one after the other and not
    // at a single moment.
    return entry.second.model->Lock()->ContainsTerm(term);
  });
}

bool DynamicLmManager::ContainsTerm(std::string_view term,
                                    LanguageModelDescriptor::LanguageModelType type) const {
  ReaderMutexLock lock(&mutex_);
  for (const auto& [path, entry] : lms_) {
    const SharedDynamicLm::Access model = entry.model->Lock();
    if (model->descriptor().type() == type && model->ContainsTerm(term)) return true;
  }
  return false;
}

int32_t DynamicLmManager::TimesTyped(std::string_view term) const {
  ReaderMutexLock lock(&mutex_);
  int32_t times = 0;
  for (const auto& [path, entry] : lms_) {
    const SharedDynamicLm::Access model = entry.model->Lock();
    if (!model->ContainsTerm(term)) continue;
    const int type = model->descriptor().type();
    // The highest value of all models wins. A word typed 3 times that is also in a contact list
    // gives kInOtherList, and the personal dictionary outdoes both. A word in no model gives 0.
    times = std::max(times, type == LanguageModelDescriptor::PERSONAL_DICTIONARY ? kInDictionary
                            : type != LanguageModelDescriptor::USER_HISTORY
                                ? kInOtherList
                                : model->GetNgramCount(term, ""));
  }
  return times;
}

std::vector<DynamicLm*> DynamicLmManager::GetAllLms() const {
  ReaderMutexLock lock(&mutex_);
  return AllLms();
}

// Takes no lock itself, because Load calls it with the mutex already held.
std::vector<DynamicLm*> DynamicLmManager::AllLms() const {
  std::vector<DynamicLm*> models;
  for (const auto& [path, entry] : lms_) models.push_back(entry.model->model());
  return models;
}

// The mutex is released at the end of the constructor, but the locks of the models stay until the
// Hold is gone. Calling the manager meanwhile could block forever: another thread may have the
// mutex and be waiting for one of these models.
DynamicLmManager::Hold::Hold(const DynamicLmManager& manager) {
  ReaderMutexLock lock(&manager.mutex_);
  for (const auto& [path, entry] : manager.lms_) models_.emplace_back(*entry.model);
}

std::string DynamicLmManager::DescribeLms(absl::Span<const std::string> names) {
  // A single name is returned even if it is empty. Among several, empty ones are dropped, so "a",
  // "" and "b" give "a,b".
  if (names.size() == 1) return names[0];
  std::vector<std::string> shown;
  for (const std::string& name : names) {
    if (!name.empty()) shown.push_back(name);
  }
  return absl::StrJoin(shown, ",");
}

}  // namespace keyboard::decoder::lm
