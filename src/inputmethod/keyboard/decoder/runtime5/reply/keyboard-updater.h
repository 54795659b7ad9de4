#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_REPLY_KEYBOARD_UPDATER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_REPLY_KEYBOARD_UPDATER_H_

#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "inputmethod/keyboard/decoder/proto/keyboard.pb.h"

namespace re2 {
class RE2;
}

namespace keyboard {
namespace decoder {

class DecodingContext;
class InputContext;
class LanguageUtilsInterface;

// What the keys show, derived from the text before the cursor.

// Turns automatic capitals on or off. Caps lock stays.
void UpdateShiftState(const LanguageUtilsInterface& language_utils,
                      const DecodingContext& decoding_context, InputContext* context);

// The rules by which a layout's dynamic keys change their texts: a vowel key, say, that shows the
// sign of its vowel after a consonant. Immutable; one for each layout.
class DynamicKeyRules {
 public:
  explicit DynamicKeyRules(const KeyboardLayout& layout);

  // What a key with this text shows behind `prefix`; empty when no rule applies.
  std::string Apply(std::string_view text, std::string_view prefix) const;

 private:
  struct Rule {
    std::shared_ptr<const re2::RE2> expression;
    std::string label;  // with \1 to \9 for the groups of the expression
  };
  using Rules = std::vector<Rule>;
  using RuleMap = std::map<std::string, Rules, std::less<>>;

  RuleMap by_key_text_;
  // Most patterns end in two fixed characters, the last of which is the key's: they go by these.
  RuleMap by_ending_;
};

// Gives the context the texts of all dynamic keys of the layout.
void MaybeUpdateKeyboardDynamicKeys(const KeyboardLayout& layout, const DynamicKeyRules& rules,
                                    InputContext* context);
// Leaves the keys without texts.
void ClearDynamicKeyMappingTexts(InputContext* context);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_REPLY_KEYBOARD_UPDATER_H_
