#ifndef SPEECH_PORTABLE_FST_COMPACT_COMPACT_LABEL_REACHABLE_H_
#define SPEECH_PORTABLE_FST_COMPACT_COMPACT_LABEL_REACHABLE_H_

#include <fst/interval-set.h>
#include <fst/mapped-file.h>

#include <cstdint>
#include <istream>
#include <memory>
#include <ostream>
#include <string>
#include <vector>

#include "speech/portable/fst/compact/stored_label_reachable.h"

namespace speech {

// A block of a model file with the records of all states, and what stands before it.
//
//   bool   over input labels
//   int32  final label
//   int32  size of the block in bytes
//   int32  number of records
//   bool   whether the block begins at the next multiple of 16
class ReachabilityBlock : public StoredReachabilityData {
 public:
  using LabelIntervalSet = fst::IntervalSet<int, IntervalView>;
  using Interval = IntervalView::Interval;

 protected:
  // `name` is for the messages.
  bool ReadBlock(std::istream& stream, const fst::FstReadOptions& options, const char* name);
  bool WriteBlock(std::ostream& stream, const fst::FstWriteOptions& options,
                  const char* name) const;

  const char* data() const { return static_cast<const char*>(region_->data()); }
  uint32_t size_ = 0;
  int32_t num_records_ = 0;

 private:
  std::shared_ptr<const fst::MappedFile> region_;
};

// Reachability data with a record of 8 bytes, x and y, for each state. One interval lies in the
// record itself: [x, y). With y below 0 there is a list of x % 256 intervals, which hold x / 256
// labels, 8 * y bytes on, counted modulo 2^32.
class CompactLabelReachableData : public ReachabilityBlock {
 public:
  LabelIntervalSet GetIntervalSet(int state) const;

  static CompactLabelReachableData* Read(std::istream& stream, const fst::FstReadOptions& options);
  bool Write(std::ostream& stream, const fst::FstWriteOptions& options) const;
};

// Reachability data with the intervals of each state in its record: their number, the number of
// their labels, the intervals.
class ConstLabelReachableData : public ReachabilityBlock {
 public:
  LabelIntervalSet GetIntervalSet(int state) const;

  static ConstLabelReachableData* Read(std::istream& stream, const fst::FstReadOptions& options);
  bool Write(std::ostream& stream, const fst::FstWriteOptions& options) const;

 private:
  std::vector<uint32_t> records_;  // where each begins
};

}  // namespace speech

#endif  // SPEECH_PORTABLE_FST_COMPACT_COMPACT_LABEL_REACHABLE_H_
