/*
 * Tests the generators that offer the beginning of a decoded phrase, word or reading as a
 * candidate, and the scorer that rates touches for syllables. The word and prefix tests build a
 * generator directly on a fixed frame-to-point rule. The syllable tests share a fixture with a
 * small model filled by hand: Type() sets the touches, Create() runs the factory on the current
 * parameters, and Compute() sends one request and returns readable strings. Parameters have to be
 * set before Create(), and touches before Compute().
 */
#include "inputmethod/keyboard/decoder/fst/selection/partial-selection.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <limits>
#include <map>
#include <sstream>

#include "absl/strings/str_cat.h"
#include "absl/strings/str_join.h"
#include "inputmethod/keyboard/decoder/fst/bikey/bikey-model.h"
#include "inputmethod/keyboard/decoder/fst/model/fst-model.h"
#include "inputmethod/keyboard/decoder/fst/selection/partial-selection-generator-factory.h"
#include "inputmethod/keyboard/decoder/fst/selection/syllable-key-scorer.h"
#include "inputmethod/keyboard/decoder/fst/selection/syllable-partial-selection.h"
#include "inputmethod/keyboard/decoder/fst/words/syllable-table.h"
#include "testing/keyboard-model.h"
#include "testing/syllables.h"
#include "testing/typing.h"

namespace keyboard {
namespace decoder {
namespace fst {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

HypothesisAlignment Word(const std::string& text, int start, int end, float lm_cost = 0) {
  HypothesisAlignment word;
  word.text = word.second_text = text;
  word.start = start;
  word.end = end;
  word.lm_cost = lm_cost;
  return word;
}

// "text:touch points", best first; readings in brackets.
std::vector<std::string> Describe(FstDecoderHypothesisList list) {
  // The list comes by value, so finalizing it leaves the caller's list as it was.
  list.Finalize();
  std::vector<std::string> texts;
  for (const FstDecoderHypothesis& h : list.hypotheses()) {
    texts.push_back(
        absl::StrCat(h.raw_key ? "(" : "", h.text, ":", h.consumed_points, h.raw_key ? ")" : ""));
  }
  return texts;
}

PartialSelectionRequest RequestFor(const FstDecoderHypothesisList& hypotheses) {
  PartialSelectionRequest request;
  // The request only points at the list, so the list has to outlive it.
  request.hypotheses = &hypotheses;
  return request;
}

// Two frames a touch point.
int HalfFrame(int frame) { return frame / 2; }

TEST(WordPartialSelectionGeneratorTest, OffersTheFirstWordsOfPhrases) {
  const struct {
    // Frames are halved into points: "at my" ends at frame 10 and takes 5. A phrase of one word
    // offers nothing, a language model cost of 5.5 keeps "at xy" out, and a first word that ends
    // at point 0 stops even "at my".
    std::vector<HypothesisAlignment> phrase;
    std::vector<std::string> offered;
  } kCases[] = {
      {{Word("hello", 0, 10)}, {}},
      {{Word("hello", 0, 10), Word("world", 12, 20), Word("a", 22, 24)}, {"hello:5"}},
      {{Word("at", 0, 4), Word("my", 6, 10), Word("house", 12, 20)}, {"at my:5", "at:2"}},
      {{Word("a", 0, 2), Word("to", 4, 8), Word("b", 10, 12)}, {"a to:4", "a:1"}},
      {{Word("at", 0, 4), Word("xy", 6, 10, 5.5), Word("house", 12, 20)}, {"at:2"}},
      {{Word("at", 0, 1), Word("my", 6, 10), Word("house", 12, 20)}, {}},  // no touch point yet
  };
  for (const auto& c : kCases) {
    WordPartialSelectionGenerator generator(HalfFrame);
    FstDecoderHypothesisList phrases;
    phrases.Add(FstDecoderHypothesis(c.phrase, -1, -2, false, false), false);
    const auto offered = generator.ComputePartialSelections(RequestFor(phrases));
    EXPECT_EQ(Describe(offered), c.offered);
    for (const auto& h : offered.hypotheses()) {
      // The phrase itself scores -1 - 2 = -3. What is offered lies 100 below that, and a text of a
      // single letter 200 below.
      EXPECT_NEAR(h.score(), h.text.size() == 1 ? -203 : -103, 0.01);
    }
    EXPECT_FALSE(generator.HasMorePartialSelections());
  }
}

TEST(PrefixPartialSelectionGeneratorTest, OffersTheFirstPiecesOfWords) {
  PrefixPartialSelectionParams params;
  params.set_max_prefix_words(2);
  params.set_min_total_cost(4);
  params.set_prefix_cost_offset(10);
  PrefixPartialSelectionGenerator generator(params, HalfFrame);
  FstDecoderHypothesisList words;
  const auto add = [&words](const std::vector<HypothesisAlignment>& pieces, float lm_score) {
    HypothesisAlignment word;
    for (const HypothesisAlignment& piece : pieces) word.text += piece.text;
    word.parts = pieces;
    words.Add(FstDecoderHypothesis({word}, -1, lm_score, false, false), false);
  };
  add({Word("中", 0, 4, 1), Word("国", 4, 8, 1), Word("人", 8, 12), Word("民", 12, 16)}, -2);
  // This word costs 1 + 7 = 8 against 3 for the one above, so its 中 is the dearer duplicate, and 中
  // is expected just once.
  add({Word("中", 0, 4, 1), Word("文", 4, 8)}, -7);
  const auto offered = generator.ComputePartialSelections(RequestFor(words));
  EXPECT_THAT(Describe(offered), ElementsAre("中:2", "中国:4"));
  // The better word costs 1 + 2 = 3, which the minimum raises to 4. The offset of 10 and 1 more
  // come on top for 中.
  EXPECT_FLOAT_EQ(offered.Best()->score(), -(4 + 10 + 1));
}

// A pinyin model that knows "zhong", "guo" and some others, on a QWERTY layout.
class SyllableSelectionTest : public testing::Test {
 protected:
  SyllableSelectionTest() : spatial_model_(layout_, BikeyModelParams(), KeySymbols()) {
    auto symbols = std::make_unique<::fst::SymbolTable>();
    const char* const kSymbols[] = {"中", "重", "钟", "国", "过"};
    // Labels run from 10 for 中 to 14 for 过, so the first free key of the table is 15.
    for (int i = 0; i < 5; ++i) symbols->AddSymbol(kSymbols[i], 10 + i);
    std::map<std::string, SyllableSet> sets;
    const auto add_range = [&](const std::string& keys, int first, int last) {
      LabelRange* range = sets[keys].add_syllables()->mutable_label_range();
      range->set_first_label(first);
      range->set_last_label(last);
    };
    add_range("zhong", 10, 12);
    add_range("guo", 13, 14);
    add_range("guo", 14, 13);  // stands for nothing
    // A negative first label makes the range count as empty. Taken literally it would span more
    // than two billion labels.
    add_range("guo", std::numeric_limits<int32_t>::min(), 13);
    // By their places in the set 之 costs 1, 这 1.5 and 着 2.
    SymbolSet* set = sets["zh"].add_syllables()->mutable_symbol_set();
    for (const char* text : {"之", "这", "着"}) set->add_symbols(text);
    set->set_base_cost(1);
    set->set_cost_step(0.5);
    sets["zh"].add_syllables();  // stands for nothing either
    std::istringstream file(fixtures::SyllableFile(sets));
    model_.set_syllable_table(SyllableTable::Read(file, "", false, false, symbols.get()));
    // The symbols may move away only now, since the table above is read with a pointer to them.
    model_.set_lm_symbols(std::move(symbols));
    params_.set_enable_partial_selection(true);
  }

  // Static, because the constructor calls it to initialize a member, before its body has run.
  static ::fst::SymbolTable KeySymbols() {
    return fixtures::BuildKeyboardModel(fixtures::SmallWordCounts(), {}).key_symbols;
  }

  // Asking for the mutable extension also makes it present, which is why some tests call this and
  // ignore the result.
  SyllablePartialSelectionParams* SyllableParams() {
    return params_.MutableExtension(SyllablePartialSelectionParams::id);
  }

  // With or without a spatial model that tells touch points from frames.
  std::unique_ptr<PartialSelectionGeneratorInterface> Create(bool knows_points = true) {
    model_.set_params(params_);
    const auto unigram_cost = [](int label, float* cost) {
      *cost = label;
      return label != 11;  // none for 重
    };
    // The lambdas copy this pointer to a member of the fixture, so a generator must not outlive
    // the test. Without a spatial model both answer -1.
    const SpatialModel* const spatial = knows_points ? &spatial_model_ : nullptr;
    return CreatePartialSelectionGenerator(
        &model_, &layout_, unigram_cost,
        [spatial](int frame) { return spatial == nullptr ? -1 : spatial->PointOfFrame(frame); },
        [spatial](int point) { return spatial == nullptr ? -1 : spatial->FrameOfPoint(point); });
  }

  void Type(const std::string& text) {
    taps_ = fixtures::Taps(text);
    spatial_model_.ComputeScores(TouchPointRange(&taps_), true);
  }

  std::vector<std::string> Compute(PartialSelectionGeneratorInterface* generator,
                                   const FstDecoderHypothesisList& hypotheses,
                                   std::optional<int32_t> num_more = std::nullopt) {
    // The request points at this local range, so it is valid for this one call only.
    const TouchPointRange range(&taps_);
    PartialSelectionRequest request = RequestFor(hypotheses);
    request.reading = {"zhongguo", 0};
    request.range = &range;
    request.num_more = num_more;
    return Describe(generator->ComputePartialSelections(request));
  }

  // Declared before spatial_model_, whose initializer uses it.
  const KeyboardLayout layout_ = fixtures::QwertyLayout();
  FstModel model_;
  FstModelParams params_;
  BikeyModel spatial_model_;
  TouchData taps_;
};

TEST_F(SyllableSelectionTest, OffersWhatTheFirstSyllableIsWrittenAs) {
  SyllableParams()->set_max_selections(2);
  Type("zhongguo");
  HypothesisAlignment word = Word("中国", 0, 15);
  word.second_text = "zhong guo";
  FstDecoderHypothesisList hypotheses;
  hypotheses.Add(FstDecoderHypothesis({word}, -1, -2, false, false), false);
  for (const bool knows_points : {true, false}) {
    const auto generator = Create(knows_points);
    // The second round shows that Reset() takes a used generator back to its first offers.
    for (int decode = 0; decode < 2; ++decode) {
      generator->Reset();
      // The syllables that the touches alone give need the frames of the points.
      const std::vector<std::string> first = Compute(generator.get(), hypotheses);
      EXPECT_EQ(absl::StrJoin(first, " "),
                knows_points ? "(zhong:5) 中:5 重:5 (zh:2)" : "(zhong:5) 中:5 重:5");
      // There are six characters in all, three for "zhong" and three for "zh". After the first
      // two, batches of three leave one and then nothing.
      const int more = 3;
      EXPECT_THAT(Compute(generator.get(), hypotheses, more), ElementsAre("钟:5", "之:2", "这:2"));
      EXPECT_THAT(Compute(generator.get(), hypotheses, more), ElementsAre("着:2"));
      EXPECT_THAT(Compute(generator.get(), hypotheses, more), IsEmpty());
    }
  }
}

TEST_F(SyllableSelectionTest, OffersAllOfTheInputWithoutACount) {
  SyllableParams();
  Type("guo");
  const FstDecoderHypothesisList no_hypotheses;
  for (const bool knows_points : {true, false}) {
    const std::vector<std::string> offered = Compute(Create(knows_points).get(), no_hypotheses);
    EXPECT_THAT(offered, testing::IsSupersetOf({"国:0", "过:0"}));
  }
}

TEST_F(SyllableSelectionTest, FollowsAFixedReading) {
  SyllableParams();
  Type("zhongguo");
  const auto generator = Create();
  // With "zh" as the fixed reading its characters come first. "zhong" is offered just as a longer
  // reading, without its characters.
  const FstDecoderHypothesisList fixed({"zh"}, true);
  EXPECT_THAT(Compute(generator.get(), fixed),
              ElementsAre("之:2", "这:2", "着:2", "(zh:2)", "(zhong:5)"));
  // The second decode has an empty list of fixed words, for which nothing is offered.
  generator->Reset();
  EXPECT_THAT(Compute(generator.get(), FstDecoderHypothesisList({}, true)), IsEmpty());
}

TEST_F(SyllableSelectionTest, KeepsCharactersBeforeTheSyllable) {
  params_.set_lm_type(CHAR_LM);
  SyllableParams();
  taps_ = fixtures::Taps("xxguozh");
  const auto generator = Create(false);
  const FstDecoderHypothesisList no_hypotheses;
  const TouchPointRange range(&taps_);
  PartialSelectionRequest request = RequestFor(no_hypotheses);
  request.reading = {"xxguozh", 0};
  request.range = &range;
  const auto offered = generator->ComputePartialSelections(request);
  // Two points for "xx" and three for "guo" make 5, and the "zh" behind them is not counted. 国
  // leads because its label, which the fixture uses as its cost, is 13 against 14 for 过.
  EXPECT_THAT(Describe(offered), ElementsAre("国:5", "过:5"));
  // Two characters, then "guo", then the rest by its cheapest syllable.
  EXPECT_FLOAT_EQ(offered.Best()->lm_score, -(2 * 8 + 13));
  EXPECT_EQ(offered.Best()->second_text, "xxguo");
}

TEST_F(SyllableSelectionTest, TakesTheGeneratorsFromTheParameters) {
  Type("zhongguo");
  params_.set_enable_partial_selection(false);
  EXPECT_EQ(Create(), nullptr);
  params_.set_enable_partial_selection(true);
  params_.set_lm_type(CHAR_LM);
  EXPECT_EQ(Create(), nullptr);
  params_.MutableExtension(PrefixPartialSelectionParams::id);
  EXPECT_NE(Create(), nullptr);
  params_.set_lm_type(WORD_LM);
  SyllableParams();
  // Without a syllable table a generator is still created, but it finds nothing to offer.
  model_.set_syllable_table(nullptr);
  EXPECT_THAT(Compute(Create().get(), FstDecoderHypothesisList()), IsEmpty());
}

TEST(SyllableKeyScorerTest, ScoresTouches) {
  KeyboardLayout letters = fixtures::QwertyLayout();
  const SyllableKeyScorer scorer(letters, 1);
  EXPECT_EQ(scorer.Score('g', 500, 225), 0);
  // This touch is one key width and one key height away from the centre of "g", so both squared
  // distances are 1 and only the weights for a spread of 1 remain.
  EXPECT_NEAR(scorer.Score('g', 600, 375), -1 / 1.6875 - 1 / 1.3408, 1e-4);
  EXPECT_EQ(scorer.Score('5', 500, 225), -1e20f);

  KeyboardLayout nine_keys;
  nine_keys.set_name("9key");
  nine_keys.set_key_width(150);
  nine_keys.set_key_height(90);
  const char* const kRows[] = {"1am", "gjm", "ptw"};
  for (int row = 0; row < 3; ++row) {
    for (int column = 0; column < 3; ++column) {
      // The upper "m" is left out: the scorer keeps the first key of a code, and the "m" it needs
      // is the one beside "j".
      if (row == 0 && column == 2) continue;
      Key* key = nine_keys.add_keys();
      key->set_code(kRows[row][column]);
      key->set_x(100 + 200 * column);
      key->set_y(50 + 100 * row);
    }
  }
  // Centres are 200 apart across and 100 down, so a key reaches 100 and 50 from its centre,
  // whatever the 150 by 90 of the layout say. "j" lies at 300, 150, so x 399 is inside and 401
  // outside.
  const SyllableKeyScorer measured(nine_keys, 1);
  EXPECT_EQ(measured.Score('j', 399, 101), 0);
  EXPECT_EQ(measured.Score('j', 401, 101), -1e20f);
  nine_keys.mutable_keys()->RemoveLast();
  nine_keys.mutable_keys()->RemoveLast();  // without "t" the sizes of the layout count
  // Now the reach is half of 150 and half of 90, that is 75 and 45, and "j" ends at x 375.
  const SyllableKeyScorer unmeasured(nine_keys, 1);
  EXPECT_EQ(unmeasured.Score('j', 374, 106), 0);
  EXPECT_EQ(unmeasured.Score('j', 376, 106), -1e20f);
}

}  // namespace
}  // namespace fst
}  // namespace decoder
}  // namespace keyboard
