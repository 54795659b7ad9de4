#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LEARNING_BLACKLIST_ASSEMBLY_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LEARNING_BLACKLIST_ASSEMBLY_H_

#include <set>
#include <string>
#include <string_view>

namespace keyboard {
namespace decoder {

class LanguageModelDescriptor;

// Words and phrases that the user never wants suggested (blacklisted), and words that are only
// discouraged (greylisted, with a weight). Terms are compared byte by byte. Thread-safe.
class BlacklistInterface {
 public:
  virtual ~BlacklistInterface() = default;

  // These return whether the term was added or removed.
  virtual bool AddTerm(std::string_view term) = 0;
  virtual bool RemoveTerm(std::string_view term) = 0;
  // A term that was asked for stays longer when the list is full.
  virtual bool ContainsTerm(std::string_view term) = 0;
  virtual std::set<std::string> GetTerms() const = 0;
  // Adds to the term's weight; a term whose weight falls to 0 leaves the list.
  virtual bool AddGreylistTerm(std::string_view term, std::string_view language, float weight) = 0;
  virtual bool RemoveGreylistTerm(std::string_view term) = 0;
  // 0 for other terms.
  virtual float GetGreylistWeight(std::string_view term) const = 0;
};

// The blacklists of a decoder session, one for each file, asked as one.
class BlacklistAssemblyInterface : public BlacklistInterface {
 public:
  // Returns whether the file could be read. Without it the list starts empty.
  virtual bool LoadBlacklist(const LanguageModelDescriptor& descriptor) = 0;
  // Does not save.
  virtual bool UnloadBlacklist(const LanguageModelDescriptor& descriptor) = 0;
  virtual bool SaveAll() = 0;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LEARNING_BLACKLIST_ASSEMBLY_H_
