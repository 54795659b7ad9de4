#ifndef SPEECH_DECODER2_TOKEN_SET_LATTICE_BACKTRACE_H_
#define SPEECH_DECODER2_TOKEN_SET_LATTICE_BACKTRACE_H_

#include <cstdint>
#include <vector>

#include "absl/container/flat_hash_set.h"
#include "absl/container/inlined_vector.h"
#include "speech/decoder2/backtrace.h"
#include "speech/decoder2/internal/trace_pool.h"
#include "speech/decoder2/internal/word_lattice_construction.h"

namespace speech_decoder {

class RescoringComponents;

// Keeps the best few word histories of every token, each with its place in a lattice.
class TokenSetLatticeBacktrace : public Backtrace {
 public:
  enum Mode {
    kWords,     // the lattice holds words
    kPhonemes,  // it holds every step, labelled with its input
  };

  explicit TokenSetLatticeBacktrace(Mode mode) : mode_(mode) {}

  void Initialize(const FstSearchParams& params) override;
  Trace* StartTrace(int32_t state) override;
  Trace* Extend(Trace* prev, Trace* existing, int32_t ilabel, int32_t olabel, float arc_weight,
                float cost, int32_t frame) override;
  bool CreateLattice(const std::vector<Trace*>& finals,
                     fst::MutableFst<fst::StdLatticeArc>* lattice) override;
  void MarkActive(Trace* trace) override;
  void Sweep(float beam) override;
  void Clear() override;
  int32_t NumTraces() const override { return traces_.Size(); }

 protected:
  struct WordToken {
    WordLatticeState* state;  // the last one of this history
    int32_t key;              // histories with the same key count as one
    float word_graph_cost;    // what the word that has begun has cost so far
    LatticeCosts costs;       // of the history up to the trace
  };
  using TokenSet = absl::InlinedVector<WordToken, 4>;  // the cheapest first, no key twice

  struct Step {
    int32_t label;  // for the lattice, beside the output label
    int32_t olabel;
    int32_t frame;
    LatticeCosts costs;
    bool has_word;  // that counts in the history
  };

  // The histories after a step that the lattice shows.
  virtual TokenSet TakeWordStep(const TokenSet& from, const Step& step);

  // What the history before the first word is known by.
  virtual int32_t InitialKey() const { return 0; }

  // Leads a history on to a lattice state.
  void AddArc(const WordToken& from, const Step& step, const LatticeCosts& costs,
              WordLatticeState* dest) {
    construction_.AddArc(step.label, step.olabel, costs - from.state->costs, dest, from.state);
  }

  size_t num_word_tokens() const { return num_word_tokens_; }
  WordLatticeConstruction* construction() { return &construction_; }

 private:
  struct TokenTrace : Trace {
    TokenSet tokens;
  };

  // Whether this brings news.
  bool Merge(const TokenSet& newcomers, TokenSet* tokens) const;

  const Mode mode_;
  size_t num_word_tokens_ = 1;
  absl::flat_hash_set<int32_t> excluded_words_;
  TracePool<TokenTrace> traces_;
  WordLatticeConstruction construction_{/*use_input_labels=*/true};
};

// Keeps token sets in which a language model has weighed every word once more; its states tell
// histories apart. A history ends at a word that the model does not know.
class RescoredTokenSetLatticeBacktrace final : public TokenSetLatticeBacktrace {
 public:
  // `rescoring` must outlive the backtrace.
  RescoredTokenSetLatticeBacktrace(Mode mode, const RescoringComponents* rescoring);

  void Clear() override;

 protected:
  TokenSet TakeWordStep(const TokenSet& from, const Step& step) override;
  int32_t InitialKey() const override;

 private:
  const RescoringComponents* const rescoring_;
};

}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_TOKEN_SET_LATTICE_BACKTRACE_H_
