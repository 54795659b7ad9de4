#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_SEGMENTATION_TRANSFORMERS_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_SEGMENTATION_TRANSFORMERS_H_

#include <memory>
#include <string>
#include <vector>

#include "base/mutex.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/proto/segmentation-params.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/candidates/candidates.h"

namespace keyboard {
namespace decoder {

class DecodingContext;
class LanguageUtilsInterface;

// Cuts a span that was typed without spaces but decoded to several words into a span for each word,
// each with its own touch points. Any thread may call.
class SegmentationTransformersInterface {
 public:
  virtual ~SegmentationTransformersInterface() = default;

  // Cuts the span by the words of the candidate that was written into it. Answers how many spans
  // were added: the last word is that many places further on. 0: nothing was done.
  virtual int SegmentSpan(InputContext* context, const DecodedCandidate& candidate,
                          int span_index) const = 0;

  enum class AutoCommitResult { kNothing, kCommitted, kCommittedDecodeAgain };
  // Commits the first words of a long composing text once the best candidates agree on them. The
  // results lose those words, and go when they began otherwise; when too few are left, the rest has
  // to be decoded again. `composing_text` becomes the rest.
  virtual AutoCommitResult AutoCommit(const DecodingContext& decoding_context,
                                      InputContext* context, Candidates* results,
                                      std::string* composing_text) const = 0;
};

// For languages that put spaces between words, and wherever the experiment is off, the answer does
// nothing.
std::unique_ptr<SegmentationTransformersInterface> CreateSegmentationTransformers(
    const LanguageUtilsInterface& language_utils, const SegmentationParams& params,
    const DecoderExperimentParams& experiment_params);

// Stands for the transformers of the moment, which may be replaced while others use them.
class SegmentationTransformersProxy : public SegmentationTransformersInterface {
 public:
  explicit SegmentationTransformersProxy(
      std::unique_ptr<SegmentationTransformersInterface> transformer);

  void SetTransformer(std::unique_ptr<SegmentationTransformersInterface> transformer);

  int SegmentSpan(InputContext* context, const DecodedCandidate& candidate,
                  int span_index) const override;
  AutoCommitResult AutoCommit(const DecodingContext& decoding_context, InputContext* context,
                              Candidates* results, std::string* composing_text) const override;

 private:
  std::shared_ptr<const SegmentationTransformersInterface> transformer() const;

  mutable Mutex mutex_;  // held only to copy or replace the pointer
  std::shared_ptr<const SegmentationTransformersInterface> transformer_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_SEGMENTATION_TRANSFORMERS_H_
