#include "speech/decoder2/backtrace.h"

#include "speech/decoder/common/registry.h"
#include "speech/decoder2/fst_search_options.h"
#include "speech/decoder2/fst_search_params.pb.h"

namespace speech_decoder {
namespace {

using BacktraceRegistry = speech::Registry<int32_t, Backtrace, const FstSearchOptions&>;

}  // namespace

bool RegisterBacktrace(int32_t response_type, BacktraceFactory factory) {
  return BacktraceRegistry::Get().Register(response_type, factory);
}

std::unique_ptr<Backtrace> CreateBacktrace(const FstSearchParams& params,
                                           const FstSearchOptions& options) {
  int32_t response = params.response();
  if (response == FstSearchParams::RESCORED_WORD_LATTICE && options.reachability != nullptr) {
    response = FstSearchParams::PROSPECTIVE_WORD_LATTICE;
  }
  return BacktraceRegistry::Get().Create(response, options);
}

}  // namespace speech_decoder
