// Requests that no keyboard should send.

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

#include "absl/strings/match.h"
#include "absl/time/clock.h"
#include "inputmethod/keyboard/decoder/bad_word/bad-word-service.h"
#include "inputmethod/keyboard/decoder/runtime5/decoder-assembly.h"
#include "inputmethod/keyboard/decoder/runtime5/decoders.h"
#include "testing/files.h"
#include "testing/keyboard-client.h"
#include "testing/keyboard-model.h"
#include "testing/odd-requests.h"

namespace keyboard {
namespace decoder {
namespace {

// Writes one small model for each test, which is then loaded under either language name.
class RandomRequestsTest : public testing::Test {
 protected:
  RandomRequestsTest() {
    EXPECT_TRUE(fixtures::WriteKeyboardModel(
        fixtures::BuildKeyboardModel(fixtures::SmallWordCounts(), fixtures::SmallPairCounts(),
                                     {/*literals=*/false, /*user_words=*/true}),
        model_.path()));
  }

  // Creates a session for two languages but loads a model for English alone; a test that wants
  // German loads it itself. May be called again on the same decoders to start over.
  void Open() {
    CreateDecoderSession(fixtures::SessionParams({"en", "de"}), &decoders_, &bad_words_);
    EXPECT_TRUE(fixtures::KeyboardClient(&decoders_).LoadModel("en", model_.path()));
  }

  // An answer alone would prove little. Turning "gello" into "hello" shows that the model is still
  // loaded and decoding still works.
  void ExpectThatTypingGoesOn() {
    fixtures::KeyboardClient client(&decoders_);
    client.OpenField();
    client.Type("gello ");
    EXPECT_EQ(client.text(), "hello ");
  }

  // Declared first and so destroyed last: the directory is there for as long as the decoders are.
  const fixtures::TemporaryDirectory model_;
  Decoders decoders_;
  bad_word::BadWordServiceDelegator bad_words_;
};

TEST_F(RandomRequestsTest, EachIsAnswered) {
  testing::internal::CaptureStderr();  // much is wrong, and said so
  for (int seed = 0; seed < 10; ++seed) {
    Open();
    // Even seeds run with both models, odd ones with German left unloaded, so that the requests
    // meet both states.
    if (seed % 2 == 0) fixtures::KeyboardClient(&decoders_).LoadModel("de", model_.path());
    fixtures::SendOddRequests(200, seed, &decoders_);
  }
  testing::internal::GetCapturedStderr();
  Open();
  ExpectThatTypingGoesOn();
}

// The next word would be decoded in it.
TEST_F(RandomRequestsTest, ACandidateOfNoLanguageIsPicked) {
  Open();
  fixtures::KeyboardClient client(&decoders_);
  client.LoadModel("de", model_.path());
  client.OpenField();
  client.Type("zorb");
  OverrideDecodedCandidatesRequest request;
  *request.mutable_request_metadata() = client.NextRequest();
  DecodedCandidate* const candidate = request.add_candidates();
  candidate->set_text("zorb");
  candidate->set_kind(DecodedCandidate::KIND_TYPED_TEXT);
  // Far above the ids of the session's two languages, so it names none of them.
  candidate->set_locale_id(1 << 30);
  client.Apply(decoders_.OverrideDecodedCandidates(request).client_diff());
  ASSERT_TRUE(client.Pick("zorb"));
  client.Type("gello ");
  // The correction to "hello" shows that the next word was decoded in a real language. Just the
  // end is compared, because the text before it is not the point here.
  EXPECT_TRUE(absl::EndsWith(client.text(), " hello ")) << client.text();
}

TEST_F(RandomRequestsTest, ManyAtOnceAreAnswered) {
  testing::internal::CaptureStderr();
  Open();
  // Holds the full count before any thread starts, so the loop below cannot end because a thread
  // has yet to begin.
  std::atomic<int> running{4};
  std::vector<std::thread> threads;
  for (int seed = 0; seed < 4; ++seed) {
    // The seed is captured by value, since the loop variable changes while the thread runs.
    threads.emplace_back([&, seed] {
      fixtures::SendOddRequests(300, seed, &decoders_);
      --running;
    });
  }
  // Loads models and replaces the session for as long as any thread still sends requests. The
  // pauses let requests fall between the two steps.
  while (running > 0) {
    absl::SleepFor(absl::Milliseconds(20));
    fixtures::KeyboardClient(&decoders_).LoadModel("de", model_.path());
    absl::SleepFor(absl::Milliseconds(20));
    Open();
  }
  for (std::thread& thread : threads) thread.join();
  testing::internal::GetCapturedStderr();
  ExpectThatTypingGoesOn();
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
