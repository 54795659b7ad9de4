#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_AUTOSPACE_PUNCTUATION_TRANSFORMER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_AUTOSPACE_PUNCTUATION_TRANSFORMER_H_

namespace keyboard {
namespace decoder {

class DecodingContext;
class InputContext;
class LanguageUtilsInterface;
class PelltraxLoggerInterface;
class TouchData;
class TouchPoint;

// Puts a space behind punctuation that was typed right after a word, and takes it back.
//
// All that it is made with must outlive it. The logger may be null.
class AutospacePunctuationTransformer {
 public:
  AutospacePunctuationTransformer(const LanguageUtilsInterface* language_utils,
                                  const DecodingContext* decoding_context,
                                  PelltraxLoggerInterface* pelltrax_logger);

  // Runs after the key press has been entered and committed.
  void Transform(const TouchData& touch_data, InputContext* context) const;

  // Runs first on a backspace; true when it removed a space that had come by itself.
  bool DeleteAutospace(InputContext* context) const;

 private:
  bool CheckEnabled() const;
  bool ShouldAutospace(const TouchPoint& touch_point, const InputContext& context) const;

  const LanguageUtilsInterface* const language_utils_;
  const DecodingContext* const decoding_context_;
  PelltraxLoggerInterface* const pelltrax_logger_;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_AUTOSPACE_PUNCTUATION_TRANSFORMER_H_
