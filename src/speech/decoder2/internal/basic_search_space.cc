/*
 * Runs a beam search that passes tokens through the decoder graph frame by frame. Reset() puts one
 * token on the start state; Update() then chooses a beam, expands the tokens into hypotheses on
 * arcs, moves these on to their next states and follows the arcs that take no key. Token costs are
 * relative to `offset_`, which grows by the best cost of the previous frame, while traces hold
 * total costs. States, hypotheses and the epsilon heap refer to each other by position, and the
 * traces they point to belong to the backtrace, which is swept from time to time. Results are read
 * from the surviving states.
 */
#include "speech/decoder2/internal/basic_search_space.h"

#include <algorithm>
#include <cmath>

#include "base/logging.h"
#include "speech/decoder2/fst_search_params.pb.h"
#include "speech/decoder2/inspector.h"
#include "speech/decoder2/search_error.h"

namespace speech_decoder {
namespace {

constexpr int32_t kMaxBuckets = 1 << 20;    // more than a beam can tell apart
constexpr size_t kMaxVisitsPerState = 100;  // on average; sound graphs need about one
constexpr int32_t kMaxNewTraces = 10000;    // since the last collection; usual words need fewer

bool CheaperTrace(const BestTokens::value_type& a, const BestTokens::value_type& b) {
  return a.first->cost < b.first->cost;
}

}  // namespace

// All checks come before the first assignment, so a refused call leaves the parameters of the
// running search as they were.
util::Status BasicSearchSpace::Initialize(const FstSearchParams& params,
                                          const SearchSpaceInputs& inputs) {
  if (inputs.epsilon_words == nullptr) {
    return SearchError("cannot initialize without epsilon_words");
  }
  if (graph_ == nullptr) return SearchError("cannot initialize without a network object");
  if (graph_->Start() < 0) return SearchError("search network is empty");
  if (params.histogram_buckets() < 1) return SearchError("histogram_buckets must be positive");
  if (params.histogram_buckets() > kMaxBuckets) return SearchError("too many histogram_buckets");
  // Written with a negation so that NaN is refused as well.
  if (!(params.histogram_scale() > 0)) return SearchError("histogram_scale must be positive");

  inputs_ = inputs;
  epsilon_words_ = inputs.epsilon_words;
  const float scale = inputs.score_cache->ParameterScale();
  VLOG(2) << "using parameter scale: " << scale;

  max_arcs_ = params.max_arcs();
  min_arcs_ = params.min_arcs();
  // Beams and penalties are costs and must follow the scale of the scores; counts such as
  // max_arcs_ do not. With a scale of 2, a beam of 10 becomes 20.
  local_beam_ = params.local_beam() * scale;
  word_pen_ = params.word_pen() * scale;
  state_pen_ = params.state_pen() * scale;
  loop_pen_ = params.loop_pen() * scale;
  next_pen_ = params.next_pen() * scale;
  activate_with_lm_ = params.activate_with_lm();
  epsilon_prune_ = params.epsilon_prune();
  require_final_ = params.require_final();
  sentence_end_label_ = params.sentence_end_label();
  garbage_collect_interval_ = params.garbage_collect_interval();
  ilabel_sorted_ = graph_->InputLabelSorted();

  inputs_.backtrace->SetLatticeBeam(params.lattice_beam() * scale);
  throttle_.Initialize(params);
  histogram_.Initialize(params.histogram_scale() * scale, params.histogram_buckets());
  // Comes after the shared members are set, so that the derived space can build on them.
  InitializeSpace(params);
  initialized_ = true;
  return util::Status();
}

void BasicSearchSpace::Reset() {
  CHECK(initialized_) << "Initialize() must be called before Reset()";
  ClearSpace();
  frame_ = 0;
  best_ = prev_best_ = offset_ = 0;
  num_arc_hyps_ = 0;
  throttle_.Reset();

  const int32_t start = graph_->Start();
  Trace* const trace = inputs_.backtrace->StartTrace(start);
  trace->cost = 0;
  ActiveState& state = FindOrAddState(start);
  state.token = {trace, 0};
  if (state.has_special_arcs) {
    // Arcs without a key can be taken before the first frame. There is no best cost to prune
    // against yet, hence the limit kImpossible.
    PushForEpsilons(&state);
    CloseFrame(kImpossible);
  }

  if (inputs_.inspector == nullptr) return;
  inputs_.inspector->Reset();
  inputs_.inspector->StartFrame(0, 0);
  FrameStats stats;
  stats.best_cost = best_ + offset_;
  ReportFrame(stats);
}

util::Status BasicSearchSpace::Update(const speech::FrameInterface& frame) {
  if (prev_best_ >= kImpossible || offset_ >= kImpossible)
    return util::Status();  // nothing survived
  frame_ = frame.index();
  if (inputs_.inspector != nullptr) inputs_.inspector->StartFrame(frame_, frame.time());

  PrepareFrame();
  FrameStats stats;
  stats.beam = ComputeBeam(&stats.beam_throttled);
  best_ = kImpossible;
  // The old hypotheses stay in hyps_ during the expansion, since the states refer to them by
  // position; the new list takes their place afterwards.
  next_hyps_.clear();
  num_arc_hyps_ = ExpandTokens(stats.beam);
  std::swap(hyps_, next_hyps_);

  // Traces made from here on end at frame_, one past the index just read. After reading frame 0
  // the stats therefore report frame 1.
  ++frame_;
  // Shifts the zero point to the last best cost, which keeps token costs small in long input. With
  // an offset of 4 and a last best of 1.5 it becomes 5.5. The cap keeps a dead search at
  // kImpossible.
  offset_ = std::min(offset_ + prev_best_, kImpossible);
  // The state penalty widens the beam for expansion and narrows this one: a beam of 10 and a
  // penalty of 1 give 11 there and 9 here. The value is fixed now, even if best_ falls further
  // while tokens are passed.
  const float threshold = best_ + (local_beam_ - state_pen_);
  AdvanceArcHyps(threshold);
  CloseFrame(threshold);
  throttle_.Record(num_arc_hyps_, static_cast<int32_t>(states_.size()));
  inputs_.backtrace->EndFrame();

  stats.garbage_collected = IsCollectionDue();
  if (inputs_.inspector != nullptr) {
    stats.best_cost = best_ + offset_;
    stats.num_arc_hyps = num_arc_hyps_;
    stats.num_states = static_cast<int32_t>(states_.size());
    stats.frame = frame_;
    ReportFrame(stats);
  }
  // Comes after the report, so inspectors see the frame before dead traces are removed.
  if (stats.garbage_collected) CollectTraces();
  prev_best_ = best_;
  return util::Status();
}

void BasicSearchSpace::FinalizeSearch() {
  if (inputs_.inspector != nullptr) inputs_.inspector->FinalizeSearch();
}

void BasicSearchSpace::ClearSpace() {
  // An entry in positions_ must not outlast its place in states_, or FindOrAddState() would read
  // beyond the emptied list.
  for (const ActiveState& state : states_) DropState(state);
  states_.clear();
  hyps_.clear();
  epsilon_heap_.clear();
  inputs_.backtrace->Clear();
  num_kept_traces_ = 0;
}

// positions_ maps a graph state to its place in states_, with -1 for none, so the lookup takes
// constant time. Adding a state may move the others: a reference got here holds until the next
// state is added.
ActiveState& BasicSearchSpace::FindOrAddState(int32_t state) {
  if (static_cast<size_t>(state) >= positions_.size()) positions_.resize(state + 1, -1);
  int32_t& position = positions_[state];
  if (position >= 0) return states_[position];
  position = static_cast<int32_t>(states_.size());
  ActiveState& added = states_.emplace_back();
  added.state = state;
  added.arcs = ArcsOf(state);
  added.has_special_arcs = HasSpecialArcs(added.arcs);
  return added;
}

absl::Span<const fst::StdArc> BasicSearchSpace::ArcsOf(int32_t state) const {
  fst::ArcIteratorData<fst::StdArc> data;
  graph_->fst().InitArcIterator(state, &data);
  // The span is good only for graphs that keep their arcs in a plain array; one that hands out an
  // iterator object instead stops the program here.
  CHECK(data.base == nullptr);
  return absl::MakeSpan(data.arcs, data.narcs);
}

bool BasicSearchSpace::HasSpecialArcs(absl::Span<const fst::StdArc> arcs) const {
  // They come first when the arcs are sorted.
  if (ilabel_sorted_) arcs = arcs.first(std::min<size_t>(arcs.size(), 1));
  return std::any_of(arcs.begin(), arcs.end(),
                     [](const fst::StdArc& arc) { return !IsKey(arc.ilabel); });
}

// Offers a token to the next state. `cost` is relative, and the backtrace gets the total: 1.5 with
// an offset of 4 makes 5.5. Extend() also gets the trace already there and may return that same
// one, so the cost is read back from the trace.
void BasicSearchSpace::PassToken(Trace* trace, float cost, const fst::StdArc& arc) {
  ActiveState& state = FindOrAddState(arc.nextstate);
  Trace* const new_trace = inputs_.backtrace->Extend(
      trace, state.token.trace, arc.ilabel, arc.olabel, arc.weight.Value(), cost + offset_, frame_);
  const float new_cost = new_trace->cost - offset_;
  const bool is_better = new_cost < state.token.cost;
  // A token that is no cheaper still has to go on if the state's own trace has gained something
  // new, or the states behind it would not hear of it. Clearing the mark stops it from being
  // passed on again without further news.
  if (!is_better && !(new_trace == state.token.trace && new_trace->has_news)) return;
  new_trace->has_news = false;
  if (is_better) {
    state.token = {new_trace, new_cost};
    best_ = std::min(best_, new_cost);
  }
  // A better token is pushed even if the state is waiting, because its old heap entry has the old
  // cost. If 3 follows 5, the entry with 3 is served and the one with 5 is skipped later.
  if (state.has_special_arcs && (is_better || !state.is_waiting)) PushForEpsilons(&state);
}

void BasicSearchSpace::PushForEpsilons(ActiveState* state) {
  state->is_waiting = true;
  // Stores the position and not the pointer, as states_ may move when it grows.
  epsilon_heap_.push_back({state->token.cost, static_cast<int32_t>(state - states_.data())});
  std::push_heap(epsilon_heap_.begin(), epsilon_heap_.end());
}

void BasicSearchSpace::CloseEpsilons(float threshold, const float* special_costs) {
  const float limit = epsilon_prune_ ? threshold : kImpossible;
  for (size_t visits = 0; !epsilon_heap_.empty(); ++visits) {
    // Without this limit a circle of negative cost would run forever. With a single state the loop
    // stops after 101 visits; the tokens found so far stay in use.
    if (visits > kMaxVisitsPerState * states_.size()) {
      LOG(ERROR) << "The graph has a circle without keys that makes paths ever cheaper";
      epsilon_heap_.clear();
      // A flag left set without a heap entry would keep later news from being pushed.
      for (ActiveState& state : states_) state.is_waiting = false;
      return;
    }
    const EpsilonEntry entry = epsilon_heap_.front();
    std::pop_heap(epsilon_heap_.begin(), epsilon_heap_.end());
    epsilon_heap_.pop_back();
    ActiveState& state = states_[entry.position];
    if (!state.is_waiting) continue;  // was here already, at a better cost
    state.is_waiting = false;
    // Copied because PassToken() may add states, which can move states_, and because an arc back
    // to this state may replace its token during the loop.
    const Token token = state.token;
    const absl::Span<const fst::StdArc> arcs = state.arcs;
    for (const fst::StdArc& arc : arcs) {
      if (IsKey(arc.ilabel)) {
        if (ilabel_sorted_) break;
        continue;
      }
      // Special labels count from 1 and their costs from 0, so label 1 pays special_costs[0].
      // Label 0 costs nothing extra.
      const float label_cost = arc.ilabel > 0 ? special_costs[arc.ilabel - 1] : 0;
      const float cost = token.cost + arc.weight.Value() + label_cost + WordPenalty(arc.olabel);
      if (cost < limit) PassToken(token.trace, cost, arc);
    }
  }
}

float BasicSearchSpace::ComputeBeam(bool* throttled) {
  const float beam = local_beam_ + state_pen_;
  // The flag tells of the throttle alone; a beam narrowed afterwards by the histogram does not set
  // it.
  const float cut = throttle_.Throttle(beam);
  *throttled = cut < beam;
  return HistogramBeam(cut);
}

// Works on the hypotheses of the previous frame, measured from their best cost. If there are few
// enough and no minimum is asked for, the histogram is not filled at all.
float BasicSearchSpace::HistogramBeam(float beam) {
  if (num_arc_hyps_ <= max_arcs_ && min_arcs_ < 1) return beam;
  histogram_.Clear();
  for (const ArcHyp& hyp : hyps_) {
    if (hyp.stay.trace != nullptr) histogram_.Add(hyp.stay.cost - prev_best_);
  }
  if (num_arc_hyps_ > max_arcs_) {
    // Not below one bucket: with many ties for the best even those would go.
    beam = std::min(beam, std::max(histogram_.Threshold(max_arcs_), histogram_.bucket_size()));
  }
  // Applied last, so the minimum wins over max_arcs_ and may even widen the beam that was passed
  // in.
  if (min_arcs_ >= 1) beam = std::max(beam, histogram_.Threshold(min_arcs_));
  return beam;
}

bool BasicSearchSpace::IsCollectionDue() const {
  const int32_t interval = garbage_collect_interval_;
  // An interval of 50 gives frames 51, 101 and so on. Frame 1 is left out, as 0 is a multiple of
  // any interval.
  if (interval > 0 && frame_ > 1 && (frame_ - 1) % interval == 0) return true;
  // Where keys make no words, everything is equally likely: until the next regular collection the
  // dead traces would take hundreds of megabytes.
  const int32_t num_new = inputs_.backtrace->NumTraces() - num_kept_traces_;
  // The limit grows with what the last collection kept: 4000 kept traces allow 10000 new ones,
  // 30000 allow 15000. This holds even when regular collections are off.
  return num_new > std::max(kMaxNewTraces, num_kept_traces_ / 2);
}

// Marks the traces that tokens, held tokens and hypotheses point to, then sweeps. A new place that
// stores a trace across frames must be marked here as well.
void BasicSearchSpace::CollectTraces() {
  Backtrace* const backtrace = inputs_.backtrace;
  for (const ActiveState& state : states_) {
    if (state.token.trace != nullptr) backtrace->MarkActive(state.token.trace);
    if (state.held.trace != nullptr) backtrace->MarkActive(state.held.trace);
  }
  for (const ArcHyp& hyp : hyps_) {
    if (hyp.stay.trace != nullptr) backtrace->MarkActive(hyp.stay.trace);
  }
  backtrace->Sweep(backtrace->lattice_beam());
  num_kept_traces_ = backtrace->NumTraces();
}

// Brings a token from an earlier frame up to the current one by a step without labels and at no
// extra cost, so that the path covers all frames.
Trace* BasicSearchSpace::CurrentTrace(const Token& token) {
  if (token.trace->frame >= frame_) return token.trace;
  return inputs_.backtrace->Extend(token.trace, nullptr, 0, 0, 0, token.cost + offset_, frame_);
}

FinalTokens BasicSearchSpace::GetFinalTokens(bool final) {
  FinalTokens result;
  Token unfinished;
  for (const ActiveState& state : states_) {
    const Token& token = state.BestToken();
    if (token.trace == nullptr) continue;
    ++result.num_active;
    float weight;
    if (graph_->Final(state.state, &weight)) {
      AddFinalToken(token, weight, final, &result);
    } else if (token.cost < unfinished.cost) {
      unfinished = token;
    }
  }

  result.has_final = !result.finals.empty();
  if (!result.has_final) {
    if (unfinished.trace != nullptr && !require_final_) {
      result.finals.push_back(unfinished.trace);
      result.best_cost = unfinished.cost + offset_;
    }
    return result;
  }
  // Joins the endings into one trace: each is extended by an empty step into the trace built so
  // far, at its own cost, so one trace then leads back to all of them.
  if (final && result.finals.size() > 1) {
    Trace* merged = nullptr;
    for (Trace* trace : result.finals) {
      merged = inputs_.backtrace->Extend(trace, merged, 0, 0, 0, trace->cost, frame_);
    }
    result.finals = {merged};
  }
  result.best_cost = result.finals.front()->cost;
  return result;
}

// When `final` is set, a weight or a sentence end label is charged through a step of its own.
// Without either no step is needed.
void BasicSearchSpace::AddFinalToken(const Token& token, float weight, bool final,
                                     FinalTokens* result) {
  Trace* trace;
  if (!final || (weight == 0 && sentence_end_label_ < 1)) {
    trace = CurrentTrace(token);
  } else {
    const float total = token.cost + offset_;
    trace = inputs_.backtrace->Extend(token.trace, nullptr, 0, sentence_end_label_, weight,
                                      total + weight, frame_);
    // Taken back from the trace, so that it matches the cost the trace ended up with.
    weight = trace->cost - total;
  }
  std::vector<Trace*>& finals = result->finals;
  finals.push_back(trace);
  if (finals.size() > 1) {
    // Only the first place is kept in order. Costs that arrive as 3.5, 2.5, 1.5 end up as 1.5,
    // 3.5, 2.5; on a tie the earlier one stays in front.
    if (!(trace->cost < finals.front()->cost)) return;
    std::swap(finals.front(), finals.back());
  }
  result->final_weight = weight;
}

BestTokens BasicSearchSpace::GetBestTokens(int32_t n, TokenFilter filter) {
  BestTokens tokens;
  // Also protects front() below, which must not be called on an empty list.
  if (n < 1) return tokens;
  for (const ActiveState& state : states_) {
    const Token& token = state.BestToken();
    if (token.trace == nullptr) continue;
    const BestTokens::value_type entry(CurrentTrace(token), state.state);
    const bool is_full = tokens.size() == static_cast<size_t>(n);
    // The heap has the most expensive token in front, so a new one must beat just that. The list
    // is returned in heap order: the worst first, the rest not sorted.
    if (is_full && !CheaperTrace(entry, tokens.front())) continue;
    if (filter != kAll && graph_->IsFinal(state.state) != (filter == kFinalOnly)) continue;
    if (is_full) {
      std::pop_heap(tokens.begin(), tokens.end(), CheaperTrace);
      tokens.pop_back();
    }
    tokens.push_back(entry);
    std::push_heap(tokens.begin(), tokens.end(), CheaperTrace);
  }
  return tokens;
}

void BasicSearchSpace::ReportFrame(const FrameStats& stats) {
  Inspector* const inspector = inputs_.inspector;
  if (inspector->WantsStates()) ReportStates(inspector);
  inspector->InspectFrameStats(stats);
  inspector->FinalizeFrame();
}

void BasicSearchSpace::ReportStates(Inspector* inspector) const {
  for (const ActiveState& state : states_) {
    inspector->InspectState(state.state);
    inspector->InspectStateHyp(state.token.cost + offset_, state.token.trace);
    if (state.held.trace != nullptr) {
      inspector->InspectStateHyp(state.held.cost + offset_, state.held.trace);
    }
    // first_hyp and num_hyps point into the current hyps_, so this walk must come after the new
    // list has been swapped in.
    for (const ArcHyp& hyp : absl::MakeSpan(hyps_).subspan(state.first_hyp, state.num_hyps)) {
      inspector->InspectArc(*hyp.arc);
      inspector->InspectToken(hyp.stay.cost + offset_, hyp.stay.trace);
    }
    if (!inspector->WantsEpsilonArcs()) continue;
    for (const fst::StdArc& arc : state.arcs) {
      if (arc.ilabel == 0) {
        inspector->InspectEpsilonArc(arc);
      } else if (ilabel_sorted_) {
        break;
      }
    }
  }
}

}  // namespace speech_decoder
