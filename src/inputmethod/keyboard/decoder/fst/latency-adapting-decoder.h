#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_LATENCY_ADAPTING_DECODER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_LATENCY_ADAPTING_DECODER_H_

#include <cstdint>
#include <functional>
#include <memory>
#include <string_view>
#include <vector>

#include "base/timer.h"
#include "inputmethod/keyboard/decoder/fst/fst-keyboard-decoder-interface.h"
#include "inputmethod/keyboard/decoder/fst/proto/fst-model-params.pb.h"
#include "speech/decoder2/fst_search_params.pb.h"

namespace keyboard {
namespace decoder {
namespace fst {

// Keeps another decoder quick: times its decodes, and narrows the beam of the search when they get
// slow or widens it when there is time. What is being typed and everything else have a beam each.
class LatencyAdaptingDecoder : public FstKeyboardDecoderInterface {
 public:
  // Nanoseconds from any time on.
  using Clock = std::function<int64_t()>;

  // `search_params` are those that the decoder was made with. Of `params`,
  // `AreValidLatencyAdaptationParams` must hold.
  LatencyAdaptingDecoder(std::unique_ptr<FstKeyboardDecoderInterface> decoder,
                         const speech_decoder::FstSearchParams& search_params,
                         const LatencyAdaptationParams& params, Clock clock = CycleClockNow);

  std::unique_ptr<FstDecoderResultInterface> Decode(const TouchPointRange& range,
                                                    WordContextInterface* context,
                                                    const DecodeOptions& options) override;
  // The beam stays as it is.
  bool SetSearchParams(const speech_decoder::FstSearchParams& params, bool reset) override;
  // Holds the beam.
  DecoderDebugStatePerLocale GetDebugState() const override;

  speech_decoder::keyboard::FramePredictions GetCompletions(
      MultiWordPredictorInterface* predictor, WordContextInterface* context,
      const CompletionOptions& options) override {
    return decoder_->GetCompletions(predictor, context, options);
  }
  KeyPredictions GetNextKeys(
      const std::vector<speech_decoder::keyboard::NextKey>& next_keys) const override {
    return decoder_->GetNextKeys(next_keys);
  }
  int32_t NumFrames() const override { return decoder_->NumFrames(); }
  SpatialModel* spatial_model() const override { return decoder_->spatial_model(); }
  void SetLiteralsStartPenalty(float penalty) override {
    decoder_->SetLiteralsStartPenalty(penalty);
  }
  float literals_start_penalty() const override { return decoder_->literals_start_penalty(); }
  bool GetUnigramCost(int32_t label, float* cost) const override {
    return decoder_->GetUnigramCost(label, cost);
  }
  FstDecoderPerfStats GetPerformanceStats() const override;
  bool UpdateUnigram(int32_t label, std::string_view text, bool add) override {
    return decoder_->UpdateUnigram(label, text, add);
  }

 private:
  struct State {
    double beam;
    double latency = -1;      // a moving average in milliseconds; -1 before the first decode
    int decodes_to_wait = 0;  // before the beam may change
  };

  void SetBeam(float beam);
  void Update(double latency, bool is_active);

  const std::unique_ptr<FstKeyboardDecoderInterface> decoder_;
  const LatencyAdaptationParams params_;
  const Clock clock_;
  speech_decoder::FstSearchParams search_params_;
  State active_;
  State inactive_;
};

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_LATENCY_ADAPTING_DECODER_H_
