#ifndef UTIL_HASH_CRC_H_
#define UTIL_HASH_CRC_H_

#include <cstddef>
#include <cstdint>
#include <memory>

// Computes cyclic redundancy checks of one polynomial of 8 to 128 bits. A value is held in two
// words (`hi` only above 64 bits) and updated in place. An engine never changes: threads may share
// it.
//
// The checks detect damage, nothing else.
class CRC {
 public:
  virtual ~CRC();

  // The shared engine for the default polynomial of a degree; never deleted. `roll_length` is the
  // length of the window of Roll.
  static const CRC* Default(int degree, uint32_t roll_length);

  // An engine for a polynomial, given in reflected form without its highest term.
  static std::unique_ptr<CRC> Create(uint64_t lo, uint64_t hi, int degree, uint32_t roll_length);

  // The value of no bytes.
  virtual void Empty(uint64_t* lo, uint64_t* hi) const = 0;
  // Appends bytes to what the value covers.
  virtual void Extend(uint64_t* lo, uint64_t* hi, const void* bytes, uint64_t length) const = 0;
  // Appends zeros, in logarithmic time.
  virtual void ExtendByZeroes(uint64_t* lo, uint64_t* hi, uint64_t length) const = 0;
  // Appends bytes of which only value and number are known.
  virtual void Concat(uint64_t* lo, uint64_t* hi, uint64_t b_lo, uint64_t b_hi,
                      uint64_t b_length) const = 0;
  // A reversible mixing, for values that are stored beside what they cover.
  virtual void Scramble(uint64_t* lo, uint64_t* hi) const = 0;
  virtual void Unscramble(uint64_t* lo, uint64_t* hi) const = 0;
  // Moves a window of the roll length on by a byte.
  virtual void Roll(uint64_t* lo, uint64_t* hi, uint8_t outgoing, uint8_t incoming) const = 0;

 private:
  bool is_default_ = false;
};

#endif  // UTIL_HASH_CRC_H_
