#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_FST_BAD_PHRASES_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_FST_BAD_PHRASES_H_

#include <fst/symbol-table.h>

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "inputmethod/keyboard/decoder/fst/model/fst-model.h"
#include "inputmethod/keyboard/decoder/lm/dynamic/dynamic-lm-manager.h"

namespace keyboard {
namespace decoder {

// Finds the phrases in a text that a model never offers. Words of the user's own are in none: those
// of the personal dictionary always, those from contacts and history when they are allowed.
class BadPhrasesInterface {
 public:
  virtual ~BadPhrasesInterface() = default;

  // `is_known`, one flag for each word or null, tells which words have passed elsewhere. They are
  // in no phrase. Afterwards the flags of words that pass here are set, too, and those of words in
  // a phrase are not.
  virtual bool Contains(const std::vector<std::string>& words, bool allow_user_words,
                        std::vector<bool>* is_known) const = 0;
};

// For models of whole words. The pointers must outlive the object.
class BadPhrases : public BadPhrasesInterface {
 public:
  BadPhrases(const fst::FstModel::PhraseSet* phrases, lm::DynamicLmManager* user_models,
             const ::fst::SymbolTable* word_symbols);

  bool Contains(const std::vector<std::string>& words, bool allow_user_words,
                std::vector<bool>* is_known) const override;

 private:
  const fst::FstModel::PhraseSet& phrases_;
  lm::DynamicLmManager& user_models_;
  const ::fst::SymbolTable& word_symbols_;
};

// For models that write words in smaller units. Such a phrase begins where a word does.
class SubwordBadPhrases : public BadPhrasesInterface {
 public:
  // The labels of a word with the separator behind them; the separator alone for a word that the
  // model cannot write.
  using WordSplitter = std::function<std::vector<int32_t>(std::string_view word)>;

  SubwordBadPhrases(const fst::FstModel::PhraseSet* phrases, lm::DynamicLmManager* user_models,
                    int32_t separator_label, WordSplitter splitter);

  bool Contains(const std::vector<std::string>& words, bool allow_user_words,
                std::vector<bool>* is_known) const override;

 private:
  const fst::FstModel::PhraseSet& phrases_;
  lm::DynamicLmManager& user_models_;
  const int32_t separator_label_;
  const WordSplitter splitter_;
};

// A splitter for models of characters. The symbols must outlive it.
SubwordBadPhrases::WordSplitter SplitIntoCharacters(const ::fst::SymbolTable* unit_symbols,
                                                    int32_t separator_label);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_FST_BAD_PHRASES_H_
