#ifndef SPEECH_DECODER2_FST_SEARCH_OPTIONS_H_
#define SPEECH_DECODER2_FST_SEARCH_OPTIONS_H_

#include <cstdint>
#include <utility>

#include "absl/container/flat_hash_set.h"
#include "base/logging.h"
#include "speech/decoder/interfaces/frame_interface.h"
#include "speech/decoder/interfaces/score_cache_interface.h"
#include "speech/decoder2/costs.h"
#include "speech/decoder2/decoder_graph.h"

namespace speech_decoder {

class DecoderGraphInfo;
class Inspector;
class ProspectiveReachability;
class RescoringComponents;

// What a search runs on. All of it must outlive the search.
struct FstSearchOptions {
  FstSearchOptions(DecoderGraph* graph, speech::ScoreCacheInterface* scores,
                   const absl::flat_hash_set<int32_t>* epsilons)
      : decoder_graph(CHECK_NOTNULL(graph)),
        epsilon_words(CHECK_NOTNULL(epsilons)),
        score_cache(CHECK_NOTNULL(scores)) {}

  DecoderGraph* decoder_graph;
  const absl::flat_hash_set<int32_t>* epsilon_words;  // output labels that do not count as words
  speech::ScoreCacheInterface* score_cache;

  Inspector* inspector = nullptr;
  RescoringComponents* rescoring = nullptr;         // for the rescored lattices
  ProspectiveReachability* reachability = nullptr;  // turns response 8 into 9
  const DecoderGraphInfo* decoder_graph_info = nullptr;
};

class DecoderFrame : public speech::FrameInterface {
 public:
  DecoderFrame(int32_t index, int64_t time) : index_(index), time_(time) {}
  int32_t index() const override { return index_; }
  int64_t time() const override { return time_; }

 private:
  const int32_t index_;
  const int64_t time_;
};

// What the search did in one frame.
struct FrameStats {
  float best_cost = kImpossible;  // the total cost of the best hypothesis
  int32_t num_arc_hyps = 0;
  int32_t num_states = 0;
  int32_t frame = 0;  // the number of frames searched so far
  bool garbage_collected = false;
  float beam = kImpossible;
  bool beam_throttled = false;
};

// Tells inspectors and the prospective backtrace what a state of the decoder graph stands for.
class DecoderGraphInfo {
 public:
  virtual ~DecoderGraphInfo() = default;
  virtual bool HasLmStates() const = 0;
  // The lexicon state and the language-model state.
  virtual std::pair<int32_t, int32_t> ComponentStates(int32_t state) const = 0;
  // The number of the language-model component that owns the state's language-model state.
  virtual int32_t LmSubmodel(int32_t state) const = 0;
};

}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_FST_SEARCH_OPTIONS_H_
