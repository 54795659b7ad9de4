/*
 * Keeps the weight sums and positions of an accumulator in one block of memory. The block is
 * either copied from existing data or read from a stream; both ways end in SetRegion, which takes
 * ownership and gives the base class pointers into it. Read checks the positions before it hands
 * the object out. Write puts the block out byte for byte, so memory and file share one layout.
 */
#include "speech/portable/fst/compact/const_accumulator_data.h"

#include <fst/util.h>

#include <algorithm>
#include <utility>

#include "base/logging.h"
#include "speech/portable/fst/read_region.h"

// int32 version, arc limit, arc period, number of weights, number of positions; bool aligned; zeros
// up to a multiple of 16 when aligned; the weights as doubles, the positions as int32.
namespace speech {
namespace {

constexpr int32_t kVersion = 1;

// Two weights and three positions take 8 * 2 + 4 * 3 = 28 bytes. The 64-bit parameters keep the
// products from overflowing for counts that fit an int32.
int64_t RegionSize(int64_t num_weights, int64_t num_positions) {
  return 8 * num_weights + 4 * num_positions;
}

}  // namespace

ConstFastLogAccumulatorData::ConstFastLogAccumulatorData(const fst::FastLogAccumulatorData& data)
    : FastLogAccumulatorData(data.ArcLimit(), data.ArcPeriod()) {
  std::unique_ptr<fst::MappedFile> region(
      fst::MappedFile::Allocate(RegionSize(data.NumWeights(), data.NumPositions())));
  double* const weights = static_cast<double*>(region->mutable_data());
  // The result points behind the last weight, where the positions begin. With the doubles in
  // front, both arrays are aligned for their types.
  double* const end = std::copy_n(data.Weights(), data.NumWeights(), weights);
  std::copy_n(data.WeightPositions(), data.NumPositions(), reinterpret_cast<int*>(end));
  SetRegion(std::move(region), data.NumWeights(), data.NumPositions());
}

void ConstFastLogAccumulatorData::SetRegion(std::unique_ptr<const fst::MappedFile> region,
                                            int num_weights, int num_positions) {
  region_ = std::move(region);
  const double* const weights = static_cast<const double*>(region_->data());
  Init(num_weights, weights, num_positions, reinterpret_cast<const int*>(weights + num_weights));
}

void ConstFastLogAccumulatorData::SetData(std::vector<double>*, std::vector<int>*) {
  LOG(FATAL) << "SetData is not supported";
}

// -1 stands for a state without sums.
bool ConstFastLogAccumulatorData::PositionsFit() const {
  // With 5 weights the positions -1 to 4 pass and 5 does not.
  return std::all_of(WeightPositions(), WeightPositions() + NumPositions(),
                     [this](int position) { return position >= -1 && position < NumWeights(); });
}

std::unique_ptr<ConstFastLogAccumulatorData> ConstFastLogAccumulatorData::Read(
    std::istream& stream, const fst::FstReadOptions& options) {
  const auto failed = [&options](const char* what) {
    LOG(ERROR) << "ConstFastLogAccumulatorData::Read: " << what << ": " << options.source;
    return nullptr;
  };
  int32_t version = 0;
  fst::ReadType(stream, &version);
  if (version != kVersion) {
    LOG(ERROR) << "ConstFastLogAccumulatorData::Read: invalid file version: " << version << " "
               << options.source;
    return nullptr;
  }
  int32_t arc_limit = 0, arc_period = 0, num_weights = 0, num_positions = 0;
  uint8_t aligned = 0;
  for (int32_t* field : {&arc_limit, &arc_period, &num_weights, &num_positions}) {
    fst::ReadType(stream, field);
  }
  fst::ReadType(stream, &aligned);
  if (aligned != 0 && !fst::AlignInput(stream)) return failed("alignment failed");

  // Must come before the size is computed: 1 weight and -2 positions would add up to 8 - 8 = 0
  // bytes.
  if (num_weights < 0 || num_positions < 0 || arc_period < 1) return failed("read failed");
  auto region =
      ReadRegion(stream, options, RegionSize(num_weights, num_positions), /*align=*/false);
  if (region == nullptr) return failed("read failed");
  std::unique_ptr<ConstFastLogAccumulatorData> data(
      new ConstFastLogAccumulatorData(arc_limit, arc_period));
  data->SetRegion(std::move(region), num_weights, num_positions);
  // Possible only after SetRegion, since the check reads through the pointers set there. On
  // failure the region is freed along with data.
  if (!data->PositionsFit()) return failed("read failed");
  return data;
}

bool ConstFastLogAccumulatorData::Write(std::ostream& stream,
                                        const fst::FstWriteOptions& options) const {
  for (int32_t field : {kVersion, ArcLimit(), ArcPeriod(), NumWeights(), NumPositions()}) {
    fst::WriteType(stream, field);
  }
  fst::WriteType(stream, options.align);
  // The flag goes before the padding, so that Read knows whether to skip any. In a stream that
  // begins here the fields take 5 * 4 + 1 = 21 bytes, and aligned data starts at byte 32.
  if (options.align && !fst::AlignOutput(stream)) {
    LOG(ERROR) << "Could not align file before writing data";
    return false;
  }
  stream.write(static_cast<const char*>(region_->data()), RegionSize(NumWeights(), NumPositions()));
  if (!stream) {
    LOG(ERROR) << "ConstFastLogAccumulatorData::Write: write failed: " << options.source;
    return false;
  }
  return true;
}

}  // namespace speech
