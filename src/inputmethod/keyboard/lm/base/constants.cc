/*
 * Maps the reserved term texts to ids and back through one array, whose order must match
 * ReservedTermId.
 */
#include "inputmethod/keyboard/lm/base/constants.h"

#include <algorithm>
#include <iterator>

#include "base/logging.h"

namespace keyboard {
namespace lm {
namespace {

constexpr std::string_view kTexts[] = {kSentenceStartText, "</S>", kUnknownText, "<NONE>"};

}  // namespace

int GetReservedTermId(std::string_view text) {
  // Any other text gives the end of the array, index 4, which is kNotReservedId.
  return std::find(std::begin(kTexts), std::end(kTexts), text) - std::begin(kTexts);
}

std::string_view GetReservedTermText(int id) {
  if (id >= 0 && id < kNotReservedId) return kTexts[id];
  LOG(ERROR) << "Not a reserved termid: " << id;
  return "";
}

}  // namespace lm
}  // namespace keyboard
