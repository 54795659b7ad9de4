/*
 * Reads and writes records as a count byte followed by fields, each an id byte and its payload.
 * `Record` calls the `VisitFields` of its subclass several times, and the mode in `RecordFields`
 * decides what each visit does: reading presets values, looks for each id in turn and finally
 * checks what is missing, while writing counts first and then writes. `Begin` tells a field
 * whether its payload is due now. The first failure clears `ok_`, after which `Begin` lets no
 * further field through.
 */
#include "speech/tiv/engines/net/record.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>

#include "platform/android-log.h"

namespace tiv {
namespace {

// Must be a power of two, since `kAlignment - 1` serves as a bit mask.
constexpr int64_t kAlignment = 16;

}  // namespace

void LogRecordError(const char* format, ...) {
  char text[512];
  va_list args;
  va_start(args, format);
  std::vsnprintf(text, sizeof(text), format, args);
  va_end(args);
  // The finished text goes in as an argument, so a percent sign in it is not taken as a format
  // again.
  __android_log_print(6, "MicroData", "%s", text);
}

bool Record::Read(speech_data::InputStream* stream) {
  RecordFields fields;
  fields.input_ = stream;
  // Runs before any byte is read, so that fields the file leaves out can get their values for that
  // case.
  VisitFields(&fields);
  uint8_t count;
  if (!stream->Read(&count, 1)) {
    LogRecordError("Failed to read field_count for %s", RecordName());
    return false;
  }
  fields.mode_ = RecordFields::Mode::kRead;
  for (; count > 0; --count) {
    uint8_t id;
    if (!stream->Read(&id, 1)) {
      LogRecordError("Failed to read field_id for %s", RecordName());
      return false;
    }
    fields.id_ = id;
    fields.found_ = false;
    // Visits all fields for one id; only the field with that id reads. Fields may thus come in any
    // order, as far as their dependencies allow.
    VisitFields(&fields);
    // An unknown field can't be skipped, because the file doesn't say how long a payload is.
    if (!fields.found_) {
      LogRecordError("Unknown field id %d in %s\n", id, RecordName());
      return false;
    }
    if (!fields.ok_) return false;
  }
  fields.mode_ = RecordFields::Mode::kFinish;
  VisitFields(&fields);
  return fields.ok_;
}

bool Record::Write(speech_data::OutputStream* stream) {
  RecordFields fields;
  fields.output_ = stream;
  fields.mode_ = RecordFields::Mode::kCount;
  // The count comes before the fields, so they are visited once just to be counted. Both visits
  // must find the same fields set, or the count would be wrong.
  VisitFields(&fields);
  const uint8_t count = fields.count_;
  if (!stream->Write(&count, 1)) {
    LogRecordError("Failed to write field_count for %s", RecordName());
    return false;
  }
  fields.mode_ = RecordFields::Mode::kWrite;
  VisitFields(&fields);
  return fields.ok_;
}

bool RecordFields::Begin(bool written, int id, const char* name, Needs needs) {
  // After a failure the position in the stream can't be relied on, so nothing more is read or
  // written.
  if (!ok_) return false;
  switch (mode_) {
    case Mode::kPreset:
    case Mode::kFinish:
      return false;
    case Mode::kCount:
      count_ += written;
      return false;
    case Mode::kWrite: {
      if (!written) return false;
      const uint8_t byte = id;
      if (output_->Write(&byte, 1)) return true;
      LogRecordError("Failed to write field id for %s", name);
      ok_ = false;
      return false;
    }
    case Mode::kRead:
      break;
  }
  if (id != id_) return false;
  found_ = true;
  if (IsRead(id)) {
    LogRecordError("%s has been set already.", name);
    ok_ = false;
    return false;
  }
  for (const std::string_view need : needs) {
    // Needs are matched by name, so they must be spelt exactly as the field they refer to, as with
    // `layers_size` for `layers`.
    if (std::find(read_names_.begin(), read_names_.end(), need) != read_names_.end()) continue;
    LogRecordError("%.*s has not been set yet, but is a dependency for %s.",
                   static_cast<int>(need.size()), need.data(), name);
    ok_ = false;
    return false;
  }
  read_ids_[id] = true;
  read_names_.push_back(name);
  return true;
}

bool RecordFields::Number(bool written, int id, const char* name, void* value, size_t size) {
  if (Begin(written, id, name, {})) {
    if (!(reading() ? input_->Read(value, size) : output_->Write(value, size))) Fail(name);
    return false;
  }
  // True tells the caller that the field is missing.
  return IsAbsent(id);
}

void RecordFields::Version(int id, uint16_t* version, uint16_t absent) {
  // Set before reading starts, because other fields may depend on the version before its own field
  // has come.
  if (mode_ == Mode::kPreset) *version = absent;
  Always(id, "version", version, absent);
}

void RecordFields::Nested(int id, const char* name, Record* record) {
  if (Begin(true, id, name, {})) {
    if (!(reading() ? record->Read(input_) : record->Write(output_))) Fail(name);
  } else if (IsAbsent(id)) {
    FailNotImplemented();
  }
}

bool RecordFields::BeginArray(const char* name, int64_t size, size_t element_size) {
  if (size == 0) return true;
  // The bytes up to the next multiple of 16: 9 at position 7, none at position 16.
  const int64_t padding = -input_->Tell() & (kAlignment - 1);
  // Divides what is left instead of multiplying the size, which could overflow. With 100 bytes
  // left, 9 of padding and elements of 4 bytes, up to 22 elements pass.
  if (size < 0 || size > (input_->BytesLeft() - padding) / static_cast<int64_t>(element_size)) {
    LogRecordError("Failed to read in primitive array.");
    Fail(name);
    return false;
  }
  return true;
}

void RecordFields::ArrayBytes(const char* name, void* values, size_t size) {
  // Must be worked out after the id is through, as that byte moves the position. Reader and writer
  // use the same rule, so the amount is not stored.
  const size_t padding = -(reading() ? input_->Tell() : output_->Tell()) & (kAlignment - 1);
  constexpr char kZeros[kAlignment] = {};
  const char* error = nullptr;
  if (reading()) {
    if (!input_->Skip(padding) || !input_->Read(values, size)) {
      error = "Failed to read in primitive array.";
    }
  } else if (!output_->Write(kZeros, padding)) {
    error = "Unknown error while writing array alignment";
  } else if (!output_->Write(values, size)) {
    error = "Failed to write array payload";
  }
  if (error == nullptr) return;
  LogRecordError("%s", error);
  Fail(name);
}

bool RecordFields::CheckCount(const char* name, size_t count, int64_t size) {
  // Matters only for writing, where the list and its size field are set separately and may
  // disagree.
  if (reading() || static_cast<int64_t>(count) == size) return true;
  LogRecordError(
      size == 0 ? "Trying to write an array of size zero, but the pointer to the array is valid"
                : "Trying to write an array with some size, but the pointer to the array is null");
  Fail(name);
  return false;
}

void RecordFields::Element(const char* name, int64_t index, Record* record) {
  // The record that failed has logged its own reason by now; the index and the name of the array
  // follow it.
  if (reading() ? record->Read(input_) : record->Write(output_)) return;
  LogRecordError("Failed to %s element %zu of a struct array", reading() ? "read" : "write",
                 static_cast<size_t>(index));
  Fail(name);
}

void RecordFields::Fail(const char* name) {
  LogRecordError(reading() ? "Failed to read %s" : "Failed to write %s", name);
  ok_ = false;
}

void RecordFields::FailAbsent(const char* name) {
  LogRecordError("%s has not been set yet.", name);
  ok_ = false;
}

void RecordFields::FailNotImplemented() {
  LogRecordError("Not implemented yet");
  ok_ = false;
}

void RecordFields::FailSize(const char* name) {
  LogRecordError("%s is absent although it has a size.", name);
  ok_ = false;
}

}  // namespace tiv
