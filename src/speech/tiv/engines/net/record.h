#ifndef SPEECH_TIV_ENGINES_NET_RECORD_H_
#define SPEECH_TIV_ENGINES_NET_RECORD_H_

#include <cstdint>
#include <initializer_list>
#include <limits>
#include <string_view>
#include <type_traits>
#include <vector>

#include "speech/micro/data/stream.h"

namespace tiv {

class RecordFields;

// A record of a network file:
//
//   uint8   number of fields
//   each field: uint8 id, then the value
//
// Numbers are little-endian. An array of numbers begins at the next multiple of 16 from the start
// of the stream; how long it is, other fields say. A record inside a record follows its field's id.
//
// A record is read once, into a new object; after a failure it is fit for destruction only.
class Record {
 public:
  virtual ~Record() = default;

  // False after an ERROR line for the field, and one for each record around it.
  bool Read(speech_data::InputStream* stream);
  bool Write(speech_data::OutputStream* stream);

 protected:
  Record() = default;
  Record(Record&&) = default;
  Record& operator=(Record&&) = default;

  virtual const char* RecordName() const = 0;
  // Names all fields, in the order in which they are written.
  virtual void VisitFields(RecordFields* fields) = 0;
};

// A product of sizes that come from a file: it stays at the largest number instead of going around,
// and a negative factor makes it -1. Reading refuses both.
inline int64_t Size(int64_t a, int64_t b) {
  if (a < 0 || b < 0) return -1;
  int64_t product;
  return __builtin_mul_overflow(a, b, &product) ? std::numeric_limits<int64_t>::max() : product;
}

// Goes over the fields of a record to read or to write them. A record calls one operation for each
// of its fields; `name` is the one that log lines use, `absent` the value of a field that is not
// there. Sizes are computed from fields read before; `needs` names those.
class RecordFields {
 public:
  using Needs = std::initializer_list<std::string_view>;

  // Numbers, each written in one case:
  template <typename T>
  void Always(int id, const char* name, T* value, std::common_type_t<T> absent) {
    When(true, id, name, value, absent);
  }
  template <typename T>
  void IfSet(int id, const char* name, T* value, std::common_type_t<T> absent) {
    When(*value != absent, id, name, value, absent);
  }
  template <typename T>
  void When(bool written, int id, const char* name, T* value, std::common_type_t<T> absent) {
    if constexpr (std::is_same_v<T, bool>) {
      uint8_t byte = *value;  // in a file, any other than 0 is true
      if (Number(written, id, name, &byte, 1)) byte = absent;
      *value = byte != 0;
    } else if (Number(written, id, name, value, sizeof(T))) {
      *value = absent;
    }
  }
  // Without it, the record can't be read.
  template <typename T>
  void Required(int id, const char* name, T* value) {
    if (Number(true, id, name, value, sizeof(T))) FailAbsent(name);
  }
  // An old record may not say its version; it holds while the other fields are read.
  void Version(int id, uint16_t* version, uint16_t absent);

  // Arrays, written when they are not empty. One that is absent must have no elements.
  template <typename T>
  void Array(int id, const char* name, std::vector<T>* values, int64_t size, Needs needs) {
    if (!Begin(!values->empty(), id, name, needs)) {
      if (IsAbsent(id) && size != 0) FailSize(name);
      return;
    }
    ArrayValue(name, values, size);
  }
  // One that may be absent whatever its size.
  template <typename T>
  void OptionalArray(int id, const char* name, std::vector<T>* values, int64_t size, Needs needs) {
    if (Begin(!values->empty(), id, name, needs)) ArrayValue(name, values, size);
  }
  // Written always, if only as an id.
  template <typename T>
  void RequiredArray(int id, const char* name, std::vector<T>* values, int64_t size, Needs needs) {
    if (Begin(true, id, name, needs)) {
      ArrayValue(name, values, size);
    } else if (IsAbsent(id)) {
      FailAbsent(name);
    }
  }

  // Records of a fixed number, one after another.
  template <typename T>
  void Records(bool written, int id, const char* name, std::vector<T>* records, int64_t size,
               Needs needs) {
    if (!Begin(written, id, name, needs)) {
      if (IsAbsent(id) && size != 0) FailSize(name);
      return;
    }
    if (!CheckCount(name, records->size(), size)) return;
    for (int64_t i = 0; i < size && ok_; ++i) {
      if (reading()) records->emplace_back();
      Element(name, i, &(*records)[i]);
    }
  }
  // One that must be there.
  void Nested(int id, const char* name, Record* record);

  // For fields with a form of their own: whether to read or write the value now. Then one of
  // `reading` and `writing` holds.
  bool Begin(bool written, int id, const char* name, Needs needs);
  // Whether the record is complete and lacks this field: time for its default.
  bool IsAbsent(int id) const { return mode_ == Mode::kFinish && ok_ && !IsRead(id); }
  bool reading() const { return mode_ == Mode::kRead; }
  bool ok() const { return ok_; }
  speech_data::InputStream* input() const { return input_; }
  speech_data::OutputStream* output() const { return output_; }
  // Ends the reading or writing with "Failed to read NAME" or "Failed to write NAME".
  void Fail(const char* name);
  // Ends it after a line of the caller's own.
  void Abort() { ok_ = false; }
  void FailAbsent(const char* name);
  void FailNotImplemented();

 private:
  friend class Record;

  enum class Mode {
    kPreset,  // the version only
    kRead,    // one field: the one with `id_`
    kFinish,  // defaults of the absent fields, or their complaint
    kCount,   // how many fields will be written
    kWrite,
  };

  bool IsRead(int id) const { return read_ids_[id]; }
  // Whether the value has to get its default.
  bool Number(bool written, int id, const char* name, void* value, size_t size);
  template <typename T>
  void ArrayValue(const char* name, std::vector<T>* values, int64_t size) {
    if (reading() ? !BeginArray(name, size, sizeof(T)) : !CheckCount(name, values->size(), size)) {
      return;
    }
    if (reading()) values->resize(size);
    if (size != 0) ArrayBytes(name, values->data(), size * sizeof(T));
  }
  bool BeginArray(const char* name, int64_t size, size_t element_size);
  void ArrayBytes(const char* name, void* values, size_t size);
  bool CheckCount(const char* name, size_t count, int64_t size);
  void Element(const char* name, int64_t index, Record* record);
  void FailSize(const char* name);

  Mode mode_ = Mode::kPreset;
  speech_data::InputStream* input_ = nullptr;
  speech_data::OutputStream* output_ = nullptr;
  bool ok_ = true;
  bool found_ = false;  // kRead: a field has the id
  int id_ = 0;
  int count_ = 0;
  bool read_ids_[256] = {};
  std::vector<std::string_view> read_names_;
};

// The error line of the format's own log.
void LogRecordError(const char* format, ...) __attribute__((format(printf, 1, 2)));

}  // namespace tiv

#endif  // SPEECH_TIV_ENGINES_NET_RECORD_H_
