/*
 * Wraps the marisa trie library and turns the exceptions of building, mapping, writing and
 * searching into statuses, log lines and plain answers such as -1. A trie is held either in
 * `trie_`, the current format, or in `legacy_trie_`, the older one; queries test the legacy
 * pointer and otherwise go through trie(), which stands in an empty trie when neither is set.
 * Build turns the keys of a Keyset into a trie and leaves their ids behind in the set; Map tries
 * the current format first, then the older one.
 */
#include "speech/portable/marisa/marisa_trie.h"

#include <marisa/agent.h>
#include <marisa/exception.h>
#include <marisa/iostream.h>

#include <utility>

#include "absl/strings/str_cat.h"
#include "base/logging.h"
#include "speech/portable/marisa/marisa_image.h"

namespace speech {
namespace {

std::string Describe(const marisa::Exception& error, const char* failure) {
  return absl::StrCat(error.filename(), ":", error.line(), "] ", error.error_message(), failure);
}

// The view points into memory of the agent or of its query: copy it before the agent searches
// again or goes away.
std::string_view KeyOf(const marisa::Agent& agent) {
  return {agent.key().ptr(), agent.key().length()};
}

// The agent keeps the pointer and does not copy the text, which must therefore outlive the
// searches. An empty view may hold a null pointer; the library gets a valid one instead.
void SetQuery(std::string_view text, marisa::Agent* agent) {
  agent->set_query(text.empty() ? "" : text.data(), text.size());
}

}  // namespace

const marisa::Trie& MarisaTrie::trie() const {
  // Built once, even when threads race here, and not deleted, so it stays usable during program
  // exit. The library throws for a trie that was not built, hence the build from no keys.
  static const marisa::Trie* const empty = [] {
    auto* trie = new marisa::Trie;
    marisa::Keyset no_keys;
    trie->build(no_keys);
    return trie;
  }();
  return trie_ ? *trie_ : *empty;
}

std::unique_ptr<MarisaTrie::Keyset> MarisaTrie::NewKeyset() { return std::make_unique<Keyset>(); }

void MarisaTrie::AddKey(Keyset* keyset, std::string_view key, float weight) {
  keyset->keys_.push_back(key.empty() ? "" : key.data(), key.size(), weight);
}

size_t MarisaTrie::KeysetSize(const Keyset& keyset) { return keyset.keys_.size(); }

int32_t MarisaTrie::KeysetKeyId(const Keyset& keyset, size_t i) {
  return i < keyset.built_ids_.size() ? keyset.built_ids_[i] : -1;
}

util::StatusOr<MarisaTrie> MarisaTrie::Build(Keyset* keyset, int config) {
  MarisaTrie result;
  try {
    result.trie_ = std::make_unique<marisa::Trie>();
    result.trie_->build(keyset->keys_, config);
  } catch (const marisa::Exception& error) {
    return util::MakeUnknownError(Describe(error, ": failed to build"));
  }
  // The library has written the ids into `keys_`, so they are saved before clear() drops them.
  // When the build fails, this is not reached and the keys stay in the set.
  keyset->built_ids_.resize(keyset->keys_.size());
  for (size_t i = 0; i < keyset->keys_.size(); ++i) {
    keyset->built_ids_[i] = keyset->keys_[i].id();
  }
  keyset->keys_.clear();
  return result;
}

util::StatusOr<MarisaTrie> MarisaTrie::Map(const void* data, size_t size) {
  MarisaTrie result;
  try {
    result.trie_ = std::make_unique<marisa::Trie>();
    result.trie_->map(data, size);
    // An image that the library accepts but that fails this check is refused at once; the older
    // format is tried after an exception.
    if (IsSoundMarisaImage(data, size)) return result;
    return util::MakeUnknownError(absl::StrCat(__FILE__, ":", __LINE__, "] damaged image"));
  } catch (const marisa::Exception& error) {
    LOG(ERROR) << Describe(error, ": failed to read from map");
  }
  result.trie_ = nullptr;
  result.legacy_trie_ = std::make_unique<LegacyTrie>();
  if (!result.legacy_trie_->Map(data, size)) {
    return util::MakeUnknownError(
        absl::StrCat(__FILE__, ":", __LINE__,
                     "] damaged image: failed to read from stream (v0.2.x and v0.1.5)"));
  }
  LOG(WARNING) << "Loaded MARISA trie using the deprecated v0.1.5 format. Support for v0.1.5 is "
                  "going away. Please re-build your data using the current format.";
  return result;
}

bool MarisaTrie::Write(std::ostream& stream) const {
  if (legacy_trie_) return legacy_trie_->Write(stream);
  try {
    marisa::write(stream, trie());
  } catch (const marisa::Exception& error) {
    LOG(ERROR) << Describe(error, ": failed to write");
    return false;
  }
  return static_cast<bool>(stream);
}

size_t MarisaTrie::ImageSize() const {
  return legacy_trie_ ? legacy_trie_->image_size() : trie().io_size();
}

int32_t MarisaTrie::Lookup(std::string_view key) const {
  if (legacy_trie_) return legacy_trie_->Lookup(key);
  try {
    marisa::Agent agent;
    SetQuery(key, &agent);
    return trie().lookup(agent) ? agent.key().id() : -1;
  } catch (const marisa::Exception& error) {
    LOG(ERROR) << Describe(error, ": failed to look up");
    return -1;
  }
}

std::string MarisaTrie::Restore(size_t key_id) const {
  // With 6 keys, the id 6 is the first to end here. The -1 of a failed Lookup turns into a huge
  // size_t and does so too.
  if (key_id >= num_keys()) {
    VLOG(2) << "MarisaTrie::Restore: key ID out of bounds (key_id=" << key_id
            << " num_keys=" << num_keys() << ")";
    return "";
  }
  if (legacy_trie_) return legacy_trie_->Restore(key_id);
  try {
    marisa::Agent agent;
    agent.set_query(key_id);
    trie().reverse_lookup(agent);
    return std::string(KeyOf(agent));
  } catch (const marisa::Exception& error) {
    LOG(ERROR) << Describe(error, ": failed to restore");
    return "";
  }
}

size_t MarisaTrie::num_keys() const {
  return legacy_trie_ ? legacy_trie_->num_keys() : trie().num_keys();
}

std::vector<MarisaTrie::Match> MarisaTrie::FindPrefixes(std::string_view text) const {
  std::vector<Match> matches;
  if (legacy_trie_) {
    // Tries size() + 1 prefixes, from the empty one to the whole text, so the matches come out
    // shortest first.
    for (size_t length = 0; length <= text.size(); ++length) {
      const int32_t key_id = legacy_trie_->Lookup(text.substr(0, length));
      if (key_id >= 0) matches.push_back({length, key_id});
    }
    return matches;
  }
  try {
    marisa::Agent agent;
    SetQuery(text, &agent);
    while (trie().common_prefix_search(agent)) {
      matches.push_back({agent.key().length(), static_cast<int32_t>(agent.key().id())});
    }
  } catch (const marisa::Exception& error) {
    LOG(ERROR) << Describe(error, ": failed to search");
  }
  return matches;
}

void MarisaTrie::Predict(std::string_view prefix, const Visitor& visit) const {
  if (legacy_trie_) {
    for (size_t key_id = 0; key_id < num_keys(); ++key_id) {
      const std::string key = legacy_trie_->Restore(key_id);
      // compare() looks at no more of the key than the prefix is long; a shorter key such as "pl"
      // differs from "play" and is passed over.
      if (key.compare(0, prefix.size(), prefix) == 0 && !visit(key, key_id)) return;
    }
    return;
  }
  try {
    marisa::Agent agent;
    SetQuery(prefix, &agent);
    while (trie().predictive_search(agent)) {
      if (!visit(KeyOf(agent), agent.key().id())) return;
    }
  } catch (const marisa::Exception& error) {
    LOG(ERROR) << Describe(error, ": failed to search");
  }
}

}  // namespace speech
