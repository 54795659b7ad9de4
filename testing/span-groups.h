#ifndef TESTING_SPAN_GROUPS_H_
#define TESTING_SPAN_GROUPS_H_

#include <string>
#include <vector>

#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/candidates/candidate-alignment.h"

namespace keyboard {
namespace decoder {

// A word or separator of a candidate, and how many spans of the text it stands for.
struct SpanGroup {
  SpanGroup(const char* text, int spans = 1, bool literal = false)
      : text(text), spans(spans), literal(literal) {}

  std::string text;
  int spans;
  bool literal;
};

inline DecodedCandidate CandidateOf(const std::vector<SpanGroup>& groups) {
  DecodedCandidate candidate;
  CandidateAlignmentBuilder builder(&candidate);
  for (const SpanGroup& group : groups) {
    builder.AddBoundary();
    builder.AddText(group.text);
    builder.MarkWord(group.text != " ");
    if (group.literal) builder.MarkLiteral(1);
    builder.EndGroup(group.spans);
  }
  builder.Finish();
  return candidate;
}

}  // namespace decoder
}  // namespace keyboard

#endif  // TESTING_SPAN_GROUPS_H_
