// A keyboard for `sentences.py`. Each line of standard input is something that its user does; the
// answer is a line with the text and the suggestions, between tabs.
#include <iostream>
#include <string>
#include <vector>

#include "absl/strings/numbers.h"
#include "absl/strings/str_split.h"
#include "inputmethod/keyboard/decoder/bad_word/bad-word-service.h"
#include "inputmethod/keyboard/decoder/lm/dynamic/dynamic-lm-wrapper.h"
#include "inputmethod/keyboard/decoder/proto/language-model-descriptor.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/decoder-assembly.h"
#include "inputmethod/keyboard/decoder/runtime5/decoders.h"
#include "testing/files.h"
#include "testing/keyboard-client.h"

namespace {

// Plays a keyboard user on command: `main` reads an action, `Do` carries it out on the client, and
// the client's text and visible candidates go back as one line. The exchange is in lockstep, one
// answer for each action, and the first action that fails ends the program without an answer.
// "forget" is handled in `main`, because it acts on the user history that is described there and
// not on the client.
constexpr char kUsage[] =
    "usage: sentences_benchmark MODEL\n"
    "\n"
    "open           an empty text field\n"
    "tap X Y CHAR   a key; X and Y are -1 for one that the layout does not have\n"
    "pick TEXT      a suggestion\n"
    "learn TEXT     words and phrases of the user's, from what he typed before\n"
    "forget         all that the keyboard has learnt\n"
    "\n"
    "The fields of a line stand between tabs.\n";

keyboard::decoder::KeyboardRuntimeParams Params() {
  auto params = fixtures::UsualRuntimeParams();
  params.set_auto_capitalization(true);
  params.set_caps_mode(keyboard::decoder::KeyboardRuntimeParams::CAPS_MODE_SENTENCES);
  return params;
}

// Types the text into a field of its own, with correction off so that the words stay as given. The
// closing space ends the last word. Suggestions are asked for once, after all the text, instead of
// after each key. Opening another field leaves the text behind, and the usual parameters must come
// back last, or later taps would go uncorrected.
void Learn(const std::string& text, fixtures::KeyboardClient* client) {
  auto params = Params();
  params.set_auto_correction(false);
  client->SetParams(params);
  client->OpenField();
  client->set_suggests(false);  // it takes less time
  client->Type(text + " ");
  client->set_suggests(true);
  client->Suggest();
  client->OpenField();
  client->SetParams(Params());
}

// Returns false for an unknown action, a wrong number of fields or a suggestion that cannot be
// picked. A text with a tab in it is refused too, as it splits into more fields than expected.
// `action[0]` exists even for an empty line, which splits into one empty string.
bool Do(const std::vector<std::string>& action, fixtures::KeyboardClient* client) {
  if (action[0] == "open") {
    client->OpenField();
    return true;
  }
  if (action[0] == "pick" && action.size() == 2) return client->Pick(action[1]);
  if (action[0] == "learn" && action.size() == 2) {
    Learn(action[1], client);
    return true;
  }
  float x, y;
  // The order of the tests matters: the fields are counted before they are read, and past this
  // point both numbers are parsed and the key is exactly one byte.
  if (action[0] != "tap" || action.size() != 4 || !absl::SimpleAtof(action[1], &x) ||
      !absl::SimpleAtof(action[2], &y) || action[3].size() != 1) {
    return false;
  }
  keyboard::decoder::TouchPoint touch;
  touch.set_x(x);
  touch.set_y(y);
  touch.set_tapped_code(action[3][0]);
  client->Press(touch);
  return true;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 2) {
    std::cerr << kUsage;
    return 2;
  }
  keyboard::decoder::Decoders decoders;
  keyboard::decoder::bad_word::BadWordServiceDelegator bad_words;
  CreateDecoderSession(fixtures::SessionParams({"en"}), &decoders, &bad_words);
  fixtures::KeyboardClient client(&decoders, Params());
  // A new directory for each run, so that nothing learnt in an earlier run can affect this one.
  const fixtures::TemporaryDirectory user;
  keyboard::decoder::LanguageModelDescriptor history;
  history.set_file_path(user.path() + "/history");
  if (!client.LoadModel("en", argv[1]) || !client.LoadUserHistory("en", history.file_path())) {
    return 1;
  }

  for (std::string line; std::getline(std::cin, line);) {
    if (line == "forget") {
      keyboard::decoder::lm::DynamicLmWrapper().Clear(history);
    } else if (!Do(absl::StrSplit(line, '\t'), &client)) {
      std::cerr << "cannot be done: " << line << "\n";
      return 1;
    }
    std::cout << client.text();
    for (const auto& candidate : client.candidates()) {
      // Hidden candidates are left out entirely, without an empty field in their place.
      if (!candidate.hide_from_strip()) std::cout << '\t' << candidate.text();
    }
    std::cout << std::endl;  // the script waits for it
  }
}
