#ifndef INPUTMETHOD_KEYBOARD_DECODER_INPUTCONTEXT_CLIENT_DIFF_H_
#define INPUTMETHOD_KEYBOARD_DECODER_INPUTCONTEXT_CLIENT_DIFF_H_

#include <string>

#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"

namespace keyboard {
namespace decoder {

// What the client has to change when the text around the cursor goes from one state to the other.
//
// The client shows the text before the cursor, a composing region or a selection, and the text
// after it. Its old composing region goes by itself: the diff holds the new one whole, and of the
// texts beside it only what changes. Where a context shows no composing region, what is composed
// belongs to the texts beside the cursor.
ClientDiff BuildClientDiff(const InputContext& before, const InputContext& after);

// What the client's strip shows of the new state; after GetMoreSuggestions only what is new.
SuggestionDiff BuildSuggestionDiff(const InputContext& before, const InputContext& after,
                                   DecoderOperation operation);

struct ComposingText {
  std::string before_cursor;
  std::string after_cursor;
};
// Empty when the client shows no composing region.
ComposingText GetComposingTextAroundCursor(const InputContext& context);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_INPUTCONTEXT_CLIENT_DIFF_H_
