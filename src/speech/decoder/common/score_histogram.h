#ifndef SPEECH_DECODER_COMMON_SCORE_HISTOGRAM_H_
#define SPEECH_DECODER_COMMON_SCORE_HISTOGRAM_H_

#include <cstdint>
#include <vector>

namespace speech {

// Counts costs, each rounded to the nearest multiple of the bucket size, to find the cost that a
// given number of hypotheses stays below.
class ScoreHistogram {
 public:
  // Both above 0.
  void Initialize(float range, int32_t num_buckets);
  void Clear();

  // Costs below the first bucket or beyond the last are not counted.
  void Add(float value) {
    const float bucket = value * inverse_ + 0.5f;
    if (bucket > -1 && bucket < static_cast<float>(counts_.size())) {
      ++counts_[static_cast<int32_t>(bucket)];
    }
  }

  // The bucket at which the running count exceeds `n`; the whole range when none does.
  float Threshold(int32_t n) const;

  float bucket_size() const { return bucket_size_; }
  int32_t num_buckets() const { return static_cast<int32_t>(counts_.size()); }

 private:
  float bucket_size_ = 0;
  float inverse_ = 0;
  std::vector<int32_t> counts_;
};

}  // namespace speech

#endif  // SPEECH_DECODER_COMMON_SCORE_HISTOGRAM_H_
