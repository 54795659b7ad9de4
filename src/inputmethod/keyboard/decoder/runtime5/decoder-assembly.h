#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_DECODER_ASSEMBLY_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_DECODER_ASSEMBLY_H_

#include <memory>

#include "inputmethod/keyboard/decoder/runtime5/android-decoder-wrapper.h"

namespace keyboard {
namespace decoder {

class Decoders;
class KeyboardDecoderParams;

namespace bad_word {
class BadWordServiceDelegator;
}

// Builds a decoder session. What `parts` holds already, of the first half of its members, is taken
// as it is. Null without a usable language.
std::unique_ptr<AndroidDecoderWrapper> AssembleDecoderPipeline(
    const KeyboardDecoderParams& params, AndroidDecoderWrapper::Parts parts = {});

// Builds a decoder session and makes it the current one of `decoders`; questions for bad words go
// to it, too. Without a usable language there is an error in the log, and the old session stays.
//
// Creations wait for each other, so that both always serve the same session.
void CreateDecoderSession(const KeyboardDecoderParams& params, Decoders* decoders,
                          bad_word::BadWordServiceDelegator* bad_words);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_DECODER_ASSEMBLY_H_
