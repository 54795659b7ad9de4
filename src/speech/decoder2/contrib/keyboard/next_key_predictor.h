#ifndef SPEECH_DECODER2_CONTRIB_KEYBOARD_NEXT_KEY_PREDICTOR_H_
#define SPEECH_DECODER2_CONTRIB_KEYBOARD_NEXT_KEY_PREDICTOR_H_

#include <fst/fst.h>

#include <cstdint>
#include <utility>
#include <vector>

#include "speech/decoder2/contrib/keyboard/keyboard_fst_decoder_params.pb.h"
#include "speech/decoder2/contrib/keyboard/nbest_keyed_heap.h"
#include "speech/decoder2/contrib/keyboard/word_completion_interface.h"

namespace speech_decoder {
namespace keyboard {

// Answers which keys the user may hit next, from the best tokens of a running search.
class NextKeyPredictor {
 public:
  // `decoder_graph` must outlive the predictor.
  NextKeyPredictor(const KeyboardFstDecoderParams& params,
                   const fst::Fst<fst::StdArc>* decoder_graph);

  // The likeliest keys, the best one last.
  std::vector<NextKey> Predict(const BestTokens& tokens);

 private:
  using Costs = std::pair<float, float>;  // in all, and of the graph

  const fst::Fst<fst::StdArc>* const decoder_graph_;
  ::keyboard::decoder::NbestKeyedHeap<int32_t, Costs> nbest_keys_;  // empty between two calls
};

}  // namespace keyboard
}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_CONTRIB_KEYBOARD_NEXT_KEY_PREDICTOR_H_
