/*
 * Stores a model's name and answers vocabulary lookups.
 */
#include "speech/decoder2/rescoring/rescoring_lm.h"

#include "speech/decoder2/rescoring/rescoring_lm_params.pb.h"

namespace speech_decoder {

util::Status RescoringLm::Initialize(const RescoringLmParams& params) {
  name_ = params.model_name();
  return InitializeLm(params);
}

bool RescoringLm::IsLabelOutsideSet(int32_t label) const {
  if (vocabulary_ == nullptr) return false;
  // A negative label becomes a huge index and so counts as outside. Without a vocabulary nothing
  // does.
  const size_t bit = static_cast<uint32_t>(label);
  return bit >= vocabulary_->size() || !(*vocabulary_)[bit];
}

}  // namespace speech_decoder
