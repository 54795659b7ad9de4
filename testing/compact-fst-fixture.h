/*
 * Builds a random n-gram model as an FST, turns FSTs into file bytes and back, and checks what was
 * read. `FileOf` yields the bytes that `MapFst` and `ExpectDamageIsHarmless` take; the mapped FST
 * can then go to the matcher check or be walked beside its source. Random numbers start from a
 * fixed seed, so a failure comes back on the next run. The ASSERT macros leave only the helper
 * they stand in, so a caller goes on after a failed one.
 */
#ifndef TESTING_COMPACT_FST_FIXTURE_H_
#define TESTING_COMPACT_FST_FIXTURE_H_

#include <fst/fstlib.h>
#include <gtest/gtest.h>

#include <cmath>
#include <fstream>
#include <map>
#include <memory>
#include <random>
#include <sstream>
#include <string>
#include <utility>
#include <vector>

#include "testing/files.h"

namespace fixtures {

inline constexpr int kNumWords = 60;

// A trigram model over the labels 1 to 60 without 7; labels from 41 on are unigrams only.
inline fst::StdVectorFst RandomTrigramModel(bool has_final_weights) {
  using fst::StdArc;
  std::mt19937 random(1);
  // Costs go from 0 to 9.99 in steps of 0.01: a draw of 1234 gives 234 / 100 = 2.34.
  const auto cost = [&random] { return random() % 1000 / 100.0f; };
  // Maps a history of words, oldest first, to its state. A new state takes the size of the map as
  // its number, and a duplicate history keeps its old one, so the numbers have no gaps.
  std::map<std::vector<int>, int> contexts = {{{}, 0}, {{0}, 1}};  // {0}: the start
  for (int i = 0; i < 150; ++i) {
    std::vector<int> context = {1 + static_cast<int>(random() % 40)};
    if (context[0] == 7) continue;
    contexts.emplace(context, contexts.size());
    const int second = context[0];
    context[0] = 1 + random() % 40;
    // The one-word context is already in the map here, so a two-word context can count on finding
    // the one it backs off to.
    if (i % 3 == 0 || context[0] == 7) continue;
    context.push_back(second);
    contexts.emplace(context, contexts.size());
  }
  fst::StdVectorFst model;
  model.AddStates(contexts.size());
  model.SetStart(1);
  // The predictions of a state must include the contexts that begin with its own.
  std::map<int, std::map<int, StdArc>> arcs;
  // Drops the oldest words until a known context is left: after {3, 5} the word 9 tries {3, 5, 9},
  // {5, 9}, {9} and then {}, which is in the map, so the loop ends.
  const auto next_state = [&contexts](std::vector<int> history, int word) {
    for (history.push_back(word); contexts.count(history) == 0;) history.erase(history.begin());
    return contexts.at(history);
  };
  for (const auto& [context, state] : contexts) {
    // State 2 is the first one-word context; with final weights its infinite cost makes it the one
    // state that is not final. Without them no cost is drawn here, so the two settings also differ
    // in their other costs.
    model.SetFinal(state, has_final_weights && state != 2 ? cost()
                          : has_final_weights             ? INFINITY
                                                          : 0);
    if (!context.empty()) {
      const std::vector<int> shorter(context.begin() + 1, context.end());
      arcs[state][0] = StdArc(0, 0, cost(), contexts.at(shorter));
    }
    // The eight draws may repeat a word, which overwrites the earlier arc, or hit 7, so these
    // states can get fewer than eight words from here.
    const int num_words = context.empty() ? kNumWords : 8;
    for (int i = 1; i <= num_words; ++i) {
      const int word = context.empty() ? i : 1 + random() % 40;
      if (word == 7) continue;
      arcs[state][word] = StdArc(word, word, cost(), next_state(context, word));
    }
    // Gives this state an arc from the context of its first word, which might not have drawn the
    // second. An arc drawn before for that word leads to the same state, so only its cost changes.
    if (context.size() == 2) {
      const std::vector<int> first = {context[0]};
      if (contexts.count(first) == 0) continue;
      arcs[contexts.at(first)][context[1]] = StdArc(context[1], context[1], cost(), state);
    }
  }
  // The maps give one arc for each label, in rising order with the back-off arc 0 first, which is
  // the order `ExpectMatcherFindsArcs` walks in.
  for (const auto& [state, by_label] : arcs) {
    for (const auto& [label, arc] : by_label) model.AddArc(state, arc);
  }
  // Removes states that the start cannot reach, which may renumber the others, so the numbers in
  // `contexts` no longer hold.
  fst::Connect(&model);
  return model;
}

inline std::string FileOf(const fst::StdFst& fst) {
  std::ostringstream stream;
  EXPECT_TRUE(fst.Write(stream, fst::FstWriteOptions("test", true, true, true, /*align=*/true)));
  return stream.str();
}

// Reads a file by the type that its header names, in place.
inline std::unique_ptr<fst::StdFst> MapFst(const std::string& file) {
  const TemporaryDirectory directory;  // what is mapped outlives it
  const std::string path = directory.path() + "/compact.fst";
  // The unnamed stream closes at the end of this statement, so the bytes are in the file before it
  // is opened for reading.
  std::ofstream(path, std::ios::binary) << file;
  std::ifstream stream(path, std::ios::binary);
  // Mapping opens the file again by this name, so it must be the real path and not just a label
  // for messages.
  fst::FstReadOptions options(path);
  options.mode = fst::FstReadOptions::MAP;
  return std::unique_ptr<fst::StdFst>(fst::StdFst::Read(stream, options));
}

inline bool SameArc(const fst::StdArc& a, const fst::StdArc& b) {
  return a.ilabel == b.ilabel && a.olabel == b.olabel && a.weight == b.weight &&
         a.nextstate == b.nextstate;
}

// The arcs of each state, as the iterator gives them, must be what the matcher finds for their
// labels, and the only ones.
inline void ExpectMatcherFindsArcs(const fst::StdFst& fst, int max_label) {
  const std::unique_ptr<fst::MatcherBase<fst::StdArc>> matcher(fst.InitMatcher(fst::MATCH_INPUT));
  for (fst::StateIterator<fst::StdFst> states(fst); !states.Done(); states.Next()) {
    const int s = states.Value();
    matcher->SetState(s);
    fst::ArcIterator<fst::StdFst> arcs(fst, s);
    size_t num_epsilons = 0;
    // Labels and arcs advance together: with arcs 3 and 5, labels 1, 2 and 4 must not be found. A
    // second arc with the same label, one out of order or one above `max_label` would hold the
    // iterator back and fail the check after the loop.
    for (int label = 0; label <= max_label; ++label) {
      // Asking for 0 would also give the implicit self-loop; `kNoLabel` asks for the real epsilon
      // arcs alone.
      const bool found = matcher->Find(label == 0 ? fst::kNoLabel : label);
      if (arcs.Done() || arcs.Value().ilabel != label) {
        ASSERT_FALSE(found) << s << " " << label;
        continue;
      }
      const fst::StdArc arc = arcs.Value();
      num_epsilons += label == 0;
      arcs.Next();
      // An arc that nothing can pass may be listed and not found.
      ASSERT_TRUE(found || arc.weight == fst::StdArc::Weight::Zero()) << s << " " << label;
      if (!found) continue;
      ASSERT_TRUE(SameArc(matcher->Value(), arc)) << s << " " << label;
      matcher->Next();
      ASSERT_TRUE(matcher->Done());
    }
    ASSERT_TRUE(arcs.Done()) << s;
    ASSERT_EQ(arcs.Position(), fst.NumArcs(s));
    ASSERT_EQ(num_epsilons, fst.NumInputEpsilons(s));

    // Label 0 first matches the implicit self-loop, with weight 0 (One) and `kNoLabel` as input,
    // and then the real epsilon arcs if there are some.
    ASSERT_TRUE(matcher->Find(0));
    ASSERT_TRUE(SameArc(matcher->Value(), {fst::kNoLabel, 0, 0, s}));
    matcher->Next();
    ASSERT_EQ(matcher->Done(), num_epsilons == 0);
    ASSERT_FALSE(matcher->Find(-2));
    ASSERT_FALSE(matcher->Find(max_label + 1));
  }
}

// Follows the arcs of a deterministic FST and of what was made from it together.
inline void ExpectSameGraph(const fst::StdFst& expected, const fst::StdFst& actual,
                            float tolerance) {
  // Equality comes first because two infinite weights differ by NaN, which is within no tolerance.
  const auto near = [tolerance](fst::StdArc::Weight a, fst::StdArc::Weight b) {
    return a == b || std::abs(a.Value() - b.Value()) <= tolerance;
  };
  std::map<int, int> states = {{expected.Start(), actual.Start()}};
  std::vector<int> queue = {expected.Start()};
  while (!queue.empty()) {
    const int s = queue.back(), t = states[s];
    queue.pop_back();
    ASSERT_TRUE(near(expected.Final(s), actual.Final(t))) << s;
    // Equal counts let the loop below advance both iterators while testing only one for its end.
    ASSERT_EQ(expected.NumArcs(s), actual.NumArcs(t)) << s;
    fst::ArcIterator<fst::StdFst> arcs(expected, s), others(actual, t);
    for (; !arcs.Done(); arcs.Next(), others.Next()) {
      const fst::StdArc arc = arcs.Value(), other = others.Value();
      ASSERT_EQ(arc.ilabel, other.ilabel) << s;
      ASSERT_TRUE(near(arc.weight, other.weight)) << s;
      // The first visit pairs the two states; each later arc to the expected state must lead to
      // the same partner.
      const auto [state, added] = states.emplace(arc.nextstate, other.nextstate);
      ASSERT_EQ(state->second, other.nextstate) << s << " " << arc.ilabel;
      if (added) queue.push_back(arc.nextstate);
    }
  }
  // Fails if `actual` has states that the walk did not reach, or if several expected states share
  // one of its states.
  EXPECT_EQ(static_cast<int>(states.size()), fst::CountStates(actual));
}

// A file that is cut must be refused; one with a wrong bit may be read, but then nothing done with
// it may leave the file or take for ever.
inline void ExpectDamageIsHarmless(const std::string& file) {
  const auto read = [](const std::string& bytes) {
    std::istringstream stream(bytes);
    return std::unique_ptr<fst::StdFst>(fst::StdFst::Read(stream, fst::FstReadOptions("damaged")));
  };
  // Tries about a hundred lengths, from zero but never the whole: 1000 bytes give steps of 11, up
  // to 990.
  for (size_t size = 0; size < file.size(); size += 1 + file.size() / 100) {
    ASSERT_EQ(read(file.substr(0, size)), nullptr) << size;
  }
  std::mt19937 random(1);
  for (int i = 0; i < 400; ++i) {
    std::string damaged = file;
    // The first 200 rounds go through bytes 60 to 259 one by one, so the file must have at least
    // 260 bytes.
    const size_t place = i < 200 ? i + 60 : random() % file.size();  // all counts, some data
    damaged[place] ^= 1 << random() % 8;
    const auto fst = read(damaged);
    if (fst == nullptr) continue;
    const std::unique_ptr<fst::MatcherBase<fst::StdArc>> matcher(
        fst->InitMatcher(fst::MATCH_INPUT));
    int s = fst->Start();
    for (int step = 0; step < 200; ++step) {
      fst->Final(s);
      fst::ArcIterator<fst::StdFst> arcs(*fst, s);
      // Also keeps the remainder below from dividing by zero.
      if (arcs.Done()) break;
      arcs.Seek(random() % fst->NumArcs(s));
      const fst::StdArc arc = arcs.Value();
      matcher->SetState(s);
      matcher->Find(arc.ilabel);
      s = arc.nextstate;
      // Checked before the next step uses the state as an index.
      ASSERT_GE(s, 0);
      ASSERT_LT(s, fst::CountStates(*fst));
    }
  }
}

}  // namespace fixtures

#endif  // TESTING_COMPACT_FST_FIXTURE_H_
