#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_STREAMING_PARTIAL_COMMIT_STATE_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_STREAMING_PARTIAL_COMMIT_STATE_H_

#include <string>
#include <vector>

#include "inputmethod/keyboard/decoder/base/touch-point-range.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/proto/touch-points.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/candidates/candidates.h"

namespace keyboard {
namespace decoder {

// What was committed of a span that is still being typed, and what that leaves to decode.
//
// A commit either joins the context, and decoding starts behind it; or its text is decoded once
// more, in place of the touch points that it covers. The latter keeps results from changing the
// committed words.
class PartialCommitState {
 public:
  // Reads the span's commits again when their number has changed.
  void UpdateCommittedWordsFromRequest(const TextSpan& span);

  // The points to decode for the composing span, good until the next call; `streamed` must live as
  // long. Committed words that join the context are added to `context_text`.
  TouchPointRange GetPartialCommitTouchRange(const TouchData& streamed, const TextSpan& span,
                                             std::string* context_text);

  // The candidates count touch points of the last range; turns that into points of the run.
  void MapCandidateTouchCounts(Candidates* candidates) const;

  // What all results have to start with.
  const std::vector<std::string>& committed_words() const { return committed_words_; }
  // Whether the touches of the last range spell them out already.
  bool decodes_committed_text() const { return !committed_touches_.touch_points().empty(); }

 private:
  void AddCommittedText(const std::string& text);

  std::vector<std::string> committed_words_;
  int context_start_ = 0;  // in touch points of the run; where decoding starts
  int committed_end_ = 0;  // and where the touches of text that is decoded again end
  TouchData committed_touches_;
  int num_commits_ = 0;

  // For the last range.
  int first_point_ = 0;
  std::vector<int> inserted_spaces_;  // points that nobody typed, ascending
  TouchData touches_;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_STREAMING_PARTIAL_COMMIT_STATE_H_
