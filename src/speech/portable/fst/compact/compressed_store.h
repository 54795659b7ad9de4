#ifndef SPEECH_PORTABLE_FST_COMPACT_COMPRESSED_STORE_H_
#define SPEECH_PORTABLE_FST_COMPACT_COMPRESSED_STORE_H_

#include <fst/compact-fst.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <istream>
#include <limits>
#include <memory>
#include <ostream>
#include <string>
#include <utility>
#include <vector>

#include "base/logging.h"
#include "speech/portable/fst/compact/monotone_array.h"
#include "speech/portable/fst/compact/monotone_shrunk_store.h"
#include "speech/portable/fst/read_region.h"

namespace speech {

// The elements and state offsets of a compact FST, packed: each is decoded when it is asked for,
// and nothing when a file is loaded. The first states and elements may be kept as plain arrays.
// Does not change once it is built or read; copies share the data.
//
// An element has the unsigned fields ilabel, olabel, weight and nextstate, of which a label or
// state with all bits set means "none". In a file, after the header of the FST:
//
//   int32 magic, int32 version       these lines only when there are weights or plain arrays
//   int32 S, S plain offsets         an array that is not empty begins at a multiple of 16
//   int32 A, A plain elements
//   bool  whether there are weights
//   uint64 the largest label or state
//   int32 0, int32 the offset of state 0
//   the other offsets                a MonotoneArray
//   three fields of each element     a ShrunkDataAndReader: next state, input label, output label;
//                                    with weights: input label, output label, weight
//   next states                      another one, only when there are weights
template <typename Element>
class CompressedStore {
 public:
  // Packs the elements into which `arc_compactor` turns an FST; a fraction of the states stays
  // plain.
  template <typename Arc, typename ArcCompactor>
  CompressedStore(const fst::Fst<Arc>& fst, const ArcCompactor& arc_compactor, int complexity = 2,
                  float plain_fraction = 0)
      : CompressedStore(fst::CompactArcStore<Element, uint32_t>(fst, arc_compactor), complexity,
                        plain_fraction) {}

  // What the library's compact FSTs want of a store.
  template <typename ArcCompactor>
  static CompressedStore* Read(std::istream& stream, const fst::FstReadOptions& options,
                               const fst::FstHeader& header, const ArcCompactor&) {
    std::unique_ptr<CompressedStore> store(new CompressedStore);
    return store->ReadFrom(stream, options, header) ? store.release() : nullptr;
  }
  bool Write(std::ostream& stream, const fst::FstWriteOptions& options) const;

  uint32_t States(ssize_t s) const {
    if (s < 0 || s > num_states_) return num_elements_;  // an arc of a damaged file
    const uint64_t offset = s < num_plain_states_
                                ? static_cast<const uint32_t*>(plain_states_->data())[s]
                                : states_.Get(s - num_plain_states_);
    return std::min<uint64_t>(offset, num_elements_);
  }
  Element Compacts(size_t i) const;
  size_t NumStates() const { return num_states_; }
  size_t NumCompacts() const { return num_elements_; }
  size_t NumArcs() const { return num_arcs_; }
  ssize_t Start() const { return start_; }
  bool Error() const { return error_; }
  static const std::string& Type() {
    static const std::string* const type = new std::string(
        fst::MonotoneArray::Type() + "_" + fst::ShrunkDataAndReader::Type() + "_store");
    return *type;
  }

 private:
  using PlainStore = fst::CompactArcStore<Element, uint32_t>;
  using Region = std::shared_ptr<const fst::MappedFile>;

  static constexpr int32_t kMagic = 0x7eaf929d;
  static constexpr int32_t kVersion = 3;

  CompressedStore() = default;
  CompressedStore(const PlainStore& plain, int complexity, float plain_fraction);

  template <typename Field>
  static constexpr bool IsNone(Field field) {
    return field == std::numeric_limits<Field>::max();
  }
  // Narrow fields keep their "none" as it is; that of 32 bits becomes the value after the largest.
  template <typename Field>
  uint64_t Encoded(Field field) const {
    return sizeof(Field) == 4 && IsNone(field) ? max_value_ + 1 : field;
  }
  template <typename Field>
  void Decode(uint64_t value, Field* field) const {
    *field = value > max_value_ ? std::numeric_limits<Field>::max() : static_cast<Field>(value);
  }

  template <typename T>
  static Region CopyOf(const std::vector<T>& values);
  void Measure(const PlainStore& plain);
  void PackElements(const PlainStore& plain, int complexity);
  bool ReadFrom(std::istream& stream, const fst::FstReadOptions& options,
                const fst::FstHeader& header);
  std::string ReadPlainPart(std::istream& stream, const fst::FstReadOptions& options);
  std::string ReadPackedPart(std::istream& stream, const fst::FstReadOptions& options,
                             bool aligned);

  fst::ShrunkDataAndReader arcs_;
  fst::ShrunkDataAndReader next_states_;  // empty without weights
  fst::MonotoneArray states_;
  Region plain_states_;
  Region plain_elements_;
  int32_t num_states_ = 0;
  int32_t num_elements_ = 0;
  int32_t num_arcs_ = 0;
  int32_t start_ = fst::kNoStateId;
  int32_t num_plain_states_ = 0;
  int32_t num_plain_elements_ = 0;
  int32_t last_state_ = 0;    // these two are only carried along
  int32_t first_offset_ = 0;  // of state 0
  uint64_t max_value_ = 0;
  bool weighted_ = false;
  bool error_ = false;
};

template <typename Element>
CompressedStore<Element>::CompressedStore(const PlainStore& plain, int complexity,
                                          float plain_fraction)
    : num_states_(plain.NumStates()),
      num_elements_(plain.NumCompacts()),
      num_arcs_(plain.NumArcs()),
      start_(plain.Start()),
      error_(plain.Error()) {
  if (error_) {
    FSTERROR() << "CompressedStore: failed to construct compact data";
    return;
  }
  if (num_states_ > 0) {
    num_plain_states_ =
        std::clamp<int32_t>(std::round((num_states_ + 1) * plain_fraction), 0, num_states_ + 1);
    num_plain_elements_ = plain.States(std::min(num_plain_states_, num_states_));
    std::vector<uint32_t> first;
    std::vector<uint64_t> rest;
    for (int32_t s = 0; s <= num_states_; ++s) {
      if (s < num_plain_states_) {
        first.push_back(plain.States(s));
      } else {
        rest.push_back(plain.States(s));
      }
    }
    plain_states_ = CopyOf(first);
    states_ = fst::MonotoneArray(rest);
    error_ = !states_.valid();
    first_offset_ = plain.States(0);
  }
  Measure(plain);
  PackElements(plain, complexity);
}

template <typename Element>
template <typename T>
typename CompressedStore<Element>::Region CompressedStore<Element>::CopyOf(
    const std::vector<T>& values) {
  std::unique_ptr<fst::MappedFile> region(fst::MappedFile::Allocate(sizeof(T) * values.size()));
  std::copy(values.begin(), values.end(), static_cast<T*>(region->mutable_data()));
  return region;
}

// Finds the largest value and whether there are weights.
template <typename Element>
void CompressedStore<Element>::Measure(const PlainStore& plain) {
  const auto include = [this](auto field) {
    if (sizeof(field) < 4 || !IsNone(field)) max_value_ = std::max<uint64_t>(max_value_, field);
  };
  for (int32_t i = 0; i < num_elements_; ++i) {
    const Element& element = plain.Compacts(i);
    include(element.ilabel);
    include(element.olabel);
    include(element.nextstate);
    weighted_ |= element.weight != 0;
  }
}

template <typename Element>
void CompressedStore<Element>::PackElements(const PlainStore& plain, int complexity) {
  std::vector<Element> first;
  std::vector<uint64_t> arcs, next_states;
  for (int32_t i = 0; i < num_elements_; ++i) {
    const Element& element = plain.Compacts(i);
    if (i < num_plain_elements_) {
      first.push_back(element);
      continue;
    }
    (weighted_ ? next_states : arcs).push_back(Encoded(element.nextstate));
    arcs.push_back(Encoded(element.ilabel));
    arcs.push_back(Encoded(element.olabel));
    if (weighted_) arcs.push_back(element.weight);
  }
  plain_elements_ = CopyOf(first);
  arcs_ = fst::ShrunkDataAndReader(arcs, complexity);
  if (weighted_) next_states_ = fst::ShrunkDataAndReader(next_states, 1);
}

template <typename Element>
Element CompressedStore<Element>::Compacts(size_t i) const {
  if (i < static_cast<size_t>(num_plain_elements_)) {
    return static_cast<const Element*>(plain_elements_->data())[i];
  }
  const uint64_t k = i - num_plain_elements_;
  Element element{};
  if (weighted_) {
    Decode(next_states_.Get(k), &element.nextstate);
    Decode(arcs_.Get(3 * k), &element.ilabel);
    Decode(arcs_.Get(3 * k + 1), &element.olabel);
    element.weight = arcs_.Get(3 * k + 2);
  } else {
    Decode(arcs_.Get(3 * k), &element.nextstate);
    Decode(arcs_.Get(3 * k + 1), &element.ilabel);
    Decode(arcs_.Get(3 * k + 2), &element.olabel);
  }
  return element;
}

template <typename Element>
bool CompressedStore<Element>::ReadFrom(std::istream& stream, const fst::FstReadOptions& options,
                                        const fst::FstHeader& header) {
  constexpr int64_t kMax = std::numeric_limits<int32_t>::max() - 1;
  std::string error;
  if (header.NumStates() < 0 || header.NumStates() > kMax || header.NumArcs() < 0 ||
      header.NumArcs() > kMax || header.Start() < fst::kNoStateId ||
      header.Start() >= header.NumStates()) {
    error = "Read: Impossible numbers of states and arcs.";
  } else {
    num_states_ = header.NumStates();
    num_arcs_ = header.NumArcs();
    start_ = header.Start();
    error = ReadPlainPart(stream, options);
    if (!error.empty()) {
      LOG(ERROR) << error;
      error = "Read: Failed to read uncompressed states and arcs.";
    } else {
      error = ReadPackedPart(stream, options, header.GetFlags() & fst::FstHeader::IS_ALIGNED);
    }
  }
  if (!error.empty()) LOG(ERROR) << error;
  return error.empty();
}

// Returns what failed; empty when nothing did.
template <typename Element>
std::string CompressedStore<Element>::ReadPlainPart(std::istream& stream,
                                                    const fst::FstReadOptions& options) {
  const std::streampos start = stream.tellg();
  int32_t magic = 0;
  if (!fst::ReadType(stream, &magic)) return "Read: Failed to read the magic number";
  if (magic != kMagic) {  // the older layout, without plain arrays and weights
    stream.seekg(start);
    return "";
  }
  int32_t version = 0;
  if (!fst::ReadType(stream, &version)) return "Read: Failed to read the file version.";
  if (version != kVersion) {
    return "Invalid file version. Expected: " + std::to_string(kVersion) +
           " actual: " + std::to_string(version);
  }

  if (!fst::ReadType(stream, &num_plain_states_) || num_plain_states_ < 0 ||
      num_plain_states_ > num_states_ + 1) {
    return "Read: Failed to read the state threshold.";
  }
  if (num_plain_states_ > 0) {
    plain_states_ = ReadRegion(stream, options, int64_t{4} * num_plain_states_, /*align=*/true);
    if (!plain_states_) return "Read: Failed to read uncompressed states.";
  }

  if (!fst::ReadType(stream, &num_plain_elements_) || num_plain_elements_ < 0) {
    return "Read: Failed to read the arc threshold";
  }
  if (num_plain_elements_ > 0) {
    plain_elements_ =
        ReadRegion(stream, options, static_cast<int64_t>(sizeof(Element)) * num_plain_elements_,
                   /*align=*/true);
    if (!plain_elements_) return "Read: Failed to read uncompressed arcs.";
  }
  uint8_t weighted = 0;
  if (!fst::ReadType(stream, &weighted)) return "Read: Failed to read if the store is weighted.";
  weighted_ = weighted != 0;
  return "";
}

// Returns what failed; empty when nothing did.
template <typename Element>
std::string CompressedStore<Element>::ReadPackedPart(std::istream& stream,
                                                     const fst::FstReadOptions& options,
                                                     bool aligned) {
  if (!fst::ReadType(stream, &max_value_)) return "Read: Failed to read the maximum value.";
  if (!fst::ReadType(stream, &last_state_)) return "Read: Failed to read the last state";
  if (!fst::ReadType(stream, &first_offset_)) return "Read: Failed to read the last state arc.";
  if (!states_.Read(stream, options) ||
      (num_states_ > 0 && states_.count() < num_states_ + 1 - num_plain_states_)) {
    return "Read: Failed to read compressed states.";
  }
  if (num_states_ > 0) {
    num_elements_ = std::numeric_limits<int32_t>::max();  // no bound yet for the offset
    num_elements_ = States(num_states_);
    // A state that ended before it begins would have billions of arcs.
    uint32_t last = 0;
    for (int32_t s = 0; s < num_states_; ++s) {
      const uint32_t offset = States(s);
      if (offset < last) return "Read: Compressed states are out of order.";
      last = offset;
    }
  }

  const int64_t num_packed = int64_t{num_elements_} - num_plain_elements_;
  if (num_packed < 0 || !arcs_.Read(stream, options, aligned) || !arcs_.Holds(3 * num_packed)) {
    return "Read: Failed to read compressed arcs.";
  }
  // Values that are all the same take no room, but arcs differ: each has at least a bit.
  if (num_packed > 64 * (int64_t{arcs_.num_words()} + 1)) {
    return "Read: More compressed arcs than the file can hold.";
  }
  if (weighted_ &&
      (!next_states_.Read(stream, options, aligned) || !next_states_.Holds(num_packed))) {
    return "Read: Failed to read compressed next states.";
  }
  return "";
}

template <typename Element>
bool CompressedStore<Element>::Write(std::ostream& stream, const fst::FstWriteOptions&) const {
  const auto write_plain = [&stream](int32_t count, const Region& region, size_t size) {
    fst::WriteType(stream, count);
    if (count == 0) return;
    fst::AlignOutput(stream);
    stream.write(static_cast<const char*>(region->data()), size * count);
  };
  if (weighted_ || num_plain_states_ > 0 || num_plain_elements_ > 0) {
    fst::WriteType(stream, kMagic);
    fst::WriteType(stream, kVersion);
    write_plain(num_plain_states_, plain_states_, 4);
    write_plain(num_plain_elements_, plain_elements_, sizeof(Element));
    fst::WriteType(stream, weighted_);
  }
  fst::WriteType(stream, max_value_);
  fst::WriteType(stream, last_state_);
  fst::WriteType(stream, first_offset_);
  const bool written =
      states_.Write(stream) && arcs_.Write(stream) && (!weighted_ || next_states_.Write(stream));
  stream.flush();
  if (!written || !stream) {
    LOG(ERROR) << "Write: Write failed.";
    return false;
  }
  return true;
}

}  // namespace speech

namespace fst {

// The arcs of one state. Nobody looks at them when a file is loaded: where those of a damaged one
// lead to no state, they lead behind the last, and there are no arcs. The library's caches would
// answer for a state below 0 with whatever they find.
template <typename ArcCompactor, typename Unsigned, typename Element>
class CompactArcState<ArcCompactor, Unsigned, speech::CompressedStore<Element>> {
 public:
  using Arc = typename ArcCompactor::Arc;
  using StateId = typename Arc::StateId;
  using Weight = typename Arc::Weight;
  using Compactor = CompactArcCompactor<ArcCompactor, Unsigned, speech::CompressedStore<Element>>;

  CompactArcState() = default;
  CompactArcState(const Compactor* compactor, StateId s) { Set(compactor, s); }

  void Set(const Compactor* compactor, StateId s) {
    compactor_ = compactor;
    s_ = s;
    first_ = compactor->GetCompactStore()->States(s);
    num_arcs_ = compactor->GetCompactStore()->States(s + 1) - first_;
    has_final_ =
        num_arcs_ > 0 && compactor->ComputeArc(s, first_, kArcILabelValue).ilabel == kNoLabel;
    if (has_final_) {
      ++first_;
      --num_arcs_;
    }
  }

  StateId GetStateId() const { return s_; }
  size_t NumArcs() const { return num_arcs_; }
  Arc GetArc(size_t i, uint8_t flags) const {
    Arc arc = compactor_->ComputeArc(s_, first_ + i, flags);
    const StateId num_states = compactor_->NumStates();
    if (arc.nextstate < 0 || arc.nextstate > num_states) arc.nextstate = num_states;
    return arc;
  }
  Weight Final() const {
    return has_final_ ? compactor_->ComputeArc(s_, first_ - 1, kArcWeightValue).weight
                      : Weight::Zero();
  }

 private:
  const Compactor* compactor_ = nullptr;
  StateId s_ = kNoStateId;
  Unsigned first_ = 0;
  Unsigned num_arcs_ = 0;
  bool has_final_ = false;
};

}  // namespace fst

#endif  // SPEECH_PORTABLE_FST_COMPACT_COMPRESSED_STORE_H_
