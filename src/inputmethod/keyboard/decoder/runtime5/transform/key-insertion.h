#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_KEY_INSERTION_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_KEY_INSERTION_H_

#include <cstdint>

#include "inputmethod/keyboard/decoder/proto/touch-points.pb.h"

namespace keyboard {
namespace decoder {

class InputContext;
class KeyboardRuntimeParams;
class LanguageUtilsInterface;
class PelltraxLoggerInterface;

constexpr int32_t kTextKeyCode = -10027;  // enters a text that is no word

struct KeyPress {
  // The key enters a text in place of its character.
  bool has_text() const { return !touch_point.text().empty(); }

  TouchPoint touch_point;
  int32_t code = 0;  // 0 for a key without one
  bool is_separator = false;
  bool has_letters_as_text = false;  // from a popup: they belong to the word that is being typed
  bool replaces_selection = false;  // the selected text is gone already
};

// Puts what a key enters into the text at the cursor: into the word there, or into a span of its
// own. The logger may be null.
void InsertKey(const KeyPress& key, const LanguageUtilsInterface& language,
               const KeyboardRuntimeParams& params, PelltraxLoggerInterface* pelltrax_logger,
               InputContext* context);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_KEY_INSERTION_H_
