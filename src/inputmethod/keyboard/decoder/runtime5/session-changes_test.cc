// Sessions that take over from each other.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <thread>
#include <utility>
#include <vector>

#include "absl/synchronization/notification.h"
#include "absl/time/clock.h"
#include "base/mutex.h"
#include "inputmethod/keyboard/decoder/bad_word/bad-word-service.h"
#include "inputmethod/keyboard/decoder/inputcontext/input-context-store-interface.h"
#include "inputmethod/keyboard/decoder/runtime5/android-decoder-wrapper.h"
#include "inputmethod/keyboard/decoder/runtime5/decoder-assembly.h"
#include "inputmethod/keyboard/decoder/runtime5/decoders.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-delegator.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/learning/blacklist-assembly.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "testing/files.h"
#include "testing/keyboard-client.h"
#include "testing/keyboard-model.h"

namespace keyboard {
namespace decoder {
namespace {

using testing::UnorderedElementsAre;

// Who has written personal data, in order.
class Log {
 public:
  // Locked, since sessions may be written on a background thread while the test reads the names.
  void Add(const std::string& name) {
    MutexLock lock(&mutex_);
    names_.push_back(name);
  }
  std::vector<std::string> names() {
    // Returns a copy, so that a check works on names that no longer change.
    MutexLock lock(&mutex_);
    return names_;
  }

 private:
  Mutex mutex_;
  std::vector<std::string> names_;
};

// Personal data that takes its time to be written.
class SlowData : public BlacklistAssemblyInterface {
 public:
  // Neither pointer is owned. The tests declare the log and the notification before their
  // Decoders, so that both outlive the sessions. A null notification means that nothing holds up
  // the writing.
  SlowData(std::string name, absl::Notification* may_write, Log* log)
      : name_(std::move(name)), may_write_(may_write), log_(log) {}

  bool SaveAll() override {
    if (may_write_ != nullptr) may_write_->WaitForNotification();
    // Added only after the wait, so a name in the log shows that this session got past it. Once
    // notified, a notification lets later calls through at once.
    log_->Add(name_);
    return true;
  }

  // The tests look only at SaveAll; the rest answers as a list without terms would.
  bool LoadBlacklist(const LanguageModelDescriptor&) override { return false; }
  bool UnloadBlacklist(const LanguageModelDescriptor&) override { return false; }
  bool AddTerm(std::string_view) override { return false; }
  bool RemoveTerm(std::string_view) override { return false; }
  bool ContainsTerm(std::string_view) override { return false; }
  std::set<std::string> GetTerms() const override { return {}; }
  bool AddGreylistTerm(std::string_view, std::string_view, float) override { return false; }
  bool RemoveGreylistTerm(std::string_view) override { return false; }
  float GetGreylistWeight(std::string_view) const override { return 0; }

 private:
  const std::string name_;
  absl::Notification* const may_write_;
  Log* const log_;
};

// The parameters name English for each session. The languages that a test is about are those that
// it passes to CreateOrResetDecoder.
std::unique_ptr<AndroidDecoderWrapper> SessionWith(std::unique_ptr<SlowData> data) {
  AndroidDecoderWrapper::Parts parts;
  parts.blacklist = std::move(data);
  return AssembleDecoderPipeline(fixtures::SessionParams({"en"}), std::move(parts));
}

TEST(SessionChangesTest, ANewSessionWaitsForAllThatMayWriteItsFiles) {
  Log written;
  absl::Notification may_write;
  Decoders decoders;
  const auto create = [&](std::vector<std::string> languages, const std::string& name,
                          absl::Notification* may) {
    decoders.CreateOrResetDecoder(std::move(languages),
                                  SessionWith(std::make_unique<SlowData>(name, may, &written)));
  };
  create({"en"}, "first", &may_write);
  // If this call waited for the first session, the test would hang here, because the notification
  // comes only further down.
  create({"de"}, "second", nullptr);  // the first one is written in the background
  // The first session is still held up, and the second is in use and has had no reason to write.
  EXPECT_THAT(written.names(), testing::IsEmpty());

  // Shares "en" with the first session, so the call must wait for it. It needs a thread of its
  // own, as the main thread has to give the notification meanwhile. The order of the two names is
  // left open.
  std::thread third([&] {
    create({"fr", "en"}, "third", nullptr);
    EXPECT_THAT(written.names(), UnorderedElementsAre("first", "second"));
  });
  // Gives the thread time to reach its wait. A call that did not wait would most likely return in
  // this time and find names missing, whereas one that does wait passes however the threads are
  // scheduled.
  absl::SleepFor(absl::Milliseconds(20));
  may_write.Notify();
  third.join();

  create({"de"}, "fourth", nullptr);
  create({"de"}, "fifth", nullptr);  // the same language: written before the call returns
  // Looks for this one name only, as the third session had other languages and may be written in
  // the background.
  EXPECT_THAT(written.names(), testing::Contains("fourth"));
}

TEST(SessionChangesTest, WhoSavesWaitsForEarlierSessions) {
  Log written;
  absl::Notification may_write;
  Decoders decoders;
  decoders.CreateOrResetDecoder(
      {"en"}, SessionWith(std::make_unique<SlowData>("first", &may_write, &written)));
  decoders.CreateOrResetDecoder(
      {"de"}, SessionWith(std::make_unique<SlowData>("second", nullptr, &written)));
  // The first session is held up and the second is in use. Saving must cover both: write the one
  // and wait for the other. On the main thread this would never end, since the notification is
  // given after it.
  std::thread saving([&] {
    decoders.FlushPersonalizedDataToDisk();
    EXPECT_THAT(written.names(), UnorderedElementsAre("first", "second"));
  });
  absl::SleepFor(absl::Milliseconds(20));
  may_write.Notify();
  saving.join();
}

// Two type and teach, one changes settings, loads and saves, one replaces the session.
TEST(SessionChangesTest, EveryoneMayCallAtOnce) {
  // Apart from the model being written, no results are checked, because the session may change
  // between any two calls. The test passes when all threads come to an end without a crash or a
  // deadlock.
  const fixtures::TemporaryDirectory model, user;
  ASSERT_TRUE(fixtures::WriteKeyboardModel(
      fixtures::BuildKeyboardModel(fixtures::SmallWordCounts(), fixtures::SmallPairCounts(),
                                   {/*literals=*/false, /*user_words=*/true}),
      model.path()));
  KeyboardRuntimeParams params = fixtures::UsualRuntimeParams();
  params.mutable_adaptation_settings()->mutable_autocorrection()->set_enabled(true);
  // Clients that miss a change of the session are told so in the log, again and again.
  testing::internal::CaptureStderr();
  Decoders decoders;
  bad_word::BadWordServiceDelegator bad_words;
  CreateDecoderSession(fixtures::SessionParams({"en", "de"}), &decoders, &bad_words);
  // Atomic, as the main thread sets it while the others read it.
  std::atomic<bool> done{false};
  std::vector<std::thread> threads;
  for (int i = 0; i < 2; ++i) {
    threads.emplace_back([&] {
      fixtures::KeyboardClient client(&decoders, params);
      while (!done) {
        client.OpenField("good");
        client.Type(" zorblax gello wrold ");
        client.Backspace();
        // The session may just have been replaced and offer nothing, and back() of an empty list
        // is undefined.
        if (!client.suggestions().empty()) client.Forget(client.suggestions().back());
        client.Gesture("hello");
        if (!client.suggestions().empty()) client.Pick(client.suggestions().back());
        decoders.GetPredictionContext();
        bad_words.IsBadPhrase("good night", true);
      }
    });
  }
  threads.emplace_back([&] {
    while (!done) {
      // A new client in each round loads the models and histories again, so that sessions that
      // have taken over meanwhile get them too.
      fixtures::KeyboardClient client(&decoders);
      client.LoadModel("en", model.path());
      client.LoadModel("de", model.path());
      client.LoadUserHistory("en", user.path() + "/en");
      client.LoadUserHistory("de", user.path() + "/de");
      client.SetParams(params);
      decoders.SetDecoderExperimentParams({});
      decoders.FlushPersonalizedDataToDisk();
      decoders.GetDebugState();
    }
  });
  for (int i = 0; i < 20; ++i) {
    // The languages run de, en, en, de and so on, so that sessions are replaced both by one of
    // another language and by one of the same.
    CreateDecoderSession(fixtures::SessionParams({i % 3 == 0 ? "de" : "en"}), &decoders,
                         &bad_words);
    absl::SleepFor(absl::Milliseconds(10));
  }
  // Must be set before joining, or the loops would go on and join would not return. The threads
  // use local variables by reference and so have to end before these go.
  done = true;
  for (std::thread& thread : threads) thread.join();
  // Ends the capture begun above; the text itself is dropped.
  testing::internal::GetCapturedStderr();
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
