#include "inputmethod/keyboard/decoder/runtime5/fst/make-personalized-decoder.h"

#include <utility>

#include "inputmethod/keyboard/decoder/fst/fst-keyboard-decoder.h"
#include "inputmethod/keyboard/decoder/fst/latency-adapting-decoder.h"
#include "inputmethod/keyboard/decoder/runtime5/fst/fst-personalized-decoder.h"

namespace keyboard {
namespace decoder {
namespace {

std::unique_ptr<fst::FstKeyboardDecoderInterface> MakeFstDecoder(
    fst::FstKeyboardDecoderParts parts) {
  const speech_decoder::FstSearchParams search_params = parts.search_params;
  const fst::FstModelParams& model_params = parts.model->params();
  auto decoder = fst::FstKeyboardDecoder::Create(std::move(parts));
  if (decoder == nullptr) return nullptr;
  return std::make_unique<fst::LatencyAdaptingDecoder>(std::move(decoder), search_params,
                                                       model_params.latency_adaptation_params());
}

}  // namespace

std::unique_ptr<PersonalizedDecoder> MakePersonalizedDecoder(
    const PersonalizedDecoderOptions& options) {
  return std::make_unique<FstPersonalizedDecoder>(options, MakeFstDecoder);
}

}  // namespace decoder
}  // namespace keyboard
