/*
 * Turns the words of a text into labels of the model and looks for listed phrases among them, both
 * for models with one label a word and for models with smaller units. Words of the user, or known
 * from elsewhere, get a placeholder instead of their own labels, so that they belong to no phrase.
 * One shared search then runs over the labels and clears the flags of words that it finds in a
 * phrase.
 */
#include "inputmethod/keyboard/decoder/runtime5/fst/bad-phrases.h"

#include <utility>

#include "absl/strings/str_split.h"
#include "base/logging.h"
#include "base/strings.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

// One label of the text, with the number of the word that it belongs to.
struct WordLabel {
  int32_t label;
  size_t word;
};

constexpr int32_t kNoLabel = ::fst::kNoSymbol;  // separates words, where each is one label

bool IsUserWord(lm::DynamicLmManager& user_models, std::string_view word, bool allow_user_words) {
  return user_models.ContainsTerm(word, LanguageModelDescriptor::PERSONAL_DICTIONARY) ||
         (allow_user_words &&
          (user_models.ContainsTerm(word, LanguageModelDescriptor::USER_HISTORY) ||
           user_models.ContainsTerm(word, LanguageModelDescriptor::CONTACTS)));
}

// A match does not end the search, so longer and overlapping phrases clear their flags, too. With
// the labels 5 and 7 and the listed phrase {5, 7}, the start at 0 looks up {5}, then {5, 7}, and
// clears both words.
bool FindPhrases(const fst::FstModel::PhraseSet& phrases, const std::vector<WordLabel>& text,
                 int32_t separator, std::vector<bool>* is_known) {
  bool found = false;
  for (size_t begin = 0; begin < text.size(); ++begin) {
    // With a separator, a phrase may start at 0 or right behind a separator, so the tail of a
    // longer word does not count. Without one each label is a word, and each may be a start.
    if (separator != kNoLabel && begin > 0 && text[begin - 1].label != separator) continue;
    std::vector<int32_t> labels;
    for (size_t end = begin; end < text.size(); ++end) {
      labels.push_back(text[end].label);
      if (!phrases.contains(labels)) continue;
      found = true;
      for (size_t i = begin; is_known != nullptr && i <= end; ++i)
        (*is_known)[text[i].word] = false;
    }
  }
  return found;
}

}  // namespace

BadPhrases::BadPhrases(const fst::FstModel::PhraseSet* phrases, lm::DynamicLmManager* user_models,
                       const ::fst::SymbolTable* word_symbols)
    : phrases_(*CHECK_NOTNULL(phrases)),
      user_models_(*CHECK_NOTNULL(user_models)),
      word_symbols_(*CHECK_NOTNULL(word_symbols)) {}

bool BadPhrases::Contains(const std::vector<std::string>& words, bool allow_user_words,
                          std::vector<bool>* is_known) const {
  // A model without phrases still tells which words it knows.
  if (phrases_.empty() && is_known == nullptr) return false;
  std::vector<WordLabel> text;
  for (size_t i = 0; i < words.size(); ++i) {
    int32_t label = kNoLabel;
    const bool passes = (is_known != nullptr && (*is_known)[i]) ||
                        IsUserWord(user_models_, words[i], allow_user_words);
    if (!passes) {
      label = word_symbols_.Find(words[i]);
      // Set before the search, which takes it back for words in a phrase.
      if (is_known != nullptr && label != kNoLabel) (*is_known)[i] = true;
    }
    text.push_back({label, i});
  }
  return FindPhrases(phrases_, text, kNoLabel, is_known);
}

SubwordBadPhrases::SubwordBadPhrases(const fst::FstModel::PhraseSet* phrases,
                                     lm::DynamicLmManager* user_models, int32_t separator_label,
                                     WordSplitter splitter)
    : phrases_(*CHECK_NOTNULL(phrases)),
      user_models_(*CHECK_NOTNULL(user_models)),
      separator_label_(separator_label),
      splitter_(std::move(splitter)) {}

bool SubwordBadPhrases::Contains(const std::vector<std::string>& words, bool allow_user_words,
                                 std::vector<bool>* is_known) const {
  if (phrases_.empty()) return false;
  std::vector<WordLabel> text;
  for (size_t i = 0; i < words.size(); ++i) {
    const bool passes = (is_known != nullptr && (*is_known)[i]) ||
                        IsUserWord(user_models_, words[i], allow_user_words);
    if (passes) {
      // The lone separator keeps the word's place. Without it the neighbours would join into a
      // phrase that the text does not have.
      text.push_back({separator_label_, i});
    } else {
      for (const int32_t label : splitter_(words[i])) text.push_back({label, i});
    }
  }
  return FindPhrases(phrases_, text, separator_label_, is_known);
}

SubwordBadPhrases::WordSplitter SplitIntoCharacters(const ::fst::SymbolTable* unit_symbols,
                                                    int32_t separator_label) {
  return [unit_symbols, separator_label](std::string_view word) {
    std::vector<int32_t> labels;
    for (const absl::string_view character :
         absl::StrSplit(Sv(word), Utf8FixedLengthDelimiter(1), absl::SkipEmpty())) {
      const int32_t label = unit_symbols->Find(std::string(character));
      // One unknown character gives up the whole word, with the labels gathered so far: "abc"
      // without a label for b becomes the separator alone.
      if (label == kNoLabel) return std::vector<int32_t>{separator_label};
      labels.push_back(label);
    }
    labels.push_back(separator_label);
    return labels;
  };
}

}  // namespace decoder
}  // namespace keyboard
