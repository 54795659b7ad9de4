#ifndef SPEECH_PORTABLE_FST_COMPACT_SHRUNK_ARRAY_FST_DATA_H_
#define SPEECH_PORTABLE_FST_COMPACT_SHRUNK_ARRAY_FST_DATA_H_

#include <fst/compact-fst.h>

#include <cstdint>
#include <istream>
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
 public:
  template <typename Arc, typename ArcCompactor>
  ShrunkArrayFstData(const Fst<Arc>& fst, const ArcCompactor& arc_compactor) {
    const CompactArcStore<Element, uint32_t> plain(fst, arc_compactor);
    num_states_ = plain.NumStates();
    num_arcs_ = plain.NumArcs();
    start_ = plain.Start();
    std::vector<uint64_t> columns[kNumColumns];
    for (int64_t s = 0; s <= num_states_; ++s) columns[kOffset].push_back(plain.States(s));
    for (size_t i = 0; i < plain.NumCompacts(); ++i) {
      const Element& element = plain.Compacts(i);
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
    std::unique_ptr<ShrunkArrayFstData> data(new ShrunkArrayFstData);
    data->num_states_ = header.NumStates();
    data->num_arcs_ = header.NumArcs();
    data->start_ = header.Start();
    for (ShrunkDataAndReader& column : data->columns_) {
      if (!column.Read(stream, options, /*aligned=*/true)) return nullptr;
    }
    if (data->num_states_ < 0 || !data->columns_[kOffset].Holds(data->num_states_ + 1)) {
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
    Element element{};
    element.ilabel = columns_[kILabel].Get(i);
    element.olabel = columns_[kOLabel].Get(i);
    element.weight = columns_[kWeight].Get(i);
    element.nextstate = columns_[kNextState].Get(i);
    return element;
  }
  size_t NumStates() const { return num_states_; }
  size_t NumCompacts() const { return States(num_states_); }
  size_t NumArcs() const { return num_arcs_; }
  ssize_t Start() const { return start_; }
  bool Error() const { return false; }
  static const std::string& Type() {
    static const std::string* const type = new std::string("shrunk_array");
    return *type;
  }

 private:
  enum Column { kOffset, kILabel, kOLabel, kWeight, kNextState, kNumColumns };

  ShrunkArrayFstData() = default;

  int64_t num_states_ = 0;
  int64_t num_arcs_ = 0;
  int64_t start_ = kNoStateId;
  ShrunkDataAndReader columns_[kNumColumns];
};

}  // namespace fst

#endif  // SPEECH_PORTABLE_FST_COMPACT_SHRUNK_ARRAY_FST_DATA_H_
