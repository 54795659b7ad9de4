#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_RESCORING_DYNAMIC_LM_RESCORING_MODEL_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_RESCORING_DYNAMIC_LM_RESCORING_MODEL_H_

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "absl/container/flat_hash_set.h"
#include "inputmethod/keyboard/decoder/proto/language-model-descriptor.pb.h"
#include "speech/decoder2/contrib/keyboard/rescoring_model.h"

namespace speech {
class AugmentedSymbolTable;
}  // namespace speech

namespace speech_decoder::keyboard {
class KeyboardRescoringLm;
}  // namespace speech_decoder::keyboard

namespace keyboard::decoder {

class DecoderAdaptationParams;

namespace fst {
class FstModel;
}  // namespace fst

namespace lm {
class DynamicLm;
}  // namespace lm

// Brings what the user has typed before into the search and into predictions: a word that the
// user's own models expect becomes cheaper.
//
// Belongs to one decoder and runs on its thread. The user's models may learn while it lives; no
// word may come or go in them while it is asked.
class DynamicLmRescoringModel : public speech_decoder::keyboard::RescoringModel {
 public:
  // How one of the user's models counts.
  struct UserModel {
    LanguageModelDescriptor::LanguageModelType type;
    std::string path;
    float oov_cost = 0;       // added for words that the main model doesn't know
    float rescore_scale = 1;  // of the user's cost in the mixed one
  };

  // Whatever is given must outlive this object. `word_symbols` are those of `model` and the words
  // added to them; an empty `adaptation` changes nothing.
  DynamicLmRescoringModel(std::vector<lm::DynamicLm*> user_models,
                          const speech::AugmentedSymbolTable* word_symbols,
                          const fst::FstModel* model, const DecoderAdaptationParams& adaptation);
  ~DynamicLmRescoringModel() override;

  // False after an ERROR line, for example without any model of the user's.
  bool Init(const speech_decoder::RescoringLmParams& params) override;
  speech_decoder::RescoringComponents* components() const override { return components_.get(); }

  void SetContext(const std::vector<int32_t>& context, bool sentence_start) override;
  int32_t ContextState(const std::vector<int32_t>& context, bool sentence_start) override;
  bool CheckContext(const std::vector<int32_t>& context, bool sentence_start) override;
  std::map<int32_t, float> PredictNextWords(const std::vector<int32_t>& context,
                                            bool sentence_start) override;

  // In the order of the constructor's, like all costs.
  const std::vector<UserModel>& user_models() const { return infos_; }

  // Whether the user's models would count the same with these parameters.
  bool IsAdaptedTo(const DecoderAdaptationParams& adaptation) const;

  // What a word costs in each of the user's models after a state of ContextState, `kNoScore` where
  // it is unknown. `main_cost` is its cost in the main model.
  std::vector<float> Costs(int32_t state, int32_t label, float main_cost) const;

  // The words of the user's models that the word symbols lack, "<S>" and "<UNK>" among them.
  absl::flat_hash_set<std::string> BuildVocabulary() const;

  // Calls back with each word of each model, and whether the main model knows it.
  void ForEachDynamicWord(
      const std::function<void(std::string_view word, bool in_main_model)>& callback) const;

 private:
  std::unique_ptr<speech_decoder::keyboard::KeyboardRescoringLm> MakeLm() const;

  const std::vector<lm::DynamicLm*> lms_;
  const speech::AugmentedSymbolTable* const word_symbols_;
  const fst::FstModel* const model_;
  const std::unique_ptr<const DecoderAdaptationParams> adaptation_;
  std::vector<UserModel> infos_;
  std::unique_ptr<speech_decoder::RescoringComponents> components_;
  speech_decoder::keyboard::KeyboardRescoringLm* lm_ = nullptr;  // one of the components
};

}  // namespace keyboard::decoder

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_RESCORING_DYNAMIC_LM_RESCORING_MODEL_H_
