#include "nlp/vask/script-detector.h"

#include "nlp/vask/script-data.h"

namespace nlp_vask::mobile {
namespace {

// Reads a character by its length alone; 0 for a length that no character has.
int32_t Codepoint(std::string_view character) {
  const auto tail = [&character](size_t i) { return character[i] & 0x3F; };
  switch (character.size()) {
    case 1:
      return static_cast<unsigned char>(character[0]);
    case 2:
      return (character[0] & 0x1F) << 6 | tail(1);
    case 3:
      return (character[0] & 0x0F) << 12 | tail(1) << 6 | tail(2);
    case 4:
      return (character[0] & 0x07) << 18 | tail(1) << 12 | tail(2) << 6 | tail(3);
    default:
      return 0;
  }
}

// Goes by the length of a character, and knows a few scripts that need no table.
class TinyScriptDetector : public ScriptDetector {
 public:
  int32_t GetScript(std::string_view character) const override {
    const int32_t c = Codepoint(character);
    const auto in = [c](int32_t first, int32_t last) { return first <= c && c <= last; };
    switch (character.size()) {
      case 2:
        if (in(0x370, 0x3FF)) return 5;  // Greek
        if (in(0x400, 0x4FF)) return 6;  // Cyrillic
        if (in(0x590, 0x5FF)) return 7;  // Hebrew
        if (in(0x600, 0x6FF)) return 8;  // Arabic
        return 2;
      case 3:
        if (in(0x1100, 0x11FF)) return 9;   // Hangul letters
        if (in(0x3041, 0x309F)) return 10;  // Hiragana
        if (in(0x30A0, 0x30FF)) return 11;  // Katakana
        return 3;
      case 1:
      case 4:
        return static_cast<int32_t>(character.size());
      default:
        return 0;
    }
  }
  int32_t GetMaxScript() const override { return 11; }
};

// Looks scripts up in a table, and numbers them as ICU does.
class ApproxScriptDetector : public ScriptDetector {
 public:
  int32_t GetScript(std::string_view character) const override {
    constexpr int32_t kUnknown = 103;
    const ScriptRange* const range = FindCodepoint(kScripts, Codepoint(character));
    return range == nullptr ? kUnknown : range->script;
  }
  int32_t GetMaxScript() const override { return 188; }
};

const bool registered =
    ScriptDetectorRegistry::Get().RegisterClass<TinyScriptDetector>("tiny-script-detector") &&
    ScriptDetectorRegistry::Get().RegisterClass<ApproxScriptDetector>(
        "approx-unicode-script-detector");

}  // namespace
}  // namespace nlp_vask::mobile
