#include "inputmethod/keyboard/decoder/runtime5/crash/crash-mark.h"

namespace keyboard {
namespace decoder {
namespace crash {
namespace {

// In the static block of thread-local memory: any other is allocated at its first use, which may be
// in a signal handler.
__attribute__((tls_model("initial-exec"))) thread_local int marks = 0;

}  // namespace

ScopedCrashMark::ScopedCrashMark() { ++marks; }
ScopedCrashMark::~ScopedCrashMark() { --marks; }

bool ThreadHasCrashMark() { return marks > 0; }

}  // namespace crash
}  // namespace decoder
}  // namespace keyboard
