#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_SELECTION_SYLLABLE_HYP_ITERATOR_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_SELECTION_SYLLABLE_HYP_ITERATOR_H_

#include <fst/symbol-table.h>

#include <cstdint>
#include <string>

#include "inputmethod/keyboard/decoder/fst/proto/syllable-set.pb.h"
#include "inputmethod/keyboard/decoder/fst/result/partial-selection-generator-interface.h"

namespace keyboard {
namespace decoder {
namespace fst {

// Hands out what a syllable can be written as, one candidate at a time.
class SyllableHypIterator {
 public:
  // What was typed for the syllable, and what the candidates cost beside their own costs.
  struct Typed {
    std::string reading;
    int32_t start_frame;
    int32_t end_frame;
    int32_t end_point;
    float base_cost;
    float reading_cost;
  };

  // Everything must outlive the iterator.
  SyllableHypIterator(const SyllableInfo* syllable, const ::fst::SymbolTable* lm_symbols,
                      const UnigramCostFn* unigram_cost, Typed typed);

  bool Done() const { return index_ >= count_; }
  void Next();

  // Only while not done
  FstDecoderHypothesis Candidate() const;
  float Cost() const { return cost_ + typed_.reading_cost; }
  const Typed& typed() const { return typed_; }

 private:
  void FindCurrent();
  float UnigramCost(int32_t label) const;

  const SyllableInfo* syllable_;
  const ::fst::SymbolTable* lm_symbols_;
  const UnigramCostFn* unigram_cost_;
  Typed typed_;
  int64_t count_;
  int64_t index_ = 0;
  std::string text_;
  float cost_ = 0;
};

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_SELECTION_SYLLABLE_HYP_ITERATOR_H_
