#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LEARNING_BLACKLIST_ASSEMBLY_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LEARNING_BLACKLIST_ASSEMBLY_H_

#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <string_view>

#include "base/mutex.h"
#include "inputmethod/keyboard/decoder/runtime5/learning/blacklist.h"

namespace keyboard {
namespace decoder {

class LanguageModelDescriptor;

// The blacklists of a decoder session, one for each file, asked as one.
class BlacklistAssemblyInterface : public BlacklistInterface {
 public:
  // Returns whether the file could be read. Without it the list starts empty.
  virtual bool LoadBlacklist(const LanguageModelDescriptor& descriptor) = 0;
  // Does not save.
  virtual bool UnloadBlacklist(const LanguageModelDescriptor& descriptor) = 0;
  virtual bool SaveAll() = 0;
};

// Terms go to every blacklist; a greylisted word goes to that of its language.
class BlacklistAssembly : public BlacklistAssemblyInterface {
 public:
  bool LoadBlacklist(const LanguageModelDescriptor& descriptor) override;
  bool UnloadBlacklist(const LanguageModelDescriptor& descriptor) override;
  bool SaveAll() override;

  bool AddTerm(std::string_view term) override;
  bool RemoveTerm(std::string_view term) override;
  bool ContainsTerm(std::string_view term) override;
  std::set<std::string> GetTerms() const override;
  // True when there is a blacklist for the language.
  bool AddGreylistTerm(std::string_view term, std::string_view language, float weight) override;
  bool RemoveGreylistTerm(std::string_view term) override;
  float GetGreylistWeight(std::string_view term) const override;

 private:
  struct Entry {
    std::string language;
    std::unique_ptr<Blacklist> blacklist;
  };

  // Does the same with every blacklist; true when any answered so.
  bool DoWithAll(const std::function<bool(Blacklist*)>& action) const REQUIRES_SHARED(mutex_);

  mutable Mutex mutex_;  // comes before the locks of files and blacklists
  std::map<std::string, Entry> by_path_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LEARNING_BLACKLIST_ASSEMBLY_H_
