#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_CRASH_CRASH_HANDLER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_CRASH_CRASH_HANDLER_H_

#include <cstdint>
#include <string_view>

#include "inputmethod/keyboard/decoder/runtime5/crash/crash-mark.h"

namespace keyboard {
namespace decoder {
namespace crash {

// From now on, a fatal signal that this library raises leaves a `CrashInfo` in the file
// "crash_info" of this directory, in place of the last one, and then takes its course. It names the
// natives that were running. Faults of threads without a crash mark go to the handlers that were
// there before: a Java machine uses them for its own work.
//
// Only the first call counts.
void InstallCrashHandler(std::string_view directory);

// Marks a native as running, for the crash record, and its thread as running our code.
class NativeCaller {
 public:
  // `id` is a `CrashInfo::NativeMethodId`.
  explicit NativeCaller(int id) : NativeCaller(id, 0) {}
  // `argument` is what the record says about the call that came last.
  NativeCaller(int id, int32_t argument);
  ~NativeCaller();
  NativeCaller(const NativeCaller&) = delete;
  NativeCaller& operator=(const NativeCaller&) = delete;

  void SetArgument(int32_t argument);

 private:
  const ScopedCrashMark mark_;
  const int id_;
  int32_t argument_;
};

}  // namespace crash
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_CRASH_CRASH_HANDLER_H_
