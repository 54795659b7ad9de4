/*
 * Sets up a beam search and passes its calls on to the search space. Initialize builds the
 * backtrace, the space and possibly an inspector as locals, connects them, and moves them into the
 * members only once all steps have succeeded. The other methods dereference the space directly, so
 * one Initialize must have succeeded before them.
 */
#include "speech/decoder2/fst_search.h"

#include <fst/flags.h>

#include <string>
#include <utility>

#include "base/logging.h"
#include "speech/decoder2/fst_search_params.pb.h"
#include "speech/decoder2/search_error.h"

DEFINE_string(
    speech_fst_search_inspector, "",
    "The class of the inspector that every search uses instead of the caller's; empty: none");

namespace speech_decoder {
namespace {

// What a model's author can set wrong and a backtrace could not work with.
util::Status CheckBacktraceParams(const FstSearchParams& params, const FstSearchOptions& options) {
  // A rescored lattice counts as prospective once reachability data is given, and then needs
  // rescoring components and graph information as well. Without reachability it passes this check.
  const bool prospective = params.response() == FstSearchParams::PROSPECTIVE_WORD_LATTICE ||
                           (params.response() == FstSearchParams::RESCORED_WORD_LATTICE &&
                            options.reachability != nullptr);
  if (prospective && (options.reachability == nullptr || options.rescoring == nullptr ||
                      options.decoder_graph_info == nullptr)) {
    return SearchError("response type without the data it needs");
  }
  switch (params.response()) {
    case FstSearchParams::WORD_TOKEN_LATTICE:
    case FstSearchParams::WORD_TOKEN_PHONEME_LATTICE:
    case FstSearchParams::RESCORED_WORD_LATTICE:
    case FstSearchParams::PROSPECTIVE_WORD_LATTICE:
      // These lattice responses need at least one token per state, so 0 is refused here; other
      // responses ignore the value.
      if (params.num_word_tokens() < 1) return SearchError("num_word_tokens must be positive");
      break;
    default:
      break;
  }
  return util::Status();
}

}  // namespace

util::Status FstSearch::Initialize(const FstSearchParams& params, const FstSearchOptions& options) {
  CHECK(options.decoder_graph != nullptr);
  util::Status status = CheckBacktraceParams(params, options);
  if (!status.ok()) return status;
  std::unique_ptr<Backtrace> backtrace = CreateBacktrace(params, options);
  if (backtrace == nullptr) return SearchError("unknown response type");

  std::unique_ptr<SearchSpaceBase> space = options.decoder_graph->CreateSearchSpace();
  if (space == nullptr) return SearchError("unknown decoder graph type");

  std::unique_ptr<Inspector> own_inspector;
  Inspector* inspector = options.inspector;
  // An inspector made here has to live as long as the search, hence the owning pointer that ends
  // up in inspector_. The caller's inspector is left unused in that case.
  if (!FLAGS_speech_fst_search_inspector.empty()) {
    own_inspector = InspectorRegistry::Get().Create(FLAGS_speech_fst_search_inspector);
    if (own_inspector == nullptr) return SearchError("unknown inspector class");
    inspector = own_inspector.get();
  }
  if (inspector != nullptr) {
    inspector->Initialize(params);
    if (options.decoder_graph_info != nullptr) {
      inspector->SetDecoderGraphInfo(options.decoder_graph_info);
    }
    // The inspector takes over the backtrace and may hand back a different one, or null, which is
    // why the null check comes after this and Initialize is called on what it returned.
    backtrace = inspector->CreateBacktrace(std::move(backtrace));
  }
  if (options.score_cache == nullptr) return SearchError("cannot initialize without a scorer");
  if (backtrace == nullptr) return SearchError("cannot initialize without a backtrace");
  backtrace->Initialize(params);

  SearchSpaceInputs inputs;
  // The space gets plain pointers; moving the unique_ptrs into the members later leaves the
  // objects where they are, so these stay valid.
  inputs.backtrace = backtrace.get();
  inputs.score_cache = options.score_cache;
  inputs.epsilon_words = options.epsilon_words;
  inputs.inspector = inspector;
  status = space->Initialize(params, inputs);
  if (!status.ok()) return status;

  // The old space is replaced first because it refers to the old backtrace and inspector, which
  // the next two lines destroy.
  space_ = std::move(space);
  backtrace_ = std::move(backtrace);
  inspector_ = std::move(own_inspector);
  return status;
}

// The result borrows the backtrace, so it must not outlive this search or a later successful
// Initialize either.
std::unique_ptr<FstSearchResult> FstSearch::GetResult(bool final) {
  return std::make_unique<FstSearchResult>(backtrace_.get(), space_->GetFinalTokens(final));
}

BestTokens FstSearch::GetBestTokens(int32_t n, TokenFilter filter) {
  return space_->GetBestTokens(n, filter);
}

}  // namespace speech_decoder
