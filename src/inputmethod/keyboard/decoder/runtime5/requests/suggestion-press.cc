#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/logging.h"
#include "i18n/utf8/emoji.h"
#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/android-decoder-wrapper.h"
#include "inputmethod/keyboard/decoder/runtime5/candidates/candidate-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-delegator.h"
#include "inputmethod/keyboard/decoder/runtime5/learning/blacklist-assembly.h"
#include "inputmethod/keyboard/decoder/runtime5/learning/user-history-learner.h"
#include "inputmethod/keyboard/decoder/runtime5/learning/vocabulary-store.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "inputmethod/keyboard/decoder/runtime5/reply/context-casing.h"
#include "inputmethod/keyboard/decoder/runtime5/streaming/android-decoder-interface.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/suggestion-transformer.h"

namespace keyboard {
namespace decoder {

SuggestionPressResponse AndroidDecoderWrapper::OnSuggestionPress(
    const SuggestionPressRequest& request) {
  SuggestionPressResponse response;
  const bool forget = request.action() == SuggestionPressRequest::FORGET;
  Edit edit(forget ? ForgetTextCandidate : SelectTextCandidate, request.request_metadata());
  if (!StartEdit(&edit, &response) || request.action() == SuggestionPressRequest::UNKNOWN) {
    return response;
  }
  DecoderResponseMetadata* const metadata = response.mutable_metadata();
  InputContext* const context = edit.after.get();
  if (forget) {
    ForgetCandidate(request.candidate_id(), context);
    *metadata->mutable_span_after_forget() = context->spans(LastComposingSpanIndex(*context));
  } else if (request.action() == SuggestionPressRequest::SELECT) {
    parts_.suggestion->Transform(context, request.candidate_id());
    LearnFromInputContextChange(*edit.before, context);
  }
  SettleEdit(context);
  FinishEdit(edit, /*send_suggestions=*/false, metadata, response.mutable_client_diff());
  return response;
}

// The user's own models forget the word in every spelling that would be shown as this candidate.
// What other models know, too, goes on the blacklist.
void AndroidDecoderWrapper::ForgetCandidate(int candidate_id, InputContext* context) {
  const std::optional<CandidatePosition> position =
      FindCandidateById(*context, candidate_id, /*all_spans=*/true);
  if (!position.has_value()) {
    LOG(ERROR) << "Unknown candidate_id:" << candidate_id;
    return;
  }
  const DecodedCandidate& candidate =
      context->spans(position->span).candidates(position->candidate);
  const std::string lower_case = parts_.language_utils->ToLowerCase(candidate.text());
  Candidates results;
  parts_.decoder->DecodeLiteral(lower_case, "", /*without_phrases=*/false, /*prediction_count=*/0,
                                &results);
  std::set<std::string> words = {candidate.text(), lower_case};
  for (const DecodedCandidate& result : results) words.insert(result.text());

  const VocabularyStoreInterface& vocabulary = *parts_.vocabulary_store;
  const bool known_elsewhere = (candidate.lm_mask() & ~vocabulary.GetRegisteredTypes()) != 0;
  for (const std::string& word : words) {
    const std::string shown =
        parts_.language_utils->IsMixedToken(word)
            ? word
            : ApplyContextCasing(*parts_.language_utils, word, *context,
                                 parts_.decoding_context->caps_mode(), /*keep_case=*/false);
    if (shown != candidate.text()) continue;
    parts_.user_history_learner->RemoveWord(parts_.decoder.get(), word);
    const bool still_known = vocabulary.GetVocabularyMaskNormalized(word) != 0;
    if (still_known || known_elsewhere || TextStartsWithEmoji(word)) {
      parts_.blacklist->AddTerm(word);
    }
  }
  TextSpan* const last = context->mutable_spans(LastComposingSpanIndex(*context));
  if (last->text() == candidate.text()) TextSpanCopyTextToCandidate(last);
}

}  // namespace decoder
}  // namespace keyboard
