#ifndef SPEECH_PORTABLE_FST_COMPACT_COMPRESSED_LABEL_REACHABLE_H_
#define SPEECH_PORTABLE_FST_COMPACT_COMPRESSED_LABEL_REACHABLE_H_

#include <fst/interval-set.h>

#include <cstdint>
#include <istream>
#include <ostream>

#include "speech/portable/fst/compact/monotone_shrunk_store.h"
#include "speech/portable/fst/compact/stored_label_reachable.h"

namespace speech {

// Packed reachability data, of which each set is decoded when it is asked for. Threads may share a
// store, each with a set of its own.
//
//   bool   over input labels
//   int32  final label
//   int32, int32  counts that are only carried along
//   bool   whether there are no lists of intervals
//   a and b of each state: the interval [a, a + b), or, with b = 0, the place of a list
//   the lists: the number of intervals, the begin and end of each
class CompressedLabelReachableStore : public StoredReachabilityData {
 public:
  using LabelIntervalSet = fst::IntervalSet<int>;

  void Decode(int state, LabelIntervalSet* set) const;

  // False after an ERROR line.
  bool Read(std::istream& stream, const fst::FstReadOptions& options);
  bool Write(std::ostream& stream, const fst::FstWriteOptions& options) const;

 private:
  int32_t counts_[2] = {};
  fst::ShrunkDataAndReader states_;
  fst::ShrunkDataAndReader intervals_;
};

// A store with a set to decode into, as the library wants its reachability data. One thread at a
// time.
class CompressedLabelReachableData {
 public:
  using LabelIntervalSet = CompressedLabelReachableStore::LabelIntervalSet;
  using Interval = LabelIntervalSet::Interval;

  bool ReachInput() const { return store_.ReachInput(); }
  int FinalLabel() const { return store_.FinalLabel(); }
  const std::unordered_map<int, int>* Label2Index() const { return store_.Label2Index(); }

  // Holds until the next call.
  const LabelIntervalSet& GetIntervalSet(int state) const;
  const CompressedLabelReachableStore& store() const { return store_; }

  static CompressedLabelReachableData* Read(std::istream& stream,
                                            const fst::FstReadOptions& options);
  bool Write(std::ostream& stream, const fst::FstWriteOptions& options) const {
    return store_.Write(stream, options);
  }

 private:
  CompressedLabelReachableStore store_;
  mutable LabelIntervalSet set_;
  mutable int set_state_ = -1;  // the library asks for each label of a state anew
};

}  // namespace speech

#endif  // SPEECH_PORTABLE_FST_COMPACT_COMPRESSED_LABEL_REACHABLE_H_
