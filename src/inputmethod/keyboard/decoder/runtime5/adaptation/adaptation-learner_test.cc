#include "inputmethod/keyboard/decoder/runtime5/adaptation/adaptation-learner.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "inputmethod/keyboard/decoder/base/personal-file.h"
#include "inputmethod/keyboard/decoder/proto/decoder-adaptation.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "testing/files.h"
#include "testing/languages.h"
#include "testing/usage-log.h"

namespace keyboard {
namespace decoder {
namespace adaptation {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr int kId = 1;

class Callback : public AdaptationCallbackInterface {
 public:
  explicit Callback(std::vector<DecoderAdaptationParams>* pushed) : pushed_(pushed) {}
  void PushParams(const DecoderAdaptationParams& params) override { pushed_->push_back(params); }

 private:
  std::vector<DecoderAdaptationParams>* const pushed_;
};

DecodedCandidate Candidate(std::string_view text, DecodedCandidate::Kind kind, float score) {
  DecodedCandidate candidate;
  candidate.set_text(std::string(text));
  candidate.set_kind(kind);
  candidate.set_score(score);
  candidate.set_locale_id(kId);
  return candidate;
}

class AdaptationLearnerTest : public testing::Test {
 protected:
  AdaptationLearnerTest()
      : language_utils_(MakeLanguageUtils(&decoding_context_, LanguageParams("en"))) {
    base_.set_params_version("v1");
    base_.set_literal_start_penalty(10);
    base_.set_tap_completion_cost(2);
    base_.set_gesture_completion_cost(3);
    LmAdaptationParams* const history = base_.add_lm_params();
    history->set_lm_type(3);
    history->set_lm_scale(0.5f);
    history->set_oov_cost(6);
    AutocorrectionAdaptationSettings* const autocorrection = settings_.mutable_autocorrection();
    autocorrection->set_enabled(true);
    autocorrection->set_any_autocorrection_relative_step(0.01f);
    autocorrection->set_revert_relative_step(0.1f);
    Start();
  }

  bool Start() {
    learner_ = std::make_unique<AdaptationLearner>(directory_.path(), language_utils_.get(), &log_);
    learner_->UpdateSettings(settings_);
    return Load("en_US");
  }
  bool Load(const std::string& locale) {
    pushed_.clear();
    return learner_->Load(locale, kId, base_, std::make_unique<Callback>(&pushed_));
  }

  DecoderAdaptationParams params() const { return pushed_.empty() ? base_ : pushed_.back(); }
  float penalty() const { return params().literal_start_penalty(); }

  // A text of one word.
  void Learn(const TextSpan& span) {
    InputContext before, after;
    *after.add_spans() = span;
    after.mutable_spans(0)->set_segment_id(1);
    after.mutable_spans(0)->set_locale_id(kId);
    learner_->Learn(before, &after);
    learnt_ = after.spans(0);
  }

  // "gello" became "hello", and maybe back again.
  static TextSpan Corrected() {
    TextSpan span;
    span.set_source(TextSpan::AUTO_CORRECTION);
    span.set_text("hello");
    span.mutable_original_span()->set_source(TextSpan::TAP);
    span.mutable_original_span()->set_text("gello");
    return span;
  }
  static TextSpan Reverted() {
    TextSpan span;
    span.set_source(TextSpan::REVERT);
    span.set_text("gello");
    *span.mutable_original_span() = Corrected();
    return span;
  }

  // What was offered for a typed word, and what it became.
  static TextSpan Offered(std::string_view typed, const DecodedCandidate& offered,
                          std::string_view text) {
    TextSpan span;
    span.set_source(TextSpan::TAP);
    span.set_text(std::string(text));
    *span.add_candidates() = offered;
    *span.add_candidates() = Candidate(typed, DecodedCandidate::KIND_TYPED_TEXT, -8);
    return span;
  }

  const fixtures::TemporaryDirectory directory_;
  DecodingContext decoding_context_;
  const std::unique_ptr<LanguageUtilsInterface> language_utils_;
  fixtures::UsageLog log_;
  DecoderAdaptationParams base_;
  AdaptationSettings settings_;
  std::unique_ptr<AdaptationLearner> learner_;
  std::vector<DecoderAdaptationParams> pushed_;
  TextSpan learnt_;
};

TEST_F(AdaptationLearnerTest, RevertedCorrectionsMakeTypedTextCheaper) {
  Learn(Corrected());
  EXPECT_FLOAT_EQ(penalty(), 10.1f);
  const TextSpan once = learnt_;
  Learn(once);
  EXPECT_FLOAT_EQ(penalty(), 10.1f) << "a span counts once";
  EXPECT_EQ(pushed_.size(), 1u);

  for (int i = 0; i < 10; ++i) Learn(Reverted());
  EXPECT_FLOAT_EQ(penalty(), 7) << "the lower bound";
  {
    const fixtures::FullDisk disk(10);
    EXPECT_FALSE(learner_->FlushToDisk());
  }
  EXPECT_TRUE(learner_->FlushToDisk()) << "it is still to be saved";
  EXPECT_TRUE(Start());
  EXPECT_FLOAT_EQ(penalty(), 7) << "after a restart";
  EXPECT_THAT(log_.histograms["Adaptation.LiteralStartPenalty"], Contains(10100));

  base_.set_params_version("v2");
  Start();
  EXPECT_FLOAT_EQ(penalty(), 10) << "learnt for other parameters";
}

TEST_F(AdaptationLearnerTest, NeverWritesOverAFileThatCannotBeRead) {
  Learn(Corrected());
  ASSERT_TRUE(learner_->FlushToDisk());
  // A folder in place of the file can be opened and not be read.
  const std::string path = directory_.path() + "/adapt_state.en_US.dat";
  std::filesystem::rename(path, path + ".aside");
  std::filesystem::create_directory(path);
  EXPECT_FALSE(Start());
  Learn(Reverted());
  std::filesystem::remove(path);
  std::filesystem::rename(path + ".aside", path);
  EXPECT_FALSE(learner_->FlushToDisk());
  EXPECT_TRUE(Start());
  EXPECT_FLOAT_EQ(penalty(), 10.1f);
}

TEST_F(AdaptationLearnerTest, JudgesTheFirstCandidate) {
  settings_.mutable_autocorrection()->set_bad_autocorrection_step(0.5f);
  settings_.mutable_autocorrection()->set_missed_autocorrection_step(0.25f);
  settings_.mutable_autocorrection()->set_outlier_distance(4);
  Start();
  DecodedCandidate hello = Candidate("hello", DecodedCandidate::KIND_WORD, -6);
  hello.set_autocorrect_eligible(true);
  Learn(Offered("gello", hello, "hello"));
  EXPECT_FLOAT_EQ(penalty(), 10.25f) << "it should have been corrected";
  hello.set_is_autocorrection(true);
  Learn(Offered("gello", hello, "gello"));
  EXPECT_FLOAT_EQ(penalty(), 9.75f) << "it should not";
  hello.set_score(-1);
  Learn(Offered("gello", hello, "gello"));
  EXPECT_FLOAT_EQ(penalty(), 9.75f) << "too far apart to say anything";
}

TEST_F(AdaptationLearnerTest, CompletionsAndUserModelsFollow) {
  settings_.Clear();
  const auto absolute = [](StepAdaptationSettings* settings, float step, float min, float max) {
    settings->set_type(ABSOLUTE);
    settings->set_learning_step(step);
    settings->set_min_value(min);
    settings->set_max_value(max);
  };
  absolute(settings_.mutable_tap_completion_cost(), 0.5f, 0, 3);
  absolute(settings_.mutable_lm_scale(), 0.25f, 0, 1);
  absolute(settings_.mutable_oov_cost(), 1, 0, 10);
  Start();
  // The user's history alone pushed a completion that nobody wanted.
  DecodedCandidate zorblax = Candidate("zorblax", DecodedCandidate::KIND_WORD, -5);
  zorblax.set_ends_with_word_piece(true);
  zorblax.set_lm_mask(1 << 3);
  zorblax.add_lm_type_scores(-2);
  TextSpan span = Offered("zorb", zorblax, "zorb");
  Learn(span);
  EXPECT_FLOAT_EQ(params().tap_completion_cost(), 2.5f);
  EXPECT_FLOAT_EQ(params().lm_params(0).oov_cost(), 7);
  EXPECT_FLOAT_EQ(params().lm_params(0).lm_scale(), 0.5f) << "the main model knew nothing better";
  EXPECT_FLOAT_EQ(params().gesture_completion_cost(), 3);

  // The same span looks different once another word stands there: all is taken back.
  span = learnt_;
  span.set_text("other");
  Learn(span);
  EXPECT_FLOAT_EQ(params().tap_completion_cost(), 2);
  EXPECT_FLOAT_EQ(params().lm_params(0).oov_cost(), 6);

  // Bits up to the sign belong to models, too.
  span.mutable_adaptation_info()->mutable_lm_scale()->set_flags(-1);
  Learn(span);
}

TEST_F(AdaptationLearnerTest, WhatIsTakenBackBeforeItCouldBeWrittenIsNotWrittenLater) {
  StepAdaptationSettings* const cost = settings_.mutable_tap_completion_cost();
  cost->set_type(ABSOLUTE);
  cost->set_learning_step(0.5f);
  cost->set_max_value(3);
  Start();
  ASSERT_TRUE(learner_->FlushToDisk());
  DecodedCandidate zorblax = Candidate("zorblax", DecodedCandidate::KIND_WORD, -5);
  zorblax.set_ends_with_word_piece(true);
  Learn(Offered("zorb", zorblax, "zorb"));
  ASSERT_FLOAT_EQ(params().tap_completion_cost(), 2.5f);
  {
    const fixtures::FullDisk disk(10);
    EXPECT_FALSE(learner_->FlushToDisk());
  }
  TextSpan span = learnt_;
  span.set_text("other");
  Learn(span);
  ASSERT_FLOAT_EQ(params().tap_completion_cost(), 2);
  EXPECT_TRUE(learner_->FlushToDisk());
  EXPECT_TRUE(WriteUnwrittenFiles());
  Start();
  EXPECT_FLOAT_EQ(params().tap_completion_cost(), 2);
}

TEST_F(AdaptationLearnerTest, SettingsFromOutside) {
  Learn(Reverted());
  const float learnt = penalty();
  LmAdaptationParams* const override = settings_.mutable_overrides()->add_lm_params();
  override->set_lm_type(3);
  override->set_lm_scale(0.75f);
  learner_->UpdateSettings(settings_);
  EXPECT_FLOAT_EQ(penalty(), 10);
  EXPECT_FLOAT_EQ(params().lm_params(0).lm_scale(), 0.75f);
  EXPECT_EQ(learner_->GetLearningState(), 0);
  settings_.clear_overrides();
  learner_->UpdateSettings(settings_);
  EXPECT_FLOAT_EQ(penalty(), learnt) << "it was kept meanwhile";
  EXPECT_THAT(learner_->GetDebugState().per_locale(0).module_names(),
              ElementsAre("Autocorrection"));

  settings_.mutable_autocorrection()->set_revert_step(-1);
  learner_->UpdateSettings(settings_);
  EXPECT_FLOAT_EQ(penalty(), 10);
  EXPECT_EQ(learner_->GetLearningState(), 0);
}

TEST_F(AdaptationLearnerTest, LocalesNameFilesOfTheFolderOnly) {
  for (const std::string& locale : {std::string(), std::string("../en"), std::string("e\0n", 3)}) {
    EXPECT_FALSE(Load(locale));
    EXPECT_THAT(learner_->GetDebugState().per_locale(), IsEmpty()) << locale;
    EXPECT_FALSE(learner_->FlushToDisk());
  }
}

}  // namespace
}  // namespace adaptation
}  // namespace decoder
}  // namespace keyboard
