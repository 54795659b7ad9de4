// Times the key presses of a line on the decoder alone, each with its request for suggestions. The
// host's `Benchmark` types the same line through Java and with engines beside the decoder.

#include <algorithm>
#include <cstdio>
#include <string>
#include <vector>

#include "base/timer.h"
#include "inputmethod/keyboard/decoder/bad_word/bad-word-service.h"
#include "inputmethod/keyboard/decoder/runtime5/decoder-assembly.h"
#include "inputmethod/keyboard/decoder/runtime5/decoders.h"
#include "testing/keyboard-client.h"

int main(int argc, char** argv) {
  if (argc != 2) {
    std::fprintf(stderr, "usage: line_benchmark MODEL_DIRECTORY\n");
    return 2;
  }
  keyboard::decoder::Decoders decoders;
  keyboard::decoder::bad_word::BadWordServiceDelegator bad_words;
  CreateDecoderSession(fixtures::SessionParams({"en"}), &decoders, &bad_words);
  fixtures::KeyboardClient client(&decoders);
  if (!client.LoadModel("en", argv[1])) return 1;

  std::vector<double> times;
  for (int i = 0; i < 100; ++i) {
    client.OpenField();
    for (const char key : std::string("thanks for the pizza see you tomorrow at the party ")) {
      const Timer timer;
      client.Type(std::string(1, key));
      times.push_back(timer.ElapsedMicroseconds() / 1000.0);
    }
  }
  std::sort(times.begin(), times.end());
  std::printf("%-32s median %6.3f ms   99 of 100 below %6.3f ms   longest %6.3f ms\n",
              "the decoder alone", times[times.size() / 2], times[times.size() * 99 / 100],
              times.back());
}
