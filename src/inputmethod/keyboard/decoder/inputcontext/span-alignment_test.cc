/*
 * Tests the alignment of span rows in two ways: with a few cases written out by hand, and with
 * many small random rows compared against a direct search. The direct search tries each permitted
 * shift and compares all pairs that lie side by side, which is slow but easy to check by eye. A
 * change to the matching of cut spans has to be made in both the aligner and the `match` lambda.
 */
#include "inputmethod/keyboard/decoder/inputcontext/span-alignment.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <string>

#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "testing/context-text.h"

namespace keyboard {
namespace decoder {
namespace {

// The view consists of pointers to spans, so the tests keep each context in a variable while its
// view is in use.
SpanView All(const InputContext& context) { return SpansBetween(context, 0, context.spans_size()); }

TEST(SpanAlignmentTest, FindsTheEarlierText) {
  // Spaces are spans, too: "a| |b| |c" has five, and "b| |c" is found at index 2. With "x| |a| |b"
  // the pattern begins two spans before the text, so it needs the left overhang and gives a
  // `pattern_start` of 2. In "a|a|a|b" the first try fails at the third span and the next one
  // fits.
  const struct {
    const char *text, *pattern;
    SpanOverhang overhang;
    int length, text_start, pattern_start;
  } kCases[] = {
      {"a| |b| |c", "b| |c", {}, 3, 2, 0},
      {"a| |b| |c", "b| |d", {}, 0, 0, 0},
      {"a| |b| |c", "x| |a| |b", {}, 0, 0, 0},
      {"a| |b| |c", "x| |a| |b", {true, false}, 3, 0, 2},
      {"a| |b| |c", "b| |c| |d", {false, true}, 3, 2, 0},
      {"a|a|a|b", "a|a|b", {}, 3, 1, 0},
      {"a| |b", "a| |b", {true, true}, 3, 0, 0},
  };
  for (const auto& c : kCases) {
    const InputContext text = ContextOf(c.text), pattern = ContextOf(c.pattern);
    const SpanAlignment found = AlignSpanSequences(All(text), All(pattern), c.overhang);
    EXPECT_EQ(found.length, c.length) << c.text << " and " << c.pattern;
    EXPECT_EQ(found.text_start, c.text_start) << c.text << " and " << c.pattern;
    EXPECT_EQ(found.pattern_start, c.pattern_start) << c.text << " and " << c.pattern;
  }
}

// Whatever is found matches pair by pair, and something is found when a plain search finds it.
TEST(SpanAlignmentTest, AgreesWithPlainSearch) {
  std::mt19937 random(1);
  const auto random_context = [&](int size) {
    // These texts start and end like one another, so cut spans often match in part: "aba" ends
    // with "ba" and starts with "ab".
    static constexpr const char* kTexts[] = {"a", "ba", "ab", "aba", " "};
    InputContext context;
    for (int i = 0; i < size; ++i) context.add_spans()->set_text(kTexts[random() % 5]);
    context.mutable_spans(0)->set_at_cut_edge(random() % 2);
    context.mutable_spans(size - 1)->set_at_cut_edge(random() % 2);
    return context;
  };
  const auto starts = [](const std::string& a, const std::string& b) { return a.find(b) == 0; };
  const auto ends = [](const std::string& a, const std::string& b) {
    return a.size() >= b.size() && a.compare(a.size() - b.size(), b.size(), b) == 0;
  };
  // A cut span at index 0 has lost its front, so its end is compared; at another index its start
  // is. Two spans cut on opposite sides must be equal.
  const auto match = [&](const TextSpan& t, int u, const TextSpan& q, int v) {
    const std::string &a = t.text(), &b = q.text();
    if (!t.at_cut_edge() && !q.at_cut_edge()) return a == b;
    if (!t.at_cut_edge()) return v == 0 ? ends(a, b) : starts(a, b);
    if (!q.at_cut_edge()) return u == 0 ? ends(b, a) : starts(b, a);
    if ((u == 0) != (v == 0)) return a == b;
    return u == 0 ? ends(a, b) || ends(b, a) : starts(a, b) || starts(b, a);
  };
  int found_some = 0;
  for (int i = 0; i < 20000; ++i) {
    const int size = 1 + random() % 6;
    const InputContext text = random_context(size);
    // Never longer than the text, as the function requires.
    const InputContext pattern = random_context(1 + random() % size);
    const SpanOverhang overhang = {random() % 2 == 0, random() % 2 == 0};
    bool expected = false;
    // With 5 spans of text and 3 of pattern, the shifts run from -2 to 4 with both overhangs and
    // from 0 to 2 with none. Each leaves at least one pair to compare.
    const int first = overhang.left ? 1 - pattern.spans_size() : 0;
    const int last = overhang.right ? size - 1 : size - pattern.spans_size();
    for (int shift = first; shift <= last; ++shift) {
      bool all = true;
      for (int u = std::max(shift, 0); u < size && u - shift < pattern.spans_size(); ++u) {
        all = all && match(text.spans(u), u, pattern.spans(u - shift), u - shift);
      }
      expected = expected || all;
    }
    const SpanAlignment found = AlignSpanSequences(All(text), All(pattern), overhang);
    // Only whether something is found is compared, as several shifts can fit; the loop below then
    // checks the pairs of the one chosen.
    ASSERT_EQ(found.length > 0, expected) << LineOf(text) << " and " << LineOf(pattern);
    for (int k = 0; k < found.length; ++k) {
      const int u = found.text_start + k, v = found.pattern_start + k;
      ASSERT_TRUE(match(text.spans(u), u, pattern.spans(v), v));
    }
    found_some += expected;
  }
  // Guards against a run in which hardly any row fits and the comparison proves little.
  EXPECT_GT(found_some, 1000);
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
