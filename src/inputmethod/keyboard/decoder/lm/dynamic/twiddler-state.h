#ifndef INPUTMETHOD_KEYBOARD_DECODER_LM_DYNAMIC_TWIDDLER_STATE_H_
#define INPUTMETHOD_KEYBOARD_DECODER_LM_DYNAMIC_TWIDDLER_STATE_H_

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/mutex.h"
#include "base/strings.h"

namespace keyboard::decoder {

class ContextualCandidate;

namespace lm {

// The phrases that the host last offered around the text field, as the engine for several words
// suggests them again.
//
// Thread-safe: the host's updates and the engine come from threads of their own.
class TwiddlerState {
 public:
  struct Candidate {
    std::string text;
    std::string ui_description;
    int64_t timestamp = 0;
    bool flag_3 = false;
  };
  struct Completion {
    std::string candidate_text;
    std::string text;  // what follows the context
  };

  // Ignores empty and long texts, and all while 500 phrases are kept.
  void Add(const ContextualCandidate& candidate, int64_t timestamp);
  // Removes those that are not younger, and returns their number.
  int32_t PruneOlderThan(int64_t timestamp);
  void Clear();

  int32_t NumCandidates() const;
  std::optional<Candidate> GetCandidate(std::string_view text) const;
  // The phrases that go on where the context ends: once for each place where they do.
  std::vector<Completion> GetCompletions(std::string_view context) const;

 private:
  mutable Mutex mutex_;
  StringMap<Candidate> candidates_ ABSL_GUARDED_BY(mutex_);
};

// The one of the process; never destroyed.
TwiddlerState* GetGlobalTwiddlerState();

}  // namespace lm
}  // namespace keyboard::decoder

#endif  // INPUTMETHOD_KEYBOARD_DECODER_LM_DYNAMIC_TWIDDLER_STATE_H_
