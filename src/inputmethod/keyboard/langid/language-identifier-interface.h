#ifndef INPUTMETHOD_KEYBOARD_LANGID_LANGUAGE_IDENTIFIER_INTERFACE_H_
#define INPUTMETHOD_KEYBOARD_LANGID_LANGUAGE_IDENTIFIER_INTERFACE_H_

#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "nlp/vask/lang-id.h"

namespace keyboard::langid {

using nlp_vask::mobile::lang_id::LanguageResult;

// Answers which languages a text may be in, as far as the host wants to know.
//
// Any thread may ask, also while another changes the filter.
class LanguageIdentifierInterface {
 public:
  virtual ~LanguageIdentifierInterface() = default;

  // The one language that the text is in; none when in doubt.
  virtual std::optional<LanguageResult> IdentifyLanguage(std::string_view text) const = 0;

  // The languages that the text may be in, likeliest first; empty when there is none to name.
  virtual std::vector<LanguageResult> IdentifyLanguages(std::string_view text) const = 0;

  // Only these languages are answered from now on; all of them when the set is empty.
  virtual void SetLanguageFilter(std::set<std::string> languages) = 0;
};

}  // namespace keyboard::langid

#endif  // INPUTMETHOD_KEYBOARD_LANGID_LANGUAGE_IDENTIFIER_INTERFACE_H_
