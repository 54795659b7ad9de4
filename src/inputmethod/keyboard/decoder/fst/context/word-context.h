#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_CONTEXT_WORD_CONTEXT_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_CONTEXT_WORD_CONTEXT_H_

#include <fst/fst.h>
#include <fst/matcher.h>
#include <fst/symbol-table.h>
#include <fst/vector-fst.h>

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "inputmethod/keyboard/decoder/base/caser.h"
#include "inputmethod/keyboard/decoder/fst/context/word-context-interface.h"

namespace keyboard {
namespace decoder {
namespace fst {

class FstModelParams;

// Where the back-off arc of the language model's start state leads; -1 when there is none.
// Character and segment contexts can't be had without it.
int32_t FindBackOffOfStart(const ::fst::Fst<::fst::StdArc>& lm);

// The context for models of whole words. A first word may stand for its lower-case form. The labels
// begin after the last unknown word.
class LmWordContext : public WordContextInterface {
 public:
  // The symbol table must outlive the context; a null caser is the one for most languages.
  LmWordContext(const ::fst::SymbolTable* word_symbols, const ::fst::Fst<::fst::StdArc>& lm,
                std::unique_ptr<CaserInterface> caser);

  void SetText(std::string_view text) override;
  const std::vector<int32_t>& labels() override { return labels_; }
  const ::fst::StdVectorFst& lattice() override;
  bool at_sentence_start() const override { return at_sentence_start_; }
  const std::string& text() const override { return text_; }

 private:
  int32_t FindLabel(const std::string& word, bool is_first);
  float UnigramCost(int32_t label);

  std::vector<int32_t> labels_;
  bool at_sentence_start_ = false;
  std::string text_;
  const ::fst::SymbolTable* const word_symbols_;
  ::fst::Matcher<::fst::Fst<::fst::StdArc>> matcher_;  // in the start state
  const std::unique_ptr<const CaserInterface> caser_;
};

// The context for models of characters: those of each word, and after them the boundary label.
class CharLmWordContext : public WordContextInterface {
 public:
  CharLmWordContext(const ::fst::SymbolTable* word_symbols, const ::fst::Fst<::fst::StdArc>& lm,
                    int32_t boundary_label, std::unique_ptr<CaserInterface> caser);

  void SetText(std::string_view text) override;
  const std::vector<int32_t>& labels() override { return labels_; }
  const ::fst::StdVectorFst& lattice() override;
  bool at_sentence_start() const override { return at_sentence_start_; }
  const std::string& text() const override { return text_; }

 private:
  std::vector<int32_t> FindLabels(const std::string& word, bool is_first);
  std::vector<int32_t> CharLabels(std::string_view word) const;
  float Cost(int32_t state, const std::vector<int32_t>& labels);

  std::vector<int32_t> labels_;
  const int32_t boundary_label_;
  bool at_sentence_start_ = false;
  std::string text_;
  const ::fst::SymbolTable* const word_symbols_;
  ::fst::Matcher<::fst::Fst<::fst::StdArc>> matcher_;
  const std::unique_ptr<const CaserInterface> caser_;
  const int32_t start_state_;
  const int32_t unigram_state_;
};

// The context for models of word segments: the likeliest way to cut the words into them.
class BiseSubwordContext : public WordContextInterface {
 public:
  enum class Mode {
    kContext,  // leaps over what has no segments
    kStrict,   // gives up on it
  };

  // The symbol table and the language model must outlive the context.
  BiseSubwordContext(Mode mode, const ::fst::SymbolTable* word_symbols,
                     const ::fst::Fst<::fst::StdArc>* lm, const FstModelParams& params,
                     std::unique_ptr<CaserInterface> caser);

  void SetText(std::string_view text) override;
  const std::vector<int32_t>& labels() override;
  const ::fst::StdVectorFst& lattice() override { return lattice_; }
  bool at_sentence_start() const override { return at_sentence_start_; }
  const std::string& text() const override { return text_; }

  // All ways to cut the words into segments; without states when there is none.
  void BuildLattice(const std::vector<std::string>& words, ::fst::StdVectorFst* lattice) const;
  // The likeliest way; no labels, at an infinite cost, when there is none. `cost` may be null.
  void ShortestLmPath(const ::fst::StdVectorFst& lattice, std::vector<int32_t>* labels,
                      float* cost) const;
  void FewestSegmentsPath(const ::fst::StdVectorFst& lattice, std::vector<int32_t>* labels) const;

 private:
  class LatticeBuilder;

  const std::string& Prefix(bool begins_word, bool ends_word) const;

  const Mode mode_;
  const std::string begin_prefix_;
  const std::string inside_prefix_;
  const std::string end_prefix_;
  const std::string singleton_prefix_;
  const int32_t max_segment_length_;  // in characters
  std::vector<int32_t> labels_;
  bool labels_computed_ = false;
  ::fst::StdVectorFst lattice_;
  bool at_sentence_start_ = false;
  std::string text_;
  const ::fst::SymbolTable* const word_symbols_;
  const ::fst::Fst<::fst::StdArc>* const lm_;
  const std::unique_ptr<const CaserInterface> caser_;
  const int32_t unigram_state_;
};

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_CONTEXT_WORD_CONTEXT_H_
