// Times key presses that only change the text, without decoding, with more and more text on both
// sides of the cursor.
#include <algorithm>
#include <cstdio>
#include <string>
#include <vector>

#include "absl/strings/str_cat.h"
#include "base/timer.h"
#include "inputmethod/keyboard/decoder/bad_word/bad-word-service.h"
#include "inputmethod/keyboard/decoder/runtime5/decoder-assembly.h"
#include "inputmethod/keyboard/decoder/runtime5/decoders.h"
#include "testing/keyboard-client.h"

namespace {

constexpr int kNumPresses = 300;

std::string Text(size_t length) {
  std::string text;
  while (text.size() < length) absl::StrAppend(&text, "So it goes on, word by word. ");
  return text;
}

// In milliseconds; the first presses cut the text that the session keeps.
std::vector<double> Type(fixtures::KeyboardClient* client) {
  constexpr std::string_view kText = "typing is fast, ";
  std::vector<double> times;
  for (int i = 0; i < kNumPresses; ++i) {
    const Timer timer;
    client->Type(kText.substr(i % kText.size(), 1));
    times.push_back(timer.ElapsedMicroseconds() / 1000.0);
  }
  return times;
}

}  // namespace

int main() {
  keyboard::decoder::Decoders decoders;
  keyboard::decoder::bad_word::BadWordServiceDelegator bad_words;
  CreateDecoderSession(fixtures::SessionParams({"en"}), &decoders, &bad_words);
  fixtures::KeyboardClient client(&decoders);
  client.set_suggests(false);
  for (const size_t length : {40, 10'000, 100'000}) {
    const std::string text = Text(length);
    client.OpenField(text + text);
    client.Select(text.size(), text.size());
    std::vector<double> times = Type(&client);
    const double first = times.front();
    std::sort(times.begin(), times.end());
    std::printf(
        "%6zu characters on each side: first %7.3f ms   median %7.3f ms   longest %7.3f ms\n",
        length, first, times[times.size() / 2], times.back());
  }
}
