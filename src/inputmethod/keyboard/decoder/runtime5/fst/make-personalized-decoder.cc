/*
 * Builds the FST implementation from the options and hands it over as a PersonalizedDecoder that
 * the caller owns.
 */
#include "inputmethod/keyboard/decoder/runtime5/fst/make-personalized-decoder.h"

#include "inputmethod/keyboard/decoder/runtime5/fst/fst-personalized-decoder.h"

namespace keyboard {
namespace decoder {

std::unique_ptr<PersonalizedDecoder> MakePersonalizedDecoder(
    const PersonalizedDecoderOptions& options) {
  return std::make_unique<FstPersonalizedDecoder>(options);
}

}  // namespace decoder
}  // namespace keyboard
