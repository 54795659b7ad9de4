#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_MODEL_WORDS_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_MODEL_WORDS_H_

#include <memory>
#include <optional>
#include <string_view>

#include "inputmethod/keyboard/decoder/fst/context/subword-segmenter.h"
#include "inputmethod/keyboard/decoder/fst/context/subword-vocabulary.h"
#include "inputmethod/keyboard/decoder/fst/context/word-context-interface.h"
#include "inputmethod/keyboard/decoder/fst/model/fst-model.h"
#include "inputmethod/keyboard/decoder/fst/words/word-features.h"
#include "speech/portable/fst/augmented_symbol_table.h"
#include "speech/portable/fst/ngram_fst_state.h"

namespace keyboard {
namespace decoder {

// One word in 20,000: some 2,000 of a language are as frequent.
constexpr float kUsualWordCost = 10;

// What one loaded model knows of words: its symbols with those of the user beside them, the text
// before the cursor, and whether and at what cost it can write a word.
//
// Belongs to one decoder. The model must outlive it.
class ModelWords {
 public:
  // Null after an ERROR line for a model whose words cannot be used.
  static std::unique_ptr<ModelWords> Create(const fst::FstModel& model);

  speech::AugmentedSymbolTable* symbols() { return &symbols_; }
  const ::fst::SymbolTable& model_symbols() const { return symbols_.GetBaseSymbols(); }
  fst::WordContextInterface* context() { return context_.get(); }
  // Writes words in the units of the model; null for models that need none.
  const SubwordSegmenter* segmenter() const { return segmenter_.get(); }

  // A word of the model itself, not one of the user's alone.
  bool IsInModel(std::string_view word) const;
  // Whether the model can write the word, alone or within a text.
  bool CanWrite(std::string_view word);
  // What the word costs without a history; nothing when the model cannot write it.
  std::optional<float> Cost(std::string_view word);
  // Whether people type the word so often that the space behind it was meant. That the user has
  // typed it says little: he may have left such a slip before.
  bool IsUsual(std::string_view word);
  // Whether some piece of the word is in no word of the language.
  bool HasUnknownPieces(std::string_view word);

 private:
  explicit ModelWords(const fst::FstModel& model);

  bool InitForModelType();
  bool IsModelLabel(int64_t label) const;

  const fst::FstModel& model_;
  speech::AugmentedSymbolTable symbols_;
  speech::NgramFstState lm_state_;
  std::unique_ptr<fst::WordContextInterface> context_;
  std::unique_ptr<const SubwordSegmenter> segmenter_;
  std::unique_ptr<fst::SubwordVocabulary> char_vocabulary_;  // for models of characters
  // The pieces of words; null for models that don't come with them.
  std::unique_ptr<const WordFeatureExtractor> piece_extractor_;
  std::unique_ptr<WordFeatureReaderInterface> piece_reader_;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_MODEL_WORDS_H_
