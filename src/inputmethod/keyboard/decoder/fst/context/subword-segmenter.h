#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_CONTEXT_SUBWORD_SEGMENTER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_CONTEXT_SUBWORD_SEGMENTER_H_

#include <fst/fst.h>
#include <fst/symbol-table.h>

#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include "inputmethod/keyboard/decoder/fst/context/word-context.h"
#include "inputmethod/keyboard/decoder/fst/proto/fst-model-params.pb.h"
#include "inputmethod/keyboard/decoder/fst/words/char-to-word-fst.h"

namespace keyboard {
namespace decoder {

// Writes words that are not in a model's vocabulary in the units of its language model.
class SubwordSegmenter {
 public:
  virtual ~SubwordSegmenter() = default;

  // `cost`, unless null, receives that of the word; the largest float when there is no way.
  virtual bool CanSegment(std::string_view word, float* cost) const = 0;
  // Empty when there is no way.
  virtual std::vector<int32_t> Segment(std::string_view word) const = 0;
};

// For models of word segments. Finds the fewest segments; the cost is that of the likeliest ones.
class BiseSubwordSegmenter : public SubwordSegmenter {
 public:
  // The pointers must outlive the segmenter.
  BiseSubwordSegmenter(const ::fst::SymbolTable* word_symbols, const ::fst::Fst<::fst::StdArc>* lm,
                       const fst::FstModelParams& params);

  bool CanSegment(std::string_view word, float* cost) const override;
  std::vector<int32_t> Segment(std::string_view word) const override;

 private:
  const fst::BiseSubwordContext context_;
};

// For models of words that come with a language model over characters.
class SupplementalLexiconSegmenter : public SubwordSegmenter {
 public:
  SupplementalLexiconSegmenter(const ::fst::SymbolTable* word_symbols,
                               const ::fst::Fst<::fst::StdArc>* supplemental_lm);

  bool CanSegment(std::string_view word, float* cost) const override;
  std::vector<int32_t> Segment(std::string_view word) const override;

 private:
  const CharSymbols char_symbols_;
  const ::fst::Fst<::fst::StdArc>& supplemental_lm_;
};

std::unique_ptr<SubwordSegmenter> MakeSupplementalLexiconSegmenter(
    const ::fst::SymbolTable* word_symbols, const ::fst::Fst<::fst::StdArc>* supplemental_lm);

// The units of the word, if there is a way, and the label.
std::vector<int32_t> SegmentAndAppend(const SubwordSegmenter& segmenter, std::string_view word,
                                      int32_t label);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_CONTEXT_SUBWORD_SEGMENTER_H_
