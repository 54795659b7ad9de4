#include "speech/decoder2/internal/word_lattice_generator.h"

#include <fst/determinize.h>
#include <fst/minimize.h>
#include <fst/vector-fst.h>

#include <algorithm>
#include <cstdint>
#include <tuple>

#include "absl/types/span.h"
#include "base/logging.h"
#include "speech/decoder2/fst_search_params.pb.h"
#include "speech/portable/fst/lattice_duration_arc.h"

namespace speech_decoder {
namespace {

using fst::StdLatticeArc;
using fst::StdLatticeWeight;
using speech::LatticeDurationArc;

// A way on from a state: over one arc, or with epsilon removal over any without labels and then one
// with.
struct Step {
  int32_t next;  // the number of a state, or kEnd
  int32_t ilabel;
  int32_t olabel;
  LatticeCosts costs;

  bool SameAs(const Step& other) const {
    return next == other.next && ilabel == other.ilabel && olabel == other.olabel;
  }
  friend bool operator<(const Step& a, const Step& b) {
    return std::tie(a.next, a.ilabel, a.olabel, a.costs.total) <
           std::tie(b.next, b.ilabel, b.olabel, b.costs.total);
  }
};
constexpr int32_t kEnd = -1;
constexpr int32_t kNotThere = -1;

void SetWeight(const LatticeCosts& costs, int32_t start, int32_t end, StdLatticeWeight* weight) {
  *weight = StdLatticeWeight(costs.input(), costs.graph, start, end);
}
void SetWeight(const LatticeCosts& costs, int32_t start, int32_t end,
               LatticeDurationArc::Weight* weight) {
  *weight = LatticeDurationArc::Weight(costs.input(), costs.graph, end - start);
}

// The part of a lattice under construction that lies on paths below a cost, turned forward. The
// library's own epsilon removal and pruning would take ten times as long, at every key.
class ForwardLattice {
 public:
  using Final = WordLatticeGenerator::Final;

  ForwardLattice(float limit, bool remove_epsilon)
      : limit_(limit), remove_epsilon_(remove_epsilon) {}
  ~ForwardLattice() {
    for (WordLatticeState* state : states_) state->number = -1;
  }

  // Numbers the states that lead to `last`.
  void AddStates(WordLatticeState* last);
  void FindSteps(std::vector<Final> finals);

  // By number: every state after those that lead to it.
  const std::vector<WordLatticeState*>& states() const { return states_; }
  absl::Span<const Step> StepsFrom(int32_t state) const {
    return absl::MakeSpan(steps_).subspan(ranges_[state].first, ranges_[state].second);
  }

  // kNotThere when no path begins at the start.
  int32_t Start() const;
  // Numbers in the same order for the states that steps from the start reach; kNotThere for others.
  std::vector<int32_t> RenumberFrom(int32_t start) const;

 private:
  struct Arc {
    const WordLatticeArc* arc;
    int32_t dest;
  };

  static constexpr int32_t kOpen = -2;  // a state whose predecessors are being numbered

  bool IsOnPath(const WordLatticeArc& arc, const WordLatticeState& dest) const {
    return arc.source->marked && WordLatticeSearch::PathCost(arc, dest) < limit_;
  }
  static bool ClosesCircle(const WordLatticeArc& arc, const WordLatticeState& dest);
  std::vector<std::vector<Arc>> TurnArcs() const;
  void AddStep(const WordLatticeState& from, const Step& step);
  void AddStepsOver(const WordLatticeState& from, const Arc& arc);
  void KeepBestSteps(size_t begin);

  const float limit_;
  const bool remove_epsilon_;
  std::vector<WordLatticeState*> states_;
  std::vector<Step> steps_;
  std::vector<std::pair<size_t, size_t>> ranges_;  // by state: its first step and their number
};

void ForwardLattice::AddStates(WordLatticeState* last) {
  if (last->number != -1) return;
  // Each state on the way down with the number of its arcs that were not followed yet.
  std::vector<std::pair<WordLatticeState*, size_t>> open;
  const auto enter = [&open](WordLatticeState* state) {
    state->number = kOpen;
    open.emplace_back(state, state->arcs.size());
  };
  enter(last);
  while (!open.empty()) {
    WordLatticeState* const state = open.back().first;
    if (open.back().second == 0) {
      state->number = static_cast<int32_t>(states_.size());
      states_.push_back(state);
      open.pop_back();
      continue;
    }
    const WordLatticeArc& arc = state->arcs[--open.back().second];
    if (arc.source->number == -1 && IsOnPath(arc, *state) && !ClosesCircle(arc, *state)) {
      enter(arc.source);
    }
  }
}

// Keys that are passed over take no time, so steps can lead in a circle. It is cut where a state's
// best way leads back into it: no best way may be lost.
bool ForwardLattice::ClosesCircle(const WordLatticeArc& arc, const WordLatticeState& dest) {
  constexpr int kMaxSteps = 100;  // costs that were rounded may lead round and round
  const WordLatticeState* state = arc.source;
  for (int i = 0; i < kMaxSteps && state->frame == dest.frame && !state->arcs.empty(); ++i) {
    if (state->number != -1) return state->number == kOpen;
    const auto best = std::min_element(
        state->arcs.begin(), state->arcs.end(), [](const WordLatticeArc& a, const auto& b) {
          return a.source->costs.total + a.costs.total < b.source->costs.total + b.costs.total;
        });
    state = best->source;
  }
  return false;
}

std::vector<std::vector<ForwardLattice::Arc>> ForwardLattice::TurnArcs() const {
  std::vector<std::vector<Arc>> arcs(states_.size());
  for (const WordLatticeState* state : states_) {
    for (const WordLatticeArc& arc : state->arcs) {
      // An arc from a state that comes later would close a circle of steps that take no time.
      const int32_t source = arc.source->number;
      if (source < 0 || source >= state->number || !IsOnPath(arc, *state)) continue;
      arcs[source].push_back({&arc, state->number});
    }
  }
  return arcs;
}

void ForwardLattice::FindSteps(std::vector<Final> finals) {
  std::sort(finals.begin(), finals.end(),
            [](const Final& a, const Final& b) { return a.state->number < b.state->number; });
  const std::vector<std::vector<Arc>> arcs = TurnArcs();
  ranges_.resize(states_.size());
  for (size_t s = states_.size(); s-- > 0;) {
    const WordLatticeState& state = *states_[s];
    const size_t begin = steps_.size();
    for (; !finals.empty() && finals.back().state == &state; finals.pop_back()) {
      AddStep(state, {kEnd, 0, 0, finals.back().costs});
    }
    for (const Arc& arc : arcs[s]) AddStepsOver(state, arc);
    KeepBestSteps(begin);
    ranges_[s] = {begin, steps_.size() - begin};
  }
}

void ForwardLattice::AddStepsOver(const WordLatticeState& from, const Arc& arc) {
  const int32_t ilabel = arc.arc->ilabel, olabel = arc.arc->olabel;
  if (!remove_epsilon_ || ilabel != 0 || olabel != 0) {
    AddStep(from, {arc.dest, ilabel, olabel, arc.arc->costs});
    return;
  }
  const auto [begin, count] = ranges_[arc.dest];
  for (size_t i = begin; i < begin + count; ++i) {
    Step step = steps_[i];
    step.costs = arc.arc->costs + step.costs;
    AddStep(from, step);
  }
}

void ForwardLattice::AddStep(const WordLatticeState& from, const Step& step) {
  const float rest = step.next == kEnd ? 0 : states_[step.next]->to_end;
  if (from.costs.total + step.costs.total + rest < limit_) steps_.push_back(step);
}

void ForwardLattice::KeepBestSteps(size_t begin) {
  if (steps_.size() - begin < 2) return;
  std::sort(steps_.begin() + begin, steps_.end());
  const auto same = [](const Step& a, const Step& b) { return a.SameAs(b); };
  steps_.erase(std::unique(steps_.begin() + begin, steps_.end(), same), steps_.end());
}

int32_t ForwardLattice::Start() const {
  const auto start = std::find_if(states_.begin(), states_.end(),
                                  [](const WordLatticeState* state) { return state->is_start; });
  return start == states_.end() ? kNotThere : (*start)->number;
}

std::vector<int32_t> ForwardLattice::RenumberFrom(int32_t start) const {
  std::vector<int32_t> numbers(states_.size(), kNotThere);
  numbers[start] = 0;
  int32_t num_states = 0;
  for (size_t s = 0; s < states_.size(); ++s) {
    if (numbers[s] == kNotThere) continue;
    numbers[s] = num_states++;
    for (const Step& step : StepsFrom(s)) {
      if (step.next != kEnd) numbers[step.next] = 0;
    }
  }
  return numbers;
}

template <typename Arc>
void Determinize(const WordLatticeBacktraceParams& params, const typename Arc::Weight& threshold,
                 fst::VectorFst<Arc>* lattice) {
  constexpr float kDeterminizeDelta = 1.0f / 1024;
  constexpr float kMinimizeDelta = 1e-6f;
  const fst::DeterminizeOptions<Arc> options(kDeterminizeDelta, threshold, 4 * lattice->NumStates(),
                                             0, fst::DETERMINIZE_FUNCTIONAL);
  fst::VectorFst<Arc> determinised;
  fst::Determinize(*lattice, &determinised, options);
  if (determinised.Properties(fst::kError, false) != 0) return;  // keys that stand for two words
  *lattice = std::move(determinised);
  if (params.minimize()) {
    fst::Minimize(lattice, static_cast<fst::MutableFst<Arc>*>(nullptr), kMinimizeDelta);
  }
}

}  // namespace

void WordLatticeGenerator::AddFinal(WordLatticeState* state, const LatticeCosts& costs) {
  search_.AddEnd(state, costs.total);
  best_cost_ = std::min(best_cost_, state->costs.total + costs.total);
  finals_.push_back({state, costs});
}

template <typename Arc>
bool WordLatticeGenerator::Build(float beam, bool remove_epsilon, fst::MutableFst<Arc>* lattice) {
  const float limit = best_cost_ + beam;
  search_.FindStates(limit);
  ForwardLattice forward(limit, remove_epsilon);
  for (const Final& final : finals_) forward.AddStates(final.state);
  forward.FindSteps(finals_);
  search_.Clear(/*keep_marks=*/false);

  const int32_t start = forward.Start();
  if (start == kNotThere) {
    LOG(ERROR) << "no start state found";
    return false;
  }
  const std::vector<WordLatticeState*>& states = forward.states();
  const std::vector<int32_t> numbers = forward.RenumberFrom(start);
  lattice->DeleteStates();
  lattice->AddStates(*std::max_element(numbers.begin(), numbers.end()) + 1);
  lattice->SetStart(numbers[start]);
  typename Arc::Weight weight;
  for (size_t s = 0; s < states.size(); ++s) {
    if (numbers[s] == kNotThere) continue;
    for (const Step& step : forward.StepsFrom(s)) {
      if (step.next == kEnd) {
        SetWeight(step.costs, 0, 0, &weight);
        lattice->SetFinal(numbers[s], weight);
      } else {
        SetWeight(step.costs, states[s]->frame, states[step.next]->frame, &weight);
        lattice->AddArc(numbers[s], Arc(step.ilabel, step.olabel, weight, numbers[step.next]));
      }
    }
  }
  return true;
}

bool WordLatticeGenerator::Finish(fst::MutableFst<StdLatticeArc>* lattice) {
  return Build(kImpossible, /*remove_epsilon=*/false, lattice);
}

bool WordLatticeGenerator::Finish(const WordLatticeBacktraceParams& params, float lattice_beam,
                                  fst::MutableFst<StdLatticeArc>* lattice) {
  const float beam =
      std::max(params.has_final_beam() ? params.final_beam() : lattice_beam, kMinLatticeBeam);
  const bool prune = params.remove_epsilon() || params.prune();
  const float first_beam = prune ? beam : kImpossible;
  if (params.minimize() && params.preserve_time() &&
      (params.remove_epsilon() || params.determinize())) {
    LOG(ERROR) << "Applying minimization to a DurationLatticeFst is not recommended";
  }
  if (!params.determinize()) return Build(first_beam, params.remove_epsilon(), lattice);

  if (!params.preserve_time()) {
    fst::VectorFst<StdLatticeArc> timeless;
    if (!Build(first_beam, params.remove_epsilon(), &timeless)) return false;
    Determinize(params, StdLatticeWeight(0, beam), &timeless);
    *lattice = timeless;
    return true;
  }
  // Frames would not survive the joining of arcs; durations do.
  fst::VectorFst<LatticeDurationArc> timed;
  if (!Build(first_beam, params.remove_epsilon(), &timed)) return false;
  Determinize(params, LatticeDurationArc::Weight(beam, 0, 0), &timed);
  speech::ConvertToFrames(timed, lattice);
  return true;
}

}  // namespace speech_decoder
