#ifndef SPEECH_TIV_ENGINES_NET_TIV_MATRIX_H_
#define SPEECH_TIV_ENGINES_NET_TIV_MATRIX_H_

#include <cstdint>
#include <memory>
#include <vector>

#include "speech/tiv/engines/net/record.h"

namespace tiv {

enum StorageType : int32_t { TYPE_FLOAT = 0, TYPE_UINT8 = 1 };

// What a record says of a matrix's shape.
struct MatrixShape {
  int64_t rows = 0;
  int64_t columns = 0;

  int64_t size() const { return Size(rows, columns); }
};

// Weights of a layer as its record keeps them: `shape.size()` elements, floats or single bytes.
// What range, layout and kind of quantisation mean, the layers say.
//
// In the file a matrix is a record:
//
//   1    version            uint16, always 0
//   253  values_size        uint32, in bytes
//   2    values
//   3    storage_type       uint32
//   4-7  range_min, range_max, layout, quantization_type
struct TivMatrix {
  // Reads the matrix, which must have the given shape. False after a line that says why not.
  bool ReadSerialized(const MatrixShape& expected, speech_data::InputStream* stream);
  // Ends the process for a matrix without its values.
  bool WriteSerialized(speech_data::OutputStream* stream);

  // Both null for the other kind of storage.
  const float* floats() const {
    return storage_type == TYPE_FLOAT ? reinterpret_cast<const float*>(values.data()) : nullptr;
  }
  const uint8_t* bytes() const { return storage_type == TYPE_UINT8 ? values.data() : nullptr; }

  MatrixShape shape;
  float range_min = 0;
  float range_max = 0;
  int32_t layout = 0;
  int32_t quantization_type = 0;
  int32_t storage_type = TYPE_FLOAT;
  std::vector<uint8_t> values;
};

// The bytes of an element; ends the process for a storage type that does not exist.
int64_t ElementSize(int32_t storage_type);

// Fields with matrices. `Matrices` always writes the id, `Matrix` a zero byte for none.
void VisitMatrices(RecordFields* fields, int id, const char* name, std::vector<TivMatrix>* matrices,
                   const MatrixShape& shape, int64_t size, RecordFields::Needs needs);
void VisitMatrix(RecordFields* fields, int id, const char* name, std::unique_ptr<TivMatrix>* matrix,
                 const MatrixShape& shape, RecordFields::Needs needs);

}  // namespace tiv

#endif  // SPEECH_TIV_ENGINES_NET_TIV_MATRIX_H_
