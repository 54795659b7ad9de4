#ifndef INPUTMETHOD_KEYBOARD_SPATIAL_MODEL_PORTABLE_TRAINING_SPATIAL_MODEL_FEATURIZER_H_
#define INPUTMETHOD_KEYBOARD_SPATIAL_MODEL_PORTABLE_TRAINING_SPATIAL_MODEL_FEATURIZER_H_

#include <cstdint>
#include <optional>
#include <set>
#include <string_view>
#include <vector>

#include "inputmethod/keyboard/spatial_model/portable_training/spatial-model-training.pb.h"

namespace keyboard {
namespace spatial_model {
namespace portable {

// Names between colons. One that is no pattern is skipped after an ERROR line.
std::set<ExtractionPattern> ParseExtractionPattern(std::string_view text);

// Turns recorded typing into examples that a spatial model can learn from: for each stretch of a
// few words the keyboard, the letters meant, and the touches with their shape.
//
// Immutable: any thread may convert.
class SpatialModelFeaturizer {
 public:
  explicit SpatialModelFeaturizer(const SpatialModelFeaturizerParams& params);

  // Nothing, after an ERROR line, when the lists of the sequence differ in length or the layout has
  // no key that types. A response without examples: no stretch has the patterns asked for.
  std::optional<SpatialModelFeaturizerResponse> ConvertToTfExamples(
      const SpatialModelFeaturizerRequest& request) const;

 private:
  struct Stretch {
    int32_t first;
    int32_t count;
  };

  std::vector<Stretch> FindStretches(const SpatialSequence& sequence) const;
  bool IsWanted(const SpatialSequence& sequence, const Stretch& stretch) const;

  const int32_t min_span_count_;
  const int32_t max_span_count_;
  const std::set<ExtractionPattern> include_patterns_;
  const std::set<ExtractionPattern> exclude_patterns_;
};

}  // namespace portable
}  // namespace spatial_model
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_SPATIAL_MODEL_PORTABLE_TRAINING_SPATIAL_MODEL_FEATURIZER_H_
