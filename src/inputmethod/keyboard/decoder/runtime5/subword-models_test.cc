// Typing with models that build their words of letters, of segments or of syllables.

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "inputmethod/keyboard/decoder/bad_word/bad-word-service.h"
#include "inputmethod/keyboard/decoder/fst/proto/fst-model-params.pb.h"
#include "inputmethod/keyboard/decoder/fst/proto/partial-selection.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/decoder-assembly.h"
#include "inputmethod/keyboard/decoder/runtime5/decoders.h"
#include "speech/decoder2/fst_search_params.pb.h"
#include "testing/files.h"
#include "testing/keyboard-client.h"
#include "testing/keyboard-model.h"
#include "testing/languages.h"
#include "testing/random-typist.h"

namespace keyboard {
namespace decoder {
namespace {

using fixtures::KeyboardClient;

// They offer candidates for the beginning of what is typed.
class SubwordModelsTest : public testing::Test {
 protected:
  // What the three kinds of model share is set here; the loaders get a copy and add what is their
  // own, so a change reaches each test of the fixture.
  static fst::FstModelParams Params(fst::LmType type) {
    fst::FstModelParams params = fixtures::SmallModelParams();
    params.set_lm_type(type);
    params.set_word_terminator_symbol(fixtures::kWordTerminator);
    params.mutable_bikey_model_params()->set_lattice_literals_start_penalty(8);
    params.mutable_search_params()
        ->MutableExtension(speech_decoder::WordLatticeBacktraceParams::id)
        ->set_use_input_labels(true);  // which keys were typed for which piece
    params.set_enable_partial_selection(true);
    params.set_streaming_window(0);  // or they come only with more suggestions
    return params;
  }

  // A test may call one loader after another: Load writes to the same directory and sets up
  // decoders_ and client_ again, so what follows is typed with the model loaded last.
  void LoadLetters() {
    fst::FstModelParams params = Params(fst::CHAR_LM);
    auto* const prefixes = params.MutableExtension(fst::PrefixPartialSelectionParams::id);
    prefixes->set_max_prefix_words(2);
    prefixes->set_prefix_cost_offset(-5);  // before whole words
    std::vector<fixtures::WordCount> words = fixtures::SmallWordCounts();
    words.insert(words.end(), {{"more", 20}, {"robber", 8}, {"area", 8}});
    Load("en", fixtures::BuildCharacterModel(words), params);
  }

  // Pieces and words overlap on purpose of the tests: "he" is a word and also how "hel" begins,
  // "a" is a word and also the first piece of "area". A piece by itself does not tell whether the
  // word ends there.
  void LoadSegments() {
    Load("en",
         fixtures::BuildSegmentModel({{{"hel", "lo"}, 20},
                                      {{"he"}, 10},
                                      {{"more"}, 10},
                                      {{"rob", "ber"}, 8},
                                      {{"a", "rea"}, 8},
                                      {{"a"}, 5}},
                                     {/*literals=*/false, /*user_words=*/true}),
         Params(fst::BISE_LM));
  }

  // "women" can be read as one word, "我们", or as "我" and "们", since the syllables are entered both
  // singly and together.
  void LoadSyllables() {
    fst::FstModelParams params = Params(fst::WORD_LM);
    // The bare call is enough: MutableExtension makes the extension present, with its default
    // values.
    params.MutableExtension(fst::SyllablePartialSelectionParams::id);
    params.MutableExtension(fst::ReadingTextPartialSelectionParams::id);
    Load("zh",
         fixtures::BuildSyllableModel({{{"wo"}, "我", 20},
                                       {{"men"}, "们", 10},
                                       {{"wo", "men"}, "我们", 15},
                                       {{"ni"}, "你", 15},
                                       {{"hao"}, "好", 15},
                                       {{"an"}, "安", 8},
                                       {{"hel", "lo"}, "hello", 5},
                                       {{"ni", "hao"}, "你好", 10}}),
         params);
  }

  void Load(const std::string& language, const fixtures::KeyboardModel& model,
            const fst::FstModelParams& params) {
    // A failed write ends Load here, before a session or a client is made for the model.
    ASSERT_TRUE(fixtures::WriteKeyboardModel(model, params, directory_.path()));
    StartSession(language, &decoders_);
    client_ = std::make_unique<KeyboardClient>(&decoders_);
  }

  // The decoders are a parameter because TypeAtRandom brings its own. The model is read from
  // directory_, so Load must have written one before.
  void StartSession(const std::string& language, Decoders* decoders) {
    KeyboardDecoderParams params;
    *params.add_language_params() = LanguageParams(language);
    CreateDecoderSession(params, decoders, &bad_words_);
    // This client is gone after the line; the model it loaded stays with the decoders, where the
    // client that types finds it.
    EXPECT_TRUE(KeyboardClient(decoders).LoadModel(language, directory_.path()));
  }

  // The text field with its cursor.
  std::string Type(std::string_view text) {
    // Each call starts in a new field, so the line returned holds this text alone. To go on in the
    // same field, a test calls client_->Type instead.
    client_->OpenField();
    client_->Type(text);
    return client_->field().line();
  }

  // Without corrections the text is known to the letter.
  void TypeAtRandom(const std::string& language) {
    for (const bool corrects : {false, true}) {
      fixtures::TypistOptions options;
      options.languages = {language};
      options.knows_corrections = !corrects;
      options.knows_gestures = false;
      options.params = fixtures::UsualRuntimeParams();
      options.params.set_auto_correction(corrects);
      // The typist gets decoders apart from decoders_, but with the model that the last loader
      // left in the directory.
      const auto make_session = [&](const fixtures::TypistOptions&) {
        auto decoders = std::make_unique<Decoders>();
        StartSession(language, decoders.get());
        return decoders;
      };
      // The empty string means that nothing went wrong; anything else is printed, with the value
      // of corrects behind it. The fixed seed makes a failure come again on the next run.
      EXPECT_EQ(fixtures::TypeAtRandom(options, make_session, /*seed=*/1, /*runs=*/20,
                                       /*run_length=*/100),
                "")
          << corrects;
    }
  }

  const fixtures::TemporaryDirectory directory_;
  Decoders decoders_;
  bad_word::BadWordServiceDelegator bad_words_;
  // Declared behind decoders_, to which it points, so it is destroyed before them; directory_,
  // declared first, goes last.
  std::unique_ptr<KeyboardClient> client_;
};

// In the expected lines the bar is the cursor and the brackets hold what is still being composed.
// Wherever the cursor stood in "wor", it ends up behind the rest, "r". The letter model sets the
// pick off with a space, the syllable model joins "men" to it directly.
TEST_F(SubwordModelsTest, APickForTheBeginningLeavesTheRestToBeTypedOn) {
  LoadLetters();
  for (const int cursor : {3, 1, 0}) {
    Type("wor");
    client_->Select(cursor, cursor);
    ASSERT_TRUE(client_->Pick("wo"));
    EXPECT_EQ(client_->field().line(), "wo [r|]") << cursor;
  }
  LoadSyllables();
  Type("women");
  ASSERT_TRUE(client_->Pick("wo"));
  EXPECT_EQ(client_->field().line(), "wo[men|]");
}

TEST_F(SubwordModelsTest, APickForTheBeginningOfAGestureLeavesTheRest) {
  LoadLetters();
  // "erm" is there beforehand, and with the cursor at 0 the gesture lands in front of it.
  client_->OpenField("erm");
  client_->Select(0, 0);
  client_->Gesture("hello");
  client_->Type("-\b");  // takes the place of the space between them
  ASSERT_EQ(client_->text(), "helloerm");
  // The cursor now stands inside the letters that came from the gesture. Picking "h" leaves the
  // other four together with "erm", seven letters in all, and the cursor moves behind them.
  client_->Select(2, 2);
  ASSERT_TRUE(client_->Pick("h"));
  EXPECT_EQ(client_->field().line(), "h [elloerm|]");
}

TEST_F(SubwordModelsTest, DictationReplacesAPartOfAWord) {
  LoadSyllables();
  Type("ai");  // a blank would make one character of it
  // This marks the "i", so the dictated "so" takes its place and the "a" before it stays.
  client_->Select(1, 2);
  client_->BeginDictation();
  client_->Dictate("", "so");
  EXPECT_EQ(client_->text(), "aso");
}

// Nothing is left to compose in either model, but the letter model still parts the pick from the
// next word, as "yo [are|]" shows.
TEST_F(SubwordModelsTest, APickOfAllThatIsTypedLeavesNothing) {
  LoadSyllables();
  Type("wo");
  ASSERT_TRUE(client_->Pick("wo"));
  EXPECT_EQ(client_->field().line(), "wo[|]");
  LoadLetters();
  Type("yo");
  ASSERT_TRUE(client_->Pick("yo"));
  client_->Type("are");
  EXPECT_EQ(client_->field().line(), "yo [are|]");
}

TEST_F(SubwordModelsTest, ABlankCorrectsToWholeWordsAlone) {
  LoadLetters();
  const auto candidate = [this](int i) { return client_->candidates()[i]; };
  Type("ary");
  EXPECT_EQ(candidate(1).text(), "a");
  // The candidate covers 1 of the 3 keys typed. The blank below must pass it over, though it
  // stands near the front, and take "are", which covers them all.
  EXPECT_EQ(candidate(1).partial_selection_length(), 1);
  EXPECT_EQ(Type("ary "), "are [|]");
  EXPECT_EQ(Type("yo "), "yo [|]");  // the beginning of "you", but as typed
}

// Words of segments end where the result's transform says so, those of the user as they are.
TEST_F(SubwordModelsTest, SegmentsAndTheUsersOwnWordsStandTogether) {
  LoadSegments();
  ASSERT_TRUE(client_->LoadUserHistory("en", directory_.path() + "/history"));
  // "zorblax" is in no entry of the model, so the corrections below can find it only in the
  // history these three rounds fill.
  for (int i = 0; i < 3; ++i) Type("hello zorblax robber ");
  EXPECT_EQ(Type("zorblx "), "zorblax [|]");
  EXPECT_EQ(Type("hrllo zorblx robbet "), "hello zorblax robber [|]");
  EXPECT_EQ(Type("hellorobber "), "hello robber [|]");
  Type("hello ");
  // In the lines above "zorblax" followed "hello" four times, one of them by correction, and
  // "robber" followed it once.
  EXPECT_EQ(client_->suggestions()[0], "zorblax");
}

// The model has no symbol for a word, but knows it by its letters.
TEST_F(SubwordModelsTest, AWordOnceWrittenInCapitalsKeepsItsSmallLetters) {
  fixtures::KeyboardModel model = fixtures::BuildCharacterModel(fixtures::SmallWordCounts());
  // With symbols for A to Z, a word in capitals can be spelled by its letters too. They must be
  // added before Load writes the model.
  for (char letter = 'A'; letter <= 'Z'; ++letter) {
    model.word_symbols.AddSymbol(std::string(1, letter));
  }
  Load("en", model, Params(fst::CHAR_LM));
  ASSERT_TRUE(client_->LoadUserHistory("en", directory_.path() + "/history"));
  // The order matters, for the history carries over from line to line: "world" is typed again
  // after "WORLD", and "omg" after "OMG", and both must keep their small letters.
  const std::pair<const char*, const char*> kCases[] = {{"good world ", "good world [|]"},
                                                        {"good wprld ", "good world [|]"},
                                                        {"good WORLD ", "good WORLD [|]"},
                                                        {"good world ", "good world [|]"},
                                                        {"good OMG ", "good OMG [|]"},
                                                        {"good omg ", "good omg [|]"}};
  for (const auto& [keys, line] : kCases) EXPECT_EQ(Type(keys), line);
}

// Each loader must run right before its round, since the typist's sessions read the directory: the
// second "en" round meets the segments, not the letters.
TEST_F(SubwordModelsTest, AnythingMayBeTyped) {
  LoadLetters();
  TypeAtRandom("en");
  LoadSegments();
  TypeAtRandom("en");
  LoadSyllables();
  TypeAtRandom("zh");
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
