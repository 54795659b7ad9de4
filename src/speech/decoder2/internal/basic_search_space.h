#ifndef SPEECH_DECODER2_INTERNAL_BASIC_SEARCH_SPACE_H_
#define SPEECH_DECODER2_INTERNAL_BASIC_SEARCH_SPACE_H_

#include <fst/arc.h>

#include <cstdint>
#include <vector>

#include "absl/types/span.h"
#include "speech/decoder/common/score_histogram.h"
#include "speech/decoder2/costs.h"
#include "speech/decoder2/decoder_graph.h"
#include "speech/decoder2/fst_search_options.h"
#include "speech/decoder2/internal/beam_throttle.h"
#include "speech/decoder2/keyboard_score_cache.h"
#include "speech/decoder2/search_space.h"

namespace speech_decoder {

// A hypothesis: its history and its cost.
struct Token {
  Trace* trace = nullptr;
  float cost = kImpossible;
};

// The hypotheses on the key of one arc.
struct ArcHyp {
  const fst::StdArc* arc = nullptr;
  Token stay;     // the key was entered and may last
  Token advance;  // the key was finished in this frame; spent when the frame ends
};

// A state of the graph where the search is in this frame.
struct ActiveState {
  // The cheaper of both tokens.
  const Token& BestToken() const {
    return held.trace != nullptr && (token.trace == nullptr || held.cost < token.cost) ? held
                                                                                       : token;
  }

  int32_t state = -1;
  bool has_special_arcs = false;
  bool is_waiting = false;  // for its token to be passed through them
  int32_t first_hyp = 0;    // its arc hypotheses, in the order of the arcs
  int32_t num_hyps = 0;
  absl::Span<const fst::StdArc> arcs;
  Token token;  // arrived in this frame
  Token held;   // was here before and stayed without a key
};

// A token-passing beam search.
//
// The graph holds every text that could have been typed: an arc is a key, some arcs put out a word.
// A token is one guess at what was meant so far; it stands at a state of the graph and knows its
// cost and its history. Input comes in frames, and each frame is one round:
//   1. Tokens much dearer than the best one are dropped: the beam.
//   2. From every state that is left, a copy of the token enters the key of each arc and pays what
//      that key costs in this frame. On a key it may stay for further frames, or finish it.
//   3. Finished keys lead to the next states. Where two tokens meet, only the cheaper one goes on.
//   4. Arcs without a key (the end of a word, a key left out) are passed at once, beginning with
//   the
//      cheapest token, so that each state is settled when its turn comes.
// After the last frame the cheapest token at a final state tells the best text, and the histories
// kept beside it the others. What a key costs and which keys may be passed over is left to the
// derived class.
//
// The active states stand in one array and their arc hypotheses in another, in the same order.
// Costs are relative: the best hypothesis of the frame before counts as 0 and `offset_` holds the
// rest.
class BasicSearchSpace : public SearchSpaceBase {
 public:
  // `graph` must outlive the space.
  explicit BasicSearchSpace(DecoderGraph* graph) : graph_(graph) {}

  util::Status Initialize(const FstSearchParams& params, const SearchSpaceInputs& inputs) override;
  void Reset() override;
  util::Status Update(const speech::FrameInterface& frame) override;
  FinalTokens GetFinalTokens(bool final) override;
  BestTokens GetBestTokens(int32_t n, TokenFilter filter) override;
  void FinalizeSearch() override;

 protected:
  virtual void InitializeSpace(const FstSearchParams& params) = 0;
  virtual void PrepareFrame() = 0;

  // Moves every state that keeps a hypothesis to the front of `states_`, with its hypotheses in
  // `next_hyps_`, and drops the others. Returns the number of hypotheses.
  virtual int32_t ExpandTokens(float beam) = 0;
  // Passes the tokens that finished a key on to the next states.
  virtual void AdvanceArcHyps(float threshold) = 0;
  // Passes tokens through the arcs that take no frame.
  virtual void CloseFrame(float threshold) = 0;

  // Moves a token with this history and cost over an arc. The state at its end keeps the better
  // one.
  void PassToken(Trace* trace, float cost, const fst::StdArc& arc);
  // Passes all new tokens through epsilon and special labels; `special_costs` are those of labels 1
  // to 9.
  void CloseEpsilons(float threshold, const float* special_costs);

  float WordPenalty(int32_t olabel) const {
    return word_pen_ == 0 || olabel == 0 || epsilon_words_->contains(olabel) ? 0 : word_pen_;
  }
  static bool IsKey(int32_t ilabel) { return ilabel >= keyboard::kFirstKeyLabel; }

  void DropState(const ActiveState& state) { positions_[state.state] = -1; }
  void KeepState(const ActiveState& state, size_t position) {
    positions_[state.state] = static_cast<int32_t>(position);
    states_[position] = state;
  }

  DecoderGraph* const graph_;
  SearchSpaceInputs inputs_;

  // Parameters.
  int32_t max_arcs_ = 0;
  float local_beam_ = 0;
  float loop_pen_ = 0;
  float next_pen_ = 0;
  bool activate_with_lm_ = false;

  int32_t frame_ = 0;    // the frame being searched; from its end on the number of frames searched
  float best_ = 0;       // the cheapest hypothesis of this frame
  float prev_best_ = 0;  // and of the one before
  speech::ScoreHistogram histogram_;

  std::vector<ActiveState> states_;
  std::vector<ArcHyp> hyps_;
  std::vector<ArcHyp> next_hyps_;

 private:
  struct EpsilonEntry {
    float cost;
    int32_t position;  // in `states_`

    friend bool operator<(const EpsilonEntry& a, const EpsilonEntry& b) {
      return a.cost != b.cost ? a.cost > b.cost : a.position > b.position;  // the cheapest on top
    }
  };

  ActiveState& FindOrAddState(int32_t state);
  absl::Span<const fst::StdArc> ArcsOf(int32_t state) const;
  bool HasSpecialArcs(absl::Span<const fst::StdArc> arcs) const;
  void PushForEpsilons(ActiveState* state);

  float ComputeBeam(bool* throttled);
  float HistogramBeam(float beam);
  bool IsCollectionDue() const;
  void CollectTraces();
  void ClearSpace();

  // Brings a token that has been waiting up to the current frame.
  Trace* CurrentTrace(const Token& token);
  void AddFinalToken(const Token& token, float weight, bool final, FinalTokens* result);

  void ReportFrame(const FrameStats& stats);
  void ReportStates(Inspector* inspector) const;

  const absl::flat_hash_set<int32_t>* epsilon_words_ = nullptr;
  float word_pen_ = 0;
  float state_pen_ = 0;
  int32_t min_arcs_ = 0;
  bool epsilon_prune_ = false;
  bool require_final_ = false;
  int32_t sentence_end_label_ = 0;
  int32_t garbage_collect_interval_ = 0;
  bool ilabel_sorted_ = false;
  bool initialized_ = false;

  float offset_ = 0;  // what the costs of this frame are relative to
  int32_t num_arc_hyps_ = 0;
  int32_t num_kept_traces_ = 0;  // by the last collection
  BeamThrottle throttle_;

  std::vector<int32_t> positions_;          // in `states_`, by state of the graph; -1: not active
  std::vector<EpsilonEntry> epsilon_heap_;  // may hold states that became cheaper since
};

}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_INTERNAL_BASIC_SEARCH_SPACE_H_
