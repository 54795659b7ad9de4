/*
 * Keeps counts of word sequences in a trie and turns them into log probabilities; the trie itself
 * is a template parameter. Counting an n-gram also counts its suffixes, so that a lookup can drop
 * leading words until something matches. The rule behind the updates is that an n-gram counts at
 * least as much as its continuations together: SetCount() drops continuations that are too many,
 * RaisePrefixes() lifts prefixes that are too low. Single words change through Set() and Remove(),
 * which keep the total that serves as their denominator. A store that is already filled needs
 * Init() first, which checks it and derives that total.
 */
#ifndef INPUTMETHOD_KEYBOARD_LM_TRIEMAP_COUNTING_LM_H_
#define INPUTMETHOD_KEYBOARD_LM_TRIEMAP_COUNTING_LM_H_

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "absl/container/flat_hash_set.h"
#include "absl/types/span.h"
#include "base/logging.h"
#include "inputmethod/keyboard/lm/triemap/mutable-lm-interface.h"
#include "inputmethod/keyboard/lm/triemap/store-errors.h"

namespace keyboard::lm::triemap {

// Counts n-grams in a trie, whatever its kind: all rules of counting, pruning and probabilities.
//
// Each node of the trie is an n-gram, the root the empty one; its children continue it. `Store`
// offers
//
//   struct Value { int32_t count; uint32_t time; };  // times in units of its own
//   Node: false for none; IsRoot()
//   Node Root() const;
//   Node FindChild(node, term_id) const;
//   Value GetValue(node) const;
//   vector of (term id, Node) Children(node) const;
//   bool SetChild(node, term_id, value);  // false when there is no room
//   void RemoveChild(node, term_id);      // with all below it
//   bool IsDamaged() const;
//   kMaxTermId, kMaxCount, kSecondsPerTimeUnit, and the errors that it reports
template <typename Store>
class CountingLm : public MutableLmInterface {
 public:
  int32_t IncrementNgram(int32_t term_id, absl::Span<const int32_t> context,
                         const Increment& increment) override;
  void SetNgram(absl::Span<const int32_t> term_ids, int32_t count, uint32_t time) override;
  void RemoveTerms(const std::vector<int32_t>& term_ids) override;
  std::vector<int32_t> PruneNgramsOlderThan(uint32_t time) override;
  std::vector<int32_t> PruneNgramsBelowCount(int32_t min_count) override;

  float GetLogProb(absl::Span<const int32_t> term_ids, int32_t* matched_order) const override;
  void Predict(absl::Span<const int32_t> context,
               std::map<int32_t, float>* log_probs) const override;
  void SetUnigramMinDenominator(int32_t min_denominator) override;
  void SetNgramMinDenominator(int32_t min_denominator) override;
  float GetBackoffPenalty() const override { return kBackoffPenalty; }

  int32_t GetCount(absl::Span<const int32_t> term_ids) const override;
  CountedNgram GetUnigram(int32_t term_id) const override;
  int32_t GetTotalCount() const override;
  // Builds the whole list just to count it, so the cost grows with the trie.
  int32_t NumNgrams() const override { return GetAllNgrams().size(); }
  int32_t NextTermId(int32_t after_id, uint32_t since) const override;
  std::vector<CountedNgram> GetNgramsOfTerm(int32_t term_id, uint32_t since) const override;
  std::vector<CountedNgram> GetAllNgrams() const override;
  std::vector<CountedNgram> GetUnigrams() const override;

  bool Init(int32_t max_term_id, int32_t max_terms) override;
  bool Validate(int32_t max_term_id, int32_t max_terms) override;
  bool IsCorrupted() const override { return corrupted_ || store_.IsDamaged(); }

 protected:
  // The total starts at 0 whatever the store holds, so a filled store needs Init() before its
  // unigram probabilities mean anything.
  explicit CountingLm(Store store) : store_(std::move(store)) {}

  const Store& store() const { return store_; }
  // Changes made through this reference bypass the total and the highest id. Init() derives both
  // again.
  Store& store() { return store_; }

 private:
  using Node = typename Store::Node;
  using Value = typename Store::Value;
  using Ids = absl::Span<const int32_t>;

  static constexpr float kBackoffPenalty = -1;  // for each word of context that is given up
  static constexpr int kMaxDepth = 10;          // words of an n-gram
  // A bound for the walks of FindFault() and RemoveTermsBelow(), which give up beyond it. Adding
  // n-grams does not look at it.
  static constexpr int kMaxNgrams = 1000000;
  static constexpr float kNever = -std::numeric_limits<float>::infinity();

  static bool AreStorable(Ids ids);
  // Rounds down, so times within one unit are equal once stored. Limits must go through this too
  // before they are compared with stored times.
  static uint32_t ToUnits(uint32_t time) { return time / Store::kSecondsPerTimeUnit; }

  Node Find(Ids ids) const;
  // Adds what is missing on the way.
  Node FindOrAdd(Ids ids, Value value);
  int64_t SumOfChildren(const Node& node) const;

  // These two keep the total.
  bool Set(const Node& parent, int32_t term_id, Value value);
  void Remove(const Node& parent, int32_t term_id);
  // Removes what continues the n-gram when that would count more than the n-gram itself, and the
  // n-gram when nothing is left of it.
  void SetCount(const Node& parent, int32_t term_id, int64_t count, uint32_t time);
  void RaisePrefixes(Ids ids);

  void IncrementOne(Ids ids, const Increment& increment);
  template <typename Predicate>
  std::vector<int32_t> Prune(const Node& parent, const Predicate& must_go);
  bool RemoveTermsBelow(const Node& parent, const absl::flat_hash_set<int32_t>& term_ids, int depth,
                        int* visits);
  StoreError FindFault(const Node& parent, int32_t max_term_id, int depth, int* visits) const;
  void Collect(const Node& node, uint32_t since, std::vector<int32_t>* path,
               std::vector<CountedNgram>* ngrams) const;
  CountedNgram Describe(const Node& node, const std::vector<int32_t>& path) const;
  float LogProb(int64_t count, int64_t context_count, int order) const;

  Store store_;
  // Both are floors for the denominator in LogProb(), for single words and for longer n-grams.
  int32_t unigram_min_denominator_ = 10000;
  int32_t ngram_min_denominator_ = 100;
  // The sum of the counts of all single words, in 64 bits because many 32-bit counts may exceed
  // 32.
  int64_t total_count_ = 0;
  // Only an upper bound: removing a word does not lower it.
  int32_t max_unigram_id_ = -1;  // none is higher
  // Once set it stays set, even if a later Validate() finds nothing.
  bool corrupted_ = false;
};

template <typename Store>
bool CountingLm<Store>::AreStorable(Ids ids) {
  return std::all_of(ids.begin(), ids.end(),
                     [](int32_t id) { return id >= 0 && id <= Store::kMaxTermId; });
}

template <typename Store>
typename Store::Node CountingLm<Store>::Find(Ids ids) const {
  // No ids give the root, which is how the empty context of a single word becomes a usable parent.
  Node node = store_.Root();
  for (const int32_t id : ids) {
    node = store_.FindChild(node, id);
    if (!node) break;
  }
  return node;
}

template <typename Store>
typename Store::Node CountingLm<Store>::FindOrAdd(Ids ids, Value value) {
  Node node = store_.Root();
  for (const int32_t id : ids) {
    Node child = store_.FindChild(node, id);
    // Only missing nodes get the value; those already there keep their count and time. The child
    // is looked up again because Set() tells only whether it worked. When there is no room the
    // result is false as a node, and what was added on the way stays.
    if (!child && Set(node, id, value)) child = store_.FindChild(node, id);
    if (!child) return child;
    node = child;
  }
  return node;
}

template <typename Store>
int64_t CountingLm<Store>::SumOfChildren(const Node& node) const {
  int64_t sum = 0;
  for (const auto& [id, child] : store_.Children(node)) sum += store_.GetValue(child).count;
  return sum;
}

template <typename Store>
bool CountingLm<Store>::Set(const Node& parent, int32_t term_id, Value value) {
  // The total covers single words only, so deeper nodes go straight to the store.
  if (!parent.IsRoot()) return store_.SetChild(parent, term_id, value);
  const Node child = store_.FindChild(parent, term_id);
  // The old count must be read before the store overwrites it. Raising a word from 3 to 5 then
  // adds 2 to the total, and a new word adds its full count. A failed SetChild() leaves the total
  // alone.
  const int32_t old_count = child ? store_.GetValue(child).count : 0;
  if (!store_.SetChild(parent, term_id, value)) return false;
  total_count_ += value.count - old_count;
  max_unigram_id_ = std::max(max_unigram_id_, term_id);
  return true;
}

template <typename Store>
void CountingLm<Store>::Remove(const Node& parent, int32_t term_id) {
  if (parent.IsRoot()) {
    // The count has to be taken off the total while the node still exists. Nothing is taken off
    // for a word that is not there.
    if (const Node child = store_.FindChild(parent, term_id)) {
      total_count_ -= store_.GetValue(child).count;
    }
  }
  store_.RemoveChild(parent, term_id);
}

template <typename Store>
void CountingLm<Store>::SetCount(const Node& parent, int32_t term_id, int64_t count,
                                 uint32_t time) {
  const Node child = store_.FindChild(parent, term_id);
  const bool falls = child && count < store_.GetValue(child).count;
  // If "a" falls from 5 to 3 while its continuations sum to 4, the node goes with all below it and
  // is then set anew with 3 and no continuations. Had they summed to 2, they would have stayed.
  // Only a falling count needs this costly sum.
  if (count < 1 || (falls && SumOfChildren(child) > count)) Remove(parent, term_id);
  if (count < 1) return;
  // The count is at least 1 here and is clipped to what the store can hold.
  Set(parent, term_id, {static_cast<int32_t>(std::min<int64_t>(count, Store::kMaxCount)), time});
}

template <typename Store>
void CountingLm<Store>::RaisePrefixes(Ids ids) {
  // Goes from the longest proper prefix to the shortest, so that each sum already includes the
  // raise below it. If "a b c" is now 5 and "a b" was 3, "a b" rises to at least 5 before the
  // continuations of "a" are summed. The n-gram must not be empty, or the unsigned size would wrap
  // around.
  for (size_t size = ids.size() - 1; size > 0; --size) {
    const Node parent = Find(ids.first(size - 1));
    const Node node = parent ? store_.FindChild(parent, ids[size - 1]) : parent;
    if (!node) continue;
    const Value value = store_.GetValue(node);
    const int64_t sum = std::min<int64_t>(SumOfChildren(node), Store::kMaxCount);
    // A prefix keeps its own time: it is raised to fit its continuations, not because it was seen.
    if (sum > value.count) Set(parent, ids[size - 1], {static_cast<int32_t>(sum), value.time});
  }
}

template <typename Store>
void CountingLm<Store>::IncrementOne(Ids ids, const Increment& increment) {
  const Ids context = ids.first(ids.size() - 1);
  const uint32_t time = ToUnits(increment.time);
  // Only a positive delta may create the context. Lowering an n-gram whose context is unknown does
  // nothing.
  const Node parent = increment.delta > 0
                          ? FindOrAdd(context, {std::min(increment.delta, Store::kMaxCount), time})
                          : Find(context);
  if (!parent) return;
  const Node child = store_.FindChild(parent, ids.back());
  // Added in 64 bits, so a large count plus a large delta can't overflow before it is clipped.
  int64_t count = int64_t{child ? store_.GetValue(child).count : 0} + increment.delta;
  // A limit of 0 or less means none. One below the present count lowers the count, even with a
  // positive delta.
  if (increment.max_count > 0) count = std::min<int64_t>(count, increment.max_count);
  SetCount(parent, ids.back(), count, time);
  if (increment.delta > 0) RaisePrefixes(ids);
}

template <typename Store>
int32_t CountingLm<Store>::IncrementNgram(int32_t term_id, Ids context,
                                          const Increment& increment) {
  std::vector<int32_t> ids(context.begin(), context.end());
  ids.push_back(term_id);
  if (!AreStorable(ids)) return 0;
  // Shortest suffix first: for the context "a b" and the term "c" this counts "c", then "b c",
  // then "a b c". The context's own words get no increment of their own; they are added or raised
  // only as far as the longer n-grams require.
  for (size_t begin = ids.size(); begin-- > 0;) IncrementOne(Ids(ids).subspan(begin), increment);
  // The count of the single word, not of the whole n-gram. It is also 0 when an id can't be
  // stored, in which case nothing was changed.
  return GetCount({term_id});
}

template <typename Store>
void CountingLm<Store>::SetNgram(Ids ids, int32_t count, uint32_t time) {
  if (ids.empty() || !AreStorable(ids)) return;
  const Ids context = ids.first(ids.size() - 1);
  if (count < 1) {
    // Takes the continuations along, but leaves the prefixes and the shorter suffixes as they are.
    if (const Node parent = Find(context)) Remove(parent, ids.back());
    return;
  }
  count = std::min(count, Store::kMaxCount);
  const Node parent = FindOrAdd(context, {count, ToUnits(time)});
  if (!parent) return;
  SetCount(parent, ids.back(), count, ToUnits(time));
  RaisePrefixes(ids);
  const Ids shorter = ids.subspan(1);
  // A suffix occurs wherever the longer n-gram does, so it must not count less. Setting "a b c" to
  // 5 raises "b c" from 2 to 5 and then looks at "c". The recursion ends at the first suffix that
  // already counts enough.
  if (!shorter.empty() && GetCount(shorter) < count) SetNgram(shorter, count, time);
}

template <typename Store>
bool CountingLm<Store>::RemoveTermsBelow(const Node& parent,
                                         const absl::flat_hash_set<int32_t>& term_ids, int depth,
                                         int* visits) {
  // The root has depth 0, so n-grams of kMaxDepth words are still entered. Returning true gives up
  // this branch only, while false, below, ends the whole walk.
  if (depth > kMaxDepth) {
    RecordStoreError(Store::kRemoveDepthError);
    corrupted_ = true;
    return true;
  }
  std::vector<int32_t> found;
  for (const auto& [id, child] : store_.Children(parent)) {
    if (++*visits > kMaxNgrams) {
      RecordStoreError(Store::kRemoveVisitsError);
      corrupted_ = true;
      return false;
    }
    // A match is not entered, because removing it takes everything below it along.
    if (term_ids.contains(id)) {
      found.push_back(id);
    } else if (!RemoveTermsBelow(child, term_ids, depth + 1, visits)) {
      return false;
    }
  }
  // Removal waits until the loop is over, so no child is used after its parent has changed.
  // Prefixes keep their counts, which may exceed the sum of what is left.
  for (const int32_t id : found) Remove(parent, id);
  return true;
}

template <typename Store>
void CountingLm<Store>::RemoveTerms(const std::vector<int32_t>& term_ids) {
  // A single id that can't be stored makes the whole call do nothing.
  if (term_ids.empty() || !AreStorable(term_ids)) return;
  int visits = 0;
  RemoveTermsBelow(store_.Root(), {term_ids.begin(), term_ids.end()}, 0, &visits);
}

template <typename Store>
template <typename Predicate>
std::vector<int32_t> CountingLm<Store>::Prune(const Node& parent, const Predicate& must_go) {
  std::vector<int32_t> removed;
  for (const auto& [id, child] : store_.Children(parent)) {
    if (must_go(store_.GetValue(child))) {
      removed.push_back(id);
    } else {
      // The ids removed further down are dropped on purpose of the result: callers get only the
      // words removed directly below the node they started from, which for the public methods are
      // single words.
      Prune(child, must_go);
    }
  }
  for (const int32_t id : removed) Remove(parent, id);
  return removed;
}

template <typename Store>
std::vector<int32_t> CountingLm<Store>::PruneNgramsOlderThan(uint32_t time) {
  const uint32_t limit = ToUnits(time);
  // An n-gram that is too old takes its continuations along, even newer ones. Its own time does
  // not follow theirs.
  return Prune(store_.Root(), [limit](const Value& value) { return value.time < limit; });
}

template <typename Store>
std::vector<int32_t> CountingLm<Store>::PruneNgramsBelowCount(int32_t min_count) {
  return Prune(store_.Root(), [min_count](const Value& value) { return value.count < min_count; });
}

template <typename Store>
float CountingLm<Store>::LogProb(int64_t count, int64_t context_count, int order) const {
  // The floor keeps rare contexts from looking certain. A word seen 2 times after a context seen 2
  // times gets log(2 / 100), about -3.9, rather than log(1) = 0.
  const int64_t least = order == 1 ? unigram_min_denominator_ : ngram_min_denominator_;
  return std::log(static_cast<float>(count) / static_cast<float>(std::max(context_count, least)));
}

template <typename Store>
float CountingLm<Store>::GetLogProb(Ids ids, int32_t* matched_order) const {
  if (!AreStorable(ids)) return kNever;
  float penalty = 0;
  // Tries the full n-gram, then drops words from the front. If "a b c" is unknown but "b c" counts
  // 30 and "b" 60, the result is -1 + log(30 / 100), about -2.2, with a matched order of 2.
  for (; !ids.empty(); ids.remove_prefix(1)) {
    const Node context = Find(ids.first(ids.size() - 1));
    const Node node = context ? store_.FindChild(context, ids.back()) : context;
    if (node) {
      // A single word has no context node with a count, so the total stands in for it.
      const int64_t context_count = ids.size() > 1 ? store_.GetValue(context).count : total_count_;
      *matched_order = ids.size();
      return penalty + LogProb(store_.GetValue(node).count, context_count, ids.size());
    }
    penalty += kBackoffPenalty;
  }
  *matched_order = 0;
  return kNever;
}

template <typename Store>
void CountingLm<Store>::Predict(Ids context, std::map<int32_t, float>* log_probs) const {
  if (!AreStorable(context)) return;
  float penalty = 0;
  // Ends before the empty context, so words known only on their own are not proposed.
  for (; !context.empty(); context.remove_prefix(1)) {
    if (const Node node = Find(context)) {
      const int64_t context_count = store_.GetValue(node).count;
      for (const auto& [id, child] : store_.Children(node)) {
        const float log_prob =
            penalty + LogProb(store_.GetValue(child).count, context_count, context.size() + 1);
        const auto [entry, is_new] = log_probs->try_emplace(id, log_prob);
        // A shorter context may win in spite of its penalty. With 2 of 10 after "a b" the value is
        // log(2 / 100), about -3.9; with 50 of 200 after "b" it is -1 + log(50 / 200), about -2.4,
        // which is kept. Higher values that the caller left in the map stay as well.
        if (!is_new) entry->second = std::max(entry->second, log_prob);
      }
    }
    penalty += kBackoffPenalty;
  }
}

template <typename Store>
void CountingLm<Store>::SetUnigramMinDenominator(int32_t min_denominator) {
  // A floor of 0 would allow a division by zero when nothing has been counted.
  CHECK(min_denominator > 0);
  unigram_min_denominator_ = min_denominator;
}

template <typename Store>
void CountingLm<Store>::SetNgramMinDenominator(int32_t min_denominator) {
  CHECK(min_denominator > 0);
  ngram_min_denominator_ = min_denominator;
}

template <typename Store>
int32_t CountingLm<Store>::GetCount(Ids ids) const {
  if (ids.empty() || !AreStorable(ids)) return 0;
  const Node node = Find(ids);
  return node ? store_.GetValue(node).count : 0;
}

template <typename Store>
CountedNgram CountingLm<Store>::Describe(const Node& node, const std::vector<int32_t>& path) const {
  const Value value = store_.GetValue(node);
  // Back to seconds, but rounded down to a whole unit: with units of 60 seconds, 130 comes back as
  // 120.
  return {path, value.count, value.time * Store::kSecondsPerTimeUnit};
}

template <typename Store>
CountedNgram CountingLm<Store>::GetUnigram(int32_t term_id) const {
  // An id that can't be stored is treated like an unknown word, and both give an empty result.
  const Node node = AreStorable({term_id}) ? Find({term_id}) : Node();
  return node ? Describe(node, {term_id}) : CountedNgram();
}

template <typename Store>
int32_t CountingLm<Store>::GetTotalCount() const {
  // The inner total may exceed 32 bits, so it is clipped rather than wrapped.
  return std::min<int64_t>(total_count_, std::numeric_limits<int32_t>::max());
}

// Ids are dense, for new words take over those of removed ones.
template <typename Store>
int32_t CountingLm<Store>::NextTermId(int32_t after_id, uint32_t since) const {
  // Any negative id starts the search at 0. Passing each result back in visits the words in rising
  // order until -1 comes; gaps left by removed words are skipped.
  for (int32_t id = std::max(after_id, -1) + 1; id <= max_unigram_id_; ++id) {
    const Node node = store_.FindChild(store_.Root(), id);
    if (node && store_.GetValue(node).time >= ToUnits(since)) return id;
  }
  return -1;
}

template <typename Store>
void CountingLm<Store>::Collect(const Node& node, uint32_t since, std::vector<int32_t>* path,
                                std::vector<CountedNgram>* ngrams) const {
  for (const auto& [id, child] : store_.Children(node)) {
    // The limit is in units of the store here, not in seconds. An n-gram that is too old hides its
    // continuations, even newer ones.
    if (store_.GetValue(child).time < since) continue;
    path->push_back(id);
    ngrams->push_back(Describe(child, *path));
    Collect(child, since, path, ngrams);
    // One path is shared by the whole recursion, so each push needs its pop before the next child.
    // Describe() has copied it by then.
    path->pop_back();
  }
}

template <typename Store>
std::vector<CountedNgram> CountingLm<Store>::GetNgramsOfTerm(int32_t term_id,
                                                             uint32_t since) const {
  std::vector<CountedNgram> ngrams;
  const Node node = AreStorable({term_id}) ? Find({term_id}) : Node();
  if (!node || store_.GetValue(node).time < ToUnits(since)) return ngrams;
  std::vector<int32_t> path = {term_id};
  ngrams.push_back(Describe(node, path));
  Collect(node, ToUnits(since), &path, &ngrams);
  return ngrams;
}

template <typename Store>
std::vector<CountedNgram> CountingLm<Store>::GetAllNgrams() const {
  std::vector<CountedNgram> ngrams;
  std::vector<int32_t> path;
  // Times are unsigned, so a limit of 0 lets everything through.
  Collect(store_.Root(), 0, &path, &ngrams);
  return ngrams;
}

template <typename Store>
std::vector<CountedNgram> CountingLm<Store>::GetUnigrams() const {
  std::vector<CountedNgram> unigrams;
  for (const auto& [id, child] : store_.Children(store_.Root())) {
    unigrams.push_back(Describe(child, {id}));
  }
  return unigrams;
}

template <typename Store>
StoreError CountingLm<Store>::FindFault(const Node& parent, int32_t max_term_id, int depth,
                                        int* visits) const {
  // Here depth is the number of words in the children's n-grams, 1 below the root. The root has no
  // count of its own, and 0 switches off the comparison with the parent.
  const int32_t parent_count = depth > 1 ? store_.GetValue(parent).count : 0;
  const auto children = store_.Children(parent);
  for (const auto& [id, child] : children) {
    const int32_t count = store_.GetValue(child).count;
    if (++*visits > kMaxNgrams) {
      LOG(ERROR) << "Exceeded max entries: " << kMaxNgrams;
      return Store::kSizeError;
    }
    if (id < 0 || id > max_term_id) {
      LOG(ERROR) << "Invalid termid " << id;
      return Store::kTermIdError;
    }
    // Compares each child alone with its parent, not their sum. A parent of 5 with children of 4
    // and 3 passes.
    if (count < 0 || (parent_count > 0 && count > parent_count)) {
      LOG(ERROR) << "Invalid count " << count;
      return Store::kCountError;
    }
    if (depth < kMaxDepth) {
      const StoreError fault = FindFault(child, max_term_id, depth + 1, visits);
      if (fault != StoreError::kNone) return fault;
    } else if (!store_.Children(child).empty()) {
      LOG(ERROR) << "Exceeded max depth.";
      return Store::kDepthError;
    }
  }
  if (children.size() > static_cast<size_t>(max_term_id)) {
    LOG(ERROR) << "Exceeded max allocated termid.";
    return Store::kChildrenError;
  }
  return StoreError::kNone;
}

template <typename Store>
bool CountingLm<Store>::Validate(int32_t max_term_id, int32_t /*max_terms*/) {
  int visits = 0;
  const StoreError fault = FindFault(store_.Root(), max_term_id, 1, &visits);
  if (fault == StoreError::kNone && !store_.IsDamaged()) return true;
  RecordStoreError(fault);
  corrupted_ = true;
  return false;
}

template <typename Store>
bool CountingLm<Store>::Init(int32_t max_term_id, int32_t max_terms) {
  if (!Validate(max_term_id, max_terms)) return false;
  // Replaces the total rather than adding to it, so a repeated call is harmless. After a failed
  // check the old total stays.
  total_count_ = SumOfChildren(store_.Root());
  // The given bound is enough, though the highest word present may be lower: NextTermId() skips
  // ids without a node.
  max_unigram_id_ = max_term_id;
  return true;
}

}  // namespace keyboard::lm::triemap

#endif  // INPUTMETHOD_KEYBOARD_LM_TRIEMAP_COUNTING_LM_H_
