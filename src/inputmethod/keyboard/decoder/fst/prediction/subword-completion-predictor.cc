/*
 * Completes the last word of each search token for models whose words consist of several labels.
 * Predict cuts that word out of the token's backtrace, takes the lookahead charge off its costs
 * and hands both to the subclass's AddCompletions, which fills one heap shared by all tokens. Each
 * heap entry carries the index of its token, by which Predict finds the path again and appends
 * only the labels that are new. CompletionFactoryFor picks the subclass by the type of the
 * language model.
 */
#include "inputmethod/keyboard/decoder/fst/prediction/subword-completion-predictor.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <utility>

#include "base/logging.h"
#include "speech/decoder2/contrib/keyboard/completion_path.h"
#include "speech/decoder2/contrib/keyboard/composite_lm.h"
#include "speech/decoder2/contrib/keyboard/keyboard_decoder_graph.h"
#include "speech/decoder2/contrib/keyboard/keyboard_fst_decoder_params.pb.h"
#include "speech/decoder2/contrib/keyboard/word_completions.h"

namespace keyboard {
namespace decoder {
namespace {

using speech_decoder::BestTokens;
using speech_decoder::RescoringComponents;
using speech_decoder::Segment;
using speech_decoder::keyboard::CompletionPath;
using speech_decoder::keyboard::ComposedKeyboardDecoderGraph;
using speech_decoder::keyboard::FramePredictions;
using speech_decoder::keyboard::KeyboardFstDecoderParams;
using speech_decoder::keyboard::NbestWords;
using speech_decoder::keyboard::WordCompletion;
using speech_decoder::keyboard::WordCompletionPredictorFactory;

// Bounds the segments looked at for one token, finished and unfinished ones together.
constexpr int32_t kMaxReachableSegments = 50;

// A failed collection is only logged, and the caller goes on with the steps gathered so far.
std::vector<Segment> StepsOf(const speech_decoder::Trace* trace) {
  std::vector<Segment> steps;
  if (!CollectSegments(trace, &steps)) LOG(ERROR) << "cyclic backtrace detected";
  return steps;
}

std::vector<int32_t> Append(std::vector<int32_t> labels, const std::vector<int32_t>& more) {
  labels.insert(labels.end(), more.begin(), more.end());
  return labels;
}

float Cost(const WordCompletion& completion) {
  return completion.input_cost + completion.graph_cost;
}

}  // namespace

// Two limits apply: max_results_ is the size of the heap during the search, max_completions_ cuts
// the finished list afterwards.
PieceCompletionPredictor::PieceCompletionPredictor(const SearchParts& parts,
                                                   int32_t max_completions)
    : graph_(*CHECK_NOTNULL(parts.graph)),
      lm_(parts.lm),
      rescoring_(parts.rescoring),
      input_labels_(parts.params.word_completion_input_labels()),
      max_results_(parts.params.word_completion_max_results()),
      max_completions_(max_completions) {}

// A finished word is dropped only once another label follows it, so one that has just ended is
// still returned. With labels a, b, end, c the result is c; with a, b, end it is all three.
PieceCompletionPredictor::LabelSequence PieceCompletionPredictor::LastWord(
    const std::vector<Segment>& steps) const {
  LabelSequence word;
  for (const Segment& step : steps) {
    // Label 0 is epsilon and puts out nothing.
    if (step.olabel == 0) continue;
    if (!word.empty() && EndsWord(word.back())) word.clear();
    word.push_back(step.olabel);
  }
  return word;
}

FramePredictions PieceCompletionPredictor::Predict(const BestTokens& tokens, int32_t frame) {
  struct Path {
    size_t word_length;  // of the pieces that are there already
    CompletionPath path;
  };
  // The same word can be reached from tokens that already hold different numbers of its pieces, so
  // the length is kept for each token and not for each word.
  std::vector<Path> paths;
  Nbest nbest(max_results_);
  for (const auto& [trace, state] : tokens) {
    const std::vector<Segment> steps = StepsOf(trace);
    const LabelSequence word = LastWord(steps);
    const float charged = graph_.PushedWeight(state);
    // The charge comes off both costs, which leaves their difference, the input cost, as it was:
    // 12 and 5 with a charge of 2 become 10 and 3, still 7 apart. The index is the place that the
    // path takes in the next statement, so it must be read before the push.
    const NbestRecord costs = {trace->cost - charged, trace->graph_cost - charged,
                               static_cast<int32_t>(paths.size()), -1};
    paths.push_back({word.size(), {steps, /*append_words=*/true, input_labels_, rescoring_}});
    if (state != graph_.Start()) AddCompletions(state, word, costs, &nbest);
  }

  FramePredictions predictions;
  std::vector<WordCompletion>& completions = predictions.completions;
  while (!nbest.Empty()) {
    // Each key begins with the pieces that its token already has. Complete gets only what lies
    // behind them, so an AddCompletions that left them out would make this range wrong.
    const auto [word, costs] = nbest.PopWorst();
    const Path& path = paths[costs.token_index];
    // The user's models come in for each appended piece.
    WordCompletion completion = path.path.Complete({word.begin() + path.word_length, word.end()},
                                                   costs.cost - costs.graph_cost, costs.graph_cost);
    // Skipping empty paths also keeps the call of back() below valid.
    if (completion.path.empty()) continue;
    completion.path.back().end_frame = frame + 1;
    completions.push_back(std::move(completion));
  }
  // Rescoring can change the costs, so the order in which the heap gave up its entries may no
  // longer hold. Without it they already come worst first.
  if (rescoring_ != nullptr) {
    std::stable_sort(
        completions.begin(), completions.end(),
        [](const WordCompletion& a, const WordCompletion& b) { return Cost(a) > Cost(b); });
  }
  // The best ones are at the back, so the surplus goes from the front: of five completions with a
  // limit of three, the first two are erased.
  if (completions.size() > static_cast<size_t>(std::max(max_completions_, 0))) {
    completions.erase(completions.begin(), completions.end() - max_completions_);
  }
  return predictions;
}

WordCompletionPredictorFactory SubwordCompletionPredictor::Factory(
    const SubwordNextWordPredictor* next_words, const WeightDiscounter* discounter) {
  CHECK(next_words != nullptr);
  // The pointers are captured by value and followed only when the factory runs, hence the check
  // for null beforehand.
  return [=](const KeyboardFstDecoderParams& params, const ComposedKeyboardDecoderGraph* graph,
             const ::fst::Fst<::fst::StdArc>&, const ::fst::CompositeLmFst& lm,
             RescoringComponents* rescoring, const ::fst::ExpandedFst<::fst::StdArc>*) {
    // The constructor is private, which rules out std::make_unique.
    return std::unique_ptr<WordCompletionPredictorInterface>(
        new SubwordCompletionPredictor({params, graph, lm, rescoring}, *next_words, discounter));
  };
}

void SubwordCompletionPredictor::AddCompletions(int32_t state, const LabelSequence& word,
                                                const NbestRecord& costs, Nbest* nbest) {
  const int32_t lm_state = graph().ComponentStates(state).second;
  // There is nothing to finish without a piece or behind a finished word, and states outside the
  // main model, component 0, are left alone.
  if (word.empty() || EndsWord(word.back()) || lm().ComponentOf(lm_state) > 0) return;
  // Without a history every word may follow, not just the rest of this one.
  if (lm_state == lm().unigram_state()) return;
  // The cursor has to walk through the pieces typed so far before the predictor can go on with it.
  // Each step adds its discount to both costs: 0.5 and 0.2 raise the two by 0.7, and the input
  // cost stays the same.
  WeightDiscounter::Cursor discounts(discounter_);
  NbestRecord discounted = costs;
  for (const int32_t label : word) {
    discounts.Descend(static_cast<uint8_t>(label));
    discounted.cost += discounts.Value();
    discounted.graph_cost += discounts.Value();
  }
  next_words_.AddPredictionsFromState(lm_state, word, discounted, discounts, nbest);
}

BiseSubwordCompletionPredictor::BiseSubwordCompletionPredictor(
    const SearchParts& parts, const ::fst::Fst<::fst::StdArc>& lexicon,
    const ::fst::ExpandedFst<::fst::StdArc>* user_words, BiseSubwordNextWordPredictor* next_words,
    const fst::BiseSymbols* bise_symbols)
    : PieceCompletionPredictor(parts, parts.params.word_completion_max_to_return()),
      next_words_(*next_words),
      bise_symbols_(*bise_symbols),
      user_component_(parts.lm.FindAdditional(user_words)),
      reachable_(lexicon, parts.lm.main_lm()) {}

WordCompletionPredictorFactory BiseSubwordCompletionPredictor::Factory(
    BiseSubwordNextWordPredictor* next_words, const fst::BiseSymbols* bise_symbols) {
  CHECK(next_words != nullptr && bise_symbols != nullptr);
  return [=](const KeyboardFstDecoderParams& params, const ComposedKeyboardDecoderGraph* graph,
             const ::fst::Fst<::fst::StdArc>& lexicon, const ::fst::CompositeLmFst& lm,
             RescoringComponents* rescoring, const ::fst::ExpandedFst<::fst::StdArc>* user_words) {
    return std::unique_ptr<WordCompletionPredictorInterface>(new BiseSubwordCompletionPredictor(
        {params, graph, lm, rescoring}, lexicon, user_words, next_words, bise_symbols));
  };
}

// The lists of user words serve all tokens of one call and are dropped here, so that the next call
// reads them anew.
FramePredictions BiseSubwordCompletionPredictor::Predict(const BestTokens& tokens, int32_t frame) {
  user_words_.clear();
  return PieceCompletionPredictor::Predict(tokens, frame);
}

// A label that is no segment counts as a whole word of its own.
bool BiseSubwordCompletionPredictor::EndsWord(int32_t label) const {
  return !bise_symbols_.IsSegment(label) || bise_symbols_.IsEnd(label);
}

void BiseSubwordCompletionPredictor::AddCompletions(int32_t state, const LabelSequence& word,
                                                    const NbestRecord& costs, Nbest* nbest) {
  const auto [lexicon_state, lm_state] = graph().ComponentStates(state);
  // Of the additional models only the user's words are completed; tokens in others add nothing. A
  // user_component_ of -1 never matches, since the component is above 0 here.
  if (const int component = lm().ComponentOf(lm_state); component > 0) {
    if (component == user_component_) AddUserWords(lm_state, word, costs, nbest);
    return;
  }
  // With a label already pushed, or with every segment still within reach, the lexicon state says
  // nothing about the next segment. The word is then taken as it is or continued from the language
  // model alone.
  const bool is_between_pieces =
      graph().PushedLabel(state) >= 1 || reachable_.ReachesAll(lexicon_state);
  if (!is_between_pieces) {
    AddReachable(lexicon_state, lm_state, word, costs, nbest);
  } else if (word.empty()) {
    return;
  } else if (EndsWord(word.back())) {
    nbest->Insert(word, costs);
  } else {
    AddFromState(lm_state, word, costs, {{}, /*is_word_start=*/false}, nbest);
  }
}

void BiseSubwordCompletionPredictor::AddFromState(
    int32_t lm_state, const LabelSequence& word, const NbestRecord& costs,
    const BiseSubwordNextWordPredictor::PrefixSegments& segments, Nbest* nbest) {
  // Going on pays only while the starting cost beats the worst entry kept. A heap without capacity
  // is full and empty at once, and Top() must not be called on it.
  if (nbest->Full() && (nbest->Empty() || !(costs < nbest->Top().second))) return;
  // The predictor returns only the rest of a word, so its results need a heap of their own until
  // the pieces are put in front: behind hel, the rest lo becomes hel, lo. The costs pass through
  // with the token index that Predict needs.
  Nbest found(nbest->capacity());
  next_words_.AddPredictionsFromState(lm_state, costs, /*rescore=*/false, 0, segments, &found);
  for (const auto& [rest, found_costs] : found.BestFirst()) {
    nbest->Insert(Append(word, rest), found_costs);
  }
}

// Handles a token in the middle of a segment. Reachable segments that end a word become
// completions at once; the others are collected, so that one search continues them all.
void BiseSubwordCompletionPredictor::AddReachable(int32_t lexicon_state, int32_t lm_state,
                                                  const LabelSequence& word,
                                                  const NbestRecord& costs, Nbest* nbest) {
  NbestWords segments(kMaxReachableSegments);
  reachable_.AddReachable(lexicon_state, lm_state, costs, &segments, /*want_next_state=*/true);
  BiseSubwordNextWordPredictor::PrefixSegments unfinished;
  for (const auto& [label, segment] : segments.BestFirst()) {
    if (EndsWord(label)) {
      nbest->Insert(Append(word, {label}),
                    {segment.cost, segment.graph_cost, costs.token_index, -1});
    } else {
      // AddFromState starts from the costs of the token again, so the arc carries only the
      // difference: 6.5 for the segment and 4 for the token give 2.5.
      unfinished.arcs.emplace_back(label, label, segment.graph_cost - costs.graph_cost,
                                   segment.next_state);
    }
  }
  // Without arcs the search would go on directly behind the word and ignore what was typed of the
  // segment.
  if (!unfinished.arcs.empty()) AddFromState(lm_state, word, costs, unfinished, nbest);
}

void BiseSubwordCompletionPredictor::AddUserWords(int32_t lm_state, const LabelSequence& word,
                                                  const NbestRecord& costs, Nbest* nbest) {
  const auto [labels, is_new] = user_words_.try_emplace(lm_state);
  // Tokens that share a state share the list, which only the first of them has to build.
  if (is_new) {
    // The component numbers its states from 0: with an offset of 1000, state 1012 is its state 12.
    labels->second = speech_decoder::keyboard::LabelsAhead(lm().component(user_component_),
                                                           lm_state - lm().Offset(user_component_));
  }
  // All words ahead get the token's own costs, with nothing added to tell them apart.
  for (const int32_t label : labels->second) nbest->Insert(Append(word, {label}), costs);
}

WordCompletionPredictorFactory CompletionFactoryFor(const fst::FstModel& model,
                                                    NextWordPredictorInterface* next_words) {
  // A predictor of the wrong type becomes null in the cast, and the check in Factory then stops
  // the program.
  switch (model.params().lm_type()) {
    case fst::CHAR_LM:
      return SubwordCompletionPredictor::Factory(
          dynamic_cast<SubwordNextWordPredictor*>(next_words), model.weight_discounter());
    case fst::BISE_LM:
      return BiseSubwordCompletionPredictor::Factory(
          dynamic_cast<BiseSubwordNextWordPredictor*>(next_words), model.bise_symbols());
    default:
      return speech_decoder::keyboard::MakeWordCompletionPredictor;
  }
}

}  // namespace decoder
}  // namespace keyboard
