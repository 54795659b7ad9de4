/*
 * Turns the tokens that survive a search into a ranked list of word completions. Predict makes two
 * passes: Collect first offers candidate words of each token to one bounded heap shared by all
 * tokens, then the heap is drained and a full path is built only for the words that stayed in it.
 * Each heap record carries its token's index, which leads back to the backtrace and to the flag
 * that says whether the word still has to be appended. The heap and the label cache are members,
 * so calls must not overlap.
 */
#include "speech/decoder2/contrib/keyboard/word_completions.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "base/logging.h"
#include "speech/decoder2/contrib/keyboard/completion_path.h"
#include "speech/decoder2/contrib/keyboard/keyboard_decoder_graph.h"
#include "speech/decoder2/contrib/keyboard/keyboard_fst_decoder_params.pb.h"

namespace speech_decoder {
namespace keyboard {
namespace {

bool IsFinal(const fst::ExpandedFst<fst::StdArc>& fst, int32_t state) {
  return fst.Final(state) != fst::TropicalWeight::Zero();
}

}  // namespace

// Walks depth first from the state with an explicit stack. The visited flags make it end on cyclic
// FSTs and expand a state once, though two arcs with the same label still give that label twice.
std::vector<int32_t> LabelsAhead(const fst::ExpandedFst<fst::StdArc>& fst, int32_t state) {
  std::vector<int32_t> labels;
  if (state == fst.Start() || IsFinal(fst, state)) return labels;
  std::vector<bool> visited(fst.NumStates());
  std::vector<int32_t> open = {state};
  visited[state] = true;
  while (!open.empty()) {
    state = open.back();
    open.pop_back();
    for (fst::ArcIterator<fst::Fst<fst::StdArc>> it(fst, state); !it.Done(); it.Next()) {
      const fst::StdArc& arc = it.Value();
      if (arc.olabel != 0) labels.push_back(arc.olabel);
      // The label of an arc into a final state is taken above, but the walk does not go on from
      // there, as what follows belongs to the next word.
      if (visited[arc.nextstate] || IsFinal(fst, arc.nextstate)) continue;
      visited[arc.nextstate] = true;
      open.push_back(arc.nextstate);
    }
  }
  return labels;
}

WordCompletionPredictor::WordCompletionPredictor(const KeyboardFstDecoderParams& params,
                                                 const ComposedKeyboardDecoderGraph* graph,
                                                 const fst::Fst<fst::StdArc>& lexicon,
                                                 const fst::CompositeLmFst& lm,
                                                 const RescoringComponents* rescoring,
                                                 const fst::ExpandedFst<fst::StdArc>* extra_fst)
    : graph_(CHECK_NOTNULL(graph)),
      rescoring_(rescoring),
      lm_(lm),
      extra_component_(lm.FindAdditional(extra_fst)),
      input_labels_(params.word_completion_input_labels()),
      reachable_(lexicon, lm.main_lm()),
      nbest_words_(params.word_completion_max_results()) {}

FramePredictions WordCompletionPredictor::Predict(const BestTokens& tokens, int32_t frame) {
  // A leftover record would hold a token index of an earlier call and pick the wrong path below.
  CHECK(nbest_words_.Empty());
  extra_labels_cache_.clear();
  std::vector<bool> append_flags(tokens.size());
  for (size_t i = 0; i < tokens.size(); ++i) append_flags[i] = Collect(tokens, i);

  FramePredictions predictions;
  std::vector<WordCompletion>& completions = predictions.completions;
  completions.reserve(nbest_words_.Size());
  // Paths are built on first use, so a token with several words in the heap has its backtrace
  // followed once, and a token with none not at all.
  std::vector<std::optional<CompletionPath>> paths(tokens.size());
  bool rescored = false;
  while (!nbest_words_.Empty()) {
    // Popping the worst first is what puts the best completion last.
    const auto [word, costs] = nbest_words_.PopWorst();
    std::optional<CompletionPath>& path = paths[costs.token_index];
    if (!path.has_value()) {
      std::vector<Segment> steps;
      if (!CollectSegments(tokens[costs.token_index].first, &steps)) {
        LOG(ERROR) << "cyclic backtrace detected";
      }
      path.emplace(steps, append_flags[costs.token_index], input_labels_, rescoring_);
    }
    // Arc weights were added to both costs alike, so their difference is still the input cost:
    // 10.5 in total with a graph cost of 4.5 gives 6.
    WordCompletion completion =
        path->Complete({word}, costs.cost - costs.graph_cost, costs.graph_cost);
    if (completion.path.empty()) continue;
    rescored |= path->append_words() && rescoring_ != nullptr;
    completion.path.back().end_frame = frame + 1;
    completions.push_back(std::move(completion));
  }
  // Rescoring can change the costs, so the heap's order no longer holds. The sort is ascending,
  // which moves the best to the front; equal costs keep their order.
  if (rescored) {
    std::stable_sort(completions.begin(), completions.end(),
                     [](const WordCompletion& a, const WordCompletion& b) {
                       return a.input_cost + a.graph_cost < b.input_cost + b.graph_cost;
                     });
  }
  return predictions;
}

// The cases are tried in a fixed order: extra FST, word already pushed, between words, inside a
// word. The result becomes the token's append flag, so it is true even if the heap took no word.
bool WordCompletionPredictor::Collect(const BestTokens& tokens, int32_t index) {
  const auto& [trace, state] = tokens[index];
  const auto [lexicon_state, lm_state] = graph_->ComponentStates(state);
  NbestRecord costs = {trace->cost, trace->graph_cost, index, -1};

  const int component = lm_.ComponentOf(lm_state);
  // Components above 0 are additional models. Only the extra FST can offer words here; with
  // extra_component_ at -1 the comparison fails for each of them.
  if (component > 0) {
    return component == extra_component_ && CollectFromExtraFst(lm_state, costs);
  }

  // Lookahead has put the only word that is left on the path.
  if (const int32_t word = graph_->PushedLabel(state); word >= 1) {
    nbest_words_.Insert(word, costs);
    return false;
  }
  // Between two words, the last one is complete.
  if (reachable_.ReachesAll(lexicon_state)) {
    // At the start state nothing was typed, so there is no last word to offer.
    if (state == graph_->Start()) return false;
    std::vector<Segment> steps;
    if (!CollectSegments(trace, &steps)) LOG(ERROR) << "cyclic backtrace detected";
    // Searching from the back skips trailing steps without an output label. A path with no label
    // at all offers nothing.
    const auto last = std::find_if(steps.rbegin(), steps.rend(),
                                   [](const Segment& step) { return step.olabel != 0; });
    if (last != steps.rend()) nbest_words_.Insert(last->olabel, costs);
    return false;
  }
  // The cost of the cheapest word ahead is charged already; each word brings its own.
  const float charged = graph_->PushedWeight(state);
  // With a cost of 10, a graph cost of 4 and 1.5 charged, 8.5 and 2.5 remain; a word of weight 2
  // then enters with 10.5 and 4.5. Without this the lookahead would be paid twice.
  costs.cost -= charged;
  costs.graph_cost -= charged;
  // Spares the lookup when the heap is full and its worst entry costs no more than this token does
  // before a word's own weight.
  if (CannotEnter(costs.cost)) return false;
  reachable_.AddReachable(lexicon_state, lm_state, costs, &nbest_words_, false);
  return true;
}

// Labels get the token's costs as they are, without the weights of the arcs ahead, so all labels
// of one token tie.
bool WordCompletionPredictor::CollectFromExtraFst(int32_t lm_state, const NbestRecord& costs) {
  if (CannotEnter(costs.cost)) return false;
  // Tokens that share a language-model state share one walk; try_emplace tells whether this is the
  // first of them.
  const auto [labels, added] = extra_labels_cache_.try_emplace(lm_state);
  if (added) {
    // The composite numbers its components' states in one range, so the offset is taken off to get
    // the FST's own number: with offset 1000, state 1007 is its state 7.
    labels->second =
        LabelsAhead(lm_.component(extra_component_), lm_state - lm_.Offset(extra_component_));
  }
  for (const int32_t label : labels->second) nbest_words_.Insert(label, costs);
  return true;
}

std::unique_ptr<WordCompletionPredictorInterface> MakeWordCompletionPredictor(
    const KeyboardFstDecoderParams& params, const ComposedKeyboardDecoderGraph* graph,
    const fst::Fst<fst::StdArc>& lexicon, const fst::CompositeLmFst& lm,
    RescoringComponents* rescoring, const fst::ExpandedFst<fst::StdArc>* extra_fst) {
  return std::make_unique<WordCompletionPredictor>(params, graph, lexicon, lm, rescoring,
                                                   extra_fst);
}

}  // namespace keyboard
}  // namespace speech_decoder
