/*
 * Keeps a map from file path to `Blacklist` and spreads calls over its entries. Loading and
 * unloading change the map and take the writer lock; the other public methods take the reader
 * lock, even to add or remove terms, since the map stays as it is and each list has a lock of its
 * own. Answers are merged: one true is enough for terms, `GetTerms` gives the union, and the
 * highest weight wins. Call `SaveAll` before unloading if changes are to last.
 */
#include "inputmethod/keyboard/decoder/runtime5/learning/blacklist-assembly.h"

#include <algorithm>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/proto/language-model-descriptor.pb.h"

namespace keyboard {
namespace decoder {
namespace {

// Applies to each of the two lists of a file: 1000 blacklisted terms and 1000 greylisted ones.
constexpr size_t kCapacity = 1000;

}  // namespace

// False does not mean that nothing was added: after a failed reading the empty list stays in the
// map and takes terms. A wrong type, an empty path or a path already in the map leaves everything
// as it was.
bool BlacklistAssembly::LoadBlacklist(const LanguageModelDescriptor& descriptor) {
  if (descriptor.type() != LanguageModelDescriptor::BLACKLIST) {
    LOG(ERROR) << "Loading wrong descriptor type. " << descriptor.type();
    return false;
  }
  const std::string& path = descriptor.file_path();
  if (path.empty()) {
    LOG(ERROR) << "A blacklist needs a file.";
    return false;
  }
  LOG(INFO) << "LoadBlacklist " << descriptor.language_code();
  WriterMutexLock lock(&mutex_);
  if (!by_path_.empty()) LOG(WARNING) << "Using multiple Blacklist at once.";
  // Replacing the entry would lose the terms that were added since the last save.
  if (by_path_.count(path) > 0) return false;
  auto blacklist = std::make_unique<Blacklist>(path, kCapacity);
  const bool loaded = blacklist->Load();
  // Entered even if nothing could be read, so that a language without a file has a list that
  // `SaveAll` can write.
  by_path_[path] = {descriptor.language_code(), std::move(blacklist)};
  return loaded;
}

bool BlacklistAssembly::UnloadBlacklist(const LanguageModelDescriptor& descriptor) {
  if (descriptor.type() != LanguageModelDescriptor::BLACKLIST) {
    LOG(ERROR) << "Unloading wrong descriptor type. " << descriptor.type();
    return false;
  }
  WriterMutexLock lock(&mutex_);
  // Erasing the entry also destroys its list, with whatever was not saved.
  if (by_path_.erase(descriptor.file_path()) > 0) return true;
  LOG(WARNING) << "No language mapping for unloaded blacklist: " << descriptor.file_path();
  return false;
}

bool BlacklistAssembly::SaveAll() {
  bool saved = true;
  ReaderMutexLock lock(&mutex_);
  // `&=` goes on after a failure, where `&&` would leave the lists behind it unsaved. Without
  // lists the answer is true.
  for (const auto& [path, entry] : by_path_) saved &= entry.blacklist->Save();
  return saved;
}

bool BlacklistAssembly::DoWithAll(const std::function<bool(Blacklist*)>& action) const {
  bool any = false;
  // `|=` runs the action on the remaining lists after a first true, so a term reaches all of them.
  // Without lists the answer is false.
  for (const auto& [path, entry] : by_path_) any |= action(entry.blacklist.get());
  return any;
}

bool BlacklistAssembly::AddTerm(std::string_view term) {
  ReaderMutexLock lock(&mutex_);
  if (by_path_.empty()) LOG(WARNING) << "Adding term with no Blacklists loaded.";
  return DoWithAll([term](Blacklist* blacklist) { return blacklist->AddTerm(term); });
}

bool BlacklistAssembly::RemoveTerm(std::string_view term) {
  ReaderMutexLock lock(&mutex_);
  if (by_path_.empty()) VLOG(2) << "Removing term with no Blacklists loaded.";
  return DoWithAll([term](Blacklist* blacklist) { return blacklist->RemoveTerm(term); });
}

bool BlacklistAssembly::ContainsTerm(std::string_view term) {
  ReaderMutexLock lock(&mutex_);
  if (by_path_.empty()) VLOG(2) << "Verifying presence of a term with no Blacklists loaded.";
  // Goes on after a hit, so that the term's time is renewed in each list that has it.
  return DoWithAll([term](Blacklist* blacklist) { return blacklist->ContainsTerm(term); });
}

std::set<std::string> BlacklistAssembly::GetTerms() const {
  std::set<std::string> terms;
  ReaderMutexLock lock(&mutex_);
  // Moves the terms out of the returned set; those already in `terms` stay behind and go with it.
  for (const auto& [path, entry] : by_path_) terms.merge(entry.blacklist->GetTerms());
  return terms;
}

bool BlacklistAssembly::AddGreylistTerm(std::string_view term, std::string_view language,
                                        float weight) {
  ReaderMutexLock lock(&mutex_);
  if (by_path_.empty()) LOG(WARNING) << "Adding to Greylist with no Blacklists loaded.";
  // The map is ordered by path, so this looks at the entries in turn. Of two files for one
  // language, the one with the lower path gets the word.
  const auto found = std::find_if(by_path_.begin(), by_path_.end(), [language](const auto& entry) {
    return entry.second.language == language;
  });
  if (found == by_path_.end()) return false;
  // The list's own answer is dropped, because it is false when the weight of a known word is
  // merely raised.
  found->second.blacklist->AddGreylistTerm(term, language, weight);
  return true;
}

bool BlacklistAssembly::RemoveGreylistTerm(std::string_view term) {
  ReaderMutexLock lock(&mutex_);
  return DoWithAll([term](Blacklist* blacklist) { return blacklist->RemoveGreylistTerm(term); });
}

float BlacklistAssembly::GetGreylistWeight(std::string_view term) const {
  float weight = 0;
  ReaderMutexLock lock(&mutex_);
  for (const auto& [path, entry] : by_path_) {
    // Weights are not summed: 0.5 in one list and 2 in another give 2.
    weight = std::max(weight, entry.blacklist->GetGreylistWeight(term));
  }
  return weight;
}

}  // namespace decoder
}  // namespace keyboard
