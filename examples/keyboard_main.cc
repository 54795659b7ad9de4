// Types lines from standard input through a whole decoder session, with one language for each model
// directory, and shows text field and suggestions after each key.

#include <iostream>
#include <string>
#include <vector>

#include "absl/strings/str_cat.h"
#include "inputmethod/keyboard/decoder/bad_word/bad-word-service.h"
#include "inputmethod/keyboard/decoder/runtime5/decoder-assembly.h"
#include "inputmethod/keyboard/decoder/runtime5/decoders.h"
#include "testing/keyboard-client.h"

// Loads each model directory under a made-up language name, "language1", "language2" and so on in
// the order of the arguments, and stops at the first that fails. Each input line gets a new text
// field and is typed key by key; "<" stands for backspace and so cannot be typed itself. After
// every key, one output line shows the field, a tab, and the candidates with their scores, where a
// star marks the one meant as autocorrection. The session lasts for all lines.
int main(int argc, char** argv) {
  if (argc < 2) {
    std::cerr << "usage: keyboard MODEL_DIRECTORY...\n";
    return 2;
  }
  const std::vector<std::string> models(argv + 1, argv + argc);
  std::vector<std::string> languages;
  for (size_t i = 0; i < models.size(); ++i) languages.push_back(absl::StrCat("language", i + 1));

  keyboard::decoder::Decoders decoders;
  keyboard::decoder::bad_word::BadWordServiceDelegator bad_words;
  CreateDecoderSession(fixtures::SessionParams(languages), &decoders, &bad_words);
  fixtures::KeyboardClient client(&decoders);
  for (size_t i = 0; i < models.size(); ++i) {
    if (!client.LoadModel(languages[i], models[i])) return 1;
  }
  for (std::string line; std::getline(std::cin, line);) {
    client.OpenField();
    for (const char key : line) {
      if (key == '<') {
        client.Backspace();
      } else {
        client.Type(std::string(1, key));
      }
      std::cout << client.field().line() << "\t";
      for (const auto& candidate : client.candidates()) {
        std::cout << (candidate.is_autocorrection() ? " *" : " ") << candidate.text() << " "
                  << candidate.score();
      }
      std::cout << "\n";
    }
  }
}
