#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_SUGGESTION_TRANSFORMER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_SUGGESTION_TRANSFORMER_H_

#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/candidates/candidates.h"

namespace keyboard {
namespace decoder {

class AndroidDecoderInterface;
class DecodingContext;
class LanguageUtilsInterface;
class SegmentationTransformersInterface;

// Writes the suggestion that the user picked into the text.
//
// Stateless after construction. The session owns it and all that it points to.
class SuggestionTransformer {
 public:
  // `segmentation` may be null.
  SuggestionTransformer(const LanguageUtilsInterface* language_utils,
                        const DecodingContext* decoding_context, AndroidDecoderInterface* decoder,
                        const SegmentationTransformersInterface* segmentation);

  // The context stays as it is when it has no such candidate.
  void Transform(InputContext* context, int candidate_id) const;

  // The marks to offer when there is nothing to predict.
  const Candidates& GetPunctuationCandidates() const { return punctuation_candidates_; }

 private:
  void ApplyCandidate(int span_index, int candidate_index, InputContext* context) const;
  void ApplySyllable(const DecodedCandidate& candidate, InputContext* context) const;
  void ApplyPunctuation(const DecodedCandidate& candidate, InputContext* context) const;
  void SplitSentenceEnd(int locale_id, InputContext* context) const;

  const LanguageUtilsInterface* const language_utils_;
  const DecodingContext* const decoding_context_;
  AndroidDecoderInterface* const decoder_;
  const SegmentationTransformersInterface* const segmentation_;
  Candidates punctuation_candidates_;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_SUGGESTION_TRANSFORMER_H_
