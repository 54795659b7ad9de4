#ifndef SPEECH_PORTABLE_FST_COMPACT_CONST_ACCUMULATOR_DATA_H_
#define SPEECH_PORTABLE_FST_COMPACT_CONST_ACCUMULATOR_DATA_H_

#include <fst/accumulator.h>
#include <fst/fst.h>
#include <fst/mapped-file.h>

#include <cstdint>
#include <istream>
#include <memory>
#include <ostream>
#include <vector>

namespace speech {

// Sums of arc weights at fixed intervals, for the states of a language model with many arcs:
// computed once, then kept in a file and mapped. Threads may share it.
class ConstFastLogAccumulatorData : public fst::FastLogAccumulatorData {
 public:
  explicit ConstFastLogAccumulatorData(const fst::FastLogAccumulatorData& data);

  // Null after an ERROR line.
  static std::unique_ptr<ConstFastLogAccumulatorData> Read(std::istream& stream,
                                                           const fst::FstReadOptions& options);
  bool Write(std::ostream& stream, const fst::FstWriteOptions& options) const;

  bool IsMutable() const override { return false; }
  void SetData(std::vector<double>* weights, std::vector<int>* weight_positions) override;

 private:
  ConstFastLogAccumulatorData(int arc_limit, int arc_period)
      : FastLogAccumulatorData(arc_limit, arc_period) {}

  void SetRegion(std::unique_ptr<const fst::MappedFile> region, int num_weights, int num_positions);
  bool PositionsFit() const;

  std::unique_ptr<const fst::MappedFile> region_;  // the weights, then the positions
};

}  // namespace speech

#endif  // SPEECH_PORTABLE_FST_COMPACT_CONST_ACCUMULATOR_DATA_H_
