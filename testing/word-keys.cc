/*
 * Turns words into the key labels and key-pair labels that tests feed to a keyboard decoder.
 * Building a `WordKeys` fixes one label per character, and every later lookup goes through that
 * table. Words are lower-cased in the same way when the table is built and when it is read, so
 * both sides agree. The free functions share one table built without words.
 */
#include "testing/word-keys.h"

#include <unicode/uchar.h>

#include <algorithm>
#include <set>

#include "absl/strings/str_replace.h"
#include "base/strings.h"
#include "i18n/utf8/case_mapping.h"
#include "i18n/utf8/unicode_property.h"
#include "speech/decoder2/key_pair_labels.h"
#include "util/utf8/utf8.h"

namespace fixtures {
namespace {

bool IsMark(int32_t character) { return character == '\'' || character == '-'; }

// Some scripts write vowels as marks.
bool IsLetter(int32_t character) {
  const uint32_t category = U_GET_GC_MASK(character);
  return (category & (U_GC_L_MASK | U_GC_M_MASK)) != 0 && !IsCjkCodepoint(character);
}

std::vector<int32_t> TypedCharacters(std::string_view word) {
  std::vector<int32_t> characters = CodepointsFromUtf8(word);
  for (int32_t& character : characters) character = SimpleLowerCase(character);
  return characters;
}

// Built on first use and never destroyed, so the reference stays valid even while other statics
// are torn down.
const WordKeys& PlainKeys() {
  static const auto* const keys = new WordKeys;
  return *keys;
}

}  // namespace

bool IsMadeOfLetters(std::string_view word) {
  const std::vector<int32_t> characters = CodepointsFromUtf8(word);
  // `all_of` alone would accept an empty word or a lone "-"; `any_of` demands at least one letter.
  return std::any_of(characters.begin(), characters.end(), IsLetter) &&
         std::all_of(characters.begin(), characters.end(),
                     [](int32_t c) { return IsLetter(c) || IsMark(c); });
}

WordKeys::WordKeys(const std::vector<std::string>& words) : symbols_("keys") {
  symbols_.AddSymbol("<eps>", 0);
  symbols_.AddSymbol(speech_decoder::keyboard::kSilenceSymbol, kSilence);
  // "a" gets 10 + 1 + 0 = 11 and "z" gets 36, just below `kApostrophe`; the fixed labels must not
  // overlap.
  for (char c = 'a'; c <= 'z'; ++c) AddKey(c, kSilence + 1 + c - 'a');
  AddKey('\'', kApostrophe);
  AddKey('-', kHyphen);
  // The set drops duplicates and sorts by code point, so the labels don't depend on the order of
  // the words. The first one added gets 39.
  std::set<int32_t> others;
  for (const std::string& word : words) {
    for (const int32_t character : TypedCharacters(word)) {
      if (labels_.count(character) == 0 && IsLetter(character)) others.insert(character);
    }
  }
  for (const int32_t character : others) AddKey(character, symbols_.AvailableKey());
}

void WordKeys::AddKey(int32_t character, int32_t label) {
  symbols_.AddSymbol(CodepointsToUtf8({character}), label);
  labels_[character] = label;
  if (!IsMark(character)) letters_.push_back(label);
}

std::vector<int32_t> WordKeys::KeysOfWord(std::string_view word, bool with_marks) const {
  std::vector<int32_t> keys;
  for (const int32_t character : TypedCharacters(word)) {
    if (IsMark(character) && !with_marks) continue;
    const auto label = labels_.find(character);
    // One character without a key voids the whole word, rather than giving the keys of a shorter
    // one.
    if (label == labels_.end()) return {};
    keys.push_back(label->second);
  }
  return keys;
}

std::vector<std::vector<int32_t>> WordKeys::WaysToType(std::string_view word) const {
  const std::string spelled_out = absl::StrReplaceAll(
      Sv(word), {{"ß", "ss"}, {"ẞ", "ss"}, {"æ", "ae"}, {"Æ", "ae"}, {"œ", "oe"}, {"Œ", "oe"}});
  std::vector<std::vector<int32_t>> ways;
  for (const std::string_view letters : {word, std::string_view(spelled_out)}) {
    for (const bool with_marks : {false, true}) {
      std::vector<int32_t> keys = KeysOfWord(letters, with_marks);
      // Spellings often coincide: "hello" yields one way, "it's" two, without and with the mark.
      if (std::find(ways.begin(), ways.end(), keys) == ways.end()) ways.push_back(std::move(keys));
    }
  }
  return ways;
}

int32_t WordKeys::PairLabel(int32_t previous, int32_t key) const {
  return speech_decoder::keyboard::KeyPairLabels(symbols_).Label(previous, key);
}

std::vector<int32_t> KeysOfWord(std::string_view word) { return PlainKeys().KeysOfWord(word); }

int32_t KeyPairLabel(int32_t previous, int32_t key) { return PlainKeys().PairLabel(previous, key); }

std::vector<int32_t> KeyPairLabels(const std::vector<std::string>& words) {
  std::vector<int32_t> labels;
  for (const std::string& word : words) {
    // Starting again from 0 keeps words independent: "ab" gives the labels of (0, 11), (11, 12)
    // and (12, 10).
    int32_t previous = 0;
    std::vector<int32_t> keys = KeysOfWord(word);
    keys.push_back(kSilence);
    for (const int32_t key : keys) {
      labels.push_back(KeyPairLabel(previous, key));
      previous = key;
    }
  }
  return labels;
}

}  // namespace fixtures
