// What a session learns from its user, from the first key to the next start.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <filesystem>
#include <map>
#include <memory>
#include <random>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "absl/strings/str_join.h"
#include "absl/strings/str_split.h"
#include "inputmethod/keyboard/decoder/bad_word/bad-word-service.h"
#include "inputmethod/keyboard/decoder/fst/proto/fst-model-params.pb.h"
#include "inputmethod/keyboard/decoder/lm/dynamic/dynamic-lm-wrapper.h"
#include "inputmethod/keyboard/decoder/lm/dynamic/dynamic-lm.h"
#include "inputmethod/keyboard/decoder/proto/language-model-descriptor.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/decoder-assembly.h"
#include "inputmethod/keyboard/decoder/runtime5/decoders.h"
#include "testing/files.h"
#include "testing/keyboard-client.h"
#include "testing/keyboard-model.h"

namespace keyboard {
namespace decoder {
namespace {

using fixtures::KeyboardClient;
using testing::Contains;
using testing::HasSubstr;
using testing::Not;

// A keyboard that can be switched off and on again.
class UserWordsTest : public testing::Test {
 protected:
  // Runs once for a whole suite, so the tests share one model and must not write to it.
  // HostsWordsTest inherits this and the teardown, and so gets a model of its own.
  static void SetUpTestSuite() {
    model_ = new fixtures::TemporaryDirectory;
    std::vector<fixtures::WordCount> words = fixtures::SmallWordCounts();
    // Words that the tests type as known ones. Those that are meant to be new, such as "zorblax"
    // and "vexplor", are not added here.
    words.insert(words.end(), {{"see", 40}, {"you", 80}, {"for", 70}, {"able", 10}});
    std::vector<fixtures::PairCount> pairs = fixtures::SmallPairCounts();
    pairs.insert(pairs.end(), {{"see", "you", 10}, {"for", "you", 10}});
    fst::FstModelParams params = fixtures::SmallModelParams();
    params.mutable_bikey_model_params()->set_lattice_literals_start_penalty(8);
    ASSERT_TRUE(fixtures::WriteKeyboardModel(
        fixtures::BuildKeyboardModel(words, pairs, {/*literals=*/false, /*user_words=*/true}),
        params, model_->path()));
  }
  static void TearDownTestSuite() { delete model_; }

  UserWordsTest() {
    // The link points to the directory it lies in, so "link/history" and "history" are one file
    // under two paths. It must exist before Start(), which builds its paths from folder().
    std::filesystem::create_directory_symlink(".", folder());
    Start();
  }

  // Everything is written first.
  void Start() { Start(model_->path()); }
  // Replaces the session inside the same Decoders, and the client with it, so the text field is
  // gone too. What the old session learnt has to come through the files, or through what Decoders
  // still holds when they could not be written.
  void Start(const std::string& model, const std::string& language = "en") {
    KeyboardDecoderParams params = fixtures::SessionParams({language});
    params.set_adaptation_state_dir(folder());
    CreateDecoderSession(params, &decoders_, &bad_words_);
    client_ = std::make_unique<KeyboardClient>(&decoders_);
    EXPECT_TRUE(client_->LoadModel(language, model));
    // English files have plain names and others a suffix, as in "history.de". IsStored() therefore
    // looks only at what was kept for English.
    const std::string other = language == "en" ? "" : "." + language;
    EXPECT_TRUE(client_->LoadUserHistory(language, history() + other));
    LanguageModelDescriptor blacklist;
    blacklist.set_type(LanguageModelDescriptor::BLACKLIST);
    blacklist.set_language_code(language);
    blacklist.set_file_path(folder() + "/blacklist" + other);
    decoders_.LoadDynamicLanguageModel(blacklist);
  }

  // A link leads there, as on many devices.
  std::string folder() const { return user_.path() + "/link"; }
  std::string history() const { return folder() + "/history"; }
  LanguageModelDescriptor History() const {
    LanguageModelDescriptor descriptor;
    descriptor.set_type(LanguageModelDescriptor::USER_HISTORY);
    descriptor.set_language_code("en");
    descriptor.set_file_path(history());
    return descriptor;
  }

  // Searches the raw bytes of the three English files, past the link. A part of a word is found as
  // well, which lets a test look for "xoti" or for "vexplor" within a longer word.
  bool IsStored(std::string_view text) const {
    for (const char* file : {"/history", "/blacklist", "/adapt_state.en.dat"}) {
      const std::string bytes = fixtures::ReadFile(user_.path() + file);
      if (bytes.find(text) != std::string::npos) return true;
    }
    return false;
  }

  // Types into a new text field. What was typed before has been sent off.
  std::string Type(std::string_view text) {
    // Opening a field comes first, so the previous text counts as left before the new one begins.
    // The result is the text after autocorrection: "gello " returns "hello ".
    client_->OpenField();
    client_->Type(text);
    return client_->text();
  }

  // The host tells the session what stands before the cursor in the same text field.
  void ShowText(const std::string& text, bool is_cut = false) {
    ParseInputContextRequest request;
    request.set_text_before_selection(text);
    request.set_text_before_cut(is_cut);
    request.set_use_stored_context(true);
    *request.mutable_request_metadata() = client_->NextRequest();
    decoders_.ParseInputContext(request);
  }

  // The host says no more about the text field.
  void AbortComposing() {
    AbortComposingRequest request;
    *request.mutable_request_metadata() = client_->NextRequest();
    client_->Apply(decoders_.AbortComposing(request).client_diff());
  }

  // Leaves the text field, and reads what is in the file then.
  std::unique_ptr<lm::DynamicLm> SaveWords() {
    // The last text must be left before the flush, or its pending words would be missing from the
    // file.
    client_->OpenField();
    EXPECT_TRUE(decoders_.FlushPersonalizedDataToDisk());
    // Reads the file into a model of its own, apart from the one that the session uses. No file is
    // made here, so callers check for null first.
    return lm::DynamicLm::Open(History(), {}, /*create_if_missing=*/false);
  }

  // An empty context asks for the count of the word alone, and 0 says that the n-gram must not be
  // there. The views do not own their text, so it has to outlive the call.
  struct NgramCount {
    std::string_view word, context;
    int count;
  };
  void ExpectSaved(const std::vector<NgramCount>& ngrams) {
    const auto saved = SaveWords();
    // A failed ASSERT leaves only this helper. The test that called it goes on.
    ASSERT_NE(saved, nullptr);
    for (const auto& [word, context, count] : ngrams) {
      EXPECT_EQ(saved->GetNgramCount(word, context), count) << context << " " << word;
    }
  }

  // Lets the session adapt to its user. Returns how dear it is to leave a typed text as it is.
  float LiteralPenalty() {
    KeyboardRuntimeParams params = fixtures::UsualRuntimeParams();
    params.mutable_adaptation_settings()->mutable_autocorrection()->set_enabled(true);
    client_->SetParams(params);
    // Reads the first locale, which is the only one, as Start() gives the session a single
    // language.
    return decoders_.GetDebugState()
        .adaptation_debug_state()
        .per_locale(0)
        .current_params()
        .literal_start_penalty();
  }

  static fixtures::TemporaryDirectory* model_;
  // Declared before the decoders, so the directory is still there while they are destroyed. The
  // client points to the decoders and goes first, being declared last.
  const fixtures::TemporaryDirectory user_;
  Decoders decoders_;
  bad_word::BadWordServiceDelegator bad_words_;
  std::unique_ptr<KeyboardClient> client_;
};

fixtures::TemporaryDirectory* UserWordsTest::model_ = nullptr;

TEST_F(UserWordsTest, LearnsWordsAndPhrases) {
  Type("see you ");
  EXPECT_THAT(client_->suggestions(), Not(Contains("zorblax")));
  // Typed in full, the unknown word must be left as it is. Only then can it be learnt under its
  // own spelling.
  for (int i = 0; i < 3; ++i) EXPECT_EQ(Type("see you zorblax "), "see you zorblax ");
  // The first round asks the session that learnt the word. The second comes after the Start() at
  // the end of the loop and depends on what was read back from the file.
  for (const std::string_view time : {"at once", "on the next day"}) {
    EXPECT_EQ(Type("see you zorblx "), "see you zorblax ") << time;
    Type("see you ");
    EXPECT_EQ(client_->suggestions()[0], "zorblax") << time;
    client_->Type("zorb");
    EXPECT_THAT(client_->suggestions(), Contains("zorblax")) << time;
    // A learnt word must carry exactly one score, and a finite one, though the keyboard's own
    // model does not know it.
    for (const DecodedCandidate& candidate : client_->candidates()) {
      if (candidate.text() != "zorblax") continue;
      ASSERT_EQ(candidate.lm_type_scores_size(), 1) << time;
      EXPECT_TRUE(std::isfinite(candidate.lm_type_scores(0))) << time;
    }
    EXPECT_TRUE(decoders_.FlushPersonalizedDataToDisk());
    Start();
  }
}

TEST_F(UserWordsTest, WhatIsLeftOfAnAddressIsNoWord) {
  for (int i = 0; i < 3; ++i) Type("see zorblax@web.de ");
  Type("see zor");
  ASSERT_TRUE(client_->Pick("zorblax@web.de"));
  // Deletes until "b.de" and a space that may follow it are gone. The limit ends the loop should
  // the text never take this form, and the assertion below then reports it.
  for (int i = 0; i < 9 && client_->text() != "see zorblax@we"; ++i) client_->Backspace();
  ASSERT_EQ(client_->text(), "see zorblax@we");
  // The shortened address was never typed as such and has no count. The whole one loses by the cut
  // but is not wiped out, since it was typed in other fields before.
  ExpectSaved({{"zorblax@we", "", 0}, {"zorblax@web.de", "", 2}});
}

TEST_F(UserWordsTest, OffersEmojiOnlyWhereTheyAreWanted) {
  TouchPoint emoji;
  emoji.set_text("😀");
  KeyboardRuntimeParams params = fixtures::UsualRuntimeParams();
  // The round with emoji comes first, so in the second the emoji has already been learnt and must
  // still be held back.
  for (const bool wanted : {true, false}) {
    params.mutable_experiment_values()->set_emoji_suggestions(wanted);
    client_->SetParams(params);
    for (int i = 0; i < 3; ++i) {
      Type("see you ");
      client_->Press(emoji);
    }
    Type("see you ");
    const std::vector<std::string> suggestions = client_->suggestions();
    // Counted rather than searched for, so that an emoji offered twice fails as well.
    EXPECT_EQ(std::count(suggestions.begin(), suggestions.end(), "😀"), wanted ? 1 : 0);
  }
}

TEST_F(UserWordsTest, LearnsInAModelThatSpellsItsWords) {
  fst::FstModelParams params = fixtures::SmallModelParams();
  params.set_lm_type(fst::CHAR_LM);
  params.set_word_terminator_symbol(fixtures::kWordTerminator);
  const fixtures::TemporaryDirectory model;
  ASSERT_TRUE(fixtures::WriteKeyboardModel(
      fixtures::BuildCharacterModel(fixtures::SmallWordCounts()), params, model.path()));
  // The second round types nothing beforehand. It finds the word only if Start() wrote it and the
  // new session read it again with the spelling model.
  for (const int times : {3, 0}) {
    Start(model.path());
    for (int i = 0; i < times; ++i) Type("hello zorblax ");
    Type("hello zorbl");
    EXPECT_THAT(client_->suggestions(), Contains("zorblax")) << times;
  }
}

// While the old word and the new one were both counted, the word before them would have seemed to
// be typed twice, for good.
TEST_F(UserWordsTest, AWordTypedAnewLeavesThoseBeforeItAlone) {
  EXPECT_EQ(Type("zorqax help "), "zorqax help ");
  // The two keys remove the space and the "p", which leaves "hel". With "d " it becomes "held", so
  // "help" had been finished and is now replaced.
  client_->Backspace();
  client_->Backspace();
  client_->Type("d ");
  EXPECT_EQ(client_->text(), "zorqax held ");
  EXPECT_EQ(Type("vexplor wrold "), "vexplor world ");
  // The first key after a correction brings back what was typed, and the space then keeps "wrold".
  // The count has to move from "world" to "wrold", while "vexplor" stays at 1.
  client_->Backspace();
  client_->Type(" ");
  EXPECT_EQ(client_->text(), "vexplor wrold ");
  ExpectSaved({{"zorqax", "", 1},
               {"help", "", 0},
               {"held", "", 1},
               {"held", "zorqax", 1},
               {"vexplor", "", 1},
               {"wrold", "", 1},
               {"wrold", "vexplor", 1},
               {"world", "vexplor", 0}});
}

TEST_F(UserWordsTest, WhatIsTakenBackLeavesWhatWasLearntBefore) {
  const std::string text = "see you for hello world ";
  for (int i = 0; i < 4; ++i) EXPECT_EQ(Type(text), text);
  // Deleting the whole text takes back the fourth typing and leaves 3. Typing it again makes 4,
  // and replacing "see" by "able" takes 1 from each n-gram that holds "see".
  client_->Select(0, text.size());
  client_->Backspace();
  EXPECT_EQ(client_->text(), "");
  EXPECT_EQ(Type(text), text);
  client_->Select(0, 3);
  client_->Type("able");
  // 25 is the end of "able you for hello world ", as "able" is one letter longer than "see".
  client_->Select(25, 25);
  client_->Type("night ");
  EXPECT_EQ(client_->text(), "able you for hello world night ");
  // N-grams with "see" end at 3 and the others at 4. "for" shows both: 3 after "see you", but 4
  // after "you" alone.
  ExpectSaved({{"see", "", 3},
               {"you", "see", 3},
               {"for", "see you", 3},
               {"for", "you", 4},
               {"hello", "you for", 4},
               {"world", "for hello", 4},
               {"world", "hello", 4}});
}

// Who mends the last word by hand has typed none of the others again, and taken none back: the
// session keeps only the end of a long text, and a host may send only the end of it.
TEST_F(UserWordsTest, WordsBeyondACutKeepTheirCount) {
  const struct {
    // The first text is long but is sent whole, as 1000 is more than its length. The second is
    // sent as its last 13 characters, "you see hello", so "vexplor" lies before the cut.
    std::string word;
    size_t length, sent;
  } kCases[] = {{"zorblax", 150, 1000}, {"vexplor", 60, 13}};
  for (const auto& c : kCases) {
    std::string text = "see " + c.word + " ";
    while (text.size() < c.length) text += "you see ";
    Type(text + "ello");
    // Goes back to just before "ello", so that the "h" mends the last word without touching the
    // others.
    client_->Select(text.size(), text.size());
    client_->Type("h");
    text += "hello";
    ShowText(text.substr(text.size() - std::min(c.sent, text.size())),
             /*is_cut=*/c.sent < text.size());
    ExpectSaved({{c.word, "", 1}});
  }
}

// An emptied field was sent off, wherever the cursor was. What the user finds or pastes there later
// has nothing to do with it.
TEST_F(UserWordsTest, WordsThatWereSentStayAndOthersAreNotLearnt) {
  for (const bool is_left : {false, true}) {
    Type("zorblax ");
    client_->Select(2, 2);
    if (is_left) client_->AbortComposing();
    // The host shows an empty field although the user deleted nothing. This must count as sent,
    // not as taken back, so each of the two rounds adds 1 to "zorblax".
    ShowText("");
    ShowText("vexplor");
    client_->OpenField();
    Type("see ");
    // "quixotic" turns up beside a typed word. Only "see" came from keys, so only that may be
    // learnt.
    ShowText("see quixotic");
  }
  const auto saved = SaveWords();
  ASSERT_NE(saved, nullptr);
  EXPECT_EQ(saved->GetNgramCount("zorblax", ""), 2);
  EXPECT_FALSE(saved->ContainsTerm("vexplor"));
  EXPECT_FALSE(saved->ContainsTerm("quixotic"));
}

// Who types fast gets no suggestions between his words. The one that he leaves unfinished is none.
TEST_F(UserWordsTest, WordsAreLearntThoughTheLastIsNotFinished) {
  for (const char* next_text : {"", "hello "}) {
    // Two next texts times three numbers of aborts make six fields, each of which must count
    // "zorblax" exactly once. A second abort that counted again would give more than 6.
    for (const int aborts : {0, 1, 2}) {  // some hosts say it twice
      client_->OpenField();
      client_->set_suggests(false);
      client_->Type("see zorblax vexpl");
      for (int i = 0; i < aborts; ++i) AbortComposing();
      client_->set_suggests(true);
      client_->OpenField(next_text);
    }
  }
  const auto saved = SaveWords();
  ASSERT_NE(saved, nullptr);
  EXPECT_EQ(saved->GetNgramCount("zorblax", "see"), 6);
  EXPECT_FALSE(saved->ContainsTerm("vexpl"));
}

// As when he looks at another application amid a word, or the device is turned.
TEST_F(UserWordsTest, WordsAreLearntThoughTheirFieldIsEnteredAnew) {
  // Each part is typed after the field was opened again with the text that it already holds. A
  // word may thus be spread over several openings and still has to be learnt as one.
  const auto type = [&](const std::vector<const char*>& parts) {
    client_->OpenField();
    for (const char* part : parts) {
      client_->OpenField(client_->text());
      client_->Type(part);
    }
  };
  type({"see zorblax", " "});
  type({"see you ", ""});
  // No space stands between the parts, so they make the single word "youzorb" and add nothing to
  // "you".
  type({"see you", "zorb "});
  // In passing the text reads "see zorblax". That must not be counted, and so "zorblax" stays at
  // the 1 it got from the first call.
  type({"see zorb", "lax", "ian "});
  type({"see vexpl", ""});
  ExpectSaved({{"zorblax", "see", 1},
               {"you", "see", 1},
               {"youzorb", "see", 1},
               {"zorblaxian", "see", 1},
               {"vexpl", "", 0}});
}

// Nor does he wait for any before he switches to another language.
TEST_F(UserWordsTest, WordsAreLearntThoughTheLanguageIsSwitchedAtOnce) {
  // The session ends with nothing said before, after an abort, or after its history was unloaded.
  // Each way has to add 1, which makes the 3 below.
  for (const int choice : {0, 1, 2}) {
    client_->OpenField();
    client_->set_suggests(false);
    client_->Type("see zorblax vexpl");
    if (choice == 1) AbortComposing();
    if (choice == 2) decoders_.UnloadLanguageModel(History());
    Start();
  }
  ExpectSaved({{"zorblax", "see", 3}, {"vexpl", "", 0}});
}

// Whatever the user does to a text: its n-grams are counted as it is when he leaves it, in whatever
// way. A word that he has not finished is none.
TEST_F(UserWordsTest, ManyEditsTeachWhatTheirResultTeaches) {
  KeyboardRuntimeParams params = fixtures::UsualRuntimeParams();
  // Corrections would change the words, and the counts are compared only for the words listed
  // here.
  params.set_auto_correction(false);
  const std::vector<std::string> words = {"see", "you", "for", "able", "hello"};
  std::mt19937 random(11);
  const auto type = [&](int max_words) {
    for (int i = random() % (max_words + 1); i > 0; --i) {
      client_->Type(words[random() % words.size()] + " ");
    }
  };
  std::map<std::string, int> typed, learnt;
  // Leaves out n-grams with any other word, such as "seeyou" after a deleted space. The same
  // filter is used for the expected and the learnt counts, so that both maps cover the same
  // n-grams.
  const auto count = [&](std::map<std::string, int>* counts, const std::string& ngram, int times) {
    // Others come from edits inside words, and are unlearnt faster than they are learnt.
    const std::vector<std::string> parts = absl::StrSplit(ngram, ' ');
    const bool is_known = std::all_of(parts.begin(), parts.end(), [&](const std::string& word) {
      return word == "<S>" || std::count(words.begin(), words.end(), word) > 0;
    });
    if (is_known && ngram != "<S>") (*counts)[ngram] += times;
  };
  for (int field = 0; field < 15; ++field) {
    client_->SetParams(params);
    client_->OpenField();
    type(/*max_words=*/40);  // the session keeps the end of a long text only
    for (int edit = random() % 10; edit > 0; --edit) {
      const size_t size = client_->text().size();
      const size_t start = random() % (size + 1);
      // Half of the time this only places the cursor. Otherwise the selection ends anywhere up to
      // the end of the text, never beyond it.
      client_->Select(start, random() % 2 == 0 ? start : start + random() % (size + 1 - start));
      for (int i = random() % 6; i > 0; --i) client_->Backspace();
      type(/*max_words=*/3);
    }
    client_->Type(" ");
    // The expectation is taken from the final text alone, whatever edits led to it. There is one
    // sentence start per field, as no sentence ends within it.
    std::vector<std::string> text = {"<S>"};
    for (const auto word : absl::StrSplit(client_->text(), ' ', absl::SkipEmpty())) {
      text.emplace_back(word);
      for (size_t n = 1; n <= std::min<size_t>(text.size(), 3); ++n) {
        count(&typed, absl::StrJoin(text.end() - n, text.end(), " "), 1);
      }
    }
    client_->Select(client_->text().size(), client_->text().size());
    client_->set_suggests(random() % 2 == 0);
    // This "see" comes after the expectation was taken and no space follows it, so it must not be
    // counted.
    if (random() % 2 == 0) client_->Type(" see");
    for (int i = random() % 3; i > 0; --i) AbortComposing();
    if (random() % 3 == 0) Start();  // with another language, say
    // Has to follow Start(), which makes a new client. Otherwise the setting would go to the old
    // one.
    client_->set_suggests(true);
  }
  const auto saved = SaveWords();
  ASSERT_NE(saved, nullptr);
  for (const char* word : {"<S>", "see", "you", "for", "able", "hello"}) {
    for (const auto& ngram : saved->GetNgramsOfTerm(word, /*since=*/0)) {
      // The counts are added up here, so the comparison holds only if each n-gram is listed under
      // just one of these terms.
      count(&learnt, ngram.text, ngram.count);
    }
  }
  EXPECT_EQ(learnt, typed);
}

TEST_F(UserWordsTest, ForgetsWhatItIsTold) {
  for (int i = 0; i < 3; ++i) Type("see you zorblax hello ");
  decoders_.FlushPersonalizedDataToDisk();
  EXPECT_TRUE(IsStored("zorblax"));
  Type("see you ");
  // The preceding Type() is needed, because a word can be forgotten only while it is offered.
  ASSERT_TRUE(client_->Forget("zorblax"));
  // The first round looks at the session that was told to forget, the second at one that read the
  // files again. "hello" has to survive both: only the one word goes.
  for (const bool restarted : {false, true}) {
    Type("see you ");
    EXPECT_THAT(client_->suggestions(), Not(Contains("zorblax"))) << restarted;
    client_->Type("zorbla");
    EXPECT_THAT(client_->suggestions(), Not(Contains("zorblax"))) << restarted;
    client_->OpenField();
    decoders_.FlushPersonalizedDataToDisk();
    EXPECT_FALSE(IsStored("zorblax")) << restarted;
    EXPECT_THAT(decoders_.GetLanguageModelsContainingTerms("hello"), Contains(history()));
    Start();
  }

  // The model's own words go on the blacklist, until they are typed again.
  Type("good ");
  // "night" belongs to the keyboard's model, which cannot lose a word, so it is listed as blocked
  // instead. Typing it once in full takes it off the list.
  ASSERT_TRUE(client_->Forget("night"));
  Type("good ");
  EXPECT_THAT(client_->suggestions(), Not(Contains("night")));
  EXPECT_THAT(decoders_.GetBlacklistedWords().words(), Contains("night"));
  Type("good night ");
  Type("good ");
  EXPECT_THAT(client_->suggestions(), Contains("night"));
  EXPECT_THAT(decoders_.GetBlacklistedWords().words(), Not(Contains("night")));
}

TEST_F(UserWordsTest, WhatHeTaughtWaitsForRoomOnTheDisk) {
  Start(model_->path(), "de");
  ASSERT_TRUE(decoders_.FlushPersonalizedDataToDisk());
  // The size of a German history without any words. It serves below as just enough room for that
  // file but not for the English words.
  const size_t size_without_words = std::filesystem::file_size(history() + ".de");
  Start();
  const float penalty = LiteralPenalty();
  EXPECT_EQ(Type("gello zorblax "), "hello zorblax ");
  const float adapted = LiteralPenalty();
  EXPECT_NE(adapted, penalty);
  Type("good ");
  ASSERT_TRUE(client_->Forget("night"));
  client_->OpenField();
  {
    // There is no room for anything here. Start() must still go on, and the word, the blacklist
    // entry and the adapted value have to be there in the new session although none could be
    // written.
    const fixtures::FullDisk disk(/*bytes=*/10);
    Start();
    EXPECT_FALSE(decoders_.FlushPersonalizedDataToDisk());
    EXPECT_THAT(decoders_.GetLanguageModelsContainingTerms("zorblax"), Contains(history()));
    EXPECT_THAT(decoders_.GetBlacklistedWords().words(), Contains("night"));
    EXPECT_EQ(LiteralPenalty(), adapted);
  }
  {
    const fixtures::FullDisk disk(size_without_words);
    // The German files may fit, but the flush has to report failure as long as the English words
    // are waiting.
    Start(model_->path(), "de");
    EXPECT_FALSE(decoders_.FlushPersonalizedDataToDisk()) << "the other language waits";
  }
  // There is room again, and the session is still German. One flush must also write what was kept
  // for English, and that is where IsStored() looks.
  EXPECT_TRUE(decoders_.FlushPersonalizedDataToDisk());
  for (const char* word : {"zorblax", "night"}) EXPECT_TRUE(IsStored(word)) << word;

  Start();
  // Taken before "vexplor" is typed, so writing it back stands for a host that puts an older file
  // in place.
  const std::string file = fixtures::ReadFile(history());
  for (const bool is_replaced : {false, true}) {  // by the host
    Type("see you vexplor ");
    client_->OpenField();
    {
      const fixtures::FullDisk disk(/*bytes=*/100);
      // Unloading cannot write the words, so they wait in memory. If the file is unchanged they
      // are joined to it on the next load, but if it was replaced the new file wins and they are
      // dropped.
      decoders_.UnloadLanguageModel(History());
    }
    if (is_replaced) fixtures::WriteFile(history(), file);
    EXPECT_TRUE(client_->LoadUserHistory("en", history()));
    EXPECT_TRUE(decoders_.FlushPersonalizedDataToDisk());
    EXPECT_EQ(IsStored("vexplor"), !is_replaced);
  }
}

// The new session may read the same files at once.
TEST_F(UserWordsTest, ALanguageIsWrittenBeforeAnotherVariantOfItBegins) {
  const float penalty = LiteralPenalty();
  EXPECT_EQ(Type("gello "), "hello ");
  // Without a changed value there would be no adaptation to write, and the check for its file
  // would say little.
  ASSERT_NE(LiteralPenalty(), penalty);
  Type("good ");
  ASSERT_TRUE(client_->Forget("night"));
  KeyboardDecoderParams params = fixtures::SessionParams({"en"});
  params.mutable_language_params(0)->set_language_variant("azerty");
  // No flush comes before this. Creating the session has to write the blacklist and the adaptation
  // of the old one by itself.
  CreateDecoderSession(params, &decoders_, &bad_words_);
  EXPECT_TRUE(IsStored("night"));
  EXPECT_TRUE(std::filesystem::exists(folder() + "/adapt_state.en.dat"));
}

TEST_F(UserWordsTest, AnotherFileMayTakeOverBeforeTheFirstOneIsClosed) {
  Type("see you zorblax ");
  client_->OpenField();
  EXPECT_TRUE(client_->LoadUserHistory("en", folder() + "/other"));
  // The old file is closed after the new one took over. It must still receive "zorblax", while
  // words typed from now on go to the other file.
  decoders_.UnloadLanguageModel(History());
  Type("see you vexplor ");
  client_->OpenField();
  EXPECT_TRUE(decoders_.FlushPersonalizedDataToDisk());
  EXPECT_TRUE(IsStored("zorblax"));
  EXPECT_THAT(decoders_.GetLanguageModelsContainingTerms("vexplor"), Contains(folder() + "/other"));
}

// As in the host's settings, where the user edits his words while the keyboard is up.
class HostsWordsTest : public UserWordsTest {
 protected:
  // The base class has already started the session on this history, so both sides have the same
  // file open from here on.
  HostsWordsTest() { EXPECT_TRUE(host_.Open(History())); }

  // A count of 0 removes the word. Nothing is flushed here, so what the session sees of it does
  // not come from the file.
  void Set(const std::string& word, int count) {
    DynamicLmSetNgramRequest request;
    *request.mutable_descriptor() = History();
    request.mutable_ngram()->set_word(word);
    request.mutable_ngram()->set_count(count);
    host_.SetNgram(request);
  }
  int Count(const std::string& word) {
    DynamicLmGetNgramRequest request;
    *request.mutable_descriptor() = History();
    request.set_word(word);
    return host_.GetNgram(request).ngrams(0).count();
  }

  lm::DynamicLmWrapper host_;
};

TEST_F(HostsWordsTest, NoSideWritesOverWhatTheOtherHasChanged) {
  Type("see you zorblax ");
  client_->OpenField();
  // The host sees the word before any flush.
  EXPECT_EQ(Count("zorblax"), 1);
  ASSERT_TRUE(decoders_.FlushPersonalizedDataToDisk());
  Set("zorblax", 0);
  Set("quixotic", 5);
  ASSERT_TRUE(host_.Flush(History()));
  // Comes after the host's last flush, so this word reaches the file only if closing the host's
  // side does not lose it.
  Set("jumbolo", 2);
  host_.Close(History());  // the session still has it open
  Type("see you vexplor ");
  // The file must now hold the changes of both sides: "zorblax" removed, the host's two words, and
  // what the user typed last.
  const auto saved = SaveWords();
  ASSERT_NE(saved, nullptr);
  EXPECT_FALSE(saved->ContainsTerm("zorblax"));
  EXPECT_EQ(saved->GetNgramCount("quixotic", ""), 5);
  EXPECT_EQ(saved->GetNgramCount("jumbolo", ""), 2);
  EXPECT_EQ(saved->GetNgramCount("vexplor", ""), 1);
}

TEST_F(HostsWordsTest, TheHostMayWriteThePathInAnotherWay) {
  Type("see you zorblax ");
  client_->OpenField();
  LanguageModelDescriptor same = History();
  // The same file without the link. Clearing it by this path has to empty the session's words as
  // well, or the flush would write "zorblax" again.
  same.set_file_path(user_.path() + "/history");
  host_.Clear(same);
  ASSERT_TRUE(decoders_.FlushPersonalizedDataToDisk());
  EXPECT_FALSE(IsStored("zorblax"));
}

TEST_F(HostsWordsTest, TheSessionFollowsAtTheNextKey) {
  for (int i = 0; i < 3; ++i) Type("see you zorblax ");
  client_->OpenField();
  // Types into a new field each time, so that an answer does not depend on the text before it.
  const auto suggests = [this](std::string_view beginning, const std::string& word) {
    Type(beginning);
    const std::vector<std::string> suggestions = client_->suggestions();
    return std::find(suggestions.begin(), suggestions.end(), word) != suggestions.end();
  };
  EXPECT_TRUE(suggests("zorbla", "zorblax"));
  EXPECT_FALSE(suggests("quixoti", "quixotic"));
  Set("zorblax", 0);
  Set("quixotic", 5);
  // No restart or flush lies between the host's edit and this key. The session has to notice the
  // change by itself.
  EXPECT_FALSE(suggests("zorbla", "zorblax"));
  EXPECT_TRUE(suggests("quixoti", "quixotic"));
  EXPECT_FALSE(suggests("see you ", "zorblax"));
  host_.Clear(History());
  EXPECT_FALSE(suggests("quixoti", "quixotic"));
}

TEST_F(HostsWordsTest, AnEditBesideAWordNeitherBringsItBackNorWearsItOut) {
  Type("you zorblax vexplor ");
  // The word is removed while it still stands in the text, so the learner has seen it typed
  // although its count is gone.
  Set("zorblax", 0);
  Set("vexplor", 3);
  // Each round changes what stands before "zorblax" and "vexplor", and so their n-grams. Their own
  // counts must stay at 0 and 3, however often this happens.
  for (const std::string_view word : {"see", "for", "see"}) {
    client_->Select(0, client_->text().find(' '));
    client_->Type(word);
    client_->Select(client_->text().size(), client_->text().size());
  }
  EXPECT_EQ(client_->text(), "see zorblax vexplor ");
  EXPECT_EQ(Count("zorblax"), 0);
  EXPECT_EQ(Count("vexplor"), 3);
}

TEST_F(HostsWordsTest, TheHostEditsWhileTheUserTypes) {
  std::atomic<bool> is_done{false};
  std::thread host([&] {
    for (int turn = 0; !is_done; ++turn) {
      Set("quixotic", turn % 2);
      Set("zorblax", turn % 3);
      // Flushes on every tenth turn only, as the first condition skips the call on the others.
      // Every fiftieth turn then clears the words altogether.
      EXPECT_TRUE(turn % 10 != 0 || host_.Flush(History()));
      if (turn % 50 == 0) host_.Clear(History());
    }
  });
  for (int i = 0; i < 10; ++i) EXPECT_EQ(Type("see you vexplor "), "see you vexplor ");
  // Must be set before join(), as the host's loop ends only on this flag. It is atomic because
  // both threads use it.
  is_done = true;
  host.join();
  EXPECT_TRUE(decoders_.FlushPersonalizedDataToDisk());
}

TEST_F(UserWordsTest, NeverStoresPrivateText) {
  KeyboardRuntimeParams params = fixtures::UsualRuntimeParams();
  params.set_user_history_learning(false);
  client_->SetParams(params);
  Type("see you quixotic ");
  // Learning is switched on in the same field, behind the private words.
  client_->SetParams(fixtures::UsualRuntimeParams());
  client_->Type("hello ");
  // Eight keys remove "hello ", the space before it and the "c". The private word is then finished
  // again by keys typed while learning is on, and must still not be stored.
  for (int i = 0; i < 8; ++i) client_->Backspace();
  client_->Type("c how ");
  EXPECT_EQ(client_->text(), "see you quixotic how ");
  Type("hello zorblax ");
  decoders_.FlushPersonalizedDataToDisk();
  EXPECT_TRUE(IsStored("zorblax"));
  // Part of the word is enough here, so a shortened form would be found too.
  EXPECT_FALSE(IsStored("xoti"));
  EXPECT_FALSE(IsStored("how"));
}

// Learning may be switched on while a private text is still there.
TEST_F(UserWordsTest, TextStaysPrivateWhileItIsThere) {
  KeyboardRuntimeParams params = fixtures::UsualRuntimeParams();
  params.set_user_history_learning(false);
  client_->SetParams(params);
  Type("see vexplor ");
  client_->SetParams(fixtures::UsualRuntimeParams());
  // Puts a "q" before the private word and then leaves it. The search for "vexplor" would also
  // find "qvexplor", so neither form may be stored.
  client_->Select(4, 4);
  client_->Type("q");
  client_->Select(0, 0);
  EXPECT_EQ(client_->text(), "see qvexplor ");
  Type("hello zorblax ");
  decoders_.FlushPersonalizedDataToDisk();
  EXPECT_FALSE(IsStored("vexplor"));
  EXPECT_TRUE(IsStored("zorblax"));
}

TEST_F(UserWordsTest, CorrectsLessWhoTakesItBack) {
  // The first call also switches the adaptation on, before anything is typed.
  const float at_first = LiteralPenalty();
  EXPECT_EQ(Type("gello "), "hello ");
  const float accepted = LiteralPenalty();
  EXPECT_GT(accepted, at_first);
  // This brings back "gello", and the space keeps it, so the correction counts as refused.
  client_->Backspace();
  client_->Type(" ");
  EXPECT_EQ(client_->text(), "gello ");
  const float reverted = LiteralPenalty();
  // Below the first value and not just below the accepted one: a refusal weighs more than the
  // acceptance before it.
  EXPECT_LT(reverted, at_first);
  for (int i = 0; i < 100; ++i) {
    // The result is not checked, since the correction may stop as the penalty falls. The two keys
    // after it leave "gello " in either case.
    Type("gello ");
    client_->Backspace();
    client_->Type(" ");
  }
  const float last = LiteralPenalty();
  EXPECT_LT(last, reverted);
  // However often corrections are refused, the penalty keeps at least 70 percent of its first
  // value, so correcting does not fade away.
  EXPECT_GE(last, 0.7f * at_first);
  decoders_.FlushPersonalizedDataToDisk();
  Start();
  // The value has to come back from the file exactly, not just nearly.
  EXPECT_EQ(LiteralPenalty(), last);

  // Values that make no sense may come from outside.
  KeyboardRuntimeParams params = fixtures::UsualRuntimeParams();
  LmAdaptationParams* const override =
      params.mutable_adaptation_settings()->mutable_overrides()->add_lm_params();
  override->set_lm_type(LanguageModelDescriptor::USER_HISTORY);
  override->set_lm_scale(1.5f);
  client_->SetParams(params);
  // Only checks that typing and correcting still work under such a scale, not what the scale does.
  EXPECT_EQ(Type("wrold "), "world ");
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
