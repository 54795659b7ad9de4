/*
 * Unpacks the label intervals a state can reach from two packed arrays, and moves those arrays to
 * and from a stream. Decoding leaves the store as it is and fills a set that the caller owns. The
 * data class adds one such set and remembers which state it holds, so asking again about the same
 * state costs nothing. Reading has to follow the order of writing: the small fields, the states,
 * then the lists unless the flag says there are none.
 */
#include "speech/portable/fst/compact/compressed_label_reachable.h"

#include <fst/util.h>

#include <memory>

#include "base/logging.h"

namespace speech {
namespace {

constexpr uint64_t kMaxIntervals = 1 << 22;  // more only in a damaged file

}  // namespace

void CompressedLabelReachableStore::Decode(int state, LabelIntervalSet* set) const {
  set->Clear();
  if (state < 0) return;
  const uint64_t a = states_.Get(uint64_t{2} * state);
  const uint64_t b = states_.Get(uint64_t{2} * state + 1);
  auto* const intervals = set->MutableIntervals();
  if (b != 0) {
    intervals->emplace_back(a, a + b);
  } else {
    const uint64_t size = intervals_.Get(a);
    // The bound on size comes first and keeps 2 * size small. With a = 10 and size = 2 the list
    // takes the values 10 to 14, so 15 must be there. A list that does not fit leaves the set
    // empty.
    if (size > kMaxIntervals || !intervals_.Holds(a + 1 + 2 * size)) return;
    for (uint64_t i = a + 1; i < a + 1 + 2 * size; i += 2) {
      intervals->emplace_back(intervals_.Get(i), intervals_.Get(i + 1));
    }
  }
  set->Normalize();
}

bool CompressedLabelReachableStore::Read(std::istream& stream, const fst::FstReadOptions& options) {
  uint8_t reach_input = 0, no_intervals = 0;
  fst::ReadType(stream, &reach_input);
  fst::ReadType(stream, &final_label_);
  fst::ReadType(stream, &counts_[0]);
  fst::ReadType(stream, &counts_[1]);
  fst::ReadType(stream, &no_intervals);
  reach_input_ = reach_input != 0;
  // A stream that has failed stays failed, so this one test covers the five fields above.
  if (!stream || !states_.Read(stream, options, /*aligned=*/false)) {
    LOG(ERROR) << "CompressedLabelReachableStore::Read: Failed to read states: " << options.source;
    return false;
  }
  if (no_intervals == 0 && !intervals_.Read(stream, options, /*aligned=*/false)) {
    LOG(ERROR) << "CompressedLabelReachableStore::Read: Failed to read intervals: "
               << options.source;
    return false;
  }
  return true;
}

bool CompressedLabelReachableStore::Write(std::ostream& stream, const fst::FstWriteOptions&) const {
  const bool no_intervals = intervals_.num_words() == 0;
  fst::WriteType(stream, reach_input_);
  fst::WriteType(stream, final_label_);
  fst::WriteType(stream, counts_[0]);
  fst::WriteType(stream, counts_[1]);
  fst::WriteType(stream, no_intervals);
  if (!states_.Write(stream) || (!no_intervals && !intervals_.Write(stream))) return false;
  stream.flush();
  if (!stream) LOG(ERROR) << "CompressedLabelReachableStore::Write: Write failed.";
  return !stream.fail();
}

const CompressedLabelReachableData::LabelIntervalSet& CompressedLabelReachableData::GetIntervalSet(
    int state) const {
  // At first set_state_ is -1 and the set is empty, which is also what Decode gives for a negative
  // state.
  if (state != set_state_) {
    store_.Decode(state, &set_);
    set_state_ = state;
  }
  return set_;
}

CompressedLabelReachableData* CompressedLabelReachableData::Read(
    std::istream& stream, const fst::FstReadOptions& options) {
  auto data = std::make_unique<CompressedLabelReachableData>();
  return data->store_.Read(stream, options) ? data.release() : nullptr;
}

}  // namespace speech
