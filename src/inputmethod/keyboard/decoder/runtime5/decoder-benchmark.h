#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_DECODER_BENCHMARK_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_DECODER_BENCHMARK_H_

namespace keyboard {
namespace decoder {

class Decoders;

// Types phrases into the current session, as people do, and measures how long a decode takes on
// average, in milliseconds. Not a number when nothing could be typed.
float RunLatencyBenchmark(Decoders* decoders, int num_phrases);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_DECODER_BENCHMARK_H_
