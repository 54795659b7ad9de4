#ifndef TESTING_USER_MODEL_H_
#define TESTING_USER_MODEL_H_

#include <fst/fst.h>
#include <fst/symbol-table.h>

#include <memory>
#include <string_view>

#include "inputmethod/keyboard/decoder/fst/model/fst-model.h"
#include "inputmethod/keyboard/decoder/fst/rescoring/dynamic-lm-rescoring-model.h"
#include "inputmethod/keyboard/decoder/lm/dynamic/dynamic-lm.h"
#include "speech/portable/fst/augmented_symbol_table.h"

namespace fixtures {

// The user has typed this text so often, with "<S>" for the start of a sentence.
void Teach(std::string_view text, int times, keyboard::decoder::lm::DynamicLm* user_model);

// What the user has typed, in memory, as searches and predictions over a model without files see
// it. With `SmallModelParams`, a word typed n times costs -ln(n / 1000), and -ln(n / 10) after a
// word that it has always followed.
class UserModel {
 public:
  // `word_symbols` hold the words of the user, too.
  UserModel(const fst::SymbolTable& word_symbols, const fst::Fst<fst::StdArc>& lm,
            const keyboard::decoder::fst::FstModelParams& params);

  void Learn(std::string_view text, int times = 1) { Teach(text, times, &words_); }
  void Forget(std::string_view word) { words_.RemoveTerm(word); }

  keyboard::decoder::DynamicLmRescoringModel* rescoring() { return rescoring_.get(); }

 private:
  keyboard::decoder::fst::FstModel model_;
  const speech::AugmentedSymbolTable word_symbols_;
  keyboard::decoder::lm::DynamicLm words_;
  std::unique_ptr<keyboard::decoder::DynamicLmRescoringModel> rescoring_;
};

}  // namespace fixtures

#endif  // TESTING_USER_MODEL_H_
