#ifndef SPEECH_DECODER2_CONTRIB_KEYBOARD_COMPLETION_PATH_H_
#define SPEECH_DECODER2_CONTRIB_KEYBOARD_COMPLETION_PATH_H_

#include <cstdint>
#include <vector>

#include "speech/decoder2/contrib/keyboard/word_completion_interface.h"

namespace speech_decoder {
namespace keyboard {

// The words on a token's path, from which the completions of that token are made.
class CompletionPath {
 public:
  // `append_words`: the completing words are not on the path yet. `input_labels`: every key makes a
  // segment of its own. The rescoring components may be null; otherwise they mix the user's models
  // into the costs of appended words and must outlive the path.
  CompletionPath(const std::vector<Segment>& steps, bool append_words, bool input_labels,
                 const RescoringComponents* rescoring);

  // The path ended by these words, with the costs of all of it. Without any word it comes back
  // empty.
  WordCompletion Complete(const std::vector<int32_t>& words, float input_cost,
                          float graph_cost) const;

  bool append_words() const { return append_words_; }

 private:
  void AppendWords(const std::vector<int32_t>& words, float input_cost,
                   std::vector<Segment>* path) const;
  void Rescore(const std::vector<int32_t>& words, WordCompletion* completion) const;

  const bool append_words_;
  const bool input_labels_;
  const RescoringComponents* const rescoring_;
  std::vector<Segment> segments_;  // the last one is still open
  float total_graph_cost_ = 0;
  int32_t history_state_ = 0;  // of the rescoring model after the words
};

}  // namespace keyboard
}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_CONTRIB_KEYBOARD_COMPLETION_PATH_H_
