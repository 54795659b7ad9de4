/*
 * Builds FST files in memory, through the library's writers or field by field, and checks that
 * reading them gives back the same arcs and reachable labels, and that cut, damaged or mismatched
 * files are refused or at least survived. RandomLexicon and WeightedFst supply the sources. A
 * lookahead FST built from a lexicon supplies an inner FST and the interval sets that belong to
 * it; WriteCompactData and WriteCompressedData store these sets, and LookAheadFile puts them
 * behind an inner FST. TemporaryFile brings the bytes to disk for ReadFst. Its path is fixed, so
 * tests that run at the same time need different temporary directories.
 */
#include "speech/portable/fst/compact/lookahead_fst_types.h"

#include <fst/fstlib.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <fstream>
#include <functional>
#include <memory>
#include <random>
#include <sstream>
#include <string>
#include <vector>

namespace speech {
namespace {

using fst::StdArc;
using LibraryData = fst::LabelReachableData<int>;

// Output labels of RandomLexicon run from 1 to this number.
constexpr int kNumLabels = 60;

// A lexicon whose words can end in several ways, so that states reach scattered labels.
fst::StdVectorFst RandomLexicon(int seed) {
  // The standard fixes the numbers of mt19937, so a seed gives the same lexicon in each run.
  std::mt19937 random(seed);
  constexpr int kStates = 90;
  fst::StdVectorFst lexicon;
  for (int s = 0; s < kStates; ++s) lexicon.AddState();
  lexicon.SetStart(0);
  for (int s = 0; s < kStates; ++s) {
    // The last state is final too: 89 % 7 is 5, so the first condition alone would leave it a dead
    // end.
    if (s % 7 == 6 || s + 1 == kStates) lexicon.SetFinal(s, 0);
    // Each state but the last gets one arc for each of the input labels 1 to 4, which keeps the
    // arcs sorted and the lexicon deterministic on its input.
    for (int ilabel = 1; ilabel <= 4 && s + 1 < kStates; ++ilabel) {
      const int olabel = random() % 3 == 0 ? 1 + random() % kNumLabels : 0;
      // Arcs lead 1 to 20 states ahead, at most to the last state: from state 80 a step of 15 ends
      // in 89, not 95. So there are no cycles, and the last state can be reached from everywhere.
      lexicon.AddArc(s, {ilabel, olabel, 0, std::min<int>(s + 1 + random() % 20, kStates - 1)});
    }
  }
  return lexicon;
}

// Holds bytes in a file for as long as the object lives. Objects share one path, so a second one
// that is alive at the same time would overwrite the file of the first and remove it.
class TemporaryFile {
 public:
  explicit TemporaryFile(const std::string& bytes) : path_(testing::TempDir() + "/lookahead.fst") {
    // The unnamed stream is closed at the end of this statement, so the bytes are in the file
    // before anyone reads it.
    std::ofstream(path_, std::ios::binary) << bytes;
  }
  ~TemporaryFile() { std::remove(path_.c_str()); }
  // Sizes have to fall from call to call: truncate() fills a file that grows with zeros and does
  // not bring back what was cut off.
  void Cut(size_t size) const { ASSERT_EQ(truncate(path_.c_str(), size), 0); }
  // The result may outlive the file. On POSIX systems a mapping stays valid after its file is
  // removed.
  std::unique_ptr<fst::StdFst> Read(bool map) const {
    std::ifstream stream(path_, std::ios::binary);
    return ReadFst(stream, path_, map);
  }

 private:
  const std::string path_;
};

// Files of the system's own lookahead types, written down from their parts.

void WriteCompactData(const LibraryData& data, std::ostream& out) {
  const int num_states = data.NumIntervalSets();
  std::vector<int32_t> records, lists;
  for (int s = 0; s < num_states; ++s) {
    const auto& set = data.GetIntervalSet(s);
    if (set.Size() == 1) {
      records.insert(records.end(), {set.begin()->begin, set.begin()->end});
      continue;
    }
    // Lists lie behind the records. The top bit drops out of the offset.
    const int32_t distance = num_states + lists.size() / 2 - s;
    // The distance counts pairs from the state's own record. With 90 states and 3 intervals in the
    // lists so far, state 10 gets 90 + 3 - 10 = 83. INT32_MIN makes the second number negative,
    // which tells such a record from an interval, whose end is not negative. An empty set takes
    // this way too, with both counts 0.
    records.insert(records.end(), {set.Count() << 8 | set.Size(), INT32_MIN | distance});
    for (const auto& interval : set) lists.insert(lists.end(), {interval.begin, interval.end});
  }
  records.insert(records.end(), lists.begin(), lists.end());
  fst::WriteType(out, false);
  fst::WriteType(out, data.FinalLabel());
  // The size in bytes covers records and lists: 90 states and 20 listed intervals make 4 * 2 * 110
  // = 880.
  fst::WriteType(out, static_cast<int32_t>(4 * records.size()));
  fst::WriteType(out, num_states);
  // Says that the data are aligned, so padding has to follow. ReadsRecords below writes false and
  // puts its records right behind the flag.
  fst::WriteType(out, true);
  fst::AlignOutput(out);
  out.write(reinterpret_cast<const char*>(records.data()), 4 * records.size());
}

// Writes two numbers for each state, begin and length of its only interval, or else an offset into
// the lists and 0. Intervals are half-open and not empty, so a length of 0 is free to mark a list.
void WriteCompressedData(const LibraryData& data, std::ostream& out) {
  std::vector<uint64_t> states, lists;
  for (int s = 0; s < data.NumIntervalSets(); ++s) {
    const auto& set = data.GetIntervalSet(s);
    if (set.Size() == 1) {
      states.push_back(set.begin()->begin);
      // The interval from 4 up to but not including 7 becomes 4, 3.
      states.push_back(set.begin()->end - set.begin()->begin);
      continue;
    }
    // With 10 numbers in the lists so far, the intervals 1 to 3 and 5 to 6 give the state 10, 0
    // and append 2, 1, 3, 5, 6. The offset has to be taken before the appending. An empty set
    // appends just a 0.
    states.insert(states.end(), {lists.size(), 0});
    lists.push_back(set.Size());
    for (const auto& interval : set) {
      lists.push_back(interval.begin);
      lists.push_back(interval.end);
    }
  }
  fst::WriteType(out, false);
  fst::WriteType(out, data.FinalLabel());
  fst::WriteType(out, int32_t{7});
  fst::WriteType(out, int32_t{8});
  // Tells the reader that no second array follows; the condition has to agree with the one on the
  // last line.
  fst::WriteType(out, lists.empty());
  fst::ShrunkDataAndReader(states, 3).Write(out);
  if (!lists.empty()) fst::ShrunkDataAndReader(lists, 3).Write(out);
}

// Wraps `inner` as the library's add-on FSTs are written: an outer header with the lookahead type,
// a magic number, the inner FST with its own header, flags, then whatever `write_data` adds.
// `type` is not checked against `inner`, which lets tests write files that do not fit together.
std::string LookAheadFile(const std::string& type, const fst::StdFst& inner,
                          const std::function<void(std::ostream&)>& write_data) {
  std::ostringstream out;
  fst::FstHeader header;
  header.SetFstType(type);
  header.SetArcType("standard");
  header.SetVersion(1);
  header.SetFlags(fst::FstHeader::IS_ALIGNED);
  // The false asks only for properties that are already known, without computing the others.
  header.SetProperties(inner.Properties(fst::kFstProperties, false));
  header.Write(out, "test");
  fst::WriteType(out, int32_t{446681434});
  inner.Write(out, fst::FstWriteOptions("test", true, true, true, /*align=*/true));
  // The flags say that there is an add-on, that its first part is absent and that its second is
  // present. The data are that second part, as in GetAddOn()->Second().
  fst::WriteType(out, true);
  fst::WriteType(out, false);
  fst::WriteType(out, true);
  write_data(out);
  return out.str();
}

// What a file says must agree with the library's own data, for each state and label.
void ExpectSameReachability(const LibraryData& expected, const fst::StdFst& fst) {
  std::unique_ptr<fst::MatcherBase<StdArc>> matcher(fst.InitMatcher(fst::MATCH_OUTPUT));
  // Points into the object that `matcher` owns; null when the matcher cannot look ahead.
  auto* const lookahead = dynamic_cast<fst::LookAheadMatcherBase<StdArc>*>(matcher.get());
  ASSERT_NE(lookahead, nullptr);
  // Masked, as the matcher may set further flags; those of output lookahead must all be there.
  EXPECT_EQ(matcher->Flags() & fst::olabel_lookahead_flags, fst::olabel_lookahead_flags);
  for (int s = 0; s < expected.NumIntervalSets(); ++s) {
    matcher->SetState(s);
    // Goes on to 62, two past kNumLabels, so that the upper end of the sets is compared too.
    for (int label = 1; label <= kNumLabels + 2; ++label) {
      ASSERT_EQ(lookahead->LookAheadLabel(label), expected.GetIntervalSet(s).Member(label))
          << s << " " << label;
    }
  }
}

TEST(LookAheadFstTypesTest, FilesKeepArcsAndReachableLabels) {
  const CompactOLabelLookAheadFst reference(RandomLexicon(1));
  // Belongs to `reference`, which has to outlive it and the two lambdas that capture it.
  const LibraryData& data = *reference.GetAddOn()->Second();
  const auto compact = [&data](std::ostream& out) { WriteCompactData(data, out); };
  const auto compressed = [&data](std::ostream& out) { WriteCompressedData(data, out); };
  // The inner FST of `reference`, not the lexicon passed in, is the one whose labels the interval
  // sets speak of. So files are made from it and compared with it.
  const fst::StdFst& lexicon = reference.GetFst();
  const UnweightedCompressedFst unweighted(lexicon);
  EXPECT_EQ(unweighted.Type(), "compact_unweighted-unsigned_monotone_shrunk_store");

  std::ostringstream reference_file;
  reference.Write(reference_file, fst::FstWriteOptions("test", true, true, true, true));
  // The first file comes from the FST's own Write, the others from LookAheadFile with the inner
  // FST and the data that their type calls for.
  const struct {
    std::string type, file;
  } kCases[] = {
      {"compact_olabel_lookahead", reference_file.str()},
      {"compact_const_compact_olabel_lookahead",
       LookAheadFile("compact_const_compact_olabel_lookahead", lexicon, compact)},
      {"low_order_2122_const_compact_olabel_lookahead",
       LookAheadFile("low_order_2122_const_compact_olabel_lookahead", LowOrder2122Fst(lexicon),
                     compact)},
      {"monotone_shrunk_compressed_olabel_lookahead",
       LookAheadFile("monotone_shrunk_compressed_olabel_lookahead",
                     LowOrder2224CompressedFst(lexicon), compressed)},
      {"unweighted_monotone_shrunk_compressed_olabel_lookahead",
       LookAheadFile("unweighted_monotone_shrunk_compressed_olabel_lookahead", unweighted,
                     compressed)},
      {"unweighted_monotone_shrunk_const_olabel_lookahead",
       LookAheadFile("unweighted_monotone_shrunk_const_olabel_lookahead", unweighted, compact)},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.type);
    const TemporaryFile file(c.file);
    // Each file has to give the same FST whether its data are copied or mapped.
    for (bool map : {false, true}) {
      const auto fst = file.Read(map);
      ASSERT_NE(fst, nullptr);
      EXPECT_EQ(fst->Type(), c.type);
      EXPECT_TRUE(fst::Equal(lexicon, *fst));
      ExpectSameReachability(data, *fst);

      std::ostringstream written;
      EXPECT_TRUE(fst->Write(written, fst::FstWriteOptions("test", true, true, true, true)));
      // Writing must give back the file byte for byte. A plain comparison keeps a failure from
      // printing both binary strings.
      EXPECT_TRUE(written.str() == c.file);
    }
    // Steps down from one byte short. The minimum keeps the unsigned size from wrapping: from 29
    // it subtracts 29 and the loop ends at 0. The FSTs read above are gone by now, so none of them
    // maps the file while it is cut.
    for (size_t size = c.file.size() - 1; size > 0; size -= std::min<size_t>(size, 97)) {
      file.Cut(size);
      EXPECT_EQ(file.Read(false), nullptr) << size;
      EXPECT_EQ(file.Read(true), nullptr) << size;
    }
  }
}

TEST(LookAheadFstTypesTest, RefusesWhatItCannotRead) {
  const fst::StdCompactUnweightedFst lexicon(RandomLexicon(2));
  const auto none = [](std::ostream&) {};
  // The file exists only until the end of the return statement.
  const auto read = [](const std::string& bytes) { return TemporaryFile(bytes).Read(false); };
  // The inner FST is a StdCompactUnweightedFst, but these two types hold a StdConstFst and a
  // LowOrder2122Fst.
  EXPECT_EQ(read(LookAheadFile("const_olabel_lookahead", lexicon, none)), nullptr);
  EXPECT_EQ(read(LookAheadFile("low_order_2122_const_compact_olabel_lookahead", lexicon, none)),
            nullptr);

  // Without data there is nothing to reach, and nothing to crash on.
  const std::string type = "compact_const_compact_olabel_lookahead";
  std::string bytes = LookAheadFile(type, lexicon, none);
  // As `none` writes nothing, the last three bytes are the flags of LookAheadFile. This is the
  // first of them, so the file now says that it has no add-on.
  bytes[bytes.size() - 3] = 0;
  const auto fst = read(bytes);
  ASSERT_NE(fst, nullptr);
  std::unique_ptr<fst::MatcherBase<StdArc>> matcher(fst->InitMatcher(fst::MATCH_OUTPUT));
  matcher->SetState(0);
  EXPECT_FALSE(dynamic_cast<fst::LookAheadMatcherBase<StdArc>*>(matcher.get())->LookAheadLabel(1));

  // 446681434 is 0x1A9FD15A, which lies in the file with its lowest byte first.
  const size_t magic = bytes.find(std::string("\x5a\xd1\x9f\x1a", 4));
  ASSERT_NE(magic, std::string::npos);
  // Flips the lowest bit, which turns the magic number into 446681435.
  bytes[magic] ^= 1;
  EXPECT_EQ(read(bytes), nullptr);
  EXPECT_EQ(fst::Convert(lexicon, type), nullptr);
}

// Numbers that lie: whatever comes of it, it comes without a crash or a huge allocation.
TEST(LookAheadFstTypesTest, SurvivesDamagedNumbers) {
  const CompactOLabelLookAheadFst reference(RandomLexicon(3));
  const LibraryData& data = *reference.GetAddOn()->Second();
  std::vector<std::string> files;
  files.push_back(LookAheadFile("monotone_shrunk_compressed_olabel_lookahead",
                                LowOrder2224CompressedFst(reference),
                                [&](std::ostream& out) { WriteCompressedData(data, out); }));
  // Inner types on their own and one whole lookahead FST, so that damage reaches several readers.
  for (const char* type : {"vector", "const", "compact_unweighted", "compact_olabel_lookahead",
                           "compact_low_order_4424_monotone_shrunk_store"}) {
    std::ostringstream out;
    std::unique_ptr<fst::StdFst> fst(fst::Convert<StdArc>(reference.GetFst(), type));
    ASSERT_NE(fst, nullptr) << type;
    fst->Write(out, fst::FstWriteOptions("test", true, true, true, true));
    files.push_back(out.str());
  }
  std::mt19937 random(4);
  for (int round = 0; round < 3000; ++round) {
    std::string bytes = files[round % files.size()];
    // Every fourth round may hit any byte; the others aim at the first 250, where headers and
    // counts lie. Each file has to be longer than that, or the index would leave the string.
    const size_t place = random() % (round % 4 == 0 ? bytes.size() : 250);
    // 0x7F as the highest byte of a small int32 makes a huge positive number: 0 becomes
    // 0x7F000000, or 2130706432.
    bytes[place] = random() % 3 == 0 ? 0x7F : random();
    // The result is dropped, since a changed weight or label may still make a readable file.
    // Getting through all rounds is the test.
    TemporaryFile(bytes).Read(round % 2);
  }
}

// An FST with cycles, weights and input labels up to 99999, more than 16 bits hold. Its weights
// are multiples of 1/8 below 8, which binary16 stores exactly; otherwise the comparisons with
// Equal would fail after packing.
fst::StdVectorFst WeightedFst() {
  std::mt19937 random(5);
  fst::StdVectorFst fst;
  for (int s = 0; s < 300; ++s) fst.AddState();
  fst.SetStart(3);
  for (int s = 0; s < 300; ++s) {
    if (random() % 3 == 0) fst.SetFinal(s, random() % 64 / 8.0f);
    for (int i = random() % 6; i > 0; --i) {
      const int label = random() % 100000;
      fst.AddArc(s, {label, static_cast<int>(random() % 5), random() % 64 / 8.0f,
                     static_cast<int>(random() % 300)});
    }
  }
  return fst;
}

TEST(CompressedStoreTest, HoldsAnyFst) {
  const fst::StdVectorFst weighted = WeightedFst();
  // The last source has no states at all, and so no start.
  for (const fst::StdVectorFst& source : {weighted, RandomLexicon(6), fst::StdVectorFst()}) {
    std::unique_ptr<fst::StdFst> fst(
        fst::Convert<StdArc>(source, "compact_low_order_4424_monotone_shrunk_store"));
    ASSERT_NE(fst, nullptr);
    EXPECT_TRUE(fst::Equal(source, *fst));
    // Also decides about mapping: the aligned file is read mapped, the other one is copied.
    for (bool align : {false, true}) {
      std::ostringstream out;
      ASSERT_TRUE(fst->Write(out, fst::FstWriteOptions("test", true, true, true, align)));
      const auto read = TemporaryFile(out.str()).Read(align);
      ASSERT_NE(read, nullptr);
      EXPECT_TRUE(fst::Equal(source, *read));
    }
  }
}

TEST(ShrunkArrayFstDataTest, HoldsUnweightedFsts) {
  const fst::StdVectorFst source = RandomLexicon(8);
  std::stringstream file;
  // Uses the Write and Read of the class itself, without a file or a lookup by type name.
  ASSERT_TRUE(UnweightedShrunkFst(source).Write(file, fst::FstWriteOptions()));
  const std::unique_ptr<UnweightedShrunkFst> read(
      UnweightedShrunkFst::Read(file, fst::FstReadOptions()));
  ASSERT_NE(read, nullptr);
  EXPECT_TRUE(fst::Equal(source, *read));
}

TEST(CompressedStoreTest, KeepsTheFirstStatesPlain) {
  const fst::StdVectorFst source = WeightedFst();
  using Compactor = LowOrder4424CompressedFst::Compactor;
  const auto arcs = std::make_shared<fst::LowOrder4424Compactor>();
  // A quarter of the 300 states stays plain, which is the 75 expected below; the 3 is stored
  // beside it.
  const auto store = std::make_shared<Compactor::CompactStore>(source, *arcs, 3, 0.25f);
  const LowOrder4424CompressedFst fst(std::make_shared<Compactor>(arcs, store));
  EXPECT_TRUE(fst::Equal(source, fst));

  std::ostringstream out;
  ASSERT_TRUE(store->Write(out, fst::FstWriteOptions()));
  int32_t start[3];
  // The store begins with three int32, which are copied out as raw bytes.
  out.str().copy(reinterpret_cast<char*>(start), sizeof start);
  EXPECT_EQ(start[0], 0x7eaf929d);
  EXPECT_EQ(start[1], 3);
  EXPECT_EQ(start[2], 75);

  out.str("");
  fst.Write(out, fst::FstWriteOptions());
  std::string file = out.str();
  const auto read = TemporaryFile(file).Read(true);
  ASSERT_NE(read, nullptr);
  EXPECT_TRUE(fst::Equal(source, *read));

  // An offset that is larger than the next one.
  const size_t counts = file.find(std::string(reinterpret_cast<char*>(start), sizeof start));
  ASSERT_NE(counts, std::string::npos);
  // The offsets start at the next multiple of 16 behind the three numbers: with `counts` at 100,
  // (112 + 15) / 16 * 16 = 112. The byte changed is the third of offset 10, worth 65536. The 300
  // states have at most six elements each, 1800 in all, so the next offset stays far below.
  file[(counts + sizeof start + 15) / 16 * 16 + 4 * 10 + 2] = 1;
  EXPECT_EQ(TemporaryFile(file).Read(true), nullptr);
}

TEST(CompressedStoreTest, RefusesCountsWithoutData) {
  // Writes a file by hand whose offsets claim any number of elements, while the packed data behind
  // them stay tiny.
  const auto read = [](const std::vector<uint64_t>& offsets) {
    std::ostringstream out;
    fst::FstHeader header;
    header.SetFstType("compact_low_order_4424_monotone_shrunk_store");
    header.SetArcType("standard");
    header.SetVersion(2);
    header.SetStart(0);
    // One more offset than states: {0, 1} is a single state with one element. Without the check
    // for empty offsets, the unsigned 0 - 1 would wrap.
    header.SetNumStates(offsets.empty() ? 0 : offsets.size() - 1);
    header.Write(out, "test");
    for (int i = 0; i < 4; ++i) fst::WriteType(out, int32_t{0});
    fst::MonotoneArray(offsets).Write(out);
    fst::ShrunkDataAndReader({0, 0, 0}, 1).Write(out);  // takes no room
    return TemporaryFile(out.str()).Read(false);
  };
  EXPECT_NE(read({0, 1}), nullptr);
  // One state that claims 2^30 elements, or 16 GiB at 16 bytes each.
  EXPECT_EQ(read({0, 1 << 30}), nullptr);
  EXPECT_EQ(read({}), nullptr);  // a start, but no state
}

// Nobody looks at packed arcs when a file is loaded.
TEST(CompressedStoreTest, ArcsOfDamagedFilesLeadToNothing) {
  fst::StdVectorFst source = WeightedFst();
  // Taken before the arcs change, and 300 here; it is also the first number that is not a state.
  const int num_states = source.NumStates();
  source.DeleteArcs(3);
  source.AddArc(3, {1, 1, 0, 4});
  source.AddArc(3, {2, 2, 0, fst::kNoStateId});
  // Target 307 fits the 32-bit field, so nothing shows until the arc is followed.
  source.AddArc(3, {3, 3, 0, num_states + 7});
  source.AddArc(3, {fst::kNoLabel, fst::kNoLabel, 0, 5});  // final, but not at its beginning
  using Compactor = LowOrder4424CompressedFst::Compactor;
  const auto arcs = std::make_shared<fst::LowOrder4424Compactor>();
  // State 3 is packed with 0 and among the plain states with 0.5, as 150 states are plain then.
  // Both ways of decoding have to agree.
  for (const float plain_fraction : {0.0f, 0.5f}) {
    const auto store = std::make_shared<Compactor::CompactStore>(source, *arcs, 2, plain_fraction);
    std::ostringstream out;
    LowOrder4424CompressedFst(std::make_shared<Compactor>(arcs, store))
        .Write(out, fst::FstWriteOptions());
    const auto fst = TemporaryFile(out.str()).Read(false);
    ASSERT_NE(fst, nullptr);
    std::vector<int> next_states;
    for (fst::ArcIterator<fst::StdFst> arc(*fst, 3); !arc.Done(); arc.Next()) {
      next_states.push_back(arc.Value().nextstate);
    }
    // Targets that are not states all become 300, one past the last state. It answers like a state
    // without arcs that is not final, so a walk ends there.
    EXPECT_EQ(next_states, std::vector<int>({4, num_states, num_states, num_states}));
    EXPECT_EQ(fst->NumArcs(num_states), 0);
    EXPECT_EQ(fst->Final(num_states), StdArc::Weight::Zero());
  }
}

// One arc beside a sound one; the error shows as a property of the result.
TEST(CompactorTest, KnowWhatTheyCanHold) {
  // Returns what Compatible says of a two-state FST with a sound arc and `arc` side by side.
  const auto fits = [](const StdArc& arc, auto compactor) {
    fst::StdVectorFst fst;
    for (int s = 0; s < 2; ++s) fst.AddState();
    fst.SetStart(0);
    fst.SetFinal(1, 0);
    fst.AddArc(0, {1, 1, 0, 1});
    fst.AddArc(0, arc);
    return compactor.Compatible(fst);
  };
  const fst::LowOrder2122Compactor low2122;
  const fst::LowOrder4424Compactor low4424;
  const UnweightedUnsignedCompactor unweighted;
  EXPECT_EQ(low2122.Type(), "low_order_2122");
  EXPECT_TRUE(fits({65534, 254, 1e-9f, 1}, low2122));  // a weight that vanishes is only a warning
  // 65535 and, in the next line, 255 have all bits of their fields set, which is the mark for
  // none. The largest labels are one less.
  EXPECT_FALSE(fits({65535, 254, 0, 1}, low2122));
  EXPECT_FALSE(fits({1, 255, 0, 1}, low2122));
  // With four bytes, each label that is not negative fits, as INT32_MAX is far from all bits set.
  EXPECT_TRUE(fits({INT32_MAX, 255, 0, 1}, low4424));
  EXPECT_FALSE(fits({-5, 255, 0, 1}, low4424));
  EXPECT_TRUE(fits({65534, INT32_MAX, 0, 1}, unweighted));
  EXPECT_FALSE(fits({65535, 1, 0, 1}, unweighted));
  EXPECT_FALSE(fits({1, 1, 2, 1}, unweighted));

  fst::StdVectorFst wide = RandomLexicon(7);
  // 70000 does not fit into a 16-bit input label.
  wide.AddArc(0, {70000, 0, 0, 1});
  EXPECT_NE(UnweightedCompressedFst(wide).Properties(fst::kError, false), 0);
}

TEST(CompactLabelReachableDataTest, ReadsRecords) {
  std::ostringstream out;
  // The fourth has two intervals, 2 back; the last is damaged.
  const int32_t records[] = {1, 3, 4, 14, 5, 9, 0xC02, -2, -2, INT32_MAX};
  fst::WriteType(out, true);
  // The final label, then 40 bytes of records, 5 states, and no alignment.
  fst::WriteType(out, int32_t{77});
  fst::WriteType(out, static_cast<int32_t>(sizeof records));
  fst::WriteType(out, int32_t{5});
  fst::WriteType(out, false);
  out.write(reinterpret_cast<const char*>(records), sizeof records);
  std::istringstream in(out.str());
  const std::unique_ptr<CompactLabelReachableData> data(
      CompactLabelReachableData::Read(in, fst::FstReadOptions()));
  ASSERT_NE(data, nullptr);
  EXPECT_TRUE(data->ReachInput());
  EXPECT_EQ(data->FinalLabel(), 77);
  // The record {5, 9} holds the labels 5 to 8; its end is not a member.
  EXPECT_EQ(data->GetIntervalSet(2).Count(), 4);
  EXPECT_TRUE(data->GetIntervalSet(2).Member(8));
  EXPECT_FALSE(data->GetIntervalSet(2).Member(9));
  const auto list = data->GetIntervalSet(3);
  // 0xC02 is 12 << 8 | 2, so 12 labels in 2 intervals. Records 1 and 2 together hold 10 + 4 = 14,
  // which shows that the count is read and not summed up.
  EXPECT_EQ(list.Count(), 12);
  ASSERT_EQ(list.Size(), 2);
  EXPECT_EQ(list.begin()->begin, 4);
  // The last record has a positive second number, so it is taken as one interval from -2 to
  // INT32_MAX.
  EXPECT_TRUE(data->GetIntervalSet(4).Member(100));
  EXPECT_TRUE(data->GetIntervalSet(5).Empty());  // past the records
}

TEST(ConstLabelReachableDataTest, ReadsRecords) {
  std::ostringstream out;
  // Three states of different length, one after another: {2, 5} announces 2 intervals with 5
  // labels, which are 1 to 3 and 6 to 7; {0, 0} is empty; {1, 1} is followed by the interval 3 to
  // 4. A state's place depends on the sizes of those before it.
  const int32_t records[] = {2, 5, 1, 4, 6, 8, 0, 0, 1, 1, 3, 4};  // count, labels, intervals
  fst::WriteType(out, false);
  fst::WriteType(out, int32_t{9});
  fst::WriteType(out, static_cast<int32_t>(sizeof records));
  fst::WriteType(out, int32_t{3});
  fst::WriteType(out, false);
  out.write(reinterpret_cast<const char*>(records), sizeof records);
  std::istringstream in(out.str());
  const std::unique_ptr<ConstLabelReachableData> data(
      ConstLabelReachableData::Read(in, fst::FstReadOptions()));
  ASSERT_NE(data, nullptr);
  EXPECT_TRUE(data->GetIntervalSet(0).Member(7));
  EXPECT_FALSE(data->GetIntervalSet(0).Member(4));
  EXPECT_TRUE(data->GetIntervalSet(1).Empty());
  EXPECT_TRUE(data->GetIntervalSet(2).Member(3));
  std::ostringstream written;
  // Written without alignment, as the input was; padding or another flag would make the bytes
  // differ.
  EXPECT_TRUE(data->Write(written, fst::FstWriteOptions("test", true, true, true, false)));
  EXPECT_EQ(written.str(), out.str());
}

}  // namespace
}  // namespace speech
