/*
 * Asks Android's CPU library once for an ARM processor with both ARMv7 and NEON, and returns the
 * stored answer from then on.
 */
#include "speech/tiv/utils/neon_available.h"

#include "platform/cpu-features.h"

namespace tiv {

bool IsNeonAvailable() {
  static const bool is_available = [] {
    constexpr uint64_t kNeeded = platform::kCpuFeatureArmV7 | platform::kCpuFeatureNeon;
    return android_getCpuFamily() == platform::kCpuFamilyArm &&
           (android_getCpuFeatures() & kNeeded) == kNeeded;
  }();
  return is_available;
}

}  // namespace tiv
