#ifndef INPUTMETHOD_KEYBOARD_DECODER_CRANK_RANKERS_RANKER_INTERFACE_H_
#define INPUTMETHOD_KEYBOARD_DECODER_CRANK_RANKERS_RANKER_INTERFACE_H_

#include <vector>

#include "inputmethod/keyboard/decoder/crank/dumpable.h"
#include "inputmethod/keyboard/decoder/proto/crank.pb.h"

namespace keyboard::decoder::crank {

// Makes one list of what the decoder and the engines suggest. Any thread may ask.
class RankerInterface : public Dumpable {
 public:
  // The best candidate comes first.
  virtual RankerResponse Rank(const std::vector<EngineOperationResponse>& responses) const = 0;
};

}  // namespace keyboard::decoder::crank

#endif  // INPUTMETHOD_KEYBOARD_DECODER_CRANK_RANKERS_RANKER_INTERFACE_H_
