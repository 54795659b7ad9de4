#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_WORDS_WEIGHT_DISCOUNTER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_WORDS_WEIGHT_DISCOUNTER_H_

#include <fst/fst.h>
#include <fst/mapped-file.h>

#include <cstdint>
#include <istream>
#include <map>
#include <memory>
#include <ostream>
#include <string>
#include <string_view>

#include "inputmethod/keyboard/lm/louds/louds-trie.h"

namespace keyboard {
namespace decoder {

// Costs that a model over characters adds to words as they are spelt. Units are the low bytes of
// their labels. Threads may share it.
class WeightDiscounter {
 public:
  // Walks along the units of a word.
  class Cursor {
   public:
    // At the root; nowhere without a discounter, which must outlive the cursor.
    explicit Cursor(const WeightDiscounter* discounter)
        : discounter_(discounter), node_(discounter == nullptr ? -1 : 0) {}

    // False when no discounts lead on: the cursor is nowhere then, and stays there.
    bool Descend(uint8_t unit);
    // The discount of this place; 0 for most.
    float Value() const { return discounter_ == nullptr ? 0 : discounter_->Value(node_); }

   private:
    const WeightDiscounter* discounter_;
    int32_t node_;
  };

  // Discounts are stored as multiples of `scale` up to 255; 254 stands for infinity.
  WeightDiscounter(float scale, const std::map<std::string, uint8_t>& discounts);

  // Null after an ERROR line.
  static std::unique_ptr<WeightDiscounter> Read(std::istream& stream,
                                                const ::fst::FstReadOptions& options);
  bool Write(std::ostream& stream, const ::fst::FstWriteOptions& options) const;
  bool Write(const std::string& path) const;

  // The sum along all units, without the root's own.
  float Discount(std::string_view units) const;

 private:
  using Trie = ::keyboard::lm::louds::LoudsTrie<uint8_t, uint8_t>;

  explicit WeightDiscounter(float scale) : scale_(scale) {}

  float Value(int32_t node) const;

  const float scale_;
  std::unique_ptr<const ::fst::MappedFile> region_;  // holds a trie that was read
  Trie trie_;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_WORDS_WEIGHT_DISCOUNTER_H_
