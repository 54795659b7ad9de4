#include <string_view>
#include <vector>

#include "inputmethod/keyboard/decoder/metrics/pelltrax-logger-interface.h"
#include "inputmethod/keyboard/decoder/runtime5/android-decoder-wrapper.h"
#include "inputmethod/keyboard/decoder/runtime5/keycorrection/key-correction-manager.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-delegator.h"
#include "inputmethod/keyboard/decoder/runtime5/streaming/android-decoder-interface.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/key-press-transformer.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

// Indian scripts write some groups of letters as one sign. A key for such a sign has no character
// of its own: the models know it by a private one, counted from here.
constexpr int32_t kFirstConjunct = 0xF000;
constexpr std::string_view kConjuncts[] = {
    "\u0915\u094d\u0937", "\u091c\u094d\u091e", "\u091f\u094d\u0920", "\u0921\u094d\u0922",
    "\u0924\u094d\u0930", "\u0926\u094d\u092f", "\u0926\u094d\u0935", "\u0936\u094d\u0930",
    "\u0939\u094d\u092e", "\u0995\u09cd\u09b7", "\u0dbb\u0dca\u200d", "\u0dca\u200d\u0dba",
    "\u0dca\u200d\u0dbb", "\u0b95\u0bcd\u0bb7",
};

int32_t DecodedCode(const Key& key, const LanguageUtilsInterface& language_utils) {
  int32_t code = kFirstConjunct;
  for (const std::string_view conjunct : kConjuncts) {
    if (key.label() == conjunct) return code;
    ++code;
  }
  const std::vector<int32_t> lower_case =
      CodepointsFromUtf8(language_utils.ToLowerCase(CodepointsToUtf8({key.code()})));
  return lower_case.empty() ? key.code() : lower_case.front();
}

}  // namespace

// One space key over the whole keyboard.
void AndroidDecoderWrapper::SetDefaultKeyboardLayout() {
  constexpr float kSize = 10;
  KeyboardLayout layout;
  layout.set_key_width(kSize);
  layout.set_key_height(kSize);
  layout.set_width(kSize);
  layout.set_height(kSize);
  Key* const key = layout.add_keys();
  key->set_code(' ');
  key->set_x(kSize / 2);
  key->set_y(kSize / 2);
  key->set_width(kSize);
  SetKeyboardLayout(layout);
}

void AndroidDecoderWrapper::SetKeyboardLayout(const KeyboardLayout& layout) {
  KeyboardLayout prepared = layout;
  for (Key& key : *prepared.mutable_keys()) {
    if (key.code() >= 0) key.set_code(DecodedCode(key, *parts_.language_utils));
  }
  parts_.decoder->SetKeyboardLayout(prepared);
  parts_.key_press->SetKeyboardLayout(prepared);
  parts_.key_correction->SetKeyboardLayout(prepared);
  if (parts_.usage_logger != nullptr) parts_.usage_logger->SetKeyboardLayout(prepared);
  layout_.Set(Layout(prepared));
}

KeyboardLayout AndroidDecoderWrapper::GetKeyboardLayout() const { return layout_.Get()->message; }

}  // namespace decoder
}  // namespace keyboard
