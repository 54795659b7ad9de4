#include <algorithm>
#include <string>
#include <utility>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/android-decoder-wrapper.h"
#include "inputmethod/keyboard/decoder/runtime5/candidates/candidate-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-delegator.h"
#include "inputmethod/keyboard/decoder/runtime5/learning/vocabulary-store.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "inputmethod/keyboard/decoder/runtime5/reply/context-casing.h"
#include "inputmethod/keyboard/decoder/runtime5/requests/session-decoder-utils.h"

namespace keyboard {
namespace decoder {
namespace {

constexpr int kMainModelBit = 1 << LanguageModelDescriptor::MAIN;

bool IsFromAnotherSource(const DecodedCandidate& candidate) {
  return candidate.origin() == DecodedCandidate::ORIGIN_OUTSIDE ||
         candidate.origin() == DecodedCandidate::ORIGIN_MULTI_WORD_ENGINE;
}

// Those of the word that is being typed: a sign from a popup has a span of its own.
int CountWordSpans(const InputContext& context) {
  const SpanView spans = ComposingSpans(context);
  const auto before = std::find_if(spans.rbegin(), spans.rend(), [](const TextSpan* span) {
    return span->is_separator() || span->text().empty();
  });
  return before - spans.rbegin();
}

}  // namespace

// Decides over a candidate that was made outside the session, and notes which models know it.
AndroidDecoderWrapper::Verdict AndroidDecoderWrapper::JudgeCandidate(
    DecodedCandidate* candidate) const {
  if (candidate->kind() == DecodedCandidate::KIND_PUNCTUATION ||
      candidate->kind() == DecodedCandidate::KIND_CONV2QUERY) {
    VLOG(2) << "Conv2Query/Punctuation candidate: skipping validation.";
    return Verdict::kKeepAsIs;
  }
  const SessionDecoderUtils utils = MakeDecoderUtils();
  if (IsFromAnotherSource(*candidate)) {
    if (!utils.IsBlacklisted(candidate->text())) return Verdict::kKeep;
    VLOG(2) << "External prediction '" << candidate->text()
            << "' is ignored because it is blacklisted (exact match).";
    return Verdict::kBlacklisted;
  }
  if (candidate->kind() != DecodedCandidate::KIND_TYPED_TEXT && candidate->lm_mask() == 0) {
    VLOG(2) << "Skipping non-literal candidate without LM mask.";
    return Verdict::kDrop;
  }
  const VocabularyStoreInterface& vocabulary = *parts_.vocabulary_store;
  const int mask = vocabulary.GetVocabularyMask(candidate->text()) | candidate->lm_mask();
  candidate->set_lm_mask(mask);
  if ((mask & ~vocabulary.GetRegisteredTypes()) != 0 && (mask & kMainModelBit) == 0) {
    VLOG(2) << "External prediction '" << candidate->text()
            << "' is not present in the main LM. LM Mask: " << mask << " (0x" << std::hex << mask
            << ")";
    return Verdict::kDrop;
  }
  const bool blacklisted =
      parts_.decoding_context->user_history_learning() && utils.IsBlacklistedCandidate(*candidate);
  return blacklisted ? Verdict::kBlacklisted : Verdict::kKeep;
}

OverrideDecodedCandidatesResponse AndroidDecoderWrapper::OverrideDecodedCandidates(
    const OverrideDecodedCandidatesRequest& request) {
  OverrideDecodedCandidatesResponse response;
  Edit edit(DecoderOperation::OverrideDecodedCandidates, request.request_metadata());
  if (!StartEdit(&edit, &response)) return response;
  DecoderResponseMetadata* const metadata = response.mutable_metadata();
  InputContext* const context = edit.after.get();
  TextSpan* const span = context->mutable_spans(LastComposingSpanIndex(*context));
  VLOG(2) << "Override " << span->candidates_size() << " with " << request.candidates_size()
          << " candidates";
  span->clear_candidates();
  span->clear_offered_candidates();
  const int num_word_spans = CountWordSpans(*context);
  for (int i = 0; i < request.candidates_size(); ++i) {
    DecodedCandidate candidate = request.candidates(i);
    VLOG(2) << "Candidate[" << i << "] = '" << candidate.text() << "'";
    const Verdict verdict = JudgeCandidate(&candidate);
    if (verdict == Verdict::kDrop) continue;
    if (verdict == Verdict::kBlacklisted) {
      VLOG(2) << "Candidate[" << i << "] was omitted based on blacklist";
      metadata->add_blacklisted_texts(candidate.text());
      span->set_blacklisted_candidate_dropped(true);
      continue;
    }
    if (verdict == Verdict::kKeep) {
      const std::string text =
          ApplyContextCasing(*parts_.language_utils, candidate.text(), *context,
                             parts_.decoding_context->caps_mode(), /*keep_case=*/false);
      if (text != candidate.text()) {
        VLOG(2) << "Capitalized text = '" << text << "'";
        const bool is_there =
            std::any_of(span->candidates().begin(), span->candidates().end(),
                        [&](const DecodedCandidate& other) { return other.text() == text; });
        if (is_there) {
          VLOG(2) << "Remove duplicate capitalized text: " << text;
          continue;
        }
        ReplaceCandidateText(text, &candidate);
      }
    }
    if (num_word_spans > 1) RebuildAlignment(&candidate, num_word_spans);
    if (candidate.candidate_id() == 0) candidate.set_candidate_id(NextCandidateId(context));
    *span->add_candidates() = candidate;
    *span->add_offered_candidates() = std::move(candidate);
  }
  ReconcileSpanCandidate(span);
  FinishEdit(edit, /*send_suggestions=*/true, metadata, response.mutable_client_diff());
  return response;
}

}  // namespace decoder
}  // namespace keyboard
