#ifndef SPEECH_PORTABLE_FST_COMPACT_STORED_LABEL_REACHABLE_H_
#define SPEECH_PORTABLE_FST_COMPACT_STORED_LABEL_REACHABLE_H_

#include <fst/label-reachable.h>

#include <memory>
#include <unordered_map>

#include "base/logging.h"

namespace speech {

// Reachability data tell, for each state of a lexicon, which labels can still be read from it:
// sorted intervals of labels, and among them one "final label" when a final state can be reached.
// What the library calls for that is ReachInput, FinalLabel and GetIntervalSet. The kinds in this
// folder come ready-made with a model file and cannot be changed or computed.

// Sorted intervals that lie in a model file, as the library's IntervalSet wants its store.
class IntervalView {
 public:
  using Interval = fst::IntInterval<int>;
  using Iterator = const Interval*;

  IntervalView() = default;
  IntervalView(const Interval* intervals, int size, int count)
      : intervals_(intervals), size_(size), count_(count) {}

  const Interval* Intervals() const { return intervals_; }
  int Size() const { return size_; }
  int Count() const { return count_; }  // of the labels in all of them
  Iterator begin() const { return intervals_; }
  Iterator end() const { return intervals_ + size_; }

 private:
  const Interval* intervals_ = nullptr;
  int size_ = 0;
  int count_ = 0;
};

// What all kinds have in common.
class StoredReachabilityData {
 public:
  bool ReachInput() const { return reach_input_; }
  int FinalLabel() const { return final_label_; }

  // Files hold no table of relabelled labels.
  const std::unordered_map<int, int>* Label2Index() const {
    static const auto* const empty = new std::unordered_map<int, int>;
    FSTERROR() << "ConstLabelReachableData: no relabeling data";
    return empty;
  }

 protected:
  bool reach_input_ = false;
  int final_label_ = fst::kNoLabel;
};

// Answers from stored data. A lookahead matcher that has none would compute them: that is an error
// here, and nothing counts as reachable then.
template <typename Arc, typename Accumulator, typename Data>
class StoredLabelReachable : public fst::LabelReachable<Arc, Accumulator, Data> {
 public:
  using Base = fst::LabelReachable<Arc, Accumulator, Data>;
  using Base::Base;

  StoredLabelReachable(const fst::Fst<Arc>&, bool /*reach_input*/, Accumulator* accumulator,
                       bool /*keep_relabel_data*/)
      : Base(std::make_shared<Data>(), accumulator) {
    FSTERROR() << "MutableIntervalSets not implemented";
  }
  StoredLabelReachable(const StoredLabelReachable& other, bool safe = false) : Base(other, safe) {}
};

}  // namespace speech

#endif  // SPEECH_PORTABLE_FST_COMPACT_STORED_LABEL_REACHABLE_H_
