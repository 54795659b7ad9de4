#ifndef INPUTMETHOD_KEYBOARD_DECODER_CRANK_CRANK_H_
#define INPUTMETHOD_KEYBOARD_DECODER_CRANK_CRANK_H_

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/latest.h"
#include "inputmethod/keyboard/decoder/crank/dumpable.h"
#include "inputmethod/keyboard/decoder/crank/rankers/ranker-interface.h"
#include "inputmethod/keyboard/decoder/proto/crank.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"

namespace keyboard::decoder::crank {

// The last step of a decode: makes one reply of what the decoder and the engines answered.
//
// Any thread may call; a ranker that is replaced finishes what it is at.
class Crank : public Dumpable {
 public:
  // Gives the decoder session other candidates than it found.
  using Override =
      std::function<OverrideDecodedCandidatesResponse(const OverrideDecodedCandidatesRequest&)>;

  // The decoder's answer comes first. It goes out as it is when nobody else answered, when there is
  // no ranker, and when it does more than suggest.
  KeyboardDecoderResponse Rank(const DecoderRequestMetadata& metadata,
                               const std::vector<EngineOperationResponse>& responses,
                               const Override& override_candidates) const;

  // A ranker whose files can't be read leaves none.
  void SetRanker(const RankerDefinition& definition);

  std::string GetDump(bool flag) const override;

 private:
  Latest<std::shared_ptr<const RankerInterface>> ranker_;
};

}  // namespace keyboard::decoder::crank

#endif  // INPUTMETHOD_KEYBOARD_DECODER_CRANK_CRANK_H_
