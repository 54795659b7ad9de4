/*
 * Learns words and n-grams and turns their counts into log-probabilities. Text is split into
 * words, the lexicon maps these to ids, and the n-gram store counts and scores by id, so both
 * stores must change together. Counting, pruning and scoring first mend a damaged model; const
 * lookups cannot, and several of them answer with nothing instead. Ids of removed words are given
 * out again, which is why removal runs through RemoveWords and starts a new lexicon version, by
 * which holders of ids notice that theirs are stale.
 */
#include "inputmethod/keyboard/decoder/lm/dynamic/dynamic-lm.h"

#include <algorithm>
#include <ctime>
#include <limits>

#include "absl/strings/str_join.h"
#include "absl/strings/str_split.h"
#include "base/logging.h"
#include "base/strings.h"
#include "inputmethod/keyboard/decoder/lm/dynamic/dynamic-lm-scorer.h"
#include "inputmethod/keyboard/decoder/metrics/metrics-manager.h"
#include "inputmethod/keyboard/decoder/proto/metrics.pb.h"
#include "inputmethod/keyboard/lm/base/constants.h"

namespace keyboard::decoder::lm {
namespace {

using keyboard::lm::kNotReservedId;
using keyboard::lm::kUnknownId;
using keyboard::lm::triemap::CountedNgram;
using metrics::MetricsManager;

constexpr float kNever = -std::numeric_limits<float>::infinity();
constexpr int32_t kMaxNgramOrder = 10;
constexpr int32_t kSecondsPerDay = 86400;

std::vector<std::string_view> SplitContext(std::string_view context) {
  std::vector<std::string_view> words;
  for (const absl::string_view word : absl::StrSplit(Sv(context), ' ', absl::SkipEmpty())) {
    words.push_back(StdSv(word));
  }
  return words;
}

bool AreDenominators(int32_t unigram, int32_t ngram) {
  if (unigram > 0 && ngram > 0) return true;
  LOG(ERROR) << "Invalid minimum denominators: " << unigram << ", " << ngram;
  return false;
}

DynamicLm::Options Checked(DynamicLm::Options options) {
  options.max_ngram_order = std::clamp(options.max_ngram_order, 1, kMaxNgramOrder);
  if (!AreDenominators(options.min_unigram_denominator, options.min_ngram_denominator)) {
    options.min_unigram_denominator = DynamicLm::Options().min_unigram_denominator;
    options.min_ngram_denominator = DynamicLm::Options().min_ngram_denominator;
  }
  return options;
}

}  // namespace

DynamicLm::DynamicLm(const LanguageModelDescriptor& descriptor, const Options& options)
    : descriptor_(descriptor), options_(Checked(options)) {
  Install(MakeStores(descriptor.version_code()));
}

DynamicLm::~DynamicLm() = default;

// The denominators live in `options_` and are handed to whatever Lm comes in, so that a Reset does
// not lose values given to SetMinDenominators.
void DynamicLm::Install(std::unique_ptr<Stores> stores) {
  stores_ = std::move(stores);
  ApplyMinDenominators();
}

void DynamicLm::Configure(const LanguageModelDescriptor& descriptor, const Options& options) {
  descriptor_ = descriptor;
  options_ = Checked(options);
  ApplyMinDenominators();
}

void DynamicLm::ApplyMinDenominators() {
  lm().SetUnigramMinDenominator(options_.min_unigram_denominator);
  lm().SetNgramMinDenominator(options_.min_ngram_denominator);
}

void DynamicLm::SetMinDenominators(int32_t unigram, int32_t ngram) {
  if (!AreDenominators(unigram, ngram)) return;
  options_.min_unigram_denominator = unigram;
  options_.min_ngram_denominator = ngram;
  ApplyMinDenominators();
}

// The new stores take the kind of the old ones, not that of the descriptor. Emptying counts as a
// removal of words, so that ids handed out before are seen to be void.
void DynamicLm::Reset() {
  Install(MakeStores(stores_->version_code));
  NoteRemovedTerms();
  modified_ = true;
}

bool DynamicLm::IsCorrupted() const { return lm().IsCorrupted(); }

void DynamicLm::Stores::RecordError(StoreError of_mutable, StoreError of_trie_map) const {
  const bool is_mutable = version_code == LanguageModelDescriptor::VERSION_MUTABLE_TRIEMAP;
  RecordStoreError(is_mutable ? of_mutable : of_trie_map);
}

// A load that gave a definite answer sets `reload_tried_`, and while that is set, further damage
// empties the model at once. Without the mark, a file that loads but turns out damaged again would
// be read anew on every call.
void DynamicLm::MendIfCorrupted() {
  if (!IsCorrupted()) return;
  stores_->RecordError(StoreError::kMutableCorrupted, StoreError::kTrieMapCorrupted);
  modified_ = true;
  if (reload_tried_) {
    stores_->RecordError(StoreError::kMutableCorruptedAgain, StoreError::kTrieMapCorruptedAgain);
    Reset();
    return;
  }
  const LoadResult result = Load();
  if (result == LoadResult::kUnreadable) return;  // next time, maybe: nothing is written until then
  reload_tried_ = true;
  if (result == LoadResult::kLoaded) {
    stores_->RecordError(StoreError::kMutableReloaded, StoreError::kTrieMapReloaded);
  } else {
    stores_->RecordError(StoreError::kMutableNotReloaded, StoreError::kTrieMapNotReloaded);
    Reset();
  }
}

// Collects from the last word backwards and turns the list round at the end. With "see" and "you"
// known, "see other you" gives the id of "you" alone. Reserved ids such as that of "<S>" are
// accepted. A result shorter than `words` tells callers that a word was unknown or over the limit.
template <typename Words>
std::vector<int32_t> DynamicLm::KnownIds(const Words& words, size_t max_words) const {
  std::vector<int32_t> ids;
  for (auto word = words.rbegin(); word != words.rend() && ids.size() < max_words; ++word) {
    const int32_t id = lexicon().GetTermId(*word);
    if (id == kUnknownId) break;
    ids.push_back(id);
  }
  std::reverse(ids.begin(), ids.end());
  return ids;
}

// One version for one word: the last n entries of `added_terms_` belong to the last n versions,
// which TermsAddedSince relies on.
void DynamicLm::NoteAddedTerm(std::string_view term) {
  ++lexicon_version_;
  added_terms_.emplace_back(term);
}

// With the list emptied, the distance to an earlier version is larger than the list, and
// TermsAddedSince answers nothing.
void DynamicLm::NoteRemovedTerms() {
  ++lexicon_version_;
  added_terms_.clear();
}

// The word itself is added to the lexicon when new, but unknown context words are not: they cut
// the context short at that point.
int32_t DynamicLm::IncrementNgram(std::string_view term, std::string_view context,
                                  const Increment& increment) {
  MendIfCorrupted();
  const bool is_new = lexicon().GetTermId(term) == kUnknownId;
  // What was never learnt leaves no trace when it is unlearnt.
  if (is_new && (increment.delta < 1 || NumTerms() >= options_.max_terms)) return 0;
  const std::vector<std::string_view> words = SplitContext(context);
  const size_t max_context_words = options_.max_ngram_order - 1;
  // Counting alone needs the full context, so a new word, an unknown context word or too long a
  // context ends here with the plain count of the word. At order 3, "a b c" has three words but at
  // most two ids, so nothing is counted.
  if (increment.alone && !words.empty() &&
      (is_new || KnownIds(words, max_context_words).size() < words.size())) {
    return GetNgramCount(term, "");
  }
  const int32_t id = lexicon().AddTerm(term);
  if (id < kNotReservedId) return 0;
  if (is_new) NoteAddedTerm(term);
  modified_ = true;
  // The context is looked up after AddTerm, so a new word that also stands in its own context is
  // found there.
  const int32_t count =
      lm().IncrementNgram(id, KnownIds(words, max_context_words),
                          {increment.delta, increment.max_count, increment.time, increment.alone});
  if (count == 0) RemoveWords({id});
  return count;
}

// An n-gram with an unknown word cannot be stored, so there is nothing to remove. The words are
// not cut to the maximum order, since dropping the first ones would remove a shorter n-gram that
// was not meant.
void DynamicLm::RemoveNgram(const std::vector<std::string_view>& words) {
  const std::vector<int32_t> ids = KnownIds(words, words.size());
  if (ids.size() < words.size()) return;
  if (ids.size() == 1) {
    RemoveTerm(words[0]);
    return;
  }
  lm().SetNgram(ids, 0, 0);
  modified_ = true;
}

// Unlike IncrementNgram, this adds unknown context words too and does not look at `max_terms`.
void DynamicLm::SetNgram(std::string_view term, std::string_view context, int32_t count,
                         uint32_t time) {
  MendIfCorrupted();
  std::vector<std::string_view> words = SplitContext(context);
  words.push_back(term);
  if (count < 1) {
    RemoveNgram(words);
    return;
  }
  const size_t order = options_.max_ngram_order;
  if (words.size() > order) words.erase(words.begin(), words.end() - order);
  std::vector<int32_t> ids, new_ids;
  bool is_good = true;
  for (const std::string_view word : words) {
    const bool is_new = lexicon().GetTermId(word) == kUnknownId;
    ids.push_back(lexicon().AddTerm(word));
    is_good = ids.back() >= kNotReservedId;
    // The n-gram is stored whole or not at all. For "y" after "x <S>", a new "x" is added, "<S>"
    // ends the loop, and "x" is taken out again below because it has no count.
    if (!is_good) break;
    if (!is_new) continue;
    new_ids.push_back(ids.back());
    NoteAddedTerm(word);
  }
  if (is_good) lm().SetNgram(ids, count, time);
  // A word that nothing is known about would never leave the lexicon.
  new_ids.erase(std::remove_if(new_ids.begin(), new_ids.end(),
                               [this](int32_t id) { return lm().GetCount({id}) > 0; }),
                new_ids.end());
  RemoveWords(new_ids);
  modified_ = modified_ || is_good;
}

// The next new word gets the id of a removed one, so that no n-gram may keep it.
void DynamicLm::RemoveWords(const std::vector<int32_t>& ids) {
  // Returns before NoteRemovedTerms, as a new version without a removal would make holders of ids
  // throw them away for nothing.
  if (ids.empty()) return;
  lm().RemoveTerms(ids);
  for (const int32_t id : ids) lexicon().RemoveTerm(lexicon().GetTerm(id));
  NoteRemovedTerms();
  modified_ = true;
}

bool DynamicLm::RemoveTerm(std::string_view term) {
  const int32_t id = lexicon().GetTermId(term);
  if (id < kNotReservedId) return false;
  RemoveWords({id});
  return true;
}

void DynamicLm::PruneNgramsOlderThan(uint32_t time) {
  MetricsManager* const manager = MetricsManager::GetInstance();
  const int64_t days = (std::time(nullptr) - int64_t{time}) / kSecondsPerDay;
  manager->RecordLongHistogram(metrics::DYNAMIC_LM_USER_HISTORY_PRUNE_NGRAMS_OLDER_THAN_DAYS, days);
  MendIfCorrupted();
  manager->RecordLongHistogram(metrics::DYNAMIC_LM_USER_HISTORY_UNIGRAM_ADD_COUNT,
                               lexicon().NumAddedTerms());
  manager->RecordLongHistogram(metrics::DYNAMIC_LM_USER_HISTORY_UNIGRAM_REMOVE_COUNT,
                               lexicon().NumRemovedTerms());
  const std::vector<int32_t> removed = lm().PruneNgramsOlderThan(time);
  RemoveWords(removed);
  manager->RecordLongHistogram(metrics::DYNAMIC_LM_USER_HISTORY_PRUNE_UNIGRAM_COUNT,
                               removed.size());
  modified_ = true;
}

void DynamicLm::PruneNgramsBelowCount(int32_t min_count) {
  MetricsManager* const manager = MetricsManager::GetInstance();
  manager->RecordIntegerHistogram(metrics::DYNAMIC_LM_USER_HISTORY_PRUNE_NGRAMS_BELOW_COUNT,
                                  min_count);
  MendIfCorrupted();
  const std::vector<int32_t> removed = lm().PruneNgramsBelowCount(min_count);
  RemoveWords(removed);
  manager->RecordLongHistogram(metrics::DYNAMIC_LM_USER_HISTORY_PRUNED_UNIGRAM_COUNT_BY_COUNT,
                               removed.size());
  modified_ = true;
}

// Sorts the words with those to remove in front, cuts the list to them and removes them in one
// batch. A negative target counts as 0.
int32_t DynamicLm::PruneLexicon(int32_t target_terms, bool by_age) {
  MetricsManager* const manager = MetricsManager::GetInstance();
  manager->RecordIntegerHistogram(
      by_age ? metrics::DYNAMIC_LM_USER_HISTORY_LEXICON_AGE_PRUNE_TARGET_COUNT
             : metrics::DYNAMIC_LM_USER_HISTORY_LEXICON_COUNT_PRUNE_TARGET_COUNT,
      target_terms);
  MendIfCorrupted();
  target_terms = std::max(target_terms, 0);
  std::vector<CountedNgram> words = lm().GetUnigrams();
  // Reserved words neither count towards the target nor get removed.
  words.erase(
      std::remove_if(words.begin(), words.end(),
                     [](const CountedNgram& word) { return word.term_ids[0] < kNotReservedId; }),
      words.end());
  if (words.size() <= static_cast<size_t>(target_terms)) return 0;
  std::stable_sort(words.begin(), words.end(),
                   [by_age](const CountedNgram& a, const CountedNgram& b) {
                     return by_age ? a.time < b.time : a.count < b.count;
                   });
  // Later prunings keep a start time that is not 0. `words[0]` is the oldest, and it exists, as
  // the list is longer than a target of at least 0.
  if (by_age && lm().GetStartTime() == 0) lm().SetStartTime(words[0].time);
  words.resize(words.size() - target_terms);
  std::vector<int32_t> ids;
  for (const CountedNgram& word : words) ids.push_back(word.term_ids[0]);
  RemoveWords(ids);
  lm().SetPruneCount(lm().GetPruneCount() + 1);
  manager->RecordIntegerHistogram(
      by_age ? metrics::DYNAMIC_LM_USER_HISTORY_LEXICON_AGE_PRUNED_UNIGRAM_COUNT
             : metrics::DYNAMIC_LM_USER_HISTORY_LEXICON_COUNT_PRUNED_UNIGRAM_COUNT,
      ids.size());
  return ids.size();
}

// What each word that could not be used adds.
float DynamicLm::ScoreOfMissing(size_t num_words, size_t max_words, size_t num_ids) const {
  const float each = options_.max_ngram_order == 5 ? 0.5f : lm().GetBackoffPenalty();
  // Words beyond `max_words` would not be used anyway and add nothing. At order 3, "other see you"
  // has 3 words and 2 ids, so one word is missing. `num_ids` must not exceed either limit, since
  // the difference is unsigned.
  return each * (std::min(num_words, max_words) - num_ids);
}

float DynamicLm::LogProb(const std::vector<int32_t>& ids, size_t num_words,
                         int32_t* matched_order) const {
  *matched_order = 0;
  // No ids means no words or an unknown last one, because KnownIds stops there at once.
  if (ids.empty()) return kNever;
  return lm().GetLogProb(ids, matched_order) +
         ScoreOfMissing(num_words, options_.max_ngram_order, ids.size());
}

float DynamicLm::LogProb(absl::Span<const std::string> words, int32_t* matched_order) const {
  return LogProb(KnownIds(words, options_.max_ngram_order), words.size(), matched_order);
}

float DynamicLm::GetLogProb(absl::Span<const std::string> words, int32_t* matched_order) {
  MendIfCorrupted();
  return LogProb(words, matched_order);
}

int32_t DynamicLm::GetTermId(std::string_view term) const { return lexicon().GetTermId(term); }

// At version 7 with 3 noted words, version 5 gets the last 2, and version 3 gets nothing, because
// 4 is more than 3. A version not yet reached wraps to a huge difference and gets nothing as well.
// The span points into `added_terms_` and holds until words come or go.
std::optional<absl::Span<const std::string>> DynamicLm::TermsAddedSince(uint64_t version) const {
  const uint64_t count = lexicon_version_ - version;
  if (count > added_terms_.size()) return std::nullopt;
  return absl::MakeConstSpan(added_terms_).last(count);
}

// Does for ids what KnownIds does for words. The search runs backwards over at most `order` ids,
// and `base()` turns the hit into the place right after the unknown id. For 10, unknown, 12 this
// leaves 12; without an unknown id the last `order` ids stay.
float DynamicLm::GetLogProb(absl::Span<const int32_t> term_ids, int32_t* matched_order) {
  MendIfCorrupted();
  const size_t order = options_.max_ngram_order;
  const auto last = term_ids.rbegin() + std::min(order, term_ids.size());
  const auto first = std::find(term_ids.rbegin(), last, kUnknownId);
  return LogProb({first.base(), term_ids.end()}, term_ids.size(), matched_order);
}

// One less than the order, as the word to come takes the last place.
std::vector<int32_t> DynamicLm::HistoryIds(absl::Span<const std::string> context) const {
  return KnownIds(context, options_.max_ngram_order - 1);
}

std::vector<std::pair<std::string, float>> DynamicLm::NextWords(const std::vector<int32_t>& history,
                                                                size_t num_context_words) const {
  const float missing =
      ScoreOfMissing(num_context_words, options_.max_ngram_order - 1, history.size());
  std::map<int32_t, float> log_probs;
  lm().Predict(history, &log_probs);
  std::vector<std::pair<std::string, float>> words;
  for (const auto& [id, log_prob] : log_probs) {
    // Reserved ids such as that of "<S>" are no words to suggest.
    if (id >= kNotReservedId) words.emplace_back(lexicon().GetTerm(id), log_prob + missing);
  }
  return words;
}

void DynamicLm::PredictNextWords(absl::Span<const std::string> context,
                                 std::map<std::string, float>* words) {
  MendIfCorrupted();
  for (auto& [word, score] : NextWords(HistoryIds(context), context.size())) {
    const auto [entry, is_new] = words->try_emplace(std::move(word), score);
    if (!is_new) entry->second = std::max(entry->second, score);
  }
}

std::unique_ptr<DynamicLmScorer> DynamicLm::CreateScorer(std::string_view context) const {
  return IsCorrupted() ? nullptr : std::make_unique<DynamicLmScorer>(this, context);
}

bool DynamicLm::ContainsTerm(std::string_view term) const {
  return lexicon().GetTermId(term) >= kNotReservedId;
}

int32_t DynamicLm::NumTerms() const { return lexicon().NumTerms(); }
int32_t DynamicLm::NumNgrams() const { return lm().NumNgrams(); }
int32_t DynamicLm::TotalUnigramCount() const { return lm().GetTotalCount(); }
int32_t DynamicLm::GetPruneCount() const { return lm().GetPruneCount(); }
int64_t DynamicLm::GetStartTime() const { return lm().GetStartTime(); }

// Passes the whole context, ids of unknown words included. KnownIds would shorten it and so return
// the count of another n-gram.
int32_t DynamicLm::GetNgramCount(std::string_view term, std::string_view context) const {
  if (IsCorrupted() || !ContainsTerm(term)) return 0;
  std::vector<int32_t> ids;
  for (const std::string_view word : SplitContext(context)) {
    ids.push_back(lexicon().GetTermId(word));
  }
  ids.push_back(lexicon().GetTermId(term));
  return lm().GetCount(ids);
}

uint32_t DynamicLm::GetTermTimestamp(std::string_view term) const {
  if (IsCorrupted() || !ContainsTerm(term)) return 0;
  return lm().GetUnigram(lexicon().GetTermId(term)).time;
}

void DynamicLm::ForEachTerm(absl::FunctionRef<void(std::string_view term)> visit) const {
  lexicon().ForEachTerm([visit](int32_t, std::string_view term) { visit(term); });
}

// Unknown texts and "" lead to the same id, so a walk whose current word is removed between two
// calls begins again.
std::string DynamicLm::NextTerm(std::string_view term, uint32_t since) const {
  if (IsCorrupted()) return "";
  int32_t id = lexicon().GetTermId(term);
  while ((id = lm().NextTermId(id, since)) >= 0) {
    std::string next = lexicon().GetTerm(id);
    // The walk goes on from the text: one that leads elsewhere could send it in circles.
    if (id >= kNotReservedId && lexicon().GetTermId(next) == id) return next;
  }
  return "";
}

std::string DynamicLm::TextOf(absl::Span<const int32_t> ids) const {
  return absl::StrJoin(
      ids, " ", [this](std::string* text, int32_t id) { text->append(lexicon().GetTerm(id)); });
}

// Does not ask ContainsTerm first, so that "<S>" can be given here, although NextTerm does not
// return it.
std::vector<DynamicLm::NgramInfo> DynamicLm::GetNgramsOfTerm(std::string_view term,
                                                             uint32_t since) const {
  std::vector<NgramInfo> ngrams;
  if (IsCorrupted()) return ngrams;
  for (const CountedNgram& ngram : lm().GetNgramsOfTerm(lexicon().GetTermId(term), since)) {
    ngrams.push_back({TextOf(ngram.term_ids), ngram.count, ngram.time});
  }
  return ngrams;
}

std::pair<uint32_t, uint32_t> DynamicLm::GetTimestampRange() const {
  const std::vector<CountedNgram> words = lm().GetUnigrams();
  if (words.empty()) return {0, 0};
  const auto [oldest, newest] = std::minmax_element(
      words.begin(), words.end(),
      [](const CountedNgram& a, const CountedNgram& b) { return a.time < b.time; });
  return {oldest->time, newest->time};
}

}  // namespace keyboard::decoder::lm
