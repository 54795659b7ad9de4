/*
 * Forwards questions about offensive text to a delegate that can be exchanged at run time.
 * Questions share a reader lock, so they don't block each other, while an exchange takes the lock
 * alone. Without a delegate the answer is false, with an error in the log.
 */
#include "inputmethod/keyboard/decoder/bad_word/bad-word-service.h"

#include "base/logging.h"

namespace keyboard {
namespace decoder {
namespace bad_word {

bool BadWordServiceDelegator::IsBadPhrase(std::string_view text, bool allow_user_sourced_badwords) {
  ReaderMutexLock lock(&mutex_);
  VLOG(2) << "BadWordServiceDelegator#IsBadPhrase(): text '" << text
          << "' allow_user_sourced_badwords: " << allow_user_sourced_badwords;
  if (delegate_ == nullptr) {
    LOG(ERROR) << "BadWordServiceDelegator#IsBadPhrase(): missing delegate";
    return false;
  }
  // The reader lock is held until the delegate has answered. A delegate that called `SetDelegate`
  // from here would wait for itself.
  return delegate_->IsBadPhrase(text, allow_user_sourced_badwords);
}

bool BadWordServiceDelegator::IsBadCandidate(std::string_view candidate_text,
                                             std::string_view preceding_text,
                                             bool allow_user_sourced_badwords) {
  ReaderMutexLock lock(&mutex_);
  VLOG(2) << "BadWordServiceDelegator#IsBadCandidate(): candidate_text '" << candidate_text
          << "' preceding_text '" << preceding_text
          << "' allow_user_sourced_badwords: " << allow_user_sourced_badwords;
  if (delegate_ == nullptr) {
    LOG(ERROR) << "BadWordServiceDelegator#IsBadCandidate(): missing delegate";
    return false;
  }
  return delegate_->IsBadCandidate(candidate_text, preceding_text, allow_user_sourced_badwords);
}

void BadWordServiceDelegator::SetDelegate(BadWordServiceInterface* delegate) {
  MutexLock lock(&mutex_);
  // Null is accepted and brings back the state without a delegate.
  delegate_ = delegate;
}

}  // namespace bad_word
}  // namespace decoder
}  // namespace keyboard
