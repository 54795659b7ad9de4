#include "speech/decoder2/contrib/keyboard/completion_path.h"

#include "base/logging.h"
#include "speech/decoder2/rescoring/rescoring_components.h"

namespace speech_decoder {
namespace keyboard {
namespace {

constexpr Segment kOpenSegment = {0, 0, -1, 0, 0, 0};

}  // namespace

CompletionPath::CompletionPath(const std::vector<Segment>& steps, bool append_words,
                               bool input_labels, const RescoringComponents* rescoring)
    : append_words_(append_words),
      input_labels_(input_labels),
      rescoring_(append_words ? rescoring : nullptr),
      segments_{kOpenSegment} {
  for (const Segment& step : steps) {
    total_graph_cost_ += step.graph_cost;
    Segment& open = segments_.back();
    open.input_cost += step.input_cost;
    open.graph_cost += step.graph_cost;
    open.end_frame = step.end_frame;
    if (open.start_frame == -1) open.start_frame = step.start_frame;
    const bool keeps_key = input_labels && step.ilabel != 0;
    if (keeps_key) open.ilabel = step.ilabel;
    if (step.olabel == 0 && !keeps_key) continue;
    open.olabel = step.olabel;
    segments_.push_back(kOpenSegment);
  }

  if (rescoring_ == nullptr) return;
  RescoringLm* const rescoring_lm = rescoring_->lm();
  CHECK(rescoring_lm != nullptr);
  history_state_ = rescoring_lm->ContextState();
  for (const Segment& segment : segments_) {
    if (segment.olabel == 0) continue;
    std::vector<float> scores;
    int32_t next_state = 0;
    const bool known = rescoring_lm->ScoreNextWord(history_state_, segment.olabel,
                                                   segment.graph_cost, &scores, &next_state);
    history_state_ = known ? next_state : rescoring_lm->InitialState();
  }
}

WordCompletion CompletionPath::Complete(const std::vector<int32_t>& words, float input_cost,
                                        float graph_cost) const {
  WordCompletion completion = {segments_, input_cost, graph_cost};
  std::vector<Segment>& path = completion.path;
  if (append_words_) AppendWords(words, input_cost, &path);

  // What was typed after the last word belongs to it.
  float rest = 0;
  while (!path.empty() && path.back().olabel == 0 && !(input_labels_ && path.back().ilabel != 0)) {
    rest += path.back().input_cost;
    path.pop_back();
  }
  if (path.empty()) return completion;
  path.back().input_cost += rest;
  path.back().graph_cost += graph_cost - total_graph_cost_;
  if (rescoring_ != nullptr && !words.empty()) Rescore(words, &completion);
  return completion;
}

void CompletionPath::AppendWords(const std::vector<int32_t>& words, float input_cost,
                                 std::vector<Segment>* completion_path) const {
  CHECK(!completion_path->empty());
  size_t appended = 0;
  Segment& last = completion_path->back();
  if (!words.empty() && last.olabel == 0) {
    const bool only = completion_path->size() == 1;
    last.olabel = words[appended++];
    if (last.start_frame == -1) {
      last.start_frame = only ? 0 : (*completion_path)[completion_path->size() - 2].end_frame;
    }
    if (only) last.input_cost = input_cost;
  }
  for (; appended < words.size(); ++appended) {
    completion_path->push_back({0, words[appended], completion_path->back().end_frame, 0, 0, 0});
  }
}

void CompletionPath::Rescore(const std::vector<int32_t>& words, WordCompletion* completion) const {
  std::vector<Segment>& path = completion->path;
  CHECK(path.size() >= words.size());
  int32_t state = history_state_;
  for (size_t i = path.size() - words.size(); i < path.size(); ++i) {
    float cost = path[i].graph_cost;
    int32_t next_state = 0;
    const bool known = rescoring_->Rescore(state, path[i].olabel, &cost, &next_state);
    state = known ? next_state : rescoring_->lm()->InitialState();
    completion->graph_cost += cost - path[i].graph_cost;
    path[i].graph_cost = cost;
  }
}

}  // namespace keyboard
}  // namespace speech_decoder
