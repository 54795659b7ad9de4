/*
 * Keeps each distinct key once, in a deque indexed by id, with a hash map from text to id for the
 * way back.
 */
#include "util/gtl/compacttrie.h"

#include <algorithm>

#include "base/logging.h"
#include "base/strings.h"

namespace gtl {

int CompactTrie::AddKeyValue(std::string_view key) {
  const auto known = ids_.find(Sv(key));
  if (known != ids_.end()) {
    if (VLOG_IS_ON(3)) LogDuplicate(key);
    return known->second;
  }
  const int id = static_cast<int>(keys_.size());
  // The map's key must view the stored string, not the caller's, which may be gone later.
  ids_.emplace(Sv(keys_.emplace_back(key)), id);
  return id;
}

bool CompactTrie::GetKey(int id, std::string* key) const {
  if (id < 0 || id >= static_cast<int>(keys_.size())) return false;
  *key = keys_[id];
  return true;
}

void CompactTrie::LogDuplicate(std::string_view key) const {
  if (key.empty()) {
    VLOG(3) << "empty key already present";
    return;
  }
  // Scans all keys, so `AddKeyValue` calls this only when level 3 is logged.
  const bool continues = std::any_of(keys_.begin(), keys_.end(), [key](const std::string& other) {
    return other.size() > key.size() && other.compare(0, key.size(), key) == 0;
  });
  VLOG(3) << (continues ? "duplicated key (prefix): \"" : "duplicated key: \"") << key << "\"";
}

}  // namespace gtl
