#include "inputmethod/keyboard/decoder/lm/dynamic/dynamic-lm-wrapper.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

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

  void Set(const std::string& word, const std::string& context, int count) {
    DynamicLmSetNgramRequest request;
    *request.mutable_descriptor() = descriptor_;
    request.mutable_ngram()->set_word(word);
    request.mutable_ngram()->set_context(context);
    request.mutable_ngram()->set_count(count);
    request.mutable_ngram()->set_time(1700000000);
    wrapper_.SetNgram(request);
  }

  // Every n-gram as "context|word count", found as the host finds them.
  std::vector<std::string> Walk() {
    std::vector<std::string> ngrams;
    DynamicLmIterateRequest request;
    *request.mutable_descriptor() = descriptor_;
    do {
      const DynamicLmIterateResponse response = wrapper_.Iterate(request);
      for (const Ngram& ngram : response.ngrams()) {
        ngrams.push_back(absl::StrCat(ngram.context(), "|", ngram.word(), " ", ngram.count()));
      }
      request.set_word(response.next_word());
    } while (!request.word().empty());
    return ngrams;
  }

  const fixtures::TemporaryDirectory directory_;
  LanguageModelDescriptor descriptor_;
  DynamicLmWrapper wrapper_;
};

TEST_F(DynamicLmWrapperTest, EditsAndShowsTheModel) {
  Set("nobody", "", 1);  // not open
  EXPECT_THAT(Walk(), IsEmpty());
  ASSERT_TRUE(wrapper_.Open(descriptor_));
  Set("world", "hello", 2);
  Set("abc你好", "", 3);  // a word, and Chinese letters after it
  EXPECT_THAT(Walk(), ElementsAre("|hello 2", "hello|world 2", "|world 2", "|abc 3", "abc|你好 3",
                                  "|你好 3"));
  const DynamicLmStats stats = wrapper_.GetStats(descriptor_);
  EXPECT_EQ(stats.word_count(), 4);
  EXPECT_EQ(stats.ngram_count(), 6);
  EXPECT_EQ(stats.total_count(), 10);
  EXPECT_EQ(stats.newest_time(), 1700000000 / 86400 * 86400);

  ASSERT_TRUE(wrapper_.Flush(descriptor_));
  Set("lost", "", 1);
  wrapper_.Close(descriptor_);
  ASSERT_TRUE(wrapper_.Open(descriptor_));
  EXPECT_EQ(Walk().size(), 6u);
}

TEST_F(DynamicLmWrapperTest, ClearingReachesEveryCopy) {
  const std::string& path = descriptor_.file_path();
  DynamicLmManager decoder({});
  ASSERT_TRUE(decoder.Load(descriptor_, true));
  decoder.IncrementNgram(path, "secret", "", {});
  ASSERT_TRUE(decoder.Flush(path));
  decoder.IncrementNgram(path, "secret", "", {});
  EXPECT_THAT(fixtures::ReadFile(path), HasSubstr("secret"));

  wrapper_.Clear(descriptor_);
  EXPECT_THAT(fixtures::ReadFile(path), Not(HasSubstr("secret")));
  EXPECT_TRUE(decoder.Flush(path));
  decoder.IncrementNgram(path, "new", "", {});
  EXPECT_TRUE(decoder.Flush(path));
  EXPECT_THAT(fixtures::ReadFile(path), Not(HasSubstr("secret")));
  EXPECT_EQ(decoder.GetTermCount(path, "new", ""), 1);
  EXPECT_EQ(decoder.GetTermCount(path, "secret", ""), 0);

  const fixtures::FullDisk disk(10);
  wrapper_.Clear(descriptor_);
  EXPECT_FALSE(FileExists(path));
}

// The host walks over the model on several threads while two decoders write theirs to the same
// file.
TEST_F(DynamicLmWrapperTest, SharesFilesAndModelsBetweenThreads) {
  const std::string& path = descriptor_.file_path();
  ASSERT_TRUE(wrapper_.Open(descriptor_));
  Set("c", "a b", 1);
  ASSERT_TRUE(wrapper_.Flush(descriptor_));
  wrapper_.Close(descriptor_);
  ASSERT_TRUE(wrapper_.Open(descriptor_));
  std::vector<std::thread> threads;
  for (int i = 0; i < 3; ++i) {
    threads.emplace_back([&] {
      for (int turn = 0; turn < 20; ++turn) {
        EXPECT_EQ(Walk().size(), 6u);
        EXPECT_EQ(wrapper_.GetStats(descriptor_).total_count(), 3);
      }
    });
  }
  DynamicLmManager decoders[2] = {DynamicLmManager({}), DynamicLmManager({})};
  ASSERT_TRUE(decoders[0].Load(descriptor_, false) && decoders[1].Load(descriptor_, false));
  decoders[0].IncrementNgram(path, "first", "", {});
  decoders[1].IncrementNgram(path, "second", "", {});
  ASSERT_TRUE(decoders[0].Flush(path));
  for (DynamicLmManager& decoder : decoders) {
    threads.emplace_back([&] {
      for (int turn = 0; turn < 10; ++turn) {
        decoder.IncrementNgram(path, "a", "", {});
        EXPECT_TRUE(decoder.Flush(path));
        DynamicLmManager reader({});
        ASSERT_TRUE(reader.Load(descriptor_, false));
        EXPECT_EQ(reader.ContainsTerm("first") + reader.ContainsTerm("second"), 1);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
}

TEST_F(DynamicLmWrapperTest, LearnsThePhrasesThatTheHostOffers) {
  UpdateTwiddlerRequest request;
  descriptor_.set_type(LanguageModelDescriptor::APP_INDEXING);
  *request.mutable_descriptor() = descriptor_;
  const auto update = [&](const std::vector<std::string>& texts, bool append) {
    request.clear_candidates();
    for (const std::string& text : texts) request.add_candidates()->set_text(text);
    request.set_append(append);
    request.set_time(request.time() + 1);
    wrapper_.UpdateTwiddler(request);
  };
  TwiddlerState* const state = GetGlobalTwiddlerState();
  update({"see you tomorrow", "you too", std::string(80, 'x'), std::string(81, 'y')}, false);
  EXPECT_EQ(state->NumCandidates(), 3);
  const auto completions = state->GetCompletions("I see you");
  ASSERT_EQ(completions.size(), 2u);
  for (const auto& completion : completions) {
    EXPECT_EQ(completion.text, completion.candidate_text == "you too" ? "too" : "tomorrow");
  }
  EXPECT_THAT(state->GetCompletions(""), IsEmpty());
  EXPECT_THAT(state->GetCompletions("you too"), IsEmpty());

  EXPECT_THAT(Walk(), IsEmpty());  // closed again
  ASSERT_TRUE(wrapper_.Open(descriptor_));
  EXPECT_THAT(Walk(), testing::Contains("see you|tomorrow 1"));
  wrapper_.Close(descriptor_);

  update({"good night"}, true);
  EXPECT_EQ(state->NumCandidates(), 4);
  update({"good night"}, false);
  EXPECT_EQ(state->NumCandidates(), 1);
  ASSERT_TRUE(wrapper_.Open(descriptor_));
  EXPECT_THAT(Walk(), ElementsAre("|good 1", "good|night 1", "|night 1"));

  request.mutable_descriptor()->set_type(LanguageModelDescriptor::USER_HISTORY);
  update({"ignored"}, true);
  EXPECT_EQ(state->NumCandidates(), 1);
  state->Clear();
}

}  // namespace
}  // namespace keyboard::decoder::lm
