#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_CONTEXT_SUBWORD_VOCABULARY_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_CONTEXT_SUBWORD_VOCABULARY_H_

#include <fst/fst.h>
#include <fst/matcher.h>
#include <fst/symbol-table.h>

#include <cstdint>
#include <string_view>

#include "inputmethod/keyboard/decoder/fst/words/weight-discounter.h"

namespace keyboard {
namespace decoder {
namespace fst {

// Tells for a model over characters whether it can spell a word, and at what cost.
class SubwordVocabulary {
 public:
  // `separator_label` ends a word. All pointers must outlive the vocabulary; the discounter may be
  // null.
  SubwordVocabulary(const ::fst::Fst<::fst::StdArc>* lm_fst, const ::fst::SymbolTable* unit_symbols,
                    const WeightDiscounter* weight_discounter, int32_t separator_label);

  bool IsInVocabulary(std::string_view word);
  // False, without a cost, for a word that cannot be spelt.
  bool Cost(std::string_view word, float* cost);

 private:
  ::fst::Matcher<::fst::Fst<::fst::StdArc>> matcher_;
  const ::fst::SymbolTable* const unit_symbols_;
  const int32_t separator_label_;
  const int32_t unigram_state_;
  const WeightDiscounter* const weight_discounter_;
};

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_CONTEXT_SUBWORD_VOCABULARY_H_
