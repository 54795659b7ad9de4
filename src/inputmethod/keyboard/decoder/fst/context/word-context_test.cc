/*
 * Checks how contexts for models of words, of characters and of word segments turn the text before
 * the cursor into labels. Tables of cases go through ExpectLabels, which feeds the texts one after
 * another to a single context and compares its labels, spelled out by Join, and its sentence-start
 * flag. The models are tiny and built in place, so that an expected choice can be checked by
 * adding up a few costs. The segment tests also look into the lattice and at two ways to pick a
 * path through it.
 */
#include "inputmethod/keyboard/decoder/fst/context/word-context.h"

#include <gtest/gtest.h>

#include <chrono>
#include <memory>
#include <string>
#include <vector>

#include "inputmethod/keyboard/decoder/fst/proto/fst-model-params.pb.h"
#include "testing/keyboard-model.h"

namespace keyboard {
namespace decoder {
namespace fst {
namespace {

using ::fst::StdArc;

// The symbols in `labels` are separated by single spaces; an empty string expects no labels at
// all.
struct Case {
  std::string text;
  bool at_sentence_start;
  std::string labels;  // their symbols
};

std::string Join(const ::fst::SymbolTable& symbols, const std::vector<int32_t>& labels) {
  std::string text;
  for (const int32_t label : labels) text += (text.empty() ? "" : " ") + symbols.Find(label);
  return text;
}

void ExpectLabels(const ::fst::SymbolTable& symbols, const std::vector<Case>& cases,
                  WordContextInterface* context) {
  // The context is not made anew for each case, so the order matters: a case also fails when
  // something of the text before it lingers.
  for (const Case& c : cases) {
    context->SetText(c.text);
    EXPECT_EQ(Join(symbols, context->labels()), c.labels) << c.text;
    EXPECT_EQ(context->at_sentence_start(), c.at_sentence_start) << c.text;
  }
}

TEST(LmWordContextTest, FindsTheWordsBeforeTheCursor) {
  // The higher number is the likelier word: after "<S>", "good" (12) beats "Good" (3), while "May"
  // (9) beats "may" (2).
  const fixtures::KeyboardModel model = fixtures::BuildKeyboardModel(
      {{"good", 25}, {"Good", 5}, {"May", 9}, {"may", 5}, {"night", 12}},
      {{"<S>", "good", 12}, {"<S>", "Good", 3}, {"<S>", "May", 9}, {"<S>", "may", 2}});
  LmWordContext context(&model.word_symbols, *model.lm, nullptr);
  // Only a capital at the start is open to doubt: "Good" turns into "good" there, but stays as the
  // second word. A small "may" stays although "May" is likelier. "NIGHT" has no symbol and falls
  // back to "night". A word unknown in either form cuts off all before it, the sentence start
  // included, hence false for "<S> xyz".
  ExpectLabels(model.word_symbols,
               {
                   {"good night", false, "good night"},
                   {"<S>", true, ""},
                   {"may <S>  Good night ", true, "good night"},  // the likelier way to begin
                   {"<S> May Good", true, "May Good"},
                   {"<S> may NIGHT", true, "may night"},
                   {"<S> good xyz night", false, "night"},
                   {"<S> xyz", false, ""},
                   {"", false, ""},
               },
               &context);
}

// A model in which everything may follow everything; the start state leads there.
::fst::StdVectorFst MakeLm(const std::vector<float>& costs) {
  ::fst::StdVectorFst lm;
  lm.AddStates(2);
  lm.SetStart(1);
  lm.SetFinal(0);
  lm.SetFinal(1);
  lm.AddArc(1, StdArc(0, 0, 0.25, 0));
  // Label 0 is epsilon, so the cost at index i belongs to label i + 1, which is the symbol at
  // index i in MakeSymbols.
  for (size_t i = 0; i < costs.size(); ++i) lm.AddArc(0, StdArc(i + 1, i + 1, costs[i], 0));
  return lm;
}

::fst::SymbolTable MakeSymbols(const std::vector<std::string>& symbols) {
  ::fst::SymbolTable table;
  // Epsilon has to come first to get 0. The others then count up from 1 in the given order, which
  // makes "_" label 4 in the test below.
  table.AddSymbol("<epsilon>", 0);
  for (const std::string& symbol : symbols) table.AddSymbol(symbol);
  return table;
}

TEST(CharLmWordContextTest, SpellsTheWords) {
  const ::fst::SymbolTable symbols = MakeSymbols({"a", "é", "A", "_"});
  ::fst::StdVectorFst lm = MakeLm({1, 1, 1, 1});
  // The epsilon arc of start state 1 leads to state 0.
  EXPECT_EQ(FindBackOffOfStart(lm), 0);
  CharLmWordContext context(&symbols, lm, 4, nullptr);
  // Each word is closed by "_", the label 4 given above. As "x" has no symbol, "<S> a x é" keeps
  // only what follows it and no longer counts as a sentence start.
  ExpectLabels(symbols,
               {
                   {"aé A", false, "a é _ A _"},
                   {"a É", false, "a _ é _"},  // the capital is unknown
                   {"<S> a x é", false, "é _"},
                   {"<S> a", true, "a _"},
               },
               &context);

  // Where a sentence rather begins with the small letter, so does the context.
  lm.DeleteArcs(1);
  lm.AddArc(1, StdArc(0, 0, 0.25, 0));
  // From the start, "a" now costs 0.5, but "A" has to back off and costs 0.25 + 1 = 1.25. The
  // second "A" is not at the start and keeps its capital.
  lm.AddArc(1, StdArc(1, 1, 0.5, 0));
  CharLmWordContext starting(&symbols, lm, 4, nullptr);
  ExpectLabels(symbols, {{"<S> A A", true, "a _ A _"}}, &starting);
}

class BiseSubwordContextTest : public testing::Test {
 protected:
  // The costs follow the order of the symbols: S___ab costs 9, B___ab 5 and the other segments 1
  // each.
  BiseSubwordContextTest()
      : symbols_(MakeSymbols({"S___ab", "B___a", "E___b", "I___b", "E___c", "S___a", "B___ab"})),
        lm_(MakeLm({9, 1, 1, 1, 1, 1, 5})) {}

  // Hands over params_ as they are now, so a test has to change them before it calls this.
  std::unique_ptr<BiseSubwordContext> Make(BiseSubwordContext::Mode mode) {
    return std::make_unique<BiseSubwordContext>(mode, &symbols_, &lm_, params_, nullptr);
  }

  const ::fst::SymbolTable symbols_;
  const ::fst::StdVectorFst lm_;
  FstModelParams params_;
};

TEST_F(BiseSubwordContextTest, CutsWordsInTheLikeliestWay) {
  // "ab" is cut in two because 1 + 1 is less than the 9 of S___ab.
  ExpectLabels(symbols_,
               {
                   {"ab", false, "B___a E___b"},
                   {"<S> ab a", true, "B___a E___b S___a"},
                   {"abc\u200b", false, "B___a I___b E___c"},
                   {"AB a", false, "B___a E___b S___a"},  // only the first word
                   {"a AB a", false, "S___a S___a"},
                   {"axb a", false, "B___a E___b S___a"},  // leaps over the "x"
                   {"\u200b a", false, "S___a"},
                   {"x", false, ""},
                   {"", false, ""},
               },
               Make(BiseSubwordContext::Mode::kContext).get());

  // After characters without segments, too, both ways to write one lead on from the same place.
  const ::fst::SymbolTable symbols = MakeSymbols({"S___ab", "B___x", "E___B", "E___b"});
  BiseSubwordContext leaping(BiseSubwordContext::Mode::kContext, &symbols, &lm_, params_, nullptr);
  leaping.SetText("x?B");
  // Must hold before the arcs of states 1 and 2 are counted. State 1 lies behind "x" and the
  // skipped "?"; E___B and E___b both leave from it.
  ASSERT_EQ(leaping.lattice().NumStates(), 3);
  EXPECT_EQ(leaping.lattice().NumArcs(1), 2u);
  EXPECT_EQ(leaping.lattice().NumArcs(2), 0u);

  params_.set_bise_context_window(1);
  const auto context = Make(BiseSubwordContext::Mode::kContext);
  // S___ab would span both characters and be a third arc; with a window of 1 only the chain of
  // B___a and E___b is left.
  context->SetText("ab");
  EXPECT_EQ(context->lattice().NumStates(), 3);
  EXPECT_EQ(::fst::CountArcs(context->lattice()), 2u);
}

TEST_F(BiseSubwordContextTest, TakesLongWords) {
  params_.set_bise_context_window(4);
  const auto context = Make(BiseSubwordContext::Mode::kContext);
  const auto start = std::chrono::steady_clock::now();
  // Work that grew with the square of the length would take some 250 billion steps here, far too
  // many for the limit.
  context->SetText(std::string(500000, 'b'));
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(15));
}

TEST_F(BiseSubwordContextTest, IsStrictForSegmenters) {
  const auto context = Make(BiseSubwordContext::Mode::kStrict);
  // The likeliest path has the lowest sum, the other the fewest segments: "abc" costs 1 + 1 + 1 =
  // 3 in three segments, but 5 + 1 = 6 as B___ab E___c. The 0.25 for leaving the start state is
  // not part of the cost.
  const struct {
    std::string word, likeliest, fewest;
    float cost;
  } kCases[] = {
      {"ab", "B___a E___b", "S___ab", 2},
      {"abc", "B___a I___b E___c", "B___ab E___c", 3},
      {"a", "S___a", "S___a", 1},
  };
  ::fst::StdVectorFst lattice;
  std::vector<int32_t> labels;
  for (const auto& c : kCases) {
    context->BuildLattice({c.word}, &lattice);
    float cost;
    context->ShortestLmPath(lattice, &labels, &cost);
    EXPECT_EQ(Join(symbols_, labels), c.likeliest);
    EXPECT_EQ(cost, c.cost);
    context->FewestSegmentsPath(lattice, &labels);
    EXPECT_EQ(Join(symbols_, labels), c.fewest);
  }
  // Unlike a context, a segmenter must not leap over "x": a word that cannot be covered whole
  // gives no path. The lattice is reused, so nothing of the word before may remain in it.
  for (const std::string word : {"abx", "xab", "axb", "x", ""}) {
    context->BuildLattice({word}, &lattice);
    EXPECT_LT(lattice.NumStates(), 2) << word;
  }
}

}  // namespace
}  // namespace fst
}  // namespace decoder
}  // namespace keyboard
