#ifndef SPEECH_DECODER_COMMON_ALIGNMENT_H_
#define SPEECH_DECODER_COMMON_ALIGNMENT_H_

#include <cstdint>
#include <vector>

namespace speech {

// One step of a path: the frames it spans, its labels and its share of the path's costs.
struct AlignmentEntry {
  int32_t start_frame = 0;
  int32_t end_frame = 0;
  float total_cost = 0;
  float input_cost = 0;
  float graph_cost = 0;
  int32_t ilabel = 0;
  int32_t olabel = 0;
};

// A path through the input, step by step, with the sums of the costs.
struct Alignment {
  std::vector<AlignmentEntry> entries;
  float total_cost = 0;
  float input_cost = 0;
  float graph_cost = 0;
};

}  // namespace speech

#endif  // SPEECH_DECODER_COMMON_ALIGNMENT_H_
