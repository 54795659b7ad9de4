/*
 * Builds one candidate of three pieces and checks the walk over it, the cutting of it and its
 * behaviour with wrong counts. The expected units are written down once in text order, and the
 * backward walk is reversed before it is compared, so both directions must agree on the texts and
 * on the sums before them.
 */
#include "inputmethod/keyboard/decoder/runtime5/candidates/candidate-alignment.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <string>
#include <vector>

namespace keyboard {
namespace decoder {
namespace {

// "how are", the second word for two spans, and a space that nobody typed between them.
DecodedCandidate HowAre() {
  DecodedCandidate candidate;
  CandidateAlignmentBuilder builder(&candidate);
  builder.AddBoundary();  // nothing to part yet
  builder.AddText("how");
  builder.MarkWord(1);
  builder.MarkLiteral(1);
  builder.EndGroup(1);
  builder.AddBoundary();
  builder.AddBoundary();
  builder.AddText(" ");
  // The entry is there although its count is 0. That makes the space a unit of its own among
  // words, while the sum of words stays 1 up to "are".
  builder.MarkWord(0);
  builder.EndGroup(0);
  builder.AddBoundary();
  builder.AddText("are");
  builder.MarkWord(1);
  builder.EndGroup(2);
  builder.AddBoundary();
  builder.Finish();
  return candidate;
}

std::vector<std::string> Units(const DecodedCandidate& candidate, AlignmentEntry::Kind kind,
                               CandidateAlignmentIterator::Direction direction) {
  std::vector<std::string> units;
  for (CandidateAlignmentIterator it(candidate, kind, direction); !it.done(); it.Next()) {
    // Joins the text with the sum of the same kind before it, so "are@2" says that two group ends
    // precede "are".
    units.push_back(std::string(it.text()) + "@" + std::to_string(it.count_before(kind)));
  }
  return units;
}

TEST(CandidateAlignmentTest, WalksTheSameUnitsInBothDirections) {
  const struct {
    AlignmentEntry::Kind kind;
    std::vector<std::string> units;
  } kCases[] = {
      {AlignmentEntry::ALIGNMENT_END, {"how@0", " @1", "are@2"}},
      {AlignmentEntry::ALIGNMENT_WORD, {"how@0", " @1", "are@1"}},
      {AlignmentEntry::ALIGNMENT_LITERAL, {"how@0", " are@1"}},  // the rest is a unit, too
  };
  const DecodedCandidate candidate = HowAre();
  EXPECT_EQ(candidate.text(), "how are");
  for (const auto& c : kCases) {
    EXPECT_EQ(Units(candidate, c.kind, CandidateAlignmentIterator::kForward), c.units);
    std::vector<std::string> backward =
        Units(candidate, c.kind, CandidateAlignmentIterator::kBackward);
    std::reverse(backward.begin(), backward.end());
    EXPECT_EQ(backward, c.units);
  }
  EXPECT_TRUE(
      Units({}, AlignmentEntry::ALIGNMENT_END, CandidateAlignmentIterator::kBackward).empty());
}

TEST(CandidateAlignmentTest, CutsTheCandidate) {
  DecodedCandidate candidate = HowAre();
  candidate.set_score(-3);
  CandidateAlignmentIterator it(candidate, AlignmentEntry::ALIGNMENT_END);
  EXPECT_TRUE(it.IsSingleWord());
  it.Next();
  EXPECT_FALSE(it.IsSingleWord());
  DecodedCandidate unit;
  it.SliceUnit(&unit);
  // Writes into the candidate being walked, so `unit` is cut first and the iterator is not used
  // afterwards.
  it.SliceFromUnit(&candidate);
  EXPECT_EQ(unit.text(), " ");
  EXPECT_EQ(unit.alignment_size(), 4);
  EXPECT_EQ(candidate.text(), " are");
  // The space has 4 entries, the boundary is 1 and "are" has 4.
  EXPECT_EQ(candidate.alignment_size(), 9);
  EXPECT_EQ(candidate.score(), -3);
}

TEST(CandidateAlignmentTest, EndsWithTheTextWhenCountsAreWrong) {
  DecodedCandidate candidate = HowAre();
  candidate.mutable_alignment(0)->set_count(100);
  CandidateAlignmentIterator it(candidate, AlignmentEntry::ALIGNMENT_END);
  // A count of 100 reaches to the end of the 7 bytes, and the next unit then starts at 7 with
  // nothing left.
  EXPECT_EQ(it.text(), "how are");
  it.Next();
  EXPECT_EQ(it.text(), "");

  for (auto& entry : *candidate.mutable_alignment()) entry.set_count(INT32_MAX);
  const CandidateAlignmentIterator last(candidate, AlignmentEntry::ALIGNMENT_END,
                                        CandidateAlignmentIterator::kBackward);
  // Each of the three counts is clamped to 65536, so 131072 remain before the last unit.
  // Unclamped, the sum would overflow an int.
  EXPECT_GT(last.count_before(AlignmentEntry::ALIGNMENT_SPANS), 0);
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
