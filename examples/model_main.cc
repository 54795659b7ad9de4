// Makes a keyboard model from counted words and pairs of words.
#include <cerrno>
#include <cmath>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <optional>
#include <string>
#include <system_error>
#include <vector>

#include "absl/strings/match.h"
#include "absl/strings/numbers.h"
#include "absl/strings/str_split.h"
#include "inputmethod/keyboard/decoder/fst/model/fst-model.h"
#include "testing/keyboard-model.h"

namespace {

constexpr char kUsage[] =
    "usage: model [--literals] [--user-words] [--defaults] [--networks] WORDS PAIRS MODEL\n"
    "\n"
    "WORDS  lines of word<TAB>count; words are made of letters of any alphabet, \"'\" and \"-\"\n"
    "PAIRS  lines of word<TAB>word<TAB>count; the first word is <S> for a sentence start\n"
    "MODEL  the model directory to write; with --networks, the file\n"
    "\n"
    "--literals    also keep letters as typed that are no word\n"
    "--user-words  leave room for words that the user adds\n"
    "--defaults    keep the engine's own beam and costs of touches, which suit small "
    "vocabularies\n"
    "--networks    write a single file with small networks for touches, phrases and punctuation\n"
    "              marks; with --literals, the first one reads taps alone\n";

// `words` has one entry for a line of WORDS and two for a line of PAIRS. `count` has no value
// until ReadLines parses it.
struct Line {
  std::vector<std::string> words;
  double count;
};

// Lines of `num_words` words and a count. Reports all bad lines; nothing when there is one.
std::optional<std::vector<Line>> ReadLines(const std::string& path, size_t num_words) {
  std::ifstream file(path);
  if (!file) {
    std::cerr << path << ": " << std::strerror(errno) << "\n";
    return std::nullopt;
  }
  const std::string expected = num_words == 1 ? "word<TAB>count" : "word<TAB>word<TAB>count";
  std::vector<Line> lines;
  bool good = true;
  int number = 0;
  for (std::string text; std::getline(file, text);) {
    // The increment is the left side of the &&, so blank lines are counted too and the number in a
    // message is the one an editor shows.
    if (++number == 1 && absl::StartsWith(text, "\xEF\xBB\xBF")) text.erase(0, 3);  // UTF-8's mark
    // getline takes off only the line feed. A blank line that ends in CR LF would otherwise still
    // hold one character and be reported for its number of fields.
    if (!text.empty() && text.back() == '\r') text.pop_back();
    if (text.empty()) continue;
    // Empty fields are kept, so a word, two tabs and a count make three fields, which is one too
    // many for a line of WORDS.
    std::vector<std::string> fields = absl::StrSplit(text, '\t');
    Line line;
    const char* problem = nullptr;
    // The count is parsed only when the number of fields is right. SimpleAtod also takes "inf" and
    // "nan", and NaN is not below 0, so it needs isfinite to turn them away.
    if (fields.size() != num_words + 1) {
      problem = "wrong number of fields";
    } else if (!absl::SimpleAtod(fields.back(), &line.count) || !std::isfinite(line.count) ||
               line.count < 0) {
      problem = "the count is no number from 0 up";
    }
    if (problem != nullptr) {
      std::cerr << path << ":" << number << ": " << problem << ": expected " << expected << "\n";
      good = false;
      continue;
    }
    // Without the count exactly `num_words` fields are left. main relies on this when it takes
    // words[0] and words[1] unchecked.
    fields.pop_back();
    line.words = std::move(fields);
    lines.push_back(std::move(line));
  }
  // A read error ends the loop just as the end of the file does. Without this check the lines read
  // so far would pass for the whole file.
  if (file.bad()) {
    std::cerr << path << ": cannot be read\n";
    return std::nullopt;
  }
  if (!good) return std::nullopt;
  return lines;
}

}  // namespace

int main(int argc, char** argv) {
  std::vector<std::string> arguments;
  fixtures::ModelExtras extras;
  bool with_networks = false;
  bool with_defaults = false;
  for (int i = 1; i < argc; ++i) {
    const std::string argument = argv[i];
    if (argument == "--literals") {
      extras.literals = true;
    } else if (argument == "--user-words") {
      extras.user_words = true;
    } else if (argument == "--defaults") {
      with_defaults = true;
    } else if (argument == "--networks") {
      with_networks = true;
    } else {
      // An unknown option lands here too: together with the three paths it makes four arguments,
      // which brings up the usage.
      arguments.push_back(argument);
    }
  }
  // An empty folder is the root of the file system.
  if (arguments.size() != 3 || arguments[0][0] == '-' || arguments[2].empty()) {
    std::cerr << kUsage;
    return 2;
  }
  // Both files are read before either result is looked at, so one run reports the bad lines of
  // both.
  const auto word_lines = ReadLines(arguments[0], 1);
  const auto pair_lines = ReadLines(arguments[1], 2);
  if (!word_lines || !pair_lines) return 1;

  std::vector<fixtures::WordCount> words;
  for (const Line& line : *word_lines) words.push_back({line.words[0], line.count});
  std::vector<fixtures::PairCount> pairs;
  for (const Line& line : *pair_lines) pairs.push_back({line.words[0], line.words[1], line.count});

  // With --defaults the extras do not shape the parameters, but they still go into
  // BuildKeyboardModel below.
  const auto params =
      with_defaults ? fixtures::SmallModelParams() : fixtures::LargeModelParams(extras);
  const fixtures::KeyboardModel model = fixtures::BuildKeyboardModel(words, pairs, extras);
  // The arcs that leave state 0 are taken as the number of words, here and in the closing message.
  if (model.lm->NumArcs(0) == 0) {
    std::cerr << arguments[0] << ": no word that is made of letters and has a count\n";
    return 1;
  }
  std::error_code error;
  if (with_networks) std::filesystem::remove(arguments[2], error);  // it may be in use
  const bool written = with_networks ? fixtures::AddNetworks(model, params)->Write(arguments[2])
                                     : fixtures::WriteKeyboardModel(model, params, arguments[2]);
  if (!written) return 1;
  std::cerr << arguments[2] << ": " << model.lm->NumArcs(0) << " words";
  // With 1000 lines of WORDS and 990 arcs, 10 lines are reported as left out.
  const size_t left_out = words.size() - model.lm->NumArcs(0);
  if (left_out > 0) {
    std::cerr << "; " << left_out
              << " lines left out: seen before, without a count, or not made of letters";
  }
  std::cerr << "\n";
}
