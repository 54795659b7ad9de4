/*
 * Runs the shared engine of degree 64 over the buffer; `hi` stays zero.
 */
#include "util/hash/crc64.h"

#include "util/hash/crc.h"

uint64_t Crc64(std::string_view buffer) {
  static const CRC* const crc = CRC::Default(64, 0);
  uint64_t lo, hi;
  crc->Empty(&lo, &hi);
  crc->Extend(&lo, &hi, buffer.data(), buffer.size());
  return lo;
}
