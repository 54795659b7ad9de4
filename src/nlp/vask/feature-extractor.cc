/*
 * Builds feature functions from a model's parameters and runs them over the words of a text. Setup
 * cuts the list of features at semicolons, one piece for each embedding space, and SetupSpace
 * parses a piece and fetches its functions from the registry. They stay in the order written, and
 * ExtractFeatures relies on that: a function's place in its space becomes the base of its
 * features. Setup appends to the spaces and leaves what it has built when it fails.
 */
#include "nlp/vask/feature-extractor.h"

#include "absl/strings/match.h"
#include "absl/strings/str_split.h"
#include "base/logging.h"

namespace nlp_vask::mobile {
namespace {

// The pieces between the separators, empty ones included; an empty text has none.
std::vector<std::string> SplitAll(const std::string& text, char separator) {
  // StrSplit gives one empty piece for an empty text, so a missing parameter would count as one
  // space.
  if (text.empty()) return {};
  return absl::StrSplit(text, separator);
}

}  // namespace

std::string FeatureFunction::FeatureName() const {
  // Without a name, the text also holds the parameters and inner features.
  return descriptor_.name.empty() ? FelToString(descriptor_) : descriptor_.name;
}

std::string FeatureFunction::GetParameter(const std::string& name,
                                          const std::string& default_value) const {
  // The first match wins: "k=a,k=2" gives "a" for k.
  for (const auto& [key, value] : descriptor_.parameters) {
    if (key == name) return value;
  }
  return default_value;
}

int32_t FeatureFunction::GetIntParameter(const std::string& name, int32_t default_value) const {
  const std::string text = GetParameter(name, "");
  int32_t value = default_value;
  // A missing parameter arrives here as an empty text and gives the default without an ERROR line.
  if (!text.empty() && !ParseInt32(text, &value)) {
    LOG(ERROR) << "Unable to parse '" << text << "' as int for parameter " << name;
  }
  return value;
}

bool FeatureFunction::GetBoolParameter(const std::string& name, bool default_value) const {
  const std::string text = GetParameter(name, "");
  if (text == "true") return true;
  if (text == "false") return false;
  if (!text.empty()) {
    LOG(ERROR) << "Illegal value '" << text << "' for bool parameter " << name;
  }
  return default_value;
}

void LogUnknownComponent(const char* registry, const std::string& name) {
  LOG(ERROR) << "Unknown " << registry << " component: " << name;
  LOG(ERROR) << "Unknown RegisterableClass " << name;
}

bool EmbeddingFeatureExtractor::Setup(const ParameterContext& parameters,
                                      const std::string& prefix) {
  const auto specifications = SplitAll(parameters.Get(prefix + "_features", ""), ';');
  const auto dimensions = SplitAll(parameters.Get(prefix + "_embedding_dims", ""), ';');
  for (const std::string& dimension : dimensions) {
    int32_t ignored;  // the network's matrices say it, too
    if (!ParseInt32(dimension, &ignored)) {
      LOG(ERROR) << "Unable to parse " << dimension;
      return false;
    }
  }
  // The two lists go together by place: "a;b" needs dimensions such as "8;4".
  if (dimensions.size() != specifications.size()) {
    LOG(ERROR) << specifications.size() << " feature specifications, but " << dimensions.size()
               << " embedding dimensions";
    return false;
  }
  for (const std::string& specification : specifications) {
    if (!SetupSpace(specification, &spaces_.emplace_back())) return false;
  }
  return true;
}

bool EmbeddingFeatureExtractor::SetupSpace(const std::string& specification, Space* space) {
  std::vector<FeatureDescriptor> descriptors;
  if (!ParseFel(specification, &descriptors)) {
    LOG(ERROR) << "Error parsing the FEL spec " << specification;
    return false;
  }
  for (const FeatureDescriptor& descriptor : descriptors) {
    auto function = FeatureFunctionRegistry::Get().Create(descriptor.type, descriptor);
    if (function == nullptr) {
      LogUnknownComponent("light sentence feature function", descriptor.type);
      return false;
    }
    // This must come before DomainSize, which may rest on the parameters read here.
    if (!function->Setup()) return false;
    const std::string name = function->FeatureName();
    if (function->DomainSize() < 0) {
      LOG(ERROR) << "Illegal domain size for feature " << name << ": " << function->DomainSize();
      return false;
    }
    // The name decides, not the type: "continuous-bag-of-ngrams(...):triples" is called "triples",
    // so its weights are dropped.
    space->push_back({std::move(function), absl::StrContains(name, "continuous")});
  }
  return true;
}

std::vector<FeatureVector> EmbeddingFeatureExtractor::ExtractFeatures(
    const std::vector<std::string>& tokens) const {
  std::vector<FeatureVector> vectors(spaces_.size());
  for (size_t s = 0; s < spaces_.size(); ++s) {
    FeatureVector& features = vectors[s];
    for (size_t f = 0; f < spaces_[s].size(); ++f) {
      // Evaluate appends, so this marks where the function's own features begin. If the first
      // function found three, the second starts at 3 and its features get base 1.
      size_t i = features.size();
      spaces_[s][f].function->Evaluate(tokens, &features);
      for (; i < features.size(); ++i) {
        features[i].base = f;
        if (!spaces_[s][f].is_continuous) features[i].weight = 1;
      }
    }
  }
  return vectors;
}

}  // namespace nlp_vask::mobile
