#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LEARNING_USER_HISTORY_LEARNER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LEARNING_USER_HISTORY_LEARNER_H_

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace keyboard {
namespace decoder {

class AndroidDecoderInterface;
class InputContext;
class LanguageModelDescriptor;

// Turns what the user commits into counts in the user-history model of each language. Changes are
// collected first and applied in one go, so that a word that is deleted at once is never learnt.
// Thread-safe. A decoder id is the place of a language in the session, from 1.
class UserHistoryLearnerInterface {
 public:
  virtual ~UserHistoryLearnerInterface() = default;

  // Words that are in `new_context` only count up, those in `old_context` only count down.
  virtual void LearnFromContextChange(const InputContext& old_context,
                                      const InputContext& new_context) = 0;
  // Chooses how the decoder is asked for the languages that know a word.
  virtual void SetLookupFlag(bool flag) = 0;
  // Applies what was collected. With `release_blacklisted`, phrases that were typed again leave the
  // blacklist and are returned.
  virtual std::vector<std::string> ApplyPending(AndroidDecoderInterface* decoder,
                                                bool release_blacklisted) = 0;
  // The descriptor must name a file.
  virtual void SetUserHistoryDescriptor(const LanguageModelDescriptor& descriptor,
                                        int decoder_id) = 0;
  virtual void RemoveUserHistoryDescriptor(AndroidDecoderInterface* decoder, int decoder_id) = 0;
  virtual void ClearPending() = 0;
  virtual void RemoveWord(AndroidDecoderInterface* decoder, std::string_view word) = 0;
  // The largest count among the languages.
  virtual int32_t GetUserHistoryCount(AndroidDecoderInterface* decoder, std::string_view word) = 0;
  // Returns true when any model was written.
  virtual bool FlushAll(AndroidDecoderInterface* decoder) = 0;
  virtual void SetNgramOrder(int order) = 0;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LEARNING_USER_HISTORY_LEARNER_H_
