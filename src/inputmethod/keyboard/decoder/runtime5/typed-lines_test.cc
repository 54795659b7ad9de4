// Whole lines typed as people type them.

#include <fst/vector-fst.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "absl/strings/match.h"
#include "absl/strings/str_cat.h"
#include "absl/strings/str_split.h"
#include "inputmethod/keyboard/decoder/bad_word/bad-word-service.h"
#include "inputmethod/keyboard/decoder/base/keyboard-layout.h"
#include "inputmethod/keyboard/decoder/fst/model/fst-model.h"
#include "inputmethod/keyboard/decoder/fst/proto/fst-model-params.pb.h"
#include "inputmethod/keyboard/decoder/fst/words/char-to-word-fst.h"
#include "inputmethod/keyboard/decoder/lm/dynamic/dynamic-lm-manager.h"
#include "inputmethod/keyboard/decoder/runtime5/decoder-assembly.h"
#include "inputmethod/keyboard/decoder/runtime5/decoders.h"
#include "testing/files.h"
#include "testing/keyboard-client.h"
#include "testing/keyboard-model.h"
#include "testing/random-typist.h"
#include "testing/typing.h"

namespace keyboard {
namespace decoder {
namespace {

constexpr const char* kLines[] = {
    "see you tomorrow at the office",
    "thank you so much for the help",
    "i will be there in a few minutes",
    "can you call me when you get home",
    "what are you doing this weekend",
    "i do not know what to say about it",
    "the weather is very nice today",
    "we should meet for lunch next week",
    "please send me the address of the place",
    "good morning how are you today",
    "i have to go to work now",
    "do you want to come with us tonight",
    "that sounds like a good idea to me",
    "i think we need more time for this",
    "let me know when you are ready to go",
    "he said that he would be late again",
    "she is going to the store right now",
    "it was great to see you last night",
    "my phone is almost out of power",
    "could you please tell me what happened",
};

std::vector<std::vector<std::string>> ReadTable(const std::string& name) {
  std::ifstream file(absl::StrCat(TEST_DATA, "/../../examples/data/", name));
  std::vector<std::vector<std::string>> rows;
  for (std::string line; std::getline(file, line);) rows.push_back(absl::StrSplit(line, '\t'));
  return rows;
}

// The taps of each line with a blank behind it. They miss the centres of their keys by a normal
// deviation, given in keys; the space bar is always hit.
std::vector<TouchData> TapsWithSlips(float deviation) {
  const KeyboardLayout layout = fixtures::QwertyLayout();
  std::vector<TouchData> lines;
  const auto tap = [&] {
    for (const std::string line : kLines) {
      const std::string text = line + " ";
      TouchData& touches = lines.emplace_back(SynthesizeNoisyTouchData(
          text, deviation, deviation * layout.key_height() / layout.key_width(), layout));
      for (size_t i = 0; i < text.size(); ++i) {
        if (text[i] == ' ') {
          *touches.mutable_touch_points(i) = fixtures::Taps(" ").touch_points(0);
        }
      }
    }
  };
  // A new thread always draws the same slips.
  std::thread(tap).join();
  return lines;
}

// A session with the model of the demo.
class TypedLinesTest : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    directory_ = new fixtures::TemporaryDirectory;
    std::vector<fixtures::WordCount> words;
    for (const auto& row : ReadTable("words.tsv")) words.push_back({row[0], std::stod(row[1])});
    std::vector<fixtures::PairCount> pairs;
    for (const auto& row : ReadTable("pairs.tsv")) {
      pairs.push_back({row[0], row[1], std::stod(row[2])});
    }
    const auto model =
        fixtures::BuildKeyboardModel(words, pairs, {/*literals=*/false, /*user_words=*/true});
    fixtures::WriteKeyboardModel(model, fixtures::LargeModelParams(), directory_->path());
    fixtures::AddNetworks(model, fixtures::LargeModelParams())->Write(NetworkPath());
    const fixtures::ModelExtras with_literals = {/*literals=*/true, /*user_words=*/true};
    fixtures::WriteKeyboardModel(fixtures::BuildKeyboardModel(words, pairs, with_literals),
                                 fixtures::LargeModelParams(with_literals), LiteralsPath());
  }
  static void TearDownTestSuite() { delete directory_; }

  TypedLinesTest() { Open(directory_->path()); }

  void Open(const std::string& model) {
    client_.reset();
    CreateDecoderSession(fixtures::SessionParams({"en"}), &decoders_, &bad_words_);
    client_ = std::make_unique<fixtures::KeyboardClient>(&decoders_);
    EXPECT_TRUE(client_->LoadModel("en", model));
  }

  static std::string NetworkPath() { return directory_->path() + "/networks"; }
  // A model that also keeps text as typed.
  static std::string LiteralsPath() { return directory_->path() + "/literals"; }

  enum Suggestions { AFTER_EACH_KEY, AT_BOTH_ENDS_OF_SPACES, NOT_AFTER_SPACES };

  std::string Type(const TouchData& touches, Suggestions suggestions = AFTER_EACH_KEY) {
    client_->OpenField();
    for (const TouchPoint& touch : touches.touch_points()) {
      const bool is_space = touch.tapped_code() == ' ';
      client_->set_suggests(suggestions == AFTER_EACH_KEY ||
                            (suggestions == NOT_AFTER_SPACES && !is_space));
      if (is_space && suggestions == AT_BOTH_ENDS_OF_SPACES) client_->Suggest();
      client_->Press(touch);
      if (is_space && suggestions == AT_BOTH_ENDS_OF_SPACES) client_->Suggest();
    }
    EXPECT_TRUE(client_->Agrees());
    return client_->text();
  }

  std::string Type(std::string_view line) {
    client_->OpenField();
    client_->Type(line);
    return client_->text();
  }

  void ExpectCorrectedSlips();

  inline static fixtures::TemporaryDirectory* directory_ = nullptr;
  Decoders decoders_;
  bad_word::BadWordServiceDelegator bad_words_;
  std::unique_ptr<fixtures::KeyboardClient> client_;
};

void TypedLinesTest::ExpectCorrectedSlips() {
  int words = 0;
  int typed_right = 0;
  int right = 0;
  std::string wrong_lines;
  const std::vector<TouchData> lines = TapsWithSlips(0.3);
  for (size_t k = 0; k < lines.size(); ++k) {
    const std::string line = kLines[k];
    const TouchData& touches = lines[k];
    std::string typed;
    for (const TouchPoint& touch : touches.touch_points()) typed += touch.tapped_code();
    const std::vector<std::string> wanted = absl::StrSplit(line, ' ');
    const std::vector<std::string> keys = absl::StrSplit(typed, ' ');
    const std::string text = Type(touches);
    const std::vector<std::string> got = absl::StrSplit(text, ' ');
    // Nothing is lost, nothing glued together.
    ASSERT_EQ(got.size(), wanted.size() + 1) << typed << "became " << text;
    for (size_t i = 0; i < wanted.size(); ++i) {
      ++words;
      typed_right += keys[i] == wanted[i];
      right += absl::EqualsIgnoreCase(got[i], wanted[i]);  // the model has "I"
    }
    if (text != line + " ") absl::StrAppend(&wrong_lines, typed, "became ", text, "\n");
  }
  EXPECT_LT(typed_right, 0.75 * words);
  EXPECT_GE(right, 0.95 * words) << wrong_lines;
}

TEST_F(TypedLinesTest, CorrectsSlips) {
  ExpectCorrectedSlips();
  Open(LiteralsPath());
  ExpectCorrectedSlips();
}

// The shift key was hit in place of the letter beside it.
TEST_F(TypedLinesTest, ReadsACapitalAsTheLetterBesideTheShiftKey) {
  for (const bool has_shift_key : {false, true}) {
    KeyboardLayout layout = fixtures::QwertyLayout();
    if (has_shift_key) {
      Key& shift = *layout.add_keys();
      shift = layout.keys(0);
      shift.set_code(-10000);
      shift.set_y(375);
    }
    decoders_.SetKeyboardLayout(layout);
    client_->OpenField();
    client_->Type("it is Ad ");
    EXPECT_EQ(client_->text(), has_shift_key ? "it is Sad " : "it is Ad ");
  }
}

// The user's new word was typed once as it should be and once with a slip in its capitals.
TEST_F(TypedLinesTest, KeepsTextThatIsAsLikelyAsItsCorrection) {
  Open(LiteralsPath());
  ASSERT_TRUE(client_->LoadUserHistory("en", directory_->path() + "/history"));
  for (const char* text :
       {"so Zorgle ", "and zOrgle ", "Zorgle ",  // the slip came second, or first
        "so BLurfu ", "and Blurfu ", "so Blurfu "}) {
    client_->OpenField();
    client_->Type(text);
    EXPECT_EQ(client_->text(), text);
  }
}

// What he wrote once in capitals is not what he types small. What he wrote twice may be.
TEST_F(TypedLinesTest, WordsOfTheUserLeaveOthersTheirPlace) {
  Open(LiteralsPath());
  ASSERT_TRUE(client_->LoadUserHistory("en", directory_->path() + "/capitals"));
  const std::pair<const char*, const char*> kCases[] = {
      {"so TEH ", "so TEH "},   {"so TTYL ", "so TTYL "},
      {"so OMG ", "so OMG "},   {"teh ", "the "},
      {"so teh ", "so the "},   {"of teh ", "of the "},
      {"so ttyl ", "so ttyl "}, {"of ttyl ", "of ttyl "},
      {"so BRB ", "so BRB "},   {"so BRB ", "so BRB "},
      {"brb ", "BRB "},         {"so K ", "so K "},
      {"so K ", "so K "},       {"k ", "K "},
      {"so NOT ", "so NOT "},   {"so not ", "so not "},
      {"so haha ", "so haha "}, {"so HAHA ", "so HAHA "},
      {"so haha ", "so haha "}, {"so UBER ", "so UBER "},
      {"so Uber ", "so Uber "}, {"ADN ", "ADN "},
      {"Adn ", "And "},         {"WDYT ", "WDYT "},
      {"Wdyt ", "Wdyt "}};
  for (const auto& [keys, text] : kCases) EXPECT_EQ(Type(keys), text);
}

// What the user typed in a place is likely there, but what he types now counts for more.
TEST_F(TypedLinesTest, AHabitCorrectsNoOtherWord) {
  Open(LiteralsPath());
  ASSERT_TRUE(client_->LoadUserHistory("en", directory_->path() + "/habits"));
  const std::pair<const char*, const char*> kCases[] = {
      {"your email ", "your mail "}, {"please bring ", "please ring "}, {"in fact ", "in fat "}};
  for (const auto& [habit, text] : kCases) {
    for (int i = 0; i < 3; ++i) EXPECT_EQ(Type(habit), habit);
    EXPECT_EQ(Type(text), text);
  }
  // But an apostrophe that he typed before comes by itself.
  EXPECT_EQ(Type("and we're late "), "and we're late ");
  EXPECT_EQ(Type("and were late "), "and we're late ");
}

// The next word reads it anew, and the user's own model has it by then.
TEST_F(TypedLinesTest, AWordThatNeedsNoApostropheGetsNone) {
  const fixtures::TemporaryDirectory directory;
  const fixtures::ModelExtras extras = {/*literals=*/true, /*user_words=*/true};
  fixtures::WriteKeyboardModel(
      fixtures::BuildKeyboardModel({{"and", 90000}, {"ill", 30}, {"I'll", 150}}, {}, extras),
      fixtures::LargeModelParams(extras), directory.path());
  Open(directory.path());
  ASSERT_TRUE(client_->LoadUserHistory("en", directory.path() + "/history"));
  for (int i = 0; i < 3; ++i) EXPECT_EQ(Type("and ill and "), "and ill and ");
}

// Which of two new words has the slip shows when one of them is typed again.
TEST_F(TypedLinesTest, AWordThatWasTypedOnceCorrectsNoOtherNewWord) {
  Open(LiteralsPath());
  ASSERT_TRUE(client_->LoadUserHistory("en", directory_->path() + "/names"));
  const std::pair<const char*, const char*> kCases[] = {{"good zorgla ", "good zorgla "},
                                                        {"good zorgle ", "good zorgle "},
                                                        {"good zorgle ", "good zorgle "},
                                                        {"good zorglw ", "good zorgle "},
                                                        // Nor does it keep a slip behind it.
                                                        {"so ADN ", "so ADN "},
                                                        {"so adn teh ", "so and the "}};
  for (const auto& [keys, text] : kCases) EXPECT_EQ(Type(keys), text);
}

TEST_F(TypedLinesTest, AWordThatIsTakenBackAgainAndAgainStays) {
  Open(LiteralsPath());
  ASSERT_TRUE(client_->LoadUserHistory("en", directory_->path() + "/small"));
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(Type("so i "), "so I ");
    client_->Type("\b ");
    EXPECT_EQ(client_->text(), "so i ");
  }
  EXPECT_EQ(Type("so i "), "so i ");
  EXPECT_EQ(Type("so i am "), "so i am ");
  // Who writes of "Thay's" need not write of "Thay".
  EXPECT_EQ(Type("at thay's "), "at that's ");
  for (int i = 0; i < 2; ++i) EXPECT_EQ(Type("at thay's \b "), "at thay's ");
  EXPECT_EQ(Type("at thay's "), "at thay's ");
}

// That others write of a Wat says nothing about his "wat".
TEST_F(TypedLinesTest, AWordOfTheUserThatIsANameElsewhereStays) {
  const fixtures::TemporaryDirectory directory;
  const fixtures::ModelExtras extras = {/*literals=*/true, /*user_words=*/true};
  fixtures::WriteKeyboardModel(
      fixtures::BuildKeyboardModel({{"I", 9000}, {"know", 9000}, {"what", 9000}, {"Wat", 1}},
                                   {{"know", "what", 8900}}, extras),
      fixtures::LargeModelParams(extras), directory.path());
  Open(directory.path());
  ASSERT_TRUE(client_->LoadUserHistory("en", directory.path() + "/history"));
  for (int i = 0; i < 2; ++i) EXPECT_EQ(Type("I know wat \b "), "I know wat ");
  EXPECT_EQ(Type("I know wat I know "), "I know wat I know ");
}

// Who takes a correction back to put a full stop there didn't look.
TEST_F(TypedLinesTest, AWordThatWasTypedMoreOftenOtherwiseIsCorrected) {
  Open(LiteralsPath());
  ASSERT_TRUE(client_->LoadUserHistory("en", directory_->path() + "/often"));
  for (int i = 0; i < 12; ++i) Type("so i am ");
  for (int i = 0; i < 3; ++i) EXPECT_EQ(Type("so do i \b. "), "so do i. ");
  EXPECT_EQ(Type("so i am "), "so I am ");
}

// Who wrote a new word twice with a capital within a sentence has a name for something.
TEST_F(TypedLinesTest, NamesOfTheUserAreWrittenAsHeWritesThem) {
  Open(LiteralsPath());
  ASSERT_TRUE(client_->LoadUserHistory("en", directory_->path() + "/friends"));
  for (int i = 0; i < 12; ++i) Type("it will be good ");
  const std::pair<const char*, const char*> kCases[] = {
      {"see zorgle ", "see zorgle "},  // in haste
      {"so Zorgle ", "so Zorgle "},   {"so Zorgle ", "so Zorgle "}, {"see zorgle ", "see Zorgle "},
      {"so Bex ", "so Bex "},         {"so Bex ", "so Bex "},       {"Bex will ", "Bex will "},
      {"see bex ", "see Bex "},       {"so Teh ", "so Teh "},       {"Teh mail ", "The mail "}};
  for (const auto& [keys, text] : kCases) EXPECT_EQ(Type(keys), text);
}

// What a model can spell from letters is no word yet.
TEST_F(TypedLinesTest, AWordInCapitalsIsNoCorrectionOfLettersThatCanBeSpelled) {
  const fixtures::ModelExtras extras = {/*literals=*/true, /*user_words=*/true};
  const auto model = fixtures::BuildKeyboardModel(fixtures::SmallWordCounts(), {}, extras);
  std::set<int> letters;
  for (char c = 'a'; c <= 'z'; ++c) {
    letters.insert(model.Label(CharSymbols::MakeCharSymbol({&c, 1})));
  }
  ::fst::StdVectorFst spelling;
  spelling.SetStart(spelling.AddState());
  spelling.SetFinal(0, 10);
  for (const int letter : letters) spelling.AddArc(0, {letter, letter, 4, 0});
  fst::FstModelParams params = fixtures::LargeModelParams(extras);
  params.set_use_subword_segmenter(true);
  const std::string path = directory_->path() + "/spelling";
  ASSERT_TRUE(fixtures::WriteKeyboardModel(model, params, path));
  ASSERT_TRUE(spelling.Write(path + "/supplemental_lm.fst"));
  Open(path);
  ASSERT_TRUE(client_->LoadUserHistory("en", path + "/history"));
  const std::pair<const char*, const char*> kCases[] = {{"good HELO ", "good HELO "},
                                                        {"good helo ", "good hello "}};
  for (const auto& [keys, text] : kCases) EXPECT_EQ(Type(keys), text);
}

// He has not just typed it once.
TEST_F(TypedLinesTest, AWordOfTheDictionaryIsNotCorrected) {
  LanguageModelDescriptor dictionary;
  dictionary.set_type(LanguageModelDescriptor::PERSONAL_DICTIONARY);
  dictionary.set_version_code(LanguageModelDescriptor::VERSION_MUTABLE_TRIEMAP);
  dictionary.set_language_code("en");
  dictionary.set_file_path(directory_->path() + "/dictionary");
  lm::DynamicLmManager host{android::AndroidDecoderParams()};
  ASSERT_TRUE(host.Load(dictionary, /*create_if_missing=*/true));
  for (const char* word : {"GPS", "Bex", "wnat"}) {
    host.IncrementNgram(dictionary.file_path(), word, "", {});
  }
  Open(LiteralsPath());
  ASSERT_TRUE(decoders_.LoadDynamicLanguageModel(dictionary));
  ASSERT_TRUE(client_->LoadUserHistory("en", directory_->path() + "/beside"));
  const std::pair<const char*, const char*> kCases[] = {{"the gps ", "the GPS "},
                                                        {"will Bex come ", "will Bex come "},
                                                        {"will bex come ", "will Bex come "},
                                                        {"i wnat to ", "I wnat to "},
                                                        {"see Wnat ", "see Wnat "},
                                                        {"see wnat's ", "see wnat's "}};
  for (const auto& [keys, text] : kCases) EXPECT_EQ(Type(keys), text);
}

// Behind "on" the article is a thousand times likelier.
TEST_F(TypedLinesTest, KeepsTheEndOfAUsualWord) {
  const fixtures::TemporaryDirectory directory;
  fixtures::WriteKeyboardModel(
      fixtures::BuildKeyboardModel(
          {{"on", 9000}, {"the", 9000}, {"then", 900}, {"used", 9000}, {"to", 9000}, {"too", 900}},
          {{"on", "the", 8900}, {"used", "to", 8900}}, {/*literals=*/true}),
      fixtures::LargeModelParams({/*literals=*/true}), directory.path());
  Open(directory.path());
  EXPECT_EQ(Type("on then "), "on then ");
  EXPECT_EQ(Type("on thee "), "on the ");
  EXPECT_EQ(Type("used too "), "used to ");
}

// What is a word already needs no ending, however likely. "cat" is none here, but "cats" is rare.
TEST_F(TypedLinesTest, AddsAMissingLastLetter) {
  const fixtures::TemporaryDirectory directory;
  fixtures::WriteKeyboardModel(
      fixtures::BuildKeyboardModel(
          {{"tomorrow", 900}, {"stone", 1}, {"stones", 9000000}, {"cats", 200}, {"Jasmine", 9000}},
          {}, {}),
      fixtures::LargeModelParams(), directory.path());
  Open(directory.path());
  for (const auto& [keys, text] :
       {std::pair("tomorro ", "tomorrow "), std::pair("tomorr ", "tomorr "),
        std::pair("stone ", "stone "), std::pair("cat ", "cat "),
        std::pair("tomorrow jasmin ", "tomorrow Jasmine "),
        std::pair("tomorrow Jasmin ", "tomorrow Jasmin ")}) {
    EXPECT_EQ(Type(keys), text);
  }
}

// No word list has all that can be made of its words.
TEST_F(TypedLinesTest, KeepsWhatIsMadeOfWords) {
  const fixtures::TemporaryDirectory directory;
  const fixtures::ModelExtras extras = {/*literals=*/true, /*user_words=*/true};
  std::vector<fixtures::WordCount> words = {
      {"it", 900000}, {"is", 900000}, {"it's", 90000}, {"time", 50000},  {"Turkey", 5000},
      {"tome", 50},   {"year", 5000}, {"don't", 5000}, {"della", 90000}, {"in", 90000}};
  for (const char* word : {"Harry", "Garry's", "Ben's", "hit", "Don", "first", "aid", "first-aim",
                           "first-time", "turkey", "Turkey's", "gear", "first-year", "arte",
                           "dell'arto", "acqua", "dell'acqua", "sin"}) {
    words.push_back({word, 500});
  }
  fixtures::WriteKeyboardModel(fixtures::BuildKeyboardModel(words, {}, extras),
                               fixtures::LargeModelParams(extras), directory.path());
  Open(directory.path());
  ASSERT_TRUE(client_->LoadUserHistory("en", directory.path() + "/history"));
  const std::pair<const char*, const char*> kCases[] = {
      {"it is Harry's ", "it is Harry's "},
      {"it is harry's ", "it is harry's "},
      {"it is Garty's ", "it is Garry's "},
      {"it is Garry'e ", "it is Garry's "},
      {"it is dell'arte ", "it is dell'arte "},
      {"it is dwll'acqua ", "it is dell'acqua "},
      {"it'sin ", "it's in "},
      {"it hit's ", "it it's "},
      {"it don's ", "it don't "},
      {"it is first-aid ", "it is first-aid "},
      {"it is fisrt-aim ", "it is first-aim "},
      {"it is first-tome ", "it is first-time "},
      {"it is first-gear ", "it is first-gear "},
      {"it is turkey's ", "it is Turkey's "},
      {"Bex's ", "Ben's "},  // until he is a friend
      {"it is Bex ", "it is Bex "},
      {"it is Bex ", "it is Bex "},
      {"Bex's ", "Bex's "}};
  for (const auto& [keys, text] : kCases) EXPECT_EQ(Type(keys), text);
}

// The search cannot read it: with the next word it would find another name.
TEST_F(TypedLinesTest, KeepsANewNameWithAnApostrophe) {
  const fixtures::TemporaryDirectory directory;
  const fixtures::ModelExtras extras = {/*literals=*/true};
  fixtures::WriteKeyboardModel(
      fixtures::BuildKeyboardModel(
          {{"it", 900000}, {"is", 900000}, {"Rose's", 900}, {"morning", 900}},
          {{"Rose's", "morning", 800}}, extras),
      fixtures::LargeModelParams(extras), directory.path());
  Open(directory.path());
  for (const char* text : {"it is rhys's morning ", "it is roxy's morning "}) {
    EXPECT_EQ(Type(text), text);
  }
}

TEST_F(TypedLinesTest, PassesOverASpaceThatSlippedIntoAWord) {
  const std::pair<const char*, const char*> kCases[] = {{"toge ther ", "together "},
                                                        {"Toge ther ", "Together "},
                                                        {"good mor ning ", "good morning "},
                                                        {"good mor Ning ", "good mor Ning "},
                                                        {"r u ok ", "r u ok "},
                                                        {"c u there ", "c u there "},
                                                        {"can not ", "can not "}};
  Open(LiteralsPath());
  for (const auto& [keys, text] : kCases) EXPECT_EQ(Type(keys), text);
  // That "toge" has just been learnt is no reason to keep it, nor that "mor" was left once.
  ASSERT_TRUE(client_->LoadUserHistory("en", directory_->path() + "/slipped"));
  for (int i = 0; i < 2; ++i) {
    for (const auto& [keys, text] : kCases) EXPECT_EQ(Type(keys), text);
  }
}

TEST_F(TypedLinesTest, AddsMissingSpacesOnly) {
  const std::pair<const char*, const char*> kCases[] = {
      {"thankyou ", "thank you "}, {"wheniwas ", "when I was "}, {"infact ", "in fact "},
      {"cannot ", "cannot "},      {"into ", "into "},           {"today ", "today "}};
  for (const auto& [typed, text] : kCases) {
    EXPECT_TRUE(absl::EqualsIgnoreCase(Type(fixtures::Taps(typed)), text)) << client_->text();
  }
}

// Whoever types "th1s" on a row of digits means it.
TEST_F(TypedLinesTest, KeepsWordsWithDigits) {
  constexpr int kRowHeight = 150;
  KeyboardLayout layout = fixtures::QwertyLayout();
  for (Key& key : *layout.mutable_keys()) key.set_y(key.y() + kRowHeight);
  for (int i = 0; i < 10; ++i) {
    Key digit = layout.keys(i);  // above the first row of letters
    digit.set_code("1234567890"[i]);
    digit.set_y(digit.y() - kRowHeight);
    *layout.add_keys() = digit;
  }
  layout.set_height(layout.height() + kRowHeight);
  decoders_.SetKeyboardLayout(layout);
  for (const std::string word : {"th1s ", "tomorr0w ", "wha5 "}) {
    client_->OpenField();
    for (const char c : word) {
      const auto key = std::find_if(layout.keys().begin(), layout.keys().end(),
                                    [c](const Key& key) { return key.code() == c; });
      TouchPoint touch = fixtures::Taps(" ").touch_points(0);
      touch.set_tapped_code(c);
      touch.set_x(key->x());
      touch.set_y(key->y());
      client_->Press(touch);
    }
    EXPECT_EQ(client_->text(), word);
  }
}

// Who types "PowerPoint" means it.
TEST_F(TypedLinesTest, KeepsCapitalsWithinWords) {
  const std::pair<std::string_view, std::string_view> kCases[] = {
      {"the ThankYou ", "the ThankYou "},
      {"Thankyou ", "Thank you "},
      {"the thankYou ", "the thank you "},
      {"THankyou ", "Thank you "},
      {"my iCall ", "my iCall "}};
  for (const auto& [keys, text] : kCases) EXPECT_EQ(Type(keys), text);
}

// Who presses shift within a sentence writes a name, perhaps a new one.
TEST_F(TypedLinesTest, KeepsNames) {
  Open(LiteralsPath());
  const std::pair<std::string_view, std::string_view> kCases[] = {
      {"see you Zoe and ", "see you Zoe and "},
      {"see Thea here ", "see Thea here "},
      {"the plan B is ", "the plan B is "},
      {"see Thiago and ", "see Thiago and "},
      {"see you in Lonodn ", "see you in London "},
      {"the Wether Office ", "the Weather Office "},
      {"see you. Thsi is ", "see you. This is "},
      {"see Mr. Haddad and you ", "see Mr. Haddad and you "}};
  for (const auto& [keys, text] : kCases) EXPECT_EQ(Type(keys), text);

  // Where the keyboard sets the capitals they tell nothing.
  KeyboardRuntimeParams params = fixtures::UsualRuntimeParams();
  params.set_auto_capitalization(true);
  params.set_caps_mode(KeyboardRuntimeParams::CAPS_MODE_WORDS);
  client_->SetParams(params);
  EXPECT_EQ(Type("See Yuo And "), "See You And ");
}

// Who types "yesss" means it, unless a single slip made a word so.
TEST_F(TypedLinesTest, KeepsStretchedWords) {
  Open(LiteralsPath());
  const std::pair<std::string_view, std::string_view> kCases[] = {
      {"thankssss so much ", "thankssss so much "},
      {"byeee see you ", "byeee see you "},
      {"whattt is that ", "whattt is that "},
      {"helllo there ", "hello there "},
      {"illl be there ", "I'll be there "}};
  for (const auto& [keys, text] : kCases) EXPECT_EQ(Type(keys), text);
}

TEST_F(TypedLinesTest, TellsSlipsFromStretchedWords) {
  const fixtures::TemporaryDirectory directory;
  const std::vector<fixtures::WordCount> words = {
      {"so", 900000}, {"soon", 90000},  {"dear", 90000},   {"dearer", 99},    {"oh", 90000},
      {"ohh", 9000},  {"zzz", 9000},    {"yes", 90000},    {"years", 90000},  {"ha", 90000},
      {"at", 90000},  {"the", 900000},  {"there", 90000},  {"message", 9000}, {"follow", 9000},
      {"feed", 9000}, {"freed", 20000}, {"happiness", 99}, {"appall", 900},   {"appal", 9000}};
  fixtures::WriteKeyboardModel(fixtures::BuildKeyboardModel(words, {}, {}),
                               fixtures::LargeModelParams(), directory.path());
  Open(directory.path());
  const std::pair<std::string_view, std::string_view> kCases[] = {
      {"oh sooo ", "oh sooo "},
      {"so dearrr ", "so dearrr "},
      {"so ohhh ", "so ohhh "},
      {"so zzzz ", "so zzzz "},
      {"so yesss ", "so yesss "},
      {"so haaat ", "so haaat "},
      {"so theee ", "so there "},
      {"so msssage ", "so message "},
      {"so folllw ", "so follow "},
      {"so feeed ", "so feed "},
      {"so happinesss ", "so happiness "},
      {"so apppall ", "so appall "}};
  for (const auto& [keys, text] : kCases) EXPECT_EQ(Type(keys), text);
}

// Who types "IQ" or "NY" does not mean "IT" or "MY".
TEST_F(TypedLinesTest, KeepsAbbreviations) {
  const std::pair<std::string_view, std::string_view> kCases[] = {
      {"the UN and IQ thw ", "the UN and IQ the "},
      {"see you\nIQ thw ", "see you\nIQ the "},
      {"see the Tv today ", "see the TV today "},
      {"see NYt\b today ", "see NY today "},
      {"can I DM the UK PM ", "can I DM the UK PM "},
      {"see you vs. teh ", "see you vs. the "},
      {"see Mr. and etc. teh ", "see Mr. and etc. the "},
      {"they want ANYTHING TEH ", "they want ANYTHING THE "},
      {"I WNAT TO SEE YOU TOMOROW AT TEH PARTY ", "I WANT TO SEE YOU TOMORROW AT THE PARTY "}};
  for (const auto& [keys, text] : kCases) EXPECT_EQ(Type(keys), text);
}

TEST_F(TypedLinesTest, ALineBreakEndsAWord) {
  client_->OpenField("see you");
  client_->Type("\nteh ");
  EXPECT_EQ(client_->text(), "see you\nthe ");
}

// The session has forgotten the beginning, and the full stop takes the place of all it knows.
TEST_F(TypedLinesTest, ABackspaceGoesOnIntoForgottenText) {
  KeyboardRuntimeParams params = fixtures::UsualRuntimeParams();
  params.set_prune_trigger_length(10);
  params.set_prune_kept_length(5);
  params.set_pruned_context_min_length(3);
  client_->SetParams(params);
  client_->OpenField();
  client_->Type("a");
  client_->Gesture("tomorrow");
  client_->Backspace();
  client_->Type(".");
  ASSERT_EQ(client_->text(), "a.");
  client_->Backspace();
  client_->Backspace();
  EXPECT_EQ(client_->text(), "");
}

// Between two keys the decoder keeps much: any mistake in it shows here.
TEST_F(TypedLinesTest, SuggestionsOnTheWayChangeNothing) {
  for (const float deviation : {0.25, 0.4}) {
    for (const TouchData& touches : TapsWithSlips(deviation)) {
      const std::string text = Type(touches);
      ASSERT_EQ(Type(touches, AT_BOTH_ENDS_OF_SPACES), text);
      // Less is known of what the space ended, but no word is lost or doubled.
      const std::string other = Type(touches, NOT_AFTER_SPACES);
      ASSERT_EQ(std::count(other.begin(), other.end(), ' '),
                std::count(text.begin(), text.end(), ' '))
          << text << other;
    }
  }
}

TEST_F(TypedLinesTest, DeletedKeysLeaveNoTrace) {
  const std::pair<std::string_view, std::string_view> kCases[] = {
      {"how arx\be", "how are"},
      {"good m \borning", "good morning"},
      {"thank y \b\byou", "thank you"},
      {"he's\b", "he'"}};
  for (const auto& [keys, text] : kCases) {
    std::vector<std::string> suggestions;
    for (const std::string_view line : {text, keys}) {
      client_->OpenField();
      client_->Type(line);
      EXPECT_EQ(client_->text(), text);
      if (line == text) suggestions = client_->suggestions();
    }
    EXPECT_EQ(client_->suggestions(), suggestions) << keys;
  }
}

// A result for the keys of the last word can begin with the words before it.
TEST_F(TypedLinesTest, TransliteratesEachWordOnce) {
  KeyboardRuntimeParams params = fixtures::UsualRuntimeParams();
  params.set_keyboard_mode(KeyboardRuntimeParams::KEYBOARD_MODE_TRANSLITERATION);
  params.set_auto_correction(false);
  client_->SetParams(params);
  client_->OpenField("thye");
  client_->Select(2, 2);
  client_->Type("that that if by me ");
  EXPECT_EQ(client_->text(), "ththat that if by me ye");

  // Within a word that was picked as a whole, too.
  client_->OpenField();
  client_->Type("good");
  ASSERT_TRUE(client_->Pick("good"));
  client_->Select(2, 2);
  client_->Type("by");
  EXPECT_EQ(client_->field().line(), "go[by|]od ");
  client_->OpenField();
  client_->Type("good");
  ASSERT_TRUE(client_->Pick("good"));
  client_->Type("\bby");
  EXPECT_EQ(client_->text(), "goodby");

  // A word that was there already has no keys. Its suggestions are for it all the same, since they
  // take its place.
  client_->OpenField("see you");
  EXPECT_FALSE(client_->Pick("the"));
  EXPECT_TRUE(client_->Pick("your"));
  EXPECT_EQ(client_->text(), "see your ");

  // Keys that make no word yet do not become the next one.
  client_->OpenField("see ");
  client_->Type("ß");
  client_->SuggestMore();
  EXPECT_EQ(client_->text(), "see ");

  // New capitals are not in the keys.
  client_->OpenField();
  client_->Type("good");
  client_->Select(0, 4);
  client_->Recapitalize();
  client_->Select(4, 4);
  EXPECT_EQ(client_->text(), "Good");
}

TEST_F(TypedLinesTest, MoreSuggestionsLeaveSelectedTextAlone) {
  client_->OpenField();
  client_->Type("tha o");  // which may be one word
  client_->Select(1, 5);
  client_->SuggestMore();
  client_->Type("o");
  EXPECT_EQ(client_->text(), "to");
}

// What is offered for both together takes the place of both.
TEST_F(TypedLinesTest, AGestureGoesOnFromTypedLetters) {
  client_->OpenField();
  client_->Type("he");
  client_->Gesture("good");
  ASSERT_EQ(client_->text(), "he good");
  ASSERT_TRUE(client_->Pick("the good"));
  EXPECT_EQ(client_->text(), "the good ");
}

TEST_F(TypedLinesTest, ASpacePartsAGestureFromAnOpeningSign) {
  const std::pair<const char*, const char*> kCases[] = {
      {"(see", "so good (see"}, {"£5", "so good £5"}, {":(", "so good:("}, {")", "so good)"}};
  for (const auto& [typed, text] : kCases) {
    client_->OpenField("so ");
    client_->Gesture("good");
    client_->Type(typed);
    EXPECT_EQ(client_->text(), text);
  }
  for (const std::string behind : {"(see", "£5"}) {
    client_->OpenField(behind);
    client_->Select(0, 0);
    client_->Gesture("good");
    EXPECT_EQ(client_->text(), "good " + behind);
    client_->Backspace();
    EXPECT_EQ(client_->text(), behind);
  }
}

TEST_F(TypedLinesTest, AGestureReplacesTextWhoseCaseWasChanged) {
  client_->OpenField();
  client_->Gesture("good");
  client_->Type(" ");
  client_->Select(0, client_->text().size());
  client_->Recapitalize();
  client_->Gesture("did");
  EXPECT_EQ(client_->text(), "did");
}

TEST_F(TypedLinesTest, AGestureKeepsWhatWasTypedBefore) {
  const struct {
    const char *typed, *keys, *text, *taken_back;
  } kCases[] = {
      {"see you wgere", "did", "see you where did", "see you wgere "},
      {"Itis", "good", "It is good", "Itis "},
      {"I don'", "know", "I don't know", "I don' "},
      {"see you wgere ", "did", "see you where did", "see you were "}};  // as before the gesture
  for (const auto& c : kCases) {
    client_->OpenField();
    client_->Type(c.typed);
    client_->Gesture(c.keys);
    ASSERT_EQ(client_->text(), c.text);
    client_->Backspace();
    EXPECT_EQ(client_->text(), c.taken_back);
  }

  KeyboardRuntimeParams params = fixtures::UsualRuntimeParams();
  params.set_auto_correction(false);
  client_->SetParams(params);
  client_->OpenField();
  client_->Type("tim");
  client_->Gesture("is");
  EXPECT_EQ(client_->text(), "tim is");
  ASSERT_TRUE(client_->Pick("it's"));
  EXPECT_EQ(client_->text(), "tim it's ");
}

// The gesture corrects the typed word before it, which then stands by itself.
TEST_F(TypedLinesTest, PicksAfterAGestureLeaveNoWordTwice) {
  const struct {
    std::string letters, keys, word;
  } kCases[] = {{"tha", "is", "that"}, {"befor", "from", "before"}};
  for (const auto& c : kCases) {
    const auto glide = [&] {
      client_->OpenField();
      client_->Type("see " + c.letters);
      client_->Gesture(c.keys);
      return client_->suggestions();
    };
    for (const std::string& suggestion : glide()) {
      glide();
      ASSERT_EQ(client_->text(), absl::StrCat("see ", c.word, " ", c.keys));
      ASSERT_TRUE(client_->Pick(suggestion));
      const bool is_for_both = suggestion.find(' ') != std::string::npos;
      EXPECT_EQ(client_->text(),
                absl::StrCat("see ", is_for_both ? "" : c.word + " ", suggestion, " "));
    }
  }
}

// What was offered may still be picked when its words were committed meanwhile.
TEST_F(TypedLinesTest, APickTakesThePlaceOfCommittedWords) {
  KeyboardRuntimeParams params = fixtures::UsualRuntimeParams();
  params.set_auto_correction(false);
  client_->SetParams(params);
  client_->OpenField();
  client_->Type("ig you");
  client_->BeginDictation();
  client_->Dictate("", "want");
  ASSERT_TRUE(client_->Pick("if you"));
  EXPECT_EQ(client_->text(), "if you want");
}

// The last letters may be followed by others before suggestions were asked for.
TEST_F(TypedLinesTest, AFinishedWordHasSuggestionsOfItsOwn) {
  for (const std::string start : {"", "w", "wan"}) {
    client_->OpenField();
    client_->Type("see " + start);
    client_->set_suggests(false);
    client_->Type(std::string("want ").substr(start.size()));
    client_->set_suggests(true);
    client_->Select(6, 6);
    EXPECT_EQ(client_->suggestions()[0], "want") << start;
  }
}

TEST_F(TypedLinesTest, DictatedTextComesWhereTheCursorIs) {
  for (const auto& [cursor, text] : {std::pair(0, "so teh"), std::pair(3, "the so")}) {
    client_->OpenField();
    client_->Type("teh");
    client_->Select(cursor, cursor);
    client_->BeginDictation();
    client_->Dictate("so", "");
    EXPECT_EQ(client_->text(), text);
  }
}

// A space parts it from the next word, as long as the user types none himself.
TEST_F(TypedLinesTest, AWordMayComeInFrontOfAnother) {
  const struct {
    const char *typed, *line;  // behind the word
  } kCases[] = {{"", "to good| see"},    {" ", "to good |see"},       {"\b", "to |see"},
                {", ", "to good, |see"}, {"you", "to good you| see"}, {"you ", "to good you |see"},
                {"-", "to good-|see"},   {"\n", "to good\n|see"}};
  for (const auto& c : kCases) {
    for (const bool is_dictated : {false, true}) {
      client_->OpenField("to see");
      client_->Select(3, 3);
      if (is_dictated) {
        client_->BeginDictation();
        client_->Dictate("", "god");
        client_->Dictate("good", "");
        client_->EndDictation();
      } else {
        client_->Gesture("good", /*num_parts=*/3);
      }
      // A backspace takes back a whole gesture, and a letter of dictated text.
      const std::string_view typed = c.typed;
      client_->Type(is_dictated && typed == "\b" ? "\b\b\b\b" : typed);
      const TextField& field = client_->field();
      EXPECT_EQ(absl::StrCat(field.text_before_cursor(), "|", field.text_after_cursor()), c.line);
      EXPECT_TRUE(client_->Agrees());
    }
  }

  // A closing mark brings a space of its own.
  client_->OpenField("\"see");
  client_->Select(1, 1);
  client_->Gesture("good");
  client_->Type("\"");
  EXPECT_EQ(client_->text(), "\"good\" see");

  // Brackets and quotation marks that were there are as they were when the word goes.
  for (const std::string mark : {"(", "\"", "you/"}) {
    client_->OpenField(mark + "see");
    client_->Select(mark.size(), mark.size());
    client_->Gesture("good");
    EXPECT_EQ(client_->text(), mark + "good see");
    client_->Backspace();
    EXPECT_EQ(client_->text(), mark + "see");
  }

  // Each of several words has one space, and so has one that is picked in its place.
  client_->OpenField("to see");
  client_->Select(3, 3);
  client_->Gesture("good");
  client_->Gesture("did");
  EXPECT_EQ(client_->text(), "to good did see");
  const std::string other = client_->suggestions().back();
  ASSERT_TRUE(client_->Pick(other));
  EXPECT_EQ(client_->text(), absl::StrCat("to good ", other, " see"));
  // Who puts the cursor there later sees each space that he types.
  client_->Select(7, 7);
  client_->Type(" ");
  EXPECT_EQ(client_->text().substr(0, 9), "to good  ");
}

TEST_F(TypedLinesTest, WhatIsTypedBehindDictatedTextIsTheNextWord) {
  for (const std::string text : {"see you.", "google.com", "at 5 p.m."}) {
    client_->OpenField();
    client_->Type(" \b");  // tells nothing about the space behind what comes in its place
    client_->BeginDictation();
    client_->Dictate(text, "");
    client_->Type("so");
    EXPECT_EQ(client_->text(), text + " so");
  }
  // Nor does what stood in its place, even while it is pending.
  for (const char* keys : {"the \b\b\b\b", " \b"}) {
    client_->OpenField();
    client_->Type(keys);
    client_->BeginDictation();
    client_->Dictate("", "google.com");
    client_->Type("so");
    EXPECT_EQ(client_->text(), "google.com so");
  }
  // Whoever deletes the space as well may write an address, or goes on in one.
  const struct {
    const char *dictated, *typed, *text;
  } kCases[] = {{"google.", "so\b\b\bteh ", "google.teh "},
                {"google.co.", "so\b\b\bteh ", "google.co.teh "},
                {"hello!", "so\b\b\bteh ", "hello!the "},
                {"google.com", "\b\b\borg ", "google.org "},
                {"at 3.5", "\b7 ", "at 3.7 "}};
  for (const auto& c : kCases) {
    client_->OpenField();
    client_->BeginDictation();
    client_->Dictate(c.dictated, "");
    client_->Type(c.typed);
    EXPECT_EQ(client_->text(), c.text);
  }
}

// A full stop ends a word, but not in an address.
TEST_F(TypedLinesTest, AddressesAreAsTyped) {
  for (const auto& [typed, text] :
       {std::pair("see teh. So ", "see the. So "), std::pair("see teh.com ", "see teh.com "),
        std::pair("see teh.So ", "see the.So "), std::pair("see Teh.So ", "see Teh.So "),
        std::pair("teh.smith@teh.org ", "teh.smith@teh.org "),
        std::pair("Www.teh.com ", "www.teh.com ")}) {
    client_->OpenField();
    client_->Type(typed);
    EXPECT_EQ(client_->text(), text);
  }
}

// The next words that were offered in its place are no suggestions for a dictated word.
TEST_F(TypedLinesTest, ADictatedWordIsNotWhatWasOffered) {
  client_->OpenField();
  client_->Type("see ");
  ASSERT_EQ(client_->suggestions()[0], "you");
  client_->BeginDictation();
  client_->Dictate("want", "");
  client_->EndDictation();
  client_->Pick("you");  // too late
  EXPECT_EQ(client_->text(), "see want");
  client_->Select(6, 6);
  EXPECT_EQ(client_->suggestions()[0], "want");

  // Nor are those for words that might still change any good behind them.
  for (const std::string typed : {"", "a"}) {
    client_->OpenField();
    client_->Type("see ");
    client_->BeginDictation();
    client_->Dictate("", "want");
    client_->Suggest();
    client_->set_suggests(false);
    typed.empty() ? client_->EndDictation() : client_->Type(typed);
    client_->Pick("wanted");  // too late
    EXPECT_EQ(client_->text(), typed.empty() ? "see want" : "see want a");
    client_->set_suggests(true);
  }
}

// While dictated words may still change, the span behind them has their suggestions.
TEST_F(TypedLinesTest, APickTakesThePlaceOfDictatedWords) {
  const struct {
    const char *typed, *pick, *text;
  } kCases[] = {
      {"see ", "wanted", "see wanted "}, {"see", " want", "see want "}, {"", "wanted", "wanted "}};
  for (const auto& c : kCases) {
    client_->OpenField();
    client_->Type(c.typed);
    client_->BeginDictation();
    client_->Dictate("", "want");
    client_->Suggest();
    ASSERT_TRUE(client_->Pick(c.pick));
    EXPECT_EQ(client_->text(), c.text);
    EXPECT_TRUE(client_->Agrees());
    EXPECT_TRUE(client_->context().spans(0).starts_sentence());
  }
}

// Words that came without touches stand between those that the decoder reads together.
TEST_F(TypedLinesTest, CorrectionsKeepWordsWithoutTouches) {
  client_->OpenField();
  client_->Type("thst");
  client_->BeginDictation();
  client_->Dictate("they", "fridge");
  client_->Type("singer ");
  EXPECT_EQ(client_->text(), "that they fridge singer ");

  client_->OpenField();
  client_->Type("zorb ");
  TouchPoint key;
  key.set_text("é");  // from a popup
  client_->Press(key);
  client_->Type("going gogc ");
  EXPECT_TRUE(absl::StrContains(client_->text(), "égoing")) << client_->text();
}

// Who types fast has the next finger down before the last one is lifted.
TEST_F(TypedLinesTest, EachFingerTypes) {
  TouchData taps = fixtures::Taps("can ");
  taps.mutable_touch_points(0)->set_pointer_id(1);
  for (const TouchAction action : {ACTION_DOWN, ACTION_UP, ACTION_MOVE, ACTION_POINTER_DOWN}) {
    taps.mutable_touch_points(0)->set_action(action);
    EXPECT_EQ(Type(taps), "can ") << action;
  }
}

// It comes as text, perhaps from a finger that has moved there.
TEST_F(TypedLinesTest, ALetterFromAPopupBelongsToItsWord) {
  TouchPoint key;
  key.set_action(ACTION_MOVE);
  key.set_text("r");
  client_->OpenField();
  client_->Type("you");
  client_->Press(key);
  ASSERT_TRUE(client_->Pick("yours"));
  client_->Type("tomo");
  client_->Press(key);
  client_->Type("ow ");
  EXPECT_EQ(client_->text(), "yours tomorrow ");
  // Who sends more than a letter means it.
  key.set_text("teh");
  client_->Press(key);
  client_->Type(" ");
  EXPECT_EQ(client_->text(), "yours tomorrow teh ");
  // A sign is no letter, and the word before it ends.
  client_->Type("teh");
  key.set_text("…");
  client_->Press(key);
  client_->Type(" ");
  EXPECT_EQ(client_->text(), "yours tomorrow teh the… ");
}

// The letters behind a full stop become one word with what stood before it, which nobody has typed.
TEST_F(TypedLinesTest, SuggestionsKeepTheWordBeforeAFullStop) {
  client_->OpenField("see you tomorrow.");
  client_->Type("We");
  EXPECT_FALSE(client_->Pick("we"));
  EXPECT_EQ(client_->text(), "see you tomorrow.We");

  // When the letters go again, it is as if they had never been there.
  for (const auto& [typed, text] :
       {std::pair("thstrhe ", "that the "), std::pair("thst.b\b\brhe ", "that the "),
        std::pair("thst.b\b\b ", "that "), std::pair("thst@\b ", "that ")}) {
    client_->OpenField();
    client_->Type(typed);
    EXPECT_EQ(client_->text(), text);
  }
  for (const char* typed : {"tomorrow. ", "tomorrow.w\b "}) {
    client_->OpenField();
    client_->Type(typed);
    EXPECT_TRUE(client_->context().spans().rbegin()->starts_sentence()) << typed;
  }
}

// It is no letter of the word behind it, nor of the one that follows a full stop.
TEST_F(TypedLinesTest, AnEmojiForAWordStaysApart) {
  ShortcutMapCollection emoji;
  emoji.add_map_keys("en");
  ShortcutMap* const map = emoji.add_shortcut_maps();
  map->add_shortcuts("happy");
  map->add_expansions("😀");
  decoders_.LoadEmojiShortcutMap(emoji);

  client_->OpenField("day");
  client_->Select(0, 0);
  client_->Type("happy");
  ASSERT_TRUE(client_->Pick("😀"));
  client_->Type("\bso");
  EXPECT_EQ(client_->field().line(), "😀 [so|]day");

  client_->OpenField();
  client_->Type("happy");
  ASSERT_TRUE(client_->Pick("😀"));
  client_->Type(".thsnks ");
  EXPECT_EQ(client_->text(), "😀.thanks ");
}

// Whatever the model proposes, the text field holds what the session believes.
TEST_F(TypedLinesTest, AnythingMayBeTyped) {
  fixtures::TypistOptions options;
  options.knows_corrections = false;
  options.params = fixtures::UsualRuntimeParams();
  const auto make_session = [this](const fixtures::TypistOptions&) {
    auto decoders = std::make_unique<Decoders>();
    CreateDecoderSession(fixtures::SessionParams({"en"}), decoders.get(), &bad_words_);
    EXPECT_TRUE(fixtures::KeyboardClient(decoders.get()).LoadModel("en", directory_->path()));
    return decoders;
  };
  EXPECT_EQ(fixtures::TypeAtRandom(options, make_session, /*seed=*/1, /*runs=*/20,
                                   /*run_length=*/100),
            "");
}

// A network for all touches makes a frame without touches before each gesture, also behind a space.
TEST_F(TypedLinesTest, AGestureForANetworkKeepsFinishedWords) {
  Open(NetworkPath());
  DecoderExperimentParams experiments;
  experiments.set_use_neural_spatial_model(true);
  decoders_.SetDecoderExperimentParams(experiments);
  KeyboardRuntimeParams params = fixtures::UsualRuntimeParams();
  params.set_auto_correction(false);
  client_->SetParams(params);
  client_->OpenField();
  client_->Type("is rhe ");
  client_->Gesture("day");
  EXPECT_EQ(client_->text(), "is rhe day");
}

// The same model with networks: for all touches, or for gestures alone.
TEST_F(TypedLinesTest, NetworksReadTouches) {
  DecoderExperimentParams experiments;
  experiments.set_use_neural_spatial_model(true);
  experiments.set_enable_punctuation_prediction(true);
  experiments.set_punctuation_for_multi_word(true);
  experiments.set_enable_multi_word_prediction(true);
  experiments.set_multi_word_min_words(1);
  experiments.set_multi_word_max_words(3);
  experiments.set_enable_graph_rescoring(true);
  const auto make_session = [&](const fixtures::TypistOptions&) {
    auto decoders = std::make_unique<Decoders>();
    CreateDecoderSession(fixtures::SessionParams({"en"}), decoders.get(), &bad_words_);
    decoders->SetDecoderExperimentParams(experiments);
    EXPECT_TRUE(fixtures::KeyboardClient(decoders.get()).LoadModel("en", NetworkPath()));
    return decoders;
  };
  fixtures::TypistOptions options;
  options.knows_corrections = false;
  options.params = fixtures::UsualRuntimeParams();
  for (const bool is_mixed : {false, true}) {
    experiments.set_mix_spatial_models(is_mixed);
    EXPECT_EQ(fixtures::TypeAtRandom(options, make_session, /*seed=*/1, /*runs=*/20,
                                     /*run_length=*/100),
              "");

    const auto decoders = make_session(options);
    client_ = std::make_unique<fixtures::KeyboardClient>(decoders.get());
    int right = 0;
    const std::vector<TouchData> lines = TapsWithSlips(0.25);
    for (size_t k = 0; k < lines.size(); ++k) {
      const std::string text = Type(lines[k]);
      EXPECT_EQ(text, Type(lines[k], AT_BOTH_ENDS_OF_SPACES));
      right += absl::EqualsIgnoreCase(text, absl::StrCat(kLines[k], " "));
    }
    EXPECT_GE(right, 15);
    client_.reset();
  }
}

// The search knows longer words behind the hyphen, but none that the whole gesture would fit.
TEST_F(TypedLinesTest, AGestureBehindAHyphenGivesItsWord) {
  const fixtures::TemporaryDirectory directory;
  fixtures::WriteKeyboardModel(
      fixtures::BuildKeyboardModel({{"a", 9}, {"done", 9}, {"well-known", 9}, {"Jell-O", 9}}, {},
                                   {}),
      fixtures::LargeModelParams(), directory.path());
  Open(directory.path());
  for (const int num_parts : {1, 8}) {
    client_->OpenField();
    client_->Type("a well-");
    client_->Gesture("done", num_parts);
    EXPECT_EQ(client_->text(), "a well-done") << num_parts;
  }
}

// What a gesture has typed was a guess, and costs nothing to change.
TEST_F(TypedLinesTest, AGestureBettersTheOneBeforeIt) {
  const fixtures::TemporaryDirectory directory;
  fixtures::WriteKeyboardModel(
      fixtures::BuildKeyboardModel({{"of", 9000}, {"if", 20}, {"they", 9000}, {"the", 900}},
                                   {{"if", "they", 1}, {"of", "the", 500}}, {}),
      fixtures::LargeModelParams(), directory.path());
  Open(directory.path());
  for (const int num_parts : {1, 3}) {
    client_->OpenField();
    client_->Gesture("if", num_parts);
    ASSERT_EQ(client_->text(), "of") << num_parts;
    client_->Gesture("they", num_parts);
    EXPECT_EQ(client_->text(), "if they") << num_parts;
  }
}

// While the finger is on its way, the gesture may fit nothing.
TEST_F(TypedLinesTest, AGestureCorrectsTheLettersBeforeIt) {
  for (const int num_parts : {1, 3, 8}) {
    client_->OpenField();
    client_->Type("wrkl");
    client_->Gesture("done", num_parts);
    EXPECT_EQ(client_->text(), "well done") << num_parts;
  }
}

// Where its last part fits no word, what it showed before stays.
TEST_F(TypedLinesTest, AGestureBehindLettersTypesSomething) {
  for (const std::string typed : {"see tha", "a well-"}) {
    client_->OpenField();
    client_->Type(typed);
    client_->Gesture("backcloth", 8);
    EXPECT_NE(client_->text(), typed);
    EXPECT_FALSE(client_->suggestions().empty()) << typed;
  }
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
