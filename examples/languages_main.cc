// Makes a model from word lists and names the language of every line it reads.
#include <unistd.h>

#include <fstream>
#include <iostream>
#include <map>
#include <string>
#include <vector>

#include "absl/strings/str_split.h"
#include "base/files.h"
#include "inputmethod/keyboard/langid/language-identifier-wrapper.h"
#include "testing/lang-id-model.h"

namespace {

using keyboard::langid::LanguageIdentifierWrapper;

// Trains a language identifier on word lists, writes it to a file, loads that file again and uses
// it for two things: `TryPassages` scores it on labelled passages, then `main` labels standard
// input. Both go through `Identify`. Loading from the written file means that the scores hold for
// the model as stored. Scores and messages go to standard error, which leaves standard output to
// the labelled lines.
constexpr char kUsage[] =
    "usage: languages DIR MODEL\n"
    "\n"
    "DIR    holds words/LANGUAGE.txt, a word a line and the most frequent first, and "
    "passages.tsv,\n"
    "       lines of language<TAB>text to try the model on\n"
    "MODEL  the model file to write\n";

// The likeliest languages with their shares.
keyboard::decoder::LanguageIdentificationResponse Identify(
    const LanguageIdentifierWrapper& identifier, const std::string& text) {
  keyboard::decoder::LanguageIdentificationRequest request;
  request.set_text(text);
  return identifier.IdentifyLanguages(request);
}

// Tells how many passages get their language, by the number of their words.
void TryPassages(const LanguageIdentifierWrapper& identifier, const std::string& path) {
  // Passages that got their language, and all passages, for one number of words.
  struct Count {
    int right = 0;
    int all = 0;
  };
  // Ordered by the number of words, so the report runs from short passages to long ones.
  std::map<size_t, Count> counts;
  std::ifstream file(path);
  for (std::string line; std::getline(file, line);) {
    // Splits at the first tab only, so the text may hold more of them: "en", tab, "a", tab, "b"
    // gives "en" and the rest as one text. Lines without a tab are skipped and do not count.
    const std::vector<std::string> fields = absl::StrSplit(line, absl::MaxSplits('\t', 1));
    if (fields.size() != 2) continue;
    // Counts the pieces between single spaces; two spaces in a row add an empty word, so "one
    // two" counts as three.
    const std::vector<std::string> words = absl::StrSplit(fields[1], ' ');
    const auto response = Identify(identifier, fields[1]);
    Count& count = counts[words.size()];
    ++count.all;
    // Only the likeliest language counts, and `found` is tested before the first entry is read.
    if (response.found() && response.languages(0) == fields[0]) ++count.right;
  }
  for (const auto& [words, count] : counts) {
    std::cerr << "passages of " << words << " words: " << count.right << " of " << count.all
              << " right\n";
  }
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 3) {
    std::cerr << kUsage;
    return 2;
  }
  const std::string folder = argv[1];
  const std::string path = argv[2];
  const std::vector<fixtures::LanguageWords> languages = fixtures::ReadLanguages(folder);
  if (languages.empty()) {
    std::cerr << folder << "/words: no word lists\n";
    return 1;
  }
  // `kNone` means that no step of writing the file failed.
  if (ReplaceFile(path, fixtures::TrainLangIdModel(languages)) != FileStep::kNone) {
    std::cerr << path << ": cannot be written\n";
    return 1;
  }
  LanguageIdentifierWrapper identifier(LanguageIdentifierWrapper::kVaskModel);
  identifier.LoadModel(path);
  TryPassages(identifier, folder + "/passages.tsv");

  // The prompt appears only when someone types at a terminal, not when input is piped in.
  if (isatty(STDIN_FILENO)) std::cerr << "Type something in one of these languages:\n";
  for (std::string line; std::getline(std::cin, line);) {
    const auto response = Identify(identifier, line);
    if (!response.found()) std::cout << "?";
    for (int i = 0; i < response.languages_size(); ++i) {
      std::cout << (i == 0 ? "" : " ") << response.languages(i);
    }
    // `endl` flushes, so each line is answered before the next is read.
    std::cout << "\t" << line << std::endl;
  }
}
