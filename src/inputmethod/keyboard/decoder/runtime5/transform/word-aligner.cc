/*
 * Divides typed keys among the words of a text. AlignWords turns touches into keys and the text
 * into letters without its spaces, has EditPath give every letter a key at the least total cost,
 * and then reads each word's end from the key of the letter that opens the next word. The steps
 * share plain indices: entry i of the path is for letter i, and its value is a position among the
 * keys. AlignWordsOfText needs none of this and counts its way through the text once.
 */
#include "inputmethod/keyboard/decoder/runtime5/transform/word-aligner.h"

#include <algorithm>
#include <cstdint>

#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

using Costs = SegmentationParams::AlignmentCosts;

constexpr int32_t kSeparator = ' ';
// Beyond this, nobody types without a pause, and the table grows too large.
constexpr int64_t kMaxCells = 4'000'000;

struct TypedKey {
  int32_t code;
  int byte;
  // Counts the points that FindKeys passes over, too, so it can be larger than the key's own
  // index.
  int touch_point;
};

struct Letter {
  int32_t code;
  int byte;
  int character;  // spaces count
  bool starts_word;
};

std::vector<TypedKey> FindKeys(const TouchData& touch_data, std::string* typed) {
  std::vector<TypedKey> keys;
  for (int i = 0; i < touch_data.touch_points_size(); ++i) {
    const TouchPoint& point = touch_data.touch_points(i);
    if (point.action() != ACTION_DOWN || point.tapped_code() == -1) continue;
    keys.push_back({point.tapped_code(), static_cast<int>(typed->size()), i});
    AppendUtf8(point.tapped_code(), typed);
  }
  return keys;
}

// Adds to num_separators without resetting it, so the caller must start it at zero.
std::vector<Letter> FindLetters(std::string_view text, int* num_characters, int* num_separators) {
  std::vector<Letter> letters;
  bool starts_word = false;  // the first word has no word to end before it
  int character = 0;
  for (size_t byte = 0; byte < text.size(); ++character) {
    int32_t code;
    // At least one byte is consumed whatever the decoder returns, or the loop might not end.
    const int length = std::max(DecodeUtf8Checked(text.substr(byte), &code), 1);
    if (code == kSeparator) {
      ++*num_separators;
      // Several spaces in a row mark a single letter: "a  b" has two separators but one word
      // start.
      starts_word = true;
    } else {
      letters.push_back({code, static_cast<int>(byte), character, starts_word});
      starts_word = false;
    }
    byte += length;
  }
  *num_characters = character;
  return letters;
}

// The keys that the letters are aligned with, cheapest first: entry i for letter i. A letter
// without a key of its own gets the next one. Empty when the cost exceeds the budget.
class EditPath {
 public:
  EditPath(const std::vector<TypedKey>& keys, const std::vector<Letter>& letters,
           const Costs& costs)
      : keys_(keys), letters_(letters), costs_(costs) {}

  // Also empty when the table would grow too large or there are no letters.
  std::vector<int> Find(int64_t budget) {
    // What agrees at both ends needs no table.
    int key_end = keys_.size();
    int letter_end = letters_.size();
    while (key_end > 0 && letter_end > 0 && Equal(key_end - 1, letter_end - 1)) {
      --key_end;
      --letter_end;
    }
    // Stops where the matches from the back begin, so no key is used twice. Keys "aa" for letters
    // "aaa" leave one letter and no key for the table, and the path is 0, 0, 1.
    int begin = 0;
    while (begin < key_end && begin < letter_end && Equal(begin, begin)) ++begin;

    std::vector<int> path;
    for (int letter = 0; letter < begin; ++letter) path.push_back(letter);
    if (!AlignMiddle(begin, key_end, letter_end, budget, &path)) return {};
    for (int letter = letter_end; letter < static_cast<int>(letters_.size()); ++letter) {
      path.push_back(key_end + letter - letter_end);
    }
    return path;
  }

 private:
  bool Equal(int key, int letter) const { return keys_[key].code == letters_[letter].code; }

  bool AlignMiddle(int begin, int key_end, int letter_end, int64_t budget,
                   std::vector<int>* path) const {
    const int num_keys = key_end - begin;
    const int num_letters = letter_end - begin;
    const int columns = num_letters + 1;
    // Widened before it is multiplied, since the product might overflow an int. Within the limit
    // the int products below fit.
    if (static_cast<int64_t>(num_keys + 1) * columns > kMaxCells) return false;
    // The cost of what is left after so many keys and letters.
    std::vector<int64_t> rest((num_keys + 1) * columns);
    const auto cost = [&](int key, int letter) -> int64_t& { return rest[key * columns + letter]; };
    const int64_t missed_letter = costs_.unmatched_char_cost();
    const int64_t extra_key = costs_.unmatched_touch_cost();
    const auto pair = [&](int key, int letter) -> int64_t {
      return Equal(begin + key, begin + letter) ? 0 : costs_.substitution_cost();
    };
    // A cell needs the next row and column, so the table is filled from its end. The last cell
    // keeps its initial zero.
    for (int key = num_keys; key >= 0; --key) {
      for (int letter = num_letters; letter >= 0; --letter) {
        if (key == num_keys && letter == num_letters) continue;
        int64_t best = INT64_MAX;
        if (letter < num_letters) best = cost(key, letter + 1) + missed_letter;
        if (key < num_keys) best = std::min(best, cost(key + 1, letter) + extra_key);
        if (key < num_keys && letter < num_letters) {
          best = std::min(best, cost(key + 1, letter + 1) + pair(key, letter));
        }
        cost(key, letter) = best;
      }
    }
    // The trimmed ends cost nothing, so this is the cost of the whole alignment. A negative budget
    // rejects even a perfect match.
    if (cost(0, 0) > budget) return false;

    // On a tie a missed letter goes before an extra key, and that before a pair. With all costs 1,
    // key "x" for letters "ab" serves both: "a" is missed, "b" substituted. Once the keys run out
    // only the first case holds, so key stays within the table.
    for (int key = 0, letter = 0; letter < num_letters;) {
      if (cost(key, letter) == cost(key, letter + 1) + missed_letter) {
        path->push_back(begin + key);
        ++letter;
      } else if (key < num_keys && cost(key, letter) == cost(key + 1, letter) + extra_key) {
        ++key;
      } else {
        path->push_back(begin + key);
        ++key;
        ++letter;
      }
    }
    return true;
  }

  const std::vector<TypedKey>& keys_;
  const std::vector<Letter>& letters_;
  const Costs& costs_;
};

}  // namespace

WordAlignment AlignWords(const TouchData& touch_data, std::string_view text, const Costs& costs) {
  WordAlignment alignment;
  const std::vector<TypedKey> keys = FindKeys(touch_data, &alignment.typed);
  int num_characters = 0;
  int num_separators = 0;
  const std::vector<Letter> letters = FindLetters(text, &num_characters, &num_separators);
  const int64_t budget =
      costs.bound_base() +
      static_cast<int64_t>(costs.bound_per_element()) * (keys.size() + letters.size()) -
      static_cast<int64_t>(costs.separator_deduction()) * num_separators;
  const std::vector<int> path = EditPath(keys, letters, costs).Find(budget);
  if (path.empty()) return alignment;

  const int num_keys = keys.size();
  const WordEnd end = {static_cast<int>(text.size()), num_characters,
                       static_cast<int>(alignment.typed.size()), num_keys,
                       touch_data.touch_points_size()};
  for (size_t i = 0; i < letters.size(); ++i) {
    if (!letters[i].starts_word) continue;
    // Keeps the totals when no key is left for the next word: keys "ab" for "ab c" put both keys
    // before "c".
    WordEnd word_end = end;
    word_end.text_bytes = letters[i].byte;
    word_end.text_characters = letters[i].character;
    if (path[i] < num_keys) {
      word_end.typed_bytes = keys[path[i]].byte;
      word_end.typed_keys = path[i];
      // Touches between two words' keys, such as lifted fingers, thus go to the earlier word.
      word_end.touch_points = keys[path[i]].touch_point;
    }
    alignment.ends.push_back(word_end);
  }
  alignment.ends.push_back(end);
  return alignment;
}

WordAlignment AlignWordsOfText(std::string_view text) {
  WordAlignment alignment;
  WordEnd end;
  while (end.text_bytes < static_cast<int>(text.size())) {
    const std::string_view rest = text.substr(end.text_bytes);
    int32_t code;
    const int length = std::max(DecodeUtf8Checked(rest, &code), 1);
    end.text_bytes += length;
    ++end.text_characters;
    if (code == kSeparator) {
      // The space is already counted, but in the text only: "ab c" has its first end at 3 text
      // bytes and 2 typed ones.
      alignment.ends.push_back(end);
    } else {
      alignment.typed += rest.substr(0, length);
      end.typed_bytes = alignment.typed.size();
      ++end.typed_keys;
    }
  }
  alignment.ends.push_back(end);
  return alignment;
}

}  // namespace decoder
}  // namespace keyboard
