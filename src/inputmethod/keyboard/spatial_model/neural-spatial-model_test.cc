/*
 * Checks the costs a model gives to key labels for made-up taps and gestures on a QWERTY layout.
 * The fixture builds a key table and a small network; a test calls Make, hands touches to
 * ComputeScores, then reads costs by frame number and label. A model refers to the shared
 * serializer, so a test that wants another network puts it in place before it calls Make. Frame
 * counts carry much of the proof: they show where a separator went in and whether a call went on
 * from the last one. The closing cases change one part at a time and expect Create to return null.
 */
#include "inputmethod/keyboard/spatial_model/neural-spatial-model.h"

#include <gtest/gtest.h>

#include <functional>
#include <sstream>
#include <string>

#include "inputmethod/keyboard/decoder/base/touch-point-range.h"
#include "testing/network-maker.h"
#include "testing/typing.h"

namespace keyboard {
namespace spatial_model {
namespace {

using decoder::TouchData;
using decoder::TouchPointRange;
using speech_decoder::kImpossible;
using speech_decoder::keyboard::KeyPairLabels;
using speech_decoder::keyboard::kLiteralStart;

// GoogleTest builds a new fixture for each test, so one that replaces keys_ or serializer_ does
// not disturb the others.
class NeuralSpatialModelTest : public testing::Test {
 protected:
  NeuralSpatialModelTest() {
    keys_.AddSymbol("<eps>");
    // The first symbol gets id 0 and this one is put at 4, so the letters run from 5 for "a" to 30
    // for "z". Ids 1 to 3 stay free, and the next free id is 31.
    keys_.AddSymbol("sil", 4);
    for (char letter = 'a'; letter <= 'z'; ++letter) keys_.AddSymbol(std::string(1, letter));
    serializer_ = fixtures::MakeNeuralSpatialModel(keys_, /*has_memory=*/false);
  }

  // Null when Create refuses the parts; the layout is set only on a model that exists.
  std::unique_ptr<NeuralSpatialModel> Make(const NeuralSpatialModel::Overrides& overrides = {}) {
    auto model = NeuralSpatialModel::Create(serializer_.get(), overrides);
    if (model != nullptr) model->SetKeyboardLayout(fixtures::QwertyLayout());
    return model;
  }
  // Both halves of the label are key ids, not characters. The default 0 is the id of the first
  // symbol, so it stands for no key before this one; tests for literals pass a marker such as
  // kLiteralStart there instead.
  int32_t Label(const std::string& key, int32_t previous = 0) const {
    return KeyPairLabels(keys_).Label(previous, keys_.Find(key));
  }
  // The same network with other parts around it.
  std::unique_ptr<NeuralSpatialModelSerializer> Changed(
      const std::function<void(InputStatisticsProto*, NeuralSpatialModelOptions*)>& change,
      const ::fst::SymbolTable& keys) const {
    // Writing and reading back yields a second network of its own, since the new serializer takes
    // ownership of what it is given. Statistics and options are copied before the change, so
    // serializer_ stays as it was.
    std::stringstream bytes;
    serializer_->Write(bytes);
    InputStatisticsProto statistics = serializer_->input_statistics();
    NeuralSpatialModelOptions options = serializer_->options();
    change(&statistics, &options);
    return std::make_unique<NeuralSpatialModelSerializer>(
        neural::BasicNeuralSymbolModelSerializer::Read(bytes, "test"),
        std::unique_ptr<::fst::SymbolTable>(keys.Copy()), statistics, options);
  }

  ::fst::SymbolTable keys_;
  // Models made from it keep a reference, so it must not be replaced while one of them is still in
  // use.
  std::unique_ptr<NeuralSpatialModelSerializer> serializer_;
};

// Appends the points of `more` to a copy of `touches`. Other fields of `more` are dropped; those
// of `touches` stay.
TouchData Joined(TouchData touches, const TouchData& more) {
  touches.mutable_touch_points()->MergeFrom(more.touch_points());
  return touches;
}

TEST_F(NeuralSpatialModelTest, TellsTheKeyOfATap) {
  const auto model = Make();
  ASSERT_NE(model, nullptr);
  EXPECT_EQ(model->Name(), "NSM_");
  // With 31 as the next free key id this is 31 * 31 + 18 = 979: one label for each pair of ids,
  // and 18 more.
  EXPECT_EQ(model->NumLabels(), keys_.AvailableKey() * keys_.AvailableKey() + 18);
  const TouchData taps = fixtures::Taps("a ");
  // False although the call is incremental: a new model has no earlier frames to go on from.
  EXPECT_FALSE(model->ComputeScores(TouchPointRange(&taps), true));
  ASSERT_EQ(model->NumFrames(), 2);
  EXPECT_LT(model->AdvanceCost(0, Label("a")), 0.1);
  // The neighbour of the tapped key stays possible at a cost of about 4, also with a previous key
  // in its label, while "p" at the far end of the keyboard costs over 30.
  EXPECT_NEAR(model->AdvanceCost(0, Label("s", keys_.Find("a"))), 4, 0.1);
  EXPECT_GT(model->AdvanceCost(0, Label("p")), 30);
  EXPECT_LT(model->AdvanceCost(1, Label("sil")), 0.1);
  EXPECT_EQ(model->AdvanceCost(0, Label("<eps>")), kImpossible);
  // Id 2 lies in the gap between the first symbol and "sil", so the label is within the table but
  // names no key.
  EXPECT_EQ(model->AdvanceCost(0, 2), kImpossible);  // no key
  EXPECT_EQ(model->InputTypeIndex(0), 1);
}

TEST_F(NeuralSpatialModelTest, AllowsASpaceBetweenStrokes) {
  const TouchData strokes = Joined(fixtures::Gesture("to"), fixtures::Gesture("be"));
  const TouchPointRange range(&strokes);
  NeuralSpatialModel::Overrides overrides;
  overrides.has_skip_silence_cost = true;
  overrides.skip_silence_cost = -3;
  // The first round uses the model's own options and expects 8. The second overrides the cost with
  // -3 and expects 3, so the sign is turned round on the way to HoldCost.
  for (const float hold_cost : {8, 3}) {
    const auto model = Make(hold_cost == 8 ? NeuralSpatialModel::Overrides() : overrides);
    model->ComputeScores(range, false);
    // Five frames for each stroke and one between them: 0 to 4, the separator at 5, then 6 to 10.
    // The separator counts as no gesture frame and takes a space for nothing, but no letter.
    ASSERT_EQ(model->NumFrames(), 11);
    EXPECT_EQ(model->InputTypeIndex(4), 0);
    EXPECT_EQ(model->InputTypeIndex(5), 1);
    EXPECT_EQ(model->AdvanceCost(5, Label("sil")), 0);
    EXPECT_EQ(model->HoldCost(5), hold_cost);
    EXPECT_GE(model->AdvanceCost(5, Label("b")), kImpossible);
    EXPECT_GE(model->AdvanceCost(6, Label("sil")), kImpossible);
  }
  // A tapped space already parts the words, so no separator is added: five gesture frames and one
  // tap make 6.
  const TouchData with_space = Joined(fixtures::Gesture("to"), fixtures::Taps(" "));
  const auto model = Make();
  model->ComputeScores(TouchPointRange(&with_space), false);
  EXPECT_EQ(model->NumFrames(), 6);
}

// Frames of earlier calls are gone, but count. What ends a gesture may come together with a tap.
TEST_F(NeuralSpatialModelTest, GoesOnWhereItEnded) {
  const TouchData touches = Joined(fixtures::Gesture("to"), fixtures::Taps("be"));
  const auto model = Make(), whole = Make();
  whole->ComputeScores(TouchPointRange(&touches), false);
  // Five gesture points, a separator and two taps. This single pass is the yardstick for the model
  // that gets the same touches in pieces.
  ASSERT_EQ(whole->NumFrames(), 8);
  EXPECT_FALSE(model->ComputeScores(TouchPointRange(&touches, 0, 3), true));
  EXPECT_EQ(model->NumFrames(), 3);
  // True means that the call went on from the frames before. Six points plus the separator, which
  // comes in with the first tap, make 7.
  EXPECT_TRUE(model->ComputeScores(TouchPointRange(&touches, 0, 6), true));
  EXPECT_EQ(model->NumFrames(), 7);
  // Frames 3 to 6 are those the second call added. They must equal the single pass exactly, with
  // the separator at 5 among them.
  for (int frame = 3; frame < 7; ++frame) {
    EXPECT_EQ(model->AdvanceCost(frame, Label("o")), whole->AdvanceCost(frame, Label("o")))
        << frame;
  }
  EXPECT_TRUE(model->ComputeScores(TouchPointRange(&touches), true));
  EXPECT_EQ(model->NumFrames(), 8);
  // The same range again adds nothing, yet it still counts as going on and the numbering stays at
  // 8.
  EXPECT_TRUE(model->ComputeScores(TouchPointRange(&touches), true));
  EXPECT_EQ(model->NumFrames(), 8);
  EXPECT_EQ(model->SpecialLabelCosts(0)[0], 10);  // asked at each reset

  // Touches that don't continue the earlier ones start the count afresh, even in an incremental
  // call.
  const TouchData other = fixtures::Taps("x");
  EXPECT_FALSE(model->ComputeScores(TouchPointRange(&other), true));
  EXPECT_EQ(model->NumFrames(), 1);
  const TouchData nothing;
  EXPECT_FALSE(model->ComputeScores(TouchPointRange(&nothing), false));
  EXPECT_EQ(model->NumFrames(), 0);
  // No frame exists now, and the special costs must still be there to read.
  EXPECT_EQ(model->SpecialLabelCosts(0)[0], 10);
}

TEST_F(NeuralSpatialModelTest, KeepsTypedLettersAndKeysWithoutAPlace) {
  serializer_ = fixtures::MakeNeuralSpatialModel(keys_, /*has_memory=*/true);  // two frames a tap
  const auto model = Make();
  TouchData taps = fixtures::Taps("ab");
  model->ComputeScores(TouchPointRange(&taps), false);
  // Frames 0 and 1 belong to "a", 2 and 3 to "b".
  ASSERT_EQ(model->NumFrames(), 4);
  // A literal begins with its own label; it takes up a letter in the first frame and stays.
  constexpr int32_t kInside = speech_decoder::keyboard::kUserWordStart;
  EXPECT_EQ(model->StayCost(0, Label("a", kLiteralStart)), 0);
  EXPECT_EQ(model->AdvanceCost(1, Label("a", kLiteralStart)), 0);
  EXPECT_EQ(model->AdvanceCost(3, Label("b", kInside)), 0);
  // The four refusals in turn: advancing in the point's first frame, "a" as a later letter, a
  // letter that was not typed, and "b" as the start though it comes second.
  EXPECT_EQ(model->AdvanceCost(0, Label("a", kLiteralStart)), kImpossible);
  EXPECT_EQ(model->AdvanceCost(1, Label("a", kInside)), kImpossible);
  EXPECT_EQ(model->AdvanceCost(1, Label("b", kLiteralStart)), kImpossible);
  EXPECT_EQ(model->AdvanceCost(3, Label("b", kLiteralStart)), kImpossible);

  // Left of the keyboard, the point has no place to judge by. Its first frame may be passed over
  // for nothing, and the second accepts the typed "a" at no cost and refuses "b".
  taps.mutable_touch_points(0)->set_x(-1);
  model->ComputeScores(TouchPointRange(&taps), false);
  EXPECT_EQ(model->HoldCost(0), 0);
  EXPECT_GE(model->AdvanceCost(0, Label("a")), kImpossible);
  EXPECT_EQ(model->AdvanceCost(1, Label("a")), 0);
  EXPECT_GE(model->AdvanceCost(1, Label("b")), kImpossible);
}

// The same keyboard with "я" in the place of "z".
TEST_F(NeuralSpatialModelTest, KeepsLettersOfAnyAlphabet) {
  const auto rename = [](const ::fst::SymbolTable& symbols) {
    ::fst::SymbolTable renamed;
    // Each symbol keeps its id, because the network's outputs are tied to ids and not to names.
    for (const auto& entry : symbols) {
      renamed.AddSymbol(entry.Symbol() == "z" ? "я" : entry.Symbol(), entry.Label());
    }
    return renamed;
  };
  keys_ = rename(keys_);
  std::stringstream model_bytes, bytes;
  serializer_->Write(model_bytes);
  // Copies only the network itself. The two renamed symbol tables must follow in this order, input
  // before output, as the reader expects them.
  neural::BasicNeuralModelSerializer::Read(model_bytes)->Write(bytes);
  rename(serializer_->input_syms()).Write(bytes);
  rename(serializer_->output_syms()).Write(bytes);
  serializer_ = std::make_unique<NeuralSpatialModelSerializer>(
      neural::BasicNeuralSymbolModelSerializer::Read(bytes, "test"),
      std::unique_ptr<::fst::SymbolTable>(keys_.Copy()), serializer_->input_statistics(),
      serializer_->options());
  const auto model = Make();
  ASSERT_NE(model, nullptr);
  auto layout = fixtures::QwertyLayout();
  for (auto& key : *layout.mutable_keys()) {
    if (key.code() == 'z') key.set_code(0x44F);
  }
  model->SetKeyboardLayout(layout);
  TouchData tap = fixtures::Taps("z");
  // The key's code is the small letter 0x44F, so the typed capital has to be matched to it without
  // regard to case, outside ASCII too.
  tap.mutable_touch_points(0)->set_tapped_code(0x42F);  // a capital
  model->ComputeScores(TouchPointRange(&tap), false);
  EXPECT_EQ(model->StayCost(0, Label("я", kLiteralStart)), 0);
  EXPECT_EQ(model->StayCost(0, Label("x", kLiteralStart)), kImpossible);
  EXPECT_LT(model->AdvanceCost(0, Label("я")), 0.1);
}

TEST_F(NeuralSpatialModelTest, HasNoFramesWithoutKeys) {
  auto layout = fixtures::QwertyLayout();
  for (auto& key : *layout.mutable_keys()) key.set_exclude_from_decoding(true);
  const auto model = Make();
  model->SetKeyboardLayout(layout);
  const TouchData taps = fixtures::Taps("ab");
  // The second round shows that a call without usable keys leaves nothing behind that the next one
  // could go on from.
  for (int i = 0; i < 2; ++i) {
    EXPECT_FALSE(model->ComputeScores(TouchPointRange(&taps), true));
    EXPECT_EQ(model->NumFrames(), 0);
  }
  model->SetKeyboardLayout(fixtures::QwertyLayout());
  // Both taps are read from the start once there are keys, hence false and 2 frames.
  EXPECT_FALSE(model->ComputeScores(TouchPointRange(&taps), true));
  EXPECT_EQ(model->NumFrames(), 2);
}

TEST_F(NeuralSpatialModelTest, RefusesPartsThatDoNotFit) {
  const struct {
    const char* fault;
    void (*change)(InputStatisticsProto*, NeuralSpatialModelOptions*);
  } kCases[] = {
      {"no blank", [](auto*, auto* options) { options->set_blank_symbol("?"); }},
      {"no space", [](auto*, auto* options) { options->set_space_symbol("?"); }},
      {"no frame for a tap",
       [](auto*, auto* options) {
         options->mutable_feature_extractor_options()->set_tap_feature_replication(0);
       }},
      {"other features",
       [](auto*, auto* options) {
         options->mutable_feature_extractor_options()->set_use_touch_sequence_features(false);
       }},
      {"no samples", [](auto* statistics, auto*) { statistics->set_num_samples(0); }},
      {"too few statistics",
       [](auto* statistics, auto*) { statistics->mutable_feature_sums()->RemoveLast(); }},
  };
  // Each case changes one thing in parts that otherwise fit, so a null result comes from that
  // change alone.
  for (const auto& c : kCases) {
    EXPECT_EQ(NeuralSpatialModel::Create(Changed(c.change, keys_).get(), {}), nullptr) << c.fault;
  }
  const auto nothing = [](auto*, auto*) {};
  // The counter-check: the same trip through Changed without a change gives a model, so the trip
  // itself is not what gets refused.
  const auto same = Changed(nothing, keys_);
  EXPECT_NE(NeuralSpatialModel::Create(same.get(), {}), nullptr);
  // A negative id has no place in a table of pairs. With 1 << 20 the pairs number over 10^12, far
  // more than an int32_t label can count.
  for (const int64_t key : {-5, 1 << 20}) {
    ::fst::SymbolTable keys = keys_;
    keys.AddSymbol("ä", key);
    EXPECT_EQ(NeuralSpatialModel::Create(Changed(nothing, keys).get(), {}), nullptr) << key;
  }
  EXPECT_EQ(NeuralSpatialModel::Create(Changed(nothing, ::fst::SymbolTable()).get(), {}), nullptr);
}

}  // namespace
}  // namespace spatial_model
}  // namespace keyboard
