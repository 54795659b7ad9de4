/*
 * Puts the whole engine through long random use, in one function for each kind of round. Each
 * repeats until the round is over, draws its choices from the round's generator, and returns what
 * went wrong or an empty string. The rounds with a real engine expect the models of `MakeModels`
 * in `round->models`, while the user folder is theirs to wipe, fill or damage. The last kind forks
 * learners, kills them and checks that words reported as saved are still there for the next one.
 */
#include "testing/soak/rounds.h"

#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdint>
#include <filesystem>
#include <iostream>
#include <memory>
#include <optional>
#include <set>
#include <thread>
#include <vector>

#include "absl/strings/str_join.h"
#include "inputmethod/keyboard/decoder/crank/crank-dispatcher.h"
#include "testing/files.h"
#include "testing/guessing-session.h"
#include "testing/keyboard-client.h"
#include "testing/odd-requests.h"
#include "testing/random-typist.h"
#include "testing/soak/restless-host.h"
#include "testing/text-judge.h"

namespace fixtures {

using keyboard::decoder::crank::CrankDispatcher;

namespace {

// The typist is told of corrections exactly when the engine does not make them by itself.
TypistOptions RealTypist(bool corrects, Round* round) {
  TypistOptions options;
  options.languages = {"en", "fr"};
  options.words = WordsOfModels();
  options.params = RandomSettings(round->random());
  // Comes after the random settings so that it overrides what they chose.
  options.params.set_auto_correction(corrects);
  options.knows_corrections = !corrects;
  options.knows_gestures = false;
  return options;
}

// Cuts or changes one of the files in a folder, or puts another one in its place.
void DamageFile(const std::string& folder, std::mt19937* random) {
  std::vector<std::string> files;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
    // Empty files are left out, because a position inside the bytes is needed below.
    if (entry.is_regular_file() && entry.file_size() > 0) files.push_back(entry.path());
  }
  if (files.empty()) return;
  const std::string& path = files[(*random)() % files.size()];
  std::string bytes = ReadFile(path);
  // The first bytes say what the others mean.
  const size_t at = (*random)() % ((*random)() % 2 == 0 ? bytes.size() : bytes.size() / 100 + 1);
  switch ((*random)() % 5) {
    case 0:
      bytes.resize(at);
      break;
    case 1:
      // Takes out 1 to 16 bytes, or fewer at the end of the file.
      bytes.erase(at, 1 + (*random)() % 16);
      break;
    case 2:
      bytes = ReadFile(files[(*random)() % files.size()]);
      break;
    // Two cases in five flip a single bit, which leaves the size as it was.
    default:
      bytes[at] ^= 1 << (*random)() % 8;
  }
  WriteFile(path, bytes);
}

// Learns new words until it is killed, and writes those to `saved` that must be there afterwards.
[[noreturn]] void Learn(const Round& round, const std::set<std::string>& old_words, uint32_t seed,
                        int saved) {
  CrankDispatcher engine;
  auto params = UsualRuntimeParams();
  // Otherwise the made-up words below could be replaced by known ones before they are learnt.
  params.set_auto_correction(false);
  std::optional<DispatcherClient> client;
  const auto knows = [&](const std::string& word) {
    return !engine.GetLanguageModelsContainingTerms(word).empty();
  };
  // Starts over from what is on disk and ends the process if one of `words` is gone.
  const auto begin_session = [&](const std::set<std::string>& words) {
    engine.CreateOrResetDecoder(SessionParams({"en"}));
    client.emplace(&engine, params);
    client->LoadModel("en", round.models + "/plain");
    client->LoadUserHistory("en", round.user + "/history");
    for (const std::string& word : words) {
      if (knows(word)) continue;
      std::cerr << "lost " << word << std::endl;
      // Skips the exit handlers and buffers that the fork copied from the parent. The parent sees
      // an end without a signal and reports it.
      _exit(1);
    }
  };
  begin_session(old_words);
  // Writing past the file limit would otherwise kill the process; ignored, the signal leaves just
  // a failed write.
  std::signal(SIGXFSZ, SIG_IGN);
  std::mt19937 random(seed);
  std::set<std::string> words;
  while (true) {
    client->OpenField();
    for (int i = 0; i < 3; ++i) {
      std::string word = "q";  // no model has such words
      for (int k = 0; k < 7; ++k) word += "bcdfgjkpvwxz"[random() % 12];
      client->Type(word + " ");
      // Words the engine did not take up are left out, or they would count as lost later.
      if (knows(word)) words.insert(word);
    }
    // As on a disk that is full now and then: only the beginning of a file can be written.
    const rlimit room = {random() % 3 == 0 ? random() % 5000 : RLIM_INFINITY, RLIM_INFINITY};
    // Just the soft limit is lowered, so a later turn can raise it again. The pipe is not a file
    // with a size and is not affected.
    setrlimit(RLIMIT_FSIZE, &room);
    // Words not yet reported must also survive a new session that no explicit save came before.
    if (random() % 4 == 0) begin_session(words);
    // After a failed save the words stay in the set and are reported with the next one that works.
    if (!engine.FlushPersonalizedDataToDisk()) continue;
    const std::string lines = absl::StrJoin(words, "\n") + "\n";
    // Reported after the save, so whatever the parent reads is on disk, whenever the kill comes.
    // With no words this is a blank line, which the parent's reading skips.
    if (write(saved, lines.data(), lines.size()) < 0) _exit(1);
    words.clear();
  }
}

}  // namespace

std::string TypeAllLanguages(Round* round) {
  using Settings = keyboard::decoder::KeyboardRuntimeParams;
  const std::vector<std::string> languages = Languages();
  while (!round->IsOver()) {
    TypistOptions options;
    options.languages = {languages[round->random() % languages.size()]};
    options.params = RandomSettings(round->random());
    const bool has_latin_keys = options.languages[0] == "en" || options.languages[0] == "zh";
    // The second draw is made for these two languages alone, so later draws depend on the language
    // picked.
    if (has_latin_keys && round->random() % 4 == 0) {
      options.params.set_keyboard_mode(Settings::KEYBOARD_MODE_TRANSLITERATION);
    }
    std::string failure = TypeAtRandom(options, MakeGuessingSession, round->random(), /*runs=*/1,
                                       /*run_length=*/100);
    if (!failure.empty()) return failure;
  }
  return "";
}

std::string TypeWatchedText(Round* round) {
  while (!round->IsOver()) {
    // Declared out here because both callbacks use it: `begin` fills it, and `change_session`
    // needs it filled.
    std::unique_ptr<RestlessHost> host;
    TypistOptions options = RealTypist(round->random() % 2 == 0, round);
    options.change_session = [&](uint32_t seed) { return host->DoSomething(seed); };
    // Drawn outside `begin`, so each call of it starts the same session.
    const uint32_t seed = round->random();
    const auto begin = [&](const TypistOptions&) {
      std::filesystem::remove_all(round->user);
      auto engine = std::make_unique<CrankDispatcher>();
      // The host keeps a reference to the engine, whose ownership goes to the caller, so it must
      // not act once that engine is gone.
      host = std::make_unique<RestlessHost>(round->models, round->user, engine.get());
      host->BeginSession(seed);
      return engine;
    };
    std::string failure =
        TypeAtRandom(options, begin, round->random(), /*runs=*/1, /*run_length=*/100);
    if (!failure.empty()) return failure;
  }
  return "";
}

// Two typists and two hosts share one engine. The result is empty in any case; trouble shows as a
// crash or as threads that do not end.
std::string TypeInThreads(Round* round) {
  CrankDispatcher engine;
  const RestlessHost host(round->models, round->user, &engine);
  host.BeginSession(round->random());
  std::vector<std::thread> threads;
  for (int i = 0; i < 2; ++i) {
    // Options and seed are drawn here, before the thread runs, so the round's generator is used by
    // one thread alone.
    threads.emplace_back([&, options = RealTypist(true, round), seed = round->random()] {
      std::mt19937 random(seed);
      while (!round->IsOver()) {
        TypeBesideOthers(options, random(), /*num_steps=*/100, &engine);
      }
    });
    threads.emplace_back([&, seed = round->random()] {
      std::mt19937 random(seed);
      while (!round->IsOver()) {
        host.DoSomething(random());
        if (random() % 10 == 0) SendOddRequests(10, random(), &engine);
        std::this_thread::sleep_for(std::chrono::milliseconds(random() % 100));
      }
    });
  }
  // The threads refer to the engine and the host, which are destroyed on return.
  for (std::thread& thread : threads) thread.join();
  return "";
}

std::string DamageAndType(Round* round) {
  const std::string damaged = round->user + ".damaged";
  while (!round->IsOver()) {
    std::filesystem::remove_all(damaged);
    std::filesystem::copy(round->models, damaged, std::filesystem::copy_options::recursive);
    DamageFile(damaged, &round->random);
    // The intact models come second, with the user folder that the session on damaged ones has
    // left behind.
    for (const std::string& models : {damaged, round->models}) {
      const auto begin = [&](const TypistOptions&) {
        auto engine = std::make_unique<CrankDispatcher>();
        RestlessHost(models, round->user, engine.get()).BeginSession(round->random());
        return engine;
      };
      const std::string failure = TypeAtRandom(RealTypist(false, round), begin, round->random(),
                                               /*runs=*/1, /*run_length=*/30);
      if (!failure.empty()) return failure;
    }
    CrankDispatcher engine;
    RestlessHost(round->models, round->user, &engine).BeginSession(round->random());
    SendOddRequests(100, round->random(), &engine);
    engine.FlushPersonalizedDataToDisk();
    // The models are copied afresh each turn, but the user folder is not wiped, so damage to it
    // can add up.
    DamageFile(round->user, &round->random);
  }
  return "";
}

std::string KillLearners(Round* round) {
  std::filesystem::create_directories(round->user);
  // All words reported by any learner so far; each new learner has to know them from the start.
  std::set<std::string> words;
  while (!round->IsOver()) {
    const uint32_t seed = round->random();
    int ends[2];
    if (pipe(ends) != 0) return "no pipe";
    const pid_t learner = fork();
    if (learner == 0) Learn(*round, words, seed, ends[1]);
    // While the parent held this end open, reading would not come to an end after the learner's
    // death.
    close(ends[1]);
    FILE* const saved = fdopen(ends[0], "r");
    const auto read_word = [&] {
      // The words have eight letters, so they fit with room to spare.
      char word[20];
      return std::fscanf(saved, "%19s", word) == 1 && (words.insert(word), true);
    };
    // Some are killed while they still begin.
    for (int count = round->random() % 20; count > 0 && read_word();) --count;
    std::this_thread::sleep_for(std::chrono::milliseconds(round->random() % 100));
    // This signal cannot be caught, so the learner has no chance to save. What it had written to
    // the pipe can still be read.
    kill(learner, SIGKILL);
    while (read_word()) continue;
    std::fclose(saved);
    int status;
    waitpid(learner, &status, 0);
    if (!WIFSIGNALED(status) || WTERMSIG(status) != SIGKILL) return "a learner ended by itself";
  }
  // A round in which no word was saved has checked nothing, so it counts as failed.
  return words.empty() ? "nothing was learnt" : "";
}

}  // namespace fixtures
