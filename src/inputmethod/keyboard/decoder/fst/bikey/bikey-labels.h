#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_BIKEY_BIKEY_LABELS_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_BIKEY_BIKEY_LABELS_H_

#include <fst/symbol-table.h>

#include <cstdint>
#include <optional>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "inputmethod/keyboard/decoder/base/keyboard.h"
#include "inputmethod/keyboard/decoder/fst/bikey/bikey-model.pb.h"
#include "speech/decoder2/key_pair_labels.h"

namespace keyboard {
namespace decoder {
namespace fst {

// What a label says about a key: its index on the keyboard, kOffKeyboard + code point for a
// character that has no key, or one of the negative values.
constexpr int kOffKeyboard = 1000;
constexpr int kNoKey = -1;
constexpr int kSilence = -2;
constexpr int kWordStart = -3;

// The input labels of a lexicon over pairs of keys (see KeyPairLabels), and what they mean on one
// keyboard.
class BikeyLabels {
 public:
  struct Keys {
    int16_t previous = kNoKey;
    int16_t current = kNoKey;
  };

  // Characters that share their key with others have costs of their own.
  struct Alternate {
    float cost;
    bool usable_from_another_key;
  };

  // A label with its keys. Here a character without a key has that of its base form, "É" that of
  // "e", or none.
  struct Entry {
    int32_t label;
    int16_t previous;
    int16_t current;
    std::optional<Alternate> alternate;
  };

  // Without a keyboard no label means anything.
  BikeyLabels(const Keyboard* keyboard, const BikeyModelParams& params,
              const ::fst::SymbolTable& key_symbols);

  int32_t size() const { return static_cast<int32_t>(keys_.size()); }
  const Keys& keys(int32_t label) const { return keys_[label]; }
  // The symbol of the key before; -1 for special labels.
  int32_t previous_symbol(int32_t label) const {
    return label < speech_decoder::keyboard::kNumSpecialLabels ? -1 : labels_.PreviousKey(label);
  }
  std::optional<Alternate> alternate(int32_t label) const;

  const std::vector<Entry>& word_start() const { return word_start_; }
  const std::vector<Entry>& context_free() const { return context_free_; }
  const std::vector<Entry>& pairs() const { return pairs_; }
  const std::vector<Entry>& after_silence() const { return after_silence_; }
  const std::vector<int32_t>& to_silence() const { return to_silence_; }

  // Whether both are keys in the same place.
  bool IsSameKey(int key, int other) const;
  // What it costs that a label means `key` when `touched` was touched.
  float TransitionCost(const std::optional<Alternate>& alternate, int key, int touched,
                       float other_key_cost) const;

 private:
  void FillKeys(const Keyboard& keyboard, const BikeyModelParams& params,
                const ::fst::SymbolTable& key_symbols);
  void FillLists(const Keyboard& keyboard, const ::fst::SymbolTable& key_symbols);
  void FindPlaces(const Keyboard& keyboard);

  const speech_decoder::keyboard::KeyPairLabels labels_;
  std::vector<Keys> keys_;
  absl::flat_hash_map<int32_t, Alternate> alternates_;
  std::vector<Entry> word_start_;
  std::vector<Entry> context_free_;
  std::vector<Entry> pairs_;
  std::vector<Entry> after_silence_;
  std::vector<int32_t> to_silence_;
  std::vector<int> places_;  // of each key: the first key in the same place
};

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_BIKEY_BIKEY_LABELS_H_
