/*
 * Keeps counts and times of n-grams in a trie, where the word ids on the way from the root spell
 * the n-gram, and turns them into log probabilities that fall back to shorter contexts. Single
 * changes go through Set and Remove, which keep total_count_, the sum of the unigram counts, in
 * step with the trie. A node has to count at least as much as its children together, so
 * IncrementNgram and SetNgram lower or drop continuations and raise prefixes. After Build, Init
 * has to check the trie and set the total and the highest id before probabilities or NextTermId
 * are asked for.
 */
#include "inputmethod/keyboard/lm/triemap/mutable-lm.h"

#include <algorithm>
#include <cmath>
#include <ctime>
#include <limits>
#include <optional>
#include <sstream>

#include "base/logging.h"
#include "inputmethod/keyboard/lm/triemap/mutable-lexicon.h"
#include "inputmethod/keyboard/lm/triemap/store-record.h"

namespace keyboard::lm::triemap {
namespace {

constexpr std::string_view kName = "lm";
constexpr int kMaxDepth = 10;  // words of an n-gram
// Also the most nodes that one walk of RemoveTerms or Validate may visit; going beyond it marks
// the store as corrupted.
constexpr int kMaxNgrams = 1000000;
constexpr float kNever = -std::numeric_limits<float>::infinity();

bool AreStorable(absl::Span<const int32_t> ids) {
  return std::all_of(ids.begin(), ids.end(),
                     [](int32_t id) { return id >= 0 && id <= MutableLexicon::kMaxTermId; });
}

}  // namespace

MutableLm::MutableLm(StoreKind kind) : MutableLm(*MutableNgramTrie::Build({}), kind) {
  if (kind == StoreKind::kMutable) SetStartTime(std::time(nullptr));
}

std::unique_ptr<MutableLm> MutableLm::Build(const std::vector<CountedNgram>& ngrams,
                                            StoreKind kind) {
  auto lm = std::make_unique<MutableLm>(kind);
  std::vector<NgramEntry> entries;
  for (const CountedNgram& ngram : ngrams) {
    if (!AreStorable(ngram.term_ids)) {
      LOG(ERROR) << "termid too large.";
      RecordStoreError(StoreError::kNgramTermTooLarge);
      continue;
    }
    entries.push_back({{ngram.term_ids.begin(), ngram.term_ids.end()},
                       {static_cast<uint32_t>(ngram.count), lm->ToUnits(ngram.time)}});
  }
  std::optional<MutableNgramTrie> trie = MutableNgramTrie::Build(entries);
  if (!trie.has_value()) return nullptr;
  // The start time lives in the trie, so it has to move into the new one before that replaces the
  // empty one.
  trie->start_time = lm->GetStartTime();
  lm->trie_ = *std::move(trie);
  return lm;
}

std::unique_ptr<MutableLm> MutableLm::Compacted() const {
  auto lm = Build(GetAllNgrams(), kind_);
  if (lm == nullptr) return nullptr;
  lm->SetPruneCount(GetPruneCount());
  lm->SetStartTime(GetStartTime());
  return lm;
}

std::unique_ptr<MutableLm> MutableLm::Read(std::string_view* bytes) {
  std::string_view rest = *bytes, image;
  if (!ReadRecord(kName, StoreError::kNgramRecord, &rest, &image)) return nullptr;
  speech::MarisaMapper payload(image);
  std::optional<MutableNgramTrie> trie = MutableNgramTrie::Read(&payload);
  if (!trie.has_value() || !IsRead(kName, StoreError::kNgramRecord, payload)) return nullptr;
  *bytes = rest;
  return std::unique_ptr<MutableLm>(new MutableLm(*std::move(trie), StoreKind::kMutable));
}

std::string MutableLm::Serialize() const {
  std::ostringstream payload;
  speech::MarisaWriter writer(&payload);
  trie_.Write(&writer);
  return FrameRecord(payload.str());
}

// A trie map has 24 bits for a count.
int64_t MutableLm::MaxCount() const {
  return kind_ == StoreKind::kMutable ? std::numeric_limits<int32_t>::max() : 0xffffff;
}

MutableNgramTrie::Node MutableLm::Find(Ids ids) const {
  Node node = trie_.Root();
  for (const int32_t id : ids) {
    node = trie_.FindChild(node, id);
    if (!node) break;
  }
  return node;
}

// Words missing on the way are added with the value of the n-gram to come, so that a new prefix
// counts no less than what continues it. Prefixes that exist keep their counts; RaisePrefixes sees
// to them afterwards.
MutableNgramTrie::Node MutableLm::FindOrAdd(Ids ids, NgramValue value) {
  Node node = trie_.Root();
  for (const int32_t id : ids) {
    if (!trie_.FindChild(node, id)) Set(node, id, value);
    node = trie_.FindChild(node, id);
  }
  return node;
}

int64_t MutableLm::SumOfChildren(Node node) const {
  int64_t sum = 0;
  for (const auto& [id, child] : trie_.Children(node)) sum += trie_.GetValue(child).count;
  return sum;
}

void MutableLm::Set(Node parent, int32_t term_id, NgramValue value) {
  if (parent.IsRoot()) {
    const Node child = trie_.FindChild(parent, term_id);
    // The total moves by the difference: a change from 3 to 5 adds 2, a new word with 5 adds 5.
    // max_unigram_id_ does not fall when words go, as it is just the upper end for NextTermId.
    total_count_ += int64_t{value.count} - (child ? trie_.GetValue(child).count : 0);
    max_unigram_id_ = std::max(max_unigram_id_, term_id);
  }
  trie_.SetChild(parent, term_id, value);
}

void MutableLm::Remove(Node parent, int32_t term_id) {
  if (parent.IsRoot()) {
    if (const Node child = trie_.FindChild(parent, term_id)) {
      total_count_ -= trie_.GetValue(child).count;
    }
  }
  trie_.RemoveChild(parent, term_id);
}

// When a count falls below the sum of its continuations, the node goes with all of them and is
// added again bare. With continuations of 5 and 2, a fall from 8 to 7 keeps both, a fall to 6
// drops both.
void MutableLm::SetCount(Node parent, int32_t term_id, int64_t count, uint32_t time) {
  const Node child = trie_.FindChild(parent, term_id);
  const bool falls = child && count < trie_.GetValue(child).count;
  if (count < 1 || (falls && SumOfChildren(child) > count)) Remove(parent, term_id);
  if (count < 1) return;
  Set(parent, term_id, {static_cast<uint32_t>(std::min(count, MaxCount())), time});
}

// Cuts continuations one after the other until they sum to at most `count`. With 5 and 2 and a
// count of 4 the excess is 3: the first falls to 2, the second stays. With a count of 1 the first
// is removed and the second falls to 1.
void MutableLm::LowerChildren(Node node, int64_t count) {
  int64_t excess = SumOfChildren(node) - count;
  for (const auto& [id, child] : trie_.Children(node)) {
    if (excess <= 0) return;
    const NgramValue value = trie_.GetValue(child);
    const int64_t left = std::max<int64_t>(value.count - excess, 0);
    excess -= value.count - left;
    // Deeper levels come first; otherwise SetCount would find their sum too high and drop them.
    LowerChildren(child, left);
    SetCount(node, id, left, value.time);
  }
}

void MutableLm::RaisePrefixes(Ids ids) {
  // From the longest prefix to the shortest, as a raised one adds to the next sum: when 1 2 3
  // rises to 5 and its prefixes have 4, first 1 2 becomes 5 and then 1. `ids` must not be empty.
  for (size_t size = ids.size() - 1; size > 0; --size) {
    const Node parent = Find(ids.first(size - 1));
    const Node node = parent ? trie_.FindChild(parent, ids[size - 1]) : parent;
    if (!node) continue;
    const NgramValue value = trie_.GetValue(node);
    const auto sum = static_cast<uint32_t>(std::min(SumOfChildren(node), MaxCount()));
    if (sum > value.count) Set(parent, ids[size - 1], {sum, value.time});
  }
}

void MutableLm::IncrementOne(Ids ids, const Increment& increment) {
  const Ids context = ids.first(ids.size() - 1);
  const uint32_t time = ToUnits(increment.time);
  const auto added = static_cast<uint32_t>(std::min<int64_t>(increment.delta, MaxCount()));
  // A negative delta adds no missing context, for there would be nothing to lower. The cast makes
  // `added` a huge number then, but it is not used.
  const Node parent = increment.delta > 0 ? FindOrAdd(context, {added, time}) : Find(context);
  if (!parent) return;
  const Node child = trie_.FindChild(parent, ids.back());
  int64_t count = int64_t{child ? trie_.GetValue(child).count : 0} + increment.delta;
  if (increment.max_count > 0) count = std::min<int64_t>(count, increment.max_count);
  // Trims the continuations to fit, where SetCount by itself would drop them all.
  if (increment.alone && child && count > 0) LowerChildren(child, count);
  SetCount(parent, ids.back(), count, time);
  if (increment.delta > 0) RaisePrefixes(ids);
}

int32_t MutableLm::IncrementNgram(int32_t term_id, Ids context, const Increment& increment) {
  std::vector<int32_t> ids(context.begin(), context.end());
  ids.push_back(term_id);
  if (!AreStorable(ids)) return 0;
  // Shortest first: for 3 after 1 2 it counts 3, then 2 3, then 1 2 3. With `alone`, begin starts
  // at 1 and just the full n-gram is counted.
  for (size_t begin = increment.alone ? 1 : ids.size(); begin-- > 0;) {
    IncrementOne(Ids(ids).subspan(begin), increment);
  }
  return GetCount({term_id});
}

void MutableLm::SetNgram(Ids ids, int32_t count, uint32_t time) {
  if (ids.empty() || !AreStorable(ids)) return;
  const Ids context = ids.first(ids.size() - 1);
  if (count < 1) {
    if (const Node parent = Find(context)) Remove(parent, ids.back());
    return;
  }
  count = std::min<int64_t>(count, MaxCount());
  const Node parent = FindOrAdd(context, {static_cast<uint32_t>(count), ToUnits(time)});
  SetCount(parent, ids.back(), count, ToUnits(time));
  RaisePrefixes(ids);
  // Setting 1 2 3 to 5 also sets 2 3 if that has less. If it has 7 it must not be lowered: the
  // recursion stops there, and 3 is not looked at. `time` is passed on in seconds, since the next
  // call converts it itself.
  const Ids shorter = ids.subspan(1);
  if (!shorter.empty() && GetCount(shorter) < count) SetNgram(shorter, count, time);
}

// False ends the whole walk, while too great a depth ends only this branch. `depth` is the number
// of words that lead to `parent`, 0 at the root, so 10 is still allowed.
bool MutableLm::RemoveTermsBelow(Node parent, const absl::flat_hash_set<int32_t>& term_ids,
                                 int depth, int* visits) {
  if (depth > kMaxDepth) {
    RecordStoreError(ErrorOf(StoreError::kNgramRemoveDepth, StoreError::kTrieMapRemoveDepth));
    corrupted_ = true;
    return true;
  }
  std::vector<int32_t> found;
  for (const auto& [id, child] : trie_.Children(parent)) {
    if (++*visits > kMaxNgrams) {
      RecordStoreError(ErrorOf(StoreError::kNgramRemoveVisits, StoreError::kTrieMapRemoveVisits));
      corrupted_ = true;
      return false;
    }
    if (term_ids.contains(id)) {
      found.push_back(id);
    } else if (!RemoveTermsBelow(child, term_ids, depth + 1, visits)) {
      return false;
    }
  }
  // Removed after the loop, so that children do not go while they are walked. What continues a
  // found word goes with it and needs no visit.
  for (const int32_t id : found) Remove(parent, id);
  return true;
}

void MutableLm::RemoveTerms(const std::vector<int32_t>& term_ids) {
  if (term_ids.empty() || !AreStorable(term_ids)) return;
  int visits = 0;
  RemoveTermsBelow(trie_.Root(), {term_ids.begin(), term_ids.end()}, 0, &visits);
}

// What continues a removed n-gram goes with it, even if must_go would spare it. Ids removed
// further down are not returned: with a minimum count of 2, if 1 has 3 and 1 2 has 1, just 1 2
// goes and the result is empty.
template <typename Predicate>
std::vector<int32_t> MutableLm::Prune(Node parent, const Predicate& must_go) {
  std::vector<int32_t> removed;
  for (const auto& [id, child] : trie_.Children(parent)) {
    if (must_go(trie_.GetValue(child))) {
      removed.push_back(id);
    } else {
      Prune(child, must_go);
    }
  }
  for (const int32_t id : removed) Remove(parent, id);
  return removed;
}

std::vector<int32_t> MutableLm::PruneNgramsOlderThan(uint32_t time) {
  const uint32_t limit = ToUnits(time);
  return Prune(trie_.Root(), [limit](const NgramValue& value) { return value.time < limit; });
}

std::vector<int32_t> MutableLm::PruneNgramsBelowCount(int32_t min_count) {
  return Prune(trie_.Root(), [min_count](const NgramValue& value) {
    // Compared as signed numbers, so that a negative min_count removes nothing instead of turning
    // into a huge limit.
    return static_cast<int64_t>(value.count) < min_count;
  });
}

// A natural logarithm. With a minimum of 10, a word seen once in 2 gets log(1/10), not log(1/2).
float MutableLm::LogProb(uint32_t count, int64_t context_count, int order) const {
  const int64_t least = order == 1 ? unigram_min_denominator_ : ngram_min_denominator_;
  return std::log(static_cast<float>(count) / static_cast<float>(std::max(context_count, least)));
}

// Drops words from the front until an n-gram is stored, adding the penalty for each. If 1 2 3 is
// missing but 2 3 has 4 and 2 has 10, the result is one penalty plus log(4/10) with an order of 2,
// given a minimum of at most 10.
float MutableLm::GetLogProb(Ids ids, int32_t* matched_order) const {
  if (!AreStorable(ids)) return kNever;
  float penalty = 0;
  for (; !ids.empty(); ids.remove_prefix(1)) {
    const Node context = Find(ids.first(ids.size() - 1));
    const Node node = context ? trie_.FindChild(context, ids.back()) : context;
    if (node) {
      // For a single word the context is the root, and total_count_ takes the place of its count.
      const int64_t context_count = ids.size() > 1 ? trie_.GetValue(context).count : total_count_;
      *matched_order = ids.size();
      return penalty + LogProb(trie_.GetValue(node).count, context_count, ids.size());
    }
    penalty += kBackoffPenalty;
  }
  *matched_order = 0;
  return kNever;
}

// Unlike GetLogProb it goes on to shorter contexts after a match, so a word may come up again and
// keeps its best value. It stops before the empty context: bare unigrams add nothing.
void MutableLm::Predict(Ids context, std::map<int32_t, float>* log_probs) const {
  if (!AreStorable(context)) return;
  float penalty = 0;
  for (; !context.empty(); context.remove_prefix(1)) {
    if (const Node node = Find(context)) {
      const int64_t context_count = trie_.GetValue(node).count;
      for (const auto& [id, child] : trie_.Children(node)) {
        const float log_prob =
            penalty + LogProb(trie_.GetValue(child).count, context_count, context.size() + 1);
        const auto [entry, is_new] = log_probs->try_emplace(id, log_prob);
        if (!is_new) entry->second = std::max(entry->second, log_prob);
      }
    }
    penalty += kBackoffPenalty;
  }
}

void MutableLm::SetUnigramMinDenominator(int32_t min_denominator) {
  CHECK(min_denominator > 0);
  unigram_min_denominator_ = min_denominator;
}

void MutableLm::SetNgramMinDenominator(int32_t min_denominator) {
  CHECK(min_denominator > 0);
  ngram_min_denominator_ = min_denominator;
}

int32_t MutableLm::GetCount(Ids ids) const {
  if (ids.empty() || !AreStorable(ids)) return 0;
  const Node node = Find(ids);
  return node ? trie_.GetValue(node).count : 0;
}

CountedNgram MutableLm::Describe(Node node, const std::vector<int32_t>& path) const {
  const NgramValue value = trie_.GetValue(node);
  return {path, static_cast<int32_t>(value.count), value.time * SecondsPerUnit()};
}

CountedNgram MutableLm::GetUnigram(int32_t term_id) const {
  const Node node = AreStorable({term_id}) ? Find({term_id}) : Node();
  return node ? Describe(node, {term_id}) : CountedNgram();
}

int32_t MutableLm::GetTotalCount() const {
  return std::min<int64_t>(total_count_, std::numeric_limits<int32_t>::max());
}

// Ids are dense, for new words take over those of removed ones.
int32_t MutableLm::NextTermId(int32_t after_id, uint32_t since) const {
  // A negative after_id begins at 0. To go through the words, start with -1 and pass in the last
  // result: with 3 and 7 recent enough, this gives 3, 7 and -1.
  for (int32_t id = std::max(after_id, -1) + 1; id <= max_unigram_id_; ++id) {
    const Node node = trie_.FindChild(trie_.Root(), id);
    if (node && trie_.GetValue(node).time >= ToUnits(since)) return id;
  }
  return -1;
}

void MutableLm::Collect(Node node, uint32_t since, std::vector<int32_t>* path,
                        std::vector<CountedNgram>* ngrams) const {
  for (const auto& [id, child] : trie_.Children(node)) {
    // Also skips what continues the n-gram, even if that is newer. `since` has to be in stored
    // units here, not in seconds.
    if (trie_.GetValue(child).time < since) continue;
    path->push_back(id);
    ngrams->push_back(Describe(child, *path));
    Collect(child, since, path, ngrams);
    path->pop_back();
  }
}

std::vector<CountedNgram> MutableLm::GetNgramsOfTerm(int32_t term_id, uint32_t since) const {
  std::vector<CountedNgram> ngrams;
  const Node node = AreStorable({term_id}) ? Find({term_id}) : Node();
  if (!node || trie_.GetValue(node).time < ToUnits(since)) return ngrams;
  std::vector<int32_t> path = {term_id};
  ngrams.push_back(Describe(node, path));
  Collect(node, ToUnits(since), &path, &ngrams);
  return ngrams;
}

std::vector<CountedNgram> MutableLm::GetAllNgrams() const {
  std::vector<CountedNgram> ngrams;
  std::vector<int32_t> path;
  // No unsigned time is below 0, so nothing is skipped.
  Collect(trie_.Root(), 0, &path, &ngrams);
  return ngrams;
}

std::vector<CountedNgram> MutableLm::GetUnigrams() const {
  std::vector<CountedNgram> unigrams;
  for (const auto& [id, child] : trie_.Children(trie_.Root())) {
    unigrams.push_back(Describe(child, {id}));
  }
  return unigrams;
}

StoreError MutableLm::FindFault(Node parent, int32_t max_term_id, int depth, int* visits) const {
  // 0 means no limit, as for the children of the root. `depth` is the number of words in the
  // children's n-grams, from 1.
  const int64_t parent_count = depth > 1 ? trie_.GetValue(parent).count : 0;
  const auto children = trie_.Children(parent);
  for (const auto& [id, child] : children) {
    // A stored count beyond the range of int32_t turns negative here, and the check below catches
    // it.
    const auto count = static_cast<int32_t>(trie_.GetValue(child).count);
    if (++*visits > kMaxNgrams) {
      LOG(ERROR) << "Exceeded max entries: " << kMaxNgrams;
      return ErrorOf(StoreError::kNgramSize, StoreError::kTrieMapNgramSize);
    }
    if (id < 0 || id > max_term_id) {
      LOG(ERROR) << "Invalid termid " << id;
      return ErrorOf(StoreError::kNgramTermId, StoreError::kTrieMapNgramTermId);
    }
    if (count < 0 || (parent_count > 0 && count > parent_count)) {
      LOG(ERROR) << "Invalid count " << count;
      return ErrorOf(StoreError::kNgramCount, StoreError::kTrieMapNgramCount);
    }
    if (depth < kMaxDepth) {
      const StoreError fault = FindFault(child, max_term_id, depth + 1, visits);
      if (fault != StoreError::kNone) return fault;
    } else if (!trie_.Children(child).empty()) {
      LOG(ERROR) << "Exceeded max depth.";
      return ErrorOf(StoreError::kNgramDepth, StoreError::kTrieMapNgramDepth);
    }
  }
  if (children.size() > static_cast<size_t>(max_term_id)) {
    LOG(ERROR) << "Exceeded max allocated termid.";
    return StoreError::kNgramChildren;
  }
  return StoreError::kNone;
}

bool MutableLm::Validate(int32_t max_term_id) {
  int visits = 0;
  const StoreError fault = FindFault(trie_.Root(), max_term_id, 1, &visits);
  if (fault == StoreError::kNone) return true;
  RecordStoreError(fault);
  corrupted_ = true;
  return false;
}

bool MutableLm::Init(int32_t max_term_id) {
  if (!Validate(max_term_id)) return false;
  // Build fills the trie without setting these two. An upper bound is enough for max_unigram_id_,
  // since NextTermId passes over ids that have no unigram.
  total_count_ = SumOfChildren(trie_.Root());
  max_unigram_id_ = max_term_id;
  return true;
}

}  // namespace keyboard::lm::triemap
