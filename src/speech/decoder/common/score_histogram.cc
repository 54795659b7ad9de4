#include "speech/decoder/common/score_histogram.h"

#include <algorithm>

#include "base/logging.h"

namespace speech {

void ScoreHistogram::Initialize(float range, int32_t num_buckets) {
  CHECK(num_buckets > 0);
  bucket_size_ = range / num_buckets;
  CHECK(bucket_size_ > 0);
  inverse_ = 1 / bucket_size_;
  counts_.assign(num_buckets, 0);
}

void ScoreHistogram::Clear() { std::fill(counts_.begin(), counts_.end(), 0); }

float ScoreHistogram::Threshold(int32_t n) const {
  int64_t sum = 0;
  size_t bucket = 0;
  for (; bucket < counts_.size(); ++bucket) {
    sum += counts_[bucket];
    if (sum > n) break;
  }
  return bucket * bucket_size_;
}

}  // namespace speech
