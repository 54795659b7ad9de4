#ifndef SPEECH_DECODER2_FST_DECODER_GRAPH_BASE_H_
#define SPEECH_DECODER2_FST_DECODER_GRAPH_BASE_H_

#include <fst/fst.h>

#include <cstdint>
#include <memory>

namespace speech_decoder {

class SearchSpaceBase;

// The graph that a search runs over, and the maker of the search space that fits it.
template <typename F>
class FstDecoderGraphBase {
 public:
  using FST = F;
  using Arc = typename F::Arc;

  virtual ~FstDecoderGraphBase() = default;

  virtual std::unique_ptr<SearchSpaceBase> CreateSearchSpace(bool float_scores, bool expand_graph,
                                                             bool prospective_pruning) = 0;
  virtual bool InputLabelSorted() const = 0;
  virtual int32_t Start() const = 0;
  virtual bool IsFinal(int32_t state) const = 0;
  // False when the state is not final.
  virtual bool Final(int32_t state, float* weight) const = 0;

  // The FST whose arcs the search walks. Its arc iterators give plain arrays, which must stay where
  // they are until the search is reset.
  virtual const F& fst() const = 0;
};

using StdDecoderGraph = FstDecoderGraphBase<fst::Fst<fst::StdArc>>;

}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_FST_DECODER_GRAPH_BASE_H_
