/*
 * Counts the letters of all tokens by script and gives one feature for each script that occurs,
 * weighted with its share. Setup must succeed before Evaluate, which uses the detector made there.
 * The factory is registered by a static initialiser, so a model can ask for the feature by name.
 */
#include <algorithm>
#include <cstdint>
#include <memory>
#include <string_view>

#include "nlp/vask/feature-extractor.h"
#include "nlp/vask/script-detector.h"
#include "util/utf8/utf8.h"

namespace nlp_vask::mobile::lang_id {
namespace {

// The share that each writing system has in the letters of a text.
class RelevantScriptFeature : public FeatureFunction {
 public:
  using FeatureFunction::FeatureFunction;

  bool Setup() override {
    const std::string name = GetParameter("script_detector_name", "tiny-script-detector");
    detector_ = ScriptDetectorRegistry::Get().Create(name);
    if (detector_ == nullptr) {
      LogUnknownComponent("script detector", name);
      return false;
    }
    num_scripts_ = GetIntParameter("num_supported_scripts", 172);
    return true;
  }

  int32_t DomainSize() const override { return num_scripts_; }

  void Evaluate(const std::vector<std::string>& tokens, FeatureVector* features) const override {
    // The tiny detector's largest script is 11, so 172 supported scripts still need only 12
    // counts.
    std::vector<int32_t> counts(std::min(num_scripts_, detector_->GetMaxScript() + 1));
    int32_t total = 0;
    for (std::string_view token : tokens) {
      // Relies on a mark of one byte at each end.
      token = token.substr(1, token.size() - 2);  // without its marks
      while (!token.empty()) {
        // At a cut-off end substr gives what is left, so remove_prefix cannot go too far.
        const std::string_view character = token.substr(0, Utf8CharLength(token[0]));
        token.remove_prefix(character.size());
        const size_t script = detector_->GetScript(character);
        // Skipped characters stay out of the total too, so the shares add up to 1.
        if (script >= counts.size()) continue;
        ++counts[script];
        ++total;
      }
    }
    for (size_t script = 0; script < counts.size(); ++script) {
      if (counts[script] == 0) continue;
      const float share = static_cast<float>(counts[script]) / static_cast<float>(total);
      features->push_back({0, static_cast<int32_t>(script), share});
    }
  }

 private:
  std::unique_ptr<const ScriptDetector> detector_;
  int32_t num_scripts_ = 0;
};

const bool registered = FeatureFunctionRegistry::Get().RegisterClass<RelevantScriptFeature>(
    "continuous-bag-of-relevant-scripts");

}  // namespace
}  // namespace nlp_vask::mobile::lang_id
