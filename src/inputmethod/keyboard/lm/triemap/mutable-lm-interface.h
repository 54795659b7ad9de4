#ifndef INPUTMETHOD_KEYBOARD_LM_TRIEMAP_MUTABLE_LM_INTERFACE_H_
#define INPUTMETHOD_KEYBOARD_LM_TRIEMAP_MUTABLE_LM_INTERFACE_H_

#include <cstdint>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "absl/types/span.h"

namespace keyboard::lm::triemap {

// An n-gram of term ids, the last of which followed the others.
struct CountedNgram {
  std::vector<int32_t> term_ids;
  int32_t count = 0;
  uint32_t time = 0;  // of the last change, in seconds since the epoch; some kinds keep days
};

// Counts the n-grams that a user types and turns the counts into probabilities.
//
// An n-gram counts at least as often as all n-grams that continue it together, so what is left is
// how often it was the end. Operations do nothing when given an id that cannot be stored. An order
// is a number of words; stored n-grams have at most 10.
//
// Not thread-safe, but threads may ask side by side.
class MutableLmInterface {
 public:
  virtual ~MutableLmInterface() = default;

  // Counting

  struct Increment {
    int32_t delta = 1;      // may be negative
    int32_t max_count = 0;  // 0: no limit
    uint32_t time = 0;
  };
  // Counts the word after the context and after each shorter one. Returns how often the word alone
  // was counted so far.
  virtual int32_t IncrementNgram(int32_t term_id, absl::Span<const int32_t> context,
                                 const Increment& increment) = 0;
  // Shorter n-grams that end with the same words count at least as often afterwards. With a count
  // below 1 the n-gram goes, with all that continue it.
  virtual void SetNgram(absl::Span<const int32_t> term_ids, int32_t count, uint32_t time) = 0;
  // Removes every n-gram with one of the words.
  virtual void RemoveTerms(const std::vector<int32_t>& term_ids) = 0;

  // Pruning. Both return the words that are gone altogether; n-grams of other words may still
  // contain them.
  virtual std::vector<int32_t> PruneNgramsOlderThan(uint32_t time) = 0;
  virtual std::vector<int32_t> PruneNgramsBelowCount(int32_t min_count) = 0;

  // Probabilities

  // Of the last word after the others, with a penalty for each word of context that nothing is
  // known about. `matched_order` becomes the number of words that counted, 0 with minus infinity
  // for an unknown word.
  virtual float GetLogProb(absl::Span<const int32_t> term_ids, int32_t* matched_order) const = 0;
  // Adds what may follow the context; the better of two probabilities stays.
  virtual void Predict(absl::Span<const int32_t> context,
                       std::map<int32_t, float>* log_probs) const = 0;

  // Counts are divided by at least these, so that the first words typed are not taken for certain.
  virtual void SetUnigramMinDenominator(int32_t min_denominator) = 0;
  virtual void SetNgramMinDenominator(int32_t min_denominator) = 0;
  virtual float GetBackoffPenalty() const = 0;

  // What is stored

  virtual int32_t GetCount(absl::Span<const int32_t> term_ids) const = 0;
  virtual CountedNgram GetUnigram(int32_t term_id) const = 0;  // zeros when there is none
  virtual int32_t GetTotalCount() const = 0;                   // of all unigrams
  virtual int32_t NumNgrams() const = 0;
  // The next higher id of a word used since a time; -1 for none.
  virtual int32_t NextTermId(int32_t after_id, uint32_t since) const = 0;
  // Those that begin with the word and were used since a time, each before what continues it.
  virtual std::vector<CountedNgram> GetNgramsOfTerm(int32_t term_id, uint32_t since) const = 0;
  virtual std::vector<CountedNgram> GetAllNgrams() const = 0;
  virtual std::vector<CountedNgram> GetUnigrams() const = 0;

  // How often and since when words had to go; 0 in kinds that don't keep it.
  virtual int32_t GetPruneCount() const = 0;
  virtual void SetPruneCount(int32_t count) = 0;
  virtual int64_t GetStartTime() const = 0;
  virtual void SetStartTime(int64_t time) = 0;

  // To be called once after reading. False when the content makes no sense; `max_term_id` is that
  // of the lexicon.
  virtual bool Init(int32_t max_term_id, int32_t max_terms) = 0;
  virtual bool Validate(int32_t max_term_id, int32_t max_terms) = 0;
  // True for good once something inside did not fit together.
  virtual bool IsCorrupted() const = 0;

  // The n-grams' part of a file: as they stand, or rebuilt without what removed ones left behind.
  virtual std::string Serialize(bool compact) const = 0;
};

}  // namespace keyboard::lm::triemap

#endif  // INPUTMETHOD_KEYBOARD_LM_TRIEMAP_MUTABLE_LM_INTERFACE_H_
