#include "inputmethod/keyboard/decoder/runtime5/adaptation/input-context-evaluator.h"

#include <algorithm>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/strings.h"
#include "inputmethod/keyboard/decoder/proto/decoder-evaluation.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/adaptation/stats-logger.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-interface.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace adaptation {
namespace {

// Compares what stood in a place with the text that stands there now.
class SpanEvaluator {
 public:
  SpanEvaluator(const TextSpan& final_span, const LanguageUtilsInterface* language_utils)
      : language_utils_(language_utils),
        final_text_(final_span.text()),
        final_locale_id_(final_span.locale_id()),
        final_source_(final_span.source()) {
    AddTexts(final_span);
    if (final_span.candidates().empty() && final_span.has_original_span() &&
        IsRelated(final_span.original_span())) {
      AddTexts(final_span.original_span());
    }
  }

  SpanEvaluation Evaluate(const TextSpan& span) const {
    SpanEvaluation evaluation;
    SpanInfo* const info = evaluation.mutable_span_info();
    info->set_segment_id(span.segment_id());
    info->set_source(span.source());
    info->set_locale_id(span.locale_id());
    info->set_text_is_final(span.text() == final_text_);
    if (span.has_original_span()) {
      info->set_has_original_span(true);
      info->set_original_source(span.original_span().source());
      info->set_original_text_is_final(span.original_span().text() == final_text_);
    }
    AddCandidates(span, &evaluation);
    FinalSpanInfo* const final_info = evaluation.mutable_final_span_info();
    final_info->set_length(Utf8CodepointCount(final_text_));
    final_info->set_matches_final(IsRelated(span));
    final_info->set_locale_id(final_locale_id_);
    final_info->set_source(final_source_);
    return evaluation;
  }

 private:
  void AddTexts(const TextSpan& span) {
    texts_.insert(language_utils_->FoldForComparison(span.text()));
    for (const DecodedCandidate& candidate : span.candidates()) {
      texts_.insert(language_utils_->FoldForComparison(candidate.text()));
    }
  }

  bool IsRelated(const TextSpan& span) const {
    const auto is_among_texts = [this](const std::string& text) {
      return texts_.contains(language_utils_->FoldForComparison(text));
    };
    return is_among_texts(span.text()) ||
           std::any_of(span.candidates().begin(), span.candidates().end(),
                       [&](const auto& candidate) { return is_among_texts(candidate.text()); });
  }

  // The typed text is the first candidate of its kind where the span doesn't keep it apart.
  void AddCandidates(const TextSpan& span, SpanEvaluation* evaluation) const {
    if (span.has_typed_text_candidate()) {
      *evaluation->mutable_primary_candidate() = Evaluate(span.typed_text_candidate());
    }
    for (const DecodedCandidate& candidate : span.candidates()) {
      const bool is_primary = !evaluation->has_primary_candidate() &&
                              candidate.kind() == DecodedCandidate::KIND_TYPED_TEXT;
      *(is_primary ? evaluation->mutable_primary_candidate() : evaluation->add_other_candidates()) =
          Evaluate(candidate);
    }
  }

  CandidateEvaluation Evaluate(const DecodedCandidate& candidate) const {
    CandidateEvaluation evaluation;
    evaluation.set_kind(candidate.kind());
    evaluation.set_is_autocorrection(candidate.is_autocorrection());
    evaluation.set_autocorrect_eligible(candidate.autocorrect_eligible());
    evaluation.set_text_is_final(candidate.text() == final_text_);
    evaluation.set_length(Utf8CodepointCount(candidate.text()));
    evaluation.set_score(candidate.score());
    evaluation.set_spatial_score(candidate.spatial_score());
    evaluation.set_lm_mask(candidate.lm_mask());
    *evaluation.mutable_lm_type_scores() = candidate.lm_type_scores();
    evaluation.set_locale_id(candidate.locale_id());
    evaluation.set_ends_with_word_piece(candidate.ends_with_word_piece());
    return evaluation;
  }

  const LanguageUtilsInterface* const language_utils_;
  const std::string final_text_;
  const int final_locale_id_;
  const int final_source_;
  StringSet texts_;  // forms for comparison
};

// Goes from spans to what they replaced.
class Pass {
 public:
  Pass(std::vector<std::optional<SpanEvaluator>> evaluators, const StatsLogger* logger,
       const SpanEvaluationCallback* callback)
      : evaluators_(std::move(evaluators)), logger_(*logger), callback_(*callback) {}

  // The depths count the steps through deleted and through original spans.
  void Evaluate(int position, int nested_depth, int original_depth, TextSpan* span) const {
    if (position >= static_cast<int>(evaluators_.size())) return;
    if (evaluators_[position].has_value()) {
      SpanEvaluation evaluation = evaluators_[position]->Evaluate(*span);
      evaluation.mutable_span_position()->set_nested_depth(nested_depth);
      evaluation.mutable_span_position()->set_original_depth(original_depth);
      AdaptationInfo* const info = span->mutable_adaptation_info();
      callback_(evaluation, info);
      logger_.LogOperation(Operation::kEvaluateSpan);
      if (!info->evaluated()) logger_.LogOperation(Operation::kEvaluateSpanFirstTime);
      info->set_evaluated(true);
    }
    if (span->has_original_span()) {
      Evaluate(position, nested_depth, original_depth + 1, span->mutable_original_span());
    }
    // What was deleted behind a span has been replaced by the next one.
    if (nested_depth <= 1 && span->has_deleted_span()) {
      Evaluate(position + 1, nested_depth + 1, original_depth, span->mutable_deleted_span());
    }
  }

 private:
  const std::vector<std::optional<SpanEvaluator>> evaluators_;  // by position
  const StatsLogger& logger_;
  const SpanEvaluationCallback& callback_;
};

struct Range {
  int begin;
  int end;
};

// The spans of the new text that are not in the old one, by their ids.
Range FindChangedSpans(const InputContext& before, const InputContext& after) {
  const auto same = [&](int i, int k) {
    return before.spans(i).segment_id() == after.spans(k).segment_id();
  };
  int begin = 0;
  const int shorter = std::min(before.spans_size(), after.spans_size());
  while (begin < shorter && same(begin, begin)) ++begin;
  int end = after.spans_size();
  if (begin == shorter) return {begin, end};
  for (int old_end = before.spans_size();
       begin < old_end - 1 && begin < end - 1 && same(old_end - 1, end - 1); --old_end) {
    --end;
  }
  return {begin, end};
}

void EvaluateRange(Range range, const LanguageUtilsInterface& language_utils,
                   const StatsLogger& logger, const SpanEvaluationCallback& callback,
                   InputContext* context) {
  std::vector<std::optional<SpanEvaluator>> evaluators(range.end);
  for (int i = range.begin; i < range.end; ++i) {
    const TextSpan& span = context->spans(i);
    if (span.segment_id() < 1 || span.at_cut_edge()) continue;
    evaluators[i].emplace(span, &language_utils);
  }
  const Pass pass(std::move(evaluators), &logger, &callback);
  // From two spans before on, since what was deleted hangs at the spans before.
  for (int i = std::max(range.begin - 2, 0); i < range.end; ++i) {
    pass.Evaluate(i, 0, 0, context->mutable_spans(i));
  }
}

}  // namespace

void EvaluateChanges(const InputContext& before, const LanguageUtilsInterface& language_utils,
                     const StatsLogger& logger, const SpanEvaluationCallback& callback,
                     InputContext* after) {
  Range changed = FindChangedSpans(before, *after);
  if (changed.begin >= changed.end) return;
  // The spans behind take part in the spans that were joined or parted.
  changed.end = std::min(changed.end + 2, after->spans_size());
  EvaluateRange(changed, language_utils, logger, callback, after);
}

void EvaluateAll(const LanguageUtilsInterface& language_utils, const StatsLogger& logger,
                 const SpanEvaluationCallback& callback, InputContext* context) {
  EvaluateRange({0, context->spans_size()}, language_utils, logger, callback, context);
}

}  // namespace adaptation
}  // namespace decoder
}  // namespace keyboard
