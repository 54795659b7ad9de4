#ifndef TESTING_KEYBOARD_CLIENT_H_
#define TESTING_KEYBOARD_CLIENT_H_

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "inputmethod/keyboard/decoder/proto/keyboard-decoder-params.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard.pb.h"
#include "inputmethod/keyboard/decoder/proto/touch-points.pb.h"
#include "testing/text-field.h"

namespace keyboard::decoder {
class Decoders;
namespace crank {
class DispatcherInterface;
}
}  // namespace keyboard::decoder

namespace fixtures {

// What a session for these languages is created from.
keyboard::decoder::KeyboardDecoderParams SessionParams(const std::vector<std::string>& languages);

// What keyboards usually want: corrections, next words, one undo, learning.
keyboard::decoder::KeyboardRuntimeParams UsualRuntimeParams();

// A keyboard application in small: it sends what the host sends, and changes its text field by
// nothing but the replies. Types on QwertyLayout(). Several clients may share an engine, which is
// one of the two below.
template <typename Engine>
class BasicKeyboardClient {
 public:
  using Params = keyboard::decoder::KeyboardRuntimeParams;

  // Sends the layout and these parameters to the current session.
  explicit BasicKeyboardClient(Engine* engine, const Params& params = UsualRuntimeParams());

  bool LoadModel(const std::string& language, const std::string& path);
  // What the user taught the keyboard; the file need not exist.
  bool LoadUserHistory(const std::string& language, const std::string& path);
  void SetParams(const Params& params);
  // Those that the session has now: the keyboard changes them while the user types.
  const Params& sent_params() const { return sent_params_; }

  // Enters a text field with the cursor behind this text.
  void OpenField(std::string_view text = "");
  // The user puts the cursor elsewhere, or selects text.
  void Select(size_t start, size_t end);
  // The application itself changes the text around the cursor: a paste, its own undo.
  void ChangeText(std::string_view before, std::string_view after);
  // Reads the field anew, but no more than the text from `start` to `end`, around the cursor.
  void Parse(bool is_same_field, size_t start = 0, size_t end = std::string::npos);

  // Each of these is followed by a request for suggestions, unless that is switched off.
  void Type(std::string_view text);  // "\b" is a backspace
  void Press(const keyboard::decoder::TouchPoint& touch);
  // `held` counts the repeats of a key that is kept down.
  void Backspace(int held = 0);
  // The session sees the gesture grow, part by part.
  void Gesture(std::string_view keys, int num_parts = 1);
  // These two are false when there is no such suggestion.
  bool Pick(std::string_view suggestion);
  // The user never wants it again.
  bool Forget(std::string_view suggestion);

  void Recapitalize();
  // The finger slid over this text, which ends at the cursor, and lifted.
  void Scrub(std::string_view text);

  void BeginDictation();
  // What will not change is sent once, the rest with each update anew.
  void Dictate(std::string_view final_text, std::string_view pending_text);
  void EndDictation();

  void AbortComposing();

  void Suggest();
  void SuggestMore();  // behind the others
  void set_suggests(bool suggests) { suggests_ = suggests; }

  const keyboard::decoder::TextField& field() const { return field_; }
  std::string text() const { return field_.text(); }
  std::vector<std::string> suggestions() const;
  const std::vector<keyboard::decoder::DecodedCandidate>& candidates() const { return candidates_; }
  keyboard::decoder::ShiftMode shift_mode() const { return shift_mode_; }

  // The session's own view of the text.
  keyboard::decoder::InputContext context() const;
  // Whether it is what the text field shows, or a part of it, and every diff could be applied.
  bool Agrees() const;

  // For requests of one's own.
  keyboard::decoder::DecoderRequestMetadata NextRequest();
  void Apply(const keyboard::decoder::ClientDiff& diff);

 private:
  bool PressSuggestion(std::string_view suggestion, int action);
  // Who glides or picks words wants a space behind "he,". Who taps puts it there himself, and wants
  // none in "google.com".
  void LeaveSpacesToKeyboard(bool leave);
  // Who types "IQ" or "NY" does not mean "IT" or "MY".
  void KeepAbbreviation(bool keep);
  void SendParams();
  void SendDictation(keyboard::decoder::VoiceTranscriptionData::Event event,
                     const std::string& streaming_context);

  Engine* const engine_;
  Params params_;
  Params sent_params_;
  keyboard::decoder::TextField field_;
  std::vector<keyboard::decoder::DecodedCandidate> candidates_;
  keyboard::decoder::ShiftMode shift_mode_ = keyboard::decoder::SHIFT_MODE_OFF;
  int sequence_number_ = 0;
  int64_t time_ = 0;  // in milliseconds
  bool suggests_ = true;
  bool leaves_spaces_ = false;
  bool keeps_abbreviation_ = false;
  bool lost_diff_ = false;
};

using KeyboardClient = BasicKeyboardClient<keyboard::decoder::Decoders>;
// With engines beside the decoder.
using DispatcherClient = BasicKeyboardClient<keyboard::decoder::crank::DispatcherInterface>;

}  // namespace fixtures

#endif  // TESTING_KEYBOARD_CLIENT_H_
