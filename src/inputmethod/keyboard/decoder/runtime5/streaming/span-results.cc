// How StreamingDecoder writes a chosen candidate into the text.

#include <algorithm>
#include <string>
#include <utility>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/candidates/candidate-alignment.h"
#include "inputmethod/keyboard/decoder/runtime5/candidates/candidate-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/streaming/streaming-decoder.h"

namespace keyboard {
namespace decoder {
namespace {

// A part of a candidate that replaces one or more spans.
struct SpanGroup {
  const DecodedCandidate& candidate;  // the whole
  const CandidateAlignmentIterator& unit;
  bool is_last;  // of the candidate
  bool is_only;
};

CandidateAlignmentIterator SpanGroupsFromEnd(const DecodedCandidate& candidate) {
  return CandidateAlignmentIterator(candidate, AlignmentEntry::ALIGNMENT_END,
                                    CandidateAlignmentIterator::kBackward);
}

DecodedCandidate CandidateFromSpanGroup(const SpanGroup& group) {
  const DecodedCandidate& whole = group.candidate;
  DecodedCandidate part;
  group.unit.SliceUnit(&part);
  if (group.unit.IsSingleWord()) part.clear_alignment();
  if (whole.has_lm_mask()) part.set_lm_mask(whole.lm_mask());
  if (whole.has_kind()) part.set_kind(whole.kind());
  if (whole.has_locale_id()) part.set_locale_id(whole.locale_id());
  if (group.is_last) {
    if (whole.is_autocorrection()) part.set_is_autocorrection(true);
    if (whole.ends_with_word_piece()) part.set_ends_with_word_piece(true);
  }
  return part;
}

// The spans that its last group covers.
int CountLastSpans(const DecodedCandidate& candidate) {
  const CandidateAlignmentIterator last = SpanGroupsFromEnd(candidate);
  return last.done() ? 1 : last.spans();
}

// Makes a candidate that covered several spans one for the span that they have become.
void CoverOneSpan(DecodedCandidate* candidate) {
  if (candidate->alignment().empty()) return;
  NormalizeSpanMarks(candidate);
  if (CandidateAlignmentIterator(*candidate, AlignmentEntry::ALIGNMENT_END).IsSingleWord()) {
    candidate->clear_alignment();
  }
}

bool HasCandidate(const TextSpan& span, const DecodedCandidate& wanted) {
  return std::any_of(
      span.candidates().begin(), span.candidates().end(), [&](const DecodedCandidate& candidate) {
        return candidate.text() == wanted.text() && candidate.kind() == wanted.kind();
      });
}

// Keeps those alternatives that stand for as many spans as the group does, all of which are one
// span now.
void KeepAlternatives(int num_spans, TextSpan* span) {
  google::protobuf::RepeatedPtrField<DecodedCandidate> kept;
  for (DecodedCandidate& candidate : *span->mutable_candidates()) {
    if (CountLastSpans(candidate) != num_spans) continue;
    if (num_spans > 1) CoverOneSpan(&candidate);
    *kept.Add() = std::move(candidate);
  }
  span->mutable_candidates()->Swap(&kept);
}

// An automatic correction can still be changed to what else was offered.
void AddAlternatives(int num_spans, TextSpan* span) {
  for (const DecodedCandidate& candidate : span->original_span().candidates()) {
    if (candidate.is_autocorrection() || candidate.text() == span->text() ||
        CountLastSpans(candidate) != num_spans || HasCandidate(*span, candidate)) {
      continue;
    }
    DecodedCandidate* alternative = span->add_candidates();
    *alternative = candidate;
    if (num_spans > 1) CoverOneSpan(alternative);
  }
}

// Cuts the candidates of what was typed down to the words that are written into the same span.
void KeepLastGroups(TextSpan* original) {
  for (DecodedCandidate& candidate : *original->mutable_candidates()) {
    if (candidate.alignment().empty()) continue;
    candidate = CandidateFromSpanGroup({candidate, SpanGroupsFromEnd(candidate), true, false});
  }
}

// Puts the group among the candidates of what was typed, in the chosen candidate's place.
void OfferGroup(const SpanGroup& group, int candidate_index, TextSpan* original) {
  auto* candidates = original->mutable_candidates();
  const auto found = std::find_if(candidates->begin(), candidates->end(), [&](const auto& other) {
    return other.text() == group.unit.text();
  });
  const int index = found - candidates->begin();
  if (found == candidates->end()) candidates->Add();
  *candidates->Mutable(index) = CandidateFromSpanGroup(group);
  if (candidate_index < candidates->size()) candidates->SwapElements(index, candidate_index);
}

TextSpan* KeepOriginal(TextSpan* span) {
  TextSpan original = *span;
  *span->mutable_original_span() = std::move(original);
  return span->mutable_original_span();
}

void ApplyCandidateToSpan(const SpanGroup& group, int candidate_index, TextSpan::Source source,
                          TextSpan* span) {
  TextSpan* original = KeepOriginal(span);
  span->clear_touch_data();
  span->clear_instrumentation();
  span->clear_transliteration();
  span->clear_typed_text_candidate();
  span->set_source(source);
  if (span->is_emoji()) {  // it may become a word
    span->clear_is_emoji();
    span->clear_is_separator();
  }
  TextSpanSetText(span, group.unit.text(), /*strip_zero_width_spaces=*/false);

  const bool keeps_candidates =
      (source == TextSpan::SUGGESTION || source == TextSpan::AUTO_CORRECTION) && group.is_only &&
      !group.candidate.is_multi_word();
  if (keeps_candidates) {
    for (DecodedCandidate& candidate : *span->mutable_candidates()) {
      candidate.set_is_autocorrection(false);
    }
    if (group.unit.spans() > 1) KeepAlternatives(group.unit.spans(), span);
  } else {
    span->clear_candidates();
  }
  if (group.is_only) return;
  if (group.is_last) {
    KeepLastGroups(original);
  } else {
    OfferGroup(group, candidate_index, original);
  }
}

void ApplyGestureToSpan(const SpanGroup& group, bool ends_with_gesture, TextSpan* span) {
  TextSpan* const original = KeepOriginal(span);
  if (ends_with_gesture && original->source() == TextSpan::AUTO_CORRECTION) {
    // Typed letters were corrected when the gesture began: taken back, they are as they were typed.
    TextSpan typed = original->original_span();
    *original = std::move(typed);
  }
  span->set_source(TextSpan::GESTURE);
  span->set_text(std::string(group.unit.text()));
  span->clear_typed_text_candidate();
  // It went on from typed letters: candidates that stand for more or fewer words than this one
  // would not find them as they were.
  if (group.is_last) KeepAlternatives(group.unit.spans(), span);
  if (group.is_only) return;
  if (!group.is_last) span->clear_touch_data();
  DecodedCandidate* candidate = span->mutable_typed_text_candidate();
  *candidate = CandidateFromSpanGroup(group);
  candidate->clear_is_autocorrection();
}

void WriteGroup(const SpanGroup& group, int candidate_index, TextSpan::Source source, int index,
                InputContext* context) {
  TextSpan* span = context->mutable_spans(index);
  if (source == TextSpan::GESTURE) {
    const bool has_typed_space =
        !group.is_last && context->spans(index + 1).source() != TextSpan::AUTO_GENERATED;
    ApplyGestureToSpan(group, /*ends_with_gesture=*/!has_typed_space, span);
  } else {
    ApplyCandidateToSpan(group, candidate_index, source, span);
    if (source == TextSpan::AUTO_CORRECTION) AddAlternatives(group.unit.spans(), span);
  }
  if (context->start_of_selection_span_index() == index && !HasSelection(*context)) {
    SetCursor(index, TextSpanCharLength(*span), context);
  }
  if (source == TextSpan::GESTURE || source == TextSpan::AUTO_CORRECTION) {
    const int revertible = context->revertible_span_index();
    if (!context->has_revertible_span_index() || revertible == -1 || revertible > index) {
      context->set_revertible_span_index(index);
    }
  }
  for (DecodedCandidate& candidate : *span->mutable_candidates()) {
    if (!candidate.has_candidate_id()) candidate.set_candidate_id(NextCandidateId(context));
  }
}

// A picked suggestion confirms what was typed or edited, even when it says the same.
bool NeedsWriting(const SpanGroup& group, TextSpan::Source source, const TextSpan& span) {
  return group.is_last || group.unit.text() != span.text() ||
         (source == TextSpan::SUGGESTION && !span.is_separator() &&
          (span.source() == TextSpan::TAP || span.source() == TextSpan::USER_EDIT));
}

}  // namespace

void StreamingDecoder::ApplySpanResults(InputContext* context, int span_index, int candidate_index,
                                        TextSpan::Source source, bool all_spans) {
  MutexLock lock(&mutex_);
  if (span_index < 0 || span_index >= context->spans_size() || candidate_index < 0 ||
      candidate_index >= context->spans(span_index).candidates_size()) {
    LOG(ERROR) << "No candidate " << candidate_index << " in span " << span_index;
    return;
  }
  DecodedCandidate candidate = context->spans(span_index).candidates(candidate_index);
  RebuildAlignment(&candidate);
  int num_groups = 0;
  int first = span_index + 1;
  for (auto unit = SpanGroupsFromEnd(candidate); !unit.done(); unit.Next(), ++num_groups) {
    first -= unit.spans();
  }
  for (int i = 0; i < first; ++i) AssignLanguage(context, i);

  auto unit = SpanGroupsFromEnd(candidate);
  if (unit.done() || unit.text().empty()) return;
  if (num_groups == 1 && ApplyPartialCandidate(context, span_index, candidate_index, candidate)) {
    return;
  }

  int last = span_index;  // span of the group
  int num_processed = 0;
  for (int num_written = 0; !unit.done(); unit.Next(), ++num_processed) {
    const int num_spans = unit.spans();
    if (unit.count(AlignmentEntry::ALIGNMENT_END) != 1 || last < 0 || last + 1 < num_spans) return;
    if (!all_spans && num_written > 0 && num_spans > 0) break;
    if (num_spans == 0 && !context->spans(last).is_separator()) {
      // The candidate parts words that the input did not.
      TextSpan* separator = InsertEmptySpan(last + 1, context);
      separator->set_source(TextSpan::AUTO_GENERATED);
      separator->set_text(std::string(unit.text()));
      separator->set_is_separator(true);
      continue;
    }
    if (num_spans > 1) {
      const int begin = last + 1 - num_spans;
      // A pick ends the run, which may not know the spans that it covers.
      if (source != TextSpan::SUGGESTION) run_.MergeSpans(begin, last + 1);
      MergeFollowingSpans(begin, num_spans - 1, /*keep_last_candidates=*/true, context);
      last = begin;
    }
    const SpanGroup group = {candidate, unit, num_processed == 0, num_groups == 1};
    if (NeedsWriting(group, source, context->spans(last))) {
      WriteGroup(group, candidate_index, source, last, context);
    }
    SetSpanLanguage(candidate, group.is_last, context->mutable_spans(last));
    num_written += num_spans;
    --last;
  }
  if (source != TextSpan::GESTURE) {
    for (int i = last + 1; i <= last + num_processed; ++i) AssignLanguage(context, i);
  }
  if (source == TextSpan::SUGGESTION || candidate.ends_with_word_piece()) run_.Drop();
}

void StreamingDecoder::SetSpanLanguage(const DecodedCandidate& candidate, bool sets_active,
                                       TextSpan* span) {
  span->set_locale_id(candidate.locale_id());
  span->set_current_locale_id(active_locale_id_);
  span->clear_vocabulary_locale_ids();
  AddDecodersKnowingWord(candidate.text(), span);
  // Hosts send candidates, too.
  const bool is_ours = candidate.locale_id() >= 0 && candidate.locale_id() <= decoders_.size();
  if (!sets_active || !is_ours) return;
  const bool keeps_language = experiment_params_.keep_language_for_known_words() &&
                              active_locale_id_ != 0 &&
                              IsWordKnownToDecoder(active_locale_id_, candidate.text());
  if (!keeps_language) active_locale_id_ = candidate.locale_id();
}

// A candidate for the beginning of the span: the rest stays to be decoded.
bool StreamingDecoder::ApplyPartialCandidate(InputContext* context, int span_index,
                                             int candidate_index,
                                             const DecodedCandidate& candidate) {
  const TextSpan& span = context->spans(span_index);
  const TextSpan::Source source = span.source();
  const int length = candidate.partial_selection_length();
  // Text joined to that of a gesture is read again as if it were typed.
  if (span.touch_data().is_gesture() || length < 1) return false;
  if (length >= TextSpanCharLength(span)) return false;  // nothing would be left
  SplitTextSpan(span_index, length, context);
  const SpanGroup group = {candidate, SpanGroupsFromEnd(candidate), true, true};
  ApplyCandidateToSpan(group, candidate_index, source, context->mutable_spans(span_index));
  ComposeSpan(span_index + 1, TextSpanCharLength(context->spans(span_index + 1)), context);
  return true;
}

}  // namespace decoder
}  // namespace keyboard
