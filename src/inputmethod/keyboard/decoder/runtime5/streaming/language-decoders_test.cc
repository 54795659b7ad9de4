#include "inputmethod/keyboard/decoder/runtime5/streaming/language-decoders.h"

#include <gtest/gtest.h>

#include <vector>

namespace keyboard {
namespace decoder {
namespace {

// There is so little to do that most threads come too late for it.
TEST(LanguageDecodersTest, RunsEachLanguageOnceWhoeverComesLate) {
  LanguageDecoders languages;
  for (int i = 0; i < 3; ++i) languages.Add(nullptr);
  for (int round = 0; round < 2000; ++round) {
    std::vector<int> runs(4);
    languages.RunInParallel([&](int locale_id) { ++runs[locale_id]; });
    ASSERT_EQ(runs, std::vector<int>({0, 1, 1, 1}));
  }
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
