// Typing with the networks that a keyboard model brings in its file.

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <random>
#include <sstream>
#include <string>
#include <vector>

#include "inputmethod/keyboard/decoder/base/touch-point-range.h"
#include "inputmethod/keyboard/decoder/fst/bikey/bikey-model.h"
#include "inputmethod/keyboard/decoder/fst/mixed-spatial-model.h"
#include "inputmethod/keyboard/decoder/fst/model/fst-model.h"
#include "inputmethod/keyboard/decoder/fst/prediction/multi-word-predictor-factory.h"
#include "inputmethod/keyboard/decoder/fst/prediction/next-word-predictor-factory.h"
#include "inputmethod/keyboard/lm/neural/graph-rescoring-model.h"
#include "inputmethod/keyboard/lm/neural/neural-char-pred-model.h"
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

// One case for ExpectTyped: with `context` set, `touches` must yield `text` as the best
// hypothesis, with a spatial score within 0.01 of `spatial_score`.
struct Expected {
  std::string context;
  TouchData touches;
  std::string text;
  float spatial_score;
};

// A model file with networks, and a typist who reads touches with the first of them.
class NeuralTypingTest : public testing::Test {
 protected:
  // Goes through a file, so the model that the tests type with has been written and loaded again,
  // networks included. A test calls this first: until then `model_` and `typist_` are null.
  void Start(bool with_literals,
             const std::vector<fixtures::WordCount>& counts = fixtures::SmallWordCounts()) {
    const auto words =
        fixtures::BuildKeyboardModel(counts, fixtures::SmallPairCounts(), {with_literals});
    ASSERT_TRUE(fixtures::AddNetworks(words, fixtures::SmallModelParams())->Write(Path("model")));
    model_ = FstModel::LoadFromFile(Path("model"), directory_.path());
    ASSERT_NE(model_, nullptr);
    typist_ = MakeTypist();
    ASSERT_NE(typist_, nullptr);
  }

  std::string Path(const std::string& file) const { return directory_.path() + "/" + file; }
  // Each call gives a new typist over the same model, so two of them can be compared without one
  // carrying over what the other has typed.
  std::unique_ptr<fixtures::Typist> MakeTypist() const {
    return fixtures::Typist::Create(*model_, model_->params().search_params());
  }

  // All at once and, unless it is a gesture, key by key.
  void ExpectTyped(const Expected& c) const {
    // The cases of a test share this typist, so each sets its own context first.
    typist_->SetContext(c.context);
    const auto at_once = typist_->Type(c.touches);
    ASSERT_FALSE(at_once.hypotheses().empty()) << c.text;
    EXPECT_EQ(at_once.hypotheses()[0].text, c.text);
    EXPECT_NEAR(at_once.hypotheses()[0].spatial_score, c.spatial_score, 0.01) << c.text;
    if (c.touches.is_gesture()) return;

    // A second typist, as the first has already seen the whole input and its results are what the
    // replay is measured against.
    const auto other = MakeTypist();
    other->SetContext(c.context);
    TouchData so_far;
    // Overwritten by each call: the touches grow from one point to all of them, and just the
    // results of the last call, for the full input, are compared.
    FstDecoderHypothesisList results;
    for (const TouchPoint& point : c.touches.touch_points()) {
      *so_far.add_touch_points() = point;
      results = other->Type(so_far);
    }
    // Stops here on a different number of hypotheses, since the loop reads both lists with the
    // same index.
    ASSERT_EQ(results.hypotheses().size(), at_once.hypotheses().size()) << c.text;
    for (size_t i = 0; i < results.hypotheses().size(); ++i) {
      EXPECT_EQ(results.hypotheses()[i].text, at_once.hypotheses()[i].text);
      // The whole score this time, not just the spatial part, and with a smaller tolerance: both
      // numbers are computed, neither is a rounded constant.
      EXPECT_NEAR(results.hypotheses()[i].score(), at_once.hypotheses()[i].score(), 1e-3);
    }
  }

  // Members are destroyed from the last to the first: the typist goes before the model it was made
  // from, and the model before the directory that holds its file.
  const fixtures::TemporaryDirectory directory_;
  std::unique_ptr<FstModel> model_;
  std::unique_ptr<fixtures::Typist> typist_;
};

TEST_F(NeuralTypingTest, ReadsTapsAndGestures) {
  Start(/*with_literals=*/false);
  // The taps of "gello" miss one key, g for h: the word stays, while the spatial score falls by 4,
  // from -0.537 to -4.537. Gestures leave out the doubled letter, so "helo" must give "hello" and
  // "god" must give "good".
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
  for (const Expected& c : kCases) ExpectTyped(c);
}

// The network remembers whether a step is the first of its tap, and must do so across calls.
TEST_F(NeuralTypingTest, KeepsTextAsTyped) {
  Start(/*with_literals=*/true);
  // Literals alter the scores of ordinary words too: "hello" after "<S>" gets -0.884 here and
  // -0.537 without them. The last two cases change between words and a literal within one input,
  // and the replay in ExpectTyped spreads them over many calls.
  const Expected kCases[] = {{"<S>", Taps("hello"), "hello", -0.884f},
                             {"<S>", Taps("xqz"), "xqz", -0.416f},
                             {"<S>", Taps("hello xqz"), "hello xqz", -1.388f},
                             {"<S>", Taps("good xqz night"), "good xqz night", -2.303f}};
  for (const Expected& c : kCases) ExpectTyped(c);
}

TEST_F(NeuralTypingTest, KeysTypeTheirLettersWithAccents) {
  // "unter" has nine times the count of "über" and starts on the same key, yet must not win over
  // what was typed.
  Start(/*with_literals=*/false, {{"über", 1}, {"unter", 9}, {"œuf", 1}});
  typist_->SetContext("<S>");
  // The letter "œ" may be typed as itself or as o and e, and "ü" as itself or as u. Taps and
  // gestures follow one another on the same typist, with the context set once.
  for (const auto& [touches, text] :
       {std::pair(Taps("uber"), "über"), std::pair(Taps("über"), "über"),
        std::pair(Gesture("uber"), "über"), std::pair(Taps("œuf"), "œuf"),
        std::pair(Taps("oeuf"), "œuf"), std::pair(Taps("unter"), "unter")}) {
    const auto results = typist_->Type(touches);
    ASSERT_FALSE(results.hypotheses().empty()) << text;
    EXPECT_EQ(results.hypotheses()[0].text, text);
  }
}

TEST_F(NeuralTypingTest, ModelFilesKeepTheirNetworks) {
  Start(/*with_literals=*/false);
  const std::string first = Path("first"), second = Path("second");
  ASSERT_TRUE(model_->Write(first));
  const auto again = FstModel::LoadFromFile(first, "");
  ASSERT_NE(again, nullptr);
  ASSERT_NE(again->neural_spatial_model(), nullptr);
  ASSERT_NE(again->neural_char_prediction_model(), nullptr);
  ASSERT_NE(again->neural_char_lm(), nullptr);
  // Writes the loaded copy, not the first model again: equal bytes show that loading lost and
  // reordered nothing.
  ASSERT_TRUE(again->Write(second));
  // Compared inside EXPECT_TRUE so that a failure does not print two binary files, as EXPECT_EQ
  // would.
  EXPECT_TRUE(fixtures::ReadFile(first) == fixtures::ReadFile(second));

  // Its labels would mean other keys.
  ::fst::SymbolTable keys(*model_->key_symbols());
  // The table is a copy, so the model's own keys stay as they are while the new network is made
  // for the changed ones. IsFit must notice the mismatch.
  keys.AddSymbol("é");
  model_->set_neural_spatial_model(fixtures::MakeNeuralSpatialModel(keys, /*has_memory=*/false));
  EXPECT_FALSE(model_->IsFit());
}

TEST_F(NeuralTypingTest, MixedModelsReadOnlyGesturesWithTheNetwork) {
  Start(/*with_literals=*/false);
  const auto layout = fixtures::QwertyLayout();
  auto neural = NeuralSpatialModel::Create(model_->neural_spatial_model(), {});
  auto mixed = std::make_unique<MixedSpatialModel>(
      std::make_unique<BikeyModel>(layout, model_->params().bikey_model_params(),
                                   *model_->key_symbols()),
      std::move(neural));
  mixed->SetKeyboardLayout(layout);
  EXPECT_EQ(mixed->Name(), "Mixed_Bikey_0_NSM_");
  // The mixed model is handed to the typist below; this pointer is for asking it questions while
  // `typist` lives.
  MixedSpatialModel* const spatial_model = mixed.get();
  fixtures::Typist::Parts parts;
  parts.spatial_model = std::move(mixed);
  const auto typist =
      fixtures::Typist::Create(*model_, model_->params().search_params(), std::move(parts));
  // The yardstick for taps: a typist with the geometry alone. For gestures it is `typist_`, which
  // reads them with the network.
  const auto geometry = [&] {
    fixtures::Typist::Parts parts;
    parts.spatial_model = std::make_unique<BikeyModel>(
        layout, model_->params().bikey_model_params(), *model_->key_symbols());
    return fixtures::Typist::Create(*model_, model_->params().search_params(), std::move(parts));
  }();

  // Spatial scores must be exactly equal, without a tolerance: the mixed model should pass the
  // input to one of its two models, and the same arithmetic gives the same number.
  const auto expect_same = [](const FstDecoderHypothesisList& a,
                              const FstDecoderHypothesisList& b) {
    ASSERT_FALSE(a.hypotheses().empty());
    ASSERT_EQ(a.hypotheses().size(), b.hypotheses().size());
    EXPECT_EQ(a.hypotheses()[0].text, b.hypotheses()[0].text);
    EXPECT_EQ(a.hypotheses()[0].spatial_score, b.hypotheses()[0].spatial_score);
  };
  for (fixtures::Typist* someone : {typist.get(), geometry.get(), typist_.get()}) {
    someone->SetContext("<S>");
  }
  // What is typed first goes on after itself, but not after a gesture.
  const TouchData taps = Taps("hello"), gesture = Gesture("helo");
  // The taps without their last point. They are typed first, so that the full taps below continue
  // them.
  TouchData start = taps;
  start.mutable_touch_points()->RemoveLast();
  typist->Type(start);
  EXPECT_TRUE(spatial_model->ComputeScores(TouchPointRange(&start), /*incremental=*/true));
  expect_same(typist->Type(taps), geometry->Type(taps));
  // The typist comes from taps, `typist_` has typed nothing yet: equal results show that the taps
  // left no trace in the reading of the gesture.
  expect_same(typist->Type(gesture), typist_->Type(gesture));
  // Back from the network to the geometry: no frames of the gesture may remain, and the taps must
  // again score as they do with the geometry alone.
  spatial_model->SelectSecondModel(false);
  EXPECT_EQ(spatial_model->NumFrames(), 0);
  expect_same(typist->Type(taps), geometry->Type(taps));
}

TEST_F(NeuralTypingTest, ANetworkDecidesHowLongPhrasesGet) {
  Start(/*with_literals=*/false);
  NextWordPredictorParts next_word_parts;
  next_word_parts.main_lm = model_->lm_fst();
  next_word_parts.word_symbols = model_->lm_symbols();
  const auto next_words = MakeNextWordPredictor(next_word_parts, model_->params());
  // With a weight of 0.1 the length network favours longer phrases, with 0 the words stay single.
  // The phrases stand in alphabetical order because the results are sorted before they are
  // compared.
  const struct {
    float weight_of_length;
    std::vector<std::string> phrases;
  } kCases[] = {{0.1, {"good morning", "hello world", "how are you"}},
                {0, {"good", "hello", "how"}}};
  for (const auto& c : kCases) {
    // Declared before `lengths`, which is made from its raw pointer, so that it is destroyed
    // later.
    const auto serializer = fixtures::MakePhraseLengthModel(c.weight_of_length);
    const auto lengths = ::keyboard::lm::GraphRescoringModel::Create(serializer.get());
    ASSERT_NE(lengths, nullptr);
    MultiWordParams params;
    // The limits leave the length open: "how" and "how are you" both fit between one word and
    // three, so the weight alone makes the difference.
    params.min_words = 1;
    params.max_words = 3;
    const auto phrases = MakeMultiWordPredictor(
        {next_words.get(), model_->lm_symbols(), /*use_graph_rescoring=*/true, lengths.get()},
        model_->params(), params);
    ASSERT_NE(phrases, nullptr);
    typist_->SetContext("<S>");
    std::vector<std::string> found;
    for (const auto& [text, cost] : phrases->Predict(&typist_->context(), 3)) found.push_back(text);
    ASSERT_GE(found.size(), 3u);
    found.resize(3);  // only the best ones grow
    std::sort(found.begin(), found.end());
    EXPECT_EQ(found, c.phrases);
  }
}

// Uses whatever networks the file still brings.
void UseNetworks(const FstModel& model) {
  // Nothing is expected of the results, as damaged weights may give any numbers. Where a Create
  // returns null, that part is passed over and the others still get their turn.
  const auto typist = fixtures::Typist::Create(model, model.params().search_params());
  if (typist != nullptr) {
    typist->SetContext("<S>");
    typist->Type(Taps("gello"));
    typist->Type(Gesture("helo"));
  }
  const auto marks =
      ::keyboard::lm::NeuralCharPredictionModel::Create(model.neural_char_prediction_model(), 0);
  if (marks != nullptr) marks->PredictNextCharacters("<S> how", {{"are", 1}}, 3, 1);
  const auto lengths = ::keyboard::lm::GraphRescoringModel::Create(model.neural_char_lm());
  if (lengths != nullptr) lengths->ComputePosteriors(neural::FloatMatrix(2, 3));
}

TEST_F(NeuralTypingTest, DamagedNetworksRunOrAreRefused) {
  Start(/*with_literals=*/false);
  const std::string bytes = fixtures::ReadFile(Path("model"));
  // Each network written on its own, to find by content where it lies in the model file.
  std::ostringstream touches, marks, lengths;
  ASSERT_TRUE(model_->neural_spatial_model()->Write(touches));
  ASSERT_TRUE(model_->neural_char_prediction_model()->Write(marks));
  ASSERT_TRUE(model_->neural_char_lm()->Write(lengths));
  // A fixed seed damages the same bytes in each run, so a failure can be repeated.
  std::mt19937 random(1);
  int num_loaded = 0;
  for (const std::string& section : {touches.str(), marks.str(), lengths.str()}) {
    const size_t start = bytes.find(section);
    ASSERT_NE(start, std::string::npos);
    // Most of a section are weights; what can go wrong lies around them.
    for (int i = 0; i < 120; ++i) {
      // Rounds take turns: i = 3 picks a byte anywhere in the section, i = 4 one of the first
      // 1200, i = 5 one of the last 1200. The minimum keeps the offset inside a shorter section.
      const size_t range = std::min<size_t>(section.size(), i % 3 == 0 ? section.size() : 1200);
      const size_t offset = i % 3 == 1 ? random() % range : section.size() - 1 - random() % range;
      std::string damaged = bytes;
      // Even rounds flip all eight bits of the byte, odd rounds a single one, so the file differs
      // from the good one each time.
      damaged[start + offset] ^= i % 2 == 0 ? 0xFF : 1 << random() % 8;
      fixtures::WriteFile(Path("damaged"), damaged);
      const auto model = FstModel::LoadFromFile(Path("damaged"), "");
      // Refusing the file is as good an outcome as running it.
      if (model == nullptr) continue;
      ++num_loaded;
      UseNetworks(*model);
    }
  }
  // Three sections with 120 rounds each make 360 files. More than 50 must load, or UseNetworks
  // would hardly have been put to the test.
  EXPECT_GT(num_loaded, 50);
}

}  // namespace
}  // namespace fst
}  // namespace decoder
}  // namespace keyboard
