#ifndef INPUTMETHOD_KEYBOARD_DECODER_LM_DYNAMIC_TWIDDLER_TOKENIZER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_LM_DYNAMIC_TWIDDLER_TOKENIZER_H_

#include <cstdint>
#include <string_view>
#include <vector>

namespace keyboard {
namespace decoder {

class Ngram;

namespace lm {
namespace twiddler {

// Cuts the phrases that the twiddler learns into tokens, and these into the n-grams that it counts.
class TwiddlerTokenizer {
 public:
  // Views into the text: what stands between spaces, and each punctuation mark by itself.
  std::vector<std::string_view> Tokenize(std::string_view text) const;

  // An n-gram for every word, with at most max_ngram_order - 1 words of context. Punctuation cuts
  // the context.
  void TokenizeCandidate(std::string_view text, int64_t timestamp, int max_ngram_order,
                         std::vector<Ngram>* ngrams) const;
};

}  // namespace twiddler
}  // namespace lm
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_LM_DYNAMIC_TWIDDLER_TOKENIZER_H_
