/*
 * Declares the NEON counterparts of the block operations. The functions of `matrix_kernels.h` ask
 * `IsNeonAvailable()` at run time and hand their arguments on to these, so callers need not
 * choose; a direct call presumes a processor that has the instructions. Blocks are views that own
 * no memory, so the caller keeps the data alive during the call.
 */
#ifndef SPEECH_TIV_UTILS_ARM_NEON_KERNELS_H_
#define SPEECH_TIV_UTILS_ARM_NEON_KERNELS_H_

#include <cstdint>

#include "speech/tiv/utils/matrix_kernels.h"

namespace tiv {

// The operations of `matrix_kernels.h` and `quantization_utils.h`, four numbers and more at a time.
// They are written with the intrinsics of NEON; on other processors a library computes the same.

void NeonAddMatrixBlocks(const MatrixBlock& a, const MatrixBlock& b, const MatrixBlock& out);
void NeonMultiplyMatrixBlocks(const MatrixBlock& a, const MatrixBlock& b, const MatrixBlock& out);
void NeonAddTransposedMatrixBlocks(const MatrixBlock& a, const MatrixBlock& b,
                                   const MatrixBlock& out);
void NeonMaxMatrixBlocks(const MatrixBlock& a, const MatrixBlock& b, const MatrixBlock& out);
void NeonCopyMatrixBlock(const MatrixBlock& source, const MatrixBlock& destination);
void NeonZeroMatrixBlock(const MatrixBlock& block);
void NeonOneMinusMatrixBlock(const MatrixBlock& in, const MatrixBlock& out);
// In this and the next two functions the number comes before `out`, whereas the portable ones take
// it last. The wrappers swap the two.
void NeonSubtractScalarMatrixBlock(const MatrixBlock& in, float value, const MatrixBlock& out);
void NeonMinScalarMatrixBlock(const MatrixBlock& in, float limit, const MatrixBlock& out);
void NeonMaxScalarMatrixBlock(const MatrixBlock& in, float limit, const MatrixBlock& out);
void NeonExpMatrixBlock(const MatrixBlock& in, const MatrixBlock& out);
void NeonSigmoidMatrixBlock(const MatrixBlock& in, const MatrixBlock& out);
void NeonTanhMatrixBlock(const MatrixBlock& in, const MatrixBlock& out);
void NeonMultiplyMatrixBlockByVector(const float* v, int32_t n, const MatrixBlock& in,
                                     const MatrixBlock& out);
void NeonMultiplyByVectorAndAddMatrixBlocks(const float* v, int32_t n, const MatrixBlock& in,
                                            const MatrixBlock& addend, const MatrixBlock& out);
bool NeonIsZeroMatrixBlock(const MatrixBlock& block);
float NeonSumMatrixBlock(const MatrixBlock& block);
float NeonMeanMatrixBlock(const MatrixBlock& block);
float NeonMinMatrixBlock(const MatrixBlock& block);
float NeonMaxMatrixBlock(const MatrixBlock& block);
// One function serves both products: MatMulMatrixBlocks passes false for `accumulate`, so `c` is
// overwritten, and MatMulAccumulateMatrixBlocks passes true, so the result is added to `c`.
void NeonMatrixBlockProduct(bool accumulate, bool a_row_major, const MatrixBlock& a,
                            const MatrixBlock& b, const MatrixBlock& c);

}  // namespace tiv

#endif  // SPEECH_TIV_UTILS_ARM_NEON_KERNELS_H_
