#include "inputmethod/keyboard/decoder/inputcontext/span-alignment.h"

#include <algorithm>
#include <string>
#include <vector>

#include "absl/strings/match.h"
#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"

namespace keyboard {
namespace decoder {
namespace {

// For each place in `spans`, how many spans from there on have the same texts as the start of
// `pattern`. (The Z algorithm, over both in a row: a stretch already known to equal the start tells
// the answers inside it.)
std::vector<int> CommonRuns(SpanView spans, SpanView pattern) {
  const int pattern_size = static_cast<int>(pattern.size());
  const int size = pattern_size + static_cast<int>(spans.size());
  const auto text = [&](int i) -> const std::string& {
    return (i < pattern_size ? pattern[i] : spans[i - pattern_size])->text();
  };
  std::vector<int> runs(size, 0);
  int start = 0, end = 0;  // the stretch that reaches farthest
  for (int i = 1; i < size; ++i) {
    int run = i < end ? std::min(end - i, runs[i - start]) : 0;
    while (i + run < size && text(run) == text(i + run)) ++run;
    runs[i] = run;
    if (i + run > end) {
      start = i;
      end = i + run;
    }
  }
  runs.erase(runs.begin(), runs.begin() + pattern_size);
  for (int& run : runs) run = std::min(run, pattern_size);
  return runs;
}

// Of a cut span only the inner end is known.
bool SpansMatch(const TextSpan& a, bool a_is_first, const TextSpan& b, bool b_is_first) {
  const auto ends_or_starts = [](const std::string& whole, const std::string& part, bool ends) {
    return ends ? absl::EndsWith(whole, part) : absl::StartsWith(whole, part);
  };
  if (a.at_cut_edge() && b.at_cut_edge()) {
    if (a_is_first != b_is_first) return a.text() == b.text();
    return ends_or_starts(a.text(), b.text(), a_is_first) ||
           ends_or_starts(b.text(), a.text(), a_is_first);
  }
  if (a.at_cut_edge()) return ends_or_starts(b.text(), a.text(), a_is_first);
  if (b.at_cut_edge()) return ends_or_starts(a.text(), b.text(), b_is_first);
  return a.text() == b.text();
}

int CountCharacters(SpanView spans) {
  int count = 0;
  for (const TextSpan* span : spans) count += TextSpanCharLength(*span);
  return count;
}

class Aligner {
 public:
  Aligner(SpanView text, SpanView pattern)
      : text_(text),
        pattern_(pattern),
        inner_runs_(CommonRuns(text, pattern.subspan(std::min<size_t>(1, pattern.size())))),
        overhang_runs_(CommonRuns(pattern, text.subspan(std::min<size_t>(1, text.size())))) {}

  // The spans that lie side by side when the pattern starts at `shift` all match.
  SpanAlignment AlignAt(int shift) const {
    SpanAlignment alignment;
    alignment.text_start = std::max(shift, 0);
    alignment.pattern_start = std::max(-shift, 0);
    const int length = static_cast<int>(
        std::min(text_.size() - alignment.text_start, pattern_.size() - alignment.pattern_start));
    const bool fits = Matches(alignment, 0) && Matches(alignment, length - 1) &&
                      (length <= 2 || InnerRun(alignment) >= length - 2);
    if (fits) alignment.length = length;
    return alignment;
  }

 private:
  bool Matches(const SpanAlignment& alignment, int i) const {
    const int text = alignment.text_start + i;
    const int pattern = alignment.pattern_start + i;
    return SpansMatch(*text_[text], text == 0, *pattern_[pattern], pattern == 0);
  }

  // Equal spans from the second pair on.
  int InnerRun(const SpanAlignment& alignment) const {
    return alignment.pattern_start == 0 ? inner_runs_[alignment.text_start + 1]
                                        : overhang_runs_[alignment.pattern_start + 1];
  }

  const SpanView text_;
  const SpanView pattern_;
  const std::vector<int> inner_runs_;     // places in the text, for the pattern's second span
  const std::vector<int> overhang_runs_;  // places in the pattern, for the text's second span
};

}  // namespace

SpanAlignment AlignSpanSequences(SpanView text, SpanView pattern, SpanOverhang overhang) {
  SpanAlignment best;
  if (text.empty() || pattern.empty()) return best;
  const Aligner aligner(text, pattern);
  const int text_size = static_cast<int>(text.size());
  const int pattern_size = static_cast<int>(pattern.size());
  int covered = 0;
  if (overhang.left) {
    int characters = 0;  // of the text's spans that the pattern reaches
    for (int shift = 1 - pattern_size; shift < 0; ++shift) {
      characters += TextSpanCharLength(*text[pattern_size + shift - 1]);
      const SpanAlignment alignment = aligner.AlignAt(shift);
      if (alignment.length > 0 && characters > covered) {
        best = alignment;
        covered = characters;
      }
    }
  }
  const int last_shift = overhang.right ? text_size - 1 : text_size - pattern_size;
  for (int shift = 0; shift <= last_shift; ++shift) {
    const SpanAlignment alignment = aligner.AlignAt(shift);
    if (alignment.length == 0) continue;
    return CountCharacters(text.subspan(shift)) > covered ? alignment : best;
  }
  return best;
}

}  // namespace decoder
}  // namespace keyboard
