#ifndef BASE_STRINGS_H_
#define BASE_STRINGS_H_

#include <functional>
#include <string>
#include <string_view>

#include "absl/container/flat_hash_map.h"
#include "absl/container/flat_hash_set.h"
#include "absl/strings/string_view.h"

// abseil's string view is a type of its own here; our interfaces take the standard one.

// For abseil's string functions: absl::StrCat(Sv(text)).
inline absl::string_view Sv(std::string_view text) { return {text.data(), text.size()}; }
// Back from them.
inline std::string_view StdSv(absl::string_view text) { return {text.data(), text.size()}; }

struct TransparentStringHash {
  using is_transparent = void;
  size_t operator()(std::string_view text) const { return absl::HashOf(Sv(text)); }
};

// Maps and sets of strings in which a std::string_view can be looked up.
template <typename Value>
using StringMap = absl::flat_hash_map<std::string, Value, TransparentStringHash, std::equal_to<>>;
using StringSet = absl::flat_hash_set<std::string, TransparentStringHash, std::equal_to<>>;

#endif  // BASE_STRINGS_H_
