#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_REVERT_TRANSFORMER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_REVERT_TRANSFORMER_H_

namespace keyboard {
namespace decoder {

class DecodingContext;
class InputContext;

// Takes back what the engine last changed by itself, such as a correction, when the cursor still
// stands behind it.
//
// `decoding_context` must outlive it.
class RevertTransformer {
 public:
  explicit RevertTransformer(const DecodingContext* decoding_context);

  // Runs on a backspace before anything is deleted; false when there was nothing to take back.
  bool Transform(InputContext* context) const;

 private:
  const DecodingContext* const decoding_context_;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_REVERT_TRANSFORMER_H_
