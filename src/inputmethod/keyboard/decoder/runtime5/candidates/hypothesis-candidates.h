#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_CANDIDATES_HYPOTHESIS_CANDIDATES_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_CANDIDATES_HYPOTHESIS_CANDIDATES_H_

#include <optional>
#include <string_view>
#include <vector>

#include "absl/types/span.h"
#include "inputmethod/keyboard/decoder/fst/result/fst-decoder-hypothesis.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"

namespace keyboard {
namespace decoder {

class LanguageUtilsInterface;

// Turns what a decoder proposes into candidates: writes their texts, and what of the input they
// cover, to a new `candidate`.
//
// `separator` stands between two words and may be empty. Words in Chinese letters have none. The
// mark at the end of an unfinished word goes, and the candidate says so instead.

// The words of a hypothesis, each with the decoder's frames that it spans.
using WordUnits = absl::Span<const fst::HypothesisAlignment>;

// For hypotheses that only have a text, such as next words.
void HypothesisToCandidate(const fst::FstDecoderHypothesis& hypothesis, std::string_view separator,
                           DecodedCandidate* candidate);

// All words cover the same span.
void AlignmentToCandidate(WordUnits units, std::string_view separator, DecodedCandidate* candidate);

// Which spans of the input each word covers.
struct UnitSpans {
  struct Range {
    int first = -1;
    int last = -1;
  };
  std::vector<Range> of_unit;
  std::vector<int> num_units;  // of each span
};

// `span_ends` holds the frame at which each span ends, -1 for one without frames of its own, which
// no word covers alone. Nothing when a word has no span.
std::optional<UnitSpans> MapAlignmentToSpans(WordUnits units, absl::Span<const int> span_ends);

// The words replace the spans from `start` to the end of the composing region; `span_ends` is about
// these. A word takes over the capital of the text that it replaces. The candidate stays empty when
// a word has no span.
void StreamingSpanCandidate(WordUnits units, const InputContext& context, int start,
                            absl::Span<const int> span_ends, std::string_view separator,
                            const LanguageUtilsInterface& language_utils,
                            DecodedCandidate* candidate);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_CANDIDATES_HYPOTHESIS_CANDIDATES_H_
