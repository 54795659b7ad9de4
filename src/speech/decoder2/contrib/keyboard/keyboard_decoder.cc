/*
 * Runs the search for typed words over the composed graph of lexicon and language model. Create
 * checks the parts and builds the predictors, and Initialize hands the parameters to the search.
 * Reset trims the graph and moves its start to the language model state of the context.
 * DecodeFrames then prepares frames in the score cache and advances the search by them, and
 * GetPredictions reads the best tokens this leaves behind. Trimming can give state numbers to
 * other states, so it happens between decodes.
 */
#include "speech/decoder2/contrib/keyboard/keyboard_decoder.h"

#include <sys/resource.h>

#include <algorithm>

#include "base/logging.h"

namespace speech_decoder {
namespace keyboard {
namespace {

namespace nlp_fst = fst;

// The first key press would take some milliseconds to build these.
constexpr int32_t kStatesBeforeFirstUse = 1000;

// The processor time that this process has spent outside the kernel.
int64_t UserMicroseconds() {
  rusage usage = {};
  getrusage(RUSAGE_SELF, &usage);
  return usage.ru_utime.tv_sec * int64_t{1000000} + usage.ru_utime.tv_usec;
}

}  // namespace

KeyboardDecoderGraphInfo::KeyboardDecoderGraphInfo(
    const ComposedKeyboardDecoderGraph* decoder_graph, const fst::CompositeLmFst& lm)
    : decoder_graph_(CHECK_NOTNULL(decoder_graph)), lm_(lm.Copy()) {}

std::pair<int32_t, int32_t> KeyboardDecoderGraphInfo::ComponentStates(int32_t state) const {
  return decoder_graph_->ComponentStates(state);
}

int32_t KeyboardDecoderGraphInfo::LmSubmodel(int32_t state) const {
  // The second of the component states is the one in the language model; the first is in the
  // lexicon.
  return lm_->ComponentOf(ComponentStates(state).second);
}

// Moves only the rescoring model out of `parts`, as Create still needs the rest. Contexts are
// looked up in the main model alone, whose states keep their numbers in the composite.
KeyboardDecoder::KeyboardDecoder(const KeyboardFstDecoderParams& params, Parts* parts)
    : params_(params),
      decoder_graph_(*parts->lexicon, *parts->lm, params.state_table_init_size(),
                     MatcherFactory(parts->lm_sums)),
      lm_state_(parts->lm->main_lm(), /*match_output=*/false),
      graph_info_(&decoder_graph_, *parts->lm),
      rescoring_model_(std::move(parts->rescoring_model)),
      score_cache_(CHECK_NOTNULL(parts->score_cache)) {}

std::unique_ptr<KeyboardDecoder> KeyboardDecoder::Create(const FstSearchParams& params,
                                                         Parts parts) {
  const auto& keyboard_params = params.GetExtension(KeyboardFstDecoderParams::id);
  std::unique_ptr<KeyboardDecoder> decoder(new KeyboardDecoder(keyboard_params, &parts));
  if (!decoder->decoder_graph_.IsValid()) {
    LOG(ERROR) << "Invalid decoder graph";
    return nullptr;
  }
  if (!decoder->lm_state_.IsValid()) {
    LOG(ERROR) << "Invalid LM FST";
    return nullptr;
  }
  // Both predictors are given the graph, so this has to wait until the graph is known to be valid.
  decoder->completion_predictor_ =
      parts.completion_factory(keyboard_params, &decoder->decoder_graph_, *parts.lexicon, *parts.lm,
                               decoder->rescoring(), parts.extra_fst);
  if (decoder->completion_predictor_ == nullptr || !decoder->completion_predictor_->IsValid()) {
    LOG(ERROR) << "Invalid ReachableWords";
    return nullptr;
  }
  decoder->next_key_predictor_ =
      std::make_unique<NextKeyPredictor>(keyboard_params, &decoder->decoder_graph_.fst());
  for (const std::string& word : params.epsilon_words()) {
    const int64_t label = parts.symbols->Find(word);
    if (label != fst::kNoSymbol) decoder->epsilon_labels_.insert(label);
  }
  if (!decoder->Initialize(params, Change::kNothing)) return nullptr;
  decoder->decoder_graph_.ExpandFirst(kStatesBeforeFirstUse);
  return decoder;
}

bool KeyboardDecoder::Initialize(const FstSearchParams& params, Change change) {
  FstSearchOptions options(&decoder_graph_, score_cache_, &epsilon_labels_);
  options.decoder_graph_info = &graph_info_;
  RescoringComponents* const components = rescoring();
  // Without valid rescoring components the search runs unrescored instead of failing.
  if (components != nullptr && components->IsValid() && components->lm()->IsValid()) {
    options.rescoring = components;
  }
  const auto& keyboard_params = params.GetExtension(KeyboardFstDecoderParams::id);
  // Held in a local until the search has accepted the options, so that a failure leaves the
  // present inspector in place.
  std::unique_ptr<FrameStatsInspector> frame_stats;
  if (keyboard_params.compute_perf_stats()) frame_stats = std::make_unique<FrameStatsInspector>();
  options.inspector = frame_stats.get();

  const util::Status status = fst_search_.Initialize(params, options);
  if (!status.ok()) {
    LOG(ERROR) << status;
    return false;
  }
  params_ = keyboard_params;
  if (frame_stats != nullptr) frame_stats_ = std::move(frame_stats);
  // Done only after success, since both calls discard expansions: the first those in the last
  // language model, the second all of them. Both also set the graph's start back, which is why a
  // Reset is due.
  if (change == Change::kExtraFst) decoder_graph_.UpdateLastModel();
  if (change == Change::kAnything) decoder_graph_.Reset();
  return true;
}

void KeyboardDecoder::Reset(const std::vector<int32_t>& context, bool sentence_start) {
  const int32_t lm_state = lm_state_.GetState(context, /*from_unigram=*/!sentence_start);
  CHECK(lm_state != nlp_fst::kNoStateId);
  // The order matters. The search is finalized before trimming, which may reuse state numbers.
  // SetLmState follows TrimGraph, which would otherwise put the start back to the composition's
  // own, and precedes the search's Reset.
  fst_search_.FinalizeSearch();
  TrimGraph();
  if (rescoring_model_ != nullptr) rescoring_model_->SetContext(context, sentence_start);
  decoder_graph_.SetLmState(lm_state);
  fst_search_.Reset();
  last_frame_ = 0;
}

// Before each decode, for the graph tells by these visits which states are still in use.
void KeyboardDecoder::TrimGraph() {
  const auto has_too_many_states = [this] {
    return decoder_graph_.NumStates() > params_.state_table_max_size();
  };
  int64_t limit = std::max(0, params_.decoder_graph_cache_size());
  if (has_too_many_states() || decoder_graph_.MemoryUsage() > limit) {
    // In this order a fraction that is no number is bounded as well.
    const double fraction = params_.decoder_graph_cache_gc_fraction();
    // With a cache size of 1000000 and a fraction of 0.5 the limit becomes 500000. NaN compares
    // false, so std::min returns 1e15 for it; a negative product becomes 0.
    limit = std::max(0.0, std::min(1e15, fraction * limit));
  }
  decoder_graph_.GarbageCollect(limit);
  // The memory limit bounds the number of states only indirectly, so it is halved until enough
  // numbers are free: 500000, 250000 and so on. At 0 the graph is cleared down to its start state
  // and the loop ends.
  while (has_too_many_states() && limit > 0) {
    limit /= 2;
    decoder_graph_.GarbageCollect(limit);
  }
}

std::unique_ptr<FstSearchResult> KeyboardDecoder::DecodeFrames(int32_t first, int32_t last) {
  const int64_t start = UserMicroseconds();
  score_cache_->SetElapsedTime(0);
  for (int32_t frame = first; frame <= last; ++frame) {
    score_cache_->PrepareFrame(frame);
    // Set after PrepareFrame, so the time spent there counts as well. The division rounds down:
    // 2500 microseconds are passed on as 2 milliseconds.
    score_cache_->SetElapsedTime((UserMicroseconds() - start) / 1000);
    const util::Status status = fst_search_.Update(DecoderFrame(frame, frame));
    if (!status.ok()) {
      LOG(ERROR) << "FstSearch::Update failed: " << status;
      break;
    }
  }
  last_frame_ = last;
  return fst_search_.GetResult(/*final=*/true);
}

FramePredictions KeyboardDecoder::GetPredictions() {
  FramePredictions predictions;
  const size_t wanted = std::max(0, params_.word_completion_min_results());
  // Widens the search for completions one token at a time. Starting at 2 with a maximum of 5 and 3
  // completions wanted, it asks for 2 tokens, then for 3, 4 and 5 as long as there are fewer than
  // 3 completions.
  for (int32_t n = std::max(0, params_.word_completion_num_states());
       n <= params_.word_completion_max_states() && predictions.completions.size() < wanted; ++n) {
    const BestTokens tokens = fst_search_.GetBestTokens(n, kNonFinalOnly);
    predictions = completion_predictor_->Predict(tokens, last_frame_);
    if (static_cast<int32_t>(tokens.size()) < n) break;  // there are no more
  }
  // Filled in after the loop, because a round there overwrites the whole of `predictions`. Here
  // final tokens count too.
  predictions.next_keys = next_key_predictor_->Predict(
      fst_search_.GetBestTokens(params_.word_completion_max_states(), kAll));
  return predictions;
}

KeyboardFrameStats KeyboardDecoder::GetFrameStats() const {
  if (frame_stats_ == nullptr) return {};
  return {frame_stats_->last(), frame_stats_->total_arc_hyps(), frame_stats_->total_states()};
}

}  // namespace keyboard
}  // namespace speech_decoder
