/*
 * Walks through the texts of one syllable, which come from a label sequence, a label range or a
 * set of symbols. The constructor counts them once and prepares the first; Next() moves on, and
 * FindCurrent() rebuilds text and cost for the current index. Candidate() joins these with what
 * was typed into a hypothesis. Once Done() is true, text and cost no longer describe a candidate.
 */
#include "inputmethod/keyboard/decoder/fst/selection/syllable-hyp-iterator.h"

#include <algorithm>
#include <utility>

#include "base/logging.h"
#include "i18n/utf8/keyboard_text.h"

namespace keyboard {
namespace decoder {
namespace fst {
namespace {

constexpr float kUnknownUnigramCost = 1000;  // ranks behind all that have one

// A model file may name labels that its language model lacks.
int64_t CountCandidates(const SyllableInfo& syllable, const ::fst::SymbolTable& lm_symbols) {
  // A sequence makes one text, however many labels it has.
  if (syllable.has_label_sequence()) return syllable.label_sequence().label().empty() ? 0 : 1;
  if (syllable.has_symbol_set()) return syllable.symbol_set().symbols_size();
  const LabelRange& range = syllable.label_range();
  if (!syllable.has_label_range() || range.first_label() < 0) return 0;
  // A range from 13 to 20 with 15 as the first free key gives 14 - 13 + 1 = 2. A reversed range
  // gives 0 or less, and the iterator is done at once.
  return std::min<int64_t>(range.last_label(), lm_symbols.AvailableKey() - 1) -
         range.first_label() + 1;
}

}  // namespace

SyllableHypIterator::SyllableHypIterator(const SyllableInfo* syllable,
                                         const ::fst::SymbolTable* lm_symbols,
                                         const UnigramCostFn* unigram_cost, Typed typed)
    : syllable_(syllable),
      lm_symbols_(lm_symbols),
      unigram_cost_(unigram_cost),
      typed_(std::move(typed)),
      count_(CountCandidates(*syllable, *lm_symbols)) {
  FindCurrent();
}

void SyllableHypIterator::Next() {
  CHECK(!Done());
  ++index_;
  FindCurrent();
}

void SyllableHypIterator::FindCurrent() {
  if (Done()) return;
  text_.clear();
  // Starts afresh for each candidate, so that the costs of earlier ones do not add up.
  cost_ = typed_.base_cost + syllable_->cost();
  if (syllable_->has_label_sequence()) {
    for (const int32_t label : syllable_->label_sequence().label()) {
      text_ += lm_symbols_->Find(label);
    }
  } else if (syllable_->has_label_range()) {
    const auto label = static_cast<int32_t>(syllable_->label_range().first_label() + index_);
    text_ = StripPrivateUseCodepoints(lm_symbols_->Find(label));
    cost_ += UnigramCost(label);
  } else {
    const SymbolSet& set = syllable_->symbol_set();
    text_ = set.symbols(static_cast<int>(index_));
    // A base of 1 and a step of 0.5 make the third symbol cost 2.
    cost_ += set.base_cost() + set.cost_step() * index_;
  }
}

float SyllableHypIterator::UnigramCost(int32_t label) const {
  float cost = 0;
  if ((*unigram_cost_)(label, &cost)) return cost;
  LOG(ERROR) << "Cannot find unigram weight for " << label;
  return kUnknownUnigramCost;
}

FstDecoderHypothesis SyllableHypIterator::Candidate() const {
  HypothesisAlignment word;
  word.text = text_;
  word.second_text = typed_.reading;
  word.start = typed_.start_frame;
  word.end = typed_.end_frame;
  word.spatial_cost = typed_.reading_cost;
  word.lm_cost = cost_;
  // Both scores are negated costs, so their sum is -Cost().
  FstDecoderHypothesis candidate({word}, -typed_.reading_cost, -cost_, /*skip_prefix_check=*/true,
                                 /*raw_key=*/false);
  candidate.decoder_index = 1;
  candidate.consumed_points = static_cast<uint16_t>(typed_.end_point);
  return candidate;
}

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard
