#ifndef I18N_UTF8_CODEPOINT_TABLE_H_
#define I18N_UTF8_CODEPOINT_TABLE_H_

#include <algorithm>
#include <cstddef>
#include <cstdint>

// Every step-th code point from first to last, as a row of a sorted table.
struct CodepointRange {
  int32_t first;
  int32_t last;
  int32_t step = 1;

  constexpr bool Holds(int32_t c) const {
    return c >= first && c <= last && (step == 1 || (c - first) % step == 0);
  }
};

// A row of code points with what is added to map one of them.
struct CodepointMapping {
  int32_t first;
  int32_t last;
  int32_t step;
  int32_t delta;

  constexpr bool Holds(int32_t c) const { return CodepointRange{first, last, step}.Holds(c); }
};

// The row that holds the code point, or null.
template <typename Row, size_t kSize>
const Row* FindCodepoint(const Row (&table)[kSize], int32_t c) {
  if (c < table[0].first) return nullptr;  // ASCII, for most tables
  const Row* row = std::upper_bound(table, table + kSize, c,
                                    [](int32_t key, const Row& r) { return key < r.first; });
  return (--row)->Holds(c) ? row : nullptr;
}

template <size_t kSize>
int32_t MapCodepoint(const CodepointMapping (&table)[kSize], int32_t c) {
  const CodepointMapping* row = FindCodepoint(table, c);
  return row == nullptr ? c : c + row->delta;
}

#endif  // I18N_UTF8_CODEPOINT_TABLE_H_
