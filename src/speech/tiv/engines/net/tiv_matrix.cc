/*
 * Moves matrices between memory and the records of a network file. Reading fills a temporary
 * record and checks its version, storage type and byte count before the matrix changes; writing
 * lends the matrix's bytes to such a record. The two functions at the end make matrices fields of
 * a surrounding record, and they touch the stream only when `Begin` says so.
 */
#include "speech/tiv/engines/net/tiv_matrix.h"

#include <utility>

#include "base/logging.h"

namespace tiv {
namespace {

class SerializedTivMatrix : public Record {
 public:
  uint16_t version = 0;
  uint32_t values_size = 0;
  std::vector<uint8_t> values;
  int32_t storage_type = 0;
  float range_min = 0;
  float range_max = 0;
  int32_t layout = 0;
  int32_t quantization_type = 0;

 private:
  const char* RecordName() const override { return "SerializedTivMatrix"; }
  void VisitFields(RecordFields* f) override {
    f->IfSet(1, "version", &version, 0);
    // Comes before `values` in spite of its larger id: fields are written in this order, and the
    // array takes its length from this number.
    f->Required(253, "values_size", &values_size);
    f->RequiredArray(2, "values", &values, values_size, {"values_size"});
    f->Required(3, "storage_type", &storage_type);
    f->IfSet(4, "range_min", &range_min, 0);
    f->IfSet(5, "range_max", &range_max, 0);
    f->IfSet(6, "layout", &layout, 0);
    f->IfSet(7, "quantization_type", &quantization_type, 0);
  }
};

bool IsStorageType(int32_t type) { return type == TYPE_FLOAT || type == TYPE_UINT8; }

}  // namespace

int64_t ElementSize(int32_t storage_type) {
  CHECK(IsStorageType(storage_type)) << "Unknown storage type " << storage_type;
  return storage_type == TYPE_FLOAT ? sizeof(float) : 1;
}

bool TivMatrix::ReadSerialized(const MatrixShape& expected, speech_data::InputStream* stream) {
  SerializedTivMatrix record;
  if (!record.Read(stream)) return false;
  if (record.version != 0) {
    LOG(INFO) << "Unknown version SerializedTivMatrix version " << record.version;
    return false;
  }
  if (!IsStorageType(record.storage_type)) {
    LOG(ERROR) << "Unknown storage type " << record.storage_type;
    return false;
  }
  // The type check has to come first, as `ElementSize` ends the process for an unknown type. Three
  // by four floats need 12 * 4 = 48 bytes. A negative or overflowing shape gives -1 or the largest
  // int64, which no uint32 equals.
  if (record.values_size != Size(expected.size(), ElementSize(record.storage_type))) {
    LOG(INFO) << "Loaded matrix does not match size expression";
    return false;
  }
  shape = expected;
  storage_type = record.storage_type;
  values = std::move(record.values);
  range_min = record.range_min;
  range_max = record.range_max;
  layout = record.layout;
  quantization_type = record.quantization_type;
  return true;
}

bool TivMatrix::WriteSerialized(speech_data::OutputStream* stream) {
  CHECK_EQ(static_cast<int64_t>(values.size()), Size(shape.size(), ElementSize(storage_type)))
      << "MatrixValuesInitialized()";
  SerializedTivMatrix record;
  record.values_size = values.size();
  // Lent, not copied: the matrix has no values until the second swap, which runs whether or not
  // the write succeeds.
  record.values.swap(values);
  record.storage_type = storage_type;
  record.range_min = range_min;
  record.range_max = range_max;
  record.layout = layout;
  record.quantization_type = quantization_type;
  const bool written = record.Write(stream);
  record.values.swap(values);
  return written;
}

void VisitMatrices(RecordFields* fields, int id, const char* name, std::vector<TivMatrix>* matrices,
                   const MatrixShape& shape, int64_t size, RecordFields::Needs needs) {
  if (!fields->Begin(true, id, name, needs)) {
    if (fields->IsAbsent(id) && size != 0) fields->FailAbsent(name);
    return;
  }
  if (!fields->reading()) size = matrices->size();
  // Reading adds one matrix at a time, so a huge count from a file ends at the first matrix that
  // can't be read.
  for (int64_t i = 0; i < size; ++i) {
    if (fields->reading()) matrices->emplace_back();
    TivMatrix& matrix = (*matrices)[i];
    if (!(fields->reading() ? matrix.ReadSerialized(shape, fields->input())
                            : matrix.WriteSerialized(fields->output()))) {
      fields->Fail(name);
      return;
    }
  }
  // The loop does not run for a negative size; without this line, such a file would pass for one
  // with no matrices.
  if (size < 0) fields->Fail(name);
}

void VisitMatrix(RecordFields* fields, int id, const char* name, std::unique_ptr<TivMatrix>* matrix,
                 const MatrixShape& shape, RecordFields::Needs needs) {
  if (!fields->Begin(true, id, name, needs)) return;
  bool ok;
  if (fields->reading()) {
    // A matrix record starts with its number of fields, which is at least the three required ones,
    // so a zero here can only mean no matrix.
    if (fields->input()->Peek() == 0) {
      ok = fields->input()->Skip(1);
    } else {
      *matrix = std::make_unique<TivMatrix>();
      ok = (*matrix)->ReadSerialized(shape, fields->input());
    }
  } else {
    ok = *matrix == nullptr ? fields->output()->Write("", 1)
                            : (*matrix)->WriteSerialized(fields->output());
  }
  if (!ok) fields->Fail(name);
}

}  // namespace tiv
