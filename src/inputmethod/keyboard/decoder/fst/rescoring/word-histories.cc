/*
 * Maps word histories to numbers, either by numbering the distinct last words in order of arrival
 * or by hashing the whole path. Add is fed its own earlier results, and last_words turns such a
 * number back into words.
 */
#include "inputmethod/keyboard/decoder/fst/rescoring/word-histories.h"

namespace keyboard {
namespace decoder {
namespace {

const WordHistory& NoWords() {
  static const auto* const no_words = new WordHistory();
  return *no_words;
}

// The result depends on the order of the labels, and the mask keeps it within 30 bits, so it is
// never negative.
int32_t HashStep(int32_t hash, int32_t label) {
  const uint32_t mixed = (static_cast<uint32_t>(hash) + 0x58B0F503u) * 0x5BD1E995u;
  return ((mixed >> 11 | mixed << 21) + static_cast<uint32_t>(label)) & 0x3FFFFFFF;
}

}  // namespace

void WordHistories::Clear() {
  last_words_.assign(1, {});
  numbers_.clear();
  numbers_[{}] = kEmpty;
  by_path_.clear();
}

const WordHistory& WordHistories::last_words(int32_t history) const {
  if (identity_ == Identity::kLastWords) return last_words_[history];
  const auto found = by_path_.find(history);
  return found == by_path_.end() ? NoWords() : found->second;
}

int32_t WordHistories::Add(int32_t history, int32_t label, const WordHistory& last_words) {
  if (identity_ == Identity::kAllWords) {
    const int32_t next = HashStep(history, label);
    if (!last_words.empty()) by_path_[next] = last_words;
    return next;
  }
  if (last_words.empty()) return kEmpty;  // nearly always: few words are known to a user's model
  // The size is read before the push, so a new number is its index in last_words_; the first after
  // Clear is 1.
  const auto [entry, is_new] = numbers_.try_emplace(last_words, last_words_.size());
  if (is_new) last_words_.push_back(last_words);
  return entry->second;
}

}  // namespace decoder
}  // namespace keyboard
