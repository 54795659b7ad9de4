#ifndef INPUTMETHOD_KEYBOARD_DECODER_BAD_WORD_BAD_WORD_SERVICE_H_
#define INPUTMETHOD_KEYBOARD_DECODER_BAD_WORD_BAD_WORD_SERVICE_H_

#include <string_view>

#include "base/mutex.h"

namespace keyboard {
namespace decoder {
namespace bad_word {

// Says what is too offensive to be suggested. Any thread may ask.
class BadWordServiceInterface {
 public:
  virtual ~BadWordServiceInterface() = default;

  // With `allow_user_sourced_badwords`, words that the user has typed before are not bad.
  virtual bool IsBadPhrase(std::string_view text, bool allow_user_sourced_badwords) = 0;
  // Whether `candidate_text` is bad, alone or after `preceding_text`.
  virtual bool IsBadCandidate(std::string_view candidate_text, std::string_view preceding_text,
                              bool allow_user_sourced_badwords) = 0;
};

// Passes each question on to the current decoder. Engines outlive decoders, so they hold this one
// object, which the dispatcher owns. Nothing is bad before the first decoder.
class BadWordServiceDelegator : public BadWordServiceInterface {
 public:
  bool IsBadPhrase(std::string_view text, bool allow_user_sourced_badwords) override;
  bool IsBadCandidate(std::string_view candidate_text, std::string_view preceding_text,
                      bool allow_user_sourced_badwords) override;

  // Returns when no question is with the old delegate any more. `delegate` must live until it is
  // replaced.
  void SetDelegate(BadWordServiceInterface* delegate);

 private:
  Mutex mutex_;
  BadWordServiceInterface* delegate_ ABSL_GUARDED_BY(mutex_) = nullptr;
};

}  // namespace bad_word
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_BAD_WORD_BAD_WORD_SERVICE_H_
