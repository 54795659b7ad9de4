#ifndef SPEECH_DECODER2_FST_SEARCH_RESULT_H_
#define SPEECH_DECODER2_FST_SEARCH_RESULT_H_

#include <fst/mutable-fst.h>

#include <cstdint>
#include <utility>
#include <vector>

#include "speech/decoder/common/alignment.h"
#include "speech/decoder2/backtrace.h"
#include "speech/decoder2/costs.h"

namespace speech_decoder {

// A step of a token's path, or one word of it.
struct Segment {
  int32_t ilabel = 0;
  int32_t olabel = 0;
  int32_t start_frame = 0;
  int32_t end_frame = 0;
  float input_cost = 0;
  float graph_cost = 0;
};

// The best tokens of a running search, each with the decoder-graph state it is in.
using BestTokens = std::vector<std::pair<Trace*, int32_t>>;

// Where the tokens of a search ended.
struct FinalTokens {
  std::vector<Trace*> finals;     // the cheapest first
  float best_cost = kImpossible;  // the total cost of the first
  float final_weight = 0;         // the part of it that ending took
  int32_t num_active = 0;         // states that held a token
  bool has_final = false;         // false: `finals` holds the best unfinished token or nothing
};

// The outcome of a search. Valid until the search goes on or is reset.
class FstSearchResult {
 public:
  // `backtrace` made the final traces.
  FstSearchResult(Backtrace* backtrace, FinalTokens tokens)
      : backtrace_(backtrace), tokens_(std::move(tokens)) {}

  const std::vector<Trace*>& finals() const { return tokens_.finals; }
  float best_cost() const { return tokens_.best_cost; }
  float final_weight() const { return tokens_.final_weight; }
  int32_t num_active() const { return tokens_.num_active; }
  bool has_final() const { return tokens_.has_final; }

  // All paths that the backtrace kept. False when there is none.
  bool CreateLattice(fst::MutableFst<fst::StdLatticeArc>* lattice) const;

  // Appends the best path. False when there is none.
  bool CreateAlignment(speech::Alignment* alignment) const;

 private:
  Backtrace* const backtrace_;
  const FinalTokens tokens_;
};

// Reads a token list, one token after the other.
class FstSearchIntermediateResultIterator {
 public:
  // `tokens` must outlive the iterator.
  explicit FstSearchIntermediateResultIterator(const BestTokens& tokens) : tokens_(tokens) {}

  bool Done() const { return position_ >= tokens_.size(); }
  void Next() { ++position_; }

  int32_t State() const { return tokens_[position_].second; }
  float Cost() const { return trace()->cost; }
  float GraphCost() const { return trace()->graph_cost; }

  // The labels of the path without the zeros, oldest first.
  std::vector<int32_t> GetPath(bool input_labels) const;
  std::vector<Segment> GetSegments() const;

 private:
  const Trace* trace() const { return tokens_[position_].first; }

  const BestTokens& tokens_;
  size_t position_ = 0;
};

// The steps that lead to a trace, oldest first. False when the chain bites its own tail; `segments`
// then holds the last steps, some of them twice.
bool CollectSegments(const Trace* trace, std::vector<Segment>* segments);

}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_FST_SEARCH_RESULT_H_
