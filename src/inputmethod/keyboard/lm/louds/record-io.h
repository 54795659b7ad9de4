#ifndef INPUTMETHOD_KEYBOARD_LM_LOUDS_RECORD_IO_H_
#define INPUTMETHOD_KEYBOARD_LM_LOUDS_RECORD_IO_H_

#include <cstdint>
#include <string_view>

#include "speech/portable/marisa/marisa_io.h"

namespace keyboard::lm {

// The parts of the records in which users' language models are stored: numbers of 64 bits, and
// blocks of bytes. Zeros follow each up to a multiple of 16 bytes from the start of the record.

inline bool ReadRecordNumber(speech::MarisaMapper* mapper, uint64_t* number) {
  return mapper->Read(number) && mapper->Skip(8);
}

inline void WriteRecordNumber(speech::MarisaWriter* writer, uint64_t number) {
  writer->WriteValue(number);
  writer->Pad(8);
}

// Maps a block, whose size is stored apart from it.
inline bool MapRecordBlock(speech::MarisaMapper* mapper, uint64_t size, std::string_view* bytes) {
  return mapper->Map(size, bytes) && mapper->Skip(-size % 16);
}

inline void WriteRecordBlock(speech::MarisaWriter* writer, std::string_view bytes) {
  writer->Write(bytes);
  writer->Pad(-bytes.size() % 16);
}

}  // namespace keyboard::lm

#endif  // INPUTMETHOD_KEYBOARD_LM_LOUDS_RECORD_IO_H_
