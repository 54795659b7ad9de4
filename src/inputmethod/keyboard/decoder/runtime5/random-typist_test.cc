/*
 * Types and dictates into guessing sessions through a simulated keyboard, then compares the text
 * field with what went in. Two tests leave the actions to TypeAtRandom, which returns an empty
 * string when all went well; the other two script a client and know the exact text to expect. All
 * generators start from a fixed seed, so a failure comes back on the next run.
 */
#include "testing/random-typist.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <random>
#include <string>

#include "inputmethod/keyboard/decoder/runtime5/decoders.h"
#include "testing/guessing-session.h"
#include "testing/keyboard-client.h"
#include "testing/text-judge.h"

namespace keyboard {
namespace decoder {
namespace {

using fixtures::MakeGuessingSession;

// The number alone decides the settings, so printing it with a failure is enough to get the same
// ones again.
fixtures::TypistOptions OptionsFor(const std::string& language, uint32_t choice) {
  fixtures::TypistOptions options;
  options.languages = {language};
  options.params = fixtures::RandomSettings(choice);
  return options;
}

TEST(RandomTypistTest, TheTextHoldsWhatWasTyped) {
  constexpr uint32_t kSeed = 1;
  constexpr int kRuns = 40;
  constexpr int kSteps = 100;
  std::mt19937 random(kSeed);
  for (const std::string& language : fixtures::Languages()) {
    for (int run = 0; run < kRuns; ++run) {
      // Drawn in a statement of its own, because the order in which arguments are evaluated is not
      // fixed and a second draw follows in the call. The failure message needs it, too.
      const uint32_t choice = random();
      const std::string failure = fixtures::TypeAtRandom(
          OptionsFor(language, choice), MakeGuessingSession, random(), /*runs=*/1, kSteps);
      ASSERT_EQ(failure, "") << std::hex << choice << failure;
    }
  }
}

// The recogniser sends all that it has heard each time, and the session forgets old text meanwhile.
TEST(RandomTypistTest, ALongDictationArrivesWhole) {
  // "Hi" does not end in a space, so one has to be put before the dictation; the other two texts
  // need none.
  for (const std::string before : {"", "Earlier text, and more of it. ", "Hi"}) {
    fixtures::TypistOptions options = OptionsFor("en", 0);
    const auto session = MakeGuessingSession(options);
    fixtures::KeyboardClient client(session.get(), options.params);
    client.OpenField(before);
    client.BeginDictation();
    std::string heard;
    // The text grows as "w0, w1 w2", with a comma after every seventh word, until it has 1000
    // characters. The numbers make each word unique, so a lost or doubled one shows.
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
      // Ten runs share one draw of settings here, whereas the first test draws new ones for each
      // run.
      ASSERT_EQ(fixtures::TypeAtRandom(options, MakeGuessingSession, random(), /*runs=*/10,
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
    const auto session = MakeGuessingSession(options);
    fixtures::KeyboardClient client(session.get(), options.params);
    // The client must not ask for suggestions by itself, as the loop decides at random after which
    // keys a decode comes.
    client.set_suggests(false);
    client.OpenField();
    std::string typed;
    for (int i = 0; i < 30; ++i) {
      // Eight keys, with "a" and "b" listed twice to make them more frequent. The space, the digit
      // and the comma interrupt the words.
      const char key = "aabbe 1,"[random() % 8];
      typed += key;
      client.Type(std::string(1, key));
      if (random() % 2 == 0) client.Suggest();
    }
    client.Type(" ");
    std::string text = client.text();
    // "x" is not among the keys, so removing it cannot hide a letter that was lost or added by
    // mistake.
    text.erase(std::remove(text.begin(), text.end(), 'x'), text.end());  // of corrections
    ASSERT_EQ(text, typed + " ") << run;
  }

  // A dictation ends the word, too.
  fixtures::TypistOptions options;
  options.params.set_keyboard_mode(KeyboardRuntimeParams::KEYBOARD_MODE_TRANSLITERATION);
  const auto session = MakeGuessingSession(options);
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
  // Puts the cursor in front of "ab". If the suggestions moved it, there would be text before it
  // in the check below.
  client.Select(0, 0);
  client.Suggest();
  EXPECT_EQ(client.field().text_before_cursor(), "");
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
