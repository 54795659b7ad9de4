#ifndef SPEECH_TIV_UTILS_QUANTIZATION_UTILS_H_
#define SPEECH_TIV_UTILS_QUANTIZATION_UTILS_H_

#include <cstdint>

namespace tiv {

// How 8-bit values stand for floats, given the range of these:
//
//   ASYMMETRIC_UINT8  unsigned; x is round(s x) - round(s min) with s = 255 / (max - min)
//   SYMMETRIC_INT8    signed, never -128; x is round(s x) with s = 127 / max(|min|, |max|)
//
// Values beyond the range take the nearest end. Operations do nothing for any other type.
enum QuantizationType : int32_t { ASYMMETRIC_UINT8 = 1, SYMMETRIC_INT8 = 2 };

struct QuantizationRange {
  float min = 0;
  float max = 0;
};

// A float as an integer, toward zero; the nearest limit for one beyond them, 0 for what is no
// number.
int32_t ToInt(float x);

void QuantizeVector(const float* values, int32_t n, int32_t type, const QuantizationRange& range,
                    uint8_t* out);
void DequantizeVector(const uint8_t* values, int32_t n, int32_t type,
                      const QuantizationRange& range, float* out);

// Rows of floats, one after another. Those that are not active become zeros.
struct QuantizationBatch {
  const float* values;
  int32_t size;  // of all rows
  int32_t batch_size;
  const int32_t* active_batches;  // for each row, 0 for one that is not active
  // How much of the active values has to fit into the range; what is farthest from their mean is
  // cut off first.
  float percentile_in_range = 100;
};

// The range that all active rows share. Without active rows it is empty.
QuantizationRange ComputeQuantizationRange(const QuantizationBatch& batch);
// Quantises the rows with that range, and answers it.
QuantizationRange QuantizeBatch(const QuantizationBatch& batch, int32_t type, uint8_t* out);

// A matrix of 8-bit values, stored column by column. With `transpose`, the stored matrix is the
// transpose of the one that takes part.
struct QuantizedMatrix {
  const uint8_t* values;
  QuantizationRange range;
  bool transpose = false;
};

struct ProductShape {
  int32_t m, n, k;
  // Whether both factors and the result are stored row by row instead.
  bool row_major = false;
};

// Which code a layer was made for. It matters for the rounding of one kind of product only.
enum class Build { kPortable, kNeon };

// c = a b, with a of m x k and b of k x n, from exact integer sums.
void QuantizedMatrixMultiply(const QuantizedMatrix& a, const QuantizedMatrix& b,
                             const ProductShape& shape, int32_t type, Build build, float* c);

}  // namespace tiv

#endif  // SPEECH_TIV_UTILS_QUANTIZATION_UTILS_H_
