#ifndef TESTING_SOAK_ROUNDS_H_
#define TESTING_SOAK_ROUNDS_H_

#include <chrono>
#include <random>
#include <string>

namespace fixtures {

// What a round needs: a folder with the models of `MakeModels`, one for what the user teaches the
// keyboard, and when to end.
struct Round {
  std::string models;
  std::string user;
  std::mt19937 random;
  std::chrono::steady_clock::time_point end;

  bool IsOver() const { return std::chrono::steady_clock::now() >= end; }
};

// Each returns what went wrong, or nothing.

// One user without a model, whose text is watched to the letter.
std::string TypeAllLanguages(Round* round);
// One user, whose text is watched while the host does what it likes.
std::string TypeWatchedText(Round* round);
// Two users and two hosts at once: for the sanitizers, and for whoever waits for somebody who
// waits.
std::string TypeInThreads(Round* round);
// Models, the user's words and requests are damaged. The text stays whole all the same, and who
// comes later is served as ever.
std::string DamageAndType(Round* round);
// Kills a keyboard that learns. The next one knows each word that was saved.
std::string KillLearners(Round* round);

}  // namespace fixtures

#endif  // TESTING_SOAK_ROUNDS_H_
