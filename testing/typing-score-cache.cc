/*
 * Turns text into noisy taps on a QWERTY keyboard and prices every key for each tap. TypeTaps
 * makes one frame of costs per character from the distances between KeyCenter points. A
 * TypingScoreCache made from these frames serves them to the search, beside tables that its
 * constructor fills once for all frames.
 */
#include "testing/typing-score-cache.h"

#include <cmath>
#include <string>
#include <utility>

namespace fixtures {
namespace {

using speech_decoder::keyboard::kImpossible;

struct Point {
  float x = 0, y = 0;
};

// The middle of a key, in key widths. Keys are half as high again as they are wide.
Point KeyCenter(int32_t key) {
  static constexpr std::string_view kRows[] = {"qwertyuiop", "asdfghjkl", "zxcvbnm"};
  static constexpr float kFirst[] = {0.5, 1, 2};
  if (key == kSilence) return {5, 5.25};
  // Letters come right after kSilence, "a" first. For "s", row 1 and column 1 give x = 1 + 1 = 2
  // and y = 0.75 + 1.5 = 2.25.
  const char letter = static_cast<char>('a' + key - kSilence - 1);
  for (int row = 0; row < 3; ++row) {
    const size_t column = kRows[row].find(letter);
    if (column != std::string_view::npos) return {kFirst[row] + column, 0.75f + 1.5f * row};
  }
  return {};
}

}  // namespace

TypingScoreCache::TypingScoreCache(std::vector<KeyCosts> frames)
    : frames(std::move(frames)),
      properties_(KeyPairLabel(kNumKeySymbols - 1, kNumKeySymbols - 1) + 1,
                  speech_decoder::keyboard::kDirectAdvance) {
  special_costs_.fill(kImpossible);
  // Special labels are stored from 1 on, hence the minus one. Only the end of a word is possible,
  // and it is free.
  special_costs_[kWordEnd - 1] = 0;
}

std::vector<KeyCosts> TypeTaps(std::string_view text, float deviation, std::mt19937* random) {
  constexpr float kTwiceVariance = 2 * 0.4f * 0.4f;
  std::normal_distribution<float> normal(0, 1);
  std::vector<KeyCosts> frames;
  for (const char c : text) {
    const int32_t typed = c == ' ' ? kSilence : KeysOfWord(std::string(1, c)).at(0);
    Point tap = KeyCenter(typed);
    KeyCosts& costs = frames.emplace_back();
    costs.fill(kImpossible);
    // Nothing is drawn in this case, so `random` may be null.
    if (deviation <= 0) {
      costs[typed] = 0;
      continue;
    }
    tap.x += deviation * normal(*random);
    tap.y += deviation * normal(*random);
    for (int32_t key = kSilence; key < kNumKeySymbols; ++key) {
      const Point center = KeyCenter(key);
      const float dx = tap.x - center.x, dy = tap.y - center.y;
      // The spread here is fixed at 0.4, whatever `deviation` is: a key one width away from the
      // tap costs 1 / 0.32 = 3.125.
      costs[key] = (dx * dx + dy * dy) / kTwiceVariance;
    }
  }
  return frames;
}

}  // namespace fixtures
