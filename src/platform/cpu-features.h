#ifndef PLATFORM_CPU_FEATURES_H_
#define PLATFORM_CPU_FEATURES_H_

#include <cstdint>

// The device's own query of its processor. On the device its own library answers these calls;
// elsewhere our stand-in knows of a processor that is no ARM.

extern "C" {
int android_getCpuFamily();
uint64_t android_getCpuFeatures();
}

namespace platform {

constexpr int kCpuFamilyArm = 1;  // 32 bits
// Features of that family.
constexpr uint64_t kCpuFeatureArmV7 = 1;
constexpr uint64_t kCpuFeatureNeon = 4;

// What the stand-in answers from now on. Callers may have kept an earlier answer.
void SetCpu(int family, uint64_t features);

}  // namespace platform

#endif  // PLATFORM_CPU_FEATURES_H_
