#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_DELETE_TRANSFORMER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_DELETE_TRANSFORMER_H_

namespace keyboard {
namespace decoder {

class DecodingContext;
class InputContext;
class PelltraxLoggerInterface;

// Deletes text before the cursor.
//
// All that it is made with must outlive it. The logger may be null.
class DeleteTransformer {
 public:
  DeleteTransformer(const DecodingContext* decoding_context,
                    PelltraxLoggerInterface* pelltrax_logger);

  // Deletes this many code points before the cursor, or the selected text when there is some. At
  // the end of a transliterated text a code point is one key. Nothing happens when there is less
  // text than that.
  void Transform(InputContext* context, int count) const;

 private:
  const DecodingContext* const decoding_context_;
  PelltraxLoggerInterface* const pelltrax_logger_;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_DELETE_TRANSFORMER_H_
