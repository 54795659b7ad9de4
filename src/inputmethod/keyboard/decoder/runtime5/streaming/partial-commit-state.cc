/*
 * Turns the partial commits of a span into the touch points that are left to decode, and turns the
 * lengths of the resulting candidates back into points of the run. The commits are read into a
 * cache that lasts until their number changes; the range, its first point and the inserted spaces
 * are worked out anew on each call. MapCandidateTouchCounts relies on those, so it has to follow
 * the GetPartialCommitTouchRange call that its candidates were decoded from.
 */
#include "inputmethod/keyboard/decoder/runtime5/streaming/partial-commit-state.h"

#include <algorithm>
#include <limits>
#include <string_view>

#include "base/logging.h"
#include "i18n/utf8/keyboard_text.h"
#include "inputmethod/keyboard/decoder/runtime5/candidates/candidate-utils.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

// Which of the committed points are spaces that the typed ones, from `start` on, don't have.
std::vector<int> FindInsertedSpaces(const TouchData& committed, const TouchData& typed, int start) {
  std::vector<int> inserted;
  // Only spaces are compared, since a correction may have changed the letters. For "hood " against
  // "goodnight" the first four points pair up, then the space meets "n", and the result is {4}.
  for (int i = 0, k = start; i < committed.touch_points_size() && k < typed.touch_points_size();) {
    const bool is_space = committed.touch_points(i).tapped_code() == ' ';
    const bool is_typed_space = typed.touch_points(k).tapped_code() == ' ';
    if (is_space && !is_typed_space) {
      inserted.push_back(i++);
    } else if (is_typed_space && !is_space) {
      LOG(ERROR) << "Extra space found in original";
      ++k;
    } else {
      ++i;
      ++k;
    }
  }
  return inserted;
}

}  // namespace

void PartialCommitState::UpdateCommittedWordsFromRequest(const TextSpan& span) {
  if (span.partial_commits_size() == num_commits_) return;
  num_commits_ = span.partial_commits_size();
  committed_words_.clear();
  committed_touches_.Clear();
  context_start_ = committed_end_ = 0;

  // The first pass settles where the context ends. The second needs the final value to skip texts
  // that the context covers already, wherever they stand in the list.
  for (const PartialCommit& commit : span.partial_commits()) {
    const DecodedCandidate& candidate = commit.candidate();
    if (commit.kind() == PartialCommit::PARTIAL_COMMIT_CONTEXT) {
      context_start_ = candidate.partial_selection_length();
    } else if (commit.kind() == PartialCommit::PARTIAL_COMMIT_WORDS) {
      if (ContainsChineseLetter(candidate.text())) {
        for (std::string_view word : GetCandidateWords(candidate)) {
          committed_words_.emplace_back(word);
        }
      } else {
        committed_words_.push_back(candidate.text());
      }
    }
  }
  for (const PartialCommit& commit : span.partial_commits()) {
    const DecodedCandidate& candidate = commit.candidate();
    if (commit.kind() != PartialCommit::PARTIAL_COMMIT_DECODE_AGAIN ||
        candidate.partial_selection_length() <= context_start_) {
      continue;
    }
    AddCommittedText(candidate.text());
    committed_end_ = candidate.partial_selection_length();
  }
}

// Spells the text as touches that have a code and no place.
void PartialCommitState::AddCommittedText(const std::string& text) {
  committed_words_.push_back(text);
  int index = 0;
  // The space parts the text from what follows, so "hood" becomes five touches with the times 0 to
  // 4.
  for (int32_t codepoint : CodepointsFromUtf8(text + " ")) {
    TouchPoint* point = committed_touches_.add_touch_points();
    point->set_action(ACTION_DOWN);
    point->set_pointer_id(0);
    point->set_x(-std::numeric_limits<float>::infinity());
    point->set_y(-std::numeric_limits<float>::infinity());
    point->set_time(index++);
    point->set_from_text(true);
    point->set_tapped_code(codepoint);
  }
}

TouchPointRange PartialCommitState::GetPartialCommitTouchRange(const TouchData& streamed,
                                                               const TextSpan& span,
                                                               std::string* context_text) {
  UpdateCommittedWordsFromRequest(span);
  for (const PartialCommit& commit : span.partial_commits()) {
    if (commit.kind() != PartialCommit::PARTIAL_COMMIT_CONTEXT) continue;
    for (std::string_view word : GetCandidateWords(commit.candidate())) {
      if (!context_text->empty()) *context_text += ' ';
      *context_text += word;
    }
  }
  // The lengths came from the client.
  const int size = streamed.touch_points_size();
  // Both ends are brought into the run before they serve as indices; with two points, a length of
  // 100 becomes 2 and -5 becomes 0.
  const int committed_end = std::clamp(committed_end_, 0, size);
  first_point_ = std::clamp(context_start_, 0, size);
  inserted_spaces_.clear();
  // No text is to be decoded again, so the range can point straight into `streamed` without a
  // copy.
  if (committed_end <= first_point_) return TouchPointRange(&streamed, first_point_, size);

  // A copy, because typed points are added to it while committed_touches_ has to stay as it is for
  // later calls.
  touches_ = committed_touches_;
  inserted_spaces_ = FindInsertedSpaces(committed_touches_, streamed, first_point_);
  for (int i = committed_end; i < size; ++i) {
    *touches_.add_touch_points() = streamed.touch_points(i);
  }
  return TouchPointRange(&touches_, 0, touches_.touch_points_size(),
                         committed_touches_.touch_points_size());
}

void PartialCommitState::MapCandidateTouchCounts(Candidates* candidates) const {
  for (DecodedCandidate& candidate : *candidates) {
    const int length = candidate.partial_selection_length();
    // Candidates without a count keep what they have.
    if (length < 1) continue;
    const auto later = std::find_if(inserted_spaces_.begin(), inserted_spaces_.end(),
                                    [=](int index) { return index >= length; });
    // Counts the inserted spaces before `length`, which works because the list ascends. With a
    // first point of 0 and a space at 4, length 7 becomes 6; with a first point of 4 and no
    // spaces, 2 becomes 6.
    const int num_inserted = later - inserted_spaces_.begin();
    candidate.set_partial_selection_length(length + first_point_ - num_inserted);
  }
}

}  // namespace decoder
}  // namespace keyboard
