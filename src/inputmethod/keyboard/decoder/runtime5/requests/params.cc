#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/inputcontext/input-context-store-interface.h"
#include "inputmethod/keyboard/decoder/metrics/pelltrax-logger-interface.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-language-params.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/adaptation/adaptation-learner.h"
#include "inputmethod/keyboard/decoder/runtime5/android-decoder-wrapper.h"
#include "inputmethod/keyboard/decoder/runtime5/keycorrection/key-correction-manager.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-delegator.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/learning/user-history-learner.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "inputmethod/keyboard/decoder/runtime5/params/flag-guards.h"
#include "inputmethod/keyboard/decoder/runtime5/streaming/android-decoder-interface.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/segmentation-transformers.h"

namespace keyboard {
namespace decoder {

void AndroidDecoderWrapper::SetRuntimeParams(const KeyboardRuntimeParams& params) {
  SetFlagGuards(params.flag_guards());
  parts_.decoding_context->SetRuntimeParams(params);
  parts_.context_store->SetParams(params);
  parts_.decoder->SetDropBadTopCandidate(params.drop_bad_top_candidate());
  parts_.adaptation_learner->UpdateSettings(params.adaptation_settings());
  parts_.key_correction->SetKeyCorrectionParams(params.experiment_values().key_correction_params());
  if (params.dynamic_lm_ngram_order() > 0) {
    parts_.user_history_learner->SetNgramOrder(params.dynamic_lm_ngram_order());
  }
}

void AndroidDecoderWrapper::SetDecoderExperimentParams(const DecoderExperimentParams& params) {
  experiment_params_.Set(params);
  parts_.decoder->SetDecoderExperimentParams(params);
  if (parts_.usage_logger != nullptr) parts_.usage_logger->SetExperimentParams(params);
  parts_.segmentation->SetTransformer(
      CreateSegmentationTransformers(*parts_.language_utils, SegmentationParams(), params));
  parts_.user_history_learner->SetLookupFlag(params.learner_knows_user_words());
}

void AndroidDecoderWrapper::SetKeyboardLanguageParams(const KeyboardLanguageParams& params) {
  if (params.language_code().empty()) {
    LOG(ERROR) << "No language code specified for keyboard_language_params";
    return;
  }
  std::unique_ptr<LanguageUtilsInterface> utils =
      MakeLanguageUtils(parts_.decoding_context.get(), params);
  const std::vector<std::string> languages = parts_.language_utils->GetLanguages();
  if (!languages.empty() && languages.front() == params.language_code()) {
    parts_.language_utils->SetPrimary(std::move(utils));
  } else {
    parts_.language_utils->AddDelegate(std::move(utils));
  }
}

}  // namespace decoder
}  // namespace keyboard
