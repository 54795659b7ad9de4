#ifndef INPUTMETHOD_KEYBOARD_LM_TRIEMAP_MUTABLE_LM_H_
#define INPUTMETHOD_KEYBOARD_LM_TRIEMAP_MUTABLE_LM_H_

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "absl/container/flat_hash_set.h"
#include "absl/types/span.h"
#include "inputmethod/keyboard/lm/triemap/mutable-ngram-trie.h"
#include "inputmethod/keyboard/lm/triemap/store-errors.h"
#include "inputmethod/keyboard/lm/triemap/store-kind.h"

namespace keyboard::lm::triemap {

// An n-gram of term ids, the last of which followed the others.
struct CountedNgram {
  std::vector<int32_t> term_ids;
  int32_t count = 0;
  uint32_t time = 0;  // of the last change, in seconds since the epoch
};

// Counts the n-grams that a user types and turns the counts into probabilities.
//
// An n-gram counts at least as often as all n-grams that continue it together. Operations do
// nothing when given an id that cannot be stored. An order is a number of words; n-grams have at
// most 10.
//
// Not thread-safe, but threads may ask side by side.
class MutableLm {
 public:
  explicit MutableLm(StoreKind kind);

  // Every prefix of an n-gram must be among them. Those with an id that is too high are left out.
  // Null after an ERROR line.
  static std::unique_ptr<MutableLm> Build(const std::vector<CountedNgram>& ngrams, StoreKind kind);
  // A copy that needs far less memory.
  std::unique_ptr<MutableLm> Compacted() const;

  // The record in files of the mutable kind (see store-record.h), whose payload is that of a
  // MutableNgramTrie. Read takes it off the front of `bytes`, which have to outlive the result;
  // null after an ERROR line.
  static std::unique_ptr<MutableLm> Read(std::string_view* bytes);
  std::string Serialize() const;

  // To be called once after building or reading; `max_term_id` is that of the lexicon. False, for
  // good, when the content makes no sense.
  bool Init(int32_t max_term_id);
  bool Validate(int32_t max_term_id);
  // True once a validation failed or the n-grams turned out to be too many to walk over.
  bool IsCorrupted() const { return corrupted_; }

  // Counting

  struct Increment {
    int32_t delta = 1;      // may be negative
    int32_t max_count = 0;  // 0: no limit
    uint32_t time = 0;
    // Counts no shorter contexts, and takes no more than it must from what continues the n-gram.
    bool alone = false;
  };
  // Counts the word after the context and after each shorter one. Returns how often the word alone
  // was counted so far.
  int32_t IncrementNgram(int32_t term_id, absl::Span<const int32_t> context,
                         const Increment& increment);
  // Shorter n-grams that end with the same words count at least as often afterwards. With a count
  // below 1 the n-gram goes, with all that continue it.
  void SetNgram(absl::Span<const int32_t> term_ids, int32_t count, uint32_t time);
  // Removes every n-gram with one of the words.
  void RemoveTerms(const std::vector<int32_t>& term_ids);

  // Pruning. Both return the words that are gone altogether; n-grams of other words may still
  // contain them.
  std::vector<int32_t> PruneNgramsOlderThan(uint32_t time);
  std::vector<int32_t> PruneNgramsBelowCount(int32_t min_count);

  // Probabilities

  // That of the last word after the others; each word of context that nothing is known about costs
  // a penalty. `matched_order` becomes the number of words that counted, 0 with minus infinity
  // for an unknown word.
  float GetLogProb(absl::Span<const int32_t> term_ids, int32_t* matched_order) const;
  // Adds what may follow the context; the better of two probabilities stays.
  void Predict(absl::Span<const int32_t> context, std::map<int32_t, float>* log_probs) const;

  // Counts are divided by at least these, so that the first words typed are not taken for certain.
  void SetUnigramMinDenominator(int32_t min_denominator);
  void SetNgramMinDenominator(int32_t min_denominator);
  float GetBackoffPenalty() const { return kBackoffPenalty; }

  // What is stored

  int32_t GetCount(absl::Span<const int32_t> term_ids) const;
  CountedNgram GetUnigram(int32_t term_id) const;  // zeros when there is none
  int32_t GetTotalCount() const;                   // of all unigrams
  int32_t NumNgrams() const { return GetAllNgrams().size(); }
  // The next higher id of a word used since a time; -1 for none.
  int32_t NextTermId(int32_t after_id, uint32_t since) const;
  // Those that begin with the word and were used since a time, each before what continues it.
  std::vector<CountedNgram> GetNgramsOfTerm(int32_t term_id, uint32_t since) const;
  std::vector<CountedNgram> GetAllNgrams() const;
  std::vector<CountedNgram> GetUnigrams() const;

  // How often words had to go, and since when the model learns. The trie-map kind doesn't know the
  // latter before words go by age, and its files lack both.
  int32_t GetPruneCount() const { return trie_.prune_count; }
  void SetPruneCount(int32_t count) { trie_.prune_count = count; }
  int64_t GetStartTime() const { return trie_.start_time; }
  void SetStartTime(int64_t time) { trie_.start_time = time; }

 private:
  using Node = MutableNgramTrie::Node;
  using Ids = absl::Span<const int32_t>;

  static constexpr float kBackoffPenalty = -1;  // for each word of context that is given up

  MutableLm(MutableNgramTrie trie, StoreKind kind) : kind_(kind), trie_(std::move(trie)) {}

  // Times as the trie keeps them.
  uint32_t SecondsPerUnit() const { return kind_ == StoreKind::kMutable ? 86400 : 1; }
  uint32_t ToUnits(uint32_t time) const { return time / SecondsPerUnit(); }
  int64_t MaxCount() const;
  StoreError ErrorOf(StoreError mutable_error, StoreError trie_map_error) const {
    return kind_ == StoreKind::kMutable ? mutable_error : trie_map_error;
  }

  Node Find(Ids ids) const;
  // Adds what is missing on the way.
  Node FindOrAdd(Ids ids, NgramValue value);
  int64_t SumOfChildren(Node node) const;

  // These two keep the total.
  void Set(Node parent, int32_t term_id, NgramValue value);
  void Remove(Node parent, int32_t term_id);
  // Removes what continues the n-gram when that would count more than the n-gram itself, and the
  // n-gram when nothing is left of it.
  void SetCount(Node parent, int32_t term_id, int64_t count, uint32_t time);
  // Takes from what continues the n-gram until it counts no more than this.
  void LowerChildren(Node node, int64_t count);
  void RaisePrefixes(Ids ids);

  void IncrementOne(Ids ids, const Increment& increment);
  template <typename Predicate>
  std::vector<int32_t> Prune(Node parent, const Predicate& must_go);
  bool RemoveTermsBelow(Node parent, const absl::flat_hash_set<int32_t>& term_ids, int depth,
                        int* visits);
  StoreError FindFault(Node parent, int32_t max_term_id, int depth, int* visits) const;
  void Collect(Node node, uint32_t since, std::vector<int32_t>* path,
               std::vector<CountedNgram>* ngrams) const;
  CountedNgram Describe(Node node, const std::vector<int32_t>& path) const;
  float LogProb(uint32_t count, int64_t context_count, int order) const;

  const StoreKind kind_;
  MutableNgramTrie trie_;
  int32_t unigram_min_denominator_ = 10000;
  int32_t ngram_min_denominator_ = 100;
  int64_t total_count_ = 0;
  int32_t max_unigram_id_ = -1;  // none is higher
  bool corrupted_ = false;
};

}  // namespace keyboard::lm::triemap

#endif  // INPUTMETHOD_KEYBOARD_LM_TRIEMAP_MUTABLE_LM_H_
