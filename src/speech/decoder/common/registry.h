#ifndef SPEECH_DECODER_COMMON_REGISTRY_H_
#define SPEECH_DECODER_COMMON_REGISTRY_H_

#include <functional>
#include <map>
#include <memory>
#include <utility>

namespace speech {

// Factories of T by key, filled by static initialisers and only read afterwards. One instance for
// the whole process for each pair of types; never destroyed.
template <typename Key, typename T, typename... Arguments>
class Registry {
 public:
  using Factory = std::function<std::unique_ptr<T>(Arguments...)>;

  static Registry& Get() {
    static Registry* const registry = new Registry;
    return *registry;
  }

  // False, and the earlier factory stays, when the key is taken.
  bool Register(Key key, Factory factory) {
    return factories_.emplace(std::move(key), std::move(factory)).second;
  }
  template <typename Class>
  bool RegisterClass(Key key) {
    return Register(std::move(key),
                    [](Arguments... arguments) { return std::make_unique<Class>(arguments...); });
  }

  // Null for an unknown key.
  std::unique_ptr<T> Create(const Key& key, Arguments... arguments) const {
    const auto found = factories_.find(key);
    return found == factories_.end() ? nullptr : found->second(arguments...);
  }

 private:
  std::map<Key, Factory> factories_;
};

}  // namespace speech

#endif  // SPEECH_DECODER_COMMON_REGISTRY_H_
