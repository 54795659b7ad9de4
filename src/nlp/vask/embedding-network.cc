/*
 * Computes the scores of a feed-forward network straight from the views into its model file.
 * ConcatenateEmbeddings adds up weighted embedding rows into one input vector, and
 * ComputeFinalScores carries it through the layers; both do their arithmetic through AddRow, which
 * knows the storage types. ComputeSoftmax is a separate step that turns finite scores into
 * probabilities with a fast, approximate exponential.
 */
#include "nlp/vask/embedding-network.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <cstring>

#include "base/logging.h"

namespace nlp_vask::mobile {
namespace {

float FloatAt(const uint8_t* bytes) {
  float value;
  std::memcpy(&value, bytes, sizeof value);
  return value;
}

// The lower byte comes first: 0x80, 0x3F is 0x3F80, the upper half of 1.0.
float UpperHalfAt(const uint8_t* bytes) {
  return FloatFromUpperHalf(static_cast<uint16_t>(bytes[0] | bytes[1] << 8));
}

// Adds the row, times the weight, to as many floats as it is long. Elements are expanded on the
// way: a model stays in memory as it is in its file.
void AddRow(const MatrixView& matrix, int32_t row, float weight, float* sum) {
  // In 64 bits, since the number of elements in a matrix may exceed 32 bits.
  const int64_t first = int64_t{row} * matrix.cols;
  const uint8_t* const elements = matrix.elements;
  switch (matrix.type) {
    case network_file::QuantizationType_NONE:
      for (int32_t i = 0; i < matrix.cols; ++i) {
        sum[i] += weight * FloatAt(elements + 4 * (first + i));
      }
      break;
    case network_file::QuantizationType_UINT8: {
      const float scaled = weight * FloatFromUpperHalf(matrix.scales[row]);
      // Byte 128 stands for zero; with a scale of 0.5, byte 130 adds the weight times 1.
      for (int32_t i = 0; i < matrix.cols; ++i) sum[i] += scaled * (elements[first + i] - 128);
      break;
    }
    case network_file::QuantizationType_UINT4: {
      const float scaled = weight * FloatFromUpperHalf(matrix.scales[row]);
      for (int32_t i = 0; i < matrix.cols; i += 2) {
        // The upper four bits are the earlier column. Each half stands for the middle of its 16
        // byte values, hence the 8: 0x9F gives 144 + 8 - 128 = 24 and then 240 + 8 - 128 = 120.
        const int pair = elements[(first + i) / 2];
        sum[i] += scaled * ((pair & 0xF0) + 8 - 128);
        sum[i + 1] += scaled * (((pair & 0x0F) << 4) + 8 - 128);
      }
      break;
    }
    case network_file::QuantizationType_FLOAT16:
      for (int32_t i = 0; i < matrix.cols; ++i) {
        sum[i] += weight * UpperHalfAt(elements + 2 * (first + i));
      }
      break;
  }
}

// The mantissas of 2^(i/128), rounded down.
std::array<uint32_t, 128> MakeMantissas() {
  std::array<uint32_t, 128> mantissas;
  for (int i = 0; i < 128; ++i) {
    // Entry 0 is 0 and entry 64 is 3474675, the fraction of the square root of 2. All stay below
    // 2^23, clear of the exponent bits.
    mantissas[i] = static_cast<uint32_t>((std::exp2(i / 128.0) - 1) * (1 << 23));
  }
  return mantissas;
}

// e^x for x from -16 to 0, off by at most 0.3 %. Adding a large number leaves x / ln 2 in the sum's
// last bits: seven behind the point, which choose the mantissa, and before them the exponent.
float FastExp(float x) {
  static const std::array<uint32_t, 128> kMantissas = MakeMantissas();
  // 65663 is 65536 + 127. From 65536 on, neighboring floats are 1/128 apart, and 127 is the
  // exponent bias. For x = 0 the low bits are 127 * 128 = 0x3F80, which the shift below turns into
  // 0x3F800000, exactly 1.
  const float sum = 65663.0f + x * 1.442695f;
  uint32_t bits;
  std::memcpy(&bits, &sum, sizeof bits);
  bits = kMantissas[bits & 0x7F] | (bits & 0x7F80) << 16;
  float result;
  std::memcpy(&result, &bits, sizeof result);
  return result;
}

}  // namespace

std::optional<std::vector<float>> EmbeddingNetwork::ConcatenateEmbeddings(
    const std::vector<FeatureVector>& features) const {
  CHECK_EQ(features.size(), params_.spaces.size());
  // Starts as zeros, and is as long as all spaces together, which ReadLayer has checked.
  std::vector<float> input(params_.layers[0].weights.rows);
  for (size_t s = 0; s < features.size(); ++s) {
    const EmbeddingSpace& space = params_.spaces[s];
    for (const Feature& feature : features[s]) {
      CHECK_LT(feature.base, space.num_features);
      // An id without a row gives no result, while the CHECKs above stop the program.
      if (feature.id < 0 || feature.id >= space.embedding.rows) return std::nullopt;
      // Features with the same base add up in one place. At offset 48 with 16 columns, base 2
      // begins at 48 + 32 = 80.
      AddRow(space.embedding, feature.id, feature.weight,
             input.data() + space.offset + int64_t{feature.base} * space.embedding.cols);
    }
  }
  return input;
}

std::optional<std::vector<float>> EmbeddingNetwork::ComputeFinalScores(
    const std::vector<FeatureVector>& features) const {
  std::optional<std::vector<float>> values = ConcatenateEmbeddings(features);
  if (!values) return std::nullopt;
  bool is_input = true;
  for (const Layer& layer : params_.layers) {
    // Starting from the bias, each input adds its row of weights, so the matrix is read in storage
    // order.
    std::vector<float> sums(layer.bias.begin(), layer.bias.end());
    for (int32_t i = 0; i < layer.weights.rows; ++i) {
      const float value = (*values)[i];
      // Units of the layers before are rectified here.
      if (is_input || value > 0) AddRow(layer.weights, i, value, sums.data());
    }
    values = std::move(sums);
    is_input = false;
  }
  const auto is_number = [](float score) { return std::isfinite(score); };
  // Weights in the file may be infinite or NaN, which the reader does not check, and
  // ComputeSoftmax needs finite scores.
  if (!std::all_of(values->begin(), values->end(), is_number)) return std::nullopt;
  return values;
}

std::vector<float> ComputeSoftmax(const std::vector<float>& scores) {
  if (scores.empty()) return {};
  const float highest = *std::max_element(scores.begin(), scores.end());
  std::vector<float> probabilities;
  float sum = 0;
  for (const float score : scores) {
    // Measured from the highest score, distances are at most 0, as FastExp requires. The highest
    // itself gives 1, so the sum is never 0.
    const float distance = score - highest;
    // Scores of 20 and 3 are 17 apart, so the lower one gets exactly 0 and the higher one 1.
    probabilities.push_back(distance < -16 ? 0 : FastExp(distance));
    sum += probabilities.back();
  }
  for (float& probability : probabilities) probability /= sum;
  return probabilities;
}

}  // namespace nlp_vask::mobile
