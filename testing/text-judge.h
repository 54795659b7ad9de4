#ifndef TESTING_TEXT_JUDGE_H_
#define TESTING_TEXT_JUDGE_H_

#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "inputmethod/keyboard/decoder/base/caser.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "testing/text-field.h"

namespace fixtures {

// What is typed in a language.
struct Keys {
  std::vector<std::string> letters;
  std::vector<std::string> marks;              // what stands between words
  std::string extra;                           // a letter that only corrections write
  std::vector<std::string> spaced_marks = {};  // those with a blank before them
  bool has_spaces = true;                      // between words
};

std::vector<std::string> Languages();
const Keys& KeysOf(std::string_view language);
const std::vector<std::string>& Emoji();

// Where a cursor can stand: not within an emoji, nor before a joiner.
std::vector<size_t> CursorPlaces(std::string_view text);

// The text of a field.
struct Text {
  Text() = default;
  Text(std::string before, std::string selected, std::string after)
      : before(std::move(before)), selected(std::move(selected)), after(std::move(after)) {}
  explicit Text(const keyboard::decoder::TextField& field)
      : Text(field.text_before_cursor(), field.selected, field.text_after_cursor()) {}

  std::string all() const { return before + selected + after; }
  std::string line() const;

  std::string before, selected, after;  // the cursor
};

// Knows what a text field rightly holds after each thing that its user does, to the blank and the
// capital: what a plain editor would hold, and what a session may do by itself beyond that. This
// follows from the settings, and from where each character came from.
//
// It wants a session whose corrections only append the extra letter. With another one, it lets the
// last words change. With `joins_words`, one word can be offered for two, where a blank was a slip.
class TextJudge {
 public:
  using Settings = keyboard::decoder::KeyboardRuntimeParams;

  // `settings` may change, and must outlive the judge.
  TextJudge(const std::vector<std::string>& languages, const Settings* settings,
            bool knows_corrections, bool joins_words);

  // Each returns what is wrong with the text `now`, or nothing.
  std::string Exactly(const Text& expected, const Text& now);
  std::string AfterKey(const Text& old, const std::string& key, const Text& now);
  std::string AfterBackspace(const Text& old, int held, const Text& now);
  // All from `start` to the cursor was deleted.
  std::string AfterScrub(const Text& old, size_t start, const Text& now);
  // A gesture, which can become any word where `word` is empty.
  std::string AfterGesture(const Text& old, const std::string& word, const Text& now);
  // The word before the cursor is finished, or the one around it selected, for dictated text to
  // replace it.
  std::string AfterWordEnd(const Text& old, const Text& now);
  std::string AfterDictation(const Text& old, const std::vector<std::string>& words,
                             const Text& now);
  std::string AfterPick(const Text& old, const keyboard::decoder::DecodedCandidate& candidate,
                        const Text& now);
  // The application changed it. The session may take any part for one that it has known before.
  std::string AfterForeignText(const Text& expected, const Text& now);
  std::string AfterNewCapitals(const Text& old, const Text& now);

  // They are for what the host shows as unfinished.
  void NoteSuggestions(const keyboard::decoder::TextField& field, bool with_old_ones = false);

 private:
  // What may stand in one place. The first is what a plain editor would have there.
  using Texts = std::vector<std::string>;
  enum Origin : char {
    kTyped,
    kWordStart,  // entered at once, as a whole word
    kWordRest,
    kOwn,  // the session added it by itself
  };
  static constexpr char kWord[] = {kWordStart, kWordRest, 0};

  static std::string Difference(const Text& expected, const Text& now);
  static Texts Joined(const Texts& starts, const Texts& ends);

  std::string Expect(Texts before, const std::string& after, const Text& now);
  // For words that are entered at once, and parted from one that they come right before.
  std::string ExpectWord(const Texts& before, const std::string& after, const Text& now);
  // That blank is taken back with the word, and makes room for one that is typed.
  void DropBlankBehind(const Text& now, Text* old);
  void Note(const std::string& plain, const Text& now);
  void Replace(size_t start, size_t end, std::string_view text, Origin origin);
  void SetWord(size_t start, size_t end);

  std::string AfterPickFor(size_t start, size_t end, const Text& old,
                           const keyboard::decoder::DecodedCandidate& candidate, const Text& now);
  Texts WithKey(const std::string& text, const std::string& key) const;
  Texts WithoutCharacter(const std::string& text) const;
  Texts WithoutWord(const std::string& text) const;
  Texts BeforeWord(const std::string& text) const;
  Texts Corrected(const std::string& text) const;
  Texts Capitalized(const std::string& word) const;
  Texts Readings(const std::string& text) const;

  bool IsTransliterating() const;
  bool IsMark(std::string_view text) const;    // at its start
  bool IsLetter(std::string_view text) const;  // likewise
  size_t LastWordStart(std::string_view text) const;
  size_t WordEnd(std::string_view text, size_t at) const;
  bool FollowsWord(std::string_view text) const;

  const Keys& keys_;  // of the first language
  const Settings& settings_;
  const bool knows_corrections_;
  const bool joins_words_;
  std::vector<std::string> spaced_marks_;  // with a blank before them in one of the languages
  bool adds_blanks_behind_marks_ = false;  // one of them does
  const std::unique_ptr<keyboard::decoder::CaserInterface> caser_;

  std::string text_;
  std::string origins_;  // one for each byte
  // What the suggestions on the strip are for. It moves and grows with the text.
  size_t offer_start_ = 0;
  size_t offer_end_ = 0;
  bool offer_is_old_ = true;       // the text has changed since
  std::string typed_before_stop_;  // with the full stop
  Texts taken_back_;  // what a backspace may leave when it takes back all that came at once
};

}  // namespace fixtures

#endif  // TESTING_TEXT_JUDGE_H_
