#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_FST_MAKE_PERSONALIZED_DECODER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_FST_MAKE_PERSONALIZED_DECODER_H_

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "inputmethod/keyboard/decoder/proto/android-decoder-params.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder-params.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"

namespace keyboard {
namespace decoder {

class PersonalizedDecoder;

// What the decoder of one language is made from.
struct PersonalizedDecoderOptions {
  std::string locale;
  android::AndroidDecoderParams android_params;
  KeyboardDecoderParams decoder_params;
  DecoderExperimentParams experiment_params;
  // The longest n-grams of the user's models, in words; below 1 the android parameters decide.
  int32_t max_ngram_order = -1;
};

using PersonalizedDecoderFactory =
    std::function<std::unique_ptr<PersonalizedDecoder>(const PersonalizedDecoderOptions& options)>;

// The factory of real sessions. Nothing is loaded yet.
std::unique_ptr<PersonalizedDecoder> MakePersonalizedDecoder(
    const PersonalizedDecoderOptions& options);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_FST_MAKE_PERSONALIZED_DECODER_H_
