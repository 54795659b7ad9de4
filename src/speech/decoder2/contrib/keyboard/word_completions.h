#ifndef SPEECH_DECODER2_CONTRIB_KEYBOARD_WORD_COMPLETIONS_H_
#define SPEECH_DECODER2_CONTRIB_KEYBOARD_WORD_COMPLETIONS_H_

#include <cstdint>
#include <memory>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "speech/decoder2/contrib/keyboard/composite_lm.h"
#include "speech/decoder2/contrib/keyboard/reachable_words.h"
#include "speech/decoder2/contrib/keyboard/word_completion_interface.h"

namespace speech_decoder {
namespace keyboard {

// Proposes the words that the keys typed so far may become, by the lexicon and the language model.
// Words of `extra_fst`, an additional language model that spells them in characters, are proposed
// as the output labels it still holds.
//
// One decoder uses it, on one thread.
class WordCompletionPredictor : public WordCompletionPredictorInterface {
 public:
  // All arguments but the parameters must outlive the predictor; the last two may be null.
  WordCompletionPredictor(const KeyboardFstDecoderParams& params,
                          const ComposedKeyboardDecoderGraph* graph,
                          const fst::Fst<fst::StdArc>& lexicon, const fst::CompositeLmFst& lm,
                          const RescoringComponents* rescoring,
                          const fst::ExpandedFst<fst::StdArc>* extra_fst);

  bool IsValid() const override { return reachable_.IsValid(); }

  // The best completion comes last, or first when the user's models had a say.
  FramePredictions Predict(const BestTokens& tokens, int32_t frame) override;

 private:
  // Offers the completions of one token. True when their words are not on its path yet.
  bool Collect(const BestTokens& tokens, int32_t index);
  bool CollectFromExtraFst(int32_t lm_state, const NbestRecord& costs);
  bool CannotEnter(float cost) const {
    return nbest_words_.Full() && (nbest_words_.Empty() || cost >= nbest_words_.Top().second.cost);
  }

  const ComposedKeyboardDecoderGraph* const graph_;
  const RescoringComponents* const rescoring_;
  const fst::CompositeLmFst& lm_;
  const int extra_component_;  // the number of the extra FST in the language model; -1: none
  const bool input_labels_;
  ReachableWords reachable_;
  NbestWords nbest_words_;  // empty between two calls
  absl::flat_hash_map<int32_t, std::vector<int32_t>> extra_labels_cache_;  // by state, for one call
};

// A WordCompletionPredictorFactory.
std::unique_ptr<WordCompletionPredictorInterface> MakeWordCompletionPredictor(
    const KeyboardFstDecoderParams& params, const ComposedKeyboardDecoderGraph* graph,
    const fst::Fst<fst::StdArc>& lexicon, const fst::CompositeLmFst& lm,
    RescoringComponents* rescoring, const fst::ExpandedFst<fst::StdArc>* extra_fst);

// The output labels ahead of a state, up to the next final states; none for the start state and for
// final ones. A label may come more than once.
std::vector<int32_t> LabelsAhead(const fst::ExpandedFst<fst::StdArc>& fst, int32_t state);

}  // namespace keyboard
}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_CONTRIB_KEYBOARD_WORD_COMPLETIONS_H_
