#ifndef I18N_UTF8_CHAR_PROPERTIES_H_
#define I18N_UTF8_CHAR_PROPERTIES_H_

#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

#include "absl/container/btree_set.h"
#include "absl/types/span.h"

// A named set of code points, such as "digit" or "open_quote".
//
// Names are registered when the library is loaded; a property is built when it is first looked up,
// then only read, from any thread, and never destroyed.
class CharProperty {
 public:
  // A table lists code points and ranges, a range as -1, first, last, -2.
  CharProperty(std::string_view name, absl::Span<const int32_t> table);

  void AddChar(int32_t codepoint);
  void AddRange(int32_t lower, int32_t upper);
  // Adds the members of another registered property.
  void AddCharProperty(std::string_view name);

  bool HoldsCharacter(int32_t codepoint) const { return members_.contains(codepoint); }

  // The next larger member, the smallest one after a negative value; -1 at the end and for a value
  // that is not a member.
  int32_t NextElementAfter(int32_t codepoint) const;

  // Null, with an error in the log, for an unknown name.
  static const CharProperty* Lookup(std::string_view name);

 private:
  const std::string name_;
  absl::btree_set<int32_t> members_;
};

struct CharPropertyDefinition {
  std::string name;
  std::vector<int32_t> table;
  std::vector<std::string> properties;  // their members belong to it as well
};

// Registers properties from a static initialiser:
// const CharPropertyRegisterer registerer(__FILE__, {{"vowel", {'a', 'e', 'i', 'o', 'u'}}});
class CharPropertyRegisterer {
 public:
  CharPropertyRegisterer(std::string_view filename,
                         std::initializer_list<CharPropertyDefinition> definitions);
};

bool IsPunctuationCodepoint(int32_t codepoint);
bool IsDigitCodepoint(int32_t codepoint);

#endif  // I18N_UTF8_CHAR_PROPERTIES_H_
