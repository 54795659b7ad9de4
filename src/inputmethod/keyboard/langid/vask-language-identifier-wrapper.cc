/*
 * Gets the languages of a text from the network, then cuts and rescales the list by a threshold
 * and the host's filter. Both questions go through FindLanguages and differ in the threshold
 * alone. The network stays as it was built; the filter is the only state that changes, and each
 * answer fetches it once.
 */
#include "inputmethod/keyboard/langid/vask-language-identifier-wrapper.h"

#include <utility>

namespace keyboard::langid {
namespace {

using nlp_vask::mobile::lang_id::kUnknownLanguageCode;
using nlp_vask::mobile::lang_id::LangId;
using nlp_vask::mobile::lang_id::ModelProvider;

// Of probabilities that sum up to 1 no two can reach 0.9, so a single language is left at most;
// 0.2 leaves room for several.
constexpr float kMinimumForOne = 0.9f;
constexpr float kMinimumForList = 0.2f;

}  // namespace

void ApplyLanguageFilter(const std::set<std::string>& allowed, float minimum,
                         std::vector<LanguageResult>* results) {
  float sum = 0;
  auto end = results->begin();
  for (; end != results->end(); ++end) {
    if (end->probability < minimum) break;
    if (!allowed.empty() && allowed.count(end->language) == 0) break;
    sum += end->probability;
  }
  // Nothing was cut, or the list was empty: the probabilities stay as they are, even when their
  // sum is not 1.
  if (end == results->end()) return;
  results->erase(end, results->end());
  // When the first language is cut already, the list is empty and nothing is divided by the sum of
  // 0.
  for (LanguageResult& result : *results) result.probability /= sum;
}

VaskLanguageIdentifierWrapper::VaskLanguageIdentifierWrapper(std::unique_ptr<const LangId> lang_id)
    : lang_id_(std::move(lang_id)) {}

std::vector<LanguageResult> VaskLanguageIdentifierWrapper::FindLanguages(std::string_view text,
                                                                         float minimum) const {
  std::vector<LanguageResult> results = lang_id_->FindLanguages(text);
  ApplyLanguageFilter(*allowed_languages_.Get(), minimum, &results);
  // Checked after the filter, and for the first place only: a text whose likeliest language is
  // unknown has no answer.
  if (!results.empty() && results[0].language == kUnknownLanguageCode) return {};
  return results;
}

std::optional<LanguageResult> VaskLanguageIdentifierWrapper::IdentifyLanguage(
    std::string_view text) const {
  std::vector<LanguageResult> results = FindLanguages(text, kMinimumForOne);
  if (results.empty()) return std::nullopt;
  return std::move(results[0]);
}

std::vector<LanguageResult> VaskLanguageIdentifierWrapper::IdentifyLanguages(
    std::string_view text) const {
  return FindLanguages(text, kMinimumForList);
}

void VaskLanguageIdentifierWrapper::SetLanguageFilter(std::set<std::string> languages) {
  allowed_languages_.Set(std::move(languages));
}

std::unique_ptr<LanguageIdentifierInterface> CreateVaskLanguageIdentifier(const std::string& path) {
  return std::make_unique<VaskLanguageIdentifierWrapper>(
      std::make_unique<LangId>(ModelProvider::FromFile(path)));
}

}  // namespace keyboard::langid
