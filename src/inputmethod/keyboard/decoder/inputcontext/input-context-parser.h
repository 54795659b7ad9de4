#ifndef INPUTMETHOD_KEYBOARD_DECODER_INPUTCONTEXT_INPUT_CONTEXT_PARSER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_INPUTCONTEXT_INPUT_CONTEXT_PARSER_H_

#include <string>

#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"

namespace keyboard {
namespace decoder {

class LanguageUtilsInterface;

// Makes spans of the plain text in the client's text field, and finds again what was known about
// the same words before.
//
// Holds no state: one parser serves any number of threads.
class InputContextParser {
 public:
  // `language_utils` must outlive the parser.
  explicit InputContextParser(const LanguageUtilsInterface* language_utils);

  // The result has no spans when a text is no UTF-8. An earlier context in the request must be a
  // valid one.
  InputContext Parse(KeyboardRuntimeParams::CapsMode caps_mode,
                     const ParseInputContextRequest& request) const;

  // The earlier text as a parse would cut it, with the cursor at its end; true when that changed
  // what its full stops belong to.
  bool ParseFromPreviousContext(const InputContext& previous, InputContext* context) const;

 private:
  const LanguageUtilsInterface* const language_utils_;
};

// What is wrong with a context; the values are told to the client.
enum class InputContextError {
  kNone = 0,
  kNoSpans = 1,
  kRevertibleSpanGENumSpans = 2,
  kComposingSpanStartGTNumSpans = 3,
  kComposingSpanEndLEStart = 4,
  kSelectionSpanStartGENumSpans = 5,
  kSelectionSpanStartLTComposingSpanStart = 6,
  kSelectionSpanStartGEComposingSpanEnd = 7,
  kSelectionSpanEndLTStart = 8,
  kSelectionSpanEndGEComposingSpanEnd = 9,
  kSelectionCharStartLTZero = 10,
  kSelectionCharStartGTNumCodepoints = 11,
  kSelectionCharEndLTZero = 12,
  kSelectionCharEndGTNumCodepoints = 13,
  kFailedSerialization = 14,
};

// All indexes lie where they may; every edit relies on that.
InputContextError ValidateInputContext(const InputContext& context);
// For the log: holds no typed text. Empty for a valid context.
std::string InputContextErrorText(InputContextError error, const InputContext& context);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_INPUTCONTEXT_INPUT_CONTEXT_PARSER_H_
