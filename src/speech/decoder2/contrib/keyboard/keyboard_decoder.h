#ifndef SPEECH_DECODER2_CONTRIB_KEYBOARD_KEYBOARD_DECODER_H_
#define SPEECH_DECODER2_CONTRIB_KEYBOARD_KEYBOARD_DECODER_H_

#include <fst/symbol-table.h>

#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "absl/container/flat_hash_set.h"
#include "speech/decoder2/contrib/keyboard/composite_lm.h"
#include "speech/decoder2/contrib/keyboard/keyboard_decoder_graph.h"
#include "speech/decoder2/contrib/keyboard/keyboard_fst_decoder_params.pb.h"
#include "speech/decoder2/contrib/keyboard/next_key_predictor.h"
#include "speech/decoder2/contrib/keyboard/rescoring_model.h"
#include "speech/decoder2/contrib/keyboard/word_completion_interface.h"
#include "speech/decoder2/frame_stats_inspector.h"
#include "speech/decoder2/fst_search.h"
#include "speech/decoder2/keyboard_score_cache.h"
#include "speech/portable/fst/ngram_fst_state.h"

namespace speech_decoder {
namespace keyboard {

// Tells which component of the composite language model a state of the decoder graph is in.
class KeyboardDecoderGraphInfo : public DecoderGraphInfo {
 public:
  KeyboardDecoderGraphInfo(const ComposedKeyboardDecoderGraph* decoder_graph,
                           const fst::CompositeLmFst& lm);
  bool HasLmStates() const override { return true; }
  std::pair<int32_t, int32_t> ComponentStates(int32_t state) const override;
  int32_t LmSubmodel(int32_t state) const override;

 private:
  const ComposedKeyboardDecoderGraph* const decoder_graph_;
  const std::unique_ptr<const fst::CompositeLmFst> lm_;
};

// What the search did in the last frame, and in all frames since the last reset.
struct KeyboardFrameStats {
  FrameStats last;
  int32_t total_arc_hyps = 0;
  int32_t total_states = 0;
};

// Searches the words that were typed. Each decode begins with Reset, which takes the text before
// the cursor; then come the frames that the score cache knows, all at once or some at a time, and
// in between results, completions and next keys as wanted.
//
// One thread at a time.
class KeyboardDecoder {
 public:
  // What the search is built on. All but the symbols must outlive it.
  struct Parts {
    const fst::Fst<fst::StdArc>* lexicon = nullptr;
    const fst::CompositeLmFst* lm = nullptr;
    const fst::SymbolTable* symbols = nullptr;  // of the epsilon words in the parameters
    KeyboardScoreCache* score_cache = nullptr;
    std::unique_ptr<RescoringModel> rescoring_model;           // may be null
    const fst::ExpandedFst<fst::StdArc>* extra_fst = nullptr;  // words spelt in characters, or null
    std::shared_ptr<fst::FastLogAccumulatorData> lm_sums;      // for looking ahead
    WordCompletionPredictorFactory completion_factory;
  };

  // Null, with the reason in the log, when the model or the parameters don't serve.
  static std::unique_ptr<KeyboardDecoder> Create(const FstSearchParams& params, Parts parts);

  // What has changed in the language models since the last search
  enum class Change { kNothing, kExtraFst, kAnything };

  // Takes new search parameters. A Reset is due afterwards. When this fails, everything stays as it
  // was.
  bool Initialize(const FstSearchParams& params, Change change);

  // Prepares a decode after these words, oldest first. `sentence_start`: a sentence begins before
  // them.
  void Reset(const std::vector<int32_t>& context, bool sentence_start);
  void Reset() { Reset({}, true); }

  // Searches the frames from `first` to `last`. The result is valid until the next call of this,
  // Reset or Initialize.
  std::unique_ptr<FstSearchResult> DecodeFrames(int32_t first, int32_t last);

  // Word completions and next keys for the frames searched so far.
  FramePredictions GetPredictions();

  // Empty unless the parameters ask for statistics.
  KeyboardFrameStats GetFrameStats() const;

 private:
  KeyboardDecoder(const KeyboardFstDecoderParams& params, Parts* parts);

  void TrimGraph();
  RescoringComponents* rescoring() const {
    return rescoring_model_ == nullptr ? nullptr : rescoring_model_->components();
  }

  KeyboardFstDecoderParams params_;
  ComposedKeyboardDecoderGraph decoder_graph_;
  speech::NgramFstState lm_state_;
  const KeyboardDecoderGraphInfo graph_info_;
  const std::unique_ptr<RescoringModel> rescoring_model_;
  std::unique_ptr<WordCompletionPredictorInterface> completion_predictor_;
  std::unique_ptr<NextKeyPredictor> next_key_predictor_;
  absl::flat_hash_set<int32_t> epsilon_labels_;
  KeyboardScoreCache* const score_cache_;
  std::unique_ptr<FrameStatsInspector> frame_stats_;
  FstSearch fst_search_;
  int32_t last_frame_ = 0;
};

}  // namespace keyboard
}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_CONTRIB_KEYBOARD_KEYBOARD_DECODER_H_
