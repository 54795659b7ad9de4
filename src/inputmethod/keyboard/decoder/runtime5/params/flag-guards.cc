#include "inputmethod/keyboard/decoder/runtime5/params/flag-guards.h"

#include <atomic>
#include <cstdint>

namespace keyboard {
namespace decoder {
namespace {

std::atomic<uint32_t> enabled{0};  // bit n for guard n

}  // namespace

bool FlagGuardEnabled(FlagGuards::Guard guard) { return (enabled.load() >> guard & 1) != 0; }

void SetFlagGuards(const FlagGuards& guards) {
  uint32_t bits = 0;
  for (const int guard : guards.guards()) bits |= 1u << guard;
  enabled.store(bits);
}

}  // namespace decoder
}  // namespace keyboard
