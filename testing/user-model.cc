/*
 * Feeds typed text to a dynamic language model and wires such a model up for rescoring without any
 * files. Teach counts the words of a text, each after all that precedes it. UserModel builds an
 * in-memory FstModel around a given lm and lets the rescoring model look at its own words, so
 * later calls of Learn work on the same object.
 */
#include "testing/user-model.h"

#include <string>
#include <vector>

#include "absl/strings/str_cat.h"
#include "absl/strings/str_split.h"
#include "base/logging.h"
#include "base/strings.h"
#include "inputmethod/keyboard/decoder/fst/words/bise-symbols.h"
#include "inputmethod/keyboard/decoder/proto/decoder-adaptation.pb.h"
#include "speech/decoder2/rescoring/rescoring_lm_params.pb.h"

namespace fixtures {
namespace {

keyboard::decoder::LanguageModelDescriptor UserHistory() {
  keyboard::decoder::LanguageModelDescriptor descriptor;
  descriptor.set_type(keyboard::decoder::LanguageModelDescriptor::USER_HISTORY);
  return descriptor;
}

}  // namespace

void Teach(std::string_view text, int times, keyboard::decoder::lm::DynamicLm* user_model) {
  std::string context;
  for (const absl::string_view word : absl::StrSplit(Sv(text), ' ')) {
    // "<S>" is never counted itself but serves as context: "<S> good night" counts "good" after
    // "<S>" and "night" after "<S> good".
    if (word != "<S>") user_model->IncrementNgram(StdSv(word), context, {times});
    absl::StrAppend(&context, context.empty() ? "" : " ", word);
  }
}

UserModel::UserModel(const fst::SymbolTable& word_symbols, const fst::Fst<fst::StdArc>& lm,
                     const keyboard::decoder::fst::FstModelParams& params)
    : word_symbols_(word_symbols), words_(UserHistory(), {}) {
  using keyboard::decoder::fst::BiseSymbols;
  model_.set_params(params);
  // The model owns a copy, so the caller keeps its own lm.
  model_.set_lm_fst(std::unique_ptr<const fst::StdFst>(lm.Copy()));
  if (params.lm_type() == keyboard::decoder::fst::BISE_LM) {
    model_.set_bise_symbols(std::make_unique<BiseSymbols>(&word_symbols_, params));
  }
  // Holds pointers to three members. They are declared before it and so are destroyed after it;
  // keep that order.
  rescoring_ = std::make_unique<keyboard::decoder::DynamicLmRescoringModel>(
      std::vector{&words_}, &word_symbols_, &model_, keyboard::decoder::DecoderAdaptationParams());
  CHECK(rescoring_->Init({}));
}

}  // namespace fixtures
