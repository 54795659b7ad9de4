#ifndef PLATFORM_ANDROID_LOG_H_
#define PLATFORM_ANDROID_LOG_H_

#include <string>
#include <vector>

// The device's system log. On the device its own library answers these calls; elsewhere our stand-in
// keeps the last entries, so that tests can look at what was written.

extern "C" {
int __android_log_write(int priority, const char* tag, const char* text);
int __android_log_print(int priority, const char* tag, const char* format, ...)
    __attribute__((format(printf, 3, 4)));
}

namespace platform {

struct LogEntry {
  int priority;
  std::string tag;
  std::string text;
};

// The kept entries, oldest first, which are then forgotten.
std::vector<LogEntry> TakeLogEntries();

}  // namespace platform

#endif  // PLATFORM_ANDROID_LOG_H_
