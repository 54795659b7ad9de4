/*
 * Keeps the remainder of the data, read as a polynomial with coefficients 0 and 1, in a register
 * of 32, 64 or 128 bits. The constructor derives all tables from polynomial, degree and roll
 * length; afterwards an engine is only read. Data goes through byte steps or, up to 64 bits, four
 * lanes, while long runs of zeros become multiplications by stored powers of x, on which joining
 * and the roll table build.
 */
#include "util/hash/crc.h"

#include <array>
#include <cstring>
#include <utility>

#include "absl/base/internal/raw_logging.h"
#include "absl/container/flat_hash_map.h"
#include "absl/numeric/int128.h"
#include "base/mutex.h"

namespace {

using absl::uint128;  // 32-bit compilers have none of their own

// Also supplies the default polynomials of degrees other than 32 and 64, so a change alters those
// checks as well as scrambled values.
constexpr uint128 kScrambler = uint128{0x4F1BBCDCBFA53E0A} << 64 | 0xF9CE60302E76E41B;

// The engine over registers of type T. A value is reflected: bit degree-1-k is the coefficient of
// x^k.
template <typename T>
class Engine : public CRC {
 public:
  Engine(T polynomial, int degree, uint32_t roll_length);

  void Empty(uint64_t* lo, uint64_t* hi) const override { Store(polynomial_, lo, hi); }
  void Extend(uint64_t* lo, uint64_t* hi, const void* bytes, uint64_t length) const override {
    Store(Extended(Load(*lo, *hi), static_cast<const uint8_t*>(bytes), length), lo, hi);
  }
  void ExtendByZeroes(uint64_t* lo, uint64_t* hi, uint64_t length) const override {
    Store(ExtendedByZeroes(Load(*lo, *hi), length), lo, hi);
  }
  // Every value starts from the empty one, `polynomial_`. The second value already holds that
  // start carried over its own bytes, so the first gives up its start before the zeros make room.
  void Concat(uint64_t* lo, uint64_t* hi, uint64_t b_lo, uint64_t b_hi,
              uint64_t b_length) const override {
    const T a = ExtendedByZeroes(Load(*lo, *hi) ^ polynomial_, b_length);
    Store(a ^ Load(b_lo, b_hi), lo, hi);
  }
  void Scramble(uint64_t* lo, uint64_t* hi) const override {
    const T x = Load(*lo, *hi) + static_cast<T>(kScrambler);
    Store(RotatedRight(x & mask_, rotate_), lo, hi);
  }
  // Undoes the steps in reverse order. The two rotations add up to a full turn: 17 and 15 bits for
  // degree 32.
  void Unscramble(uint64_t* lo, uint64_t* hi) const override {
    const T x = RotatedRight(Load(*lo, *hi), degree_ - rotate_);
    Store((x - static_cast<T>(kScrambler)) & mask_, lo, hi);
  }
  void Roll(uint64_t* lo, uint64_t* hi, uint8_t outgoing, uint8_t incoming) const override {
    Store(Step(Load(*lo, *hi), incoming) ^ roll_table_[outgoing], lo, hi);
  }

 private:
  using Table = std::array<T, 256>;

  static constexpr int kLanes = 4;
  static constexpr bool kStriped = sizeof(T) <= 8;

  static T Load(uint64_t lo, uint64_t hi) {
    if constexpr (sizeof(T) <= 8) {
      return lo;
    } else {
      return static_cast<T>(hi) << 64 | lo;
    }
  }
  static void Store(T value, uint64_t* lo, uint64_t* hi) {
    *lo = static_cast<uint64_t>(value);
    if constexpr (sizeof(T) > 8) {
      *hi = static_cast<uint64_t>(value >> 64);
    } else {
      *hi = 0;
    }
  }

  // Rotates a value of `degree_` bits.
  T RotatedRight(T value, int bits) const {
    return (value << (degree_ - bits) | value >> bits) & mask_;
  }
  T TimesX(T value) const { return value >> 1 ^ (value & 1 ? polynomial_ : 0); }
  T Times(T a, T b) const;
  Table ByteTable(T entry_128) const;

  T Step(T value, uint8_t byte) const {
    return byte_table_[static_cast<uint8_t>(value ^ byte)] ^ ShiftedByte(value);
  }
  static T ShiftedByte(T value) { return value >> 8; }
  // The value after a block of zeros, whose first word it was added to.
  T PastBlock(T lane) const {
    T value = 0;
    for (size_t j = 0; j < sizeof(T); ++j) value ^= block_tables_[j][lane >> 8 * j & 0xFF];
    return value;
  }
  T Extended(T value, const uint8_t* bytes, uint64_t length) const;
  T ExtendedByZeroes(T value, uint64_t length) const;

  const T polynomial_;  // without its highest term
  const int degree_;
  const int rotate_;
  const T mask_;
  Table byte_table_;
  Table roll_table_;
  std::array<std::array<T, 15>, 14> zeroes_;                  // x^(2048 * m * 16^i) at [i][m - 1]
  std::array<Table, kStriped ? sizeof(T) : 0> block_tables_;  // by byte of a word
};

template <typename T>
Engine<T>::Engine(T polynomial, int degree, uint32_t roll_length)
    : polynomial_(polynomial),
      degree_(degree),
      rotate_(1 + degree / 2),
      mask_(static_cast<T>(~T{0}) >> (8 * sizeof(T) - degree)),
      byte_table_(ByteTable(polynomial)) {
  if constexpr (kStriped) {
    // `advanced` is what the byte 128 comes to with `i - 1` bytes after it. With 8-byte words, i =
    // 32 fills table 0, for a byte with 31 others behind it in the block.
    T advanced = polynomial;
    for (size_t i = 1; i <= kLanes * sizeof(T); ++i, advanced = Step(advanced, 0)) {
      if (i > (kLanes - 1) * sizeof(T)) block_tables_[kLanes * sizeof(T) - i] = ByteTable(advanced);
    }
  }

  // Bit `degree - 2` is x itself; squared eleven times it is x^2048, the factor for 256 zero
  // bytes. The roll table below needs these powers and the block tables.
  T power = T{1} << (degree - 2);
  for (int i = 0; i < 11; ++i) power = Times(power, power);
  for (auto& group : zeroes_) {
    group[0] = power;
    for (int m = 1; m < 15; ++m) group[m] = Times(group[m - 1], power);
    power = Times(group[14], power);
  }

  // `Roll` steps in the new byte first. The outgoing byte then has `roll_length` bytes behind it,
  // and the empty value has moved one byte too far; each entry cancels the first and, through
  // `window`, corrects the second.
  roll_table_ = ByteTable(ExtendedByZeroes(polynomial, roll_length));
  const T window = ExtendedByZeroes(Step(polynomial, 0x80), roll_length);
  for (T& entry : roll_table_) entry ^= window;
}

// Walks `a` from its constant term, in the top bit, and adds `b` times the matching power of x.
template <typename T>
T Engine<T>::Times(T a, T b) const {
  T product = 0;
  for (int bit = degree_ - 1; bit >= 0; --bit) {
    if (a >> bit & 1) product ^= b;
    b = TimesX(b);
  }
  return product;
}

// What each byte comes to when the byte 128 comes to `entry_128`.
template <typename T>
typename Engine<T>::Table Engine<T>::ByteTable(T entry_128) const {
  Table table;
  table[0] = 0;
  for (int bit = 128; bit > 0; bit >>= 1) {
    table[bit] = entry_128;
    entry_128 = TimesX(entry_128);
  }
  // Splits off the lowest set bit: entry 6 is entry 4 plus entry 2.
  for (int i = 1; i < 256; ++i) table[i] = table[i & (i - 1)] ^ table[i & -i];
  return table;
}

template <typename T>
T Engine<T>::Extended(T value, const uint8_t* bytes, uint64_t length) const {
  const uint8_t* const end = bytes + length;
  if constexpr (kStriped) {
    // Four lanes take the words in turn, so that their table lookups overlap.
    if (length >= kLanes * sizeof(T)) {
      const auto next_word = [&bytes] {
        T word;
        std::memcpy(&word, bytes, sizeof word);
        bytes += sizeof word;
        return word;
      };
      T lanes[kLanes];
      for (T& lane : lanes) lane = next_word();
      lanes[0] ^= value;
      while (end - bytes >= static_cast<ptrdiff_t>(kLanes * sizeof(T))) {
        for (T& lane : lanes) lane = PastBlock(lane) ^ next_word();
      }
      int first = 0;
      // `first` is the lane with the oldest word. With 8-byte words, 45 bytes fill the lanes with
      // 32, send one more word through lane 0 and leave 5 for the byte loop; the lanes are then
      // joined in the order 1, 2, 3, 0.
      for (; end - bytes >= static_cast<ptrdiff_t>(sizeof(T)); first = (first + 1) % kLanes) {
        lanes[first] = PastBlock(lanes[first]) ^ next_word();
      }
      value = 0;
      for (int i = 0; i < kLanes; ++i) {
        value ^= lanes[(first + i) % kLanes];
        for (size_t j = 0; j < sizeof(T); ++j) value = Step(value, 0);
      }
    }
  }
  for (; bytes != end; ++bytes) value = Step(value, *bytes);
  return value;
}

// Steps through the length modulo 256 and multiplies for each hexadecimal digit of the rest: 5000
// is 19 * 256 + 136, and 19 is 0x13, so `zeroes_[0][2]` and `zeroes_[1][0]` apply. The remaining
// 56 bits make at most 14 digits, one for each group.
template <typename T>
T Engine<T>::ExtendedByZeroes(T value, uint64_t length) const {
  static constexpr uint8_t kZeroes[256] = {};
  value = Extended(value, kZeroes, length % 256);
  length /= 256;
  for (int i = 0; length != 0; ++i, length /= 16) {
    if (length % 16 != 0) value = Times(value, zeroes_[i][length % 16 - 1]);
  }
  return value;
}

uint128 DefaultPolynomial(int degree) {
  if (degree == 32) return 0xB9E50C1D;
  if (degree == 64) return 0xAB0547580DAAC74E;
  // Any polynomial with a constant term finds every burst of errors up to its degree.
  return (~uint128{0} >> (128 - degree) & kScrambler) | uint128{1} << (degree - 1);
}

}  // namespace

// `Default` hands out its engines for good, so deleting one ends the program.
CRC::~CRC() { ABSL_RAW_CHECK(!this->is_default_, ""); }

const CRC* CRC::Default(int degree, uint32_t roll_length) {
  ABSL_RAW_CHECK(8 <= degree && degree <= 128, "precondition");
  static Mutex* const mutex = new Mutex;
  static auto* const engines = new absl::flat_hash_map<std::pair<int, uint32_t>, const CRC*>;
  const auto key = std::make_pair(degree, roll_length);
  {
    ReaderMutexLock lock(mutex);
    if (auto found = engines->find(key); found != engines->end()) return found->second;
  }
  // Another thread may have added the engine between the two locks, so the entry is looked up
  // again and filled only if still null.
  WriterMutexLock lock(mutex);
  const CRC*& engine = (*engines)[key];
  if (engine == nullptr) {
    const uint128 polynomial = DefaultPolynomial(degree);
    auto created = Create(absl::Uint128Low64(polynomial), absl::Uint128High64(polynomial), degree,
                          roll_length);
    created->is_default_ = true;
    engine = created.release();
  }
  return engine;
}

std::unique_ptr<CRC> CRC::Create(uint64_t lo, uint64_t hi, int degree, uint32_t roll_length) {
  ABSL_RAW_CHECK(8 <= degree && degree <= 128, "precondition");
  ABSL_RAW_CHECK(lo != 0 || hi != 0, "precondition");
  if (degree <= 32) return std::make_unique<Engine<uint32_t>>(lo, degree, roll_length);
  if (degree <= 64) return std::make_unique<Engine<uint64_t>>(lo, degree, roll_length);
  return std::make_unique<Engine<uint128>>(static_cast<uint128>(hi) << 64 | lo, degree,
                                           roll_length);
}
