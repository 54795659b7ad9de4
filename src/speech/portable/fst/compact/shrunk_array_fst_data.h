/*
 * Keeps a compact FST as five packed columns, one for the state offsets and four for the fields of
 * the elements, and puts an element together again when it is asked for. The offsets of a state
 * and of the next one bound its run of elements, and a first element with the label kNoLabel
 * carries the final weight instead of an arc. The store can be built from an FST or read from a
 * stream, where the offsets are checked before anything uses them. The arc state at the end binds
 * its own readers to the store and turns elements into arcs through the arc compactor.
 */
#ifndef SPEECH_PORTABLE_FST_COMPACT_SHRUNK_ARRAY_FST_DATA_H_
#define SPEECH_PORTABLE_FST_COMPACT_SHRUNK_ARRAY_FST_DATA_H_

#include <fst/compact-fst.h>

#include <array>
#include <cstdint>
#include <istream>
#include <limits>
#include <memory>
#include <ostream>
#include <string>
#include <vector>

#include "speech/portable/fst/compact/monotone_shrunk_store.h"

namespace fst {

// A store for compact FSTs that packs the state offsets and each field of the elements into an
// array of its own. Does not change once it is built or read; copies share the data.
template <typename Element>
class ShrunkArrayFstData {
  // The order is also that of the columns in a file, since Read and Write go through columns_ by
  // index. Moving an entry would make existing files read wrongly.
  enum Column { kOffset, kILabel, kOLabel, kWeight, kNextState, kNumColumns };

 public:
  using Readers = std::array<std::unique_ptr<ShrunkArray::Reader>, kNumColumns>;

  template <typename Arc, typename ArcCompactor>
  ShrunkArrayFstData(const Fst<Arc>& fst, const ArcCompactor& arc_compactor) {
    const CompactArcStore<Element, uint32_t> plain(fst, arc_compactor);
    num_states_ = plain.NumStates();
    num_arcs_ = plain.NumArcs();
    start_ = plain.Start();
    std::vector<uint64_t> columns[kNumColumns];
    // One offset more than there are states, so that the last state has an end too. Offsets 0, 2,
    // 2, 5 describe three states with 2, 0 and 3 elements.
    for (int64_t s = 0; s <= num_states_; ++s) columns[kOffset].push_back(plain.States(s));
    for (size_t i = 0; i < plain.NumCompacts(); ++i) {
      const Element& element = plain.Compacts(i);
      // Each field passes through uint64_t, so it has to be an integer. A label of -1 is stored as
      // 2^64 - 1 and becomes -1 again when MakeElement narrows it to a signed field.
      columns[kILabel].push_back(element.ilabel);
      columns[kOLabel].push_back(element.olabel);
      columns[kWeight].push_back(element.weight);
      columns[kNextState].push_back(element.nextstate);
    }
    for (int i = 0; i < kNumColumns; ++i) columns_[i] = ShrunkDataAndReader(columns[i], 2);
  }

  template <typename ArcCompactor>
  static ShrunkArrayFstData* Read(std::istream& stream, const FstReadOptions& options,
                                  const FstHeader& header, const ArcCompactor&) {
    // Owned here until release(), so a failed column or check frees what was read so far. After
    // success the caller owns the result.
    std::unique_ptr<ShrunkArrayFstData> data(new ShrunkArrayFstData);
    data->num_states_ = header.NumStates();
    data->num_arcs_ = header.NumArcs();
    data->start_ = header.Start();
    for (ShrunkDataAndReader& column : data->columns_) {
      if (!column.Read(stream, options, /*aligned=*/true)) return nullptr;
    }
    if (!data->HasStatesInOrder()) {
      LOG(ERROR) << "ShrunkArrayFstData::Read: Read failed: " << options.source;
      return nullptr;
    }
    return data.release();
  }
  bool Write(std::ostream& stream, const FstWriteOptions&) const {
    for (const ShrunkDataAndReader& column : columns_) {
      if (!column.Write(stream)) return false;
    }
    return true;
  }

  uint32_t States(ssize_t s) const { return columns_[kOffset].Get(s); }
  Element Compacts(size_t i) const {
    return MakeElement([&](Column column) { return columns_[column].Get(i); });
  }

  // An iterator reads states and elements through readers of its own.
  void Bind(Readers* readers) const {
    for (int i = 0; i < kNumColumns; ++i) columns_[i].Bind(&(*readers)[i]);
  }
  uint32_t States(ssize_t s, const Readers& readers) const {
    return columns_[kOffset].Get(s, readers[kOffset].get());
  }
  Element Compacts(size_t i, const Readers& readers) const {
    return MakeElement(
        [&](Column column) { return columns_[column].Get(i, readers[column].get()); });
  }

  size_t NumStates() const { return num_states_; }
  // The last offset is the end of the last state, hence the number of elements. Those that carry
  // final weights are included, so this can exceed the number of arcs.
  size_t NumCompacts() const { return States(num_states_); }
  size_t NumArcs() const { return num_arcs_; }
  ssize_t Start() const { return start_; }
  bool Error() const { return false; }
  static const std::string& Type() {
    static const std::string* const type = new std::string("shrunk_array");
    return *type;
  }

 private:
  ShrunkArrayFstData() = default;

  // A state that ended before it begins would have billions of arcs.
  bool HasStatesInOrder() const {
    constexpr int64_t kMaxStates = std::numeric_limits<int32_t>::max();
    // The offsets are read up to index num_states_, so the column has to hold num_states_ + 1
    // values. The limit is tested first and keeps the loop below within the range of 32-bit state
    // numbers.
    if (num_states_ < 0 || num_states_ >= kMaxStates || !columns_[kOffset].Holds(num_states_ + 1)) {
      return false;
    }
    uint32_t last = 0;
    for (int64_t s = 0; s <= num_states_; ++s) {
      const uint32_t offset = States(s);
      // Equal offsets pass, as a state may have no elements. Offsets 0, 3, 2 fail at s = 2. The
      // comparison uses the 32-bit values that States returns, the same ones that callers get.
      if (offset < last) return false;
      last = offset;
    }
    return true;
  }

  template <typename Field>
  static Element MakeElement(const Field& field) {
    Element element{};
    element.ilabel = field(kILabel);
    element.olabel = field(kOLabel);
    element.weight = field(kWeight);
    element.nextstate = field(kNextState);
    return element;
  }

  int64_t num_states_ = 0;
  int64_t num_arcs_ = 0;
  int64_t start_ = kNoStateId;
  ShrunkDataAndReader columns_[kNumColumns];
};

// The arcs of one state, read in order by readers that serve again for the next state. What the
// library's arc iterators stand on.
template <typename ArcCompactor, typename Unsigned, typename Element>
class CompactArcState<ArcCompactor, Unsigned, ShrunkArrayFstData<Element>> {
 public:
  using Arc = typename ArcCompactor::Arc;
  using StateId = typename Arc::StateId;
  using Weight = typename Arc::Weight;
  using Compactor = CompactArcCompactor<ArcCompactor, Unsigned, ShrunkArrayFstData<Element>>;

  CompactArcState() = default;
  CompactArcState(const Compactor* compactor, StateId s) { Set(compactor, s); }

  void Set(const Compactor* compactor, StateId s) {
    compactor_ = compactor;
    s_ = s;
    const ShrunkArrayFstData<Element>& store = *compactor->GetCompactStore();
    // Has to come before the reads below, which all go through readers_. Expand also needs
    // compactor_ and s_, so these are set first.
    store.Bind(&readers_);
    first_ = store.States(s, readers_);
    num_arcs_ = store.States(s + 1, readers_) - first_;
    // The count is tested first: the element at first_ of an empty state belongs to a later state
    // or lies past the end. Only the input label is asked for, as it alone tells a final weight
    // from an arc.
    has_final_ = num_arcs_ > 0 && Expand(first_, kArcILabelValue).ilabel == kNoLabel;
    if (has_final_) {
      // With offsets 10 and 13 and a final weight, first_ becomes 11 and two arcs remain. Final
      // then finds the weight at first_ - 1, which is 10.
      ++first_;
      --num_arcs_;
    }
  }

  StateId GetStateId() const { return s_; }
  size_t NumArcs() const { return num_arcs_; }
  Arc GetArc(size_t i, uint8_t flags) const { return Expand(first_ + i, flags); }
  Weight Final() const {
    return has_final_ ? Expand(first_ - 1, kArcWeightValue).weight : Weight::Zero();
  }

 private:
  Arc Expand(size_t element, uint8_t flags) const {
    return compactor_->GetArcCompactor()->Expand(
        s_, compactor_->GetCompactStore()->Compacts(element, readers_), flags);
  }

  // Not owned: the compactor has to outlive this object, since arcs and the final weight are
  // expanded through it on demand.
  const Compactor* compactor_ = nullptr;
  StateId s_ = kNoStateId;
  // Unique pointers, so the arc state can be moved but not copied.
  typename ShrunkArrayFstData<Element>::Readers readers_;
  size_t first_ = 0;
  size_t num_arcs_ = 0;
  bool has_final_ = false;
};

}  // namespace fst

#endif  // SPEECH_PORTABLE_FST_COMPACT_SHRUNK_ARRAY_FST_DATA_H_
