/*
 * Copies parts of an input context into smaller messages, one for training and one for prediction,
 * and finds its most frequent language. The training copy takes every span, while the other two
 * stop at the composing end. Nothing is kept between calls, and the context is only read.
 */
#include "inputmethod/keyboard/decoder/runtime5/context-excerpts.h"

#include <algorithm>
#include <map>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"

namespace keyboard {
namespace decoder {
namespace {

void AddTrainingSpan(const TextSpan& span, TrainingContext* training) {
  TrainingSpan* const added = training->add_spans();
  added->set_text(span.text());
  added->set_is_separator(span.is_separator());
  // A negative segment id counts as none.
  added->set_has_segment_id(span.segment_id() >= 0);
  // The first candidate with the text of the span counts; without one the mask stays unset.
  const auto match =
      std::find_if(span.candidates().begin(), span.candidates().end(),
                   [&](const DecodedCandidate& c) { return c.text() == span.text(); });
  if (match != span.candidates().end()) added->set_matched_candidate_lm_mask(match->lm_mask());
  // Goes from the span back through its earlier versions and appends what each offered, newest
  // first. Repeated candidates are kept.
  for (const TextSpan* version = &span;; version = &version->original_span()) {
    added->mutable_candidates()->MergeFrom(version->offered_candidates());
    if (!version->has_original_span()) return;
  }
}

}  // namespace

TrainingContext MakeTrainingContext(const InputContext& context) {
  TrainingContext training;
  for (const TextSpan& span : context.spans()) AddTrainingSpan(span, &training);
  return training;
}

PredictionContext MakePredictionContext(const InputContext& context) {
  PredictionContext prediction;
  const int end = context.end_of_composing_span_index();
  // `end` is exclusive. Below 1 or beyond the spans, the access to span `end - 1` further down
  // would be out of range.
  if (end < 1 || end > context.spans_size()) {
    VLOG(1) << "Received invalid input context";
    return prediction;
  }
  prediction.set_cursor_sentence_index(0);
  ContextSentence sentence;
  for (int i = 0; i < end; ++i) {
    const TextSpan& span = context.spans(i);
    if (!span.has_text()) {
      VLOG(1) << "Empty text span";
      continue;
    }
    if (i == context.start_of_selection_span_index()) {
      // The number of sentences finished so far.
      prediction.set_cursor_sentence_index(prediction.sentences_size());
    }
    if (span.starts_sentence() && sentence.words_size() > 0) {
      // Hands the words over without copying them.
      prediction.add_sentences()->Swap(&sentence);
      sentence.Clear();
    }
    // Of a word that the client cut nobody knows the beginning.
    sentence.add_words(span.at_cut_edge() ? "" : span.text());
  }
  // Must run before the last sentence is added, while the count is still its index. It also covers
  // a last span without text, which the loop skips before it looks at the cursor.
  if (context.start_of_selection_span_index() >= end - 1) {
    prediction.set_cursor_sentence_index(prediction.sentences_size());
  }
  if (sentence.words_size() > 0) prediction.add_sentences()->Swap(&sentence);
  prediction.set_suggestion_mode(context.suggestion_mode());
  *prediction.mutable_candidates() = context.spans(end - 1).candidates();
  return prediction;
}

int DominantLanguage(const InputContext& context) {
  std::map<int, int> counts;
  // The composing end may lie beyond the spans here, so the smaller number limits the loop.
  for (int i = 0; i < std::min(context.end_of_composing_span_index(), context.spans_size()); ++i) {
    const TextSpan& span = context.spans(i);
    if (span.has_text() && span.locale_id() > 0) ++counts[span.locale_id()];
  }
  // On a tie the smallest id wins: the map is sorted, and the first maximum is taken.
  const auto most = std::max_element(counts.begin(), counts.end(),
                                     [](auto& a, auto& b) { return a.second < b.second; });
  return most == counts.end() ? 0 : most->first;
}

}  // namespace decoder
}  // namespace keyboard
