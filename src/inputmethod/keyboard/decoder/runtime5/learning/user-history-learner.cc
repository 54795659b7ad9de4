#include "inputmethod/keyboard/decoder/runtime5/learning/user-history-learner.h"

#include <algorithm>
#include <ctime>
#include <limits>
#include <set>
#include <utility>

#include "absl/strings/str_cat.h"
#include "absl/strings/str_join.h"
#include "absl/strings/str_split.h"
#include "base/logging.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-interface.h"
#include "inputmethod/keyboard/decoder/runtime5/learning/blacklist.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "inputmethod/keyboard/decoder/runtime5/streaming/android-decoder-interface.h"
#include "inputmethod/keyboard/lm/base/constants.h"

namespace keyboard {
namespace decoder {
namespace {

constexpr int kMaxNgramOrder = 10;

int MaxContextWords(int ngram_order) { return std::clamp(ngram_order, 1, kMaxNgramOrder) - 1; }

std::vector<std::string> SplitWords(const std::string& text) {
  return absl::StrSplit(text, ' ', absl::SkipEmpty());
}

int32_t Multiply(int32_t a, int32_t b) {
  constexpr int64_t kMin = std::numeric_limits<int32_t>::min();
  constexpr int64_t kMax = std::numeric_limits<int32_t>::max();
  return static_cast<int32_t>(std::clamp(int64_t{a} * b, kMin, kMax));
}

std::vector<std::string> WordsOf(const TypedNgram& ngram) {
  std::vector<std::string> words = SplitWords(ngram.context);
  words.push_back(ngram.word);
  return words;
}

}  // namespace

UserHistoryLearner::UserHistoryLearner(Options options,
                                       const LanguageUtilsInterface* language_utils,
                                       const DecodingContext* decoding_context,
                                       BlacklistInterface* blacklist)
    : language_utils_(CHECK_NOTNULL(language_utils)),
      decoding_context_(CHECK_NOTNULL(decoding_context)),
      blacklist_(CHECK_NOTNULL(blacklist)),
      unlearning_rate_(options.unlearning_rate),
      max_context_words_(MaxContextWords(options.ngram_order)) {
  CHECK(unlearning_rate_ >= 0);
  if (unlearning_rate_ == 0) LOG(WARNING) << "Warning: unlearning_rate_ is zero";
}

void UserHistoryLearner::SetNgramOrder(int order) {
  MutexLock lock(&mutex_);
  max_context_words_ = MaxContextWords(order);
}

void UserHistoryLearner::SetLookupFlag(bool flag) {
  MutexLock lock(&mutex_);
  lookup_flag_ = flag;
}

// Collecting

void UserHistoryLearner::LearnFromContextChange(const InputContext& old_context,
                                                const InputContext& new_context) {
  MutexLock lock(&mutex_);
  if (descriptors_.empty()) return;
  const NgramChanges changes = FindNgramChanges(old_context, new_context, max_context_words_,
                                                *language_utils_, *decoding_context_);
  for (const TypedNgram& ngram : changes.removed) Count(ngram, -1);
  for (const TypedNgram& ngram : changes.added) Count(ngram, 1);
}

void UserHistoryLearner::Count(const TypedNgram& ngram, int32_t delta) {
  const auto [entry, is_new] = pending_.try_emplace(ngram);
  if (is_new) entry->second.place = ++last_place_;
  entry->second.count += delta;
  if (entry->second.count == 0) pending_.erase(entry);
}

void UserHistoryLearner::ClearPending() {
  MutexLock lock(&mutex_);
  pending_.clear();
}

// Applying

std::vector<std::string> UserHistoryLearner::ApplyPending(AndroidDecoderInterface* decoder,
                                                          bool release_blacklisted) {
  MutexLock lock(&mutex_);
  return Apply(decoder, release_blacklisted);
}

std::vector<std::string> UserHistoryLearner::Apply(AndroidDecoderInterface* decoder,
                                                   bool release_blacklisted) {
  std::vector<std::string> released;
  const PendingNgrams pending = std::exchange(pending_, {});
  if (descriptors_.empty()) return released;

  const int64_t now = std::time(nullptr);
  Unlearnt unlearnt;
  for (const Change& change : Arrange(pending)) {
    Learn(decoder, change, now, &unlearnt);
    if (release_blacklisted && change.count > 0) ReleasePhrases(decoder, change.ngram, &released);
  }
  // Not before: where only the words around it have changed, a word was learnt again.
  for (const auto& [word, owners] : unlearnt) UpdateGreylist(decoder, word, -1, owners);
  return released;
}

// A word that is counted less often than those behind it takes them with it, if only for a moment;
// while more is counted than was typed, the words before it seem to be typed more often, for good.
// So what was taken back goes first, from its last word on, and what stays, but behind other words,
// is counted once more meanwhile. Then comes what was typed, in that order, for a context counts
// only as far as its words are known.
std::vector<UserHistoryLearner::Change> UserHistoryLearner::Arrange(
    const PendingNgrams& pending) const {
  std::vector<std::pair<int64_t, Change>> in_order;
  for (const auto& [ngram, counted] : pending) {
    const int64_t turn = counted.count < 0 ? -counted.place : counted.place;
    in_order.push_back({turn, {ngram, counted.count}});
  }
  std::sort(in_order.begin(), in_order.end(),
            [](const auto& a, const auto& b) { return a.first < b.first; });

  std::vector<Change> changes, meanwhile;
  for (auto& [turn, change] : in_order) {
    if (change.count < 0 && unlearning_rate_ > 0) {
      const std::vector<std::string> words = FindStayingWords(pending, change.ngram);
      change.stays = !words.empty();
      for (auto word = words.begin(); word != words.end(); ++word) {
        const std::string context = absl::StrJoin(words.begin(), word, " ");
        meanwhile.push_back({{*word, context}, -change.count, /*stays=*/true});
      }
    }
    changes.push_back(std::move(change));
  }
  changes.insert(changes.begin(), meanwhile.begin(), meanwhile.end());
  for (Change& change : meanwhile) change.count = -change.count;
  changes.insert(changes.end(), meanwhile.rbegin(), meanwhile.rend());
  return changes;
}

std::vector<std::string> UserHistoryLearner::FindStayingWords(const PendingNgrams& pending,
                                                              const TypedNgram& ngram) {
  const std::vector<std::string> words = WordsOf(ngram);
  auto begin = words.end();
  for (auto it = pending.lower_bound({ngram.word});
       it != pending.end() && it->first.word == ngram.word; ++it) {
    if (it->second.count < 0) continue;
    const std::vector<std::string> others = WordsOf(it->first);
    const auto same = std::mismatch(words.rbegin(), words.rend(), others.rbegin(), others.rend());
    begin = std::min(begin, same.first.base());
  }
  return {begin, words.end()};
}

void UserHistoryLearner::Learn(AndroidDecoderInterface* decoder, const Change& change, int64_t time,
                               Unlearnt* unlearnt) const {
  if (change.count < 0 && unlearning_rate_ == 0) return;
  if (!change.ngram.starts_sentence) {
    LearnWord(decoder, change.ngram.word, change.ngram.context, change, time, unlearnt);
    return;
  }
  std::vector<std::string> words = WordsOf(change.ngram);
  std::string& first = words[words[0] == lm::kSentenceStartText && words.size() > 1 ? 1 : 0];
  first = FormAtSentenceStart(decoder, first);
  if (first.empty()) return;
  const std::string word = std::move(words.back());
  words.pop_back();
  LearnWord(decoder, word, absl::StrJoin(words, " "), change, time, unlearnt);
}

bool UserHistoryLearner::IsKnown(AndroidDecoderInterface* decoder, const std::string& word) const {
  return !decoder->GetDecodersContainingWord(word, /*main_lm_only=*/!lookup_flag_).empty();
}

std::string UserHistoryLearner::FormAtSentenceStart(AndroidDecoderInterface* decoder,
                                                    const std::string& word) const {
  if (!language_utils_->IsTitleCase(word)) return word;
  const std::string lower_case = language_utils_->ToLowerCase(word);
  if (!IsKnown(decoder, word)) return lower_case;
  if (!IsKnown(decoder, lower_case)) return word;
  // Both are words, such as "May" and "may": the likelier one was meant.
  const LmScores scores = decoder->ScoreWithLanguageModels(
      lm::kSentenceStartText, {{word, decoder->GetLanguageModelsContainingTerm(word)},
                               {lower_case, decoder->GetLanguageModelsContainingTerm(lower_case)}});
  if (scores.size() != 2 || scores[0].empty() || scores[1].empty()) {
    LOG(ERROR) << "Invalid GetLmScores results";
    return "";
  }
  const auto best = [](const std::vector<float>& s) {
    return *std::max_element(s.begin(), s.end());
  };
  return best(scores[1]) >= best(scores[0]) ? lower_case : word;
}

void UserHistoryLearner::LearnWord(AndroidDecoderInterface* decoder, const std::string& word,
                                   const std::string& context, const Change& change, int64_t time,
                                   Unlearnt* unlearnt) const {
  const std::vector<int> languages =
      decoder->GetDecodersContainingWord(word, /*main_lm_only=*/true);
  const bool is_unlearnt = change.count < 0 && languages.empty() && !change.stays;
  const int32_t count = is_unlearnt ? Multiply(change.count, unlearning_rate_) : change.count;
  const std::vector<int> targets = ChooseLanguages(decoder, languages, context);
  if (targets.empty()) return;

  const bool greylists = decoding_context_->greylist() && !change.stays;
  const auto find_owners = [&] {
    return decoder->GetDecodersContainingWord(word, /*main_lm_only=*/false);
  };
  if (greylists && is_unlearnt) unlearnt->emplace(word, find_owners());
  std::set<std::string> taught;  // two languages may share a model
  for (const int id : targets) {
    const std::string& path = descriptors_.at(id).file_path();
    if (!taught.insert(path).second) continue;
    decoder->AddOrIncrementTerm(path, word, context, count, time, id);
  }
  if (!greylists || count < 0) return;
  if (languages.empty()) {
    UpdateGreylist(decoder, word, count, find_owners());
  } else {
    blacklist_->RemoveGreylistTerm(word);
  }
}

std::vector<int> UserHistoryLearner::ChooseLanguages(AndroidDecoderInterface* decoder,
                                                     const std::vector<int>& languages_of_word,
                                                     const std::string& context) const {
  std::vector<int> chosen;
  if (descriptors_.size() < 2 || languages_of_word.empty()) {
    for (const auto& [id, descriptor] : descriptors_) chosen.push_back(id);
    return chosen;
  }
  chosen = languages_of_word;
  if (chosen.size() > 1) {
    // The word before may tell.
    const std::string previous = context.substr(context.rfind(' ') + 1);
    if (previous.empty() || previous == lm::kSentenceStartText) return {};
    const std::vector<int> others = decoder->GetDecodersContainingWord(previous, true);
    chosen.clear();
    std::set_intersection(languages_of_word.begin(), languages_of_word.end(), others.begin(),
                          others.end(), std::back_inserter(chosen));
  }
  if (chosen.size() != 1 || descriptors_.count(chosen[0]) == 0) return {};
  return chosen;
}

// A word that the user has taken back is offered less willingly, until he uses it again.
void UserHistoryLearner::UpdateGreylist(AndroidDecoderInterface* decoder, const std::string& word,
                                        int32_t count, const std::vector<int>& languages) const {
  for (const int id : languages) {
    const auto descriptor = descriptors_.find(id);
    if (descriptor == descriptors_.end()) continue;
    const std::string& language = descriptor->second.language_code();
    const int32_t total = decoder->GetTermCount(descriptor->second.file_path(), word, "");
    if (count < 0 && total == 0) {
      VLOG(2) << "Greylisting zero count word: " << word;
      blacklist_->AddGreylistTerm(word, language, 1);
    } else if (count > 0 && total >= 2) {
      blacklist_->AddGreylistTerm(word, language, -1);
    }
  }
}

// What the user types in spite of the blacklist is not unwanted any more.
void UserHistoryLearner::ReleasePhrases(AndroidDecoderInterface* decoder, const TypedNgram& ngram,
                                        std::vector<std::string>* released) const {
  std::vector<std::string> words = WordsOf(ngram);
  if (words.size() > 1 && words[0] == lm::kSentenceStartText) words.erase(words.begin());
  std::string lower_case;  // of a first word that is known in both forms
  if (ngram.starts_sentence && language_utils_->IsTitleCase(words[0])) {
    lower_case = language_utils_->ToLowerCase(words[0]);
    if (!IsKnown(decoder, words[0])) {
      words[0] = std::exchange(lower_case, "");
    } else if (!IsKnown(decoder, lower_case)) {
      lower_case.clear();
    }
  }

  const auto release = [&](const std::string& phrase) {
    if (blacklist_->RemoveTerm(phrase)) released->push_back(phrase);
  };
  const auto phrase_from = [&words](size_t first) {
    return absl::StrJoin(words.begin() + first, words.end(), " ");
  };
  for (size_t first = words.size(); first-- > (lower_case.empty() ? 0 : 1);) {
    release(phrase_from(first));
  }
  if (lower_case.empty()) return;
  const std::string capitalized_phrase = phrase_from(0);
  words[0] = lower_case;
  const std::string lower_case_phrase = phrase_from(0);
  if (blacklist_->ContainsTerm(capitalized_phrase) && blacklist_->ContainsTerm(lower_case_phrase)) {
    release(capitalized_phrase);
    release(lower_case_phrase);
  }
}

// The user's models

void UserHistoryLearner::SetUserHistoryDescriptor(const LanguageModelDescriptor& descriptor,
                                                  int locale_id) {
  if (descriptor.file_path().empty()) {
    LOG(ERROR) << "A user history needs a file.";
    return;
  }
  MutexLock lock(&mutex_);
  descriptors_[locale_id] = descriptor;
}

void UserHistoryLearner::RemoveUserHistoryDescriptor(AndroidDecoderInterface* decoder,
                                                     int locale_id) {
  MutexLock lock(&mutex_);
  if (descriptors_.count(locale_id) == 0) return;
  Apply(decoder, /*release_blacklisted=*/true);
  Flush(decoder);
  descriptors_.erase(locale_id);
}

void UserHistoryLearner::RemoveWord(AndroidDecoderInterface* decoder, std::string_view word) {
  MutexLock lock(&mutex_);
  for (const auto& [id, descriptor] : descriptors_) {
    decoder->RemoveTerm(descriptor.file_path(), word);
  }
  for (auto entry = pending_.begin(); entry != pending_.end();) {
    entry = entry->first.word == word ? pending_.erase(entry) : std::next(entry);
  }
}

int32_t UserHistoryLearner::GetUserHistoryCount(AndroidDecoderInterface* decoder,
                                                std::string_view word) {
  ReaderMutexLock lock(&mutex_);
  int32_t count = 0;
  for (const auto& [id, descriptor] : descriptors_) {
    count = std::max(count, decoder->GetTermCount(descriptor.file_path(), word, ""));
  }
  return count;
}

bool UserHistoryLearner::FlushAll(AndroidDecoderInterface* decoder) {
  MutexLock lock(&mutex_);
  return Flush(decoder);
}

bool UserHistoryLearner::Flush(AndroidDecoderInterface* decoder) const {
  bool flushed = !descriptors_.empty();
  for (const auto& [id, descriptor] : descriptors_) {
    flushed &= decoder->FlushDynamicLm(descriptor.file_path());
  }
  return flushed;
}

}  // namespace decoder
}  // namespace keyboard
