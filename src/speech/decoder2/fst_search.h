#ifndef SPEECH_DECODER2_FST_SEARCH_H_
#define SPEECH_DECODER2_FST_SEARCH_H_

#include <cstdint>
#include <memory>

#include "speech/decoder2/backtrace.h"
#include "speech/decoder2/fst_search_options.h"
#include "speech/decoder2/fst_search_result.h"
#include "speech/decoder2/inspector.h"
#include "speech/decoder2/search_space.h"
#include "util/task/status.h"

namespace speech_decoder {

// A beam search over a decoder graph: told once what to search and how, then fed frame by frame and
// asked for results. Not thread-safe.
class FstSearch {
 public:
  // Replaces an earlier set-up, which stays in use when this fails.
  util::Status Initialize(const FstSearchParams& params, const FstSearchOptions& options);

  // Starts a new search. Due after Initialize, before the first Update.
  void Reset() { space_->Reset(); }

  util::Status Update(const speech::FrameInterface& frame) { return space_->Update(frame); }

  // `final`: the input ends here. The result is valid until the next Update or Reset.
  std::unique_ptr<FstSearchResult> GetResult(bool final);

  // The `n` cheapest tokens, the worst of them first and the others in no particular order.
  BestTokens GetBestTokens(int32_t n, TokenFilter filter);

  void FinalizeSearch() { space_->FinalizeSearch(); }

 private:
  // In this order: the space looks at both others.
  std::unique_ptr<Inspector> inspector_;  // only one of our own making
  std::unique_ptr<Backtrace> backtrace_;
  std::unique_ptr<SearchSpaceBase> space_;
};

}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_FST_SEARCH_H_
