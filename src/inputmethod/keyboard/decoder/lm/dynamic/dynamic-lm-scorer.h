#ifndef INPUTMETHOD_KEYBOARD_DECODER_LM_DYNAMIC_DYNAMIC_LM_SCORER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_LM_DYNAMIC_DYNAMIC_LM_SCORER_H_

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "absl/types/span.h"
#include "inputmethod/keyboard/decoder/lm/dynamic/dynamic-lm.h"

namespace keyboard::decoder::lm {

// Scores words with a user's language model after a context that stays the same. Made by
// DynamicLm::CreateScorer. Leaves a damaged model as it is and knows no words then.
class DynamicLmScorer {
 public:
  // The model must outlive the scorer.
  DynamicLmScorer(const DynamicLm* model, std::string_view context);

  float UnknownScore() const;  // minus infinity
  // The log-probability of the last word after the context and the words before it.
  float Score(absl::Span<const std::string> words) const;
  // What may follow the context and these words, unless the last of them is unknown.
  std::vector<std::pair<std::string, float>> Predict(absl::Span<const std::string> words) const;

 private:
  std::vector<std::string> WithContext(absl::Span<const std::string> words) const;

  const DynamicLm& model_;
  const std::vector<std::string> context_;
};

}  // namespace keyboard::decoder::lm

#endif  // INPUTMETHOD_KEYBOARD_DECODER_LM_DYNAMIC_DYNAMIC_LM_SCORER_H_
