#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_KEY_PRESS_TRANSFORMER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_KEY_PRESS_TRANSFORMER_H_

#include "base/latest.h"

namespace keyboard {
namespace decoder {

class DecodingContext;
class InputContext;
class KeyboardLayout;
class LanguageUtilsInterface;
class PelltraxLoggerInterface;
class TouchData;

// Enters the character or text of one key press at the cursor.
//
// On the way it turns two blanks into a full stop, Morse signs into characters, letters and digits
// into Vietnamese letters, and applies the rewriting rules of the keyboard layout and the language.
// All that it is made with must outlive it. The logger may be null.
class KeyPressTransformer {
 public:
  KeyPressTransformer(const LanguageUtilsInterface* language_utils,
                      const DecodingContext* decoding_context,
                      PelltraxLoggerInterface* pelltrax_logger);
  ~KeyPressTransformer();

  // `touch_data` holds one touch point; with any other number nothing happens.
  void Transform(const TouchData& touch_data, InputContext* context) const;

  // May come while another thread transforms.
  void SetKeyboardLayout(const KeyboardLayout& layout);

 private:
  struct Layout;
  class Rules;

  const LanguageUtilsInterface* const language_utils_;
  const DecodingContext* const decoding_context_;
  PelltraxLoggerInterface* const pelltrax_logger_;
  Latest<Layout> layout_;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_KEY_PRESS_TRANSFORMER_H_
