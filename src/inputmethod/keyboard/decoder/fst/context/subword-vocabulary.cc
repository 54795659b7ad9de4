/*
 * Spells a word through a character model and adds up what its arcs cost. Cost starts at the state
 * that the model's start backs off to, takes one arc per character and one for the separator, and
 * moves a discount cursor along the same labels. Each call moves the shared matcher, so calls must
 * not overlap.
 */
#include "inputmethod/keyboard/decoder/fst/context/subword-vocabulary.h"

#include <string>

#include "absl/strings/str_split.h"
#include "base/logging.h"
#include "base/strings.h"
#include "inputmethod/keyboard/decoder/fst/context/word-context.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace fst {

SubwordVocabulary::SubwordVocabulary(const ::fst::Fst<::fst::StdArc>* lm_fst,
                                     const ::fst::SymbolTable* unit_symbols,
                                     const WeightDiscounter* weight_discounter,
                                     int32_t separator_label)
    : matcher_(*CHECK_NOTNULL(lm_fst), ::fst::MATCH_OUTPUT),
      unit_symbols_(CHECK_NOTNULL(unit_symbols)),
      separator_label_(separator_label),
      unigram_state_(FindBackOffOfStart(*lm_fst)),
      weight_discounter_(weight_discounter) {}

bool SubwordVocabulary::IsInVocabulary(std::string_view word) {
  float cost;
  return Cost(word, &cost);
}

bool SubwordVocabulary::Cost(std::string_view word, float* cost) {
  // Without a back-off arc at the start there is nowhere to begin, and no word is known.
  if (unigram_state_ == ::fst::kNoStateId) return false;
  matcher_.SetState(unigram_state_);
  WeightDiscounter::Cursor discount(weight_discounter_);
  // The discount at the cursor's root counts before the first unit.
  float sum = discount.Value();
  const auto add_unit = [&](int64_t label) {
    // Others stand for epsilons.
    if (label <= 0 || !matcher_.Find(label)) return false;
    const ::fst::StdArc& arc = matcher_.Value();
    discount.Descend(label);
    sum += arc.weight.Value() + discount.Value();
    matcher_.SetState(arc.nextstate);
    return true;
  };
  for (const absl::string_view character :
       absl::StrSplit(Sv(word), Utf8FixedLengthDelimiter(1), absl::SkipEmpty())) {
    if (!add_unit(unit_symbols_->Find(std::string(character)))) return false;
  }
  // A mere prefix of known words fails here. `cost` is written only afterwards, so a failure
  // leaves the caller's value alone.
  if (!add_unit(separator_label_)) return false;
  *cost = sum;
  return true;
}

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard
