/*
 * Turns a phrase into n-grams, each a word with the words before it. TokenizeCandidate normalises
 * the text, puts spaces between Chinese or Japanese words and walks the tokens from Tokenize,
 * carrying a sliding context that punctuation empties. The tokens are views, so the normalised
 * string has to stay alive and unchanged during that loop.
 */
#include "inputmethod/keyboard/decoder/lm/dynamic/twiddler-tokenizer.h"

#include <algorithm>
#include <deque>
#include <string>

#include "absl/strings/str_join.h"
#include "base/strings.h"
#include "i18n/utf8/keyboard_text.h"
#include "i18n/utf8/unicode_property.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-dynamic-lm.pb.h"
#include "inputmethod/keyboard/lm/base/text-helpers.h"

namespace keyboard {
namespace decoder {
namespace lm {
namespace twiddler {
namespace {

// A space, then the punctuation marks. Quotes, slashes and no-break spaces belong to words.
constexpr std::string_view kSeparators = " \t\n()[]{}*&<>+=|.,;:!?";

bool IsPunctuation(std::string_view token) {
  return token.size() == 1 && token != " " && kSeparators.find(token) != kSeparators.npos;
}

bool IsWhitespace(std::string_view token) {
  return WhitespaceProperty().Span(token) == token.size();
}

}  // namespace

std::vector<std::string_view> TwiddlerTokenizer::Tokenize(std::string_view text) const {
  std::vector<std::string_view> tokens;
  while (!text.empty()) {
    // Without a separator find_first_of gives npos, and the minimum then takes the whole rest as
    // the last token.
    const size_t length = std::min(text.find_first_of(kSeparators), text.size());
    if (length > 0) tokens.push_back(text.substr(0, length));
    text.remove_prefix(length);
    if (text.empty()) break;
    // Tabs and newlines are passed on as tokens, like punctuation; the space alone vanishes.
    if (text[0] != ' ') tokens.push_back(text.substr(0, 1));
    text.remove_prefix(1);
  }
  return tokens;
}

void TwiddlerTokenizer::TokenizeCandidate(std::string_view text, int64_t timestamp,
                                          int max_ngram_order, std::vector<Ngram>* ngrams) const {
  ngrams->clear();
  std::string normalized = keyboard::lm::NormalizeText(text);
  if (ContainsChineseOrJapanese(normalized)) {
    normalized = absl::StrJoin(keyboard::lm::SplitWords(normalized, true), " ");
  }
  std::deque<std::string> context;
  for (const std::string_view token : Tokenize(normalized)) {
    // Has to come before the punctuation test: tab and newline are in kSeparators too and would
    // clear the context. In "a b\tc", c keeps the context "a b".
    if (IsWhitespace(token)) continue;
    if (IsPunctuation(token)) {
      context.clear();
      continue;
    }
    Ngram& ngram = ngrams->emplace_back();
    ngram.set_word(std::string(token));
    ngram.set_context(absl::StrJoin(context, " "));
    ngram.set_count(1);
    ngram.set_time(timestamp);
    context.emplace_back(token);
    // Leaves at most max_ngram_order - 1 words for the next n-gram: at order 3, "a b c" becomes "b
    // c". At order 1 or below nothing stays, and the test for empty ends the loop.
    while (!context.empty() && static_cast<int>(context.size()) >= max_ngram_order) {
      context.pop_front();
    }
  }
}

}  // namespace twiddler
}  // namespace lm
}  // namespace decoder
}  // namespace keyboard
