/*
 * Cuts the suggestions in a diff down to those that suit an e-mail field, in place and in their
 * old order.
 */
#include "inputmethod/keyboard/decoder/runtime5/reply/email-diff-filter.h"

#include <algorithm>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/proto/language-model-descriptor.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-interface.h"

namespace keyboard {
namespace decoder {

EmailDiffFilter::EmailDiffFilter(const LanguageUtilsInterface* language_utils)
    : language_utils_(CHECK_NOTNULL(language_utils)) {}

void EmailDiffFilter::Filter(const InputContext&, ClientDiff* diff) {
  // Checked first, because `mutable_suggestion_diff` would otherwise create an empty one.
  if (!diff->has_suggestion_diff()) return;
  // One reason is enough to stay: a candidate from the e-mail model is kept even if it does not
  // read as a full address.
  const auto is_other = [&](const DecodedCandidate& candidate) {
    return (candidate.lm_mask() & (1 << LanguageModelDescriptor::EMAIL)) == 0 &&
           candidate.kind() != DecodedCandidate::KIND_TYPED_TEXT &&
           !language_utils_->IsEmailAddress(candidate.text());
  };
  auto* const candidates = diff->mutable_suggestion_diff()->mutable_candidates();
  candidates->erase(std::remove_if(candidates->begin(), candidates->end(), is_other),
                    candidates->end());
}

}  // namespace decoder
}  // namespace keyboard
