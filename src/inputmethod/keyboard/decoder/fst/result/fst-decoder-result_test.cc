#include "inputmethod/keyboard/decoder/fst/result/fst-decoder-result.h"

#include <gtest/gtest.h>

#include <string>

#include "absl/strings/str_cat.h"
#include "absl/strings/str_join.h"
#include "i18n/utf8/keyboard_text.h"
#include "inputmethod/keyboard/decoder/base/touch-point-range.h"

namespace keyboard {
namespace decoder {
namespace fst {
namespace {

using ::fst::StdLatticeArc;
using ::fst::StdLatticeWeight;
using Lattice = FstDecoderResult::Lattice;
using speech_decoder::keyboard::WordCompletion;

// Proposes "first" and, when asked for more, that many texts.
class FakePartialSelections : public PartialSelectionGeneratorInterface {
 public:
  FstDecoderHypothesisList ComputePartialSelections(
      const PartialSelectionRequest& request) override {
    FstDecoderHypothesisList list;
    if (!request.num_more) {
      EXPECT_TRUE(is_reset);
      list.Add(Make(absl::StrCat("first after ", request.hypotheses->hypotheses().size())), false);
    }
    for (int i = 0; i < request.num_more.value_or(0); ++i) {
      list.Add(Make(absl::StrCat(request.reading.first, i)), false);
    }
    is_reset = false;
    return list;
  }
  void Reset() override { is_reset = true; }
  bool HasMorePartialSelections() const override { return true; }

  bool is_reset = false;

 private:
  static FstDecoderHypothesis Make(const std::string& text) {
    HypothesisAlignment word;
    word.text = text;
    return FstDecoderHypothesis({word}, -100, 0, true, false);
  }
};

// Takes the paths as they are, and puts an arc behind the end that belongs to no word.
class FakeTransform : public ResultTransformInterface {
 public:
  void TransformLattice(const Lattice& lattice, MutableLattice* out) const override {
    *out = lattice;
  }
  void TransformPath(const Lattice& path, MutableLattice* out) const override {
    *out = path;
    const int last = out->NumStates() - 1;
    out->AddArc(last, StdLatticeArc(1, 1, StdLatticeWeight::One(), out->AddState()));
  }
};

class FstDecoderResultTest : public testing::Test {
 protected:
  FstDecoderResultTest() {
    keys_.AddSymbol("<eps>", 0);
    for (const char* word : {"<epsilon>", "a", "b", "c"}) words_.AddSymbol(word);
  }

  // "a b" costs 3, "a c" costs 4 and "a" 10. Two arcs lead back.
  static Lattice SmallLattice() {
    Lattice lattice;
    lattice.AddStates(4);
    lattice.SetStart(0);
    const auto add = [&lattice](int from, int label, float cost, int to) {
      lattice.AddArc(from, StdLatticeArc(label + 10, label, StdLatticeWeight(cost, 1), to));
    };
    add(0, 1, 0, 1);
    add(1, 2, 0, 2);
    add(1, 3, 1, 2);
    add(2, 1, 0, 1);
    add(2, 3, 0, 2);
    lattice.SetFinal(1, StdLatticeWeight(9, 0));
    lattice.SetFinal(2, StdLatticeWeight(0, 1));
    return lattice;
  }

  static WordCompletion Completion(int label, float cost) {
    WordCompletion completion;
    completion.path.push_back({0, label, 1, 5, cost, 0});
    completion.input_cost = cost;
    return completion;
  }

  FstDecoderResult MakeResult(bool swap_word_texts = false) {
    return FstDecoderResult(words_, &generator_, nullptr, &partial_selections_, swap_word_texts);
  }

  // As "text score" with "+" for what continues, best first.
  std::string Results(FstDecoderResultInterface* result, int n_results, int max_paths,
                      bool best_completion_only = false, bool with_partial_selections = false) {
    ResultOptions options;
    options.max_results = n_results;
    options.max_paths = max_paths;
    options.lm_offset = 0.5;
    options.with_partial_selections = with_partial_selections;
    options.best_completion_only = best_completion_only;
    FstDecoderHypothesisList list;
    result->GetResults(options, TouchPointRange(&touches_), &list);
    list.Finalize();
    return Describe(list);
  }

  static std::string Describe(const FstDecoderHypothesisList& list) {
    return absl::StrJoin(list.hypotheses(), ", ",
                         [](std::string* out, const FstDecoderHypothesis& hypothesis) {
                           absl::StrAppend(out, RemoveZeroWidthSpaces(hypothesis.text),
                                           hypothesis.continues ? "+ " : " ", hypothesis.score());
                           EXPECT_EQ(hypothesis.decoder_index, hypothesis.score() <= -100 ? 0 : 3);
                         });
  }

  const TouchData touches_;
  ::fst::SymbolTable keys_;
  ::fst::SymbolTable words_;
  const LiteralSymbols literals_{keys_, words_};
  ResultWordGenerator generator_{words_, &literals_, nullptr, FstModelParams(), nullptr, nullptr};
  FakePartialSelections partial_selections_;
};

TEST_F(FstDecoderResultTest, ReadsTheBestPathsOfALatticeWithCycles) {
  FstDecoderResult result = MakeResult();
  result.SetDecoderIndex(3);
  EXPECT_EQ(Results(&result, 5, 5), "");
  EXPECT_TRUE(result.BestPathLabels().empty());
  result.SetLattice(SmallLattice());
  EXPECT_EQ(Results(&result, 5, 5), "a b -3.5, a c -4.5, a -10.5");
  EXPECT_EQ(Results(&result, 2, 5), "a b -3.5, a c -4.5");
  EXPECT_EQ(Results(&result, 5, 1), "a b -3.5");
  EXPECT_EQ(result.BestPathLabels(), (std::vector<int32_t>{11, 12}));
  EXPECT_EQ(result.best_path()->size(), 2u);
}

TEST_F(FstDecoderResultTest, AddsCompletions) {
  FstDecoderResult result = MakeResult();
  result.SetDecoderIndex(3);
  result.AddCompletions({Completion(2, 4), Completion(3, 2), WordCompletion()}, 8);
  EXPECT_EQ(Results(&result, 5, 5), "c+ -10.5, b+ -12.5");
  EXPECT_EQ(Results(&result, 5, 5, /*best_completion_only=*/true), "c+ -10.5");
  result.SetLattice(SmallLattice());
  EXPECT_EQ(Results(&result, 1, 5), "a b -3.5, c+ -10.5, b+ -12.5");
  EXPECT_EQ(Results(&result, 1, 5, /*best_completion_only=*/true), "a b -3.5");

  const FakeTransform transform;
  FstDecoderResult transformed(words_, &generator_, &transform, nullptr, false);
  transformed.SetDecoderIndex(3);
  transformed.AddCompletions({Completion(2, 4)}, 0);
  EXPECT_EQ(Results(&transformed, 5, 5), "b+ -4.5");
}

TEST_F(FstDecoderResultTest, AddsPartialSelections) {
  FstDecoderResult result = MakeResult();
  result.SetDecoderIndex(3);
  result.SetLattice(SmallLattice());
  EXPECT_EQ(Results(&result, 1, 5, false, /*with_partial_selections=*/true),
            "a b -3.5, first after 1 -100");
  FstDecoderHypothesisList more;
  result.GetPartialSelections(2, {"more", 0}, TouchPointRange(&touches_), {}, &more);
  EXPECT_EQ(Describe(more), "more0 -100, more1 -100");
}

TEST_F(FstDecoderResultTest, ExchangesTexts) {
  FstDecoderResult result = MakeResult(/*swap_word_texts=*/true);
  result.SetLattice(SmallLattice());
  FstDecoderHypothesisList list;
  result.GetResults({}, TouchPointRange(&touches_), &list);
  ASSERT_FALSE(list.hypotheses().empty());
  EXPECT_EQ(list.hypotheses()[0].second_text, "a b");
}

TEST_F(FstDecoderResultTest, HandsOutPredictions) {
  NextWordPredictionResult result;
  result.SetDecoderIndex(3);
  result.SetPredictions({{"b\uE000", 1}, {"a", 2}});
  EXPECT_EQ(Results(&result, 0, 0), "b -1, a -2");
}

}  // namespace
}  // namespace fst
}  // namespace decoder
}  // namespace keyboard
