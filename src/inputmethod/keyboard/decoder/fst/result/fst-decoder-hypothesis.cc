/*
 * Builds hypotheses from aligned words and gathers them in a list with one entry for each key. Add
 * cuts off the fixed beginning, forms the key from the text without its mark, and then appends the
 * hypothesis or lets it compete with the entry that index_by_text_ points to. Merge takes the mark
 * off again and goes through Add, so the same rules hold for both. Finalize ends the adding.
 */
#include "inputmethod/keyboard/decoder/fst/result/fst-decoder-hypothesis.h"

#include <algorithm>
#include <utility>

#include "base/logging.h"
#include "i18n/utf8/keyboard_text.h"

namespace keyboard {
namespace decoder {
namespace fst {
namespace {

// Marks a word that goes on in the next input: a zero width space.
constexpr std::string_view kContinuationMark = "\u200b";

}  // namespace

std::string JoinAlignmentTexts(const std::vector<HypothesisAlignment>& alignment,
                               bool second_text) {
  std::string joined;
  bool previous_is_cjk = false;
  for (const HypothesisAlignment& word : alignment) {
    const std::string& text = second_text ? word.second_text : word.text;
    const bool is_cjk = ContainsChineseOrJapanese(text);
    // Looking at the joined text instead of a position keeps empty words at the start from leaving
    // a blank: "" and "a" give "a".
    if (!joined.empty() && !(is_cjk && previous_is_cjk)) joined += ' ';
    joined += text;
    previous_is_cjk = is_cjk;
  }
  return joined;
}

// Members are initialized in the order of their declaration, where both texts come before the
// alignment. They are thus joined from the parameter while it is still full, and it is moved from
// only afterwards.
FstDecoderHypothesis::FstDecoderHypothesis(std::vector<HypothesisAlignment> alignment,
                                           float spatial_score, float lm_score,
                                           bool skip_prefix_check, bool raw_key)
    : text(JoinAlignmentTexts(alignment, false)),
      second_text(JoinAlignmentTexts(alignment, true)),
      spatial_score(spatial_score),
      lm_score(lm_score),
      alignment(std::move(alignment)),
      skip_prefix_check(skip_prefix_check),
      raw_key(raw_key) {}

FstDecoderHypothesisList::FstDecoderHypothesisList(std::vector<std::string> prefix_words,
                                                   bool disable_prefix_check)
    : prefix_words_(std::move(prefix_words)), prefix_check_disabled_(disable_prefix_check) {}

// False means that the hypothesis has to be dropped. If there is nothing to check, it passes with
// all its words.
bool FstDecoderHypothesisList::StripPrefix(FstDecoderHypothesis* hypothesis) const {
  if (prefix_words_.empty() || prefix_check_disabled_ || hypothesis->skip_prefix_check) return true;
  std::vector<HypothesisAlignment>& alignment = hypothesis->alignment;
  // At least one word must be left over: with the beginning "new", "new york" becomes "york", but
  // "new" alone is refused. The size test also keeps std::equal within the alignment.
  if (alignment.size() <= prefix_words_.size() ||
      !std::equal(
          prefix_words_.begin(), prefix_words_.end(), alignment.begin(),
          [](const std::string& word, const HypothesisAlignment& a) { return word == a.text; })) {
    return false;
  }
  alignment.erase(alignment.begin(), alignment.begin() + prefix_words_.size());
  hypothesis->text = JoinAlignmentTexts(alignment, false);
  hypothesis->second_text = JoinAlignmentTexts(alignment, true);
  return true;
}

void FstDecoderHypothesisList::Add(FstDecoderHypothesis hypothesis, bool continues) {
  CHECK(!finalized_);
  if (!StripPrefix(&hypothesis)) return;
  // Taken before the mark is appended, so that a full word and a continuing one compete for one
  // entry. The "<R>" gives a raw key an entry of its own beside a word with the same text.
  std::string key = hypothesis.raw_key ? "<R>" + hypothesis.text : hypothesis.text;
  if (continues) {
    CHECK(!hypothesis.alignment.empty());
    hypothesis.alignment.back().continues = true;
    hypothesis.alignment.back().text += kContinuationMark;
    hypothesis.continues = true;
    hypothesis.text += kContinuationMark;
  }
  const auto [entry, is_new] = index_by_text_.try_emplace(std::move(key), hypotheses_.size());
  if (is_new) {
    hypotheses_.push_back(std::move(hypothesis));
    return;
  }
  FstDecoderHypothesis& stored = hypotheses_[entry->second];
  // On a tie the stored one stays. A better full word replaces either kind; a better continuing
  // one replaces a marked text of any decoder, but an unmarked one only of its own.
  if (hypothesis.score() > stored.score() && (!continues || EndsWithZeroWidthSpace(stored.text) ||
                                              stored.decoder_index == hypothesis.decoder_index)) {
    stored = std::move(hypothesis);
  }
}

void FstDecoderHypothesisList::Merge(const FstDecoderHypothesisList& other) {
  for (FstDecoderHypothesis hypothesis : other.hypotheses_) {
    // A predicted word has no alignment; one that ends like this is just spelled so.
    const bool continues = EndsWithZeroWidthSpace(hypothesis.text) && !hypothesis.alignment.empty();
    // Add appends the mark itself. Left on here, it would be doubled, and it would get into the
    // key, so that "hel" from two lists would no longer meet.
    if (continues) {
      HypothesisAlignment& last = hypothesis.alignment.back();
      last.continues = false;
      if (EndsWithZeroWidthSpace(last.text)) {
        last.text.resize(last.text.size() - kContinuationMark.size());
      }
      hypothesis.continues = false;
      hypothesis.text.resize(hypothesis.text.size() - kContinuationMark.size());
    }
    Add(std::move(hypothesis), continues);
  }
}

void FstDecoderHypothesisList::Finalize() {
  // Stable, so equal scores stay in the order in which their entries were made.
  std::stable_sort(hypotheses_.begin(), hypotheses_.end(),
                   [](const FstDecoderHypothesis& a, const FstDecoderHypothesis& b) {
                     return a.score() > b.score();
                   });
  // The sort has moved the hypotheses, so the stored positions no longer fit.
  index_by_text_.clear();
  finalized_ = true;
}

const FstDecoderHypothesis* FstDecoderHypothesisList::Best() const {
  // Searches instead of taking the front, so it also works before Finalize. Of equal scores the
  // first wins.
  const auto best =
      std::max_element(hypotheses_.begin(), hypotheses_.end(),
                       [](const FstDecoderHypothesis& a, const FstDecoderHypothesis& b) {
                         return a.score() < b.score();
                       });
  return best == hypotheses_.end() ? nullptr : &*best;
}

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard
