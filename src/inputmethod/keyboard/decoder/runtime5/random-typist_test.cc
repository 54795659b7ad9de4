#include "testing/random-typist.h"

#include <gtest/gtest.h>

#include <memory>
#include <random>
#include <string>
#include <utility>

#include "i18n/utf8/emoji.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/inputcontext/input-context-store.h"
#include "inputmethod/keyboard/decoder/metrics/pelltrax-logger-interface.h"
#include "inputmethod/keyboard/decoder/runtime5/adaptation/adaptation-learner.h"
#include "inputmethod/keyboard/decoder/runtime5/android-decoder-wrapper.h"
#include "inputmethod/keyboard/decoder/runtime5/decoders.h"
#include "inputmethod/keyboard/decoder/runtime5/keycorrection/key-correction-manager.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-delegator.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/learning/blacklist-assembly.h"
#include "inputmethod/keyboard/decoder/runtime5/learning/user-history-learner.h"
#include "inputmethod/keyboard/decoder/runtime5/learning/vocabulary-store.h"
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
#include "testing/languages.h"
#include "testing/usage-log.h"

namespace keyboard {
namespace decoder {
namespace {

// Offers the typed text, now and then a correction that adds a letter, and some next words. Writes
// what was chosen into the text as ever.
class GuessingDecoder : public StreamingDecoder {
 public:
  using Candidates = std::vector<DecodedCandidate>;

  GuessingDecoder(const Options& options, std::string_view extra_letter)
      : StreamingDecoder(options), extra_letter_(extra_letter) {}

  bool Decode(InputContext* context, Candidates* candidates, fst::KeyPredictions*) override {
    if (candidates != nullptr) *candidates = Guess(*context);
    return true;
  }
  void UpdateStreamingState(int, InputContext* context, Candidates* candidates) override {
    if (candidates != nullptr) *candidates = Guess(*context);
  }
  bool DecodeLiteral(std::string_view literal, std::string_view, bool, int,
                     Candidates* candidates) override {
    if (!ContainsEmojiPart(literal)) *candidates = GuessFor(std::string(literal));
    return true;
  }

 private:
  Candidates Guess(const InputContext& context) {
    const TextSpan& last = context.spans(LastComposingSpanIndex(context));
    return GuessFor(last.touch_data().is_gesture() ? "hello" : last.text());
  }

  Candidates GuessFor(const std::string& text) {
    Candidates candidates;
    const auto add = [&](const std::string& guess) {
      DecodedCandidate candidate;
      candidate.set_text(guess);
      candidate.set_score(-1.0f - candidates.size());
      candidate.set_skip_autocorrect_validation(true);
      candidates.push_back(candidate);
    };
    if (text.empty()) {
      add("hello");
      add("aa");
      return candidates;
    }
    if (random_() % 3 == 0 && text != "hello") add(text + extra_letter_);
    add(text);
    add(text + extra_letter_ + extra_letter_);
    return candidates;
  }

  const std::string extra_letter_;
  std::mt19937 random_;
};

std::unique_ptr<Decoders> MakeSession(const fixtures::TypistOptions& typist) {
  AndroidDecoderWrapper::Parts parts;
  parts.decoding_context = std::make_unique<DecodingContext>();
  DecodingContext* const context = parts.decoding_context.get();
  parts.language_utils = std::make_unique<LanguageUtilsDelegator>(
      MakeLanguageUtils(context, LanguageParams(typist.language)));
  LanguageUtilsDelegator* const utils = parts.language_utils.get();
  parts.usage_logger = std::make_unique<fixtures::UsageLog>();
  PelltraxLoggerInterface* const logger = parts.usage_logger.get();
  StreamingDecoder::Options decoder_options;
  decoder_options.decoding_context = context;
  decoder_options.language_utils = utils;
  parts.decoder =
      std::make_unique<GuessingDecoder>(decoder_options, fixtures::ExtraLetter(typist.language));
  AndroidDecoderInterface* const decoder = parts.decoder.get();
  parts.segmentation = std::make_unique<SegmentationTransformersProxy>(
      CreateSegmentationTransformers(*utils, SegmentationParams(), DecoderExperimentParams()));
  SegmentationTransformersInterface* const segmentation = parts.segmentation.get();
  parts.key_press = std::make_unique<KeyPressTransformer>(utils, context, logger);
  parts.autospace = std::make_unique<AutospacePunctuationTransformer>(utils, context, logger);
  parts.commit = std::make_unique<CommitTransformer>(utils, context, decoder, segmentation);
  parts.deletion = std::make_unique<DeleteTransformer>(context, logger);
  parts.revert = std::make_unique<RevertTransformer>(context);
  parts.suggestion = std::make_unique<SuggestionTransformer>(utils, context, decoder, segmentation);
  parts.voice = std::make_unique<VoiceTransformer>(utils, context, logger, nullptr);
  parts.recapitalization = std::make_unique<SelectionRecapitalizationTransformer>(utils);
  parts.context_store = std::make_unique<InputContextStore>(utils);
  parts.key_correction = std::make_unique<KeyCorrectionManager>(utils, logger);
  auto decoders = std::make_unique<Decoders>();
  decoders->CreateOrResetDecoder({typist.language},
                                 std::make_unique<AndroidDecoderWrapper>(std::move(parts)));
  return decoders;
}

fixtures::TypistOptions OptionsFor(const std::string& language) {
  fixtures::TypistOptions options;
  options.language = language;
  KeyboardRuntimeParams& params = options.params;
  params.set_auto_correction(true);
  params.set_user_pref_predictions(true);
  params.set_auto_space_after_suggestion(true);
  params.set_autospace_after_punctuation(true);
  params.set_double_space_period(true);
  params.set_prune_trigger_length(120);
  params.set_prune_trigger_depth(15);
  params.set_prune_kept_length(40);
  params.set_prune_kept_depth(2);
  return options;
}

TEST(RandomTypistTest, TextFieldAndSessionAgree) {
  constexpr uint32_t kSeed = 1;
  constexpr int kRuns = 10;
  constexpr int kSteps = 100;
  for (const char* language : {"en", "fr", "ko", "th", "zh", "ja", "hi", "si"}) {
    for (const bool hides_composing : {false, true}) {
      for (const bool forgets_soon : {false, true}) {
        fixtures::TypistOptions options = OptionsFor(language);
        options.params.set_hide_composing(hides_composing);
        if (forgets_soon) {
          options.params.set_prune_trigger_length(12);
          options.params.set_prune_trigger_depth(4);
          options.params.set_prune_kept_length(5);
          options.params.set_prune_kept_depth(2);
        }
        const std::string failure =
            fixtures::TypeAtRandom(options, MakeSession, kSeed, kRuns, kSteps);
        EXPECT_EQ(failure, "") << failure;
      }
    }
  }
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
