#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LEARNING_VOCABULARY_STORE_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LEARNING_VOCABULARY_STORE_H_

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace keyboard {
namespace decoder {

class LanguageModelDescriptor;

// Knows which language models of which type are loaded and which of them hold a word. Types are
// those of LanguageModelDescriptor; a mask has bit n for type n. Thread-safe.
class VocabularyStoreInterface {
 public:
  virtual ~VocabularyStoreInterface() = default;

  // Whether the word is the user's own: one of his models holds it, and it is not just a word that
  // he typed once. The first form also looks for the word without stray accents and in lower case.
  virtual bool IsPersonalWordNormalized(std::string_view word) const = 0;
  virtual bool IsPersonalWord(std::string_view word) const = 0;
  virtual bool IsMainModelPath(std::string_view path) const = 0;
  virtual int32_t GetVocabularyMaskNormalized(std::string_view word) const = 0;
  // The types that hold any word of `text`.
  virtual int32_t GetVocabularyMask(std::string_view text) const = 0;
  virtual int32_t GetRegisteredTypes() const = 0;
  // Of the models of this type, in the order they came.
  virtual std::vector<std::string> GetPaths(int type) const = 0;
  virtual void AddDescriptor(int type, const LanguageModelDescriptor& descriptor) = 0;
  virtual void RemoveDescriptor(int type, const LanguageModelDescriptor& descriptor) = 0;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LEARNING_VOCABULARY_STORE_H_
