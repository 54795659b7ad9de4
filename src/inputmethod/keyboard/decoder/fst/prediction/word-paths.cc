/*
 * Turns predicted words and completions into text, contexts and paths. Words are joined by a blank
 * unless Chinese or Japanese is involved, and the same joining serves contexts and the texts of
 * paths.
 */
#include "inputmethod/keyboard/decoder/fst/prediction/word-paths.h"

#include <algorithm>

#include "absl/strings/str_cat.h"
#include "base/strings.h"
#include "i18n/utf8/keyboard_text.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

using speech_decoder::keyboard::WordCompletion;

// One side with Chinese or Japanese characters is enough to leave out the blank.
std::string JoinWords(std::string_view text, std::string_view word) {
  const bool has_blank = !ContainsChineseOrJapanese(text) && !ContainsChineseOrJapanese(word);
  return absl::StrCat(Sv(text), has_blank ? " " : "", Sv(word));
}

}  // namespace

// Makes each Chinese or Japanese character a word of its own and reduces runs of blanks to one:
// "ab你好  c" becomes "ab 你 好 c". Blanks at either end vanish, and text without such characters
// stays untouched.
void PrepareContext(fst::WordContextInterface* context) {
  if (!ContainsChineseOrJapanese(context->text())) return;
  std::string text;
  bool begins_word = false;
  for (const int32_t c : CodepointsFromUtf8(context->text())) {
    const std::string character = CodepointsToUtf8({c});
    const bool is_word = ContainsChineseOrJapanese(character);
    if (c == ' ') {
      begins_word = true;
      continue;
    }
    if ((begins_word || is_word) && !text.empty()) text += ' ';
    text += character;
    // Makes the character after a Chinese or Japanese one start a new word, even if it is a Latin
    // letter.
    begins_word = is_word;
  }
  context->SetText(text);
}

void AppendWord(std::string_view word, fst::WordContextInterface* context) {
  context->SetText(JoinWords(context->text(), word));
}

void AppendCompletion(const WordCompletion& completion, const ::fst::SymbolTable& word_symbols,
                      fst::WordContextInterface* context) {
  for (const speech_decoder::Segment& segment : completion.path) {
    if (segment.olabel != 0) AppendWord(word_symbols.Find(segment.olabel), context);
  }
}

std::string PathText(const WordPredictions& path) {
  std::string text;
  // The first word is taken as it is, which avoids a leading blank.
  for (const auto& [word, cost] : path) text = text.empty() ? word : JoinWords(text, word);
  return text;
}

// Counts characters, not bytes, and leaves out the blanks that PathText adds.
int32_t PathLength(const WordPredictions& path) {
  int32_t length = 0;
  for (const auto& [word, cost] : path) length += Utf8LengthInChars(word);
  return length;
}

WordPredictions JoinPaths(const std::vector<WordPredictions>& paths) {
  WordPredictions predictions;
  for (const WordPredictions& path : paths) {
    float total = 0;
    for (const auto& [word, cost] : path) total += cost;
    predictions.emplace_back(PathText(path), total);
  }
  return predictions;
}

void MoveBestToFront(size_t count, std::vector<WordCompletion>* completions) {
  // The limit keeps a count above the size within range. Completions behind the sorted part are in
  // no particular order.
  std::partial_sort(completions->begin(),
                    completions->begin() + std::min(count, completions->size()), completions->end(),
                    [](const WordCompletion& a, const WordCompletion& b) {
                      return a.input_cost + a.graph_cost < b.input_cost + b.graph_cost;
                    });
}

// The path must not be empty. The new segment shares the last frame: an end of 8 gives 7 to 8, and
// an end of 0 gives 0 to 0.
void ExtendCompletion(int32_t label, float cost, WordCompletion* completion) {
  const int32_t end = completion->path.back().end_frame;
  completion->path.push_back({0, label, std::max(end - 1, 0), end, 0, cost});
  completion->graph_cost += cost;
}

}  // namespace decoder
}  // namespace keyboard
