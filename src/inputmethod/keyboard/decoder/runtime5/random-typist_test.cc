#include "testing/random-typist.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <random>
#include <string>
#include <utility>

#include "i18n/utf8/emoji.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/android-decoder-wrapper.h"
#include "inputmethod/keyboard/decoder/runtime5/candidates/hypothesis-candidates.h"
#include "inputmethod/keyboard/decoder/runtime5/decoder-assembly.h"
#include "inputmethod/keyboard/decoder/runtime5/decoders.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-delegator.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "inputmethod/keyboard/decoder/runtime5/streaming/streaming-decoder.h"
#include "testing/keyboard-client.h"
#include "testing/languages.h"
#include "testing/random-typist.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

// Offers the typed text, now and then a correction that adds a letter, and some next words. Writes
// what was chosen into the text as ever.
class GuessingDecoder : public StreamingDecoder {
 public:
  GuessingDecoder(const Options& options, std::string_view extra_letter)
      : StreamingDecoder(options),
        has_spaces_(options.language_utils->UsesWordSeparators()),
        extra_letter_(extra_letter) {}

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
    if (last.touch_data().is_gesture()) return GuessFor("hello");
    const std::string& keys = last.transliteration();
    if (keys.empty()) return GuessFor(last.text());
    Candidates candidates = GuessFor(keys);
    if (keys.size() > 1) *candidates.Add() = FirstSyllable(keys);
    return candidates;
  }

  Candidates GuessFor(const std::string& text) {
    Candidates candidates;
    const auto add = [&](const std::string& guess) {
      const float score = -1.0f - candidates.size();
      DecodedCandidate* const candidate = candidates.Add();
      candidate->set_text(guess);
      candidate->set_score(score);
      candidate->set_skip_autocorrect_validation(true);
    };
    if (text.empty()) {
      add("hello");
      add("aa");
      return candidates;
    }
    if (!has_spaces_ && random_() % 3 == 0) *candidates.Add() = Cut(text);
    if (random_() % 3 == 0 && text != "hello") add(text + extra_letter_);
    add(text);
    add(text + extra_letter_ + extra_letter_);
    if (text != "hello" && random_() % 3 == 0) add("😀");
    return candidates;
  }

  // A candidate for the first keys; the user goes on with the rest.
  DecodedCandidate FirstSyllable(const std::string& keys) {
    DecodedCandidate candidate;
    const int length = 1 + random_() % Utf8CodepointCount(keys);
    candidate.set_input_text(keys.substr(0, Utf8SkipChars(keys.data(), length) - keys.data()));
    candidate.set_partial_selection_length(length);
    candidate.set_text(candidate.input_text() + extra_letter_ + extra_letter_ + extra_letter_);
    candidate.set_score(-5);
    return candidate;
  }

  // The same letters as several words.
  DecodedCandidate Cut(const std::string& text) {
    std::vector<fst::HypothesisAlignment> words(1);
    for (const int32_t letter : CodepointsFromUtf8(text)) {
      if (!words.back().text.empty() && random_() % 3 == 0) words.emplace_back();
      AppendUtf8(letter, &words.back().text);
    }
    DecodedCandidate candidate;
    AlignmentToCandidate(words, /*separator=*/"", &candidate);
    candidate.set_score(-1);
    candidate.set_skip_autocorrect_validation(true);
    return candidate;
  }

  const bool has_spaces_;
  const std::string extra_letter_;
  std::mt19937 random_;
};

std::unique_ptr<Decoders> MakeSession(const fixtures::TypistOptions& typist) {
  KeyboardDecoderParams params;
  *params.add_language_params() = LanguageParams(typist.language);
  AndroidDecoderWrapper::Parts parts;
  parts.decoding_context = std::make_unique<DecodingContext>();
  parts.language_utils = std::make_unique<LanguageUtilsDelegator>(
      MakeLanguageUtils(parts.decoding_context.get(), params.language_params(0)));
  StreamingDecoder::Options options;
  options.decoding_context = parts.decoding_context.get();
  options.language_utils = parts.language_utils.get();
  parts.decoder =
      std::make_unique<GuessingDecoder>(options, fixtures::ExtraLetter(typist.language));
  auto decoders = std::make_unique<Decoders>();
  decoders->CreateOrResetDecoder({typist.language},
                                 AssembleDecoderPipeline(params, std::move(parts)));
  DecoderExperimentParams experiment_params;
  experiment_params.set_enable_segmentation(!params.language_params(0).uses_word_separators());
  decoders->SetDecoderExperimentParams(experiment_params);
  return decoders;
}

fixtures::TypistOptions OptionsFor(const std::string& language, uint32_t choice) {
  fixtures::TypistOptions options;
  options.language = language;
  options.params = fixtures::RandomSettings(choice);
  return options;
}

TEST(RandomTypistTest, TextFieldAndSessionAgree) {
  constexpr uint32_t kSeed = 1;
  constexpr int kRuns = 40;
  constexpr int kSteps = 100;
  std::mt19937 random(kSeed);
  for (const char* language : {"en", "fr", "ko", "th", "zh", "ja", "hi", "si"}) {
    for (int run = 0; run < kRuns; ++run) {
      const uint32_t choice = random();
      const std::string failure = fixtures::TypeAtRandom(OptionsFor(language, choice), MakeSession,
                                                         random(), /*runs=*/1, kSteps);
      ASSERT_EQ(failure, "") << std::hex << choice << failure;
    }
  }
}

// The recogniser sends all that it has heard each time, and the session forgets old text meanwhile.
TEST(RandomTypistTest, ALongDictationArrivesWhole) {
  for (const std::string before : {"", "Earlier text, and more of it. ", "Hi"}) {
    fixtures::TypistOptions options = OptionsFor("en", 0);
    const auto session = MakeSession(options);
    fixtures::KeyboardClient client(session.get(), options.params);
    client.OpenField(before);
    client.BeginDictation();
    std::string heard;
    for (int word = 0; heard.size() < 1000; ++word) {
      heard += (word == 0 ? "w" : " w") + std::to_string(word);
      if (word % 7 == 0) heard += ",";
      client.Dictate("", heard);
    }
    client.EndDictation();
    EXPECT_EQ(client.text(), before + (before == "Hi" ? " " : "") + heard);
    EXPECT_TRUE(client.Agrees());
  }
}

// There a key is not just a character: only text field and session can be compared.
TEST(RandomTypistTest, TransliterationMorseAndVietnamese) {
  using Mode = KeyboardRuntimeParams::KeyboardMode;
  std::mt19937 random(1);
  for (const Mode mode :
       {KeyboardRuntimeParams::KEYBOARD_MODE_TRANSLITERATION,
        KeyboardRuntimeParams::KEYBOARD_MODE_MORSE, KeyboardRuntimeParams::KEYBOARD_MODE_VNI}) {
    for (const char* language : {"en", "zh"}) {
      fixtures::TypistOptions options = OptionsFor(language, random());
      options.knows_corrections = mode == KeyboardRuntimeParams::KEYBOARD_MODE_TRANSLITERATION;
      options.params.set_keyboard_mode(mode);
      ASSERT_EQ(fixtures::TypeAtRandom(options, MakeSession, random(), /*runs=*/10,
                                       /*run_length=*/100),
                "");
    }
  }
}

// Whether a decode comes after each key, after some or after none: all letters arrive.
TEST(RandomTypistTest, TransliterationLosesNoLetters) {
  std::mt19937 random(1);
  for (int run = 0; run < 100; ++run) {
    fixtures::TypistOptions options;
    options.params.set_keyboard_mode(KeyboardRuntimeParams::KEYBOARD_MODE_TRANSLITERATION);
    options.params.set_auto_correction(run % 2 == 0);
    const auto session = MakeSession(options);
    fixtures::KeyboardClient client(session.get(), options.params);
    client.set_suggests(false);
    client.OpenField();
    std::string typed;
    for (int i = 0; i < 30; ++i) {
      const char key = "aabbe 1,"[random() % 8];
      typed += key;
      client.Type(std::string(1, key));
      if (random() % 2 == 0) client.Suggest();
    }
    client.Type(" ");
    std::string text = client.text();
    text.erase(std::remove(text.begin(), text.end(), 'x'), text.end());  // of corrections
    ASSERT_EQ(text, typed + " ") << run;
  }

  // A dictation ends the word, too.
  fixtures::TypistOptions options;
  options.params.set_keyboard_mode(KeyboardRuntimeParams::KEYBOARD_MODE_TRANSLITERATION);
  const auto session = MakeSession(options);
  fixtures::KeyboardClient client(session.get(), options.params);
  client.set_suggests(false);
  client.OpenField();
  client.Type("ab");
  client.BeginDictation();
  client.Dictate("two", "");
  client.EndDictation();
  EXPECT_EQ(client.text(), "ab two");

  // Suggestions for a word that the cursor stands before leave the cursor there.
  client.OpenField();
  client.Type("ab");
  client.Suggest();
  client.Select(0, 0);
  client.Suggest();
  EXPECT_EQ(client.field().text_before_cursor(), "");
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
