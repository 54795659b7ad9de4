#ifndef NLP_VASK_LANG_ID_H_
#define NLP_VASK_LANG_ID_H_

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/strings.h"
#include "nlp/vask/embedding-network.h"
#include "nlp/vask/feature-extractor.h"
#include "nlp/vask/model-provider.h"

namespace nlp_vask::mobile::lang_id {

struct LanguageResult {
  std::string language;
  float probability;
};

// Answered for a text in no language that the model knows.
constexpr char kUnknownLanguageCode[] = "und";

// Gives a text a probability for each language that a model knows. The text is cut into words, the
// model's features are taken from them, and its network turns these into a score for each language.
//
// Immutable: any thread may ask.
class LangId {
 public:
  // With null, or a model whose parts do not fit together, every answer is ("und", 1.0).
  explicit LangId(std::unique_ptr<const ModelProvider> model_provider);

  // Likeliest first.
  std::vector<LanguageResult> FindLanguages(std::string_view text) const;

  bool is_valid() const { return network_ != nullptr; }

  // What the model's makers advise. The keyboard has its own minimums.
  float reliability_threshold() const { return reliability_threshold_; }
  const StringMap<float>& per_language_thresholds() const { return per_language_thresholds_; }
  int32_t model_version() const { return model_version_; }

 private:
  bool Setup(const ParameterContext& parameters);
  bool FeaturesFitNetwork() const;
  std::string LanguageName(size_t output) const;

  const std::unique_ptr<const ModelProvider> model_provider_;
  bool lowercase_input_ = false;
  EmbeddingFeatureExtractor feature_extractor_;
  std::unique_ptr<const EmbeddingNetwork> network_;  // null when the model is not valid
  float reliability_threshold_ = 0.5f;
  StringMap<float> per_language_thresholds_;
  int32_t model_version_ = 0;
};

}  // namespace nlp_vask::mobile::lang_id

#endif  // NLP_VASK_LANG_ID_H_
