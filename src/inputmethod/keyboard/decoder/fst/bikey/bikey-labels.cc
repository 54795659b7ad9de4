/*
 * Works out, once in the constructor, what the labels of a lexicon over key pairs mean on one
 * keyboard. FindPlaces groups keys that lie on each other, FillKeys writes the two keys and any
 * alternate cost of a label, and FillLists, which reads both and so has to run last, sorts the
 * labels by the way they are scored. After that nothing changes: scoring walks the lists and asks
 * TransitionCost what a touched key costs.
 */
#include "inputmethod/keyboard/decoder/fst/bikey/bikey-labels.h"

#include <limits>
#include <string>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/base/base-form.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace fst {
namespace {

using speech_decoder::keyboard::kLiteralStart;
using speech_decoder::keyboard::kNoPreviousKey;
using speech_decoder::keyboard::kSilenceSymbol;
using speech_decoder::keyboard::kUserWordStart;

constexpr int32_t kFirstCharacterSymbol = 11;  // those below are special, or the silence
// Keeps the sum within int16_t: 32767 - 1000 = 31767 is the last code that fits.
constexpr int32_t kMaxOffKeyboardCode = std::numeric_limits<int16_t>::max() - kOffKeyboard;

// A key symbol, its key, and the group of characters that it belongs to when it has no key of its
// own.
struct Symbol {
  int32_t label;
  int16_t key;
  // Points into the params and is compared by address, so the params must outlive the symbol.
  const AlternateCodeGroup* group;
};

int32_t FirstCodepoint(const std::string& text) {
  int32_t codepoint;
  DecodeUtf8Checked(text, &codepoint);
  return codepoint;
}

// The index of the key, or else the shifted code: "é", 233, gives 1233. Codes above the limit and
// negative ones share the bare 1000 and cannot be told apart.
int16_t KeyOfCode(const Keyboard& keyboard, int32_t code) {
  const int key = keyboard.GetKeyIndex(code);
  if (key >= 0) return key;
  if (code >= 0 && code <= kMaxOffKeyboardCode) return kOffKeyboard + code;
  VLOG(2) << "Off-keyboard code exceeds max supported: " << code;
  return kOffKeyboard;
}

std::vector<Symbol> FindSymbols(const Keyboard& keyboard, const BikeyModelParams& params,
                                const ::fst::SymbolTable& key_symbols) {
  struct KeyAndGroup {
    int32_t code;
    const AlternateCodeGroup* group;
  };
  absl::flat_hash_map<int32_t, KeyAndGroup> alternates;
  for (const AlternateCodeGroup& group : params.alternate_code_groups()) {
    for (const AlternateCode& code : group.alternate_codes()) {
      // Of several entries for one character the last one counts.
      alternates[code.alternate()] = {code.code(), &group};
    }
  }
  std::vector<Symbol> symbols;
  for (const auto& item : key_symbols) {
    const auto label = static_cast<int32_t>(item.Label());
    if (label <= 0) {
      // Stands for no key before, so that FillKeys also fills the labels without a previous key.
      // Negative labels are dropped.
      if (label == 0) symbols.push_back({0, kNoKey, nullptr});
    } else if (item.Symbol() == kSilenceSymbol) {
      symbols.push_back({label, kSilence, nullptr});
    } else {
      const int32_t code = FirstCodepoint(item.Symbol());
      const auto alternate = alternates.find(code);
      // The groups are asked before the keyboard: a listed character gets the key of its entry's
      // code even if it has one itself.
      if (alternate == alternates.end()) {
        symbols.push_back({label, KeyOfCode(keyboard, code), nullptr});
      } else {
        const KeyAndGroup& found = alternate->second;
        symbols.push_back({label, KeyOfCode(keyboard, found.code), found.group});
      }
    }
  }
  return symbols;
}

float AlternateCost(const Symbol& previous, const AlternateCodeGroup& group,
                    const BikeyModelParams& params) {
  // With a cost of 1, a change cost of 0.5 and an offset of 0.25, a character costs 1 after one of
  // its own group and 1.75 after any other symbol. Without a positive change cost the offset is
  // not charged either.
  const float cost = group.alternate_cost();
  if (previous.group == &group || !(group.group_change_cost() > 0)) return cost;
  return cost + group.group_change_cost() + params.group_change_offset();
}

}  // namespace

BikeyLabels::BikeyLabels(const Keyboard* keyboard, const BikeyModelParams& params,
                         const ::fst::SymbolTable& key_symbols)
    : labels_(key_symbols), keys_(labels_.TableSize()) {
  // keys_ has its full size by now, so a lookup still works and finds kNoKey.
  if (keyboard == nullptr) return;
  FindPlaces(*keyboard);
  FillKeys(*keyboard, params, key_symbols);
  FillLists(*keyboard, key_symbols);
}

void BikeyLabels::FindPlaces(const Keyboard& keyboard) {
  for (int key = 0; key < keyboard.size(); ++key) {
    int place = 0;
    // Stops at the key itself at the latest. If key 2 lies on key 0, places_ becomes 0, 1, 0. The
    // negated comparison keeps keys apart when their distance is not a number.
    while (place < key &&
           !(keyboard.Distance(key, place) < std::numeric_limits<float>::epsilon())) {
      ++place;
    }
    places_.push_back(place);
  }
}

void BikeyLabels::FillKeys(const Keyboard& keyboard, const BikeyModelParams& params,
                           const ::fst::SymbolTable& key_symbols) {
  const std::vector<Symbol> symbols = FindSymbols(keyboard, params, key_symbols);
  for (const Symbol& previous : symbols) {
    // Keys on and off the keyboard can start a word; the silence and label 0 cannot.
    if (previous.key >= 0) {
      for (const int32_t start : {kUserWordStart, kLiteralStart}) {
        keys_[labels_.Label(start, previous.label)] = {kWordStart, previous.key};
      }
    }
    for (const Symbol& current : symbols) {
      // Label 0 may come before a key but is no key to be entered.
      if (current.label == 0) continue;
      const int32_t label = labels_.Label(previous.label, current.label);
      keys_[label] = {previous.key, current.key};
      if (current.group == nullptr) continue;
      // Depends on the previous symbol too, since coming from outside the group may cost more.
      alternates_[label] = {AlternateCost(previous, *current.group, params),
                            current.group->usable_from_another_key()};
    }
  }
}

void BikeyLabels::FillLists(const Keyboard& keyboard, const ::fst::SymbolTable& key_symbols) {
  absl::flat_hash_map<int32_t, int16_t> base_keys;
  for (const auto& item : key_symbols) {
    if (item.Label() < kFirstCharacterSymbol) continue;
    const int32_t code = FirstCodepoint(item.Symbol());
    const int32_t base_form = ToLowerBaseForm(code);
    // Only a character without a key borrows that of its base form: "É", 201, turns from 1201 into
    // the index of "e", or into -1 if that has no key either.
    if (base_form == code || keyboard.GetKeyIndex(code) >= 0) continue;
    base_keys[kOffKeyboard + code] = keyboard.GetKeyIndex(base_form);
  }
  const auto base_key = [&base_keys](int16_t key) {
    const auto found = key < kOffKeyboard ? base_keys.end() : base_keys.find(key);
    return found == base_keys.end() ? key : found->second;
  };

  for (int32_t label = 2; label < size(); ++label) {
    const Keys keys = keys_[label];
    if (keys.current == kNoKey) continue;
    // The entry has the borrowed keys, while keys_ keeps the code of the character itself, by
    // which a tap on exactly that character is still recognized.
    const Entry entry = {label, base_key(keys.previous), base_key(keys.current), alternate(label)};
    const int32_t previous_symbol = this->previous_symbol(label);
    // A label goes into at most one of these three lists; the two tests after them may list it
    // once more.
    if (keys.previous == kWordStart) {
      word_start_.push_back(entry);
    } else if (entry.current < kOffKeyboard &&
               (previous_symbol == kNoPreviousKey || previous_symbol == kLiteralStart)) {
      // The current key may be negative here, as for the silence, so users have to check it before
      // they use it as an index.
      context_free_.push_back(entry);
    } else if (entry.current < kOffKeyboard && entry.current >= 0 && entry.previous >= 0) {
      // The current key is an index on the keyboard, but the previous one may be 1000 or more and
      // has to be bounded before a table is read with it.
      pairs_.push_back(entry);
    }
    if (keys.previous == kSilence && entry.current >= 0) after_silence_.push_back(entry);
    if (keys.previous >= 0 && keys.current == kSilence) to_silence_.push_back(label);
  }
}

std::optional<BikeyLabels::Alternate> BikeyLabels::alternate(int32_t label) const {
  const auto found = alternates_.find(label);
  return found == alternates_.end() ? std::nullopt : std::make_optional(found->second);
}

bool BikeyLabels::IsSameKey(int key, int other) const {
  // Negative values stand for no key and do not even equal themselves.
  if (key < 0 || other < 0) return false;
  if (key == other) return true;
  const int num_keys = static_cast<int>(places_.size());
  // Values from 1000 on have no place, so they match just when they are equal.
  return key < num_keys && other < num_keys && places_[key] == places_[other];
}

float BikeyLabels::TransitionCost(const std::optional<Alternate>& alternate, int key, int touched,
                                  float other_key_cost) const {
  // Keys in the same place count as touched here, whereas an alternate wants the very key or the
  // permission to come from another. With an alternate, other_key_cost plays no part.
  if (!alternate) return IsSameKey(key, touched) ? 0 : other_key_cost;
  return key == touched || alternate->usable_from_another_key
             ? alternate->cost
             : speech_decoder::keyboard::kImpossible;
}

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard
