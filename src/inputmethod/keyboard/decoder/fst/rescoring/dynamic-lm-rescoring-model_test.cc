#include "inputmethod/keyboard/decoder/fst/rescoring/dynamic-lm-rescoring-model.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>

#include "inputmethod/keyboard/decoder/fst/model/fst-model.h"
#include "inputmethod/keyboard/decoder/lm/dynamic/dynamic-lm.h"
#include "inputmethod/keyboard/decoder/proto/decoder-adaptation.pb.h"
#include "speech/decoder2/rescoring/rescoring_lm_params.pb.h"
#include "speech/portable/fst/augmented_symbol_table.h"
#include "testing/keyboard-model.h"
#include "testing/typing.h"
#include "testing/typist.h"

namespace keyboard::decoder {
namespace {

using fixtures::Taps;
using fixtures::Typist;
using fst::FstModel;
using fst::FstModelParams;
using speech_decoder::kNoScore;

std::unique_ptr<FstModel> MakeModel(const FstModelParams& params) {
  const fixtures::TemporaryDirectory directory;
  const auto model =
      fixtures::BuildKeyboardModel(fixtures::SmallWordCounts(), fixtures::SmallPairCounts(),
                                   {/*literals=*/false, /*user_words=*/true});
  CHECK(fixtures::WriteKeyboardModel(model, params, directory.path()));
  return FstModel::LoadFromDirectory(directory.path());
}

lm::DynamicLm MakeUserModel(int max_order = 3) {
  LanguageModelDescriptor descriptor;
  descriptor.set_type(LanguageModelDescriptor::USER_HISTORY);
  descriptor.set_version_code(LanguageModelDescriptor::VERSION_MUTABLE_TRIEMAP);
  lm::DynamicLm::Options options;
  options.max_ngram_order = max_order;
  return {descriptor, options};
}

std::vector<std::pair<std::string, float>> Candidates(Typist* typist, std::string_view context,
                                                      std::string_view typed) {
  typist->SetContext(context);
  std::vector<std::pair<std::string, float>> candidates;
  const auto list = typist->Type(Taps(typed));
  for (const auto& h : list.hypotheses()) candidates.emplace_back(h.text, -h.score());
  return candidates;
}

class UserModelInSearchTest : public testing::Test {
 protected:
  std::unique_ptr<Typist> MakeTypist(lm::DynamicLm* user_model) {
    Typist::Parts parts;
    parts.user_model = user_model;
    return Typist::Create(*model_, std::move(parts));
  }

  const std::unique_ptr<FstModel> model_ = MakeModel(fixtures::SmallModelParams());
};

TEST_F(UserModelInSearchTest, KnowsNothingAndChangesNothing) {
  auto user_model = MakeUserModel();
  const auto typist = MakeTypist(&user_model), without = MakeTypist(nullptr);
  for (const char* typed : {"hrllo", "wrd", "good nighr", "goodmorning"}) {
    const auto candidates = Candidates(without.get(), "<S>", typed);
    EXPECT_GT(candidates.size(), 1u);
    EXPECT_EQ(Candidates(typist.get(), "<S>", typed), candidates) << typed;
  }
}

TEST_F(UserModelInSearchTest, ExpectsWhatTheUserHasTyped) {
  auto user_model = MakeUserModel();
  const auto typist = MakeTypist(&user_model);
  EXPECT_NE(Candidates(typist.get(), "good", "zorblx").front().first, "zorblax");
  EXPECT_EQ(Candidates(typist.get(), "hello", "hekd").front().first, "held");
  typist->Learn("<S> good zorblax", 3);
  typist->Learn("hello help");
  EXPECT_EQ(Candidates(typist.get(), "good", "zorblx").front().first, "zorblax");
  EXPECT_EQ(Candidates(typist.get(), "hello", "hekp").front().first, "help");
}

// Words are spelled letter by letter; the user's models know them as a whole.
TEST(UserModelInCharacterModelTest, SpellingCostsWhatTheWholeWordDoes) {
  FstModelParams params = fixtures::SmallModelParams();
  params.set_lm_type(fst::CHAR_LM);
  params.set_word_terminator_symbol(fixtures::kWordTerminator);
  params.mutable_dynamic_lm_params(0)->set_min_denominator_1(10);
  const auto costs_of = [](const std::vector<std::pair<std::string, float>>& candidates) {
    return std::map<std::string, float>(candidates.begin(), candidates.end());
  };
  for (const auto response : {speech_decoder::FstSearchParams::WORD_TOKEN_LATTICE,
                              speech_decoder::FstSearchParams::RESCORED_WORD_LATTICE}) {
    params.mutable_search_params()->set_response(response);
    const fixtures::TemporaryDirectory directory;
    ASSERT_TRUE(fixtures::WriteKeyboardModel(
        fixtures::BuildCharacterModel(fixtures::SmallWordCounts()), params, directory.path()));
    const auto model = FstModel::LoadFromDirectory(directory.path());
    ASSERT_NE(model, nullptr);
    auto user_model = MakeUserModel();
    Typist::Parts parts;
    parts.user_model = &user_model;
    const auto typist = Typist::Create(*model, std::move(parts));
    ASSERT_NE(typist, nullptr);
    EXPECT_NEAR(costs_of(Candidates(typist.get(), "<S>", "hello"))["hello"], 3.62, 0.02);
    EXPECT_NEAR(costs_of(Candidates(typist.get(), "<S>", "hwllo"))["hello"], 5.66, 0.02);
    auto costs = costs_of(Candidates(typist.get(), "<S>", "hel"));
    EXPECT_NEAR(costs["held"], 10.24, 0.02);

    typist->Learn("held", 3);
    costs["held"] -= std::log(400 / 3.0) - std::log(10 / 3.0);
    const auto learnt = costs_of(Candidates(typist.get(), "<S>", "hel"));
    for (const char* word : {"held", "help", "hello", "hold", "world"}) {
      EXPECT_NEAR(learnt.at(word), costs.at(word), 0.01) << word;
    }
  }
}

}  // namespace
}  // namespace keyboard::decoder
