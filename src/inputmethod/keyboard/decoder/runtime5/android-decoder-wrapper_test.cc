// What a session tells its learners, its log and the host's training cache.

#include "inputmethod/keyboard/decoder/runtime5/android-decoder-wrapper.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <thread>
#include <utility>
#include <vector>

#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/adaptation/adaptation-learner.h"
#include "inputmethod/keyboard/decoder/runtime5/candidates/candidate-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/decoder-assembly.h"
#include "inputmethod/keyboard/decoder/runtime5/decoders.h"
#include "inputmethod/keyboard/decoder/runtime5/learning/user-history-learner.h"
#include "testing/context-text.h"
#include "testing/keyboard-client.h"
#include "testing/scripted-decoder.h"
#include "testing/usage-log.h"

namespace keyboard {
namespace decoder {
namespace {

using fixtures::KeyboardClient;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

// Joins the spans without a sign between them, so a word and the space after it read as "hi ".
std::string Text(const InputContext& context) {
  return JoinTexts(SpansBetween(context, 0, context.spans_size()));
}

// Remembers what it is shown.
class Learner : public UserHistoryLearnerInterface {
 public:
  // Old and new text in turn. The old one counts as well: private text could reach a learner
  // through either side.
  std::vector<std::string> texts;
  int applied = 0;
  std::function<void()> meanwhile;  // happens once, before the next request is answered

  void LearnFromContextChange(const InputContext& old_context,
                              const InputContext& new_context) override {
    texts.push_back(Text(old_context));
    texts.push_back(Text(new_context));
  }
  std::vector<std::string> ApplyPending(AndroidDecoderInterface*, bool release) override {
    ++applied;
    // Emptied before the thread starts, because requests made in it may come back to this method
    // and would start it again. Joining at once lets those requests finish in the middle of the
    // one that called; this would hang if that one held a lock they need.
    if (meanwhile) std::thread(std::exchange(meanwhile, nullptr)).join();
    // A made-up text that is given back only on release, as a word that has left the blacklist.
    return release ? std::vector<std::string>{"allowed again"} : std::vector<std::string>();
  }

  void SetLookupFlag(bool) override {}
  void SetUserHistoryDescriptor(AndroidDecoderInterface*, const LanguageModelDescriptor&,
                                int) override {}
  void RemoveUserHistoryDescriptor(AndroidDecoderInterface*, std::string_view) override {}
  void ClearPending(const InputContext&) override {}
  void RemoveWord(AndroidDecoderInterface*, std::string_view) override {}
  int32_t GetUserHistoryCount(AndroidDecoderInterface*, std::string_view) override { return 0; }
  bool FlushAll(AndroidDecoderInterface*) override { return true; }
  void SetNgramOrder(int) override {}
};

// The same for what adapts the decoders.
class Adaptation : public adaptation::AdaptationLearnerInterface {
 public:
  std::vector<std::string> texts;

  // Leaves `after` as it is, so the edits under test are not changed by adaptation.
  void Learn(const InputContext& before, InputContext* after) override {
    texts.push_back(Text(before));
    texts.push_back(Text(*after));
  }

  void UpdateSettings(const AdaptationSettings&) override {}
  bool Load(std::string_view, int, const DecoderAdaptationParams&,
            std::unique_ptr<adaptation::AdaptationCallbackInterface>) override {
    return true;
  }
  bool FlushToDisk() override { return true; }
  int GetLearningState() override { return 0; }
  AdaptationDebugState GetDebugState() override { return {}; }
};

class TrainingCache : public HalvorenClientInterface {
 public:
  // Both pointers lead to variables of the test, which reads the edits and switches the failure on
  // and off while the session owns the client.
  TrainingCache(std::vector<std::string>* edits, const bool* failed)
      : edits_(edits), failed_(failed) {}

  void LogDecoderDiff(const HalvorenDiff&) const override {}
  void LogDecoderDiffAsync(HalvorenDiff diff) override {
    // Written as "-deleted+inserted": typing h where nothing was deleted gives "-+h".
    edits_->push_back("-" + diff.deleted_text + "+" + diff.inserted_text);
  }
  bool HasFailed() const override { return *failed_; }
  // Leaves a trace in the same list, so its place among the edits shows when the session gave the
  // client up.
  void ShutdownClient() override { edits_->push_back("shutdown"); }

 private:
  std::vector<std::string>* const edits_;
  const bool* const failed_;
};

class AndroidDecoderWrapperTest : public testing::Test {
 protected:
  // Builds a session with four parts replaced and leaves the others to the assembly. Each plain
  // pointer is taken before its part is moved away, as the unique_ptr is null afterwards.
  AndroidDecoderWrapperTest() {
    AndroidDecoderWrapper::Parts parts;
    auto decoder = std::make_unique<fixtures::ScriptedDecoder>();
    decoder_ = decoder.get();
    parts.decoder = std::move(decoder);
    auto learner = std::make_unique<Learner>();
    learner_ = learner.get();
    parts.user_history_learner = std::move(learner);
    auto adaptation = std::make_unique<Adaptation>();
    adaptation_ = adaptation.get();
    parts.adaptation_learner = std::move(adaptation);
    auto log = std::make_unique<fixtures::UsageLog>();
    log_ = log.get();
    parts.usage_logger = std::move(log);
    decoders_.CreateOrResetDecoder(
        {"en"}, AssembleDecoderPipeline(fixtures::SessionParams({"en"}), std::move(parts)));
    // Needs the session to exist, since opening a field already sends requests to it.
    client_ = std::make_unique<KeyboardClient>(&decoders_);
    client_->OpenField();
  }

  // Owns the session and thereby what the plain pointers below lead to: they are valid only as
  // long as it keeps this decoder. Declared before `client_`, which points to it and so is
  // destroyed first.
  Decoders decoders_;
  fixtures::ScriptedDecoder* decoder_;
  Learner* learner_;
  Adaptation* adaptation_;
  fixtures::UsageLog* log_;
  std::unique_ptr<KeyboardClient> client_;
};

TEST_F(AndroidDecoderWrapperTest, LearnsFromWhatIsTyped) {
  // The space matters: CommitUserHistory leaves a word alone while it is still being keyed.
  client_->Type("hi ");
  EXPECT_THAT(learner_->texts, Contains("hi "));
  EXPECT_GT(learner_->applied, 0);
  EXPECT_THAT(log_->events, Contains("LogNewSpan"));
}

TEST_F(AndroidDecoderWrapperTest, SuggestionsThatComeTooLateChangeNothing) {
  client_->Type("hi ");
  // Set after the typing, so that it happens within the request for suggestions: when that request
  // reaches the learner, another field is opened, and its result is then for a text that is gone.
  learner_->meanwhile = [&] { client_->OpenField("new"); };
  client_->Suggest();
  EXPECT_EQ(client_->text(), "new");
  EXPECT_TRUE(client_->Agrees());
}

TEST_F(AndroidDecoderWrapperTest, NeverLearnsPrivateText) {
  KeyboardRuntimeParams params = fixtures::UsualRuntimeParams();
  // From here on each request that takes in text raises the session's private flag.
  params.set_user_history_learning(false);
  client_->SetParams(params);
  client_->OpenField();
  client_->Type("secret ");

  // The next text is compared with the last one.
  client_->SetParams(fixtures::UsualRuntimeParams());
  // Learning is on again, but this edit has the private text as its `before`. The flag has to hold
  // it back, as the setting no longer does.
  client_->Type("word ");
  AbortComposingRequest abort;
  *abort.mutable_request_metadata() = client_->NextRequest();
  client_->Apply(decoders_.AbortComposing(abort).client_diff());
  ParseInputContextRequest parse;
  *parse.mutable_request_metadata() = client_->NextRequest();
  // Close to the text from before, and the stored context is to be used: a comparison of the two
  // would show a learner the private word.
  parse.set_text_before_selection("secrets");
  parse.set_use_stored_context(true);
  decoders_.ParseInputContext(parse);
  // Not just free of the word but empty: neither learner may be called for any of these edits,
  // though "word " itself was typed with learning on.
  EXPECT_THAT(learner_->texts, IsEmpty());
  EXPECT_THAT(adaptation_->texts, IsEmpty());

  // A fresh text has nothing private in it, so learning starts again. Without this half, a session
  // that had stopped learning for good would pass.
  client_->OpenField();
  client_->Type("open ");
  for (const auto& texts : {learner_->texts, adaptation_->texts}) {
    EXPECT_THAT(texts, Contains("open "));
    // Searches within the texts, so that the word is also found as a part of a longer one such as
    // "secrets".
    EXPECT_THAT(texts, Not(Contains(HasSubstr("secret"))));
  }
}

TEST_F(AndroidDecoderWrapperTest, TellsTheTrainingCacheUntilItFails) {
  std::vector<std::string> edits;
  bool failed = false;
  const auto make = [&] {
    return std::make_unique<Halvoren>(std::make_unique<TrainingCache>(&edits, &failed));
  };
  decoders_.SetHalvorenFactory(make);
  // A factory is called at once if there is no client. The first has made one, so a call to this
  // one is a failure.
  decoders_.SetHalvorenFactory([]() -> std::unique_ptr<Halvoren> {
    ADD_FAILURE() << "There is one already.";
    return nullptr;
  });
  client_->Type("hi");
  // One entry for each key press, with just the difference and not the whole text.
  EXPECT_THAT(edits, ElementsAre("-+h", "-+i"));

  // The g finds the failure and makes the session drop the client, which adds "shutdown"; the h
  // finds no client. Neither letter is listed.
  failed = true;
  client_->Type("gh");
  EXPECT_THAT(edits, ElementsAre("-+h", "-+i", "shutdown"));
  // The next client reads the same variable, so it has to be reset first, or that client would be
  // dropped at its first edit.
  failed = false;
  EXPECT_TRUE(decoders_.SetHalvorenClient(make()));
  client_->Type("t");
  // The new client gets the edits from now on, not the "gh" that was typed without one.
  EXPECT_EQ(edits.back(), "-+t");
  // Dictation reaches the training cache only with its flag guard on, so the last entry has to
  // stay the one from typing.
  client_->BeginDictation();
  client_->Dictate("word", "");
  client_->EndDictation();
  EXPECT_EQ(edits.back(), "-+t") << "it learns from typing";
}

TEST_F(AndroidDecoderWrapperTest, EchoesWhatTheHostWantsBack) {
  KeyPressRequest request;
  *request.mutable_request_metadata() = client_->NextRequest();
  request.mutable_request_metadata()->set_echoed_value_1(7);
  // Set, but equal to the default: it comes back only if the session asks whether the field is
  // there and not whether it differs from 0.
  request.mutable_request_metadata()->set_echoed_value_2(0);
  request.mutable_touch_data()->add_touch_points()->set_tapped_code('a');
  const KeyPressResponse response = decoders_.OnKeyPress(request);
  EXPECT_EQ(response.metadata().echoed_value_1(), 7);
  EXPECT_TRUE(response.metadata().has_echoed_value_2());
}

// A sign from a popup has a span of its own.
TEST_F(AndroidDecoderWrapperTest, SuggestionsForSeveralSpansTakeThePlaceOfAll) {
  decoder_->results.Add()->set_text("blues");
  TouchPoint sign;
  sign.set_text("+");
  client_->Type("r");
  client_->Press(sign);
  client_->Type("b");
  const InputContext context = client_->context();
  // Two spans, "r" and "+b": the sign has begun a new one, and the b joined it. The last span is
  // thus number 1.
  ASSERT_EQ(LineOf(context), "[r|+b^]");
  const TextSpan& last = context.spans(1);
  ASSERT_EQ(last.candidates().rbegin()->text(), "blues");
  // The word stands for both spans although it hangs on the second, so picking it has to replace
  // the "r" too.
  EXPECT_TRUE(HasMultiSpanGroup(*last.candidates().rbegin()));

  // So has a letter from one behind the syllable that was picked for the first of several keys.
  KeyboardRuntimeParams params = fixtures::UsualRuntimeParams();
  params.set_keyboard_mode(KeyboardRuntimeParams::KEYBOARD_MODE_TRANSLITERATION);
  client_->SetParams(params);
  client_->OpenField();
  DecodedCandidate& result = decoder_->results.at(0);
  // The result covers just the first of the two keys: b is taken by the word, and l is left over.
  result.set_input_text("b");
  result.set_partial_selection_length(1);
  client_->Type("bl");
  // Cleared once "bl" has been decoded, so that later results are for the whole input again.
  result.clear_partial_selection_length();
  ASSERT_TRUE(client_->Pick("blues"));
  // Removes the l that was left, so the letter from the popup comes right behind the picked word.
  client_->Backspace();
  TouchPoint letter;
  letter.set_text("y");
  client_->Press(letter);
  ASSERT_EQ(LineOf(client_->context()), "[blues|y^]");
  EXPECT_TRUE(HasMultiSpanGroup(*client_->context().spans(1).candidates().rbegin()));
}

TEST_F(AndroidDecoderWrapperTest, SuggestionsForASelectionAreNotForAWordInIt) {
  client_->Type("red ");
  decoder_->results.Add()->set_text("blues");
  client_->Type("b");
  ASSERT_TRUE(client_->Pick("blues"));
  // In "red blues " the offsets 3 to 9 hold " blues", the space along with the word, so the result
  // below begins with a space too.
  client_->Select(3, 9);
  decoder_->results.at(0).set_text(" blues");
  client_->Suggest();
  // Puts the cursor after "bl": 3 letters, a space and 2 letters make 6. The word becomes the
  // composing span, number 2 behind "red" and the space.
  client_->Select(6, 6);
  const InputContext context = client_->context();
  ASSERT_EQ(LineOf(context), "red| |[bl^ues]| ");
  // Candidates made for the selection reached over two spans. None of that may be left on the word
  // alone.
  for (const DecodedCandidate& candidate : context.spans(2).candidates()) {
    EXPECT_FALSE(HasMultiSpanGroup(candidate)) << candidate.text();
  }
}

// Only the session's own models know which words of others may be shown.
TEST_F(AndroidDecoderWrapperTest, TakesCandidatesOfOthersInTheirOrder) {
  OverrideDecodedCandidatesRequest request;
  // The request keeps the candidate; the returned pointer just lets a line set one more field.
  const auto add = [&](std::string_view text) {
    DecodedCandidate* const candidate = request.add_candidates();
    candidate->set_text(std::string(text));
    return candidate;
  };
  // Kept for its origin, without a model that knows it.
  add("app")->set_origin(DecodedCandidate::ORIGIN_OUTSIDE);
  add("known")->set_lm_mask(1 << LanguageModelDescriptor::MAIN);
  // Known to the contacts alone, which is not enough here; the next one has no model at all. Both
  // are dropped, and the others keep their order.
  add("unknown")->set_lm_mask(1 << LanguageModelDescriptor::CONTACTS);
  add("unmasked");
  // Kept for its kind, as punctuation needs no model.
  add("!")->set_kind(DecodedCandidate::KIND_PUNCTUATION);
  client_->Suggest();
  *request.mutable_request_metadata() = client_->NextRequest();
  client_->Apply(decoders_.OverrideDecodedCandidates(request).client_diff());
  EXPECT_THAT(client_->suggestions(), ElementsAre("app", "known", "!"));

  // An empty list is an answer as well: it clears the strip and doesn't leave the earlier
  // candidates there.
  request.clear_candidates();
  *request.mutable_request_metadata() = client_->NextRequest();
  client_->Apply(decoders_.OverrideDecodedCandidates(request).client_diff());
  EXPECT_THAT(client_->suggestions(), IsEmpty());

  // Some fields want addresses alone.
  KeyboardRuntimeParams params = fixtures::UsualRuntimeParams();
  // The filter is chosen anew when an edit is finished, so the setting works in the same session
  // from the next request on.
  params.set_suggestion_filter(KeyboardRuntimeParams::SUGGESTION_FILTER_EMAIL);
  client_->SetParams(params);
  add("app")->set_origin(DecodedCandidate::ORIGIN_OUTSIDE);
  add("app@example.com")->set_origin(DecodedCandidate::ORIGIN_OUTSIDE);
  // Two bits in one mask: the email model knows the word, so it stays though it doesn't look like
  // an address. "app" has neither and is dropped.
  add("home")->set_lm_mask(1 << LanguageModelDescriptor::MAIN |
                           1 << LanguageModelDescriptor::EMAIL);
  // What the user typed stays whatever it looks like.
  add("typed")->set_kind(DecodedCandidate::KIND_TYPED_TEXT);
  *request.mutable_request_metadata() = client_->NextRequest();
  client_->Apply(decoders_.OverrideDecodedCandidates(request).client_diff());
  EXPECT_THAT(client_->suggestions(), ElementsAre("app@example.com", "home", "typed"));
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
