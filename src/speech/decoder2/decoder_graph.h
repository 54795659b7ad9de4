#ifndef SPEECH_DECODER2_DECODER_GRAPH_H_
#define SPEECH_DECODER2_DECODER_GRAPH_H_

#include <fst/fst.h>

#include <cstdint>
#include <memory>

namespace speech_decoder {

class SearchSpaceBase;

// The graph that a search runs over, and the maker of the search space that fits it.
class DecoderGraph {
 public:
  virtual ~DecoderGraph() = default;

  virtual std::unique_ptr<SearchSpaceBase> CreateSearchSpace() = 0;
  virtual bool InputLabelSorted() const = 0;
  virtual int32_t Start() const = 0;
  virtual bool IsFinal(int32_t state) const = 0;
  // False when the state is not final.
  virtual bool Final(int32_t state, float* weight) const = 0;

  // The FST whose arcs the search walks. Its arc iterators give plain arrays, which must stay where
  // they are until the search is reset.
  virtual const fst::Fst<fst::StdArc>& fst() const = 0;
};

}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_DECODER_GRAPH_H_
