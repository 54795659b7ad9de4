#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LEARNING_USER_HISTORY_LEARNER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LEARNING_USER_HISTORY_LEARNER_H_

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/mutex.h"
#include "inputmethod/keyboard/decoder/proto/language-model-descriptor.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/learning/typed-ngrams.h"

namespace keyboard {
namespace decoder {

class AndroidDecoderInterface;
class BlacklistInterface;
class DecodingContext;
class InputContext;
class LanguageUtilsInterface;

// Turns what the user commits into counts in the user-history model of each language. Changes are
// collected first and applied in one go, so that a word that is deleted at once is never learnt.
// Thread-safe. A locale id is the place of a language in the session, from 1.
class UserHistoryLearnerInterface {
 public:
  virtual ~UserHistoryLearnerInterface() = default;

  // What the edit added to the text counts up, what it took away counts down.
  virtual void LearnFromContextChange(const InputContext& old_context,
                                      const InputContext& new_context) = 0;
  // Chooses how the decoder is asked for the languages that know a word.
  virtual void SetLookupFlag(bool flag) = 0;
  // Applies what was collected. With `release_blacklisted`, phrases that were typed again leave the
  // blacklist and are returned.
  virtual std::vector<std::string> ApplyPending(AndroidDecoderInterface* decoder,
                                                bool release_blacklisted) = 0;
  // The descriptor must name a file. From now on the language's words are counted there; one that
  // was used before is written.
  virtual void SetUserHistoryDescriptor(AndroidDecoderInterface* decoder,
                                        const LanguageModelDescriptor& descriptor,
                                        int locale_id) = 0;
  // Writes what was collected. Does nothing for a file that is not in use.
  virtual void RemoveUserHistoryDescriptor(AndroidDecoderInterface* decoder,
                                           std::string_view path) = 0;
  // The word that is being typed at the end of this text is not learnt, unless it was before.
  virtual void ClearPending(const InputContext& context) = 0;
  // Forgets a word in every language.
  virtual void RemoveWord(AndroidDecoderInterface* decoder, std::string_view word) = 0;
  // The largest count among the languages.
  virtual int32_t GetUserHistoryCount(AndroidDecoderInterface* decoder, std::string_view word) = 0;
  // True when every model is on the disk, and there is one.
  virtual bool FlushAll(AndroidDecoderInterface* decoder) = 0;
  // An n-gram is a word with up to order - 1 words before it. The order is 10 at most.
  virtual void SetNgramOrder(int order) = 0;
};

// Its lock comes before those of the decoder and of the blacklist.
class UserHistoryLearner : public UserHistoryLearnerInterface {
 public:
  struct Options {
    int ngram_order = 3;
    // What a word that no language knows loses when it is deleted. 0: nothing is ever unlearnt.
    int unlearning_rate = 1;
  };

  // The pointers must outlive the learner.
  UserHistoryLearner(Options options, const LanguageUtilsInterface* language_utils,
                     const DecodingContext* decoding_context, BlacklistInterface* blacklist);

  void LearnFromContextChange(const InputContext& old_context,
                              const InputContext& new_context) override;
  void SetLookupFlag(bool flag) override;
  std::vector<std::string> ApplyPending(AndroidDecoderInterface* decoder,
                                        bool release_blacklisted) override;
  void SetUserHistoryDescriptor(AndroidDecoderInterface* decoder,
                                const LanguageModelDescriptor& descriptor, int locale_id) override;
  void RemoveUserHistoryDescriptor(AndroidDecoderInterface* decoder,
                                   std::string_view path) override;
  void ClearPending(const InputContext& context) override;
  void RemoveWord(AndroidDecoderInterface* decoder, std::string_view word) override;
  int32_t GetUserHistoryCount(AndroidDecoderInterface* decoder, std::string_view word) override;
  bool FlushAll(AndroidDecoderInterface* decoder) override;
  void SetNgramOrder(int order) override;

 private:
  // What was counted and is not applied yet.
  struct Pending {
    int32_t count = 0;
    int64_t place = 0;  // in the order of typing
  };
  // What becomes of the user's models.
  struct Changes {
    struct Word {
      int32_t count = 0;
      bool is_new = false;      // no language knows it
      std::vector<int> owners;  // of a new word: the languages whose user has used it before
    };
    std::map<std::string, Word> words;
    // N-grams of all lengths, by locale id and words. Those around which the text has changed count
    // as often as before.
    std::map<std::pair<int, std::vector<std::string>>, Pending> ngrams;
  };

  void Count(const TypedNgram& ngram, int32_t delta) REQUIRES(mutex_);
  std::vector<std::string> Apply(AndroidDecoderInterface* decoder, bool release_blacklisted)
      REQUIRES(mutex_);
  bool Flush(AndroidDecoderInterface* decoder) const REQUIRES(mutex_);

  // Adds an n-gram that was typed, or taken back, and all that it ends with.
  void SumUp(AndroidDecoderInterface* decoder, const TypedNgram& ngram, int32_t count,
             Changes* changes) const REQUIRES(mutex_);
  void Learn(AndroidDecoderInterface* decoder, const Changes& changes) const REQUIRES(mutex_);
  // The models of these languages in which the word is counted.
  std::vector<int> ChooseLanguages(AndroidDecoderInterface* decoder,
                                   const std::vector<int>& languages_of_word,
                                   const std::string& previous_word) const REQUIRES(mutex_);
  void UpdateGreylist(AndroidDecoderInterface* decoder, const Changes& changes) const
      REQUIRES(mutex_);
  // The form in which the first word of a sentence is learnt; empty when that can't be told.
  std::string FormAtSentenceStart(AndroidDecoderInterface* decoder, const std::string& word) const
      REQUIRES(mutex_);
  bool IsKnown(AndroidDecoderInterface* decoder, const std::string& word) const REQUIRES(mutex_);
  // `phrases` tells how much more often each is there now.
  void ReleasePhrases(AndroidDecoderInterface* decoder, const TypedNgram& ngram,
                      const std::map<std::string, int32_t>& phrases,
                      std::vector<std::string>* released) const REQUIRES(mutex_);

  const LanguageUtilsInterface* const language_utils_;
  const DecodingContext* const decoding_context_;
  BlacklistInterface* const blacklist_;
  const int unlearning_rate_;

  Mutex mutex_;
  int max_context_words_ ABSL_GUARDED_BY(mutex_);
  // The user's own words count as known at sentence starts.
  bool lookup_flag_ ABSL_GUARDED_BY(mutex_) = false;
  std::map<TypedNgram, Pending> pending_ ABSL_GUARDED_BY(mutex_);
  int64_t last_place_ ABSL_GUARDED_BY(mutex_) = 0;
  std::map<int, LanguageModelDescriptor> descriptors_ ABSL_GUARDED_BY(mutex_);  // by locale id
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LEARNING_USER_HISTORY_LEARNER_H_
