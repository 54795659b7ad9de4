#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_CRASH_CRASH_MARK_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_CRASH_CRASH_MARK_H_

namespace keyboard {
namespace decoder {
namespace crash {

// Marks the calling thread as running this library's code, as long as it lives: a fault there is
// ours to report. The Java machine uses signals for its own work, so faults of unmarked threads are
// left to it. Natives hold a mark, and so do the threads that the library starts, but not while
// they call Java; a native that does little else has none. Marks may be nested.
class ScopedCrashMark {
 public:
  ScopedCrashMark();
  ~ScopedCrashMark();
  ScopedCrashMark(const ScopedCrashMark&) = delete;
  ScopedCrashMark& operator=(const ScopedCrashMark&) = delete;
};

// Safe in a signal handler.
bool ThreadHasCrashMark();

}  // namespace crash
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_CRASH_CRASH_MARK_H_
