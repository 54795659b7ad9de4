#include "inputmethod/keyboard/decoder/runtime5/learning/typed-ngrams.h"

#include <algorithm>
#include <utility>

#include "absl/strings/str_cat.h"
#include "absl/strings/str_join.h"
#include "absl/strings/str_split.h"
#include "i18n/utf8/keyboard_text.h"
#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-interface.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "inputmethod/keyboard/lm/base/constants.h"

namespace keyboard {
namespace decoder {
namespace {

// Reads the words of a text span by span. Words that follow each other make a run; what is not
// learnt, or ends a sentence, ends it.
class NgramReader {
 public:
  NgramReader(int max_context_words, const LanguageUtilsInterface* language_utils,
              bool learn_email_addresses)
      : max_context_words_(max_context_words),
        language_utils_(language_utils),
        learn_email_addresses_(learn_email_addresses) {}

  std::vector<TypedNgram> Read(const InputContext& context, int begin, int end) {
    starts_text_ = begin == 0;
    for (int i = begin; i < end; ++i) Add(context, i);
    EndWord();
    EndRun();
    return std::move(ngrams_);
  }

 private:
  void Add(const InputContext& context, int index) {
    const TextSpan& span = context.spans(index);
    if (!MayLearn(span)) {
      // A word of which a part is not to be learnt is not learnt at all.
      word_.clear();
      EndRun();
      starts_text_ = false;
      return;
    }
    if (words_.empty() && word_.empty()) {
      run_starts_sentence_ =
          starts_text_ || (span.starts_sentence() && !IsBehindTitle(context, index));
    }
    starts_text_ = starts_text_ && (span.text().empty() || TextSpanIsAllWhitespace(span));
    if (!span.is_separator()) {
      word_ += span.text();
      return;
    }
    EndWord();
    if (span.is_emoji() || ContainsChineseLetter(span.text())) {
      word_ = span.text();
      EndWord();
    } else if (language_utils_->EndsSentence(span) ||
               language_utils_->EndsWithSentenceStartCharacter(span)) {
      EndRun();
    }
  }

  bool MayLearn(const TextSpan& span) const {
    const std::string& text = span.text();
    if (span.at_cut_edge()) return false;
    if (span.not_decodable() && !language_utils_->IsShortNumberEmojiOrEmail(text)) return false;
    return !language_utils_->MixesDigitsAndLetters(text) ||
           (learn_email_addresses_ && language_utils_->IsEmailAddress(text));
  }

  void EndWord() {
    for (const absl::string_view word : absl::StrSplit(word_, ' ', absl::SkipEmpty())) {
      words_.emplace_back(word);
    }
    word_.clear();
  }

  void EndRun() {
    for (int i = 0; i < static_cast<int>(words_.size()); ++i) {
      const int first = std::max(i - max_context_words_, 0);
      TypedNgram ngram;
      ngram.word = words_[i];
      ngram.context = absl::StrJoin(words_.begin() + first, words_.begin() + i, " ");
      ngram.starts_sentence = run_starts_sentence_ && first == 0;
      if (ngram.starts_sentence && i < max_context_words_) {
        ngram.context = i == 0 ? lm::kSentenceStartText
                               : absl::StrCat(lm::kSentenceStartText, " ", ngram.context);
      }
      ngrams_.push_back(std::move(ngram));
    }
    words_.clear();
  }

  const int max_context_words_;
  const LanguageUtilsInterface* const language_utils_;
  const bool learn_email_addresses_;
  std::vector<TypedNgram> ngrams_;
  std::vector<std::string> words_;  // of the current run
  std::string word_;                // the spans of the current word
  bool run_starts_sentence_ = false;
  bool starts_text_ = false;  // also when the words before were deleted
};

bool TeachTheSame(const TextSpan& a, const TextSpan& b) {
  return a.text() == b.text() && a.is_separator() == b.is_separator() &&
         a.starts_sentence() == b.starts_sentence() && a.at_cut_edge() == b.at_cut_edge() &&
         a.not_decodable() == b.not_decodable() && a.is_emoji() == b.is_emoji();
}

// Moves on from a place in the text over this many words.
int SkipWords(const InputContext& context, int index, int step, int count) {
  bool in_word = true;  // the edit may stand within one
  while (index >= 0 && index < context.spans_size()) {
    const TextSpan& span = context.spans(index);
    if (span.is_separator()) {
      in_word = false;
    } else if (!span.text().empty() && !std::exchange(in_word, true) && --count < 0) {
      break;  // an empty span ends no word
    }
    index += step;
  }
  return index;
}

}  // namespace

NgramChanges FindNgramChanges(const InputContext& before, const InputContext& after,
                              int max_context_words, const LanguageUtilsInterface& language_utils,
                              const DecodingContext& decoding_context) {
  const int max_same = std::min(before.spans_size(), after.spans_size());
  int same_at_start = 0;
  while (same_at_start < max_same &&
         TeachTheSame(before.spans(same_at_start), after.spans(same_at_start))) {
    ++same_at_start;
  }
  int same_at_end = 0;
  while (same_at_end < max_same - same_at_start &&
         TeachTheSame(before.spans(before.spans_size() - 1 - same_at_end),
                      after.spans(after.spans_size() - 1 - same_at_end))) {
    ++same_at_end;
  }
  if (same_at_start + same_at_end == std::max(before.spans_size(), after.spans_size())) return {};

  // The same spans around the edit are read in both texts. Where reading begins or ends amid words,
  // it makes the same n-grams of them on both sides.
  const int begin = SkipWords(after, same_at_start - 1, -1, max_context_words) + 1;
  const int end_in_after =
      SkipWords(after, after.spans_size() - same_at_end, 1, max_context_words + 1);
  const int spans_behind = after.spans_size() - end_in_after;
  const bool learn_email_addresses = decoding_context.learn_email_addresses();
  const auto read = [&](const InputContext& context) {
    return NgramReader(max_context_words, &language_utils, learn_email_addresses)
        .Read(context, begin, context.spans_size() - spans_behind);
  };
  return {read(before), read(after)};
}

}  // namespace decoder
}  // namespace keyboard
