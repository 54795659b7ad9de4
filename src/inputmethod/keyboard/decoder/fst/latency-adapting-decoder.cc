/*
 * Wraps a decoder and steers its beam by how long its decodes take. Decode first hands over the
 * beam chosen earlier for this kind of input, then times the inner decode and lets Update choose
 * the next one. search_params_ holds what the inner decoder runs with now, while active_ and
 * inactive_ hold what each kind wants, so the two may differ between decodes.
 */
#include "inputmethod/keyboard/decoder/fst/latency-adapting-decoder.h"

#include <algorithm>
#include <utility>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/proto/decoder-stats.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"

namespace keyboard {
namespace decoder {
namespace fst {
namespace {

constexpr int kDecodesAfterChange = 4;

}  // namespace

LatencyAdaptingDecoder::LatencyAdaptingDecoder(std::unique_ptr<FstKeyboardDecoderInterface> decoder,
                                               const speech_decoder::FstSearchParams& search_params,
                                               const LatencyAdaptationParams& params, Clock clock)
    : decoder_(std::move(decoder)),
      params_(params),
      clock_(std::move(clock)),
      search_params_(search_params),
      active_{search_params.local_beam()},
      inactive_{search_params.local_beam()} {
  // Without adaptation the bounds are not looked at, and since Decode then skips Update, both
  // beams keep their first value.
  if (!params_.enabled()) return;
  CHECK(params_.min_beam_size() <= params_.max_beam_size());
  CHECK(params_.smoothing_factor() >= 0 && params_.smoothing_factor() <= 1)
      << "Smoothing factor must be in [0, 1]";
}

// Changes only the copy kept here; the inner decoder learns of it when the caller passes
// search_params_ on.
void LatencyAdaptingDecoder::SetBeam(float beam) {
  search_params_.set_local_beam(beam);
  search_params_.set_lattice_beam(beam);
  search_params_.set_histogram_scale(beam);
}

std::unique_ptr<FstDecoderResultInterface> LatencyAdaptingDecoder::Decode(
    const TouchPointRange& range, WordContextInterface* context, const DecodeOptions& options) {
  const float beam = (options.is_active ? active_ : inactive_).beam;
  if (beam != search_params_.local_beam()) {
    SetBeam(beam);
    decoder_->SetSearchParams(search_params_, /*reset=*/false);
  }
  const int64_t start = clock_();
  auto result = decoder_->Decode(range, context, options);
  const int64_t latency = CyclesToMilliseconds(clock_() - start);
  if (params_.enabled()) Update(latency, options.is_active);
  return result;
}

// A new beam is for the next decode: taking it now would end the search, from which completions are
// still to come.
void LatencyAdaptingDecoder::Update(double latency, bool is_active) {
  State& state = is_active ? active_ : inactive_;
  // Starting from the first latency makes the average equal to it, instead of mixing in the -1.
  if (state.latency < 0) state.latency = latency;
  const double factor = params_.smoothing_factor();
  // With a factor of 0.25, an average of 40 and a latency of 60 give 45. This runs during the wait
  // too, so the average takes in the new beam before it is judged again.
  state.latency = (1 - factor) * state.latency + factor * latency;
  VLOG(3) << "Latency=" << latency << ", weighted_average=" << state.latency
          << ", is_active=" << is_active;
  if (state.decodes_to_wait > 0) {
    --state.decodes_to_wait;
    return;
  }
  const double lower = is_active ? params_.active_min_latency() : params_.inactive_min_latency();
  const double upper = is_active ? params_.active_max_latency() : params_.inactive_max_latency();
  if (state.latency > upper) {
    state.beam = std::max(params_.min_beam_size(), state.beam - params_.beam_size_step());
  } else if (state.latency < lower) {
    state.beam = std::min(params_.max_beam_size(), state.beam + params_.beam_size_step());
  }
  // Equal when the latency is within bounds or the beam is at its limit, so no wait starts. The
  // cast matches the one in Decode: a double 14.1 would never equal its float.
  if (static_cast<float>(state.beam) == search_params_.local_beam()) return;
  state.decodes_to_wait = kDecodesAfterChange;
  VLOG(1) << "Updated beam size to " << state.beam;
}

bool LatencyAdaptingDecoder::SetSearchParams(const speech_decoder::FstSearchParams& params,
                                             bool reset) {
  const float beam = search_params_.local_beam();
  search_params_ = params;
  SetBeam(beam);
  return decoder_->SetSearchParams(search_params_, reset);
}

DecoderDebugStatePerLocale LatencyAdaptingDecoder::GetDebugState() const {
  DecoderDebugStatePerLocale state = decoder_->GetDebugState();
  // The beam of the latest decode, not one that Update has chosen since; 14.5 is reported as 14.
  state.set_beam_size(static_cast<int32_t>(search_params_.local_beam()));
  return state;
}

FstDecoderPerfStats LatencyAdaptingDecoder::GetPerformanceStats() const {
  return decoder_->GetPerformanceStats();
}

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard
