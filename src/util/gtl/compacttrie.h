#ifndef UTIL_GTL_COMPACTTRIE_H_
#define UTIL_GTL_COMPACTTRIE_H_

#include <deque>
#include <string>
#include <string_view>

#include "absl/container/flat_hash_map.h"
#include "absl/strings/string_view.h"

namespace gtl {

// Numbers distinct keys 0, 1, 2, ... in the order in which they first come.
class CompactTrie {
 public:
  CompactTrie() = default;
  CompactTrie(const CompactTrie&) = delete;
  CompactTrie& operator=(const CompactTrie&) = delete;

  // The id of the key, which is added when it is new.
  int AddKeyValue(std::string_view key);
  // False for an unknown id.
  bool GetKey(int id, std::string* key) const;

 private:
  void LogDuplicate(std::string_view key) const;

  std::deque<std::string> keys_;  // by id; never moved, so that `ids_` can look into them
  absl::flat_hash_map<absl::string_view, int> ids_;
};

}  // namespace gtl

#endif  // UTIL_GTL_COMPACTTRIE_H_
