#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LEARNING_VOCABULARY_STORE_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LEARNING_VOCABULARY_STORE_H_

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/mutex.h"

namespace keyboard {
namespace decoder {

class AndroidDecoderInterface;
class LanguageModelDescriptor;
class LanguageUtilsInterface;
class UserHistoryLearnerInterface;

// Knows which language models of which type are loaded and which of them hold a word. Types are
// those of LanguageModelDescriptor; a mask has bit n for type n. Thread-safe.
class VocabularyStoreInterface {
 public:
  virtual ~VocabularyStoreInterface() = default;

  // Whether any model holds the word, the user's history only if it was typed more than once. The
  // first form also looks for the word without stray accents and in lower case.
  virtual bool IsPersonalWordNormalized(std::string_view word) const = 0;
  virtual bool IsPersonalWord(std::string_view word) const = 0;
  virtual int32_t GetVocabularyMaskNormalized(std::string_view word) const = 0;
  // The types that hold any word of `text`.
  virtual int32_t GetVocabularyMask(std::string_view text) const = 0;
  virtual int32_t GetRegisteredTypes() const = 0;
  // Of the models of this type, in the order they came.
  virtual std::vector<std::string> GetPaths(int type) const = 0;
  virtual void AddDescriptor(int type, const LanguageModelDescriptor& descriptor) = 0;
  virtual void RemoveDescriptor(int type, const LanguageModelDescriptor& descriptor) = 0;
};

// Asks the decoder and the learner while it holds no lock.
class VocabularyStore : public VocabularyStoreInterface {
 public:
  // All must outlive the store.
  VocabularyStore(AndroidDecoderInterface* decoder, UserHistoryLearnerInterface* learner,
                  const LanguageUtilsInterface* language_utils);

  bool IsPersonalWordNormalized(std::string_view word) const override;
  bool IsPersonalWord(std::string_view word) const override;
  int32_t GetVocabularyMaskNormalized(std::string_view word) const override;
  int32_t GetVocabularyMask(std::string_view text) const override;
  int32_t GetRegisteredTypes() const override;
  std::vector<std::string> GetPaths(int type) const override;
  void AddDescriptor(int type, const LanguageModelDescriptor& descriptor) override;
  void RemoveDescriptor(int type, const LanguageModelDescriptor& descriptor) override;

 private:
  bool IsMoreThanTypedOnce(std::string_view word, int32_t mask) const;
  int TypeOf(const std::string& path) const REQUIRES_SHARED(mutex_);

  AndroidDecoderInterface* const decoder_;
  UserHistoryLearnerInterface* const learner_;
  const LanguageUtilsInterface* const language_utils_;

  mutable Mutex mutex_;
  // By type, none of them empty.
  std::map<int, std::vector<std::string>> paths_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LEARNING_VOCABULARY_STORE_H_
