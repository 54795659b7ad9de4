/*
 * Keeps a growing list of touch points in step with the spans of an input context, so that one
 * decoder input can cover several words. Restart takes the last composing span, Advance appends
 * the points that the context has beyond those held, and the caller then reports frame counts
 * through SetFrames and SetLastSpanEnd. Advance and Matches both rest on Compare, which walks the
 * spans without changing the run and finds their ends from the frame counts noted by number of
 * points. A run without points is a dropped one, for which Compare fails at once.
 */
#include "inputmethod/keyboard/decoder/runtime5/streaming/streaming-run.h"

#include <algorithm>
#include <utility>

#include "absl/strings/match.h"
#include "base/logging.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-interface.h"

namespace keyboard {
namespace decoder {
namespace {

bool IsSpace(const TextSpan& span) { return span.is_separator() && span.text() == " "; }

// Text that was not decoded from touches, or never could be, cannot be decoded again.
bool IsDecodedText(const TextSpan& span, const LanguageUtilsInterface& language_utils) {
  if (span.text().empty()) return true;
  if (span.is_separator() && !IsSpace(span)) return false;
  return span.source() != TextSpan::SUGGESTION && span.source() != TextSpan::PREDICTION &&
         language_utils.IsDecodable(span.text());
}

// Letters that are not on the layout have no place, only a code.
bool IsSameTouch(const TouchPoint& a, const TouchPoint& b) {
  return a.action() == b.action() && a.x() == b.x() && a.y() == b.y() &&
         a.tapped_code() == b.tapped_code();
}

}  // namespace

// Follows nested corrections until one has touch points of its own or no original is left, so the
// result can be empty. The reference points into `span` and lives no longer than it.
const TouchData& GetSpanTouchData(const TextSpan& span) {
  const TextSpan* typed = &span;
  while (typed->source() == TextSpan::AUTO_CORRECTION && typed->has_original_span() &&
         typed->touch_data().touch_points().empty()) {
    typed = &typed->original_span();
  }
  return typed->touch_data();
}

bool IsGestureSpan(const TextSpan& span) {
  return span.source() == TextSpan::GESTURE || span.touch_data().is_gesture();
}

bool LeadsToNextWord(const TextSpan& span) {
  return absl::EndsWith(span.text(), "-") || absl::EndsWith(span.text(), "'");
}

// The context needs at least one composing span. No span ends are known afterwards: Advance has to
// follow.
void StreamingRun::Restart(const InputContext& context) {
  Drop();
  start_ = context.end_of_composing_span_index() - 1;
  touch_data_ = GetSpanTouchData(context.spans(start_));
}

void StreamingRun::Drop() { *this = StreamingRun(); }

bool StreamingRun::Advance(const InputContext& context, const Rules& rules) {
  // Compare changes nothing, so a refused Advance leaves the run as it was. The new points are
  // only pointers into the context until they are copied here.
  std::optional<Continuation> continuation = Compare(context, rules);
  if (!continuation) return false;
  for (const TouchPoint* point : continuation->new_points) *touch_data_.add_touch_points() = *point;
  span_ends_ = std::move(continuation->span_ends);
  skipped_space_ = continuation->skipped_space;
  return true;
}

bool StreamingRun::Matches(const InputContext& context, const Rules& rules) const {
  const std::optional<Continuation> continuation = Compare(context, rules);
  // A span without points can be added with no new point, so the number of spans has to agree as
  // well.
  return continuation && continuation->new_points.empty() &&
         continuation->span_ends.size() == span_ends_.size();
}

std::optional<StreamingRun::Continuation> StreamingRun::Compare(const InputContext& context,
                                                                const Rules& rules) const {
  const int composing_start = context.start_of_composing_span_index();
  const int end = context.end_of_composing_span_index();
  // The run has to reach back to the first composing span, otherwise part of the composing text
  // would be missing from it.
  if (empty() || start_ > composing_start || composing_start >= end || end > context.spans_size()) {
    return std::nullopt;
  }
  Continuation continuation;
  continuation.span_ends.assign(end - start_, -1);
  int num_points = 0;
  for (int i = start_; i < end; ++i) {
    const TextSpan& span = context.spans(i);
    const bool is_last = i == end - 1;
    // Words are read together over a single space: a second one would count as part of a word.
    if (i > start_ && IsSpace(span) && IsSpace(context.spans(i - 1))) return std::nullopt;
    // Has to come before CompareSpan, which moves num_points past the gesture. With
    // frames_after_letter at 2, a word "so" that ended at 3 ends at 5 when a gesture follows.
    if (GetSpanTouchData(span).is_gesture()) {
      auto& ends = continuation.span_ends;
      const auto last = std::find_if(ends.rbegin(), ends.rend(), [](int end) { return end != -1; });
      if (last != ends.rend()) *last += FramesBeforeGesture(num_points, rules);
    }
    if (!CompareSpan(span, is_last, rules, &num_points, &continuation)) return std::nullopt;
    // In "teh " the three letters have 5 frames and the four points with the space have 7. The
    // word gets 5 first, then the space finds 7 and writes it to the word's entry, so its own
    // stays -1.
    const auto frames = frames_.find(num_points);
    if (frames != frames_.end()) {
      const bool ends_word_before = i > start_ && !context.spans(i - 1).is_separator() &&
                                    (IsSpace(span) || (span.is_separator() && span.text().empty()));
      continuation.span_ends[i - start_ - (ends_word_before ? 1 : 0)] = frames->second;
    } else if (!is_last && !IsSpace(span)) {
      // Only the last span may still wait for its frames; the end of an earlier word could not be
      // told any more.
      return std::nullopt;
    } else if (!is_last) {
      // When the space and "c" after a decoded "teh" come in together, nothing is noted for four
      // points, and 4 is kept here.
      continuation.skipped_space = num_points;
    }
  }
  // Where nothing follows the space, the decoder stops there next.
  if (continuation.skipped_space == num_points) continuation.skipped_space = 0;
  return continuation;
}

// Gives 0 unless the point before the gesture is a tap that the run already holds.
int StreamingRun::FramesBeforeGesture(int num_points, const Rules& rules) const {
  if (num_points == 0 || num_points > touch_data_.touch_points_size()) return 0;
  const TouchPoint& last = touch_data_.touch_points(num_points - 1);
  if (last.action() != ACTION_DOWN) return 0;
  return last.tapped_code() == ' ' ? rules.frames_after_space : rules.frames_after_letter;
}

// Finds the span's points in the run, from `num_points` on, or behind its end.
bool StreamingRun::CompareSpan(const TextSpan& span, bool is_last, const Rules& rules,
                               int* num_points, Continuation* continuation) const {
  if (!IsDecodedText(span, *rules.language_utils)) return false;
  const TouchData& touches = GetSpanTouchData(span);
  int size = touches.touch_points_size();
  // Dictated words and the like are not in the run: a correction that reaches over them would
  // take them away.
  if (size == 0 && !span.text().empty() && !span.is_separator()) return false;
  // Separators are exempt, so a tapped space may stand between gestures.
  if (size > 0 && rules.parts_gestures && !span.is_separator() &&
      touches.is_gesture() != touch_data_.is_gesture()) {
    return false;
  }
  // The finger is still moving: its last place will not come again.
  if (is_last && size > 1 && touches.touch_points(size - 1).action() == ACTION_MOVE) --size;
  for (int i = 0; i < size; ++i, ++*num_points) {
    const TouchPoint& point = touches.touch_points(i);
    if (*num_points >= touch_data_.touch_points_size()) {
      continuation->new_points.push_back(&point);
    } else if (!IsSameTouch(point, touch_data_.touch_points(*num_points))) {
      return false;
    }
  }
  // A last span that stops short of the run means that points were taken away, as when "ca" became
  // "c".
  return !is_last || *num_points >= touch_data_.touch_points_size();
}

// `num_spans` counts from the start of the run, not of the context, and must be at least 1.
void StreamingRun::SetLastSpanEnd(int num_spans, int frames) {
  span_ends_.resize(num_spans, -1);
  span_ends_.back() = frames;
}

// With a run that starts at 0 and ends 3, -1, 7, -1, 9, merging 2 up to 5 moves the 9 to entry 2
// and erases the two behind it: 3, -1, 9. Touch points and noted frames stay.
void StreamingRun::MergeSpans(int begin, int end) {
  const int first = begin - start_;
  const int last = end - start_ - 1;
  if (first < 0 || last < first || last >= static_cast<int>(span_ends_.size())) {
    LOG(ERROR) << "Invalid indices: start=" << begin << " end=" << end
               << " streaming_start_index=" << start_
               << " span_to_frame_indices_size=" << span_ends_.size();
    Drop();
    return;
  }
  span_ends_[first] = span_ends_[last];
  span_ends_.erase(span_ends_.begin() + first + 1, span_ends_.begin() + last + 1);
}

// `index` counts from the start of the run. Entries of -1 are passed over, so a word after a space
// begins where the word before that space ends.
int StreamingRun::SpanBegin(int index) const {
  for (int i = index - 1; i >= 0; --i) {
    if (span_ends_[i] != -1) return span_ends_[i];
  }
  return 0;
}

}  // namespace decoder
}  // namespace keyboard
