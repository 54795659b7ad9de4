/*
 * Builds a decoder session from its parameters and puts it into service. Assembly runs in order of
 * dependency: the context, the language utilities and the logger come first, then the decoder and
 * the learners, and last the transformers that point to them. The parts refer to each other by raw
 * pointers, while `Parts`, and later the wrapper, owns them. `CreateDecoderSession` does the
 * assembly under a lock, then directs bad-word questions to the new session and hands it to
 * `Decoders`.
 */
#include "inputmethod/keyboard/decoder/runtime5/decoder-assembly.h"

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "base/logging.h"
#include "base/mutex.h"
#include "inputmethod/keyboard/decoder/bad_word/bad-word-service.h"
#include "inputmethod/keyboard/decoder/inputcontext/input-context-store.h"
#include "inputmethod/keyboard/decoder/proto/android-decoder-params.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder-params.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/adaptation/adaptation-learner.h"
#include "inputmethod/keyboard/decoder/runtime5/android-decoder-wrapper.h"
#include "inputmethod/keyboard/decoder/runtime5/decoders.h"
#include "inputmethod/keyboard/decoder/runtime5/fst/make-personalized-decoder.h"
#include "inputmethod/keyboard/decoder/runtime5/keycorrection/key-correction-manager.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-delegator.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/learning/blacklist-assembly.h"
#include "inputmethod/keyboard/decoder/runtime5/learning/user-history-learner.h"
#include "inputmethod/keyboard/decoder/runtime5/learning/vocabulary-store.h"
#include "inputmethod/keyboard/decoder/runtime5/logging/pelltrax-logger.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "inputmethod/keyboard/decoder/runtime5/streaming/streaming-decoder.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/autospace-punctuation-transformer.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/commit-transformer.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/delete-transformer.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/key-press-transformer.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/revert-transformer.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/segmentation-transformers.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/selection-recapitalization-transformer.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/suggestion-transformer.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/voice-transformer.h"

namespace keyboard {
namespace decoder {
namespace {

constexpr int kUnlearningRate = 2;

// Called for the decoder and again for the user history learner, so both work with the same
// unlearning rate. Fields that are not set here, such as the n-gram order that the learner reads,
// keep the defaults of the message.
android::AndroidDecoderParams AndroidParams() {
  android::AndroidDecoderParams params;
  params.mutable_dynamic_lm_params()->set_unlearning_rate(kUnlearningRate);
  return params;
}

// What the decoders of the session get to see.
KeyboardDecoderParams ParamsForDecoders(const KeyboardDecoderParams& params) {
  KeyboardDecoderParams copy = params;
  copy.clear_language_params();
  copy.clear_use_default_keyboard_layout();
  // A message that is present but lists no locales still counts as set. Clearing it makes empty
  // overrides look the same as none.
  if (params.fst_model_params_overrides().locales().empty()) {
    copy.clear_fst_model_params_overrides();
  }
  return copy;
}

// Null without a language, or when one has no code.
std::unique_ptr<LanguageUtilsDelegator> MakeLanguageUtilsDelegator(
    const DecodingContext* decoding_context, const KeyboardDecoderParams& params) {
  std::unique_ptr<LanguageUtilsDelegator> all;
  for (const KeyboardLanguageParams& language : params.language_params()) {
    std::unique_ptr<LanguageUtilsInterface> utils = MakeLanguageUtils(decoding_context, language);
    // One failure gives up the whole set: if the first language works and the second does not, the
    // utilities already built for the first are destroyed and the caller gets null.
    if (utils == nullptr) return nullptr;
    // The first language creates the delegator and later ones join it in the order of the
    // parameters. Without any language the loop does not run and `all` stays null.
    if (all == nullptr) {
      all = std::make_unique<LanguageUtilsDelegator>(std::move(utils));
    } else {
      all->AddDelegate(std::move(utils));
    }
  }
  return all;
}

}  // namespace

std::unique_ptr<AndroidDecoderWrapper> AssembleDecoderPipeline(const KeyboardDecoderParams& params,
                                                               AndroidDecoderWrapper::Parts parts) {
  // Has to exist before the language utilities, which are given a pointer to it.
  if (parts.decoding_context == nullptr) {
    parts.decoding_context = std::make_unique<DecodingContext>();
  }
  DecodingContext* const context = parts.decoding_context.get();
  // Utilities that the caller supplies are used without a look at `language_params`, so an empty
  // list does not lead to null then.
  if (parts.language_utils == nullptr) {
    parts.language_utils = MakeLanguageUtilsDelegator(context, params);
    if (parts.language_utils == nullptr) return nullptr;
  }
  // This pointer and the ones taken below stay valid when `parts` is moved into the wrapper:
  // moving a `unique_ptr` changes the owner, not the address of the object.
  LanguageUtilsDelegator* const utils = parts.language_utils.get();
  if (parts.usage_logger == nullptr) parts.usage_logger = std::make_unique<PelltraxLogger>(utils);
  PelltraxLoggerInterface* const logger = parts.usage_logger.get();

  // The decoder tells the adaptation of each language that it loads.
  if (parts.adaptation_learner == nullptr) {
    parts.adaptation_learner = std::make_unique<adaptation::AdaptationLearner>(
        params.adaptation_state_dir(), utils, logger);
  }
  // A supplied decoder is not told of the context, utilities or learner chosen here; whoever
  // passes one in has to connect it to them.
  if (parts.decoder == nullptr) {
    StreamingDecoder::Options options;
    options.android_params = AndroidParams();
    // A reduced copy: the languages and the layout flag are dealt with in this file and are not
    // handed on.
    options.decoder_params = ParamsForDecoders(params);
    options.decoding_context = context;
    options.language_utils = utils;
    options.adaptation_learner = parts.adaptation_learner.get();
    options.decoder_factory = MakePersonalizedDecoder;
    parts.decoder = std::make_unique<StreamingDecoder>(std::move(options));
  }
  AndroidDecoderInterface* const decoder = parts.decoder.get();
  // Needed by the user history learner that follows, which gets a pointer to it.
  if (parts.blacklist == nullptr) parts.blacklist = std::make_unique<BlacklistAssembly>();
  if (parts.user_history_learner == nullptr) {
    const android::AndroidDecoderParams android_params = AndroidParams();
    UserHistoryLearner::Options options;
    // Read from the same parameters that a decoder built above receives, not from constants of its
    // own, so that the two cannot drift apart.
    options.ngram_order = android_params.dynamic_lm_params().max_ngram_order();
    options.unlearning_rate = android_params.dynamic_lm_params().unlearning_rate();
    parts.user_history_learner =
        std::make_unique<UserHistoryLearner>(options, utils, context, parts.blacklist.get());
  }
  // Comes after the decoder and the user history learner because it takes pointers to both.
  if (parts.vocabulary_store == nullptr) {
    parts.vocabulary_store =
        std::make_unique<VocabularyStore>(decoder, parts.user_history_learner.get(), utils);
  }

  // From here on members are assigned without a check for null, so anything the caller put into
  // them is replaced. The segmentation comes first, as the commit and suggestion transformers both
  // point to it.
  parts.segmentation = std::make_unique<SegmentationTransformersProxy>(
      CreateSegmentationTransformers(*utils, SegmentationParams(), DecoderExperimentParams()));
  SegmentationTransformersInterface* const segmentation = parts.segmentation.get();
  parts.key_press = std::make_unique<KeyPressTransformer>(utils, context, logger);
  parts.autospace = std::make_unique<AutospacePunctuationTransformer>(utils, context, logger);
  parts.commit = std::make_unique<CommitTransformer>(utils, context, decoder, segmentation);
  parts.deletion = std::make_unique<DeleteTransformer>(context, logger);
  parts.revert = std::make_unique<RevertTransformer>(context);
  parts.suggestion = std::make_unique<SuggestionTransformer>(utils, context, decoder, segmentation);
  parts.voice =
      std::make_unique<VoiceTransformer>(utils, context, logger, parts.vocabulary_store.get());
  parts.recapitalization = std::make_unique<SelectionRecapitalizationTransformer>(utils);
  parts.context_store = std::make_unique<InputContextStore>(utils);
  parts.key_correction = std::make_unique<KeyCorrectionManager>(utils, logger);

  // `parts` is empty after this move. Whatever still needs one of its members must use a raw
  // pointer taken earlier or go through the wrapper.
  auto wrapper = std::make_unique<AndroidDecoderWrapper>(std::move(parts));
  // Has to wait for the wrapper, since the layout is set through it.
  if (params.use_default_keyboard_layout()) wrapper->SetDefaultKeyboardLayout();
  return wrapper;
}

void CreateDecoderSession(const KeyboardDecoderParams& params, Decoders* decoders,
                          bad_word::BadWordServiceDelegator* bad_words) {
  // Created at the first call and never deleted, so no destructor can run at exit while a thread
  // still holds or awaits it.
  static Mutex* const mutex = new Mutex;
  MutexLock lock(mutex);
  // The lock covers the slow assembly too. Otherwise two callers could cross: the first sets the
  // bad words, the second sets both, and then the first replaces the decoder.
  std::unique_ptr<AndroidDecoderWrapper> wrapper = AssembleDecoderPipeline(params);
  // Returns before `bad_words` or `decoders` has been touched, so neither can be left with half a
  // change.
  if (wrapper == nullptr) {
    LOG(ERROR) << "No language_params entry in KeyboardDecoderParams";
    return;
  }
  // All variants of a language share what the user has taught.
  std::vector<std::string> keys;
  for (const KeyboardLanguageParams& language : params.language_params()) {
    keys.push_back(language.language_code());
  }
  // Must come before the next statement, which moves the wrapper away and leaves this pointer
  // null.
  bad_words->SetDelegate(wrapper->bad_word_service());
  decoders->CreateOrResetDecoder(std::move(keys), std::move(wrapper));
}

}  // namespace decoder
}  // namespace keyboard
