#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_WORDS_SUBWORD_REWRITER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_WORDS_SUBWORD_REWRITER_H_

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "inputmethod/keyboard/decoder/base/caser.h"
#include "inputmethod/keyboard/decoder/fst/proto/fst-model-params.pb.h"
#include "inputmethod/keyboard/decoder/fst/words/token-binding-types.h"

namespace keyboard {
namespace decoder {

// Glues the pieces of a compound word together, one word after another.
class SubwordRewriter {
 public:
  // A null decoder is for whole words.
  explicit SubwordRewriter(std::unique_ptr<TokenBindingTypeDecoderInterface> decoder);
  virtual ~SubwordRewriter() = default;

  // Forgets the word in progress.
  virtual void Reset();

  // Appends the next piece to the text of the word. False, without a change, when it does not bind
  // to the piece before it, or when the word is complete and there was no reset.
  bool AddSubword(std::string_view piece, std::string* word);
  bool IsComplete() const { return num_pieces_ > 0 && open_type_ == 0; }
  bool IsEmpty() const { return num_pieces_ == 0; }

  const TokenBindingTypeDecoderInterface& decoder() const { return *decoder_; }

 protected:
  virtual void Append(std::string_view piece, std::string* word);

 private:
  const std::unique_ptr<const TokenBindingTypeDecoderInterface> decoder_;
  int32_t open_type_ = 0;  // how the last piece binds to the next
  int32_t num_pieces_ = 0;
};

class CompoundSubwordRewriter : public SubwordRewriter {
 public:
  explicit CompoundSubwordRewriter(std::string_view marker_characters);
};

// Rewrites compound words and decides which of their pieces begin with a capital.
//
// A rule looks at one group of pieces at a time, from the last piece to the first. The first piece
// of a group then stands for all of it before the next rule, and the last rule settles what is
// left.
class CaseModifyingCompoundSubwordRewriter : public CompoundSubwordRewriter {
 public:
  using Rules = fst::FstModelParams::CompoundCapitalizationRules;

  // A null caser is the one for most languages.
  CaseModifyingCompoundSubwordRewriter(std::string_view marker_characters, const Rules& rules,
                                       std::unique_ptr<CaserInterface> caser);

  void Reset() override;

 protected:
  void Append(std::string_view piece, std::string* word) override;

 private:
  struct Piece {
    size_t offset;  // in the word
    bool was_upper;
    bool upper;
  };

  int NumRulesToRun(std::string_view piece) const;
  void ApplyRule(int rule, std::string* word);
  void Recase(const Piece& piece, std::string* word) const;

  const Rules rules_;
  const std::unique_ptr<const CaserInterface> caser_;
  std::vector<Piece> pieces_;
  std::vector<size_t> next_start_;  // for each rule, the first piece that it has not looked at
};

// Null when the model knows whole words only, or does not know words.
std::unique_ptr<SubwordRewriter> MakeSubwordRewriter(const fst::FstModelParams& params);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_WORDS_SUBWORD_REWRITER_H_
