#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_SELECTION_RECAPITALIZATION_TRANSFORMER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_SELECTION_RECAPITALIZATION_TRANSFORMER_H_

namespace keyboard {
namespace decoder {

class InputContext;
class LanguageUtilsInterface;

// Changes the case of the selected text. Each call takes one step of a circle: small letters,
// capitals at the start of words, capitals throughout, and the text as it was if that is neither.
class SelectionRecapitalizationTransformer {
 public:
  explicit SelectionRecapitalizationTransformer(const LanguageUtilsInterface* language_utils);

  void Transform(InputContext* context) const;

 private:
  const LanguageUtilsInterface* const language_utils_;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_SELECTION_RECAPITALIZATION_TRANSFORMER_H_
