// Times key presses through a whole decoder session, each with its request for suggestions: with
// one language and with two, 50,000 words each, in an empty text field and behind 10,000
// characters. The session learns what is typed.
#include <algorithm>
#include <cstdio>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "absl/strings/str_cat.h"
#include "base/logging.h"
#include "base/timer.h"
#include "inputmethod/keyboard/decoder/bad_word/bad-word-service.h"
#include "inputmethod/keyboard/decoder/base/keyboard-layout.h"
#include "inputmethod/keyboard/decoder/fst/proto/fst-model-params.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/decoder-assembly.h"
#include "inputmethod/keyboard/decoder/runtime5/decoders.h"
#include "testing/files.h"
#include "testing/keyboard-client.h"
#include "testing/keyboard-model.h"
#include "testing/typing.h"

namespace {

using fixtures::KeyboardClient;

// Compares sessions with one and with two languages, each first in an empty field and then behind
// long text. `MakeModel` writes the models once; every round of `main` makes a new session, loads
// one or two of them and passes the client to `Type`, whose times go to `Report`. Within a round
// both runs share the session, so the long-text run starts with what the first one taught it.
constexpr int kNumWords = 50'000;
constexpr int kNumPairs = 100'000;
constexpr int kWordsTyped = 2'000;
constexpr int kWordsInField = 12;
constexpr int kLongText = 10'000;
constexpr float kDeviation = 0.25;  // of a tap from the middle of its key, in keys

// Keeps the word list next to the files made from it, since `Type` draws from the words while the
// session uses the directory. The directory lasts as long as this object.
struct Model {
  std::vector<fixtures::WordCount> words;
  fixtures::TemporaryDirectory directory;
};

std::unique_ptr<Model> MakeModel(int num_words) {
  auto model = std::make_unique<Model>();
  std::vector<fixtures::PairCount> pairs;
  fixtures::GenerateCounts(num_words, kNumPairs, &model->words, &pairs);
  CHECK(fixtures::WriteKeyboardModel(
      fixtures::BuildKeyboardModel(model->words, pairs, {/*literals=*/false, /*user_words=*/true}),
      fixtures::LargeModelParams(), model->directory.path()));
  return model;
}

// Takes the times by value, as it sorts them. They must not be empty. Of 200 times, the median is
// at index 100 and the "99 of 100" figure at index 198.
void Report(const char* name, std::vector<double> times) {
  std::sort(times.begin(), times.end());
  std::printf("%-32s median %6.3f ms   99 of 100 below %6.3f ms   longest %6.3f ms\n", name,
              times[times.size() / 2], times[times.size() * 99 / 100], times.back());
}

// Types words of the first model, a few into each text field.
std::vector<double> Type(const Model& model, const std::string& text_before,
                         KeyboardClient* client) {
  std::vector<double> counts;
  for (const fixtures::WordCount& word : model.words) counts.push_back(word.count);
  std::discrete_distribution<int> choose(counts.begin(), counts.end());
  // The default seed gives every call the same sequence of words, so the runs type the same text.
  std::mt19937 random;
  const keyboard::decoder::KeyboardLayout layout = fixtures::QwertyLayout();
  std::vector<double> times;
  for (int i = 0; i < kWordsTyped; ++i) {
    // With 2,000 words and 12 to a field, 167 fields are opened and the last gets 8 words. Opening
    // a field is not timed.
    if (i % kWordsInField == 0) client->OpenField(text_before);
    // The space is a key press like the others and is timed with them; it also ends the word
    // before the next one starts.
    const std::string word = model.words[choose(random)].word + " ";
    const auto touches =
        keyboard::decoder::SynthesizeNoisyTouchData(word, kDeviation, kDeviation, layout);
    for (const auto& touch : touches.touch_points()) {
      const Timer timer;
      client->Press(touch);
      times.push_back(timer.ElapsedMicroseconds() / 1000.0);
    }
  }
  return times;
}

}  // namespace

int main() {
  // The second model has one word fewer, 49,999. The typed words come from the first model even
  // when both are loaded.
  const std::unique_ptr<Model> models[] = {MakeModel(kNumWords), MakeModel(kNumWords - 1)};
  std::string long_text;
  // Ends with the first word that reaches the limit, so the text is whole words and may be
  // slightly longer than 10,000 characters. The modulo starts the list over if it runs out.
  for (int i = 0; long_text.size() < kLongText; ++i) {
    absl::StrAppend(&long_text, models[0]->words[i % kNumWords].word, " ");
  }
  const std::vector<std::string> languages = {"one", "two"};
  for (size_t num_languages = 1; num_languages <= languages.size(); ++num_languages) {
    keyboard::decoder::Decoders decoders;
    keyboard::decoder::bad_word::BadWordServiceDelegator bad_words;
    CreateDecoderSession(
        fixtures::SessionParams({languages.begin(), languages.begin() + num_languages}), &decoders,
        &bad_words);
    KeyboardClient client(&decoders);
    for (size_t i = 0; i < num_languages; ++i) {
      const std::string& path = models[i]->directory.path();
      CHECK(client.LoadModel(languages[i], path));
      // The number of languages is part of the file name, so the second round does not start with
      // the history of the first: "user1" serves one language, "user2" two, in each model's own
      // directory.
      CHECK(client.LoadUserHistory(languages[i], absl::StrCat(path, "/user", num_languages)));
    }
    const std::string name = num_languages == 1 ? "one language" : "two languages";
    Report(name.c_str(), Type(*models[0], "", &client));
    Report(absl::StrCat(name, ", long text").c_str(), Type(*models[0], long_text, &client));
  }
}
