/*
 * Composes the lexicon with the composite language model on demand, looking ahead to push weights
 * and labels onto earlier arcs. Expanding a state enters the tuples it leads to in the state table
 * and its arcs in the cache store. When expansions are dropped, the store reports the numbers that
 * nothing leads to, and FreeAll returns them to the table. The accessors work on the composition,
 * which the constructor makes only when both models pass its checks.
 */
#include "speech/decoder2/contrib/keyboard/keyboard_decoder_graph.h"

#include <fst/compose-filter.h>
#include <fst/lookahead-filter.h>
#include <fst/lookahead-matcher.h>

#include <algorithm>
#include <vector>

#include "base/logging.h"
#include "speech/decoder2/contrib/keyboard/decoder_graph_cache_store.h"
#include "speech/decoder2/contrib/keyboard/decoder_graph_state_table.h"
#include "speech/decoder2/contrib/keyboard/keyboard_search_space.h"
#include "speech/fst/parallel/compose.h"

namespace speech_decoder {
namespace keyboard {
namespace {

using StdFst = fst::Fst<fst::StdArc>;
using Matcher = fst::LookAheadMatcher<StdFst>;
using LookAheadFilter = fst::LookAheadComposeFilter<fst::AltSequenceComposeFilter<Matcher, Matcher>,
                                                    Matcher, Matcher, fst::MATCH_BOTH>;
using Filter = fst::PushLabelsComposeFilter<
    fst::PushWeightsComposeFilter<LookAheadFilter, Matcher, Matcher, fst::MATCH_BOTH>, Matcher,
    Matcher, fst::MATCH_BOTH>;
using StateTable = DecoderGraphStateTable<Filter::FilterState>;
using Expander = fst::ComposeExpander<Filter, StateTable>;
using ComposedFst = fst::ExpanderFst<Expander, DecoderGraphCacheStore>;

// A model file chooses the table's first size; one that is larger than this still grows to what it
// needs.
constexpr int32_t kMaxTableInitSize = 1 << 20;

// Null when the lexicon cannot look ahead on its output labels.
std::unique_ptr<fst::MatcherBase<fst::StdArc>> LexiconMatcher(const StdFst& lexicon,
                                                              const MatcherFactory& factory) {
  std::unique_ptr<fst::MatcherBase<fst::StdArc>> matcher(factory.CreateMatcher(lexicon));
  // The lexicon's own matcher gets a try unless reachable labels are what the factory missed.
  // Whichever matcher comes out must both look ahead and match on output labels.
  if (matcher == nullptr && !MatcherFactory::LacksReachableLabels(lexicon)) {
    matcher.reset(lexicon.InitMatcher(fst::MATCH_OUTPUT));
  }
  if (matcher == nullptr || (matcher->Flags() & fst::kOutputLookAheadMatcher) == 0 ||
      matcher->Type(true) != fst::MATCH_OUTPUT) {
    return nullptr;
  }
  return matcher;
}

}  // namespace

// The composition and what is needed to refresh it. `fst` is declared first because start_tuple is
// initialized from its table. The tuple is a copy, since GarbageCollect(0) empties the table and
// then needs it to enter the start again.
struct ComposedKeyboardDecoderGraph::Composed {
  Composed(std::shared_ptr<ComposedFst::Impl> impl, fst::CompositeLmFstMatcher* matcher)
      : fst(std::move(impl)),
        lm_matcher(matcher),
        start_tuple(fst.expander().state_table().Tuple(fst.Start())) {}

  StateTable& state_table() const { return fst.expander().state_table(); }

  // The start of the composition keeps its number.
  void FreeAll(const std::vector<int32_t>& states) {
    for (const int32_t state : states) {
      // UpdateLastModel takes the start from fst.Start() again. If that number had gone to another
      // tuple, the graph would begin in the wrong state.
      if (state != fst.Start()) state_table().Free(state);
    }
  }

  const ComposedFst fst;
  fst::CompositeLmFstMatcher* const lm_matcher;  // owned by the filter of the composition
  const StateTable::StateTuple start_tuple;
};

ComposedKeyboardDecoderGraph::ComposedKeyboardDecoderGraph(const StdFst& lexicon,
                                                           const fst::CompositeLmFst& lm,
                                                           int32_t state_table_init_size,
                                                           const MatcherFactory& matcher_factory)
    : lexicon_(lexicon.Copy(true)) {
  auto lexicon_matcher = LexiconMatcher(*lexicon_, matcher_factory);
  if (lexicon_matcher == nullptr) {
    LOG(ERROR) << "The lexicon cannot look ahead on output labels: " << lexicon.Type();
    return;
  }
  // One comparison checks two things: the sorted bit must be set and the error bit clear. The
  // matcher for this side looks arcs up by input label.
  if (lm.Properties(fst::kILabelSorted | fst::kError, true) != fst::kILabelSorted) {
    LOG(ERROR) << "The language model is not sorted by input label";
    return;
  }
  auto* lm_matcher = new fst::CompositeLmFstMatcher(lm, fst::MATCH_INPUT);
  // The requested table size is only capped from above: 5000000 becomes 1048576, while zero or
  // less reserves nothing.
  auto impl = std::make_shared<ComposedFst::Impl>(
      lexicon, lm, new Matcher(lexicon_matcher.release()), new Matcher(lm_matcher),
      std::min(state_table_init_size, kMaxTableInitSize));
  impl->SetInputSymbols(lexicon.InputSymbols());
  impl->SetOutputSymbols(lm.OutputSymbols());
  // Like the returns above, this leaves composed_ null, here because the two sides cannot be
  // matched or the composition has no start.
  if (impl->expander().match_type() == fst::MATCH_NONE || impl->Start() == fst::kNoStateId) return;
  composed_ = std::make_unique<Composed>(std::move(impl), lm_matcher);
  start_ = composed_->fst.Start();
}

ComposedKeyboardDecoderGraph::~ComposedKeyboardDecoderGraph() = default;

std::unique_ptr<SearchSpaceBase> ComposedKeyboardDecoderGraph::CreateSearchSpace() {
  return std::make_unique<KeyboardSearchSpace>(this);
}

bool ComposedKeyboardDecoderGraph::InputLabelSorted() const {
  // With `false` nothing is computed: a property that is not known yet counts as not sorted.
  return composed_->fst.Properties(fst::kILabelSorted, false) != 0;
}

bool ComposedKeyboardDecoderGraph::IsFinal(int32_t state) const {
  return composed_->fst.Final(state) != fst::TropicalWeight::Zero();
}

bool ComposedKeyboardDecoderGraph::Final(int32_t state, float* weight) const {
  const fst::TropicalWeight final_weight = composed_->fst.Final(state);
  // Written only for a final state; otherwise the caller's value stays as it was.
  if (final_weight == fst::TropicalWeight::Zero()) return false;
  *weight = final_weight.Value();
  return true;
}

const StdFst& ComposedKeyboardDecoderGraph::fst() const { return composed_->fst; }

void ComposedKeyboardDecoderGraph::SetLmState(int32_t lm_state) {
  // Only the language model state is exchanged. If the composition starts in (0, 5) and lm_state
  // is 9, the graph starts in (0, 9) with the same filter state, under a new number if that tuple
  // has none.
  const StateTable::StateTuple& start = composed_->start_tuple;
  start_ = composed_->state_table().FindState(
      StateTable::StateTuple(start.StateId1(), lm_state, start.GetFilterState()));
}

std::pair<int32_t, int32_t> ComposedKeyboardDecoderGraph::ComponentStates(int32_t state) const {
  const StateTable::StateTuple& tuple = composed_->state_table().Tuple(state);
  return {tuple.StateId1(), tuple.StateId2()};
}

float ComposedKeyboardDecoderGraph::PushedWeight(int32_t state) const {
  const auto& filter_state = composed_->state_table().Tuple(state).GetFilterState();
  // The filter state is nested like the filters: the outer pair holds the weight filter's state
  // and the pushed label, the inner one the look-ahead filter's state and the pushed weight.
  return filter_state.GetState1().GetState2().GetWeight().Value();
}

int32_t ComposedKeyboardDecoderGraph::PushedLabel(int32_t state) const {
  // This is kNoLabel when no label has been pushed ahead.
  return composed_->state_table().Tuple(state).GetFilterState().GetState2().GetState();
}

void ComposedKeyboardDecoderGraph::ExpandFirst(int32_t num_states) {
  // NumArcs is called for its side effect, the expansion. That adds states, so the bound is read
  // afresh each time: a lone start state with three new successors raises it to 4. Numbers below
  // NumStates() are sure to be in use only while none has been freed, as in a new graph.
  for (int32_t state = 0; state < std::min(num_states, NumStates()); ++state) {
    composed_->fst.NumArcs(state);
  }
}

int32_t ComposedKeyboardDecoderGraph::NumStates() const { return composed_->state_table().Size(); }

int64_t ComposedKeyboardDecoderGraph::MemoryUsage() const {
  return composed_->fst.cache().MemoryUsage();
}

void ComposedKeyboardDecoderGraph::GarbageCollect(int64_t limit) {
  DecoderGraphCacheStore& cache = composed_->fst.cache();
  StateTable& table = composed_->state_table();
  // Clear reports no unused numbers, so the table has to be emptied along with the cache.
  if (limit == 0) {
    cache.Clear();
    table.Clear();
  }
  // On an emptied table the start tuple goes in first and so gets number 0. Otherwise it is found
  // under its old number, which FreeAll never gives away.
  start_ = table.FindState(composed_->start_tuple);
  composed_->FreeAll(cache.GC(limit));
}

void ComposedKeyboardDecoderGraph::Reset() {
  // The matchers must be rebuilt before states are expanded again, or new arcs would come from the
  // old models.
  composed_->lm_matcher->RebuildComponentMatchers();
  GarbageCollect(0);
}

// States of other models look ahead only within them, never over the way into this one.
void ComposedKeyboardDecoderGraph::UpdateLastModel() {
  const fst::CompositeLmFst& lm = composed_->lm_matcher->GetFst();
  // With the main model alone there is no added model whose states could be out of date.
  if (lm.NumComponents() == 1) return;
  composed_->lm_matcher->RebuildComponentMatchers();
  const int32_t first_state = lm.Offset(lm.NumComponents() - 1);
  // The last model has the highest state numbers, so one comparison picks its states. Those that a
  // kept state still leads to lose their arcs but not their numbers, and are expanded anew when
  // next visited.
  composed_->FreeAll(composed_->fst.cache().DropIf(
      [&](int32_t state) { return ComponentStates(state).second >= first_state; }));
  start_ = composed_->fst.Start();
}

}  // namespace keyboard
}  // namespace speech_decoder
