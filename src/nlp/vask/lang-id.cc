/*
 * Finds the probable languages of a text with a model from a provider. The constructor reads the
 * model's parameters, checks that its features fit its network, and only then creates the network.
 * FindLanguages cuts the text into words, turns them into features, has the network score them and
 * makes sorted probabilities of the scores. When the model cannot be used or gives no scores, the
 * answer is the unknown language with probability 1.
 */
#include "nlp/vask/lang-id.h"

#include <algorithm>
#include <utility>

#include "absl/strings/str_split.h"
#include "base/logging.h"
#include "nlp/vask/lang-id-text.h"

namespace nlp_vask::mobile::lang_id {
namespace {

// Reads "en=0.5,pt=0.7"; what makes no sense is left out.
StringMap<float> ParseThresholds(const std::string& text) {
  StringMap<float> thresholds;
  const std::vector<std::string> tokens = absl::StrSplit(text, ',', absl::SkipEmpty());
  for (const std::string& token : tokens) {
    const std::vector<std::string> parts = absl::StrSplit(token, '=');
    float threshold;
    // "en" has one part and "en=0.5=1" three, so both are left out. If a language comes twice, the
    // later value stays.
    if (parts.size() == 2 && ParseFloat(parts[1], &threshold)) {
      thresholds[parts[0]] = threshold;
    } else {
      LOG(ERROR) << "Broken token: \"" << token << "\"";
    }
  }
  return thresholds;
}

}  // namespace

LangId::LangId(std::unique_ptr<const ModelProvider> model_provider)
    : model_provider_(std::move(model_provider)) {
  if (model_provider_ == nullptr) {
    LOG(ERROR) << "Invalid model provider";
  } else if (!Setup(model_provider_->parameters())) {
    LOG(ERROR) << "Unable to Setup() LangId";
  } else {
    // The network refers to the provider's parameters without a copy, so the provider must live as
    // long as the network.
    network_ = std::make_unique<EmbeddingNetwork>(&model_provider_->network());
  }
}

bool LangId::Setup(const ParameterContext& parameters) {
  lowercase_input_ = parameters.GetBool("lang_id_lowercase_input", false);
  if (!feature_extractor_.Setup(parameters, "language_identifier")) return false;
  reliability_threshold_ = parameters.GetFloat("reliability_thresh", 0.5f);
  per_language_thresholds_ = ParseThresholds(parameters.Get("per_lang_reliability_thresholds", ""));
  model_version_ = parameters.GetInt("model_version", 0);
  // Comes last, since it compares the spaces that the extractor has just set up.
  return FeaturesFitNetwork();
}

bool LangId::FeaturesFitNetwork() const {
  const std::vector<EmbeddingSpace>& spaces = model_provider_->network().spaces;
  if (feature_extractor_.NumSpaces() != spaces.size()) {
    LOG(ERROR) << feature_extractor_.NumSpaces() << " feature specifications, but the network has "
               << spaces.size() << " embedding spaces";
    return false;
  }
  for (size_t i = 0; i < spaces.size(); ++i) {
    // Fewer functions than places are accepted. With more, a feature's base would point past the
    // places that the network has for this space.
    if (feature_extractor_.NumFunctions(i) > static_cast<size_t>(spaces[i].num_features)) {
      LOG(ERROR) << feature_extractor_.NumFunctions(i) << " features in embedding space " << i
                 << ", which has places for " << spaces[i].num_features;
      return false;
    }
  }
  return true;
}

std::vector<LanguageResult> LangId::FindLanguages(std::string_view text) const {
  const std::vector<LanguageResult> unknown = {{kUnknownLanguageCode, 1.0f}};
  if (!is_valid()) return unknown;
  // A text without letters is not turned away: the network scores it without words.
  const auto words = LangIdPreprocessText(text, lowercase_input_);
  const auto scores = network_->ComputeFinalScores(feature_extractor_.ExtractFeatures(words));
  if (!scores) return unknown;
  std::vector<LanguageResult> results;
  for (const float probability : ComputeSoftmax(*scores)) {
    // The size before the push is the number of the output, so names must be given before sorting
    // changes the places.
    results.push_back({LanguageName(results.size()), probability});
  }
  std::sort(results.begin(), results.end(), [](const auto& a, const auto& b) {
    // Equal probabilities go by name, as std::sort promises no order for equals. The scores are
    // finite, so no NaN disturbs the comparison.
    return a.probability != b.probability ? a.probability > b.probability : a.language < b.language;
  });
  return results;
}

std::string LangId::LanguageName(size_t output) const {
  const std::vector<std::string>& languages = model_provider_->languages();
  // A model may have more outputs than names; each one beyond the list is reported as unknown, and
  // the others keep their names.
  if (output < languages.size()) return languages[output];
  LOG(ERROR) << "Softmax label " << output << " outside range [0, " << languages.size() << ")";
  return kUnknownLanguageCode;
}

}  // namespace nlp_vask::mobile::lang_id
