/*
 * Gathers n-gram changes from text edits and later turns them into counts in the user-history
 * models. LearnFromContextChange adds signed counts to pending_, where typing and deleting cancel
 * out, and ClearPending takes back the unfinished word. Apply empties pending_, lets SumUp settle
 * spelling and language, and then runs Learn, UpdateGreylist and, on request, ReleasePhrases. The
 * models are found through descriptors_; while it is empty, nothing is collected. mutex_ guards
 * this state, and the private methods expect it to be held.
 */
#include "inputmethod/keyboard/decoder/runtime5/learning/user-history-learner.h"

#include <algorithm>
#include <ctime>
#include <limits>
#include <set>
#include <utility>

#include "absl/strings/match.h"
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

// An order of 3 gives 2 words of context, 50 gives 9, and 0 or less gives 0, so that single words
// still count.
int MaxContextWords(int ngram_order) { return std::clamp(ngram_order, 1, kMaxNgramOrder) - 1; }

std::vector<std::string> SplitWords(const std::string& text) {
  return absl::StrSplit(text, ' ', absl::SkipEmpty());
}

// The product of two 32-bit values fits in 64 bits, so clamping comes in time: -2,000,000,000
// times 2 becomes -2,147,483,648.
int32_t Multiply(int32_t a, int32_t b) {
  constexpr int64_t kMin = std::numeric_limits<int32_t>::min();
  constexpr int64_t kMax = std::numeric_limits<int32_t>::max();
  return static_cast<int32_t>(std::clamp(int64_t{a} * b, kMin, kMax));
}

// The word itself comes last, so the result is never empty. A sentence-start marker in the context
// stays an element of its own.
std::vector<std::string> WordsOf(const TypedNgram& ngram) {
  std::vector<std::string> words = SplitWords(ngram.context);
  words.push_back(ngram.word);
  return words;
}

std::string PhraseFrom(const std::vector<std::string>& words, size_t first) {
  return absl::StrJoin(words.begin() + first, words.end(), " ");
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
  // A negative rate would turn falling counts into rising ones in Learn.
  CHECK(unlearning_rate_ >= 0);
  if (unlearning_rate_ == 0) LOG(WARNING) << "Warning: unlearning_rate_ is zero";
}

// Pending n-grams keep the context they were collected with; the new length holds from the next
// edit on.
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
  // N-grams that were only read again beside the edit stand in both lists, so their -1 and +1
  // cancel out here.
  for (const TypedNgram& ngram : changes.removed) Count(ngram, -1);
  for (const TypedNgram& ngram : changes.added) Count(ngram, 1);
}

// Keeps no entry with a count of zero. An n-gram that is typed and deleted before the next Apply
// leaves no trace; typed once more, it gets a new, later place.
void UserHistoryLearner::Count(const TypedNgram& ngram, int32_t delta) {
  const auto [entry, is_new] = pending_.try_emplace(ngram);
  if (is_new) entry->second.place = ++last_place_;
  entry->second.count += delta;
  if (entry->second.count == 0) pending_.erase(entry);
}

// Finds the n-grams of the unfinished word by comparing the text with a copy whose spans are
// emptied from the start of composing on.
void UserHistoryLearner::ClearPending(const InputContext& context) {
  InputContext finished = context;
  for (int i = std::max(context.start_of_composing_span_index(), 0); i < context.spans_size();
       ++i) {
    finished.mutable_spans(i)->clear_text();
  }
  MutexLock lock(&mutex_);
  NgramChanges changes =
      FindNgramChanges(context, finished, max_context_words_, *language_utils_, *decoding_context_);
  // set_difference needs both lists sorted by the same order. It respects duplicates: an n-gram
  // removed twice and added once remains once.
  std::sort(changes.removed.begin(), changes.removed.end());
  std::sort(changes.added.begin(), changes.added.end());
  std::vector<TypedNgram> unfinished;
  std::set_difference(changes.removed.begin(), changes.removed.end(), changes.added.begin(),
                      changes.added.end(), std::back_inserter(unfinished));
  for (const TypedNgram& ngram : unfinished) {
    const auto entry = pending_.find(ngram);
    // Only a pending rise is taken back. Going below that would unlearn uses that were applied
    // earlier.
    if (entry != pending_.end() && entry->second.count > 0) Count(ngram, -1);
  }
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
  // pending_ is emptied even when there is no model left. The local map has to live until the end,
  // because in_order points to its keys.
  const std::map<TypedNgram, Pending> pending = std::exchange(pending_, {});
  if (descriptors_.empty()) return released;

  std::vector<std::pair<const TypedNgram*, Pending>> in_order;  // of typing
  for (const auto& [ngram, counted] : pending) in_order.emplace_back(&ngram, counted);
  std::sort(in_order.begin(), in_order.end(),
            [](const auto& a, const auto& b) { return a.second.place < b.second.place; });
  Changes changes;
  for (const auto& [ngram, counted] : in_order) SumUp(decoder, *ngram, counted.count, &changes);
  // Learn has to come first: UpdateGreylist reads totals from the models and expects the new
  // counts in them.
  Learn(decoder, changes);
  UpdateGreylist(decoder, changes);
  if (!release_blacklisted) return released;
  std::map<std::string, int32_t> phrases;  // of all lengths
  for (const auto& [ngram, counted] : in_order) {
    const std::vector<std::string> words = WordsOf(*ngram);
    // Sums each ending over all n-grams, so that new neighbours alone don't count as new use: with
    // "a b" at -1 and "c b" at +1, "b" gets 0 and "c b" gets 1.
    for (size_t i = 0; i < words.size(); ++i) phrases[PhraseFrom(words, i)] += counted.count;
  }
  for (const auto& [ngram, counted] : in_order) {
    if (counted.count > 0) ReleasePhrases(decoder, *ngram, phrases, &released);
  }
  return released;
}

void UserHistoryLearner::SumUp(AndroidDecoderInterface* decoder, const TypedNgram& ngram,
                               int32_t count, Changes* changes) const {
  std::vector<std::string> words = WordsOf(ngram);
  if (ngram.starts_sentence) {
    std::string& first = words[words[0] == lm::kSentenceStartText && words.size() > 1 ? 1 : 0];
    first = FormAtSentenceStart(decoder, first);
    if (first.empty()) return;
  }
  const std::string& word = words.back();
  const std::vector<int> languages =
      decoder->GetDecodersContainingWord(word, /*main_lm_only=*/true);
  const std::vector<int> targets =
      ChooseLanguages(decoder, languages, words.size() > 1 ? words[words.size() - 2] : "");
  // When the language can't be told, nothing is noted, neither for the models nor for the
  // greylist.
  if (targets.empty()) return;

  const auto [change, is_first] = changes->words.try_emplace(word);
  change->second.count += count;
  // This has to be asked before Learn changes the histories; afterwards the earlier owners of a
  // word could no longer be told.
  if (is_first && languages.empty()) {
    change->second.is_new = true;
    change->second.owners = decoder->GetDecodersContainingWord(word, /*main_lm_only=*/false);
  }
  for (const int id : targets) {
    for (auto begin = words.begin(); begin != words.end(); ++begin) {
      const auto [entry, is_new] = changes->ngrams.try_emplace({id, {begin, words.end()}});
      if (is_new) entry->second.place = changes->ngrams.size();
      entry->second.count += count;
    }
  }
}

// An n-gram has to count as often as all that continue it, at any time: the model would mend that,
// and lose or make up counts. So the longest fall first, and the shortest rise first.
void UserHistoryLearner::Learn(AndroidDecoderInterface* decoder, const Changes& changes) const {
  using Ngram = std::pair<const std::pair<int, std::vector<std::string>>, Pending>;
  std::vector<const Ngram*> in_order;
  for (const Ngram& ngram : changes.ngrams) {
    const int32_t count = ngram.second.count;
    if (count > 0 || (count < 0 && unlearning_rate_ > 0)) in_order.push_back(&ngram);
  }
  // Sorts by -3, -2, -1, 1, 2, 3, which puts every fall before every rise; among equals, the
  // earlier place goes first.
  const auto turn = [](const Ngram& ngram) {
    const int length = ngram.first.second.size();
    return std::make_pair(ngram.second.count > 0 ? length : -length, ngram.second.place);
  };
  std::sort(in_order.begin(), in_order.end(),
            [turn](const Ngram* a, const Ngram* b) { return turn(*a) < turn(*b); });

  const auto is_unlearnt = [&changes](const std::string& word) {
    const auto change = changes.words.find(word);
    return change != changes.words.end() && change->second.is_new && change->second.count < 0;
  };
  const int64_t now = std::time(nullptr);
  for (const Ngram* ngram : in_order) {
    const auto& [id, words] = ngram->first;
    int32_t count = ngram->second.count;
    // The rate applies wherever an unlearnt word occurs, also within the context: at a rate of 5,
    // a net -1 becomes -5. Other n-grams lose just what was taken back.
    if (count < 0 && std::any_of(words.begin(), words.end(), is_unlearnt)) {
      count = Multiply(count, unlearning_rate_);
    }
    decoder->AddOrIncrementTerm(descriptors_.at(id).file_path(), words.back(),
                                absl::StrJoin(words.begin(), words.end() - 1, " "), count, now, id);
  }
}

// Asks for languages first and then for any other model with the word. The histories in
// descriptors_ are struck from the second answer, so without the flag a word found only there
// stays unknown.
bool UserHistoryLearner::IsKnown(AndroidDecoderInterface* decoder, const std::string& word) const {
  const bool main_lm_only = !lookup_flag_;
  if (!decoder->GetDecodersContainingWord(word, main_lm_only).empty()) return true;
  // The user's dictionary and his contacts say how a name is written, his history does not.
  std::vector<std::string> paths = decoder->GetLanguageModelsContainingTerm(word);
  for (const auto& [id, history] : descriptors_) {
    paths.erase(std::remove(paths.begin(), paths.end(), history.file_path()), paths.end());
  }
  return !paths.empty();
}

// Only title case is in question. An unknown capitalized form gives way to lower case, except that
// a possessive follows its owner; each such recursion drops two characters, so it ends.
std::string UserHistoryLearner::FormAtSentenceStart(AndroidDecoderInterface* decoder,
                                                    const std::string& word) const {
  if (!language_utils_->IsTitleCase(word)) return word;
  const std::string lower_case = language_utils_->ToLowerCase(word);
  if (!IsKnown(decoder, word)) {
    if (!absl::EndsWith(word, "'s") || IsKnown(decoder, lower_case)) return lower_case;
    // "Harry's" is written as "Harry" is.
    const std::string owner = FormAtSentenceStart(decoder, word.substr(0, word.size() - 2));
    return owner.empty() ? "" : owner + "'s";
  }
  if (!IsKnown(decoder, lower_case)) return word;
  // Both are words, such as "May" and "may": the likelier one was meant.
  const LmScores scores = decoder->ScoreWithLanguageModels(
      lm::kSentenceStartText, {{word, decoder->GetLanguageModelsContainingTerm(word)},
                               {lower_case, decoder->GetLanguageModelsContainingTerm(lower_case)}});
  // Both lists need a score, since the result of max_element is dereferenced below. The empty
  // string makes SumUp skip the n-gram.
  if (scores.size() != 2 || scores[0].empty() || scores[1].empty()) {
    LOG(ERROR) << "Invalid GetLmScores results";
    return "";
  }
  const auto best = [](const std::vector<float>& s) {
    return *std::max_element(s.begin(), s.end());
  };
  // A tie goes to lower case.
  return best(scores[1]) >= best(scores[0]) ? lower_case : word;
}

// With one language, or for a word that no language knows, every distinct model is chosen.
// Otherwise it is one language or none, so that no model learns words of another language.
std::vector<int> UserHistoryLearner::ChooseLanguages(AndroidDecoderInterface* decoder,
                                                     const std::vector<int>& languages_of_word,
                                                     const std::string& previous_word) const {
  std::vector<int> chosen;
  if (descriptors_.size() < 2 || languages_of_word.empty()) {
    std::set<std::string> paths;  // two languages may share a model
    for (const auto& [id, descriptor] : descriptors_) {
      // If ids 1 and 2 name the same file, only 1 is chosen; otherwise each use would count twice
      // there.
      if (paths.insert(descriptor.file_path()).second) chosen.push_back(id);
    }
    return chosen;
  }
  chosen = languages_of_word;
  if (chosen.size() > 1) {
    // The word before may tell.
    if (previous_word.empty() || previous_word == lm::kSentenceStartText) return {};
    const std::vector<int> others = decoder->GetDecodersContainingWord(previous_word, true);
    chosen.clear();
    // Both lists must be in ascending order. A word of languages 1 and 2 after one of 2 and 3
    // belongs to 2; after one of 1 and 2 it stays undecided and is not counted.
    std::set_intersection(languages_of_word.begin(), languages_of_word.end(), others.begin(),
                          others.end(), std::back_inserter(chosen));
  }
  // Learn looks up the id with at(), so a language without a history must not get through.
  if (chosen.size() != 1 || descriptors_.count(chosen[0]) == 0) return {};
  return chosen;
}

// A word that the user has taken back is offered less willingly, until he uses it again.
void UserHistoryLearner::UpdateGreylist(AndroidDecoderInterface* decoder,
                                        const Changes& changes) const {
  if (!decoding_context_->greylist()) return;
  for (const auto& [word, change] : changes.words) {
    if (!change.is_new && change.count > 0) blacklist_->RemoveGreylistTerm(word);
    if (!change.is_new || change.count == 0) continue;
    for (const auto& [id, descriptor] : descriptors_) {
      const int32_t total = decoder->GetTermCount(descriptor.file_path(), word, "");
      // A fall matters only where the count has reached zero and the user had the word before.
      if (change.count < 0 && total == 0 &&
          std::count(change.owners.begin(), change.owners.end(), id) > 0) {
        VLOG(2) << "Greylisting zero count word: " << word;
        blacklist_->AddGreylistTerm(word, descriptor.language_code(), 1);
      } else if (change.count > 0 && total >= 2) {
        blacklist_->AddGreylistTerm(word, descriptor.language_code(), -1);
      }
    }
  }
}

// What the user types in spite of the blacklist is not unwanted any more. What was there before,
// and has only got other neighbours, is.
void UserHistoryLearner::ReleasePhrases(AndroidDecoderInterface* decoder, const TypedNgram& ngram,
                                        const std::map<std::string, int32_t>& phrases,
                                        std::vector<std::string>* released) const {
  std::vector<std::string> words = WordsOf(ngram);
  if (words.size() > 1 && words[0] == lm::kSentenceStartText) words.erase(words.begin());
  // `phrases` has the typed spelling as its key, the blacklist is searched with the corrected one.
  // Both vectors have the same length, so one index serves for both.
  const std::vector<std::string> as_typed = words;
  std::string lower_case;  // of a first word that is known in both forms
  if (ngram.starts_sentence && language_utils_->IsTitleCase(words[0])) {
    lower_case = language_utils_->ToLowerCase(words[0]);
    if (!IsKnown(decoder, words[0])) {
      // From here on, an empty lower_case means that there is only one form to try.
      words[0] = std::exchange(lower_case, "");
    } else if (!IsKnown(decoder, lower_case)) {
      lower_case.clear();
    }
  }

  const auto release = [&](const std::string& phrase) {
    if (blacklist_->RemoveTerm(phrase)) released->push_back(phrase);
  };
  // Goes from the shortest phrase to the longest: three words give 2, 1, 0. It stops at 1 when the
  // first word has two possible forms, which are handled below.
  for (size_t first = words.size(); first-- > (lower_case.empty() ? 0 : 1);) {
    if (phrases.at(PhraseFrom(as_typed, first)) > 0) release(PhraseFrom(words, first));
  }
  if (lower_case.empty() || phrases.at(PhraseFrom(as_typed, 0)) <= 0) return;
  const std::string capitalized_phrase = PhraseFrom(words, 0);
  words[0] = lower_case;
  const std::string lower_case_phrase = PhraseFrom(words, 0);
  // If only one form is blacklisted, the capital at the sentence start doesn't show that this form
  // was meant, so it stays.
  if (blacklist_->ContainsTerm(capitalized_phrase) && blacklist_->ContainsTerm(lower_case_phrase)) {
    release(capitalized_phrase);
    release(lower_case_phrase);
  }
}

// The user's models

void UserHistoryLearner::SetUserHistoryDescriptor(AndroidDecoderInterface* decoder,
                                                  const LanguageModelDescriptor& descriptor,
                                                  int locale_id) {
  if (descriptor.file_path().empty()) {
    LOG(ERROR) << "A user history needs a file.";
    return;
  }
  MutexLock lock(&mutex_);
  const auto [entry, is_new] = descriptors_.try_emplace(locale_id, descriptor);
  if (is_new) return;
  // The old model is written before its path is lost. Pending counts are not applied here, so they
  // will go to the new file.
  decoder->FlushDynamicLm(entry->second.file_path());
  entry->second = descriptor;
}

void UserHistoryLearner::RemoveUserHistoryDescriptor(AndroidDecoderInterface* decoder,
                                                     std::string_view path) {
  MutexLock lock(&mutex_);
  const auto uses_path = [path](const auto& entry) { return entry.second.file_path() == path; };
  if (std::none_of(descriptors_.begin(), descriptors_.end(), uses_path)) return;
  // Must run while the descriptor is still there, or its share of the pending counts would be
  // lost. It applies and writes the other languages' counts too.
  Apply(decoder, /*release_blacklisted=*/true);
  Flush(decoder);
  // Several locale ids may share the file, so the search goes on after a match.
  for (auto entry = descriptors_.begin(); entry != descriptors_.end();) {
    entry = uses_path(*entry) ? descriptors_.erase(entry) : std::next(entry);
  }
}

void UserHistoryLearner::RemoveWord(AndroidDecoderInterface* decoder, std::string_view word) {
  MutexLock lock(&mutex_);
  for (const auto& [id, descriptor] : descriptors_) {
    decoder->RemoveTerm(descriptor.file_path(), word);
  }
  // Without this, the next Apply would count the word again.
  for (auto entry = pending_.begin(); entry != pending_.end();) {
    entry = entry->first.word == word ? pending_.erase(entry) : std::next(entry);
  }
}

int32_t UserHistoryLearner::GetUserHistoryCount(AndroidDecoderInterface* decoder,
                                                std::string_view word) {
  ReaderMutexLock lock(&mutex_);
  int32_t count = 0;
  for (const auto& [id, descriptor] : descriptors_) {
    // A new word is counted in every model, so a sum would be too high: typed twice with two
    // models, it has 2 in each, and the answer is 2.
    count = std::max(count, decoder->GetTermCount(descriptor.file_path(), word, ""));
  }
  return count;
}

// Writes what the models hold already; n-grams in pending_ stay there until they are applied.
bool UserHistoryLearner::FlushAll(AndroidDecoderInterface* decoder) {
  MutexLock lock(&mutex_);
  if (descriptors_.empty()) LOG(WARNING) << "No user history to write.";
  return Flush(decoder);
}

bool UserHistoryLearner::Flush(AndroidDecoderInterface* decoder) const {
  bool flushed = !descriptors_.empty();
  for (const auto& [id, descriptor] : descriptors_) {
    // Unlike &&, &= still calls the decoder after a failure, so one bad file doesn't keep the
    // others from being written.
    flushed &= decoder->FlushDynamicLm(descriptor.file_path());
  }
  return flushed;
}

}  // namespace decoder
}  // namespace keyboard
