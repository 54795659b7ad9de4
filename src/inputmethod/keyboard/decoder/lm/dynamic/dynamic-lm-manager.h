#ifndef INPUTMETHOD_KEYBOARD_DECODER_LM_DYNAMIC_DYNAMIC_LM_MANAGER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_LM_DYNAMIC_DYNAMIC_LM_MANAGER_H_

#include <cstdint>
#include <functional>
#include <limits>
#include <list>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "absl/types/span.h"
#include "base/mutex.h"
#include "inputmethod/keyboard/decoder/lm/dynamic/dynamic-lm.h"
#include "inputmethod/keyboard/decoder/lm/dynamic/shared-dynamic-lm.h"
#include "inputmethod/keyboard/decoder/proto/android-decoder-params.pb.h"
#include "inputmethod/keyboard/decoder/proto/language-model-descriptor.pb.h"

namespace keyboard::decoder::lm {

// What the user put into his dictionary, his contacts or another list was typed by nobody by
// mistake: that counts for more than any number of times.
constexpr int32_t kInOtherList = std::numeric_limits<int32_t>::max() - 1;
constexpr int32_t kInDictionary = std::numeric_limits<int32_t>::max();

// The user's language models that are open for one language of a decoder, by the paths of their
// files.
//
// The host may have them open, too, and change them. Thread-safe. Nothing is written but by Flush.
class DynamicLmManager {
 public:
  // A `max_ngram_order` below 1 leaves that to the parameters.
  explicit DynamicLmManager(const android::AndroidDecoderParams& params,
                            int32_t max_ngram_order = 0);
  ~DynamicLmManager();

  // False when the path is open already, or when there is no model to read and none is to be made.
  // A file that is there but cannot be read just now is never taken for a missing one.
  bool Load(const LanguageModelDescriptor& descriptor, bool create_if_missing);
  // False when it was not open.
  bool Unload(std::string_view path);
  bool IsLoaded(std::string_view path) const;
  // False unless the file holds all of the model afterwards.
  bool Flush(std::string_view path);

  struct Increment {
    int32_t delta = 1;               // below 0 unlearns
    uint32_t time = 0;               // seconds since the epoch
    bool out_of_vocabulary = false;  // for the metrics: the main model doesn't know the word
  };
  // Counts an n-gram by itself, not those that it ends with. True when the word was new to the
  // model, or is not in it any more.
  bool IncrementNgram(std::string_view path, std::string_view term, std::string_view context,
                      const Increment& increment);
  // False for an unknown word or model.
  bool RemoveTerm(std::string_view path, std::string_view term);
  // Whether words have come or gone since this was last asked, or the model loaded, other than by
  // the operations above.
  bool TakeChangesByOthers();

  int32_t GetTermCount(std::string_view path, std::string_view term,
                       std::string_view context) const;
  std::vector<std::string> GetLmsContainingTerm(std::string_view term) const;
  bool ContainsTerm(std::string_view term) const;
  bool ContainsTerm(std::string_view term, LanguageModelDescriptor::LanguageModelType type) const;
  // By his history; or one of the two constants above.
  int32_t TimesTyped(std::string_view term) const;

  // All models, in the order of their paths. They last while nothing is loaded or unloaded; who
  // looks into them holds a Hold.
  std::vector<DynamicLm*> GetAllLms() const;

  // Keeps everybody else out of all models. Whoever holds it calls nothing of the manager.
  class Hold {
   public:
    explicit Hold(const DynamicLmManager& manager);

   private:
    std::list<SharedDynamicLm::Access> models_;
  };

  // The names for a log line.
  static std::string DescribeLms(absl::Span<const std::string> names);

 private:
  struct Entry {
    std::unique_ptr<SharedDynamicLm> model;
    uint64_t known_version = 0;  // of its lexicon
  };

  const SharedDynamicLm* Find(std::string_view path) const REQUIRES_SHARED(mutex_);
  std::vector<DynamicLm*> AllLms() const REQUIRES_SHARED(mutex_);
  // Makes a change that the caller knows of.
  template <typename Operation>
  static auto Change(Entry* entry, const Operation& operation);

  const android::DynamicLmParams params_;
  const DynamicLm::Options options_;
  mutable Mutex mutex_;  // comes before the locks of models
  std::map<std::string, Entry, std::less<>> lms_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace keyboard::decoder::lm

#endif  // INPUTMETHOD_KEYBOARD_DECODER_LM_DYNAMIC_DYNAMIC_LM_MANAGER_H_
