/*
 * Applies activations in place to finished sums, one column per batch slot. Tasks share out slots
 * and not rows, since a softmax must see its whole column; idle slots are left as they are.
 */
#include "speech/tiv/engines/net/impl/activation.h"

#include <cmath>
#include <vector>

namespace tiv {
namespace {

// The largest number is taken off first, so that no exponential is too large.
void LogSoftmax(const MatrixBlock& column) {
  std::vector<float> values(column.block_rows);
  const MatrixBlock scratch = MatrixBlock::Whole(values.data(), column.block_rows, 1);
  const float max = MaxMatrixBlock(column);
  // The differences go to `scratch`, since the last step still needs the original column.
  SubtractScalarMatrixBlock(column, scratch, max);
  ExpMatrixBlock(scratch, scratch);
  // Puts the largest number back in: for a column of 1000 and 1000 the exponentials are 1 and 1,
  // the log of their sum is 0.69, `log_sum` is 1000.69 and both results are -0.69.
  const double log_sum = std::log(static_cast<double>(SumMatrixBlock(scratch))) + max;
  SubtractScalarMatrixBlock(column, column, static_cast<float>(log_sum));
}

}  // namespace

void Rectify(const MatrixBlock& block) { MaxScalarMatrixBlock(block, block, 0); }

void RunActivationStage(int32_t activation, const StepTask& task, const MatrixBlock& out) {
  const Range slots = task.Share(task.num_batches);
  for (int32_t b = slots.start; b < slots.start + slots.count; ++b) {
    if (!task.IsActive(b)) continue;
    MatrixBlock column = out;
    column.col_offset = b;
    column.block_cols = 1;
    switch (static_cast<ActivationFunctionType>(activation)) {
      case ActivationFunctionType::LOG_SOFTMAX:
        LogSoftmax(column);
        break;
      case ActivationFunctionType::SOFTMAX:
        LogSoftmax(column);
        ExpMatrixBlock(column, column);
        break;
      case ActivationFunctionType::SIGMOID:
        SigmoidMatrixBlock(column, column);
        break;
      case ActivationFunctionType::TANH:
        TanhMatrixBlock(column, column);
        break;
      case ActivationFunctionType::RECTIFIED_LINEAR:
        Rectify(column);
        break;
      case ActivationFunctionType::LINEAR:
        break;
    }
  }
}

}  // namespace tiv
