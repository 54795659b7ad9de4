/*
 * Carries a small set of word histories along with each trace and records them as a word lattice.
 * Extend turns a search step into a Step, moves the tokens of the previous trace over it and
 * merges the result into the trace at the destination. Steps that the lattice shows go through
 * TakeWordStep, which adds states and arcs to the construction; the rescoring subclass replaces it
 * to charge language model costs and to use model states as keys. MarkActive must reach the live
 * traces before Sweep, and CreateLattice reads the tokens of a final trace.
 */
#include "speech/decoder2/token_set_lattice_backtrace.h"

#include <algorithm>
#include <iterator>
#include <memory>

#include "base/logging.h"
#include "speech/decoder2/fst_search_options.h"
#include "speech/decoder2/fst_search_params.pb.h"
#include "speech/decoder2/internal/word_lattice_generator.h"
#include "speech/decoder2/rescoring/rescoring_components.h"

namespace speech_decoder {
namespace {

template <TokenSetLatticeBacktrace::Mode mode>
std::unique_ptr<Backtrace> Make(const FstSearchOptions& options) {
  // Without rescoring, keys are hashes of the words; with it, they are language model states.
  if (options.rescoring == nullptr) return std::make_unique<TokenSetLatticeBacktrace>(mode);
  return std::make_unique<RescoredTokenSetLatticeBacktrace>(mode, options.rescoring);
}

const bool kRegistered[] = {
    RegisterBacktrace(FstSearchParams::WORD_TOKEN_PHONEME_LATTICE,
                      &Make<TokenSetLatticeBacktrace::kPhonemes>),
    RegisterBacktrace(FstSearchParams::WORD_TOKEN_LATTICE, &Make<TokenSetLatticeBacktrace::kWords>),
};

}  // namespace

void TokenSetLatticeBacktrace::Initialize(const FstSearchParams& params) {
  // With a limit of zero Merge would leave every set empty, and the rescoring step would look at
  // the back of an empty set.
  CHECK_GT(params.num_word_tokens(), 0);
  num_word_tokens_ = params.num_word_tokens();
  excluded_words_ = {params.lattice_exclude_words().begin(), params.lattice_exclude_words().end()};
}

Trace* TokenSetLatticeBacktrace::StartTrace(int32_t /*state*/) {
  TokenTrace* const trace = traces_.New(0);
  trace->tokens.push_back({construction_.AddState(0, {}), InitialKey(), 0, {}});
  return trace;
}

Trace* TokenSetLatticeBacktrace::Extend(Trace* prev, Trace* existing, int32_t ilabel,
                                        int32_t olabel, float arc_weight, float cost,
                                        int32_t frame) {
  // The total is a difference, so every token moves by the same amount and keeps its distance from
  // the best. If the cost goes from 10 to 12.5, a token at 11 arrives at 13.5.
  const Step step = {mode_ == kWords ? olabel : ilabel, olabel, frame,
                     LatticeCosts{cost - prev->cost, arc_weight},
                     olabel != 0 && !excluded_words_.contains(olabel)};
  const TokenSet& from = static_cast<const TokenTrace*>(prev)->tokens;
  TokenSet tokens;
  if (step.has_word || mode_ == kPhonemes) {
    tokens = TakeWordStep(from, step);
  } else {
    // The tokens stay on their lattice states and only gather cost; the next arc, measured from
    // the state's costs, picks it up. An excluded word in kWords mode passes here too and gets no
    // arc.
    tokens = from;
    for (WordToken& token : tokens) {
      token.costs = token.costs + step.costs;
      token.word_graph_cost += step.costs.graph;
    }
  }

  auto* const trace = existing != nullptr ? static_cast<TokenTrace*>(existing) : traces_.New(frame);
  // Must come before the merge, after which trace->cost includes the newcomers. The back pointer
  // and labels then belong to the cheapest history.
  if (!tokens.empty() && tokens.front().costs.total < trace->cost) {
    trace->prev = prev;
    trace->ilabel = ilabel;
    trace->olabel = olabel;
  }
  trace->has_news = Merge(tokens, &trace->tokens);
  if (!trace->tokens.empty()) {
    trace->cost = trace->tokens.front().costs.total;
    trace->graph_cost = trace->tokens.front().costs.graph;
  }
  return trace;
}

bool TokenSetLatticeBacktrace::Merge(const TokenSet& newcomers, TokenSet* tokens) const {
  const TokenSet known = std::move(*tokens);
  TokenSet all;
  all.reserve(known.size() + newcomers.size());
  // Both inputs are sorted by cost, so the first token seen with a key is its cheapest. On a tie
  // std::merge takes the known token first, and a newcomer that is no better does not displace it.
  std::merge(known.begin(), known.end(), newcomers.begin(), newcomers.end(),
             std::back_inserter(all),
             [](const WordToken& a, const WordToken& b) { return a.costs.total < b.costs.total; });
  tokens->clear();
  for (const WordToken& token : all) {
    if (tokens->size() == num_word_tokens_) break;
    const auto has_same_key = [&](const WordToken& other) { return other.key == token.key; };
    if (std::none_of(tokens->begin(), tokens->end(), has_same_key)) tokens->push_back(token);
  }
  // Newcomers that all lost leave the set as it was, which is no news.
  return !std::equal(known.begin(), known.end(), tokens->begin(), tokens->end(),
                     [](const WordToken& a, const WordToken& b) {
                       return a.state == b.state && a.costs.total == b.costs.total;
                     });
}

TokenSetLatticeBacktrace::TokenSet TokenSetLatticeBacktrace::TakeWordStep(const TokenSet& from,
                                                                          const Step& step) {
  if (from.empty()) return {};
  const WordToken& best = from.front();
  const LatticeCosts costs = best.costs + step.costs;
  WordLatticeState* const state = construction_.AddState(step.frame, costs);
  // All histories meet in one new state that has the costs of the best. Each keeps its own arc, so
  // the alternatives survive in the lattice although a single token goes on.
  for (const WordToken& token : from) AddArc(token, step, token.costs + step.costs, state);
  if (!step.has_word) return {{state, best.key, best.word_graph_cost + step.costs.graph, costs}};
  // The shift makes word order count: from key 0, words 5 then 3 give 3 ^ 10 = 9, while 3 then 5
  // give 5 ^ 6 = 3. Unsigned arithmetic keeps the shift well defined when the key is negative.
  const auto key = static_cast<uint32_t>(step.olabel) ^ static_cast<uint32_t>(best.key) << 1;
  return {{state, static_cast<int32_t>(key), 0, costs}};
}

bool TokenSetLatticeBacktrace::CreateLattice(const std::vector<Trace*>& finals,
                                             fst::MutableFst<fst::StdLatticeArc>* lattice) {
  if (finals.empty()) return false;
  // Only the first final trace is read.
  const TokenSet& tokens = static_cast<const TokenTrace*>(finals.front())->tokens;
  if (tokens.empty()) return false;
  WordLatticeGenerator generator;
  for (const WordToken& token : tokens) {
    // What a token has gathered since its last lattice state has no arc yet, so it becomes the
    // final cost.
    generator.AddFinal(token.state, token.costs - token.state->costs);
  }
  return generator.Finish(lattice);
}

void TokenSetLatticeBacktrace::MarkActive(Trace* trace) {
  traces_.Mark(trace);
  // Tokens hold plain pointers to lattice states, so the states have to be kept together with the
  // trace.
  for (const WordToken& token : static_cast<const TokenTrace*>(trace)->tokens) {
    construction_.MarkActive(token.state);
  }
}

void TokenSetLatticeBacktrace::Sweep(float beam) {
  traces_.Sweep();
  construction_.Prune(beam);
}

void TokenSetLatticeBacktrace::Clear() {
  traces_.Clear();
  construction_.Clear();
}

RescoredTokenSetLatticeBacktrace::RescoredTokenSetLatticeBacktrace(
    Mode mode, const RescoringComponents* rescoring)
    : TokenSetLatticeBacktrace(mode), rescoring_(CHECK_NOTNULL(rescoring)) {
  CHECK(rescoring_->IsValid());
}

// Keys are states of the model, so the model starts over only once the traces that hold them are
// gone.
void RescoredTokenSetLatticeBacktrace::Clear() {
  TokenSetLatticeBacktrace::Clear();
  rescoring_->lm()->Reset();
}

int32_t RescoredTokenSetLatticeBacktrace::InitialKey() const {
  return rescoring_->lm()->ContextState();
}

TokenSetLatticeBacktrace::TokenSet RescoredTokenSetLatticeBacktrace::TakeWordStep(
    const TokenSet& from, const Step& step) {
  // Reached for phoneme steps without a counted word; the model has nothing to weigh, and the key
  // stays.
  if (!step.has_word) return TokenSetLatticeBacktrace::TakeWordStep(from, step);
  TokenSet tokens;
  for (const WordToken& token : from) {
    // The graph may have charged a part of the word on the way to its label.
    float graph_cost = token.word_graph_cost + step.costs.graph;
    WordToken next = {nullptr, 0, 0, token.costs};
    // The model works on the cost of the whole word and replaces it. A refused word ends this
    // history; if all are refused, the set comes back empty.
    if (!rescoring_->Rescore(token.key, step.olabel, &graph_cost, &next.key)) continue;
    // token.costs already holds the part charged earlier. With 2 charged before and 1 on this
    // step, the model sees 3; if it answers 4, this step adds 2.
    graph_cost -= token.word_graph_cost;
    next.costs = token.costs + LatticeCosts{step.costs.input() + graph_cost, graph_cost};

    const auto same = std::find_if(tokens.begin(), tokens.end(),
                                   [&](const WordToken& t) { return t.key == next.key; });
    if (same != tokens.end()) {  // both histories lead to one lattice state
      // The arc is added even if this history is the dearer one, so the lattice keeps both.
      AddArc(token, step, next.costs, same->state);
      if (!(next.costs.total < same->costs.total)) continue;
      // The cheaper history takes over the state and its costs. The old token is erased and the
      // new one inserted below, since its place in the order may change.
      next.state = same->state;
      next.state->costs = next.costs;
      tokens.erase(same);
    } else {
      if (tokens.size() == num_word_tokens()) {
        // A full set admits only a history cheaper than its worst, and no state is made for one
        // that fails. With a limit of 2 and costs 3 and 5, a newcomer at 4 replaces the 5.
        if (!(next.costs.total < tokens.back().costs.total)) continue;
        tokens.pop_back();
      }
      next.state = construction()->AddState(step.frame, next.costs);
      AddArc(token, step, next.costs, next.state);
    }
    // Keeps the set sorted, as the test against the back above, Merge and Extend rely on it.
    tokens.insert(std::upper_bound(tokens.begin(), tokens.end(), next,
                                   [](const WordToken& a, const WordToken& b) {
                                     return a.costs.total < b.costs.total;
                                   }),
                  next);
  }
  return tokens;
}

}  // namespace speech_decoder
