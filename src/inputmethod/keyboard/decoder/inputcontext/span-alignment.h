#ifndef INPUTMETHOD_KEYBOARD_DECODER_INPUTCONTEXT_SPAN_ALIGNMENT_H_
#define INPUTMETHOD_KEYBOARD_DECODER_INPUTCONTEXT_SPAN_ALIGNMENT_H_

#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"

namespace keyboard {
namespace decoder {

// Spans that stand side by side in two texts.
struct SpanAlignment {
  int length = 0;  // 0 when the texts don't fit together
  int text_start = 0;
  int pattern_start = 0;
};

struct SpanOverhang {
  bool left = false;   // the pattern may begin before the text
  bool right = false;  // it may go on behind it
};

// Finds a row of spans, the pattern, in another one of at least its length. A first or last span
// that was cut (`at_cut_edge`) only has to end or to start like the other. Takes linear time.
SpanAlignment AlignSpanSequences(SpanView text, SpanView pattern, SpanOverhang overhang);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_INPUTCONTEXT_SPAN_ALIGNMENT_H_
