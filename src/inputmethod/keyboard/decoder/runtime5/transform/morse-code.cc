/*
 * Turns dots and dashes into numbers and looks those up as characters or keyboard commands. A
 * caller starts from the empty pattern, feeds each sign through AddMorseSign and asks
 * MorseCharacter or MorseActionOf what the result means. Both tables are written as signs and
 * converted by the same AddMorseSign, so typed and tabled patterns share one form.
 */
#include "inputmethod/keyboard/decoder/runtime5/transform/morse-code.h"

#include <string_view>

#include "absl/container/flat_hash_map.h"

namespace keyboard {
namespace decoder {
namespace {

// With six signs the leading 1 has reached bit 6: shorter patterns are 1 to 63, full ones 64 to
// 127.
constexpr int32_t kFirstFullPattern = 1 << 6;  // of six signs

struct MorseSign {
  char character;
  std::string_view pattern;
};

// International Morse code, then signs of this keyboard's own.
constexpr MorseSign kCharacters[] = {
    {'a', ".-"},     {'b', "-..."},   {'c', "-.-."},   {'d', "-.."},    {'e', "."},
    {'f', "..-."},   {'g', "--."},    {'h', "...."},   {'i', ".."},     {'j', ".---"},
    {'k', "-.-"},    {'l', ".-.."},   {'m', "--"},     {'n', "-."},     {'o', "---"},
    {'p', ".--."},   {'q', "--.-"},   {'r', ".-."},    {'s', "..."},    {'t', "-"},
    {'u', "..-"},    {'v', "...-"},   {'w', ".--"},    {'x', "-..-"},   {'y', "-.--"},
    {'z', "--.."},   {'0', "-----"},  {'1', ".----"},  {'2', "..---"},  {'3', "...--"},
    {'4', "....-"},  {'5', "....."},  {'6', "-...."},  {'7', "--..."},  {'8', "---.."},
    {'9', "----."},  {'.', ".-.-.-"}, {',', "--..--"}, {'?', "..--.."}, {'\'', ".----."},
    {'!', "-.-.--"}, {'/', "-..-."},  {'(', "-.--."},  {')', "-.--.-"}, {'&', ".-..."},
    {':', "---..."}, {';', "-.-.-."}, {'=', "-...-"},  {'+', ".-.-."},  {'-', "-....-"},
    {'_', "..--.-"}, {'"', ".-..-."}, {'$', "...-.."}, {'@', ".--.-."},

    {'*', "...-."},  {'\\', "-.-.-"}, {'%', "---.-"},  {'#', "--.-."},  {'|', "--.-.-"},
    {'^', "......"}, {'~', ".---.."}, {'`', "-..-.-"}, {'[', ".--.."},  {']', ".--..-"},
    {'{', ".--.-"},  {'}', ".--.--"}, {'<', "-.---"},  {'>', "-.----"}, {' ', "..--"},
    {' ', ""},
};

struct MorseCommand {
  MorseAction action;
  std::string_view pattern;
};

constexpr MorseCommand kActions[] = {{MORSE_ACTION_1, "....-."}, {MORSE_ACTION_DELETE, "----"},
                                     {MORSE_ACTION_3, ".-----"}, {MORSE_ACTION_4, "..----"},
                                     {MORSE_ACTION_5, "...---"}, {MORSE_ACTION_6, ".-.-"}};

// The pattern ".-" goes 1, 2, 5. The leading 1 keeps lengths apart: "." is 2 and ".." is 4, though
// their sign bits are all 0.
int32_t Pattern(std::string_view signs) {
  int32_t pattern = kEmptyMorsePattern;
  for (const char sign : signs) pattern = AddMorseSign(pattern, sign == '-');
  return pattern;
}

}  // namespace

int32_t AddMorseSign(int32_t pattern, bool dash) {
  // The seventh sign is not kept: the answer is the empty pattern. A table entry must therefore
  // have at most six signs.
  if (pattern >= kFirstFullPattern) return kEmptyMorsePattern;
  return pattern * 2 + (dash ? 1 : 0);
}

int32_t MorseCharacter(int32_t pattern) {
  // Built on the first call and never deleted, so nothing is torn down at exit.
  static const auto& characters = *[] {
    auto* map = new absl::flat_hash_map<int32_t, int32_t>;
    // With emplace the earlier entry wins if two characters share a pattern.
    for (const MorseSign& sign : kCharacters) map->emplace(Pattern(sign.pattern), sign.character);
    return map;
  }();
  const auto found = characters.find(pattern);
  return found == characters.end() ? 0 : found->second;
}

MorseAction MorseActionOf(int32_t pattern) {
  for (const MorseCommand& command : kActions) {
    if (Pattern(command.pattern) == pattern) return command.action;
  }
  return MORSE_ACTION_NONE;
}

}  // namespace decoder
}  // namespace keyboard
