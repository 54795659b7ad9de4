/*
 * Checks the candidates written for one span and for several by turning their alignment into a
 * short string of groups. Alignment() makes the decoder's words from plain units, and Groups()
 * reads the result back, so one string shows text, grouping and coverage together. One test looks
 * at the raw entries instead, which the string would not show. Gestures have a test of their own
 * because their spans need a source that the context text does not set.
 */
#include "inputmethod/keyboard/decoder/runtime5/candidates/hypothesis-candidates.h"

#include <gtest/gtest.h>

#include <string>
#include <utility>
#include <vector>

#include "inputmethod/keyboard/decoder/runtime5/candidates/candidate-alignment.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "testing/context-text.h"
#include "testing/languages.h"

namespace keyboard {
namespace decoder {
namespace {

// The frames only matter where words are matched to several spans; cases for one span leave them
// at 0.
struct Unit {
  std::string text;
  int start = 0;
  int end = 0;
  bool is_literal = false;
};

std::vector<fst::HypothesisAlignment> Alignment(const std::vector<Unit>& units) {
  std::vector<fst::HypothesisAlignment> alignment;
  for (const Unit& unit : units) {
    alignment.emplace_back();
    alignment.back().text = unit.text;
    alignment.back().start = unit.start;
    alignment.back().end = unit.end;
    alignment.back().is_literal = unit.is_literal;
  }
  return alignment;
}

// Each span group as its text and the number of spans that it covers: "how1| 1|are1".
std::string Groups(const DecodedCandidate& candidate) {
  std::string groups;
  // Goes from one group end to the next, so words and separators inside a group come out as one
  // text.
  for (CandidateAlignmentIterator it(candidate, AlignmentEntry::ALIGNMENT_END); !it.done();
       it.Next()) {
    if (!groups.empty()) groups += '|';
    groups += std::string(it.text()) + std::to_string(it.spans());
  }
  return groups;
}

// Pins the entries as numbers, so a change of the encoding shows up even if writer and reader
// change together. They follow the calls: text and word mark for "a", a boundary, text and a mark
// of 0 for the space, a boundary, the same for "b" as for "a", then the end.
TEST(HypothesisCandidatesTest, KnownEncoding) {
  DecodedCandidate candidate;
  AlignmentToCandidate(Alignment({{"a"}, {"b"}}), " ", &candidate);
  std::vector<std::pair<int, int>> entries;
  for (const auto& entry : candidate.alignment()) entries.emplace_back(entry.kind(), entry.count());
  EXPECT_EQ(entries,
            (std::vector<std::pair<int, int>>{
                {1, 1}, {2, 1}, {0, 0}, {1, 1}, {2, 0}, {0, 0}, {1, 1}, {2, 1}, {4, 1}, {3, 1}}));
  EXPECT_EQ(candidate.text(), "a b");
  EXPECT_TRUE(candidate.is_multi_word());
}

TEST(HypothesisCandidatesTest, OneSpan) {
  const struct {
    std::vector<Unit> units;
    std::string groups;
    bool is_unfinished;
  } kCases[] = {
      {{{"word"}}, "word1", false},
      {{{"wor\u200b"}}, "wor1", true},
      {{{"good"}, {"night"}}, "good night1", false},
      {{{"你"}, {"好"}}, "你好1", false},
  };
  for (const auto& c : kCases) {
    DecodedCandidate candidate;
    AlignmentToCandidate(Alignment(c.units), " ", &candidate);
    EXPECT_EQ(Groups(candidate), c.groups);
    EXPECT_EQ(candidate.ends_with_word_piece(), c.is_unfinished) << c.groups;

    fst::FstDecoderHypothesis hypothesis;  // the same without alignment
    // The text has lost its mark by now, so it is put back for the second way to find it.
    hypothesis.text = candidate.text() + (c.is_unfinished ? "\u200b" : "");
    DecodedCandidate same;
    HypothesisToCandidate(hypothesis, " ", &same);
    // Splitting the text at spaces gives the same group as joining the words did. "你好" has no
    // space and goes through as one piece.
    EXPECT_EQ(Groups(same), c.groups);
  }
}

TEST(HypothesisCandidatesTest, SeveralSpans) {
  // Each -1 belongs to a separator, which has no frames. The numbers in `groups` add up to the
  // number of spans: "keyboard3| 1|is1" covers all five. In the last case no span has an end, so
  // the word finds none and the candidate stays empty.
  const struct {
    std::string_view context;
    std::vector<int> span_ends;
    std::vector<Unit> units;
    std::string groups;
  } kCases[] = {
      {"teh| |[car^]", {7, -1, 12}, {{"the", 0, 7}, {"car", 7, 12}}, "the1| 1|car1"},
      {"Teh| |[car^]", {7, -1, 12}, {{"the", 0, 7}, {"car", 7, 12}}, "The1| 1|car1"},
      // A word for several spans, alone and with another one behind it.
      {"key| |[board^]", {7, -1, 16}, {{"keyboard", 0, 16}}, "keyboard3"},
      {"key| |board| |[is^]",
       {7, -1, 18, -1, 21},
       {{"keyboard", 0, 18}, {"is", 18, 21}},
       "keyboard3| 1|is1"},
      {"a| |key| |[board^]",
       {3, -1, 10, -1, 19},
       {{"a", 0, 3}, {"keyboard", 3, 19}},
       "a1| 1|keyboard3"},
      // Several words for one span.
      {"so| |[howare^]",
       {5, -1, 16},
       {{"so", 0, 5}, {"how", 5, 10}, {"are", 10, 16}},
       "so1| 1|how are1"},
      // A letter of one frame.
      {"how| |[a^]", {7, -1, 8}, {{"how", 0, 7}, {"a", 7, 8, true}}, "how1| 1|a1"},
      // No word may lie where no span ends.
      {"how| |[a^]", {-1, -1, -1}, {{"how", 0, 7}}, ""},
  };
  const DecodingContext decoding_context;
  const auto language = MakeLanguageUtils(&decoding_context, LanguageParams("en"));
  for (const auto& c : kCases) {
    DecodedCandidate candidate;
    // Starts at span 0, so the words in front of the composing region are replaced too. That is
    // how "Teh" can hand its capital to "the".
    StreamingSpanCandidate(Alignment(c.units), ContextOf(c.context), 0, c.span_ends, " ", *language,
                           &candidate);
    EXPECT_EQ(Groups(candidate), c.groups) << c.context;
  }
}

// No separator stands between the two spans, so the builder adds one as a group of 0 spans, and 1
// + 0 + 1 still gives the two spans.
TEST(HypothesisCandidatesTest, GesturesGetTheSpaceThatNobodyTyped) {
  const DecodingContext decoding_context;
  const auto language = MakeLanguageUtils(&decoding_context, LanguageParams("en"));
  InputContext context = ContextOf("hello|[^]");
  context.mutable_spans(1)->set_source(TextSpan::GESTURE);
  const std::pair<std::vector<Unit>, const char*> kCases[] = {
      {{{"hello", 0, 20}, {"world", 20, 40}}, "hello1| 0|world1"},
      {{{"hello", 0, 20}, {"how", 20, 30}, {"are", 30, 40}}, "hello1| 0|how are1"}};
  for (const auto& [units, groups] : kCases) {
    DecodedCandidate candidate;
    StreamingSpanCandidate(Alignment(units), context, 0, {20, 40}, " ", *language, &candidate);
    EXPECT_EQ(Groups(candidate), groups);
  }
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
