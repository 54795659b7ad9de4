#ifndef NLP_VASK_FEATURE_EXTRACTOR_H_
#define NLP_VASK_FEATURE_EXTRACTOR_H_

#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "nlp/vask/fel-parser.h"
#include "nlp/vask/parameter-context.h"
#include "speech/decoder/common/registry.h"

namespace nlp_vask::mobile {

// Something found in a text, such as a triple of letters.
struct Feature {
  int32_t base = 0;  // the place of its function in the embedding space
  int32_t id = 0;    // its row in the space's embeddings
  float weight = 1;
};
using FeatureVector = std::vector<Feature>;

// Finds features of one kind in a prepared text. Immutable after `Setup`.
class FeatureFunction {
 public:
  explicit FeatureFunction(FeatureDescriptor descriptor) : descriptor_(std::move(descriptor)) {}
  virtual ~FeatureFunction() = default;

  // Reads its parameters. False, with an ERROR line, when it cannot do what they ask.
  virtual bool Setup() = 0;
  // How many ids there are.
  virtual int32_t DomainSize() const = 0;
  // Appends what `tokens` hold; `base` is the caller's business.
  virtual void Evaluate(const std::vector<std::string>& tokens, FeatureVector* features) const = 0;

  // The name that the model gives it, or else what the model wrote to ask for it.
  std::string FeatureName() const;

 protected:
  // The parameter's value; the default when it is missing, empty or nonsense.
  std::string GetParameter(const std::string& name, const std::string& default_value) const;
  int32_t GetIntParameter(const std::string& name, int32_t default_value) const;
  bool GetBoolParameter(const std::string& name, bool default_value) const;

 private:
  const FeatureDescriptor descriptor_;
};

// The feature functions that a model may ask for, by type.
using FeatureFunctionRegistry =
    speech::Registry<std::string, FeatureFunction, const FeatureDescriptor&>;

// Logs that a model asks for something that is in no registry.
void LogUnknownComponent(const char* registry, const std::string& name);

// Takes from a text what a network looks at: a vector of features for each of its embedding spaces.
// The model says which in its parameters `PREFIX_features` and `PREFIX_embedding_dims`.
//
// Immutable after `Setup`.
class EmbeddingFeatureExtractor {
 public:
  // False, with ERROR lines, when the model asks for what is not there.
  bool Setup(const ParameterContext& parameters, const std::string& prefix);

  std::vector<FeatureVector> ExtractFeatures(const std::vector<std::string>& tokens) const;

  size_t NumSpaces() const { return spaces_.size(); }
  size_t NumFunctions(size_t space) const { return spaces_[space].size(); }

 private:
  struct Function {
    std::unique_ptr<const FeatureFunction> function;
    bool is_continuous;  // its weights count; otherwise each of its features counts as 1
  };
  using Space = std::vector<Function>;

  static bool SetupSpace(const std::string& specification, Space* space);

  std::vector<Space> spaces_;
};

}  // namespace nlp_vask::mobile

#endif  // NLP_VASK_FEATURE_EXTRACTOR_H_
