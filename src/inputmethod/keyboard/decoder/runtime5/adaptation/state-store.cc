/*
 * Maps each locale to a file in one folder and leaves reading and writing to the ProtoStore, where
 * an empty folder name means that nothing is kept.
 */
#include "inputmethod/keyboard/decoder/runtime5/adaptation/state-store.h"

#include <string_view>
#include <utility>

#include "absl/strings/str_cat.h"
#include "base/logging.h"
#include "inputmethod/keyboard/decoder/proto/decoder-adaptation.pb.h"

namespace keyboard {
namespace decoder {
namespace adaptation {
namespace {

constexpr uint32_t kMagic = 0xd77ecd89;

}  // namespace

StateStore::StateStore(std::string directory) : directory_(std::move(directory)), files_(kMagic) {}

bool StateStore::IsValidLocale(const std::string& locale) {
  // The length is given because the second character is NUL, at which a plain literal would end.
  // Dots need no ban: ".." becomes "adapt_state....dat", still a name within the folder.
  constexpr std::string_view kForbidden("/\0", 2);
  return !locale.empty() && locale.find_first_of(kForbidden) == std::string::npos;
}

// An empty folder would give a path at the root, so Load and Save test for that first.
std::string StateStore::PathFor(const std::string& locale) const {
  return absl::StrCat(directory_, "/adapt_state.", locale, ".dat");
}

FileReading StateStore::Load(const std::string& locale, AdaptationState* state) const {
  // Cleared first, so that without a folder the caller gets an empty state and not its old
  // contents.
  state->Clear();
  return directory_.empty() ? FileReading::kMissing : files_.Load(PathFor(locale), state);
}

bool StateStore::Save(const std::string& locale, const AdaptationState& state) const {
  if (directory_.empty()) {
    LOG(ERROR) << "There is no folder for what adaptation has learnt.";
    return false;
  }
  return files_.Save(PathFor(locale), state);
}

}  // namespace adaptation
}  // namespace decoder
}  // namespace keyboard
