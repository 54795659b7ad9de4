#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_ADAPTATION_ADAPTATION_CALLBACK_INTERFACE_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_ADAPTATION_ADAPTATION_CALLBACK_INTERFACE_H_

namespace keyboard {
namespace decoder {

class DecoderAdaptationParams;

namespace adaptation {

// Gives adapted parameters to the decoder of one language.
class AdaptationCallbackInterface {
 public:
  virtual ~AdaptationCallbackInterface() = default;

  virtual void PushParams(const DecoderAdaptationParams& params) = 0;
};

}  // namespace adaptation
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_ADAPTATION_ADAPTATION_CALLBACK_INTERFACE_H_
