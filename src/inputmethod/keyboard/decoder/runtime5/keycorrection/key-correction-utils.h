#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_KEYCORRECTION_KEY_CORRECTION_UTILS_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_KEYCORRECTION_KEY_CORRECTION_UTILS_H_

#include <cstdint>
#include <string>

#include "inputmethod/keyboard/decoder/proto/keyboard.pb.h"
#include "inputmethod/keyboard/decoder/proto/touch-points.pb.h"

namespace keyboard {
namespace decoder {

class LanguageUtilsInterface;

namespace keycorrection {

// Keys as key correction sees them: rectangles with a text in small letters.
class KeyCorrectionUtils {
 public:
  explicit KeyCorrectionUtils(const LanguageUtilsInterface* language_utils);

  // What the decoder's predictions call the key.
  std::string KeyString(const Key& key) const;
  std::string ToLowerCase(const std::string& text) const;

  // The middle of the key, this fraction of its width and height; its right and lower edges belong
  // to the next key.
  static bool IsPointInsideKey(const Key& key, float x, float y, float fraction = 1);
  static bool IsFunctionalKey(const Key& key) { return key.code() < 0; }

  // Types the other key, in the case in which the tapped one was typed.
  void ReplaceTappedKey(const Key& key, TouchPoint* point) const;

  static std::string DebugString(const Key& key);
  static std::string DebugString(const KeyboardLayout& layout);

 private:
  int32_t ToLowerCase(int32_t codepoint) const;

  const LanguageUtilsInterface* const language_utils_;
};

}  // namespace keycorrection
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_KEYCORRECTION_KEY_CORRECTION_UTILS_H_
