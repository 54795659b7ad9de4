#include "inputmethod/keyboard/decoder/runtime5/fst/fst-personalized-decoder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>

#include "inputmethod/keyboard/decoder/base/touch-point-range.h"
#include "testing/keyboard-model.h"
#include "testing/typing.h"

namespace keyboard {
namespace decoder {
namespace {

using fixtures::Taps;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

// The small model, decoded with as in a session.
class PersonalizedDecoderTest : public testing::Test {
 protected:
  using Options = PersonalizedDecoder::DecodeOptions;

  PersonalizedDecoderTest() {
    model_params_ = fixtures::SmallModelParams();
    options_.locale = "en";
  }

  void WriteModel() {
    ASSERT_TRUE(fixtures::WriteKeyboardModel(
        fixtures::BuildKeyboardModel(fixtures::SmallWordCounts(), fixtures::SmallPairCounts(),
                                     {/*literals=*/true, /*user_words=*/true}),
        model_params_, directory_.path()));
  }

  std::unique_ptr<PersonalizedDecoder> Load() {
    WriteModel();
    auto decoder = MakePersonalizedDecoder(options_);
    decoder->SetKeyboardLayout(fixtures::QwertyLayout());
    EXPECT_TRUE(decoder->LoadModel(directory_.path(), directory_.path(), nullptr));
    return decoder;
  }

  // Best first.
  static std::vector<std::string> Texts(fst::FstDecoderResultInterface* result) {
    if (result == nullptr) return {"no result"};
    const TouchData none;
    fst::FstDecoderHypothesisList list;
    result->GetResults({}, TouchPointRange(&none), &list);
    list.Finalize();
    std::vector<std::string> texts;
    for (const auto& hypothesis : list.hypotheses()) texts.push_back(hypothesis.text);
    return texts;
  }

  const fixtures::TemporaryDirectory directory_;
  fst::FstModelParams model_params_;
  PersonalizedDecoderOptions options_;
};

TEST_F(PersonalizedDecoderTest, DecodesAndPredicts) {
  const auto decoder = Load();
  const struct {
    std::string typed, context, best;
  } kCases[] = {
      {"gello", "<S>", "hello"}, {"wrold", "<S> hello", "world"}, {"nighz", "good", "night"}};
  for (const auto& c : kCases) {
    EXPECT_EQ(Texts(decoder->DecodeTouchData(Taps(c.typed), c.context, {})).front(), c.best);
    EXPECT_EQ(Texts(decoder->DecodeLiteral(c.typed, c.context, {})).front(), c.best);
  }
  EXPECT_EQ(Texts(decoder->DecodeLiteral("", "<S> hello", {})).front(), "world");
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
