/*
 * Checks both segmenters on small models whose costs can be added up by hand. MakeLm fills a
 * symbol table and a two-state model together, and ExpectSegments runs each case through Segment
 * and through CanSegment, with and without a cost to fill in.
 */
#include "inputmethod/keyboard/decoder/fst/context/subword-segmenter.h"

#include <fst/vector-fst.h>
#include <gtest/gtest.h>

#include <limits>
#include <string>

namespace keyboard {
namespace decoder {
namespace {

using ::fst::StdArc;

constexpr float kNoCost = std::numeric_limits<float>::max();

struct Case {
  std::string word;
  std::string segments;  // their symbols, with blanks between them
  // kNoCost also means that CanSegment is expected to return false.
  float cost;
};

void ExpectSegments(const ::fst::SymbolTable& symbols, const SubwordSegmenter& segmenter,
                    const std::vector<Case>& cases) {
  for (const Case& c : cases) {
    std::string segments;
    for (const int32_t label : segmenter.Segment(c.word)) {
      segments += (segments.empty() ? "" : " ") + symbols.Find(label);
    }
    EXPECT_EQ(segments, c.segments) << c.word;
    // A value that no case expects, so a cost left unwritten makes the comparison below fail.
    float cost = -1;
    EXPECT_EQ(segmenter.CanSegment(c.word, &cost), c.cost != kNoCost) << c.word;
    EXPECT_EQ(cost, c.cost) << c.word;
    EXPECT_EQ(segmenter.CanSegment(c.word, nullptr), c.cost != kNoCost) << c.word;
  }
}

// A model in which everything follows everything, the i-th symbol at cost i.
::fst::StdVectorFst MakeLm(const std::vector<std::string>& words, ::fst::SymbolTable* symbols) {
  // Takes label 0, so that the words get labels, and thus costs, from 1 on.
  symbols->AddSymbol("<epsilon>", 0);
  ::fst::StdVectorFst lm;
  lm.AddStates(2);
  lm.SetStart(1);
  lm.SetFinal(0, 0.5);
  // The back-off from the start state 1 to the unigram state 0. Its 0.25 is paid only by walks
  // that begin at the start.
  lm.AddArc(1, StdArc(0, 0, 0.25, 0));
  for (const std::string& word : words) {
    const int32_t label = symbols->AddSymbol(word);
    lm.AddArc(0, StdArc(label, label, label, 0));
  }
  return lm;
}

TEST(SubwordSegmenterTest, CutsWordsIntoSegments) {
  ::fst::SymbolTable symbols;
  // The labels are 1 to 4 in this order. "ab" costs 4 as one segment but 1 + 2 = 3 as two, and
  // "abb" costs 1 + 3 + 2 = 6.
  const ::fst::StdVectorFst lm = MakeLm({"B___a", "E___b", "I___b", "S___ab"}, &symbols);
  const BiseSubwordSegmenter segmenter(&symbols, &lm, {});
  // The fewest segments, but the cost of the likeliest ones.
  ExpectSegments(symbols, segmenter,
                 {{"ab", "S___ab", 3},
                  {"abb", "B___a I___b E___b", 6},
                  {"abx", "", kNoCost},
                  {"", "", kNoCost}});
  EXPECT_EQ(SegmentAndAppend(segmenter, "ab", 9), (std::vector<int32_t>{4, 9}));
  EXPECT_EQ(SegmentAndAppend(segmenter, "x", 9), std::vector<int32_t>{9});
}

TEST(SubwordSegmenterTest, SpellsWords) {
  ::fst::SymbolTable symbols;
  const ::fst::StdVectorFst lm = MakeLm({"\x99"
                                         "a",
                                         "\x99é"},
                                        &symbols);
  // Gets label 3 after the arcs were made, so the model has no arc for it.
  symbols.AddSymbol(
      "\x99"
      "b");
  const auto segmenter = MakeSupplementalLexiconSegmenter(&symbols, &lm);
  // The cost of the first word is 0.25 for the back-off, 1 + 2 + 1 for the characters and 0.5 for
  // the final state.
  ExpectSegments(symbols, *segmenter,
                 {{"aéa",
                   "\x99"
                   "a \x99é \x99"
                   "a",
                   4.75},
                  {"ax", "", kNoCost},
                  {"", "", kNoCost}});
  // The characters are known, but not to the language model.
  EXPECT_EQ(segmenter->Segment("ab"), (std::vector<int32_t>{1, 3}));
  EXPECT_FALSE(segmenter->CanSegment("ab", nullptr));
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
