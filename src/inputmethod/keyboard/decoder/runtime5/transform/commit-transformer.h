#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_COMMIT_TRANSFORMER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_COMMIT_TRANSFORMER_H_

#include <cstdint>

namespace keyboard {
namespace decoder {

class AndroidDecoderInterface;
class DecodingContext;
class InputContext;
class LanguageUtilsInterface;
class SegmentationTransformersInterface;
class TextSpan;

// Finishes the words that the user is done with: corrects them, gives them their ids and languages,
// puts spaces between them, and opens the next word.
//
// It runs after every operation that changes the text. All that it is made with must outlive it.
class CommitTransformer {
 public:
  // `segmentation` may be null.
  CommitTransformer(const LanguageUtilsInterface* language_utils,
                    const DecodingContext* decoding_context, AndroidDecoderInterface* decoder,
                    const SegmentationTransformersInterface* segmentation);

  void Transform(InputContext* context) const;

  // Replaces the last composing word that has a correction by it, when corrections are on. Returns
  // the index of that span; the composing start when there was none, 0 when they are off.
  int ApplyAutocorrection(InputContext* context) const;

  bool IsSentenceEndKey(int32_t codepoint) const;
  // A separator, an empty span or a word that the decoder can produce.
  bool IsSpanFinished(const TextSpan& span) const;

  void SetDecoder(AndroidDecoderInterface* decoder) { decoder_ = decoder; }

 private:
  void CommitSpansBeforeLast(InputContext* context) const;
  void CommitGestureSpan(InputContext* context) const;
  void InsertAutospaceBeforeLastSpan(InputContext* context) const;
  void CommitAtSeparator(InputContext* context) const;
  void RefreshNonWordFlags(InputContext* context) const;

  const LanguageUtilsInterface* const language_utils_;
  const DecodingContext* const decoding_context_;
  AndroidDecoderInterface* decoder_;
  const SegmentationTransformersInterface* const segmentation_;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_COMMIT_TRANSFORMER_H_
