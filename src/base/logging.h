#ifndef BASE_LOGGING_H_
#define BASE_LOGGING_H_

#include <atomic>
#include <cstdint>
#include <memory>
#include <ostream>
#include <sstream>
#include <string>
#include <string_view>

// LOG(INFO) << ..., CHECK(condition) << ..., CHECK_EQ(a, b) << ..., VLOG(2) << ...
//
// Everything goes to the system log and, with a prefix, to standard error. FATAL and failed CHECKs
// end the process. A keyboard sees passwords: no typed text below FATAL, except in VLOG lines.

namespace base_logging {

constexpr int INFO = 0;
constexpr int WARNING = 1;
constexpr int ERROR = 2;
constexpr int FATAL = 3;

// One message, written when its statement ends. Leaves errno as it was.
class LogMessage {
 public:
  LogMessage(const char* file, int line, int severity = INFO);
  ~LogMessage();
  LogMessage(const LogMessage&) = delete;
  LogMessage& operator=(const LogMessage&) = delete;

  std::ostream& stream() { return stream_; }
  LogMessage& SetVerbosity(int level);
  LogMessage& AppendCheckFailure(std::string_view condition);

 protected:
  void Flush();

  bool quiet_ = false;

 private:
  const int saved_errno_;
  const int64_t microseconds_;  // since the epoch
  const char* const file_;
  const int line_;
  const int severity_;
  int verbosity_ = -1;
  bool flushed_ = false;
  std::ostringstream stream_;
};

// Ends the process with a stack trace.
class FatalLogMessage : public LogMessage {
 public:
  FatalLogMessage(const char* file, int line) : LogMessage(file, line, FATAL) {}
  FatalLogMessage(const char* file, int line, std::string_view failed_check);
  [[noreturn]] ~FatalLogMessage();
};

// Ends the process with status 1 and without a stack trace.
class QuietFatalLogMessage : public LogMessage {
 public:
  QuietFatalLogMessage(const char* file, int line);
  [[noreturn]] ~QuietFatalLogMessage();
};

struct Voidify {
  void operator&(std::ostream&) const {}
};

template <typename T>
void PrintOperand(std::ostream& stream, const T& value) {
  stream << value;
}
inline void PrintOperand(std::ostream& stream, std::nullptr_t) { stream << "nullptr"; }
template <typename T>
void PrintOperand(std::ostream& stream, T* const& value) {
  if (value == nullptr) {
    stream << "nullptr";
  } else {
    stream << value;
  }
}
void PrintOperand(std::ostream& stream, unsigned char value);

// The text of a failed comparison: "a == b (1 vs. 2)".
template <typename A, typename B>
std::unique_ptr<std::string> ComparisonText(const char* expression, const A& a, const B& b) {
  std::ostringstream text;
  text << expression << " (";
  PrintOperand(text, a);
  text << " vs. ";
  PrintOperand(text, b);
  text << ")";
  return std::make_unique<std::string>(text.str());
}

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wsign-compare"
#define BASE_LOGGING_COMPARISON(name, op)                                                    \
  template <typename A, typename B>                                                          \
  std::unique_ptr<std::string> Check##name(const A& a, const B& b, const char* expression) { \
    if (__builtin_expect(static_cast<bool>(a op b), 1)) return nullptr;                      \
    return ComparisonText(expression, a, b);                                                 \
  }
BASE_LOGGING_COMPARISON(EQ, ==)
BASE_LOGGING_COMPARISON(NE, !=)
BASE_LOGGING_COMPARISON(LT, <)
BASE_LOGGING_COMPARISON(LE, <=)
BASE_LOGGING_COMPARISON(GT, >)
BASE_LOGGING_COMPARISON(GE, >=)
#undef BASE_LOGGING_COMPARISON
#pragma GCC diagnostic pop

[[noreturn]] void FailNotNull(const char* file, int line, const char* expression);

template <typename T>
T&& CheckNotNull(const char* file, int line, const char* expression, T&& pointer) {
  if (pointer == nullptr) FailNotNull(file, line, expression);
  return std::forward<T>(pointer);
}

// What one VLOG statement remembers: the level of its file (upper half; kNoVLogLevel when none is
// set) and the generation of levels in which it was looked up (lower half).
using VLogSite = std::atomic<uint32_t>;
constexpr uint32_t kNewVLogSite = 0x80000000u;
constexpr int kNoVLogLevel = -32768;
constexpr int kDefaultVLogLevel = 0;  // of files without a level of their own
extern std::atomic<uint32_t> vlog_generation;

inline int SiteVLogLevel(uint32_t site) {
  const int level = static_cast<int16_t>(site >> 16);
  return level == kNoVLogLevel ? kDefaultVLogLevel : level;
}

uint32_t ResolveVLogSite(VLogSite* site, const char* file);

inline bool VLogIsOn(VLogSite* site, int level, const char* file) {
  uint32_t known = site->load(std::memory_order_acquire);
  if (static_cast<uint16_t>(known) !=
      static_cast<uint16_t>(vlog_generation.load(std::memory_order_acquire))) {
    known = ResolveVLogSite(site, file);
  }
  return SiteVLogLevel(known) >= level;
}

// Sets the level of the files whose name without extension ("logging", also for "logging-inl.h")
// matches a glob of '*' and '?'; a glob with a '/' is matched against the whole path. The latest
// glob that matches counts. Returns the level that held for `pattern`.
int SetVLogLevel(std::string_view pattern, int level);

// Sets the levels of a list like "decoder=2,*/fst/*=1".
void SetVLogLevels(const std::string& module_list);

// True from the first FATAL message on.
bool FatalInProgress();

// True at most once a period for one statement, whose state starts at 0.
bool LogEveryNSeconds(std::atomic<int64_t>* state, double seconds);

// The current call stack, "Stack trace:\n" and a line for each frame.
std::string StackTrace();

}  // namespace base_logging

#define BASE_LOGGING_MESSAGE_INFO \
  ::base_logging::LogMessage(__FILE__, __LINE__, ::base_logging::INFO)
#define BASE_LOGGING_MESSAGE_WARNING \
  ::base_logging::LogMessage(__FILE__, __LINE__, ::base_logging::WARNING)
#define BASE_LOGGING_MESSAGE_ERROR \
  ::base_logging::LogMessage(__FILE__, __LINE__, ::base_logging::ERROR)
#define BASE_LOGGING_MESSAGE_FATAL ::base_logging::FatalLogMessage(__FILE__, __LINE__)
#define BASE_LOGGING_MESSAGE_QFATAL ::base_logging::QuietFatalLogMessage(__FILE__, __LINE__)

// An expression of type std::ostream&.
#define LOG(severity) BASE_LOGGING_MESSAGE_##severity.stream()

#define LOG_EVERY_N_SEC(severity, seconds)                   \
  !([](double period) {                                      \
    static std::atomic<int64_t> state{0};                    \
    return ::base_logging::LogEveryNSeconds(&state, period); \
  }(seconds))                                                \
      ? (void)0                                              \
      : ::base_logging::Voidify() & LOG(severity)

#define VLOG_IS_ON(level)                                               \
  ([](int wanted) {                                                     \
    static ::base_logging::VLogSite site{::base_logging::kNewVLogSite}; \
    return ::base_logging::VLogIsOn(&site, wanted, __FILE__);           \
  }(level))
#define VLOG(level)  \
  !VLOG_IS_ON(level) \
      ? (void)0      \
      : ::base_logging::Voidify() & BASE_LOGGING_MESSAGE_INFO.SetVerbosity(level).stream()

#define CHECK(condition)                            \
  __builtin_expect(static_cast<bool>(condition), 1) \
      ? (void)0                                     \
      : ::base_logging::Voidify() &                 \
            ::base_logging::FatalLogMessage(__FILE__, __LINE__, #condition).stream()

#define BASE_LOGGING_CHECK_OP(name, op, a, b)                                           \
  while (auto failed_check_ = ::base_logging::Check##name((a), (b), #a " " #op " " #b)) \
  ::base_logging::FatalLogMessage(__FILE__, __LINE__, *failed_check_).stream()
#define CHECK_EQ(a, b) BASE_LOGGING_CHECK_OP(EQ, ==, a, b)
#define CHECK_NE(a, b) BASE_LOGGING_CHECK_OP(NE, !=, a, b)
#define CHECK_LT(a, b) BASE_LOGGING_CHECK_OP(LT, <, a, b)
#define CHECK_LE(a, b) BASE_LOGGING_CHECK_OP(LE, <=, a, b)
#define CHECK_GT(a, b) BASE_LOGGING_CHECK_OP(GT, >, a, b)
#define CHECK_GE(a, b) BASE_LOGGING_CHECK_OP(GE, >=, a, b)
#define CHECK_NOTNULL(pointer) ::base_logging::CheckNotNull(__FILE__, __LINE__, #pointer, (pointer))

#ifdef NDEBUG
#define DCHECK(condition) \
  while (false) CHECK(condition)
#define DCHECK_EQ(a, b) \
  while (false) CHECK_EQ(a, b)
#define DCHECK_NE(a, b) \
  while (false) CHECK_NE(a, b)
#define DCHECK_LT(a, b) \
  while (false) CHECK_LT(a, b)
#define DCHECK_LE(a, b) \
  while (false) CHECK_LE(a, b)
#define DCHECK_GT(a, b) \
  while (false) CHECK_GT(a, b)
#define DCHECK_GE(a, b) \
  while (false) CHECK_GE(a, b)
#else
#define DCHECK(condition) CHECK(condition)
#define DCHECK_EQ(a, b) CHECK_EQ(a, b)
#define DCHECK_NE(a, b) CHECK_NE(a, b)
#define DCHECK_LT(a, b) CHECK_LT(a, b)
#define DCHECK_LE(a, b) CHECK_LE(a, b)
#define DCHECK_GT(a, b) CHECK_GT(a, b)
#define DCHECK_GE(a, b) CHECK_GE(a, b)
#endif

#endif  // BASE_LOGGING_H_
