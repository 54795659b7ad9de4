#include "base/logging.h"

#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "platform/android-log.h"

namespace base_logging {
namespace {

const char* BaseName(const char* path) {
  const char* slash = std::strrchr(path, '/');
  return slash == nullptr ? path : slash + 1;
}

}  // namespace

LogMessage::LogMessage(const char* file, int line, int severity)
    : saved_errno_(errno),
      file_(file),
      line_(line),
      severity_(severity < INFO ? INFO : severity > FATAL ? ERROR : severity) {}

LogMessage::~LogMessage() {
  Flush();
  errno = saved_errno_;
}

LogMessage& LogMessage::SetVerbosity(int level) {
  verbosity_ = level < 0 ? 0 : level;
  return *this;
}

LogMessage& LogMessage::AppendCheckFailure(std::string_view condition) {
  stream_ << "Check failed: " << condition << " ";
  return *this;
}

void LogMessage::Flush() {
  if (flushed_) return;
  flushed_ = true;
  const int priority = severity_ == INFO ? (verbosity_ == 1 ? 3 : verbosity_ > 1 ? 2 : 4)
                                         : severity_ + 4;
  const std::string line =
      std::string(BaseName(file_)) + ":" + std::to_string(line_) + " " + stream_.str() + "\n";
  __android_log_write(priority, "native", line.c_str());
  std::fputs(line.c_str(), stderr);
  if (severity_ == FATAL) quiet_ ? _exit(1) : abort();
}

FatalLogMessage::FatalLogMessage(const char* file, int line, std::string_view failed_check)
    : LogMessage(file, line, FATAL) {
  AppendCheckFailure(failed_check);
}

FatalLogMessage::~FatalLogMessage() {
  Flush();
  abort();
}

QuietFatalLogMessage::QuietFatalLogMessage(const char* file, int line)
    : LogMessage(file, line, FATAL) {
  quiet_ = true;
}

QuietFatalLogMessage::~QuietFatalLogMessage() {
  Flush();
  _exit(1);
}

void PrintOperand(std::ostream& stream, unsigned char value) {
  if (value >= 32 && value <= 126) {
    stream << "'" << value << "'";
  } else {
    stream << "unsigned char value " << static_cast<int>(value);
  }
}

void FailNotNull(const char* file, int line, const char* expression) {
  FatalLogMessage(file, line).stream()
      << "Check failed: '" << expression << "' Must be non-null";
  abort();
}

bool VLogIsOn(VLogSite*, int level, const char*) { return level <= 0; }
int SetVLogLevel(std::string_view, int) { return 0; }
bool LogEveryNSeconds(std::atomic<int64_t>* state, double) { return state->exchange(1) == 0; }
std::string StackTrace() { return "Stack trace:\n"; }

}  // namespace base_logging
