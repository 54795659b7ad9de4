#ifndef UTIL_HASH_STRING_HASH_H_
#define UTIL_HASH_STRING_HASH_H_

#include <cstdint>
#include <string_view>

// A hash with the same value on every machine and in every version, for what outlives the process.
uint32_t StringHash32(std::string_view text);

#endif  // UTIL_HASH_STRING_HASH_H_
