#ifndef INPUTMETHOD_KEYBOARD_DECODER_BASE_KEY_NEIGHBOURHOOD_H_
#define INPUTMETHOD_KEYBOARD_DECODER_BASE_KEY_NEIGHBOURHOOD_H_

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "base/mutex.h"
#include "base/strings.h"
#include "inputmethod/keyboard/decoder/proto/keyboard.pb.h"

namespace keyboard {
namespace decoder {

// Knows which keys of the current layout lie next to each other. Every answer is false before the
// first layout and for keys that the layout lacks. Thread-safe.
class KeyNeighbourhood {
 public:
  void SetLayout(const KeyboardLayout& layout);

  // Whether the point lies on the key, edges included.
  bool IsPointInKeyForCode(float x, float y, int32_t code) const;
  bool IsPointInKeyForLabel(float x, float y, std::string_view label) const;
  // Whether the point lies on a neighbour of the key.
  bool IsPointNearKeyForCode(float x, float y, int32_t code) const;
  bool IsPointNearKeyForLabel(float x, float y, std::string_view label) const;

  bool AreNeighbourKeys(int32_t code, int32_t other) const;

 private:
  int FindCode(int32_t code) const REQUIRES(mutex_);
  int FindLabel(std::string_view label) const REQUIRES(mutex_);
  bool IsPointNearKey(float x, float y, int key) const REQUIRES(mutex_);

  mutable Mutex mutex_;
  KeyboardLayout layout_ ABSL_GUARDED_BY(mutex_);
  std::vector<std::vector<int>> neighbours_ ABSL_GUARDED_BY(mutex_);  // by key
  absl::flat_hash_map<int32_t, int> by_code_ ABSL_GUARDED_BY(mutex_);
  StringMap<int> by_label_ ABSL_GUARDED_BY(mutex_);
};

bool IsPointInKey(const Key& key, float x, float y);

struct SimilarityCosts {
  float deletion;
  float insertion;
  float transposition;
  float near;  // of a character in the place of that of a neighbour key
  float far;   // of any other character
};

// 1 for equal texts, 0 for those that have nothing in common or are longer than a word: an edit
// distance in relation to the length of `a`.
float KeyboardAwareSimilarity(std::string_view a, std::string_view b,
                              const KeyNeighbourhood& neighbourhood, const SimilarityCosts& costs);

inline bool IsKeyboardAwareSimilar(std::string_view a, std::string_view b,
                                   const KeyNeighbourhood& neighbourhood, float threshold,
                                   const SimilarityCosts& costs) {
  return KeyboardAwareSimilarity(a, b, neighbourhood, costs) > threshold;
}

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_BASE_KEY_NEIGHBOURHOOD_H_
