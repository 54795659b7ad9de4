#include "inputmethod/keyboard/decoder/runtime5/crash/crash-handler.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <cstring>
#include <ctime>
#include <iterator>
#include <string>

#include "absl/base/internal/raw_logging.h"
#include "base/logging.h"

// The commonest crash is a damaged heap: the C library aborts while it holds the heap's lock. From
// the signal on, nothing here may allocate or wait for a lock, or the keyboard hangs.

namespace keyboard {
namespace decoder {
namespace crash {
namespace {

constexpr int kSignals[] = {SIGSEGV, SIGABRT, SIGFPE, SIGILL, SIGBUS, SIGTRAP};
constexpr int kNumNatives = 57;
constexpr size_t kStackSize = 16384;

std::atomic<int> running[kNumNatives];  // several threads may be in one native
std::atomic<int32_t> last_argument{0};

char record_path[PATH_MAX];
struct sigaction earlier_actions[std::size(kSignals)];  // those of the Java machine, usually
alignas(16) char signal_stack[kStackSize];

// What became of the first crash. Others wait until its record is written.
enum CrashState { NO_CRASH, BEING_WRITTEN, WRITTEN };
std::atomic<CrashState> crash_state{NO_CRASH};

// The fields of a CrashInfo, as protocol buffers write them.
class Record {
 public:
  void Add(int field, int64_t value) {
    AddVarint(field << 3);
    AddVarint(value);
  }
  bool Write(int file) const {
    for (size_t done = 0; done < size_;) {
      const ssize_t written = write(file, bytes_ + done, size_ - done);
      if (written < 0 && errno == EINTR) continue;
      if (written <= 0) return false;
      done += written;
    }
    return true;
  }

 private:
  void AddVarint(uint64_t value) {
    for (; value >= 0x80; value >>= 7) bytes_[size_++] = static_cast<char>(value | 0x80);
    bytes_[size_++] = static_cast<char>(value);
  }

  char bytes_[2 * kNumNatives + 4 * 11];  // an id takes 2 bytes, any other field up to 11
  size_t size_ = 0;
};

int CrashKind(int signal) { return signal == SIGABRT ? 3 : signal == SIGSEGV ? 2 : 1; }

void WriteRecord(int signal) {
  Record record;
  record.Add(1, CrashKind(signal));
  record.Add(2, signal);
  for (int id = 0; id < kNumNatives; ++id) {
    if (running[id] > 0) record.Add(3, id);
  }
  record.Add(4, last_argument);
  record.Add(5, time(nullptr));

  const int file = open(record_path, O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600);
  const bool written = file >= 0 && record.Write(file);
  if (file >= 0) close(file);
  ABSL_RAW_LOG(ERROR, "Tapnik has crashed %d", signal);
  if (file < 0) {
    ABSL_RAW_LOG(ERROR, "Cannot open fd for %s", record_path);
  } else if (!written) {
    ABSL_RAW_LOG(ERROR, "Cannot write header to %s", record_path);
  }
}

// Past all who stand between a process and its signals.
void SetDefaultAction(int signal) {
  const struct {
    void (*handler)(int);
    unsigned long flags;  // NOLINT: the kernel's type
    void (*restorer)();
    uint32_t mask[2];  // 64 bits, which 32-bit processors would align otherwise
  } action = {SIG_DFL, SA_RESTART, nullptr, {}};
  syscall(SYS_rt_sigaction, signal, &action, nullptr, sizeof(action.mask));
}

void RestoreActions() {
  for (size_t i = 0; i < std::size(kSignals); ++i) {
    if (sigaction(kSignals[i], &earlier_actions[i], nullptr) != 0) SetDefaultAction(kSignals[i]);
  }
}

// False when the earlier action was no handler.
bool PassOn(int signal, siginfo_t* info, void* context) {
  const size_t i = std::find(std::begin(kSignals), std::end(kSignals), signal) - kSignals;
  const struct sigaction& earlier = earlier_actions[i];
  if ((earlier.sa_flags & SA_SIGINFO) != 0) {
    earlier.sa_sigaction(signal, info, context);
    return true;
  }
  if (earlier.sa_handler == SIG_DFL || earlier.sa_handler == SIG_IGN) return false;
  earlier.sa_handler(signal);
  return true;
}

void HandleSignal(int signal, siginfo_t* info, void* context);

bool Install(int signal, const sigset_t& blocked) {
  struct sigaction action = {};
  action.sa_sigaction = HandleSignal;
  action.sa_flags = SA_SIGINFO | SA_ONSTACK;
  action.sa_mask = blocked;
  return sigaction(signal, &action, nullptr) == 0;
}

// Someone has taken our place and handed the signal on to us. True when the signal is to come
// again.
bool TakePlaceBack(int signal) {
  struct sigaction current;
  if (sigaction(signal, nullptr, &current) != 0 || (current.sa_flags & SA_SIGINFO) != 0) {
    return false;
  }
  sigset_t blocked;
  sigemptyset(&blocked);
  sigaddset(&blocked, signal);
  if (!Install(signal, blocked)) SetDefaultAction(signal);
  return true;
}

void ReportCrash(int signal) {
  CrashState state = NO_CRASH;
  if (crash_state.compare_exchange_strong(state, BEING_WRITTEN)) {
    WriteRecord(signal);
    RestoreActions();
    crash_state = WRITTEN;
  }
  while (crash_state != WRITTEN) {
    const timespec moment = {0, 1'000'000};
    nanosleep(&moment, nullptr);
  }
}

void HandleSignal(int signal, siginfo_t* info, void* context) {
  const int saved_errno = errno;
  if (!ThreadHasCrashMark() && PassOn(signal, info, context)) {
    errno = saved_errno;
    return;
  }
  if (crash_state == NO_CRASH && TakePlaceBack(signal)) return;
  ReportCrash(signal);
  // After a fault the instruction runs again, and the earlier action takes the signal. Others must
  // be sent again.
  if (signal != SIGABRT && info->si_code > 0) return;
  if (syscall(SYS_tgkill, getpid(), syscall(SYS_gettid), signal) != 0) _exit(1);
}

// Without a stack of its own, the handler could not run after an endless recursion.
void SetSignalStack() {
  stack_t current = {};
  if (sigaltstack(nullptr, &current) == 0 && (current.ss_flags & SS_DISABLE) == 0 &&
      current.ss_size >= kStackSize) {
    return;
  }
  stack_t ours = {};
  ours.ss_sp = signal_stack;
  ours.ss_size = kStackSize;
  sigaltstack(&ours, nullptr);
}

bool InstallOnce(std::string_view directory) {
  const std::string path = std::string(directory) + "/crash_info";
  if (path.size() >= sizeof(record_path)) {
    LOG(ERROR) << "The path of the crash record is too long";
    return false;
  }
  memcpy(record_path, path.c_str(), path.size() + 1);
  SetSignalStack();
  sigset_t blocked;
  sigemptyset(&blocked);
  for (size_t i = 0; i < std::size(kSignals); ++i) {
    if (sigaction(kSignals[i], nullptr, &earlier_actions[i]) != 0) return false;
    sigaddset(&blocked, kSignals[i]);
  }
  for (const int signal : kSignals) Install(signal, blocked);
  return true;
}

}  // namespace

void InstallCrashHandler(std::string_view directory) {
  static const bool installed = InstallOnce(directory);
  static_cast<void>(installed);
}

NativeCaller::NativeCaller(int id, int32_t argument) : id_(id), argument_(argument) {
  CHECK_LT(id, kNumNatives);
  ++running[id];
  last_argument = argument;
}

void NativeCaller::SetArgument(int32_t argument) {
  argument_ = argument;
  last_argument = argument;
}

NativeCaller::~NativeCaller() {
  int32_t ours = argument_;
  last_argument.compare_exchange_strong(ours, 0);
  --running[id_];
}

}  // namespace crash
}  // namespace decoder
}  // namespace keyboard
