#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_REPLY_EMAIL_DIFF_FILTER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_REPLY_EMAIL_DIFF_FILTER_H_

#include "inputmethod/keyboard/decoder/inputcontext/input-context-store-interface.h"

namespace keyboard {
namespace decoder {

class LanguageUtilsInterface;

// Leaves only e-mail addresses among the suggestions, and the typed text.
class EmailDiffFilter : public SuggestionDiffFilterInterface {
 public:
  // `language_utils` must outlive the filter.
  explicit EmailDiffFilter(const LanguageUtilsInterface* language_utils);

  void Filter(const InputContext& context, ClientDiff* diff) override;

 private:
  const LanguageUtilsInterface* const language_utils_;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_REPLY_EMAIL_DIFF_FILTER_H_
