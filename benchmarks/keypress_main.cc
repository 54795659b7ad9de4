// Times key presses on a model of 50,000 words, as the decoder session handles them: search the new
// touch, propose completions and next keys, list 20 candidates. One thread. Then the same for a
// user with words of his own, and with a small network in place of the keyboard's geometry.
#include <time.h>

#include <algorithm>
#include <cstdio>
#include <fstream>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/base/touch-point-range.h"
#include "testing/keyboard-model.h"
#include "testing/typing.h"
#include "testing/typist.h"

namespace {

using keyboard::decoder::TouchData;
using keyboard::decoder::TouchPointRange;
using keyboard::decoder::fst::FstDecoderHypothesisList;
using keyboard::decoder::fst::FstModel;

// Builds a synthetic vocabulary, writes two models of it to a temporary directory and types
// generated text through three typists in turn: plain, with a taught user model, and with the
// networks. `TypeText` draws words and noisy taps from `TextSource` and calls `TypeKey` once for
// every touch added; `TypeKey` returns a `Press` with three times, which `Report` sorts and sums
// up. The memory figures are differences between readings in `main`, so the order of its steps
// matters. The directory has to live until the second model is loaded near the end.
constexpr int kNumWords = 50000;
constexpr int kNumPairs = 100000;
// A lower bound: `TypeText` looks at it only between texts and finishes the one it has begun.
constexpr int kNumPresses = 20000;
// Must not exceed `kNumWords`, since `TeachLanguage` copies this many words from the front of the
// list without checking its length.
constexpr int kNumUserWords = 13000;
constexpr int kNumUserNgrams = 100000;
constexpr float kDeviation = 25;  // of a tap from the middle of its key, a quarter of the key

// In milliseconds.
struct Press {
  double search, completions, candidates;
  double all() const { return search + completions + candidates; }
};

// Time on the processor, in nanoseconds: others may use it as well.
int64_t Now() {
  // This clock stands still while the thread waits or is preempted. It would also miss work that a
  // call handed to another thread.
  timespec time;
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  // The 64-bit factor keeps the product from overflowing where `time_t` has 32 bits.
  return time.tv_sec * int64_t{1'000'000'000} + time.tv_nsec;
}

double MillisecondsSince(int64_t start) { return (Now() - start) / 1e6; }

// Takes a field of the process status that is given in kB: for "VmRSS:   20480 kB", `stod` skips
// the blanks, stops at the unit and gives 20480, so the result is 20. Without the file or the
// field it is 0.
double Megabytes(const char* name) {
  std::ifstream status("/proc/self/status");
  for (std::string line; std::getline(status, line);) {
    if (line.rfind(name, 0) == 0) return std::stod(line.substr(line.find(':') + 1)) / 1024;
  }
  return 0;
}

// Frequent words are likelier, as in a text.
class TextSource {
 public:
  // Keeps a reference, so the words must outlive the source. The weights stand in the order of the
  // words, which makes a drawn index the index of a word. The generator has its default seed: each
  // source over the same words repeats the same draws, and the runs of `main` can be compared
  // because they get the same words and slips.
  explicit TextSource(const std::vector<fixtures::WordCount>& words) : words_(words) {
    std::vector<double> counts;
    for (const fixtures::WordCount& word : words) counts.push_back(word.count);
    choose_ = std::discrete_distribution<int>(counts.begin(), counts.end());
  }
  const std::string& NextWord() { return words_[choose_(random_)].word; }

  // Moves each tap off its place by independent normal slips in x and y. Only the positions are
  // taken over; `TapsAt` makes new touch data from them.
  TouchData Touches(const std::string& text) {
    TouchData touches = fixtures::Taps(text);
    std::normal_distribution<float> slip(0, kDeviation);
    fixtures::Places places;
    for (const auto& point : touches.touch_points()) {
      places.emplace_back(point.x() + slip(random_), point.y() + slip(random_));
    }
    return fixtures::TapsAt(places);
  }

 private:
  const std::vector<fixtures::WordCount>& words_;
  std::discrete_distribution<int> choose_;
  std::mt19937 random_;
};

// Goes through the three steps of one key press, each with its own clock. The order is fixed: the
// completions are asked for without naming any touches, so they depend on the search just done,
// and they join the result before the candidates are read from it.
Press TypeKey(const TouchPointRange& range, float completion_cost, fixtures::Typist* typist) {
  Press press;
  int64_t start = Now();
  const auto result = typist->decoder().Decode(range, &typist->context(), {});
  press.search = MillisecondsSince(start);

  start = Now();
  const auto predictions = typist->decoder().GetCompletions(nullptr, nullptr, {});
  result->AddCompletions(predictions.completions, completion_cost);
  result->set_next_keys(typist->decoder().GetNextKeys(predictions.next_keys));
  press.completions = MillisecondsSince(start);

  start = Now();
  FstDecoderHypothesisList list;
  // Finalizing belongs to the measured time, as the list is complete only then.
  result->GetResults({}, range, &list);
  list.Finalize();
  press.candidates = MillisecondsSince(start);
  return press;
}

// Two words at a time, since the session keeps searching the last ones.
std::vector<Press> TypeText(const std::vector<fixtures::WordCount>& words, const FstModel& model,
                            fixtures::Typist* typist) {
  TextSource source(words);
  std::vector<Press> presses;
  // The first text follows the start of a sentence; later ones follow the two words typed before
  // them.
  std::string context = "<S>";
  while (presses.size() < kNumPresses) {
    const std::string text = source.NextWord() + " " + source.NextWord();
    const TouchData touches = source.Touches(text);
    typist->SetContext(context);
    // Each range starts at touch 0 and takes in one more, so five touches give five presses over
    // 1, 2, 3, 4 and 5 of them. Starting at 1 avoids an empty range.
    for (int i = 1; i <= touches.touch_points_size(); ++i) {
      presses.push_back(
          TypeKey(TouchPointRange(&touches, 0, i), model.params().tap_completion_cost(), typist));
    }
    context = text;
  }
  return presses;
}

// As much as the user's model holds: words of the language, and what followed them.
void TeachLanguage(const std::vector<fixtures::WordCount>& words,
                   keyboard::decoder::lm::DynamicLm* user_model) {
  const std::vector<fixtures::WordCount> known(words.begin(), words.begin() + kNumUserWords);
  // Each word is counted once without context, so that even words the random text below never
  // draws are in the user's model.
  for (const fixtures::WordCount& word : known) user_model->IncrementNgram(word.word, "", {});
  TextSource source(known);
  std::string context[2] = {"<S>", "<S>"};
  // To count the n-grams takes a walk over all of them.
  for (int i = 0; i % 1000 != 0 || user_model->NumNgrams() < kNumUserNgrams; ++i) {
    const std::string word = source.NextWord();
    user_model->IncrementNgram(word, context[0] + " " + context[1], {});
    // Shifts the context by a word: after "a b", the word "c" leaves "b c". `exchange` hands the
    // old second word to the first place while it stores the new one.
    context[0] = std::exchange(context[1], word);
  }
}

// The directory has the model twice, once with networks as "networks".
void WriteModels(const std::vector<fixtures::WordCount>& words,
                 const std::vector<fixtures::PairCount>& pairs, const std::string& directory) {
  const fixtures::KeyboardModel model = fixtures::BuildKeyboardModel(words, pairs);
  const auto params = fixtures::LargeModelParams();
  CHECK(fixtures::WriteKeyboardModel(model, params, directory));
  // Made from the same model and parameters as the plain one, so the networks are what differs
  // between the two runs.
  CHECK(fixtures::AddNetworks(model, params)->Write(directory + "/networks"));
}

// `part` picks the time to report, and each part is sorted by itself; the medians of the parts
// therefore need not add up to the median of "all". The presses must not be empty. With 20,000 of
// them the median is at index 10,000 and the "99 of 100" figure at 19,800.
template <typename Part>
void Report(const char* name, const std::vector<Press>& presses, const Part& part) {
  std::vector<double> times;
  double sum = 0;
  for (const Press& press : presses) {
    times.push_back(part(press));
    sum += times.back();
  }
  std::sort(times.begin(), times.end());
  std::printf(
      "%-12s median %6.3f ms   99 of 100 below %6.3f ms   longest %6.3f ms   mean %6.3f ms\n", name,
      times[times.size() / 2], times[times.size() * 99 / 100], times.back(), sum / times.size());
}

}  // namespace

int main() {
  std::vector<fixtures::WordCount> words;
  std::vector<fixtures::PairCount> pairs;
  fixtures::GenerateCounts(kNumWords, kNumPairs, &words, &pairs);
  const fixtures::TemporaryDirectory directory;
  WriteModels(words, pairs, directory.path());
  // Clearing alone would keep the capacity. The pairs are no longer needed, and their memory
  // should be gone before the first reading below.
  pairs.clear();
  pairs.shrink_to_fit();

  // Read after the word lists exist, so that they do not count as memory of the model.
  const double before = Megabytes("VmRSS");
  int64_t start = Now();
  const auto model = FstModel::LoadFromDirectory(directory.path());
  CHECK(model != nullptr);
  std::printf("model loaded in %.0f ms\n", MillisecondsSince(start));
  start = Now();
  const auto typist = fixtures::Typist::Create(*model);
  CHECK(typist != nullptr);
  std::printf("decoder made in %.0f ms\n", MillisecondsSince(start));
  const double ready = Megabytes("VmRSS");

  const std::vector<Press> presses = TypeText(words, *model, typist.get());
  std::printf("%zu key presses\n", presses.size());
  Report("all", presses, [](const Press& press) { return press.all(); });
  Report("search", presses, [](const Press& press) { return press.search; });
  Report("completions", presses, [](const Press& press) { return press.completions; });
  Report("candidates", presses, [](const Press& press) { return press.candidates; });
  std::printf("memory: model and decoder %.0f MB, %.0f MB more after typing\n", ready - before,
              Megabytes("VmRSS") - ready);

  // The typist gets only the address of this model, so it is declared first and destroyed last.
  keyboard::decoder::lm::DynamicLm user_model({}, {});
  TeachLanguage(words, &user_model);
  fixtures::Typist::Parts parts;
  parts.user_model = &user_model;
  const auto known_user = fixtures::Typist::Create(*model, std::move(parts));
  CHECK(known_user != nullptr);
  std::printf("for a user with %d words and %d n-grams\n", user_model.NumTerms(),
              user_model.NumNgrams());
  Report("all", TypeText(words, *model, known_user.get()),
         [](const Press& press) { return press.all(); });

  const auto with_networks = FstModel::LoadFromFile(directory.path() + "/networks", "");
  CHECK(with_networks != nullptr);
  const auto neural_typist = fixtures::Typist::Create(*with_networks);
  CHECK(neural_typist != nullptr);
  std::printf("with a network for touches\n");
  const std::vector<Press> neural_presses = TypeText(words, *with_networks, neural_typist.get());
  Report("all", neural_presses, [](const Press& press) { return press.all(); });
  // Completions and candidates are left out here; they still count in "all".
  Report("search", neural_presses, [](const Press& press) { return press.search; });
}
