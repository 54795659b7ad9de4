/*
 * Plays the host's part against a DynamicLmWrapper working on files in a temporary directory. Set
 * and Walk wrap the request messages, so that a test can write n-grams and compare the whole model
 * as a list of strings. Several tests add a DynamicLmManager on the same path in the role of the
 * decoder, to show that both sides see one model and how their settings and writes meet. The last
 * test also looks at the global twiddler state, which outlives the wrapper.
 */
#include "inputmethod/keyboard/decoder/lm/dynamic/dynamic-lm-wrapper.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <string>
#include <thread>
#include <vector>

#include "absl/strings/str_cat.h"
#include "base/files.h"
#include "inputmethod/keyboard/decoder/lm/dynamic/dynamic-lm-manager.h"
#include "inputmethod/keyboard/decoder/lm/dynamic/twiddler-state.h"
#include "testing/files.h"

namespace keyboard::decoder::lm {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

class DynamicLmWrapperTest : public testing::Test {
 protected:
  DynamicLmWrapperTest() {
    descriptor_.set_type(LanguageModelDescriptor::USER_HISTORY);
    descriptor_.set_file_path(directory_.path() + "/history");
    descriptor_.set_version_code(LanguageModelDescriptor::VERSION_MUTABLE_TRIEMAP);
  }

  void Set(const std::string& word, const std::string& context, int count,
           int64_t time = 1700000000) {
    DynamicLmSetNgramRequest request;
    *request.mutable_descriptor() = descriptor_;
    request.mutable_ngram()->set_word(word);
    request.mutable_ngram()->set_context(context);
    request.mutable_ngram()->set_count(count);
    request.mutable_ngram()->set_time(time);
    wrapper_.SetNgram(request);
  }

  // Every n-gram as "context|word count", found as the host finds them.
  std::vector<std::string> Walk() {
    std::vector<std::string> ngrams;
    DynamicLmIterateRequest request;
    *request.mutable_descriptor() = descriptor_;
    // An empty word starts the walk, and each reply names the word to go on from. A model that is
    // not open answers with an empty one, so the loop ends after one turn.
    do {
      const DynamicLmIterateResponse response = wrapper_.Iterate(request);
      for (const Ngram& ngram : response.ngrams()) {
        ngrams.push_back(absl::StrCat(ngram.context(), "|", ngram.word(), " ", ngram.count()));
      }
      request.set_word(response.next_word());
    } while (!request.word().empty());
    return ngrams;
  }

  // Declared first and so destroyed last: the directory is still there while the wrapper goes.
  const fixtures::TemporaryDirectory directory_;
  LanguageModelDescriptor descriptor_;
  DynamicLmWrapper wrapper_;
};

TEST_F(DynamicLmWrapperTest, EditsAndShowsTheModel) {
  Set("nobody", "", 1);  // not open
  EXPECT_THAT(Walk(), IsEmpty());
  ASSERT_TRUE(wrapper_.Open(descriptor_));
  // Setting "world" after "hello" gives both words a count of 2 of their own as well, as the list
  // below shows.
  Set("world", "hello", 2);
  Set("abc你好", "", 3);  // a word, and Chinese letters after it
  // Both terms are added and then removed again. "你好" has to survive that, since "abc你好" gave it
  // 3.
  for (const int count : {1, 0}) {
    Set("T恤", "", count);
    Set("T你好", "", count);
  }
  EXPECT_THAT(Walk(), ElementsAre("|hello 2", "hello|world 2", "|world 2", "|abc 3", "abc|你好 3",
                                  "|你好 3"));
  const DynamicLmStats stats = wrapper_.GetStats(descriptor_);
  EXPECT_EQ(stats.word_count(), 4);
  EXPECT_EQ(stats.ngram_count(), 6);
  // The counts without context added up: 2 + 2 + 3 + 3.
  EXPECT_EQ(stats.total_count(), 10);
  // Times come back as the start of their day: 1700000000 becomes 1699920000.
  EXPECT_EQ(stats.newest_time(), 1700000000 / 86400 * 86400);

  ASSERT_TRUE(wrapper_.Flush(descriptor_));
  // Set after the flush and not written before the model is closed, so the reopened model has the
  // six n-grams from before.
  Set("lost", "", 1);
  wrapper_.Close(descriptor_);
  ASSERT_TRUE(wrapper_.Open(descriptor_));
  EXPECT_EQ(Walk().size(), 6u);

  Set("恤", "hello", 2);
  // This addresses "T" after "hello" and "恤" after both, not "恤" right after "hello".
  Set("T恤", "hello", 0);
  EXPECT_THAT(Walk(), Contains("hello|恤 2")) << "it is another n-gram";
}

TEST_F(DynamicLmWrapperTest, ARemovedTermLeavesWhatWasMetWithoutIt) {
  const struct {
    const char* term;
    std::vector<const char*> others;
    std::vector<std::string> left;
  } kCases[] = {
      {"VIP客户", {}, {}},
      {"VIP客户", {"VIP"}, {"|VIP 1"}},
      {"VIP客户", {"客户"}, {"|客户 2"}},
      {"VIP客户", {"VIP", "客户"}, {"|VIP 1", "|客户 2"}},
      {"VIP客户", {"VIP卡"}, {"|VIP 1", "VIP|卡 1", "|卡 1"}},
      {"VIP客户A", {"VIP客户"}, {"|VIP 1", "VIP|客户 1", "|客户 2"}},
      {"A客户B客户", {}, {}},
      {"OK卡拉OK了", {}, {}},  // longer than an n-gram
      {"OK卡拉OK了", {"了"}, {"|了 2"}},
  };
  ASSERT_TRUE(wrapper_.Open(descriptor_));
  DynamicLmIncrementNgramRequest request;
  *request.mutable_descriptor() = descriptor_;
  request.set_delta(1);
  const auto type = [&](const char* word) {
    request.mutable_ngram()->set_word(word);
    wrapper_.IncrementNgram(request);
  };
  for (const auto& c : kCases) {
    // Each row starts from an empty model. In the row with "VIP卡", "VIP" stands at 2 after typing;
    // removing "VIP客户" takes 1 off it and drops "客户", while "卡" stays. In the row with "VIP客户A",
    // "客户" keeps its full 2, because counts of later words are dropped or left, not lowered.
    wrapper_.Clear(descriptor_);
    type(c.term);
    for (const char* other : c.others) type(other);
    Set(c.term, "", 0);
    EXPECT_EQ(Walk(), c.left) << c.term;
  }
}

TEST_F(DynamicLmWrapperTest, DropsWhatIsOldOrRare) {
  const struct {
    int64_t cutoff_time;
    int min_count;
    std::vector<std::string> left;
  } kCases[] = {
      {0, 0, {"|often 2", "|lately 1"}},
      {1690000000, 0, {"|lately 1"}},
      {0, 2, {"|often 2"}},
  };
  ASSERT_TRUE(wrapper_.Open(descriptor_));
  DynamicLmPruneRequest request;
  *request.mutable_descriptor() = descriptor_;
  for (const auto& c : kCases) {
    // Set writes counts outright, so both words are back at their start values in each row without
    // a Clear. "often" is older than the cutoff of the second row, and "lately" with 1 is below
    // the minimum of the third.
    Set("often", "", 2, 1680000000);
    Set("lately", "", 1);
    request.set_cutoff_time(c.cutoff_time);
    request.set_min_count(c.min_count);
    wrapper_.Prune(request);
    EXPECT_THAT(Walk(), testing::UnorderedElementsAreArray(c.left));
  }
}

TEST_F(DynamicLmWrapperTest, ClearsTheModelForAll) {
  const std::string& path = descriptor_.file_path();
  DynamicLmManager decoder({});
  ASSERT_TRUE(decoder.Load(descriptor_, true));
  decoder.IncrementNgram(path, "secret", "", {});
  ASSERT_TRUE(decoder.Flush(path));
  // Counted after the flush, so this one is in the decoder's memory and not yet in the file.
  decoder.IncrementNgram(path, "secret", "", {});
  EXPECT_THAT(fixtures::ReadFile(path), HasSubstr("secret"));

  // The wrapper has not opened this model before; clearing works all the same and reaches the
  // decoder's copy.
  wrapper_.Clear(descriptor_);
  EXPECT_THAT(fixtures::ReadFile(path), Not(HasSubstr("secret")));
  decoder.IncrementNgram(path, "new", "", {});
  EXPECT_TRUE(decoder.Flush(path));
  EXPECT_THAT(fixtures::ReadFile(path), Not(HasSubstr("secret")));
  EXPECT_THAT(Walk(), ElementsAre("|new 1"));

  // Stays in force until the end of the test. Clearing must get rid of the words even when no new
  // file can be written, and here the file goes altogether.
  const fixtures::FullDisk disk(10);
  decoder.IncrementNgram(path, "secret", "", {});
  EXPECT_FALSE(decoder.Flush(path));
  wrapper_.Clear(descriptor_);
  EXPECT_FALSE(FileExists(path));
  // Both sides let go of the model, so that the next Open starts from the disk and not from a
  // model still in memory.
  decoder.Unload(path);
  wrapper_.Close(descriptor_);
  ASSERT_TRUE(wrapper_.Open(descriptor_));
  EXPECT_THAT(Walk(), IsEmpty());
}

TEST_F(DynamicLmWrapperTest, SettingsOfADecoderComeFirst) {
  const auto learns = [this](const char* word) {
    DynamicLmIncrementNgramRequest request;
    *request.mutable_descriptor() = descriptor_;
    request.set_delta(1);
    request.mutable_ngram()->set_word(word);
    return wrapper_.IncrementNgram(request).count() > 0;
  };
  android::AndroidDecoderParams params;
  params.mutable_dynamic_lm_params()->set_max_size(1);
  params.mutable_dynamic_lm_params()->set_unigram_min_denominator(10);
  // The decoder's limit of one word must hold whether the host opened the model before it or after
  // it.
  for (const bool host_is_first : {true, false}) {
    DynamicLmManager decoder(params);
    ASSERT_TRUE(!host_is_first || wrapper_.Open(descriptor_));
    ASSERT_TRUE(decoder.Load(descriptor_, true));
    ASSERT_TRUE(wrapper_.Open(descriptor_));
    EXPECT_TRUE(learns("first"));
    // The model is full with "first". Once the decoder has unloaded it, the same call succeeds
    // below, as its limit is gone.
    EXPECT_FALSE(learns("second"));
    int32_t matched_order;
    // One occurrence over the minimum denominator of 10 gives log(0.1), about -2.3.
    EXPECT_NEAR(decoder.GetAllLms()[0]->GetLogProb({"first"}, &matched_order), std::log(0.1f), 0.01)
        << "1 of at least 10 words";
    decoder.Unload(descriptor_.file_path());
    EXPECT_TRUE(learns("second"));
    // Nobody flushed, so the second round starts with an empty model again.
    wrapper_.Close(descriptor_);
  }
}

// Who has files of the older kind converted has it done while a decoder has the model open, too.
TEST_F(DynamicLmWrapperTest, SavesInTheKindThatTheHostAsksFor) {
  LanguageModelDescriptor of_decoder = descriptor_;
  of_decoder.set_version_code(LanguageModelDescriptor::VERSION_TRIEMAP);
  DynamicLmManager decoder({});
  ASSERT_TRUE(decoder.Load(of_decoder, true));
  ASSERT_TRUE(decoder.Flush(descriptor_.file_path()));
  // The first 8 bytes are enough to tell the two kinds of file apart.
  const std::string older = fixtures::ReadFile(descriptor_.file_path()).substr(0, 8);
  ASSERT_TRUE(wrapper_.Open(descriptor_));
  ASSERT_TRUE(wrapper_.Flush(descriptor_));
  EXPECT_NE(fixtures::ReadFile(descriptor_.file_path()).substr(0, 8), older);
}

// The host walks over the model and changes it while two decoders learn and write.
TEST_F(DynamicLmWrapperTest, SharesTheModelBetweenThreads) {
  const std::string& path = descriptor_.file_path();
  constexpr int kTurns = 20;
  std::vector<std::thread> threads;
  for (int i = 0; i < 2; ++i) {
    threads.emplace_back([&] {
      for (int turn = 0; turn < kTurns; ++turn) {
        // A new manager each turn makes the decoder side open and close the model again and again
        // while the others use it.
        DynamicLmManager decoder({});
        ASSERT_TRUE(decoder.Load(descriptor_, true));
        decoder.IncrementNgram(path, "learnt", "", {});
        EXPECT_TRUE(decoder.Flush(path));
      }
    });
    threads.emplace_back([&] {
      for (int turn = 0; turn < kTurns; ++turn) {
        ASSERT_TRUE(wrapper_.Open(descriptor_));
        Set("edited", "", turn + 1);
        Walk();
        wrapper_.GetStats(descriptor_);
        EXPECT_TRUE(wrapper_.Flush(descriptor_));
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  wrapper_.Close(descriptor_);
  ASSERT_TRUE(wrapper_.Open(descriptor_));
  // Increments add up over both decoder threads, 2 * 20 = 40. Edits set the count outright, and
  // whichever host thread ends last writes 20.
  EXPECT_THAT(Walk(), testing::UnorderedElementsAre("|learnt 40", "|edited 20"));
}

TEST_F(DynamicLmWrapperTest, LearnsThePhrasesThatTheHostOffers) {
  UpdateTwiddlerRequest request;
  descriptor_.set_type(LanguageModelDescriptor::APP_INDEXING);
  *request.mutable_descriptor() = descriptor_;
  const auto update = [&](const std::vector<std::string>& texts, bool append) {
    request.clear_candidates();
    for (const std::string& text : texts) request.add_candidates()->set_text(text);
    request.set_append(append);
    // Time moves on by one with each update, starting at 1.
    request.set_time(request.time() + 1);
    wrapper_.UpdateTwiddler(request);
  };
  TwiddlerState* const state = GetGlobalTwiddlerState();
  update({"see you tomorrow", "you too", std::string(80, 'x'), std::string(81, 'y')}, false);
  // Four texts were offered: the one of 80 letters is taken, the one of 81 is not.
  EXPECT_EQ(state->NumCandidates(), 3);
  const auto completions = state->GetCompletions("I see you");
  ASSERT_EQ(completions.size(), 2u);
  for (const auto& completion : completions) {
    // Candidates match on different lengths of the typed text: "see you" leads to "tomorrow", and
    // "you" alone to "too".
    EXPECT_EQ(completion.text, completion.candidate_text == "you too" ? "too" : "tomorrow");
  }
  EXPECT_THAT(state->GetCompletions(""), IsEmpty());
  // A candidate that is typed out has nothing left to offer.
  EXPECT_THAT(state->GetCompletions("you too"), IsEmpty());

  EXPECT_THAT(Walk(), IsEmpty());  // closed again
  ASSERT_TRUE(wrapper_.Open(descriptor_));
  EXPECT_THAT(Walk(), testing::Contains("see you|tomorrow 1"));
  wrapper_.Close(descriptor_);

  update({"good night"}, true);
  EXPECT_EQ(state->NumCandidates(), 4);
  // Without append the new list replaces the old one, in the state and, as the walk below shows,
  // in the model.
  update({"good night"}, false);
  EXPECT_EQ(state->NumCandidates(), 1);
  ASSERT_TRUE(wrapper_.Open(descriptor_));
  EXPECT_THAT(Walk(), ElementsAre("|good 1", "good|night 1", "|night 1"));

  request.mutable_descriptor()->set_type(LanguageModelDescriptor::USER_HISTORY);
  update({"ignored"}, true);
  EXPECT_EQ(state->NumCandidates(), 1);
  // The state is global, so it is emptied for whatever test runs next in this process.
  state->Clear();
}

}  // namespace
}  // namespace keyboard::decoder::lm
