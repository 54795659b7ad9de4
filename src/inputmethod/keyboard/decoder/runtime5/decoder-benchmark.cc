/*
 * Measures how long decodes take while phrases are typed with slightly inaccurate touches. Each
 * touch goes to `Decoders` as a key press followed by a request for suggestions, and only the
 * second is timed. The sequence number from one reply goes into the next request, so the calls
 * form a single chain and cannot be reordered or run in parallel. Times are added up per phrase
 * and over the whole run, and the averages are logged in milliseconds.
 */
#include "inputmethod/keyboard/decoder/runtime5/decoder-benchmark.h"

#include <cstdint>
#include <iterator>

#include "base/logging.h"
#include "base/timer.h"
#include "inputmethod/keyboard/decoder/base/keyboard-layout.h"
#include "inputmethod/keyboard/decoder/runtime5/decoders.h"

namespace keyboard {
namespace decoder {
namespace {

constexpr float kAimDeviation = 0.25;  // in key widths
// Part of the workload: results are comparable only between runs that ask for the same number.
constexpr int kNumCandidates = 20;

// Phrases are typed one after another into the same context with nothing added between them, so
// they bring their own full stop and space. Changing the list changes what is measured, and
// figures from before and after can no longer be compared.
constexpr const char* kPhrases[] = {
    "see you in ten minutes. ",
    "i'm on my way home now. ",
    "what are you doing tonight. ",
    "thanks for the lovely dinner. ",
    "did you get my message. ",
    "let me know when you're free. ",
    "happy birthday to you. ",
    "i can't talk right now. ",
    "where should we meet later. ",
    "the bus is running late again. ",
    "sounds good to me. ",
    "do you need anything from the shop. ",
    "i'll call you after work. ",
    "have a great weekend. ",
    "that was a really nice party. ",
    "are you coming to the game. ",
    "sorry i missed your call. ",
    "how was your first day. ",
    "we should do this more often. ",
    "can you pick up the kids. ",
    "the meeting was moved to friday. ",
    "i forgot my keys again. ",
    "good luck with your exam. ",
    "it's raining cats and dogs here. ",
    "what time does the film start. ",
    "just landed at the airport. ",
    "tell her i said hello. ",
    "i don't know what to cook. ",
    "the dog ate my sandwich. ",
    "could you send me the address. ",
    "my phone is almost empty. ",
    "we are out of milk and bread. ",
    "that's the best news all week. ",
    "please water the plants for me. ",
    "who is bringing the cake. ",
    "i'm stuck in traffic. ",
    "let's have lunch on tuesday. ",
    "the train leaves at noon. ",
    "did you see the game last night. ",
    "i really like your new haircut. ",
    "don't forget your umbrella. ",
    "are we still on for tomorrow. ",
    "the kids are already asleep. ",
    "call me when you get there. ",
    "what a beautiful morning. ",
    "i need a long holiday. ",
    "she said yes to the job. ",
    "your parcel has arrived. ",
    "can i borrow your bike. ",
    "the coffee here is terrible. ",
    "we won the first match. ",
    "i left the book on your desk. ",
    "how do you like the new flat. ",
    "it's too hot to sleep. ",
    "see you at the usual place. ",
    "my sister is getting married. ",
    "the doctor said it's nothing. ",
    "let's take the early flight. ",
    "what's the name of that song. ",
    "i'll bring some wine. ",
    "the shop closes at eight. ",
    "are you feeling any better. ",
    "thank you for your help today. ",
    "we are waiting at the door. ",
    "i've never been to the sea. ",
    "the cat is on the roof again. ",
    "do you want to play tennis. ",
    "the pictures are wonderful. ",
    "i'd rather stay at home. ",
    "who won the quiz last week. ",
    "let me check my calendar. ",
    "the heating is broken again. ",
    "can we talk about it tomorrow. ",
    "she will be back by six. ",
    "have you eaten yet. ",
    "i'm so proud of you. ",
    "the road is closed for repairs. ",
    "what did the teacher say. ",
    "we could walk along the river. ",
    "your mother called twice. ",
    "i think i lost my wallet. ",
    "the new neighbours are friendly. ",
    "how much was the ticket. ",
    "don't wait for me. ",
    "i'll be there as soon as i can. ",
    "the soup needs more salt. ",
    "did anyone feed the fish. ",
    "we arrived safe and sound. ",
    "what would you like to drink. ",
    "the music is far too loud. ",
    "i finished the whole book. ",
    "are the shops open on sunday. ",
    "let's go for a swim. ",
    "he always tells the same joke. ",
    "my boss gave me the day off. ",
    "the view from here is amazing. ",
    "can you hear me now. ",
    "it was good to hear your voice. ",
    "there is snow on the mountains. ",
    "good night and sleep well. ",
};

// The time that decodes took.
struct Latency {
  // A sum of whole microseconds; the division waits until `Average`, so no rounding builds up from
  // decode to decode.
  int64_t microseconds = 0;
  int decodes = 0;

  // Dividing by 1000.0 turns microseconds into milliseconds and makes the arithmetic
  // floating-point: 4500 microseconds in 3 decodes give 1.5. Without decodes this is 0.0 / 0,
  // which is NaN and not a trap.
  double Average() const { return microseconds / 1000.0 / decodes; }
};

// Presses keys and asks for suggestions in turns.
class BenchmarkTypist {
 public:
  // Parsing the input context supplies the first sequence number, without which no key press could
  // be sent. It uses timestamp 0, and the requests after it count up from 1.
  explicit BenchmarkTypist(Decoders* decoders) : decoders_(decoders) {
    ParseInputContextRequest request;
    request.mutable_request_metadata()->set_input_context_timestamp(0);
    sequence_number_ = decoders_->ParseInputContext(request).input_context_sequence_number();
  }

  // Returns the microseconds of the decode.
  int64_t Type(const TouchPoint& touch) {
    KeyPressRequest key_press;
    *key_press.mutable_touch_data()->add_touch_points() = touch;
    FillMetadata(key_press.mutable_request_metadata());
    // Must be stored before the decode request is filled in, which has to name the state after
    // this key press.
    sequence_number_ = decoders_->OnKeyPress(key_press).client_diff().sequence_number();

    // Starts after the key press has returned, so its cost is left out. Building the small decode
    // request is included.
    const Timer timer;
    KeyboardDecoderRequest decode;
    decode.set_num_candidates(kNumCandidates);
    FillMetadata(decode.mutable_request_metadata());
    // Kept for the key press of the next touch.
    sequence_number_ = decoders_->Decode(decode).client_diff().sequence_number();
    return timer.ElapsedMicroseconds();
  }

 private:
  void FillMetadata(DecoderRequestMetadata* metadata) {
    metadata->set_input_context_sequence_number(sequence_number_);
    // Not a clock but a counter, raised before use so that no two requests share a value: the
    // first touch sends 1 and 2, the second 3 and 4.
    metadata->set_input_context_timestamp(++requests_);
  }

  // Not owned; it has to outlive the typist.
  Decoders* const decoders_;
  int sequence_number_;
  int64_t requests_ = 0;
};

}  // namespace

// With `num_phrases` at 0 or below nothing is typed, and the result is NaN.
float RunLatencyBenchmark(Decoders* decoders, int num_phrases) {
  // One typist serves the whole run, so later phrases are decoded with the earlier ones in the
  // context.
  BenchmarkTypist typist(decoders);
  Latency all;
  for (int i = 0; i < num_phrases; ++i) {
    // The index wraps around, so more phrases than the list holds repeat it from the start. The
    // touches of a phrase are made before its first key press, outside the timed part.
    const TouchData touches =
        SynthesizeNoisyTouchData(kPhrases[i % std::size(kPhrases)], kAimDeviation, kAimDeviation,
                                 decoders->GetKeyboardLayout());
    Latency phrase;
    for (const TouchPoint& touch : touches.touch_points()) {
      phrase.microseconds += typist.Type(touch);
      ++phrase.decodes;
    }
    LOG(INFO) << "Phrase Latency: " << static_cast<float>(phrase.Average()) << " ms";
    // Adds up times and counts rather than averages, so that long phrases weigh more: 10 decodes
    // at 2 ms and 30 at 4 ms give 3.5 ms, not 3.
    all.microseconds += phrase.microseconds;
    all.decodes += phrase.decodes;
  }
  const float average = all.Average();
  LOG(INFO) << "Cumulative Latency: " << average << " ms";
  return average;
}

}  // namespace decoder
}  // namespace keyboard
