#ifndef INPUTMETHOD_KEYBOARD_LM_TRIEMAP_BIG_ENDIAN_H_
#define INPUTMETHOD_KEYBOARD_LM_TRIEMAP_BIG_ENDIAN_H_

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace keyboard::lm::triemap {

// The numbers in files of the trie-map kind, of up to 4 bytes with the highest one first.

inline uint32_t LoadBigEndian(std::string_view bytes) {
  uint32_t value = 0;
  for (const char byte : bytes) value = value << 8 | static_cast<uint8_t>(byte);
  return value;
}

inline void StoreBigEndian(uint32_t value, size_t size, char* bytes) {
  for (; size > 0; value >>= 8) bytes[--size] = static_cast<char>(value);
}

inline void AppendBigEndian(uint32_t value, std::string* bytes) {
  bytes->resize(bytes->size() + 4);
  StoreBigEndian(value, 4, &(*bytes)[bytes->size() - 4]);
}

// Takes a number of 4 bytes off the front. False when there are fewer.
inline bool ReadBigEndian(std::string_view* bytes, uint32_t* value) {
  if (bytes->size() < 4) return false;
  *value = LoadBigEndian(bytes->substr(0, 4));
  bytes->remove_prefix(4);
  return true;
}

}  // namespace keyboard::lm::triemap

#endif  // INPUTMETHOD_KEYBOARD_LM_TRIEMAP_BIG_ENDIAN_H_
