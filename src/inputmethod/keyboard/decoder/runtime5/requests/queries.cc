#include <string>
#include <string_view>
#include <vector>

#include "i18n/utf8/keyboard_text.h"
#include "inputmethod/keyboard/decoder/inputcontext/input-context-store-interface.h"
#include "inputmethod/keyboard/decoder/metrics/pelltrax-logger-interface.h"
#include "inputmethod/keyboard/decoder/runtime5/adaptation/adaptation-learner.h"
#include "inputmethod/keyboard/decoder/runtime5/android-decoder-wrapper.h"
#include "inputmethod/keyboard/decoder/runtime5/keycorrection/key-correction-manager.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-delegator.h"
#include "inputmethod/keyboard/decoder/runtime5/learning/blacklist-assembly.h"
#include "inputmethod/keyboard/decoder/runtime5/streaming/android-decoder-interface.h"

namespace keyboard {
namespace decoder {

void AndroidDecoderWrapper::FinishSession() {
  if (parts_.usage_logger == nullptr) return;
  parts_.usage_logger->LogSessionContext(
      parts_.context_store->MakeGetInputContextResponse({}).input_context());
}

GetInputContextResponse AndroidDecoderWrapper::GetInputContext(
    const GetInputContextRequest& request) {
  GetInputContextResponse response = parts_.context_store->MakeGetInputContextResponse(request);
  for (std::string& language : parts_.language_utils->GetLanguages()) {
    response.mutable_response_metadata()->add_locales(std::move(language));
  }
  return response;
}

GetDebugInputContextResponse AndroidDecoderWrapper::GetDebugInputContext() {
  GetDebugInputContextResponse response;
  parts_.context_store->GetDebugInputContext(&response);
  return response;
}

std::vector<std::string> AndroidDecoderWrapper::GetLanguageModelsContainingTerms(
    std::string_view term) {
  return parts_.decoder->GetLanguageModelsContainingTerm(RemoveZeroWidthSpaces(term));
}

GetBlacklistedWordsResponse AndroidDecoderWrapper::GetBlacklistedWords() {
  GetBlacklistedWordsResponse response;
  for (const std::string& word : parts_.blacklist->GetTerms()) response.add_words(word);
  return response;
}

KeyCorrectionResponse AndroidDecoderWrapper::PerformKeyCorrection(
    const KeyCorrectionRequest& request) {
  KeyCorrectionResponse response;
  parts_.key_correction->PerformKeyCorrection(request, &response);
  return response;
}

bool AndroidDecoderWrapper::CorrectTouchData(TouchData* touch_data) {
  return parts_.key_correction->CorrectKeyPress(touch_data);
}

GetDebugStateResponse AndroidDecoderWrapper::GetDebugState() {
  GetDebugStateResponse response;
  *response.mutable_decoder_debug_state() = parts_.decoder->GetDebugState();
  *response.mutable_adaptation_debug_state() = parts_.adaptation_learner->GetDebugState();
  *response.mutable_key_correction_visual_info() =
      parts_.key_correction->GetKeyCorrectionVisualInfo();
  return response;
}

SuggestionMode AndroidDecoderWrapper::GetSuggestionMode() const {
  return parts_.context_store->GetSuggestionMode();
}

std::string AndroidDecoderWrapper::GetSpatialModelVersion() {
  return parts_.decoder->GetSpatialModelVersion();
}

std::string AndroidDecoderWrapper::GetLanguageCode(int locale_id) const {
  return parts_.language_utils->GetLanguageCodeForIndex(locale_id);
}

}  // namespace decoder
}  // namespace keyboard
