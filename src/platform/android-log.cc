/*
 * Keeps log entries in memory, in one list under one mutex. Writing appends to it, printing
 * formats first and then writes, and TakeLogEntries copies the list and empties it under the same
 * lock, so no entry is lost in between.
 */
#include "platform/android-log.h"

#include <cstdarg>
#include <cstdio>
#include <deque>
#include <mutex>

namespace platform {
namespace {

constexpr size_t kKeptEntries = 1000;

struct Entries {
  std::mutex mutex;
  std::deque<LogEntry> entries;
};

// Never destroyed: threads may still log while the process exits.
Entries& Kept() {
  static Entries* kept = new Entries;
  return *kept;
}

}  // namespace

std::vector<LogEntry> TakeLogEntries() {
  std::lock_guard<std::mutex> lock(Kept().mutex);
  std::vector<LogEntry> taken(Kept().entries.begin(), Kept().entries.end());
  Kept().entries.clear();
  return taken;
}

}  // namespace platform

int __android_log_write(int priority, const char* tag, const char* text) {
  platform::Entries& kept = platform::Kept();
  std::lock_guard<std::mutex> lock(kept.mutex);
  kept.entries.push_back({priority, tag, text});
  // Drops the oldest entry once there are 1001.
  if (kept.entries.size() > platform::kKeptEntries) kept.entries.pop_front();
  return 1;
}

int __android_log_print(int priority, const char* tag, const char* format, ...) {
  // Longer messages are cut to 1023 characters and the closing zero.
  char text[1024];
  va_list arguments;
  va_start(arguments, format);
  vsnprintf(text, sizeof(text), format, arguments);
  va_end(arguments);
  return __android_log_write(priority, tag, text);
}
