#include <cstdint>
#include <string_view>
#include <utility>

#include "absl/container/flat_hash_map.h"
#include "base/logging.h"
#include "nlp/vask/feature-extractor.h"
#include "util/utf8/utf8.h"

namespace nlp_vask::mobile::lang_id {
namespace {

// The 32-bit MurmurHash2 with the seed that the models were trained with.
uint32_t HashNgram(std::string_view ngram) {
  constexpr uint32_t kMultiplier = 0x5bd1e995;
  uint32_t hash = 0xBEEF ^ static_cast<uint32_t>(ngram.size());
  const auto byte = [&ngram](size_t i) { return uint32_t{static_cast<unsigned char>(ngram[i])}; };
  size_t i = 0;
  for (; i + 4 <= ngram.size(); i += 4) {
    uint32_t block = byte(i) | byte(i + 1) << 8 | byte(i + 2) << 16 | byte(i + 3) << 24;
    block *= kMultiplier;
    block ^= block >> 24;
    hash = hash * kMultiplier ^ block * kMultiplier;
  }
  if (i < ngram.size()) {
    for (size_t rest = i; rest < ngram.size(); ++rest) hash ^= byte(rest) << 8 * (rest - i);
    hash *= kMultiplier;
  }
  hash ^= hash >> 13;
  hash *= kMultiplier;
  return hash ^ hash >> 15;
}

// How often each run of n characters comes in the words, as its share of all of them. Runs go by
// their hash; those that share one count as the same.
class ContinuousBagOfNgramsFunction : public FeatureFunction {
 public:
  using FeatureFunction::FeatureFunction;

  bool Setup() override {
    id_dim_ = GetIntParameter("id_dim", 10000);
    size_ = GetIntParameter("size", 3);
    if (!GetBoolParameter("include_terminators", false)) {
      LOG(ERROR) << "No support for include_terminators=false";
    } else if (GetBoolParameter("include_spaces", false)) {
      LOG(ERROR) << "No support for include_spaces=true";
    } else if (GetBoolParameter("use_equal_weight", false)) {
      LOG(ERROR) << "No support for use_equal_weight=true";
    } else if (id_dim_ <= 0 || size_ <= 0) {
      LOG(ERROR) << "No n-grams of size " << size_ << " with id_dim " << id_dim_;
    } else {
      return true;
    }
    return false;
  }

  int32_t DomainSize() const override { return id_dim_; }

  void Evaluate(const std::vector<std::string>& tokens, FeatureVector* features) const override {
    Counts counts;
    for (const std::string& token : tokens) Count(token, &counts);
    for (const auto& [id, count] : counts.ids) {
      features->push_back({0, id, static_cast<float>(count) / static_cast<float>(counts.total)});
    }
  }

 private:
  struct Counts {
    // In the order of their first appearance: sums of floats depend on it.
    std::vector<std::pair<int32_t, int32_t>> ids;
    absl::flat_hash_map<int32_t, size_t> places;  // of the ids in the list
    int32_t total = 0;

    void Add(int32_t id) {
      const auto [place, is_new] = places.try_emplace(id, ids.size());
      if (is_new) ids.emplace_back(id, 0);
      ++ids[place->second].second;
      ++total;
    }
  };

  // Moves a window of `size_` characters through the token.
  void Count(std::string_view token, Counts* counts) const {
    size_t begin = 0;
    size_t end = 0;
    for (int32_t i = 0; i < size_; ++i) {
      if (end >= token.size()) return;  // shorter than the window
      end += Utf8CharLength(token[end]);
    }
    while (true) {
      const uint32_t hash = HashNgram(token.substr(begin, end - begin));
      counts->Add(static_cast<int32_t>(hash % static_cast<uint32_t>(id_dim_)));
      if (end >= token.size()) return;
      begin += Utf8CharLength(token[begin]);
      end += Utf8CharLength(token[end]);
    }
  }

  int32_t id_dim_ = 0;
  int32_t size_ = 0;
};

const bool registered = FeatureFunctionRegistry::Get().RegisterClass<ContinuousBagOfNgramsFunction>(
    "continuous-bag-of-ngrams");

}  // namespace
}  // namespace nlp_vask::mobile::lang_id
