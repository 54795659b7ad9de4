/*
 * Passes each question to the one model that the type given at construction allows, and turns the
 * answer into a response proto. LoadModel fills at most one of the two pointers, so once
 * IsModelLoaded holds, model_type_ alone tells which pointer may be followed. An embedding network
 * reads a whole text, either the typed spans or the request's text; TensorFlow Lite is asked word
 * by word and takes no part in lists and filters.
 */
#include "inputmethod/keyboard/langid/language-identifier-wrapper.h"

#include <utility>
#include <vector>

#include "absl/strings/str_split.h"
#include "base/logging.h"
#include "inputmethod/keyboard/langid/vask-language-identifier-wrapper.h"

namespace keyboard::langid {
namespace {

using decoder::LanguageIdentificationRequest;
using decoder::LanguageIdentificationResponse;
using ravelin::predictondevice::lang_id::LangIdApi;
using ravelin::predictondevice::lang_id::LangIdPrediction;

LanguageIdentificationResponse NotFound() {
  LanguageIdentificationResponse response;
  response.set_found(false);
  return response;
}

// The text that was typed in this session: the other spans belong to no segment.
std::string TypedText(const decoder::InputContext& context) {
  constexpr int32_t kNoSegment = -1;
  std::string text;
  for (const decoder::TextSpan& span : context.spans()) {
    if (span.segment_id() != kNoSegment) text += span.text();
  }
  return text;
}

}  // namespace

// The pointers are plain members that are replaced without a lock, so loading has to end before
// other threads ask. A second load builds a new identifier, which starts without a filter.
void LanguageIdentifierWrapper::LoadModel(const std::string& path) {
  if (model_type_ == kTfliteModel) tflite_identifier_ = LangIdApi::Create(path);
  if (model_type_ == kVaskModel) vask_identifier_ = CreateVaskLanguageIdentifier(path);
}

bool LanguageIdentifierWrapper::IsModelLoaded() const {
  return vask_identifier_ != nullptr || tflite_identifier_ != nullptr;
}

LanguageIdentificationResponse LanguageIdentifierWrapper::IdentifyLanguage(
    const LanguageIdentificationRequest& request) const {
  if (!IsModelLoaded()) {
    LOG(WARNING) << "Language identification requested before langid model was loaded.";
    return NotFound();
  }
  if (model_type_ == kTfliteModel) return IdentifyWithTfliteModel(request);
  const auto result = vask_identifier_->IdentifyLanguage(TypedText(request.input_context()));
  if (!result) return NotFound();
  LanguageIdentificationResponse response;
  response.set_found(true);
  // The single answer goes into `language` alone; `languages` and `scores` stay empty.
  response.set_language(result->language);
  return response;
}

// Keeps the likeliest prediction of each word, so languages(i) and scores(i) belong together. A
// word without a prediction adds nothing, so i need not be the word's own position.
LanguageIdentificationResponse LanguageIdentifierWrapper::IdentifyWithTfliteModel(
    const LanguageIdentificationRequest& request) const {
  LanguageIdentificationResponse response;
  const std::vector<std::string> words = absl::StrSplit(request.text(), ' ');
  for (const std::string& word : words) {
    LangIdPrediction best;
    for (LangIdPrediction& prediction : tflite_identifier_->Predict(word)) {
      // An empty language means that nothing was taken yet, so the first prediction is taken
      // whatever its probability. On a tie the earlier one stays: of 0.2, 0.7 and 0.7 the second
      // wins.
      if (best.language.empty() || prediction.probability > best.probability) {
        best = std::move(prediction);
      }
    }
    if (best.language.empty()) continue;
    response.add_languages(best.language);
    response.add_scores(best.probability);
  }
  if (response.languages_size() > 0) response.set_found(true);
  return response;
}

LanguageIdentificationResponse LanguageIdentifierWrapper::IdentifyLanguages(
    const LanguageIdentificationRequest& request) const {
  if (!IsModelLoaded()) {
    LOG(WARNING) << "Language identification requested before langid model was loaded.";
    return NotFound();
  }
  if (model_type_ != kVaskModel) return NotFound();
  LanguageIdentificationResponse response;
  for (const LanguageResult& result : vask_identifier_->IdentifyLanguages(request.text())) {
    response.add_languages(result.language);
    response.add_scores(result.probability);
  }
  response.set_found(response.languages_size() > 0);
  return response;
}

void LanguageIdentifierWrapper::SetLanguageFilter(std::set<std::string> languages) {
  // A filter that comes too early is dropped, not kept for later: the host has to set it again
  // after LoadModel.
  if (!IsModelLoaded()) {
    LOG(WARNING) << "Cannot set language results filter before loading model.";
    return;
  }
  if (model_type_ == kVaskModel) vask_identifier_->SetLanguageFilter(std::move(languages));
}

}  // namespace keyboard::langid
