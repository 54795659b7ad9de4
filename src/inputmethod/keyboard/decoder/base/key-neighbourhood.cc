#include "inputmethod/keyboard/decoder/base/key-neighbourhood.h"

#include <algorithm>

#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

constexpr float kNeighbourFactor = 1.44f;  // a gap of up to 1.2 key sizes, squared
constexpr size_t kMaxWordLength = 40;

struct Interval {
  float low;
  float high;

  bool Holds(float x) const { return low <= x && x <= high; }
  float Nearest(float x) const { return std::min(std::max(x, low), high); }
};

Interval Around(double center, double size) {
  return {static_cast<float>(center - size / 2), static_cast<float>(center + size / 2)};
}

// From the centre of `other` to the nearest point of `key`.
float SquaredGap(const Key& key, const Key& other) {
  const float dx = other.x() - Around(key.x(), key.width()).Nearest(other.x());
  const float dy = other.y() - Around(key.y(), key.height()).Nearest(other.y());
  return dx * dx + dy * dy;
}

}  // namespace

bool IsPointInKey(const Key& key, float x, float y) {
  return Around(key.x(), key.width()).Holds(x) && Around(key.y(), key.height()).Holds(y);
}

void KeyNeighbourhood::SetLayout(const KeyboardLayout& layout) {
  MutexLock lock(&mutex_);
  layout_ = layout;
  by_code_.clear();
  by_label_.clear();
  neighbours_.assign(layout.keys_size(), {});
  const float size = std::trunc(std::min(layout.key_width(), layout.key_height()));
  const float limit = kNeighbourFactor * (size * size);
  for (int i = 0; i < layout.keys_size(); ++i) {
    const Key& key = layout.keys(i);
    if (key.code() > 0) by_code_.try_emplace(key.code(), i);
    if (!key.label().empty()) by_label_.try_emplace(key.label(), i);
    for (int j = 0; j < i; ++j) {
      const Key& other = layout.keys(j);
      if (SquaredGap(key, other) < limit || SquaredGap(other, key) < limit) {
        neighbours_[i].push_back(j);
        neighbours_[j].push_back(i);
      }
    }
  }
}

int KeyNeighbourhood::FindCode(int32_t code) const {
  const auto found = by_code_.find(code);
  return found == by_code_.end() ? -1 : found->second;
}

int KeyNeighbourhood::FindLabel(std::string_view label) const {
  const auto found = by_label_.find(label);
  return found == by_label_.end() ? -1 : found->second;
}

bool KeyNeighbourhood::IsPointInKeyForCode(float x, float y, int32_t code) const {
  MutexLock lock(&mutex_);
  const int key = FindCode(code);
  return key >= 0 && IsPointInKey(layout_.keys(key), x, y);
}

bool KeyNeighbourhood::IsPointInKeyForLabel(float x, float y, std::string_view label) const {
  MutexLock lock(&mutex_);
  const int key = FindLabel(label);
  return key >= 0 && IsPointInKey(layout_.keys(key), x, y);
}

bool KeyNeighbourhood::IsPointNearKeyForCode(float x, float y, int32_t code) const {
  MutexLock lock(&mutex_);
  return IsPointNearKey(x, y, FindCode(code));
}

bool KeyNeighbourhood::IsPointNearKeyForLabel(float x, float y, std::string_view label) const {
  MutexLock lock(&mutex_);
  return IsPointNearKey(x, y, FindLabel(label));
}

bool KeyNeighbourhood::IsPointNearKey(float x, float y, int key) const {
  return key >= 0 &&
         std::any_of(neighbours_[key].begin(), neighbours_[key].end(),
                     [&, &keys = layout_.keys()](int n) { return IsPointInKey(keys[n], x, y); });
}

bool KeyNeighbourhood::AreNeighbourKeys(int32_t code, int32_t other) const {
  MutexLock lock(&mutex_);
  const int key = FindCode(code);
  const int other_key = FindCode(other);
  if (key < 0 || other_key < 0) return false;
  const std::vector<int>& neighbours = neighbours_[key];
  return std::find(neighbours.begin(), neighbours.end(), other_key) != neighbours.end();
}

float KeyboardAwareSimilarity(std::string_view a, std::string_view b,
                              const KeyNeighbourhood& neighbourhood, const SimilarityCosts& costs) {
  const std::vector<int32_t> from = CodepointsFromUtf8(a);
  const std::vector<int32_t> to = CodepointsFromUtf8(b);
  if (from.empty() && to.empty()) return 1;
  if (from.empty() || to.empty()) return 0;
  if (from.size() > kMaxWordLength || to.size() > kMaxWordLength) return 0;

  float distance[kMaxWordLength + 1][kMaxWordLength + 1];
  for (size_t i = 0; i <= from.size(); ++i) distance[i][0] = i * costs.deletion;
  for (size_t j = 0; j <= to.size(); ++j) distance[0][j] = j * costs.insertion;
  const auto substitution = [&](int32_t c, int32_t d) {
    if (c == d) return 0.0f;
    return neighbourhood.AreNeighbourKeys(c, d) ? costs.near : costs.far;
  };
  for (size_t i = 1; i <= from.size(); ++i) {
    for (size_t j = 1; j <= to.size(); ++j) {
      float best =
          std::min({distance[i - 1][j] + costs.deletion, distance[i][j - 1] + costs.insertion,
                    distance[i - 1][j - 1] + substitution(from[i - 1], to[j - 1])});
      if (i >= 2 && j >= 2 && from[i - 1] == to[j - 2] && from[i - 2] == to[j - 1]) {
        best = std::min(best, distance[i - 2][j - 2] + costs.transposition);
      }
      distance[i][j] = best;
    }
  }
  return std::max(0.0f, 1 - distance[from.size()][to.size()] / from.size());
}

}  // namespace decoder
}  // namespace keyboard
