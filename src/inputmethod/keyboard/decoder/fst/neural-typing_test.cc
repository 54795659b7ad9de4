// Typing with a network in place of the geometry of keys.

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

#include "inputmethod/keyboard/decoder/fst/model/fst-model.h"
#include "inputmethod/keyboard/spatial_model/neural-spatial-model.h"
#include "testing/files.h"
#include "testing/keyboard-model.h"
#include "testing/network-maker.h"
#include "testing/typing.h"
#include "testing/typist.h"

namespace keyboard {
namespace decoder {
namespace fst {
namespace {

using fixtures::Gesture;
using fixtures::Taps;
using spatial_model::NeuralSpatialModel;

// A model and a typist who reads touches with a network.
class NeuralTypingTest : public testing::Test {
 protected:
  void Start(bool with_literals) {
    const fixtures::TemporaryDirectory directory;
    const auto files = fixtures::BuildKeyboardModel(fixtures::SmallWordCounts(),
                                                    fixtures::SmallPairCounts(), {with_literals});
    ASSERT_TRUE(
        fixtures::WriteKeyboardModel(files, fixtures::SmallModelParams(), directory.path()));
    model_ = FstModel::LoadFromDirectory(directory.path());
    ASSERT_NE(model_, nullptr);
    serializer_ = fixtures::MakeNeuralSpatialModel(*model_->key_symbols(), with_literals);
    typist_ = MakeTypist();
    ASSERT_NE(typist_, nullptr);
  }

  std::unique_ptr<fixtures::Typist> MakeTypist() {
    fixtures::Typist::Parts parts;
    parts.spatial_model = NeuralSpatialModel::Create(serializer_.get(), {});
    if (parts.spatial_model == nullptr) return nullptr;
    parts.spatial_model->SetKeyboardLayout(fixtures::QwertyLayout());
    return fixtures::Typist::Create(*model_, model_->params().search_params(), std::move(parts));
  }

  std::unique_ptr<FstModel> model_;
  std::unique_ptr<spatial_model::NeuralSpatialModelSerializer> serializer_;
  std::unique_ptr<fixtures::Typist> typist_;
};

struct Expected {
  std::string context;
  TouchData touches;
  std::string text;
  float spatial_score;
};

TEST_F(NeuralTypingTest, ReadsTapsAndGestures) {
  Start(/*with_literals=*/false);
  const Expected kCases[] = {
      {"<S>", Taps("hello"), "hello", -0.537f},
      {"<S>", Taps("gello"), "hello", -4.537f},
      {"", Taps("hold"), "hold", -0.462f},
      {"<S>", Taps("good night"), "good night", -1.175f},
      {"<S>", Gesture("helo"), "hello", -1.163f},
      {"good", Gesture("night"), "night", -1.593f},
      {"", Gesture("would"), "would", -1.644f},
      {"<S>", Gesture("god"), "good", -0.843f},
  };
  for (const Expected& c : kCases) {
    typist_->SetContext(c.context);
    const auto results = typist_->Type(c.touches);
    ASSERT_FALSE(results.hypotheses().empty()) << c.text;
    EXPECT_EQ(results.hypotheses()[0].text, c.text);
    EXPECT_NEAR(results.hypotheses()[0].spatial_score, c.spatial_score, 0.01) << c.text;
  }
}

// The network remembers whether a step is the first of its tap, and must do so across calls.
TEST_F(NeuralTypingTest, KeepsTextAsTypedLetterByLetter) {
  Start(/*with_literals=*/true);
  const Expected kCases[] = {{"<S>", Taps("hello"), "hello", -0.884f},
                             {"<S>", Taps("xqz"), "xqz", -0.416f},
                             {"<S>", Taps("hello xqz"), "hello xqz", -1.388f},
                             {"<S>", Taps("good xqz night"), "good xqz night", -2.303f}};
  for (const Expected& c : kCases) {
    typist_->SetContext(c.context);
    const auto at_once = typist_->Type(c.touches);
    ASSERT_FALSE(at_once.hypotheses().empty()) << c.text;
    EXPECT_EQ(at_once.hypotheses()[0].text, c.text);
    EXPECT_NEAR(at_once.hypotheses()[0].spatial_score, c.spatial_score, 0.01) << c.text;

    const auto other = MakeTypist();
    other->SetContext(c.context);
    TouchData so_far;
    FstDecoderHypothesisList results;
    for (const TouchPoint& point : c.touches.touch_points()) {
      *so_far.add_touch_points() = point;
      results = other->Type(so_far);
    }
    ASSERT_EQ(results.hypotheses().size(), at_once.hypotheses().size()) << c.text;
    for (size_t i = 0; i < results.hypotheses().size(); ++i) {
      EXPECT_EQ(results.hypotheses()[i].text, at_once.hypotheses()[i].text);
      EXPECT_NEAR(results.hypotheses()[i].score(), at_once.hypotheses()[i].score(), 1e-3);
    }
  }
}

}  // namespace
}  // namespace fst
}  // namespace decoder
}  // namespace keyboard
