#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_RESULT_RESULT_TRANSFORM_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_RESULT_RESULT_TRANSFORM_H_

#include <fst/symbol-table.h>
#include <fst/vector-fst.h>

#include <cstdint>
#include <string_view>

#include "inputmethod/keyboard/decoder/fst/words/bise-symbols.h"
#include "speech/portable/fst/lattice_arc.h"

namespace keyboard {
namespace decoder {

// Changes what the search found before it is cut into words.
class ResultTransformInterface {
 public:
  using Lattice = ::fst::Fst<::fst::StdLatticeArc>;
  using MutableLattice = ::fst::MutableFst<::fst::StdLatticeArc>;

  virtual ~ResultTransformInterface() = default;

  virtual void TransformLattice(const Lattice& lattice, MutableLattice* out) const = 0;
  // `path` has one path.
  virtual void TransformPath(const Lattice& path, MutableLattice* out) const = 0;
};

// The labels that a transform is written in; -1 for one that the model lacks.
struct SegmentCategoryLabels {
  int64_t begin = -1;
  int64_t end = -1;
  int64_t singleton = -1;
  int64_t rho = -1;  // any other segment
};

// For models of word segments: puts the end-of-word label where a word ends.
class BiseResultTransform : public ResultTransformInterface {
 public:
  // The segment symbols must outlive this object; the word symbols are read and the FST is copied.
  BiseResultTransform(const ::fst::SymbolTable* word_symbols, const fst::BiseSymbols* bise_symbols,
                      const ::fst::Fst<::fst::StdArc>& transform_fst,
                      std::string_view end_of_word_symbol);

  void TransformLattice(const Lattice& lattice, MutableLattice* out) const override;
  void TransformPath(const Lattice& path, MutableLattice* out) const override;

 private:
  ::fst::VectorFst<::fst::StdLatticeArc> transform_;
  const fst::BiseSymbols* const bise_symbols_;
  const SegmentCategoryLabels categories_;
  const int64_t end_of_word_label_;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_RESULT_RESULT_TRANSFORM_H_
