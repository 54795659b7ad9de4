#ifndef TESTING_COMPACT_FST_CHECKS_H_
#define TESTING_COMPACT_FST_CHECKS_H_

#include <fst/fstlib.h>
#include <gtest/gtest.h>

#include <fstream>
#include <memory>
#include <random>
#include <sstream>
#include <string>

namespace fixtures {

inline std::string FileOf(const fst::StdFst& fst) {
  std::ostringstream stream;
  EXPECT_TRUE(fst.Write(stream, fst::FstWriteOptions("test", true, true, true, /*align=*/true)));
  return stream.str();
}

// Reads a file by the type that its header names, in place.
inline std::unique_ptr<fst::StdFst> MapFst(const std::string& file) {
  const std::string path = testing::TempDir() + "/compact.fst";
  std::ofstream(path, std::ios::binary) << file;
  std::ifstream stream(path, std::ios::binary);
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
    for (int label = 0; label <= max_label; ++label) {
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

    ASSERT_TRUE(matcher->Find(0));
    ASSERT_TRUE(SameArc(matcher->Value(), {fst::kNoLabel, 0, 0, s}));
    matcher->Next();
    ASSERT_EQ(matcher->Done(), num_epsilons == 0);
    ASSERT_FALSE(matcher->Find(-2));
    ASSERT_FALSE(matcher->Find(max_label + 1));
  }
}

// A file that is cut must be refused; one with a wrong bit may be read, but then nothing done with
// it may leave the file or take for ever.
inline void ExpectDamageIsHarmless(const std::string& file) {
  const auto read = [](const std::string& bytes) {
    std::istringstream stream(bytes);
    return std::unique_ptr<fst::StdFst>(fst::StdFst::Read(stream, fst::FstReadOptions("damaged")));
  };
  for (size_t size = 0; size < file.size(); size += 1 + file.size() / 300) {
    ASSERT_EQ(read(file.substr(0, size)), nullptr) << size;
  }
  std::mt19937 random(1);
  for (int i = 0; i < 600; ++i) {
    std::string damaged = file;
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
      if (arcs.Done()) break;
      arcs.Seek(random() % fst->NumArcs(s));
      const fst::StdArc arc = arcs.Value();
      matcher->SetState(s);
      matcher->Find(arc.ilabel);
      s = arc.nextstate;
      ASSERT_GE(s, 0);
      ASSERT_LT(s, fst::CountStates(*fst));
    }
  }
}

}  // namespace fixtures

#endif  // TESTING_COMPACT_FST_CHECKS_H_
