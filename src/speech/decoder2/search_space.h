#ifndef SPEECH_DECODER2_SEARCH_SPACE_H_
#define SPEECH_DECODER2_SEARCH_SPACE_H_

#include <cstdint>

#include "absl/container/flat_hash_set.h"
#include "speech/decoder/interfaces/frame_interface.h"
#include "speech/decoder/interfaces/score_cache_interface.h"
#include "speech/decoder2/fst_search_result.h"
#include "util/task/status.h"

namespace speech_decoder {

class FstSearchParams;
class Inspector;

enum TokenFilter {
  kNonFinalOnly = 0,
  kAll = 1,
  kFinalOnly = 2,
};

// What a search space works with beside its graph. All of it must outlive the space.
struct SearchSpaceInputs {
  Backtrace* backtrace = nullptr;
  speech::ScoreCacheInterface* score_cache = nullptr;
  const absl::flat_hash_set<int32_t>* epsilon_words = nullptr;
  Inspector* inspector = nullptr;  // may be null
};

// The hypotheses of one search over a decoder graph, which makes the space that fits it. FstSearch
// owns and drives it, on one thread.
class SearchSpaceBase {
 public:
  virtual ~SearchSpaceBase() = default;

  virtual util::Status Initialize(const FstSearchParams& params,
                                  const SearchSpaceInputs& inputs) = 0;

  // Starts over with one token at the start of the graph. Needed before the first Update.
  virtual void Reset() = 0;

  virtual util::Status Update(const speech::FrameInterface& frame) = 0;

  // Where the tokens are now. `final`: they end here, so final weights and the sentence end count
  // and several final tokens become one.
  virtual FinalTokens GetFinalTokens(bool final) = 0;

  // The `n` cheapest tokens, the worst of them first and the others in no particular order.
  virtual BestTokens GetBestTokens(int32_t n, TokenFilter filter) = 0;

  virtual void FinalizeSearch() = 0;
};

}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_SEARCH_SPACE_H_
