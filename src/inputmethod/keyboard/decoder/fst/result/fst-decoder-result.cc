/*
 * Turns the lattice, completions and predictions of a decoder into scored hypotheses. SetLattice
 * and AddCompletions store what was found, passed through the transform if there is one;
 * GetResults then adds paths, completions and partial selections to the caller's set. That order
 * counts, because a lone best completion is added only to an empty set, and partial selections are
 * computed from what the set holds by then. Costs become negated scores, and the decoder index is
 * written in on the way out.
 */
#include "inputmethod/keyboard/decoder/fst/result/fst-decoder-result.h"

#include <fst/connect.h>
#include <fst/dfs-visit.h>
#include <fst/project.h>
#include <fst/shortest-path.h>

#include <algorithm>
#include <string>
#include <utility>

#include "absl/container/flat_hash_set.h"
#include "base/logging.h"
#include "i18n/utf8/keyboard_text.h"
#include "speech/portable/fst/nbest.h"

namespace keyboard {
namespace decoder {
namespace fst {
namespace {

using ::fst::StdLatticeArc;
using ::fst::StdLatticeWeight;
using Lattice = FstDecoderResult::Lattice;
using StateId = StdLatticeArc::StateId;

// Finds the arcs that lead back to a state on the way to them, as pairs of states.
class BackArcVisitor {
 public:
  using BackArcs = absl::flat_hash_set<std::pair<StateId, StateId>>;

  explicit BackArcVisitor(BackArcs* back_arcs) : back_arcs_(back_arcs) {}

  void InitVisit(const ::fst::Fst<StdLatticeArc>&) {}
  // True lets the depth-first search go on; false would end it early and leave back arcs unfound.
  bool InitState(StateId, StateId) { return true; }
  bool TreeArc(StateId, const StdLatticeArc&) { return true; }
  // Such an arc leads to a state that the search has entered but not finished, the state itself
  // included, so every cycle contains at least one.
  bool BackArc(StateId s, const StdLatticeArc& arc) {
    back_arcs_->emplace(s, arc.nextstate);
    return true;
  }
  bool ForwardOrCrossArc(StateId, const StdLatticeArc&) { return true; }
  void FinishState(StateId, StateId, const StdLatticeArc*) {}
  void FinishVisit() {}

 private:
  BackArcs* const back_arcs_;
};

// Without its back arcs the lattice has no cycle, and the number of its paths is finite. Connect
// then drops the states that lost their way from the start or to an end.
void RemoveCycles(Lattice* lattice) {
  BackArcVisitor::BackArcs back_arcs;
  BackArcVisitor visitor(&back_arcs);
  ::fst::DfsVisit(*lattice, &visitor);
  if (back_arcs.empty()) return;
  for (StateId s = 0; s < lattice->NumStates(); ++s) {
    std::vector<StdLatticeArc> kept;
    for (::fst::ArcIterator<Lattice> arcs(*lattice, s); !arcs.Done(); arcs.Next()) {
      if (!back_arcs.contains({s, arcs.Value().nextstate})) kept.push_back(arcs.Value());
    }
    if (kept.size() == lattice->NumArcs(s)) continue;
    // The arcs to keep were copied beforehand, since the state is emptied as a whole and filled
    // again in the old order.
    lattice->DeleteArcs(s);
    for (const StdLatticeArc& arc : kept) lattice->AddArc(s, arc);
  }
  ::fst::Connect(lattice);
}

int64_t CountArcs(const Lattice& lattice) {
  int64_t count = 0;
  for (StateId s = 0; s < lattice.NumStates(); ++s) count += lattice.NumArcs(s);
  return count;
}

void LogLattice(const Lattice& lattice) {
  Lattice best;
  ::fst::ShortestPath(lattice, &best, 1, false, false, ::fst::StdLatticeWeight::Zero(),
                      ::fst::kNoStateId, 1e-6);
  const int64_t num_arcs = CountArcs(lattice);
  const int64_t num_best = CountArcs(best);
  // Density is the number of arcs for each arc of the best path: 30 arcs with a best path of 10
  // give 3. An empty best path would divide by zero and is logged as 0.
  VLOG(2) << "Lattice: " << lattice.NumStates() << " states, " << num_arcs
          << " arcs best: " << num_best
          << " density: " << (num_best == 0 ? 0.0 : static_cast<double>(num_arcs) / num_best);
}

void LogHypothesis(const FstDecoderHypothesis& hypothesis) {
  VLOG(2) << hypothesis.text << " " << hypothesis.score() << " sm:" << hypothesis.spatial_score
          << " lm:" << hypothesis.lm_score
          << " decoder: " << static_cast<int>(hypothesis.decoder_index);
}

}  // namespace

FstDecoderResult::FstDecoderResult(const ::fst::SymbolTable& word_symbols,
                                   ResultWordGenerator* word_generator,
                                   const ResultTransformInterface* result_transform,
                                   PartialSelectionGeneratorInterface* partial_selection_generator,
                                   bool swap_word_texts)
    : word_symbols_(word_symbols.Copy()),
      word_generator_(CHECK_NOTNULL(word_generator)),
      result_transform_(result_transform),
      partial_selection_generator_(partial_selection_generator),
      swap_word_texts_(swap_word_texts) {}

void FstDecoderResult::SetLattice(const Lattice& lattice) {
  if (result_transform_ == nullptr) {
    lattice_ = lattice;
  } else {
    // The projection copies the output labels over the input labels, so that BestPathLabels, which
    // reads the input side, gives the transformed words. The input symbols have to follow the
    // labels.
    result_transform_->TransformLattice(lattice, &lattice_);
    ::fst::Project(&lattice_, ::fst::PROJECT_OUTPUT);
    lattice_.SetInputSymbols(lattice_.OutputSymbols());
  }
  // LogLattice searches for a shortest path, so it is called only when its line is really logged.
  if (VLOG_IS_ON(2)) LogLattice(lattice_);
}

void FstDecoderResult::GetResults(const ResultOptions& options, const TouchPointRange& range,
                                  FstDecoderHypothesisList* result_set) {
  VLOG(2) << "Results:";
  // An empty lattice has no start state. Completions may still exist, so only the paths are left
  // out.
  if (lattice_.Start() != ::fst::kNoStateId) AddPaths(options, result_set);
  AddCompletionHypotheses(options, result_set);
  if (options.with_partial_selections && partial_selection_generator_ != nullptr) {
    partial_selection_generator_->Reset();
    PartialSelectionRequest request;
    request.reading = options.reading;
    request.range = &range;
    // The generator sees the paths and completions added above; its own finds are merged only
    // after it has returned.
    request.hypotheses = result_set;
    result_set->Merge(partial_selection_generator_->ComputePartialSelections(request));
  }
}

void FstDecoderResult::AddPaths(const ResultOptions& options,
                                FstDecoderHypothesisList* result_set) {
  // Cycles are cut from a copy, so lattice_ stays whole for the next call.
  Lattice lattice = lattice_;
  RemoveCycles(&lattice);
  const auto nbest = ::fst::NbestFst<StdLatticeArc>::SafeCreateNbest(lattice);
  if (nbest == nullptr) {
    LOG(ERROR) << "NbestFst::SafeCreateNbest returned nullptr.";
    return;
  }
  // Counts from what the set already holds: with 5 hypotheses and max_results 20 the paths stop at
  // 25. Paths with a known text or a wrong beginning do not raise the size, so max_paths limits
  // the loop as well.
  const int64_t target =
      static_cast<int64_t>(result_set->hypotheses().size()) + options.max_results;
  Path path;
  for (int32_t i = 0; i < options.max_paths; ++i) {
    if (static_cast<int64_t>(result_set->hypotheses().size()) >= target) return;
    if (!nbest->AddNextPath(&path)) return;
    StdLatticeWeight total = StdLatticeWeight::One();
    // Summed up before the last arc is dropped, so that the weight of the end counts too.
    for (const StdLatticeArc& arc : path) total = Times(total, arc.weight);
    path.pop_back();  // stands for the end of the lattice

    std::vector<HypothesisAlignment> words = word_generator_->GenerateWords(*word_symbols_, path);
    if (words.empty()) continue;
    // Has to come before the hypothesis is built, because its constructor joins the texts.
    if (swap_word_texts_) {
      for (HypothesisAlignment& word : words) std::swap(word.text, word.second_text);
    }
    // Input costs of 3 and graph costs of 2 with an offset of 0.5 give the scores -3 and -2.5,
    // together -5.5.
    FstDecoderHypothesis hypothesis(std::move(words), -total.input_cost,
                                    -total.graph_cost - options.lm_offset,
                                    /*skip_prefix_check=*/false,
                                    /*raw_key=*/false);
    hypothesis.decoder_index = decoder_index_;
    LogHypothesis(hypothesis);
    result_set->Add(std::move(hypothesis), /*continues=*/false);
    if (i == 0) best_path_ = path;
  }
}

void FstDecoderResult::AddCompletionHypotheses(const ResultOptions& options,
                                               FstDecoderHypothesisList* result_set) const {
  // Takes a copy, so that completions_ keeps its scores and a second GetResults does not take the
  // offset off twice.
  const auto add = [&](FstDecoderHypothesis completion) {
    completion.lm_score -= options.lm_offset;
    completion.decoder_index = decoder_index_;
    result_set->Add(std::move(completion), /*continues=*/true);
  };
  if (!options.best_completion_only) {
    for (const FstDecoderHypothesis& completion : completions_) add(completion);
    return;
  }
  // Hypotheses that the caller's set held before this call count as found, too.
  if (!result_set->hypotheses().empty()) return;
  const FstDecoderHypothesis* best = nullptr;
  for (const FstDecoderHypothesis& completion : completions_) {
    // Words can be there and still join to an empty text, which must not win as the only
    // suggestion.
    if (completion.text.empty()) continue;
    if (best == nullptr || completion.score() > best->score()) best = &completion;
  }
  if (best != nullptr) add(*best);
}

void FstDecoderResult::GetPartialSelections(int32_t count, const Reading& reading,
                                            const TouchPointRange& range,
                                            const FstDecoderHypothesisList& input_set,
                                            FstDecoderHypothesisList* result_set) {
  // Without a generator the result set stays as it is. With one, the input set is only read, and
  // Merge holds the new hypotheses to the beginning and the equal texts of the result set.
  if (partial_selection_generator_ == nullptr) return;
  PartialSelectionRequest request;
  request.reading = reading;
  request.range = &range;
  request.hypotheses = &input_set;
  request.num_more = count;
  result_set->Merge(partial_selection_generator_->ComputePartialSelections(request));
}

std::vector<int32_t> FstDecoderResult::BestPathLabels() const {
  std::vector<int32_t> labels;
  for (const StdLatticeArc& arc : best_path_) {
    // Label 0 is epsilon in OpenFst, an arc without a word.
    if (arc.ilabel != 0) labels.push_back(arc.ilabel);
  }
  return labels;
}

void FstDecoderResult::AddCompletions(
    const std::vector<speech_decoder::keyboard::WordCompletion>& completions,
    float spatial_offset) {
  VLOG(2) << "Completions:";
  completions_.reserve(completions_.size() + completions.size());
  for (const speech_decoder::keyboard::WordCompletion& completion : completions) {
    Path path;
    for (const speech_decoder::Segment& segment : completion.path) {
      // The next state of 0 only fills the field; TransformPath sets real ones where it needs
      // them.
      path.emplace_back(segment.ilabel, segment.olabel,
                        StdLatticeWeight(segment.input_cost, segment.graph_cost,
                                         segment.start_frame, segment.end_frame),
                        0);
    }
    if (result_transform_ != nullptr) path = TransformPath(path);
    std::vector<HypothesisAlignment> words = word_generator_->GenerateWords(*word_symbols_, path);
    // Also keeps a promise to Add, which checks that a continuing hypothesis has an alignment.
    if (words.empty()) continue;
    // The offset is a cost: input costs of 4 and an offset of 1 give a spatial score of -5. The
    // language-model offset is left to GetResults. Repeated calls append to the earlier
    // completions.
    completions_.emplace_back(std::move(words), -(completion.input_cost + spatial_offset),
                              -completion.graph_cost, /*skip_prefix_check=*/false,
                              /*raw_key=*/false);
    LogHypothesis(completions_.back());
  }
}

// The transform works on lattices, so the path is laid out as a chain of states, transformed, and
// read back arc by arc.
FstDecoderResult::Path FstDecoderResult::TransformPath(const Path& path) const {
  Lattice linear;
  linear.SetStart(linear.AddState());
  for (StdLatticeArc arc : path) {
    // Must be read before AddState raises the count. States are numbered in order, so each arc
    // leads from the newest state to the next, and 3 arcs make 4 states.
    const StateId last = linear.NumStates() - 1;
    arc.nextstate = linear.AddState();
    linear.AddArc(last, arc);
  }
  linear.SetFinal(linear.NumStates() - 1, StdLatticeWeight::One());

  Lattice transformed;
  result_transform_->TransformPath(linear, &transformed);
  Path result;
  StateId state = transformed.Start();
  // No start state means that the transform left nothing, and the path comes back empty. Where a
  // state has several arcs, the first is followed.
  while (state != ::fst::kNoStateId && transformed.NumArcs(state) > 0) {
    if (transformed.NumArcs(state) > 1) LOG(ERROR) << "Unexpected FST structure";
    result.push_back(::fst::ArcIterator<Lattice>(transformed, state).Value());
    state = result.back().nextstate;
  }
  // A final weight of Zero marks a state that is not final. Arcs behind the last final state
  // belong to no complete path and are cut off, if need be down to an empty path.
  while (!result.empty() &&
         transformed.Final(result.back().nextstate) == StdLatticeWeight::Zero()) {
    result.pop_back();
  }
  return result;
}

void NextWordPredictionResult::SetPredictions(const WordPredictions& predictions) {
  // Each call replaces the predictions of the one before.
  predictions_.clear();
  for (const auto& [text, cost] : predictions) {
    FstDecoderHypothesis& prediction = predictions_.emplace_back();
    prediction.text = StripPrivateUseCodepoints(text);
    // The spatial score stays 0 because nothing was typed, so the cost alone ranks a prediction:
    // 2.5 becomes -2.5.
    prediction.lm_score = -cost;
  }
}

void NextWordPredictionResult::GetResults(const ResultOptions&, const TouchPointRange&,
                                          FstDecoderHypothesisList* result_set) {
  VLOG(2) << "Next word predictions: ";
  for (FstDecoderHypothesis prediction : predictions_) {
    prediction.decoder_index = decoder_index_;
    LogHypothesis(prediction);
    // Must be false: predictions have no alignment, and Add would fail its check on a continuing
    // one.
    result_set->Add(std::move(prediction), /*continues=*/false);
  }
}

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard
