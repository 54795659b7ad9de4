/*
 * Reads and writes blocks of label intervals per state and finds the intervals of a state in them.
 * ReachabilityBlock handles the few leading fields and the raw region for both formats. The
 * compact format has one 8-byte record per state, which is found by multiplication and checked at
 * each lookup. The const format has records of varying length, so Read walks through them once,
 * checks them and notes their offsets for later lookups.
 */
#include "speech/portable/fst/compact/compact_label_reachable.h"

#include <cstring>

#include "base/logging.h"
#include "speech/portable/fst/read_region.h"

namespace speech {
namespace {

using Interval = IntervalView::Interval;

// Two numbers whose meaning depends on the format: an interval or a reference in the compact one,
// the two counts before the intervals in the const one.
struct Record {
  int32_t x, y;
};
static_assert(sizeof(Record) == 8 && sizeof(Interval) == 8, "as files hold them");

}  // namespace

bool ReachabilityBlock::ReadBlock(std::istream& stream, const fst::FstReadOptions& options,
                                  const char* name) {
  // Read as bytes and compared with 0, since a bool must not hold other values that a file may
  // contain.
  uint8_t reach_input = 0, aligned = 0;
  fst::ReadType(stream, &reach_input);
  fst::ReadType(stream, &final_label_);
  fst::ReadType(stream, &size_);
  fst::ReadType(stream, &num_records_);
  fst::ReadType(stream, &aligned);
  reach_input_ = reach_input != 0;
  // The block itself says whether padding follows, so the reader needs no option for it.
  if (aligned != 0 && !fst::AlignInput(stream)) {
    LOG(ERROR) << name << "::Read: Alignment failed: " << options.source;
    return false;
  }
  region_ = ReadRegion(stream, options, size_, /*align=*/false);
  if (!region_) LOG(ERROR) << name << "::Read: Read failed: " << options.source;
  return region_ != nullptr;
}

bool ReachabilityBlock::WriteBlock(std::ostream& stream, const fst::FstWriteOptions& options,
                                   const char* name) const {
  fst::WriteType(stream, reach_input_);
  fst::WriteType(stream, final_label_);
  fst::WriteType(stream, size_);
  fst::WriteType(stream, num_records_);
  fst::WriteType(stream, options.align);
  if (options.align && !fst::AlignOutput(stream)) {
    LOG(ERROR) << "Could not align file before writing Intervals";
    return false;
  }
  if (size_ > 0) stream.write(data(), size_);
  // Pushes buffered data out first, so that a failure to store it shows in the check.
  stream.flush();
  if (!stream) LOG(ERROR) << name << " write failed: " << options.source;
  return !stream.fail();
}

CompactLabelReachableData::LabelIntervalSet CompactLabelReachableData::GetIntervalSet(
    int state) const {
  // Computed in 64 bits, so a large state number cannot wrap around and pass. An unknown state
  // gets an empty set.
  if (state < 0 || uint64_t{8} * state + 8 > size_) return LabelIntervalSet();
  const char* const place = data() + uint64_t{8} * state;
  Record record;
  std::memcpy(&record, place, sizeof record);
  // The record is itself the only interval: 10, 13 gives one interval with count 3. The unsigned
  // subtraction avoids signed overflow.
  if (record.y >= 0) {
    const auto count = static_cast<uint32_t>(record.y) - static_cast<uint32_t>(record.x);
    return LabelIntervalSet(reinterpret_cast<const Interval*>(place), 1, static_cast<int>(count));
  }
  // A negative y refers to intervals elsewhere, 8 bytes per unit relative to this record, modulo
  // 2^32. State 3 with y = -2 gives 24 - 16 = 8, and with y = -2^31 + 5 it gives 24 + 40 = 64.
  const uint32_t offset = 8 * static_cast<uint32_t>(state) + 8 * static_cast<uint32_t>(record.y);
  // The low byte of x is the number of intervals, the rest the count: 1282 is 5 * 256 + 2, so 2
  // intervals and count 5.
  const int num_intervals = record.x & 0xFF;
  if (uint64_t{offset} + 8 * num_intervals > size_) return LabelIntervalSet();
  return LabelIntervalSet(reinterpret_cast<const Interval*>(data() + offset), num_intervals,
                          static_cast<int>(static_cast<uint32_t>(record.x) >> 8));
}

// The caller owns the result, which is null after a failure.
CompactLabelReachableData* CompactLabelReachableData::Read(std::istream& stream,
                                                           const fst::FstReadOptions& options) {
  auto data = std::make_unique<CompactLabelReachableData>();
  return data->ReadBlock(stream, options, "CompactLabelReachableData") ? data.release() : nullptr;
}

bool CompactLabelReachableData::Write(std::ostream& stream,
                                      const fst::FstWriteOptions& options) const {
  return WriteBlock(stream, options, "CompactLabelReachableData::Write");
}

ConstLabelReachableData::LabelIntervalSet ConstLabelReachableData::GetIntervalSet(int state) const {
  if (state < 0 || static_cast<size_t>(state) >= records_.size()) return LabelIntervalSet();
  // Read has checked that the record and its intervals lie within the region, so only the state
  // number is checked here.
  const char* const place = data() + records_[state];
  Record counts;
  std::memcpy(&counts, place, sizeof counts);
  return LabelIntervalSet(reinterpret_cast<const Interval*>(place + sizeof counts), counts.x,
                          counts.y);
}

// The records lie in order of their states.
ConstLabelReachableData* ConstLabelReachableData::Read(std::istream& stream,
                                                       const fst::FstReadOptions& options) {
  auto data = std::make_unique<ConstLabelReachableData>();
  if (!data->ReadBlock(stream, options, "ConstLabelReachableData")) return nullptr;
  uint64_t offset = 0;
  for (int32_t i = 0; i < data->num_records_; ++i) {
    // The -1 stays when not even the two counts fit in the rest of the region, and makes the check
    // below fail.
    Record counts = {-1, 0};
    if (offset + 8 <= data->size_) std::memcpy(&counts, data->data() + offset, sizeof counts);
    data->records_.push_back(offset);
    // A record takes 8 bytes plus 8 per interval, so x = 2 moves on by 24. The sum is 64 bits wide
    // and cannot wrap before the check.
    offset += 8 + uint64_t{8} * static_cast<uint32_t>(counts.x);
    if (counts.x < 0 || offset > data->size_) {
      LOG(ERROR) << "ConstLabelReachableData::Read: Read failed: " << options.source;
      return nullptr;
    }
  }
  return data.release();
}

bool ConstLabelReachableData::Write(std::ostream& stream,
                                    const fst::FstWriteOptions& options) const {
  return WriteBlock(stream, options, "ConstFst Write");
}

}  // namespace speech
