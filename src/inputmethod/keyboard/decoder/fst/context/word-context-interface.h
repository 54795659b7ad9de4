#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_CONTEXT_WORD_CONTEXT_INTERFACE_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_CONTEXT_WORD_CONTEXT_INTERFACE_H_

#include <fst/vector-fst.h>

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace keyboard {
namespace decoder {
namespace fst {

// The text before the cursor as the labels that a language model knows it by.
class WordContextInterface {
 public:
  virtual ~WordContextInterface() = default;

  // Words between blanks; "<S>" marks a sentence start, and only what follows the last one counts.
  virtual void SetText(std::string_view text) = 0;
  virtual const std::vector<int32_t>& labels() = 0;
  // All ways to cut the context into the units of the model; only some models have it.
  virtual const ::fst::VectorFst<::fst::StdArc>& lattice() = 0;
  // The labels begin right after a sentence start.
  virtual bool at_sentence_start() const = 0;
  virtual const std::string& text() const = 0;
};

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_CONTEXT_WORD_CONTEXT_INTERFACE_H_
