#ifndef UTIL_HASH_CRC64_H_
#define UTIL_HASH_CRC64_H_

#include <cstdint>
#include <string_view>

// The checksum of a whole buffer: the default check of degree 64.
uint64_t Crc64(std::string_view buffer);

#endif  // UTIL_HASH_CRC64_H_
