/*
 * Tests the model by itself on typed text and then together with a decoder. Helpers build a small
 * symbol table, turn short strings into labels, and turn text with "<" and ">" into taps and
 * gestures. Most tests pass such input to ComputeScores() and compare the number of frames, the
 * marks of the points or single costs with worked values. The return value matters as well: it is
 * true if the frames of the call before were kept and extended, and false if they were made anew.
 * The last test runs the whole search and compares words.
 */
#include "inputmethod/keyboard/decoder/fst/bikey/bikey-model.h"

#include <fst/accumulator.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

#include "absl/strings/str_join.h"
#include "speech/decoder2/contrib/keyboard/keyboard_decoder.h"
#include "speech/decoder2/contrib/keyboard/word_completions.h"
#include "speech/decoder2/fst_search_params.pb.h"
#include "testing/keyboard-model.h"
#include "testing/typing.h"

namespace keyboard {
namespace decoder {
namespace fst {
namespace {

using speech_decoder::keyboard::kImpossible;
using testing::ElementsAre;

// The letters as on the QWERTY layout; "5" and "É" have no key there.
::fst::SymbolTable KeySymbols() {
  ::fst::SymbolTable symbols;
  symbols.AddSymbol("<eps>", 0);
  symbols.AddSymbol("sil", 10);
  // The letters get 11 for "a" to 36 for "z". The numbers 1 to 9 stay without a symbol, and
  // Label() uses 3 from among them for "^".
  for (char c = 'a'; c <= 'z'; ++c) symbols.AddSymbol(std::string(1, c), 11 + c - 'a');
  symbols.AddSymbol("5", 37);
  symbols.AddSymbol("É", 38);
  return symbols;
}
// One above the highest number in KeySymbols(), 38. A further symbol has to raise it, or the
// labels computed in Label() no longer agree with those of the model.
constexpr int kNumSymbols = 39;

// "eh": "h" after "e"; "_h": "h" after no key; "^h": "h" as a word that is typed exactly; "s"
// cannot be had apart from silence, " ".
int32_t Label(std::string_view keys) {
  const auto symbol = [](std::string_view key) -> int32_t {
    if (key == "_") return 0;
    if (key == "^") return 3;
    if (key == " ") return 10;
    return static_cast<int32_t>(KeySymbols().Find(std::string(key)));
  };
  const speech_decoder::keyboard::KeyPairLabels labels(kNumSymbols);
  // The second key is all of the rest, not one char, because "É" takes two bytes in UTF-8. The
  // first key has to be a single byte. "eh" gives the label for the symbols 15 and 18.
  return labels.Label(symbol(keys.substr(0, 1)), symbol(keys.substr(1)));
}

// One row per frame, with the stay cost of each label and at the end the input type, 0 for a
// gesture and 1 for taps. Comparing rows thus also notices a frame of the wrong type. Released
// frames would read as kImpossible throughout.
std::vector<std::vector<float>> Frames(const BikeyModel& model) {
  std::vector<std::vector<float>> frames(model.NumFrames());
  for (int f = 0; f < model.NumFrames(); ++f) {
    for (int label = 0; label < model.NumLabels(); ++label) {
      frames[f].push_back(model.StayCost(f, label));
    }
    frames[f].push_back(model.InputTypeIndex(f));
  }
  return frames;
}

std::vector<int32_t> PointMarks(const BikeyModel& model) {
  std::vector<int32_t> marks;
  // The first point without a mark gives -1 and ends the list.
  for (int i = 0; model.FrameOfPoint(i) >= 0; ++i) marks.push_back(model.FrameOfPoint(i));
  return marks;
}

// Taps on the keys of the characters, and a gesture over those between "<" and ">".
TouchData Typed(std::string_view text) {
  TouchData data;
  while (!text.empty()) {
    const bool is_gesture = text[0] == '<';
    // The search starts at 1 to step over the opening "<". Without a closing character find()
    // gives npos, which min() turns into the rest of the text. For "ab<hi>" the first length is 2,
    // and then 3 for "<hi>".
    const size_t length = std::min(text.size(), text.find(is_gesture ? '>' : '<', 1));
    data.MergeFrom(is_gesture ? fixtures::Gesture(text.substr(1, length - 1))
                              : fixtures::Taps(text.substr(0, length)));
    // A gesture also drops its ">", so "<hi>" takes 3 + 1 characters. The inner min() keeps this
    // within the text if the ">" is missing.
    text.remove_prefix(std::min(text.size(), length + is_gesture));
  }
  // The flag describes the start of the input: it is set for "<hi>", whose second point is a move,
  // but not for "ab<hi>", which starts with taps.
  data.set_is_gesture(data.touch_points_size() > 1 && data.touch_points(1).action() == ACTION_MOVE);
  return data;
}

class BikeyModelTest : public testing::Test {
 protected:
  // The model has a const unique_ptr and can be neither copied nor moved, so it has to be returned
  // directly as a temporary. It copies the parameters, so a test must change params_ before it
  // calls this.
  BikeyModel MakeModel() { return BikeyModel(layout_, params_, KeySymbols()); }

  KeyboardLayout layout_ = fixtures::QwertyLayout();
  BikeyModelParams params_;
};

TEST_F(BikeyModelTest, MakesFramesOfTapsAndGestures) {
  // "abc" has 3 taps and 2 ways between them, 5 frames, and 2 more at the end if the input is not
  // incremental. In "ab cd" the space adds 2 frames, or 3 with a separator cost, but its own mark
  // stays at 3, that of "b". "<hi>" has 5 samples and 2 closing frames. The points of a gesture
  // get marks only when something follows, and then all the same one, 12 in the last case.
  const struct {
    std::string text;
    bool incremental;
    float separator_cost;
    int num_frames;
    std::vector<int32_t> marks;
  } kCases[] = {
      {"abc", true, kImpossible, 5, {1, 3, 5}},
      {"abc", false, kImpossible, 7, {1, 3, 5}},
      {"ab cd", true, kImpossible, 8, {1, 3, 3, 6, 8}},
      {"ab cd", true, 5, 9, {1, 3, 3, 7, 9}},
      {"ab ", true, 5, 6, {1, 3, 3}},
      {"<hi>", true, kImpossible, 5 + 2, {}},
      {"ab<hi>", true, kImpossible, 3 + 2 + 5 + 2, {1, 3}},
      {"ab <hi>c", true, kImpossible, 5 + 5 + 2 + 1, {1, 3, 3, 12, 12, 12, 12, 12, 13}},
  };
  for (const auto& c : kCases) {
    params_.set_separator_cost(c.separator_cost);
    const TouchData data = Typed(c.text);
    // Several languages go by the frame numbers of one, whatever words they know.
    for (const bool is_usual_word : {false, true}) {
      BikeyModel model = MakeModel();
      model.set_is_usual_word([=](std::string_view) { return is_usual_word; });
      // A new model has nothing to extend, so even incremental input is scored from the start.
      EXPECT_FALSE(model.ComputeScores(TouchPointRange(&data), c.incremental));
      EXPECT_EQ(model.NumFrames(), c.num_frames) << c.text;
      EXPECT_EQ(PointMarks(model), c.marks) << c.text;
    }
  }
}

// The result must not depend on how the input arrived. The texts cover double, leading and
// trailing spaces and changes between taps and gestures in both directions.
TEST_F(BikeyModelTest, GivesTheSameFramesForPointsOneAtATime) {
  for (const float separator_cost : {kImpossible, 5.0f}) {
    params_.set_separator_cost(separator_cost);
    for (const std::string text : {"good  night ", " a", "ok<the>", "a <hi>you are"}) {
      const TouchData data = Typed(text);
      BikeyModel at_once = MakeModel(), growing = MakeModel();
      at_once.ComputeScores(TouchPointRange(&data), true);
      int num_frames = 0;
      for (int end = 1; end <= data.touch_points_size(); ++end) {
        const bool extended = growing.ComputeScores(TouchPointRange(&data, 0, end), true);
        // Frames may become fewer only if the call says that it started anew. After an extension
        // the earlier ones must still be there.
        EXPECT_TRUE(!extended || growing.NumFrames() >= num_frames) << text;
        num_frames = growing.NumFrames();
      }
      EXPECT_EQ(growing.NumFrames(), at_once.NumFrames()) << text;
      EXPECT_EQ(PointMarks(growing), PointMarks(at_once)) << text;
      EXPECT_EQ(Frames(growing), Frames(at_once)) << text;
    }
  }
}

TEST_F(BikeyModelTest, StartsAnewWhenTheInputChanged) {
  BikeyModel model = MakeModel();
  const TouchData first = Typed("hello"), second = Typed("help");
  EXPECT_FALSE(model.ComputeScores(TouchPointRange(&first), true));
  EXPECT_TRUE(model.ComputeScores(TouchPointRange(&first), true));
  // "help" begins like "hello", but a changed point is enough to start anew. Its 4 taps and 3 ways
  // make 7 frames.
  EXPECT_FALSE(model.ComputeScores(TouchPointRange(&second), true));
  EXPECT_EQ(model.NumFrames(), 7);

  const TouchData nothing;
  // Empty input is no extension either, and it leaves no frames of the input before.
  EXPECT_FALSE(model.ComputeScores(TouchPointRange(&nothing), true));
  EXPECT_EQ(model.NumFrames(), 0);
}

// Frame 0 is the first tap, 1 the way to the second tap, 2 that tap.
TEST_F(BikeyModelTest, ScoresKeysByDistance) {
  // The spread of taps is 0.7 key widths: a neighbour key costs 1 / 0.49.
  constexpr float kNeighbour = 2.0408f;
  // The squared distance between "q" and "a" is 2.5 in key widths, and 2.5 / 0.49 is 5.1020.
  constexpr float kKeyBelow = 5.1020f;
  // Some costs are what is left of a fixed sum after an earlier frame, and never below 0. For "hw"
  // the way costs 2.0408 and the tap 8 - 2.0408. For "aq" typed as "qa" the first tap costs 5.1020
  // and the way 0.8980, together 6.
  const struct {
    std::string text;
    int frame;
    std::string keys;
    float cost;
  } kCases[] = {
      {"he", 0, "_h", 0},
      {"he", 0, "_g", kNeighbour},
      {"he", 0, "_p", 8},  // at most
      {"he", 0, "_5", kImpossible},
      {"he", 0, "ah", kImpossible},  // no key before
      {"he", 0, "^h", 0},
      {"he", 0, "^g", kImpossible},
      {"he", 1, "he", 0},
      {"he", 1, "pe", 0},
      {"he", 1, "hw", kNeighbour},
      {"qa", 1, "aq", 6 - kKeyBelow},  // in the wrong order: 6 with the frame before
      {"he", 1, "eh", 0},              // that frame has cost more already
      {"he", 1, "hÉ", 0},              // on the key of its base form
      {"he", 1, "_e", kImpossible},
      {"he", 1, "^e", 0},
      {"he", 1, "h ", kImpossible},
      {"he", 2, "_x", 0},  // what was entered before is finished now
      {"he", 2, "he", 8},
      {"he", 2, "hw", 8 - kNeighbour},
      {"hb", 1, "h ", 8},  // the space bar was missed
      {"hb", 2, "_ ", 0},
      {"h5", 1, "h5", 0},  // without a key on this layout
      {"h5", 1, "hr", kImpossible},
      {"h5", 2, "_5", 0},
      {"h@", 2, "_a", kImpossible},  // no word is written with it
  };
  // One model serves all cases, which also shows that nothing remains of the taps before.
  BikeyModel model = MakeModel();
  for (const auto& c : kCases) {
    TouchData data = fixtures::Taps(c.text);
    model.ComputeScores(TouchPointRange(&data), true);
    // The tolerance grows with the cost, since kImpossible is too large for a fixed one and the
    // constants above are rounded.
    EXPECT_NEAR(model.StayCost(c.frame, Label(c.keys)), c.cost, 1e-3 + c.cost * 1e-3)
        << c.text << " " << c.frame << " " << c.keys;
    // An advance ignores the previous key, so "he" must cost as much as "_e". A word typed exactly
    // keeps its own label.
    const std::string context_free = c.keys[0] == '^' ? c.keys : "_" + c.keys.substr(1);
    EXPECT_EQ(model.AdvanceCost(c.frame, Label(c.keys)),
              model.StayCost(c.frame, Label(context_free)));
  }
}

TEST_F(BikeyModelTest, ScoresKeysThatStandForSeveralCharacters) {
  // "5" and "x" are both alternates of "t". Going from "a" to "5" costs 1 for the alternate and 2
  // + 0.5 for entering the group, 3.5 in all. From "x" to "5" the group stays the same and only
  // the 1 remains.
  AlternateCodeGroup* group = params_.add_alternate_code_groups();
  for (const char c : {'5', 'x'}) {
    AlternateCode* code = group->add_alternate_codes();
    code->set_code('t');
    code->set_alternate(c);
  }
  group->set_alternate_cost(1);
  group->set_group_change_cost(2);
  params_.set_group_change_offset(0.5);
  params_.add_wildcard_codes('e');
  AlternateCodeGroup* keyless = params_.add_alternate_code_groups();
  keyless->set_usable_from_another_key(true);
  // No key has the code -5, so "z" cannot be reached through this group even though it may be used
  // from another key.
  keyless->add_alternate_codes()->set_code(-5);
  keyless->mutable_alternate_codes(0)->set_alternate('z');
  const struct {
    std::string text;
    bool nine_keys;
    std::string keys;  // in the frame of the way to the second tap
    float cost;
  } kCases[] = {
      {"at", false, "at", 0},          {"at", false, "a5", 1 + 2.5},
      {"at", false, "x5", 1},          {"ay", false, "a5", kImpossible},  // not from another key
      {"a*", false, "ae", 0},          {"at", true, "at", 0},
      {"at", true, "ay", kImpossible}, {"at", false, "az", kImpossible},
  };
  for (const auto& c : kCases) {
    params_.set_nine_key_layout(c.nine_keys);
    // Made anew for each case, since the model holds its own copy of the parameters.
    BikeyModel model = MakeModel();
    TouchData data = fixtures::Taps(c.text);
    if (c.text[1] == '*') {
      // The place of the star key that is added below. There the wildcard "e" costs nothing.
      data.mutable_touch_points(1)->set_x(900);
      data.mutable_touch_points(1)->set_y(375);
    }
    Key* star = layout_.add_keys();
    star->set_code('*');
    star->set_x(900);
    star->set_y(375);
    // The star key reaches the model through a change of layout, so the labels and tables are
    // rebuilt before scoring.
    model.SetKeyboardLayout(layout_);
    // Taken out again, or each case would add one more star key to the layout.
    layout_.mutable_keys()->RemoveLast();
    model.ComputeScores(TouchPointRange(&data), true);
    EXPECT_FLOAT_EQ(model.StayCost(1, Label(c.keys)), c.cost) << c.text << " " << c.keys;
  }
}

TEST_F(BikeyModelTest, KeepsFrameNumbersWhenFramesAreReleased) {
  BikeyModel model = MakeModel();
  const TouchData data = Typed("hello");
  model.ComputeScores(TouchPointRange(&data, 0, 3), true);
  // Three taps make frames 0 to 4. Frame 3 is not the last, so this call releases nothing and
  // frame 4 can still be read.
  model.ReleaseFramesUpTo(3);
  EXPECT_LT(model.StayCost(4, Label("_l")), kImpossible);
  model.ReleaseFramesUpTo(4);
  EXPECT_EQ(model.NumFrames(), 5);
  EXPECT_EQ(model.StayCost(4, Label("_l")), kImpossible);
  // The released frames still count: two more taps add four frames to the five, and the call is an
  // extension. Frame 5 is the way from "l" to "l" and costs nothing.
  EXPECT_TRUE(model.ComputeScores(TouchPointRange(&data), true));
  EXPECT_EQ(model.NumFrames(), 9);
  EXPECT_EQ(model.StayCost(5, Label("ll")), 0);
  EXPECT_EQ(model.PointOfFrame(5), 3);
  EXPECT_EQ(model.PointOfFrame(9), 5);
  EXPECT_EQ(model.PointOfFrame(10), -1);
}

TEST_F(BikeyModelTest, NumbersThePointsOfAGesture) {
  BikeyModel model = MakeModel();
  const TouchData data = Typed("<hi>");
  model.ComputeScores(TouchPointRange(&data, 0, 4), true);
  EXPECT_EQ(model.NumFrames(), 4);
  // Four samples have only four frames, without the two closing ones, so no frame is given a point
  // yet.
  EXPECT_EQ(model.PointOfFrame(2), -1);                             // still going on
  EXPECT_FALSE(model.ComputeScores(TouchPointRange(&data), true));  // all of it is scored anew
  EXPECT_TRUE(model.ComputeScores(TouchPointRange(&data), true));
  // The five samples are points 1 to 5. Frames 6 and 7 close the gesture and belong to none.
  const std::vector<int> points = {model.PointOfFrame(1), model.PointOfFrame(5),
                                   model.PointOfFrame(6), model.PointOfFrame(7)};
  EXPECT_THAT(points, ElementsAre(1, 5, -1, -1));
}

TEST_F(BikeyModelTest, EndsNoWordWithoutAKeyInWhatIsCommitted) {
  BikeyModel model = MakeModel();
  const TouchData data = Typed("hello");
  // Point 2 is the first that is not committed. The marks are 1, 3, 5, 7 and 9, so its mark is 5:
  // frame 4 still has the initial costs and frame 5 the usual ones.
  model.ComputeScores(TouchPointRange(&data, 0, 5, 2), true);
  EXPECT_EQ(model.SpecialLabelCosts(4)[1], kImpossible);
  EXPECT_EQ(model.SpecialLabelCosts(5)[1], 0);
  EXPECT_EQ(model.InitialSpecialLabelCosts(5)[1], kImpossible);
  model.SetSpatialWeight(3);
  EXPECT_EQ(model.SpecialLabelCosts(5)[2], 3);
}

TEST_F(BikeyModelTest, NarrowsTheBeam) {
  params_.set_beam_narrowing_start_frame(10);
  params_.set_beam_narrowing_per_frame(-0.5);
  params_.set_max_beam_narrowing(4);
  params_.set_beam_narrowing_time_limit(50);
  BikeyModel model = MakeModel();
  // Frame 10 is the start and gives 0, frame 12 gives 2 * -0.5, and frame 99 would give -44.5 but
  // is held at -4.
  const std::vector<float> adjustments = {model.BeamAdjustment(10), model.BeamAdjustment(12),
                                          model.BeamAdjustment(99)};
  EXPECT_THAT(adjustments, ElementsAre(0, -1, -4));
  // 51 ms is past the limit of 50, so even frame 0, before the start, gets the full narrowing.
  model.SetElapsedTime(51);
  EXPECT_EQ(model.BeamAdjustment(0), -4);
}

TEST_F(BikeyModelTest, ComesAliveWithAKeyboard) {
  // An empty layout has no keys to decode. The model must bear input in this state and, once it
  // gets a layout, equal one that had it from the start.
  BikeyModel model(KeyboardLayout(), params_, KeySymbols());
  const TouchData data = Typed("hello");
  EXPECT_FALSE(model.ComputeScores(TouchPointRange(&data), true));
  EXPECT_EQ(model.NumFrames(), 0);
  model.SetKeyboardLayout(layout_);
  BikeyModel expected = MakeModel();
  for (BikeyModel* m : {&model, &expected}) m->ComputeScores(TouchPointRange(&data), false);
  EXPECT_EQ(Frames(model), Frames(expected));
  EXPECT_TRUE(std::equal(model.LabelProperties(), model.LabelProperties() + model.NumLabels(),
                         expected.LabelProperties()));
}

// The labels, the frames and the search have to fit each other.
TEST(BikeyModelSearchTest, FindsWords) {
  // The decoder gets plain pointers to these objects and to the model. They are declared before it
  // and so outlive it.
  const fixtures::KeyboardModel words =
      fixtures::BuildKeyboardModel(fixtures::SmallWordCounts(), fixtures::SmallPairCounts());
  const ::fst::CompositeLmFst lm(*words.lm, {});
  ::fst::FastLogAccumulator<::fst::StdArc> accumulator(10, 5);
  accumulator.Init(*words.lm);
  BikeyModel model(fixtures::QwertyLayout(), BikeyModelParams(), words.key_symbols);
  speech_decoder::keyboard::KeyboardDecoder::Parts parts;
  parts.lexicon = words.lexicon.get();
  parts.lm = &lm;
  parts.symbols = &words.word_symbols;
  parts.score_cache = &model;
  parts.lm_sums = accumulator.GetData();
  parts.completion_factory = speech_decoder::keyboard::MakeWordCompletionPredictor;
  const auto decoder = speech_decoder::keyboard::KeyboardDecoder::Create({}, std::move(parts));
  ASSERT_NE(decoder, nullptr);

  // The cases cover a neighbour key, two letters in the wrong order, a space with and without a
  // word behind it, and gestures. The gesture "helo" passes over "l" once and still has to find
  // "hello".
  const struct {
    std::string typed, found;
  } kCases[] = {
      {"hello", "hello"},
      {"gello", "hello"},
      {"wrold", "world"},
      {"good night", "good night"},
      {"good night ", "good night"},

      {"<helo>", "hello"},
      {"<night>", "night"},
      {"good <night>", "good night"},
  };
  for (const auto& c : kCases) {
    const TouchData data = Typed(c.typed);
    model.ComputeScores(TouchPointRange(&data), true);
    // The model now holds other frames, so the decoder has to drop its state from the case before.
    // The last frame is included in the range, hence the - 1.
    decoder->Reset();
    const auto result = decoder->DecodeFrames(0, model.NumFrames() - 1);
    speech::Alignment alignment;
    ASSERT_TRUE(result->has_final() && result->CreateAlignment(&alignment)) << c.typed;
    std::vector<std::string> found;
    for (const auto& entry : alignment.entries) {
      // Label 0 is epsilon and stands for no word.
      if (entry.olabel != 0) found.push_back(words.Word(entry.olabel));
    }
    EXPECT_EQ(absl::StrJoin(found, " "), c.found) << c.typed;
  }
}

}  // namespace
}  // namespace fst
}  // namespace decoder
}  // namespace keyboard
