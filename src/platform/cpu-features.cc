#include "platform/cpu-features.h"

int android_getCpuFamily() { return 0; }  // unknown
uint64_t android_getCpuFeatures() { return 0; }
