#ifndef INPUTMETHOD_KEYBOARD_LANGID_VASK_LANGUAGE_IDENTIFIER_WRAPPER_H_
#define INPUTMETHOD_KEYBOARD_LANGID_VASK_LANGUAGE_IDENTIFIER_WRAPPER_H_

#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/latest.h"
#include "inputmethod/keyboard/langid/language-identifier-interface.h"

namespace keyboard::langid {

// Cuts the list (likeliest first) before the first language that is less likely than `minimum` or
// not among `allowed`, even when allowed ones follow; an empty `allowed` allows all. What stays
// then sums up to 1.
void ApplyLanguageFilter(const std::set<std::string>& allowed, float minimum,
                         std::vector<LanguageResult>* results);

// Identifies languages with an embedding network.
class VaskLanguageIdentifierWrapper : public LanguageIdentifierInterface {
 public:
  explicit VaskLanguageIdentifierWrapper(std::unique_ptr<const nlp_vask::mobile::lang_id::LangId>);

  std::optional<LanguageResult> IdentifyLanguage(std::string_view text) const override;
  std::vector<LanguageResult> IdentifyLanguages(std::string_view text) const override;
  void SetLanguageFilter(std::set<std::string> languages) override;

 private:
  std::vector<LanguageResult> FindLanguages(std::string_view text, float minimum) const;

  const std::unique_ptr<const nlp_vask::mobile::lang_id::LangId> lang_id_;
  Latest<std::set<std::string>> allowed_languages_;
};

// Never null: with a file that is missing or damaged it finds no language.
std::unique_ptr<LanguageIdentifierInterface> CreateVaskLanguageIdentifier(const std::string& path);

}  // namespace keyboard::langid

#endif  // INPUTMETHOD_KEYBOARD_LANGID_VASK_LANGUAGE_IDENTIFIER_WRAPPER_H_
