// Types on the whole keyboard at random for as long as one likes, while all that a host can do goes
// on around it. Each round is a process of its own, so that one that dies ends no other.
#include <fcntl.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <iostream>
#include <string>
#include <string_view>

#include "absl/synchronization/mutex.h"
#include "testing/soak/restless-host.h"
#include "testing/soak/rounds.h"

namespace {

using fixtures::Round;
using Clock = std::chrono::steady_clock;
using std::chrono::seconds;

constexpr char kUsage[] =
    "usage: soak FOLDER [SECONDS [FIRST_ROUND [KIND]]]\n"
    "\n"
    "FOLDER  where models, the user's words and the logs of failed rounds go\n"
    "KIND    only rounds of this kind: languages, text, threads, damage or kills\n";

constexpr struct {
  std::string_view name;
  std::string (*run)(Round*);
} kKinds[] = {{"languages", fixtures::TypeAllLanguages},
              {"text", fixtures::TypeWatchedText},
              {"threads", fixtures::TypeInThreads},
              {"damage", fixtures::DamageAndType},
              {"kills", fixtures::KillLearners}};

constexpr seconds kLongestRound(20);
constexpr int kPatience = 300;  // in seconds, for a round that does not come to its end

// Runs in the child process. What the round and the libraries write to stderr lands in the log,
// and the result becomes the exit status: 0 only when the round returned an empty text.
int RunAlone(std::string (*run)(Round*), Round round, const std::string& log) {
  if (std::freopen(log.c_str(), "w", stderr) == nullptr) return 1;
  // Nobody handles SIGALRM here, so a round that hangs is killed after 20 + 300 seconds, and the
  // parent counts it as failed.
  alarm(kLongestRound.count() + kPatience);
  absl::SetMutexDeadlockDetectionMode(absl::OnDeadlockCycle::kAbort);
  const std::string failure = run(&round);
  std::cerr << failure << std::endl;
  return failure.empty() ? 0 : 1;
}

}  // namespace

int main(int argc, char** argv) {
  const seconds time(argc > 2 ? std::atoi(argv[2]) : 100);
  int number = argc > 3 ? std::atoi(argv[3]) : 0;
  const std::string_view only_kind = argc > 4 ? argv[4] : "";
  const bool knows_kind = std::any_of(std::begin(kKinds), std::end(kKinds),
                                      [&](const auto& kind) { return kind.name == only_kind; });
  // atoi makes 0 of what is no number, so such a SECONDS is refused here, while such a FIRST_ROUND
  // means round 0.
  if (argc < 2 || argc > 5 || time.count() < 1 || number < 0 || (argc > 4 && !knows_kind)) {
    std::cerr << kUsage;
    return 2;
  }
  const std::string folder = argv[1];
  fixtures::MakeModels(folder + "/models");

  // Also a short run has rounds of all kinds.
  const seconds length =
      std::clamp(argc > 4 ? time : time / int{std::size(kKinds)}, seconds(1), kLongestRound);
  int failures = 0;
  // The time is checked between rounds alone, so the last one may run past it.
  for (const auto end = Clock::now() + time; Clock::now() < end; ++number) {
    // Without a KIND the number chooses: round 7 is 7 % 5 = 2, threads. With one, the number is
    // only the seed.
    const auto& kind = *std::find_if(std::begin(kKinds), std::end(kKinds), [&](const auto& kind) {
      return only_kind.empty() ? &kind == &kKinds[number % std::size(kKinds)]
                               : kind.name == only_kind;
    });
    Round round;
    round.models = folder + "/models";
    round.user = folder + "/user";
    round.random.seed(number);
    round.end = Clock::now() + length;
    // No round starts with words that an earlier one has taught.
    std::filesystem::remove_all(round.user);
    const std::string log = folder + "/round-" + std::to_string(number) + ".log";
    // Without the flush before fork(), the child would inherit the buffered text and print it
    // again when it exits.
    std::cout << "round " << number << ", " << kind.name << ": " << std::flush;
    const pid_t process = fork();
    // The child must exit here, or it would go on with the loop and start rounds itself.
    if (process == 0) std::exit(RunAlone(kind.run, round, log));
    int status = 0;
    rusage usage = {};
    // Unlike getrusage() for all children, this gives the peak memory of this round alone, in
    // kilobytes on Linux.
    wait4(process, &status, 0, &usage);
    const long megabytes = usage.ru_maxrss / 1024;
    // A child killed by a signal has a status other than 0, too.
    if (status == 0) {
      std::filesystem::remove(log);
      std::cout << "fine, " << megabytes << " MB" << std::endl;
      continue;
    }
    ++failures;
    // With a KIND the time isn't divided, so the printed length gives a round as long as this one.
    std::cout << "FAILED, " << megabytes << " MB; see " << log << "; again: soak " << folder << " "
              << length.count() << " " << number << " " << kind.name << std::endl;
  }
  return failures > 0 ? 1 : 0;
}
