/*
 * Answers the processor queries from two atomics, which SetCpu stores one after the other, not as
 * a pair.
 */
#include "platform/cpu-features.h"

#include <atomic>

namespace platform {
namespace {

std::atomic<int> cpu_family{0};  // unknown
std::atomic<uint64_t> cpu_features{0};

}  // namespace

void SetCpu(int family, uint64_t features) {
  cpu_family = family;
  cpu_features = features;
}

}  // namespace platform

int android_getCpuFamily() { return platform::cpu_family; }
uint64_t android_getCpuFeatures() { return platform::cpu_features; }
