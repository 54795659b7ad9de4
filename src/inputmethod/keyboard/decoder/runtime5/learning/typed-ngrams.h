#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LEARNING_TYPED_NGRAMS_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LEARNING_TYPED_NGRAMS_H_

#include <string>
#include <tuple>
#include <vector>

namespace keyboard {
namespace decoder {

class DecodingContext;
class InputContext;
class LanguageUtilsInterface;

// A word that the user typed after others.
struct TypedNgram {
  std::string word;
  // The words before it, between spaces, as many as count. Where a sentence starts within their
  // number, "<S>" comes first.
  std::string context;
  // The first of these words, or the word itself without any, starts a sentence: the capital that
  // it may have says nothing.
  bool starts_sentence = false;

  friend bool operator<(const TypedNgram& a, const TypedNgram& b) {
    return std::tie(a.word, a.context, a.starts_sentence) <
           std::tie(b.word, b.context, b.starts_sentence);
  }
};

// What an edit did to the n-grams of a text, in reading order.
struct NgramChanges {
  std::vector<TypedNgram> removed;
  std::vector<TypedNgram> added;
};

// Compares two texts. Only the words around the edit are looked at, as far as an n-gram of
// `max_context_words` words and one more reaches; what stands in both lists has not changed.
NgramChanges FindNgramChanges(const InputContext& before, const InputContext& after,
                              int max_context_words, const LanguageUtilsInterface& language_utils,
                              const DecodingContext& decoding_context);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LEARNING_TYPED_NGRAMS_H_
