/*
 * Checks SyllableTable on a handful of syllables kept in memory. The fixture's constructor fills
 * symbols_ and sets_, and Read turns the sets into the bytes of a table file and loads them, so
 * tests compare what the table finds with the messages it was made from. The tests cover lookup by
 * keys, by touches and by written characters, then writing and mapping a file, and last the
 * refusal of bad bytes. Labels, costs and duplicate characters in the fixture are chosen together;
 * a change there moves expectations in several tests.
 */
#include "inputmethod/keyboard/decoder/fst/words/syllable-table.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>
#include <map>
#include <sstream>

#include "testing/syllables.h"
#include "testing/typing.h"

namespace keyboard {
namespace decoder {
namespace {

using fst::SyllableSet;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

// Both ends belong to the range: 10 to 12 stands for three symbols, as the listing in
// WritesWhatItReads shows.
void AddRange(int first, int last, float cost, SyllableSet* set) {
  fst::SyllableInfo* info = set->add_syllables();
  info->mutable_label_range()->set_first_label(first);
  info->mutable_label_range()->set_last_label(last);
  info->set_cost(cost);
}

// All symbols go into the symbol set of one entry, made on the first round, so they share its
// unset cost.
void AddSymbols(const std::vector<std::string>& symbols, SyllableSet* set) {
  for (const std::string& symbol : symbols) {
    if (set->syllables().empty()) set->add_syllables();
    set->mutable_syllables(0)->mutable_symbol_set()->add_symbols(symbol);
  }
}

class SyllableTableTest : public testing::Test {
 protected:
  SyllableTableTest() {
    const char* const kSymbols[] = {"中", "重", "钟", "西", "安", "国"};
    // Labels follow the order of the array: 中 10, 重 11, 钟 12, 西 13, 安 14, 国 15.
    for (int i = 0; i < 6; ++i) symbols_.AddSymbol(kSymbols[i], 10 + i);
    AddRange(10, 12, 1.5, &sets_["zhong"]);
    AddRange(15, 1 << 30, 2, &sets_["guo"]);  // the model has no more symbols
    // Two labels in sequence are one way to write "xian", namely 西安; neither character is a
    // syllable by itself.
    fst::SyllableInfo* info = sets_["xian"].add_syllables();
    info->mutable_label_sequence()->add_label(13);
    info->mutable_label_sequence()->add_label(14);
    // 重 is also in the range of "zhong", and 周 comes again under "zh". The reverse lookup test
    // needs both duplicates.
    AddSymbols({"重", "周"}, &sets_["zho"]);
    AddSymbols({"周", "之"}, &sets_["zh"]);
    AddSymbols({"这"}, &sets_["z"]);
    // This is the only set with 这, for which the reverse lookup is expected to give no keys.
    sets_["z"].set_kind(SyllableSet::KIND_ONLY_AS_TYPED);
    // Shows up as the "!" behind "zh" in the test of touches.
    sets_["zh"].set_reading_only(true);
  }

  // The stream is gone on return, so the table must not need it afterwards.
  std::unique_ptr<SyllableTable> Read(bool build_reverse_lookup = true) {
    std::istringstream stream(fixtures::SyllableFile(sets_));
    return SyllableTable::Read(stream, "", false, build_reverse_lookup, &symbols_);
  }

  ::fst::SymbolTable symbols_;
  std::map<std::string, SyllableSet> sets_;
};

TEST_F(SyllableTableTest, FindsSyllables) {
  const auto table = Read();
  ASSERT_NE(table, nullptr);
  // Messages have no operator==, so their serialized bytes are compared.
  EXPECT_EQ(table->FindSyllableSet("zhong")->SerializeAsString(),
            sets_["zhong"].SerializeAsString());
  // A beginning of "zhong" that is no syllable itself, so reaching it in the trie must not be
  // enough.
  EXPECT_EQ(table->FindSyllableSet("zhon"), nullptr);
  std::vector<int> lengths;
  for (const auto& match : table->FindPrefixSyllableSets("zhongguo")) {
    lengths.push_back(match.length);
    // Compares pointers: a match refers to the table's own set, the same one that the direct
    // lookup gives.
    EXPECT_EQ(match.syllables,
              table->FindSyllableSet(std::string("zhong").substr(0, match.length)));
  }
  // The lengths of "z", "zh", "zho" and "zhong"; 4 is left out because "zhon" is no syllable.
  EXPECT_THAT(lengths, ElementsAre(1, 2, 3, 5));
  // Two syllables in a row are not one, though "zhong" begins the text.
  EXPECT_THAT(table->FindExactSyllableSets("zhongguo"), IsEmpty());
  EXPECT_EQ(table->FindExactSyllableSets("guo").at(0).length, 3);
  EXPECT_EQ(table->LongestSyllablePrefixLength({'z', 'h', 'o', 'x'}), 3);
  EXPECT_EQ(table->LongestSyllablePrefixLength({'o', 'x'}), 0);
  // "zho" has one character more than the text and fits; "zhong" has three more.
  EXPECT_THAT(table->PredictiveSearch("zh", 1), UnorderedElementsAre("zh", "zho"));
}

TEST_F(SyllableTableTest, FindsSyllablesOfTouches) {
  const auto table = Read();
  const KeyboardLayout layout = fixtures::QwertyLayout();
  std::vector<int32_t> codes;
  for (const Key& key : layout.keys()) codes.push_back(key.code());
  // A key costs 1 for each key width that it is away.
  const auto key_score = [&layout](int32_t code, float x, float y) {
    // Distances along x and y are added, and 100 units of the layout count as one key width.
    for (const Key& key : layout.keys()) {
      if (key.code() == code) return -(std::abs(key.x() - x) + std::abs(key.y() - y)) / 100;
    }
    // For codes that the layout lacks: far below the least score that params allow.
    return -1e20f;
  };
  fst::ReadingTextPartialSelectionParams params;
  // Lets a key be up to one key width away from its touch, which is just enough for "h" when "j"
  // was tapped.
  params.set_min_key_score(-1);
  const auto find = [&](const TouchPointRange& range) {
    std::vector<std::string> found;
    for (const auto& syllable : table->FindSyllables(range, codes, key_score, params)) {
      // The cast cuts toward zero, so a score of -0.9 would read as 0.
      found.push_back(syllable.text + " " + std::to_string(static_cast<int>(syllable.score)) +
                      (syllable.reading_only ? "!" : ""));
    }
    return found;
  };
  const TouchData taps = fixtures::Taps("azjong");  // only the "j" may be an "h"
  // The range leaves out the "a" and takes "zjong". Only the second touch is off its key, so
  // whatever goes through "h" scores -1 and "z" alone scores 0.
  EXPECT_THAT(find(TouchPointRange(&taps, 1, 6)),
              ElementsAre("z 0", "zh -1!", "zho -1", "zhong -1"));
  EXPECT_THAT(find(TouchPointRange(&taps, 1, 2)), ElementsAre("z 0"));
  // A range without touches finds nothing.
  EXPECT_THAT(find(TouchPointRange(&taps, 6, 6)), IsEmpty());
  // The lambda holds params by reference and sees this. The touch on "j" can't stand for "h" any
  // more, which takes away all syllables but "z".
  params.add_exact_codes('h');
  EXPECT_THAT(find(TouchPointRange(&taps, 1, 6)), ElementsAre("z 0"));
}

TEST_F(SyllableTableTest, FindsTheKeysOfCharacters) {
  const auto table = Read();
  // 西 has no keys because it is only a part of 西安. 之 has some although its set is reading_only.
  const std::map<std::string, std::string> kKeys = {
      {"中", "zhong"}, {"国", "guo"}, {"西安", "xian"}, {"西", ""}, {"这", ""}, {"之", "zh"},
  };
  for (const auto& [text, keys] : kKeys) EXPECT_EQ(table->ReverseLookup(text), keys) << text;
  // Of two sets with the same symbol the first has it, of two with the same label the last.
  const std::string zhou = table->ReverseLookup("周");
  // Either is right, since the test doesn't fix which of the two sets comes first in the table.
  EXPECT_TRUE(zhou == "zh" || zhou == "zho");
  // 重 is a symbol of "zho" and a label of "zhong"; the label is expected to win.
  EXPECT_EQ(table->ReverseLookup("重"), "zhong");

  const auto spellings = table->GetLookupSpellingFn();
  EXPECT_THAT(spellings("word"), ElementsAre("word"));
  EXPECT_THAT(spellings("中国"), testing::Contains("zhong Guo"));
  // One character without keys leaves the whole text without spellings, instead of a partial one.
  EXPECT_THAT(spellings("中这"), IsEmpty());

  const auto without = Read(false);
  EXPECT_FALSE(without->HasReverseLookup());
  EXPECT_EQ(without->ReverseLookup("中"), "");
  // Without the reverse lookup the function still works and hands back the text as it is.
  EXPECT_THAT(without->GetLookupSpellingFn()("中国"), ElementsAre("中国"));
}

TEST_F(SyllableTableTest, WritesWhatItReads) {
  const auto table = Read();
  // The 5 is the length of "start", where the table begins in the file. The table must come out
  // right in the middle of a stream too.
  const std::string expected = "start" + fixtures::SyllableFile(sets_, 5) + "end";
  const std::string path = testing::TempDir() + "/syllables.bin";
  std::ofstream out(path, std::ios::binary);
  out << "start";
  EXPECT_TRUE(table->Write(out));
  out << "end";
  out.close();
  std::ifstream in(path, std::ios::binary);
  std::ostringstream written;
  written << in.rdbuf();
  // Comparing inside EXPECT_TRUE keeps the binary bytes out of a failure message.
  EXPECT_TRUE(written.str() == expected);

  // Copying the file took the stream to its end; this goes back to the first byte of the table.
  in.seekg(5);
  const auto mapped = SyllableTable::Read(in, path, true, true, &symbols_);
  ASSERT_NE(mapped, nullptr);
  EXPECT_EQ(mapped->ReverseLookup("国"), "guo");
  std::string rest;
  in >> rest;
  // Read must stop right behind the table, even when it maps the file, so that whatever follows
  // can be read from the same stream.
  EXPECT_EQ(rest, "end");

  std::ostringstream text, labels;
  EXPECT_TRUE(mapped->WriteText(text, &symbols_));
  EXPECT_TRUE(mapped->WriteText(labels, nullptr));
  // With symbols a range is listed symbol by symbol; without them it stays one line with its two
  // labels.
  EXPECT_THAT(text.str(), testing::HasSubstr("zhong\n  中 1.5\n  重 1.5\n  钟 1.5\n"));
  EXPECT_THAT(text.str(), testing::HasSubstr("xian\n  西安 0\n"));
  EXPECT_THAT(labels.str(), testing::HasSubstr("zhong\n  [10, 12] 1.5\n"));
  EXPECT_THAT(labels.str(), testing::HasSubstr("xian\n  13 14 0\n"));
}

TEST_F(SyllableTableTest, RefusesDamagedFiles) {
  const std::string file = fixtures::SyllableFile(sets_);
  const auto reads = [](const std::string& bytes) {
    std::istringstream stream(bytes);
    return SyllableTable::Read(stream, "", false, false, nullptr) != nullptr;
  };
  EXPECT_TRUE(reads(file));
  // Each shorter beginning of the file must be refused, the empty one included.
  for (size_t size = 0; size < file.size(); ++size) EXPECT_FALSE(reads(file.substr(0, size)));
  for (const int position : {0, 3, 4, 7, 8, 11, 14}) {  // version, count, a size, a set
    std::string damaged = file;
    // XOR with a value other than zero changes the byte whatever it was.
    damaged[position] ^= 0xC1;
    EXPECT_FALSE(reads(damaged)) << position;
  }
  EXPECT_EQ(SyllableTable::Read("/none/syllables.bin", true, false, nullptr), nullptr);
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
