/*
 * Keeps the file paths of language models by type and turns the decoder's answer about a word, a
 * list of paths, into a bit mask of types. AddDescriptor and RemoveDescriptor change the table
 * under the writer lock, and the lookups read it under the reader lock. The personal-word checks
 * build on these masks and ask the learner for a count only when the user's history alone holds
 * the word.
 */
#include "inputmethod/keyboard/decoder/runtime5/learning/vocabulary-store.h"

#include <algorithm>
#include <utility>

#include "base/logging.h"
#include "i18n/utf8/keyboard_text.h"
#include "inputmethod/keyboard/decoder/proto/language-model-descriptor.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-interface.h"
#include "inputmethod/keyboard/decoder/runtime5/learning/user-history-learner.h"
#include "inputmethod/keyboard/decoder/runtime5/streaming/android-decoder-interface.h"

namespace keyboard {
namespace decoder {
namespace {

// Type 3 gives 8; a type outside 0 to 31 has no bit and adds nothing to a mask.
int32_t BitOf(int type) { return type >= 0 && type < 32 ? int32_t{1} << type : 0; }

}  // namespace

VocabularyStore::VocabularyStore(AndroidDecoderInterface* decoder,
                                 UserHistoryLearnerInterface* learner,
                                 const LanguageUtilsInterface* language_utils)
    : decoder_(CHECK_NOTNULL(decoder)),
      learner_(CHECK_NOTNULL(learner)),
      language_utils_(CHECK_NOTNULL(language_utils)) {}

// Words

int32_t VocabularyStore::GetVocabularyMask(std::string_view text) const {
  std::vector<std::string> paths;
  for (const std::string& word : SplitOnSpacesStrippingZeroWidthSpaces(text)) {
    if (word.empty()) continue;
    for (std::string& path : decoder_->GetLanguageModelsContainingTerm(word)) {
      paths.push_back(std::move(path));
    }
  }
  // The paths are gathered first, so the lock covers the table lookup alone. A model removed in
  // between is no longer found and counts as UNKNOWN.
  ReaderMutexLock lock(&mutex_);
  int32_t mask = 0;
  for (const std::string& path : paths) mask |= BitOf(TypeOf(path));
  return mask;
}

// The map is ordered, so a path registered under two types yields the lower one.
int VocabularyStore::TypeOf(const std::string& path) const {
  for (const auto& [type, paths] : paths_) {
    if (std::find(paths.begin(), paths.end(), path) != paths.end()) return type;
  }
  return LanguageModelDescriptor::UNKNOWN;
}

int32_t VocabularyStore::GetVocabularyMaskNormalized(std::string_view word) const {
  const std::string normalized = StripCodepointsMatching(RemoveStressMarks(word));
  const int32_t mask = GetVocabularyMask(normalized);
  if (mask != 0) return mask;
  const std::string lower_case = language_utils_->ToLowerCase(normalized);
  // Only a changed spelling is worth a second lookup: "Paris" is tried again as "paris", while
  // "paris" ends with 0.
  return lower_case == normalized ? 0 : GetVocabularyMask(lower_case);
}

bool VocabularyStore::IsMoreThanTypedOnce(std::string_view word, int32_t mask) const {
  // History plus a second type passes without a count, as does a mask without history, unless it
  // is 0.
  if (mask != BitOf(LanguageModelDescriptor::USER_HISTORY)) return mask != 0;
  return learner_->GetUserHistoryCount(decoder_, word) > 1;
}

bool VocabularyStore::IsPersonalWordNormalized(std::string_view word) const {
  return IsMoreThanTypedOnce(word, GetVocabularyMaskNormalized(word));
}

bool VocabularyStore::IsPersonalWord(std::string_view word) const {
  return IsMoreThanTypedOnce(word, GetVocabularyMask(word));
}

// Models

int32_t VocabularyStore::GetRegisteredTypes() const {
  ReaderMutexLock lock(&mutex_);
  int32_t mask = 0;
  for (const auto& [type, paths] : paths_) mask |= BitOf(type);
  return mask;
}

std::vector<std::string> VocabularyStore::GetPaths(int type) const {
  ReaderMutexLock lock(&mutex_);
  const auto found = paths_.find(type);
  return found == paths_.end() ? std::vector<std::string>() : found->second;
}

void VocabularyStore::AddDescriptor(int type, const LanguageModelDescriptor& descriptor) {
  WriterMutexLock lock(&mutex_);
  paths_[type].push_back(descriptor.file_path());
}

void VocabularyStore::RemoveDescriptor(int type, const LanguageModelDescriptor& descriptor) {
  WriterMutexLock lock(&mutex_);
  const auto found = paths_.find(type);
  if (found == paths_.end()) return;
  std::vector<std::string>& paths = found->second;
  // Takes out each copy of the path, since AddDescriptor doesn't check for duplicates.
  paths.erase(std::remove(paths.begin(), paths.end(), descriptor.file_path()), paths.end());
  // GetRegisteredTypes goes by the keys alone, so an empty list left behind would still report its
  // type.
  if (paths.empty()) paths_.erase(found);
}

}  // namespace decoder
}  // namespace keyboard
