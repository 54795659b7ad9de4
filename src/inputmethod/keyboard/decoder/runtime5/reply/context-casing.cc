#include "inputmethod/keyboard/decoder/runtime5/reply/context-casing.h"

#include <algorithm>

#include "i18n/utf8/keyboard_text.h"
#include "i18n/utf8/unicode_property.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-interface.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

using Params = KeyboardRuntimeParams;

bool StartsWithUpperCase(std::string_view text) {
  return !text.empty() && IsUpperUtf8Char(text.substr(0, Utf8CharLength(text[0])));
}

// "I'" is a capital that more letters follow.
bool HasSeveralCapitals(std::string_view text) {
  const std::vector<int32_t> codepoints = CodepointsFromUtf8(text);
  return std::count_if(codepoints.begin(), codepoints.end(), IsUpperCodepoint) >= 2;
}

// "PowerPoint" and "Power Point" have one, "THankyou" has none.
int CountInnerCapitals(std::string_view text) {
  const std::vector<int32_t> codepoints = CodepointsFromUtf8(text);
  int count = 0;
  for (size_t i = 1; i < codepoints.size(); ++i) {
    if (IsUpperCodepoint(codepoints[i]) && !IsUpperCodepoint(codepoints[i - 1])) ++count;
  }
  return count;
}

}  // namespace

std::string ApplyContextCasing(const LanguageUtilsInterface& language_utils, std::string_view text,
                               const InputContext& context, Params::CapsMode caps_mode,
                               bool keep_case) {
  if (StartsWithChineseOrJapanese(text) || language_utils.IsEmailAddress(text)) {
    return std::string(text);
  }
  const int last = LastComposingSpanIndex(context);
  std::string typed;
  if (last >= 0 && last < context.spans_size()) typed = context.spans(last).transliteration();
  if (typed.empty()) typed = GetComposingText(context);

  const bool shifted = context.shift_mode() == SHIFT_MODE_NEXT;
  if (context.shift_mode() == SHIFT_MODE_ALL ||
      (shifted && caps_mode == Params::CAPS_MODE_CHARACTERS) ||
      (!keep_case && language_utils.IsUpperCase(typed) && HasSeveralCapitals(typed))) {
    return language_utils.ToUpperCase(text);
  }
  if ((shifted && typed.empty()) || StartsWithUpperCase(typed) ||
      language_utils.IsTitleCase(typed)) {
    return language_utils.ToTitleCase(text);
  }
  return std::string(text);
}

bool AcceptsCasing(const LanguageUtilsInterface& language_utils,
                   const DecodingContext& decoding_context, std::string_view typed_text,
                   std::string_view text, bool starts_sentence) {
  const auto params = decoding_context.params();
  const Params::CorrectionCasing casing = params->correction_casing();
  if (casing == Params::CORRECTION_CASING_ANY || language_utils.IsLowerCase(typed_text)) {
    return true;
  }
  if (text.find(' ') != text.npos) {
    // "inLondon" and "theBoard" lack a space, "PowerPoint" and "iCloud" don't.
    return !StartsWithUpperCase(text) || CountInnerCapitals(text) >= CountInnerCapitals(typed_text);
  }
  if (language_utils.IsTitleCase(typed_text)) {
    return casing == Params::CORRECTION_CASING_KEEP || starts_sentence ||
           decoding_context.caps_mode() == Params::CAPS_MODE_WORDS;
  }
  return casing == Params::CORRECTION_CASING_KEEP && language_utils.IsUpperCase(typed_text) &&
         language_utils.IsUpperCase(text);
}

}  // namespace decoder
}  // namespace keyboard
