#ifndef INPUTMETHOD_KEYBOARD_DECODER_LM_DYNAMIC_DYNAMIC_LM_H_
#define INPUTMETHOD_KEYBOARD_DECODER_LM_DYNAMIC_DYNAMIC_LM_H_

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "absl/functional/function_ref.h"
#include "absl/types/span.h"
#include "inputmethod/keyboard/decoder/proto/language-model-descriptor.pb.h"
#include "inputmethod/keyboard/lm/triemap/mutable-lexicon.h"
#include "inputmethod/keyboard/lm/triemap/mutable-lm.h"
#include "inputmethod/keyboard/lm/triemap/store-errors.h"

namespace keyboard::decoder::metrics {
enum MetricId : int;
}  // namespace keyboard::decoder::metrics

namespace keyboard::decoder::lm {

class DynamicLmScorer;

// A language model that learns from its user: words, and how often they followed each other. It
// lives in one file.
//
// A context is a text of words between spaces. Times are seconds since the epoch.
//
// Has no lock: those who share a model go through a SharedDynamicLm. Const operations may run side
// by side; all others need the model to themselves, also GetLogProb and PredictNextWords, which
// first mend a model that turned out to be damaged.
class DynamicLm {
 public:
  struct Options {
    int32_t max_ngram_order = 3;  // 1 to 10
    int32_t max_terms = 13000;    // from then on only known words are counted
    // See SetMinDenominators.
    int32_t min_unigram_denominator = 10000;
    int32_t min_ngram_denominator = 100;
  };

  // Empty. The descriptor's path is where a damaged model is read from again.
  DynamicLm(const LanguageModelDescriptor& descriptor, const Options& options);
  ~DynamicLm();
  DynamicLm(const DynamicLm&) = delete;
  DynamicLm& operator=(const DynamicLm&) = delete;

  // The model at the descriptor's path. When there is no file, or one that holds no model, an empty
  // one or null. Null in any case without a path, and for a file that cannot be read just now, for
  // an empty model would be written over it.
  static std::unique_ptr<DynamicLm> Open(const LanguageModelDescriptor& descriptor,
                                         const Options& options, bool create_if_missing);

  // The path must lead to the same file.
  void Configure(const LanguageModelDescriptor& descriptor, const Options& options);
  const LanguageModelDescriptor& descriptor() const { return descriptor_; }
  int32_t max_ngram_order() const { return options_.max_ngram_order; }

  // Learning

  struct Increment {
    int32_t delta = 1;      // below 0 unlearns
    int32_t max_count = 0;  // 0: no limit
    uint32_t time = 0;
    // For who counts each length by itself: the word is counted after the whole context only, while
    // the model knows all of it, and what continues the n-gram loses no more than it must.
    bool alone = false;
  };
  // Counts a word after a context. Returns how often the word was counted in all; 0 when it is not
  // in the model afterwards.
  int32_t IncrementNgram(std::string_view term, std::string_view context,
                         const Increment& increment);
  // With a count below 1 the n-gram goes; without a context the word goes with all its n-grams.
  void SetNgram(std::string_view term, std::string_view context, int32_t count, uint32_t time);
  // Forgets a word and all n-grams with it. False for an unknown one.
  bool RemoveTerm(std::string_view term);

  // Pruning

  void PruneNgramsOlderThan(uint32_t time);
  void PruneNgramsBelowCount(int32_t min_count);
  // Removes the oldest or the rarest words until `target_terms` are left. Returns their number.
  int32_t PruneLexicon(int32_t target_terms, bool by_age);

  // Probabilities

  // The log-probability of the last word after the others; minus infinity when it is unknown.
  // `matched_order` becomes the number of words that counted.
  float GetLogProb(absl::Span<const std::string> words, int32_t* matched_order);
  // Adds the words that may follow; the better of two probabilities stays.
  void PredictNextWords(absl::Span<const std::string> context, std::map<std::string, float>* words);

  // For one context and many words. Null for a damaged model, which has to outlive it.
  std::unique_ptr<DynamicLmScorer> CreateScorer(std::string_view context) const;

  // Probabilities for callers that ask often and keep the ids of words; lm::kUnknownId stands for an
  // unknown word. `lexicon_version` stays the same until words come or go.
  int32_t GetTermId(std::string_view term) const;
  uint64_t lexicon_version() const { return lexicon_version_; }
  // The words that came since an earlier version, while all others kept their ids. Nothing when
  // words went, too: then no id holds any more.
  std::optional<absl::Span<const std::string>> TermsAddedSince(uint64_t version) const;
  float GetLogProb(absl::Span<const int32_t> term_ids, int32_t* matched_order);

  // Counts are divided by at least these, so that the first words typed are not taken for certain.
  // Values below 1 change nothing but the log.
  void SetMinDenominators(int32_t unigram, int32_t ngram);

  // What is stored

  bool ContainsTerm(std::string_view term) const;
  int32_t NumTerms() const;
  int32_t NumNgrams() const;
  int32_t TotalUnigramCount() const;
  int32_t GetNgramCount(std::string_view term, std::string_view context) const;
  uint32_t GetTermTimestamp(std::string_view term) const;  // 0 for an unknown word
  void ForEachTerm(absl::FunctionRef<void(std::string_view term)> visit) const;

  // Walks over the words used since a time: begins with "", ends with "".
  std::string NextTerm(std::string_view term, uint32_t since) const;
  struct NgramInfo {
    std::string text;  // words between spaces
    int32_t count = 0;
    uint32_t time = 0;
  };
  // Those that begin with a word and were used since a time.
  std::vector<NgramInfo> GetNgramsOfTerm(std::string_view term, uint32_t since) const;
  std::pair<uint32_t, uint32_t> GetTimestampRange() const;  // of the words: oldest, newest
  int32_t GetPruneCount() const;
  int64_t GetStartTime() const;

  // Files. The model lives at its descriptor's path.

  enum class LoadResult {
    kLoaded,
    kMissing,     // there is no file
    kRefused,     // its content is no model
    kUnreadable,  // it cannot be read just now: whoever starts anew must not write over it
  };
  // The model keeps what it has unless all of the file is good.
  LoadResult Load();
  // Writes what has changed. When that fails, the old file and the model stay.
  bool Flush();
  // Writes in any case, in the format that the descriptor asks for.
  bool Save();
  // Save in steps, in a format of the caller's: the function writes the model as it is now, and
  // others may use the model meanwhile, but not its file. What it answers goes to EndSave. Empty
  // when nothing can be written.
  std::function<bool()> BeginSave(uint32_t version_code);
  void EndSave(bool is_written);
  // Empties the model and its file.
  void Clear();
  // Empties the model only.
  void Reset();

 private:
  friend class DynamicLmScorer;
  using StoreError = keyboard::lm::triemap::StoreError;
  using Lexicon = keyboard::lm::triemap::MutableLexicon;
  using Lm = keyboard::lm::triemap::MutableLm;

  // The words and the n-grams, and the kind of their file, whose bytes they may use in place.
  struct Stores {
    uint32_t version_code = 0;
    std::string bytes;
    std::unique_ptr<Lexicon> lexicon;
    std::unique_ptr<Lm> lm;

    // Counts an error under the code for this kind.
    void RecordError(StoreError of_mutable, StoreError of_trie_map) const;
  };
  std::unique_ptr<Stores> MakeStores(uint32_t version_code) const;

  Lexicon& lexicon() const { return *stores_->lexicon; }
  Lm& lm() const { return *stores_->lm; }
  void Install(std::unique_ptr<Stores> stores);
  void ApplyMinDenominators();

  void MendIfCorrupted();
  bool IsCorrupted() const;

  // Ids of the last words up to an unknown one, at most `max_words`, in reading order.
  template <typename Words>
  std::vector<int32_t> KnownIds(const Words& words, size_t max_words) const;
  float ScoreOfMissing(size_t num_words, size_t max_words, size_t num_ids) const;
  float LogProb(const std::vector<int32_t>& ids, size_t num_words, int32_t* matched_order) const;
  float LogProb(absl::Span<const std::string> words, int32_t* matched_order) const;
  // The known words at the end of a context, and what may follow them.
  std::vector<int32_t> HistoryIds(absl::Span<const std::string> context) const;
  std::vector<std::pair<std::string, float>> NextWords(const std::vector<int32_t>& history,
                                                       size_t num_context_words) const;

  // Each of them makes a new version of the lexicon.
  void NoteAddedTerm(std::string_view term);
  void NoteRemovedTerms();

  void RemoveNgram(const std::vector<std::string_view>& words);
  void RemoveWords(const std::vector<int32_t>& ids);
  std::string TextOf(absl::Span<const int32_t> ids) const;

  std::unique_ptr<Stores> Parse(std::string bytes) const;
  bool ReadMutableStores(Stores* stores) const;
  bool ReadTrieMapStores(Stores* stores) const;
  // Null when the model must not or cannot be written.
  std::unique_ptr<Stores> Compacted() const;
  static bool Write(const std::string& path, const Stores& stores, metrics::MetricId time_metric);

  LanguageModelDescriptor descriptor_;
  Options options_;
  std::unique_ptr<Stores> stores_;
  uint64_t lexicon_version_ = 0;
  std::vector<std::string> added_terms_;  // by the last versions of the lexicon, one by each
  bool modified_ = true;
  bool is_saving_ = false;  // between BeginSave and EndSave
  bool reload_tried_ = false;
};

}  // namespace keyboard::decoder::lm

#endif  // INPUTMETHOD_KEYBOARD_DECODER_LM_DYNAMIC_DYNAMIC_LM_H_
