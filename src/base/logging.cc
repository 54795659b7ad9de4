/*
 * Collects log messages in a stream and writes them to Android's log and to stderr. A LogMessage
 * notes errno and the time when it is made, and its destructor flushes it; a FATAL one then prints
 * a stack trace and ends the process. VLOG levels are kept as a list of patterns under a mutex,
 * and each VLOG site caches its answer with the generation of the list, which every SetVLogLevel
 * raises. Hooks set at start-up lead abseil's messages through the same formats.
 */
#include "base/logging.h"

#include <sys/syscall.h>
#include <time.h>
#include <unistd.h>
#include <unwind.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <vector>

#include "absl/base/internal/raw_logging.h"
#include "absl/debugging/symbolize.h"
#include "absl/time/civil_time.h"
#include "base/stringprintf.h"
#include "base/timer.h"
#include "platform/android-log.h"

namespace base_logging {
namespace {

constexpr char kSystemLogTag[] = "native";
constexpr int kMaxFrames = 32;

// Set as soon as a FATAL message is constructed, before its text is complete, and not cleared
// again.
std::atomic<bool> fatal_in_progress{false};
// Set while this thread writes the stack trace of its FATAL message.
thread_local bool dying = false;

// The result points into `path`, which ResolveVLogSite relies on when it subtracts pointers.
const char* BaseName(const char* path) {
  const char* slash = std::strrchr(path, '/');
  return slash == nullptr ? path : slash + 1;
}

int64_t MicrosecondsNow() {
  timespec now;
  clock_gettime(CLOCK_REALTIME, &now);
  // The factor is 64 bits wide so that the product does not overflow where time_t has 32.
  return now.tv_sec * int64_t{1'000'000} + now.tv_nsec / 1000;
}

// Gives Android's priorities: warning, error and fatal are 1 to 3 here and 5 to 7 there. INFO is
// 4, but 3 (debug) at verbosity 1 and 2 (verbose) above that.
int SystemLogPriority(int severity, int verbosity) {
  if (severity != INFO) return severity + 4;
  return verbosity == 1 ? 3 : verbosity > 1 ? 2 : 4;
}

// "I0131 23:59:59.000001    1234 file.cc:7] ", without allocating; returns its length.
int FormatPrefix(int severity, const tm& time, int64_t microseconds, const char* file, int line,
                 const char* end, char* buffer, size_t size) {
  // snprintf returns the length that the whole text needs, even when `size` cuts it, so a caller
  // with a fixed buffer has to compare the two.
  return std::snprintf(buffer, size, "%c%02d%02d %02d:%02d:%02d.%06ld %7u %s:%d] %s",
                       severity >= INFO && severity <= FATAL ? "IWEF"[severity] : 'U',
                       time.tm_mon + 1, time.tm_mday, time.tm_hour, time.tm_min, time.tm_sec,
                       static_cast<long>(microseconds % 1'000'000),
                       static_cast<unsigned>(syscall(SYS_gettid)), BaseName(file), line, end);
}

std::string Prefix(int severity, int64_t microseconds, const char* file, int line) {
  if (line == -1) return "";
  const time_t seconds = microseconds / 1'000'000;
  tm time;
  localtime_r(&seconds, &time);
  // Besides the file name, the prefix takes about 47 characters with the longest thread and line
  // numbers, so 80 leaves room for the closing zero as well.
  std::string prefix(std::strlen(BaseName(file)) + 80, '\0');
  prefix.resize(
      FormatPrefix(severity, time, microseconds, file, line, "", prefix.data(), prefix.size()));
  return prefix;
}

// Goes past stdio, without its buffer and lock, so that it works while the process is dying.
void WriteToStderr(const char* text, size_t size) {
  const int saved_errno = errno;
  if (write(STDERR_FILENO, text, size) < 0) {
    // Nobody is left to tell.
  }
  errno = saved_errno;
}

struct Frames {
  int skip;
  int depth = 0;
  void* addresses[kMaxFrames];
};

// Called for each frame from the inside out. A return value other than _URC_NO_REASON ends the
// walk, which happens at a null address or when the array is full.
_Unwind_Reason_Code AddFrame(_Unwind_Context* context, void* argument) {
  Frames* const frames = static_cast<Frames*>(argument);
  if (frames->skip-- > 0) return _URC_NO_REASON;
  void* const address = reinterpret_cast<void*>(_Unwind_GetIP(context));
  if (address == nullptr || frames->depth == kMaxFrames) return _URC_END_OF_STACK;
  frames->addresses[frames->depth++] = address;
  return _URC_NO_REASON;
}

// Writes the call stack without allocating, from the function that calls this or, with `skip`, from
// further out. Unwinds by the tables of the compiler: abseil's way needs frame pointers.
template <typename Writer>
[[gnu::noinline]] void DumpStackTrace(int skip, const Writer& writer) {
  // Each layer adds 1 for its own frame, and noinline keeps those frames real.
  // WriteStackTraceToStderr(0) calls this with 1, so 2 frames are skipped and the trace starts at
  // its caller.
  Frames frames{skip + 1};
  _Unwind_Backtrace(AddFrame, &frames);
  for (int i = 0; i < frames.depth; ++i) {
    char symbol[900];
    char* const address = static_cast<char*>(frames.addresses[i]);
    // A return address may already lie in the next function.
    const bool known = absl::Symbolize(address - 1, symbol, sizeof(symbol)) ||
                       absl::Symbolize(address, symbol, sizeof(symbol));
    // Has room for the longest symbol, 899 characters, with the address and blanks before it.
    char line[1024];
    std::snprintf(line, sizeof(line), "    @ %10p  %s\n", address, known ? symbol : "(unknown)");
    writer(line);
  }
}

[[gnu::noinline]] void WriteStackTraceToStderr(int skip) {
  DumpStackTrace(skip + 1, [](const char* line) { WriteToStderr(line, std::strlen(line)); });
}

// abseil's own messages. Its raw ones come while little works: no allocation, no locks.

bool RawLogPrefix(absl::LogSeverity severity, const char* file, int line, char** buffer,
                  int* size) {
  const int64_t now = MicrosecondsNow();
  // Works out UTC by arithmetic, since localtime_r may take locks and allocate. The times of raw
  // messages therefore differ from those of Prefix, which are local.
  const absl::CivilSecond utc = absl::CivilSecond(1970) + now / 1'000'000;
  tm time = {};
  time.tm_mon = utc.month() - 1;
  time.tm_mday = utc.day();
  time.tm_hour = utc.hour();
  time.tm_min = utc.minute();
  time.tm_sec = utc.second();
  const int length =
      FormatPrefix(static_cast<int>(severity), time, now, file, line, "RAW: ", *buffer, *size);
  // A prefix that did not fit is dropped: the buffer does not move on, so the message is written
  // over it.
  if (length >= 0 && length < *size) {
    *buffer += length;
    *size -= length;
  }
  return true;
}

// The 1 leaves this function out of the trace.
void RawLogAbort(const char*, int, const char*, const char*, const char*) {
  WriteStackTraceToStderr(1);
  abort();
}

void LogForAbseil(absl::LogSeverity severity, const char* file, int line,
                  const std::string& message) {
  // The temporary dies at the end of the statement and thereby writes the message; with FATAL this
  // does not return.
  LogMessage(file, line, static_cast<int>(severity)).stream() << message;
}

[[maybe_unused]] const bool hooks_installed = [] {
  absl::raw_logging_internal::RegisterLogFilterAndPrefixHook(RawLogPrefix);
  absl::raw_logging_internal::RegisterAbortHook(RawLogAbort);
  absl::raw_logging_internal::RegisterInternalLogFunction(LogForAbseil);
  return true;
}();

struct ModuleLevel {
  std::string pattern;
  int level;
};

// Latest first. Never destroyed: threads may still log while the process exits.
struct ModuleLevels {
  std::mutex mutex;
  std::vector<ModuleLevel> levels;
};

ModuleLevels& Modules() {
  static ModuleLevels* const modules = new ModuleLevels;
  return *modules;
}

// "*" stands for any run of characters, even none, and "?" for exactly one. For "log*" and
// "logging", the star tries to skip 0 to 4 characters of "ging" and fits at 4, where pattern and
// name are both used up.
bool Matches(std::string_view pattern, std::string_view name) {
  if (pattern.empty()) return name.empty();
  if (pattern[0] == '*') {
    for (size_t skipped = 0; skipped <= name.size(); ++skipped) {
      if (Matches(pattern.substr(1), name.substr(skipped))) return true;
    }
    return false;
  }
  return !name.empty() && (pattern[0] == '?' || pattern[0] == name[0]) &&
         Matches(pattern.substr(1), name.substr(1));
}

}  // namespace

// A severity below INFO becomes INFO, and one above FATAL becomes ERROR, so an unknown number
// cannot end the process.
LogMessage::LogMessage(const char* file, int line, int severity)
    : saved_errno_(errno),
      microseconds_(MicrosecondsNow()),
      file_(file),
      line_(line),
      severity_(severity < INFO    ? INFO
                : severity > FATAL ? ERROR
                                   : severity) {
  if (severity_ == FATAL) fatal_in_progress = true;
}

// Puts back the errno from before the message, so that logging between a failed call and a look at
// errno does no harm.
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
  // The destructors of the fatal classes flush, and then that of LogMessage does so again; the
  // text must go out once.
  if (flushed_) return;
  flushed_ = true;
  const std::string text = stream_.str();
  // Android's log adds time and thread by itself, so its entry carries only file and line, while
  // stderr gets the whole prefix.
  const std::string entry = StringPrintf("%s:%d ", BaseName(file_), line_) + text + "\n";
  __android_log_write(SystemLogPriority(severity_, verbosity_), kSystemLogTag, entry.c_str());
  if (severity_ == FATAL) {
    __android_log_write(SystemLogPriority(FATAL, 0), kSystemLogTag, "terminating.\n");
  }
  const std::string prefix = Prefix(severity_, microseconds_, file_, line_);
  std::fprintf(stderr, "%s%s\n", prefix.c_str(), text.c_str());

  // The message comes from within this thread's own stack trace. A second trace could go round in
  // circles, so a FATAL one aborts at once and others return to the first trace.
  if (dying) {
    WriteToStderr(text.data(), text.size());
    if (severity_ == FATAL) abort();
    return;
  }
  if (severity_ != FATAL) return;
  if (quiet_) _exit(1);
  dying = true;
  constexpr std::string_view kBanner = "*** Check failure stack trace: ***\n";
  WriteToStderr(kBanner.data(), kBanner.size());
  WriteStackTraceToStderr(0);
  dying = false;
  abort();
}

FatalLogMessage::FatalLogMessage(const char* file, int line, std::string_view failed_check)
    : LogMessage(file, line, FATAL) {
  AppendCheckFailure(failed_check);
}

FatalLogMessage::~FatalLogMessage() {
  Flush();
  // Reached when the message had been flushed before, as Flush then returns early.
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

// 65 is shown as 'A', while 10 lies outside printable ASCII and is shown as "unsigned char value
// 10".
void PrintOperand(std::ostream& stream, unsigned char value) {
  if (value >= 32 && value <= 126) {
    stream << "'" << value << "'";
  } else {
    stream << "unsigned char value " << static_cast<int>(value);
  }
}

void FailNotNull(const char* file, int line, const char* expression) {
  FatalLogMessage(file, line).stream() << "Check failed: '" << expression << "' Must be non-null";
  abort();
}

std::atomic<uint32_t> vlog_generation{1};

uint32_t ResolveVLogSite(VLogSite* site, const char* file) {
  const int saved_errno = errno;
  // Read before the list is searched, so that the exchange below fails if another thread has
  // stored an answer meanwhile.
  uint32_t known = site->load();
  // Taken before the lock. If the list changes in between, the answer carries the older generation
  // and is recognizable as stale; read after the search, it could pass an old level off as
  // current.
  const uint32_t generation = vlog_generation.load() & 0xFFFF;

  const std::string_view base = BaseName(file);
  // For "base/files-inl.h" the stem is "files" and `path` below is "base/files", so a header
  // shares the level of its source file.
  std::string_view stem = base.substr(0, base.find('.'));
  constexpr std::string_view kInline = "-inl";
  if (stem.size() >= kInline.size() && stem.substr(stem.size() - kInline.size()) == kInline) {
    stem.remove_suffix(kInline.size());
  }
  const std::string_view path(file, stem.data() + stem.size() - file);

  int level = kNoVLogLevel;
  {
    std::lock_guard<std::mutex> lock(Modules().mutex);
    for (const ModuleLevel& module : Modules().levels) {
      // A pattern with a slash is held against the whole path, any other against the stem alone.
      // The first match decides.
      const bool whole_path = module.pattern.find('/') != std::string::npos;
      if (Matches(module.pattern, whole_path ? path : stem)) {
        level = module.level;
        break;
      }
    }
  }
  // The level sits in the upper 16 bits and the generation in the lower: level 2 in generation 5
  // gives 2 * 65536 + 5 = 131077.
  const uint32_t resolved = static_cast<uint32_t>(level) << 16 | generation;
  // When another thread was faster, its answer stays: it may be of a later generation.
  site->compare_exchange_strong(known, resolved);
  errno = saved_errno;
  return resolved;
}

int SetVLogLevel(std::string_view pattern, int level) {
  int previous = kDefaultVLogLevel;
  {
    std::lock_guard<std::mutex> lock(Modules().mutex);
    std::vector<ModuleLevel>& levels = Modules().levels;
    bool known = false;
    for (ModuleLevel& module : levels) {
      const bool same = module.pattern == pattern;
      // The first entry that equals or covers the pattern gives the level to return, in the order
      // in which ResolveVLogSite searches.
      if (!known && (same || Matches(module.pattern, pattern))) {
        previous = module.level;
        known = true;
      }
      if (same) module.level = level;
    }
    if (!known) levels.insert(levels.begin(), {std::string(pattern), level});
    // Raised under the lock and after the change, so whoever sees the new generation and then
    // takes the lock finds the new list.
    ++vlog_generation;
  }
  // Comes after the block because ResolveVLogSite takes the same mutex, which a thread must not
  // lock twice.
  static VLogSite site{kNewVLogSite};
  if (VLogIsOn(&site, 1, "base/vlog_is_on.cc")) {
    absl::raw_logging_internal::RawLog(absl::LogSeverity::kInfo, "vlog_is_on.cc", 205,
                                       "Set VLOG level for \"%.*s\" to %d",
                                       static_cast<int>(pattern.size()), pattern.data(), level);
  }
  return previous;
}

// For "a=1,b=2" the first turn sets "a" to 1, finds the comma at 3 and goes on at 4. An entry
// whose level is no number is passed over, and text without "=" ends the list.
void SetVLogLevels(const std::string& module_list) {
  size_t start = 0;
  while (true) {
    const size_t equals = module_list.find('=', start);
    if (equals == std::string::npos) return;
    int level;
    if (std::sscanf(module_list.c_str() + equals, "=%d", &level) == 1) {
      SetVLogLevel(std::string_view(module_list).substr(start, equals - start), level);
    }
    const size_t comma = module_list.find(',', equals);
    if (comma == std::string::npos) return;
    start = comma + 1;
  }
}

bool FatalInProgress() { return fatal_in_progress; }

bool LogEveryNSeconds(std::atomic<int64_t>* state, double seconds) {
  const int64_t now = CycleClockNow();
  int64_t silent_until = state->load();
  // Of several threads that find the time expired, one wins the exchange and logs. For the others
  // the failed exchange reloads `silent_until`, which now lies ahead and ends their loop. The weak
  // form may also fail without cause, and then the loop tries again.
  while (silent_until < now) {
    const auto next = static_cast<int64_t>(now + kCyclesPerSecond * seconds);
    if (state->compare_exchange_weak(silent_until, next)) return true;
  }
  return false;
}

std::string StackTrace() {
  std::string trace = "Stack trace:\n";
  // The 1 leaves StackTrace itself out, so the trace begins with its caller. Unlike the way to
  // stderr, this one allocates.
  DumpStackTrace(1, [&trace](const char* line) { trace += line; });
  return trace;
}

}  // namespace base_logging
