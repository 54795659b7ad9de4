/*
 * A small table with gaps is converted, written, read back and checked against one list of
 * expectations. Other tests cut or alter the file's bytes, assemble a file by hand around an older
 * trie, and try to change the fixed table. The last two cover AugmentedSymbolTable, which puts new
 * symbols on top of a fixed table: which labels it hands out, how marks on keys behave, and what a
 * copy shares.
 */
#include "speech/portable/fst/compact/compact_symbol_table.h"

#include <fst/util.h>
#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

#include "speech/portable/fst/augmented_symbol_table.h"
#include "speech/portable/marisa/marisa_int_vector.h"
#include "testing/files.h"

namespace speech {
namespace {

// Labels are added out of order and leave 1, 2 and 4 to 6 unused, so the conversion has to sort
// out both.
fst::SymbolTable SparseTable() {
  fst::SymbolTable table("words");
  table.AddSymbol("zero", 0);
  table.AddSymbol("seven", 7);
  table.AddSymbol("three", 3);
  return table;
}

void ExpectSparseTable(const fst::SymbolTable& table) {
  const char* const kSymbols[] = {"zero", "", "", "three", "", "", "", "seven"};
  // Gaps count as symbols: the highest label is 7, hence 8.
  ASSERT_EQ(table.NumSymbols(), 8u);
  EXPECT_EQ(table.AvailableKey(), 8);
  for (int label = 0; label < 8; ++label) {
    const std::string symbol = kSymbols[label];
    EXPECT_EQ(table.Find(label), symbol);
    EXPECT_EQ(table.Member(label), !symbol.empty());
    EXPECT_EQ(table.GetNthKey(label), label);
    EXPECT_EQ(table.Find(symbol), symbol.empty() ? -1 : label);
  }
  EXPECT_EQ(table.Find(-1), "");
  EXPECT_EQ(table.Find(8), "");
  EXPECT_EQ(table.GetNthKey(8), -1);
  EXPECT_EQ(table.Find("eight"), -1);
  EXPECT_EQ(table.Name(), "words");
  EXPECT_EQ(table.LabeledCheckSum(), SparseTable().LabeledCheckSum());
}

TEST(CompactSymbolTableTest, KeepsLabelsThroughAFile) {
  const CompactSymbolTable built(SparseTable());
  ExpectSparseTable(built);
  // The cast selects the converting constructor instead of the private copy constructor. The
  // source now lists its gaps as empty symbols, which must not become keys.
  ExpectSparseTable(CompactSymbolTable(static_cast<const fst::SymbolTable&>(built)));

  const std::string path = testing::TempDir() + "/symbols";
  for (const int offset : {0, 5, 32}) {  // regions are aligned to the stream, wherever the table is
    std::ofstream output(path, std::ios::binary);
    output << std::string(offset, 'x');
    ASSERT_TRUE(built.Write(output));
    output << "rest";
    output.close();

    std::ifstream input(path, std::ios::binary);
    input.seekg(offset);
    const auto read = CompactSymbolTable::Read(input, path);
    ASSERT_NE(read, nullptr);
    const std::unique_ptr<fst::SymbolTable> copy(read->Copy());
    ExpectSparseTable(*copy);
    std::string rest;
    // Reading must stop right at the table's end, so that data behind it in the same stream stays
    // readable.
    input >> rest;
    EXPECT_EQ(rest, "rest");
  }
  ASSERT_TRUE(built.Write(path));
  ASSERT_NE(CompactSymbolTable::Read(path), nullptr);
  EXPECT_EQ(CompactSymbolTable::Read(path + "/none"), nullptr);
}

TEST(CompactSymbolTableTest, RefusesDamagedFiles) {
  std::stringstream stream;
  ASSERT_TRUE(CompactSymbolTable(SparseTable()).Write(stream));
  const std::string file = stream.str();
  for (size_t size = 0; size < file.size(); size += 3) {
    std::istringstream cut(file.substr(0, size));
    EXPECT_EQ(CompactSymbolTable::Read(cut, ""), nullptr) << size;
  }
  // Offset of the trie's size field: 4 bytes of version, 4 of length, 5 for "words" and 4 of
  // length make 17, followed by the checksum itself.
  const size_t trie_size = 17 + SparseTable().LabeledCheckSum().size();
  // The places hit the version, the last byte of each string length, and two bytes of the trie
  // size. In little-endian order, 0x7f in the last byte of a length makes it about two billion,
  // far more than the file holds.
  for (const size_t place : {size_t{0}, size_t{7}, size_t{16}, trie_size + 2, trie_size + 7}) {
    std::string damaged = file;
    damaged[place] = 0x7f;
    std::istringstream input(damaged);
    EXPECT_EQ(CompactSymbolTable::Read(input, ""), nullptr) << place;
  }
}

TEST(CompactSymbolTableTest, ReadsTriesOfTheOlderGeneration) {
  const std::string trie = fixtures::ReadFile(TEST_DATA "/marisa-0.1.5/words.img");
  ByteWidthIntTable labels(1);
  // Label 0 has no symbol, label 1 has key id 13 and label 2 has key id 5.
  for (int key_id : {-1, 13, 5}) labels.Push(key_id);
  const std::string label_image = ImageOf(labels);

  std::stringstream file;
  // Fields follow the order of Impl::Write. The stream starts at 0, so AlignOutput needs no
  // filler.
  fst::WriteType(file, int32_t{2});
  fst::WriteType(file, std::string("old"));
  fst::WriteType(file, std::string("sum"));
  for (const std::string& region : {trie, label_image}) {
    fst::WriteType(file, static_cast<int64_t>(region.size()));
    fst::AlignOutput(file);
    file << region;
  }
  const auto table = CompactSymbolTable::Read(file, "");
  ASSERT_NE(table, nullptr);
  EXPECT_EQ(table->Find("relational"), 1);
  EXPECT_EQ(table->Find(2), "relation");
  EXPECT_EQ(table->Find(int64_t{0}), "");
  EXPECT_EQ(table->Find("play"), -1);
}

TEST(CompactSymbolTableTest, CannotBeChanged) {
  CompactSymbolTable table(SparseTable());
  EXPECT_DEATH(table.AddSymbol("new"), "AddSymbol is not supported");
  EXPECT_DEATH(table.SetName("new"), "SetName is not supported");
  table.RemoveSymbol(3);
  ExpectSparseTable(table);
}

TEST(AugmentedSymbolTableTest, AddsSymbolsBehindTheFixedOnes) {
  // With parentheses instead of braces this would declare a function.
  AugmentedSymbolTable table{CompactSymbolTable(SparseTable())};
  EXPECT_EQ(table.AvailableKey(), 8);
  EXPECT_EQ(table.AddSymbol("three"), 3);
  EXPECT_EQ(table.AddSymbol("eight"), 8);
  EXPECT_EQ(table.AddSymbol("nine", 2), 9);  // within the fixed labels
  EXPECT_EQ(table.AddSymbol("twenty", 20), 20);
  // Label 20 leaves a gap behind 9. AvailableKey follows the highest label, while NumSymbols adds
  // the three new symbols to the eight fixed positions.
  EXPECT_EQ(table.AvailableKey(), 21);
  EXPECT_EQ(table.NumSymbols(), 11u);
  EXPECT_EQ(table.GetNthKey(8), 8);
  EXPECT_EQ(table.Find(9), "nine");
  EXPECT_EQ(table.Find("twenty"), 20);
  EXPECT_EQ(table.Find(7), "seven");

  // Marking 8 after 9 must not unmark 9, which is checked below. The copy starts without the
  // marks.
  table.SetAugmentedKey(9);
  table.SetAugmentedKey(8);
  const std::unique_ptr<AugmentedSymbolTable> copy(table.Copy());
  EXPECT_FALSE(copy->IsAugmentedKey(9));
  copy->AddSymbol("more");
  EXPECT_TRUE(table.IsAugmentedKey(9));  // the two are independent
  EXPECT_EQ(table.Find("more"), -1);
  EXPECT_FALSE(table.IsAugmentedKey(-1));
  // 21 is AvailableKey itself, the first key out of range.
  EXPECT_DEATH(table.IsAugmentedKey(21), "key < AvailableKey\\(\\)");

  // Adding a symbol that is already there clears its mark, and so does removing one.
  table.AddSymbol("nine");
  table.RemoveSymbol(8);
  EXPECT_FALSE(table.IsAugmentedKey(9));
  EXPECT_FALSE(table.IsAugmentedKey(8));
  EXPECT_EQ(table.Find("eight"), -1);

  std::ostringstream text;
  ASSERT_TRUE(table.WriteText(text));
  // The text holds only the added symbols that are left, not the fixed ones.
  EXPECT_EQ(text.str(), "nine\t9\ntwenty\t20\n");
}

TEST(AugmentedSymbolTableTest, GivesNoLabelTwice) {
  AugmentedSymbolTable table{CompactSymbolTable(SparseTable())};
  EXPECT_EQ(table.AddSymbol("eight"), 8);
  EXPECT_EQ(table.AddSymbol("nine"), 9);
  table.RemoveSymbol(9);
  table.RemoveSymbol(8);
  const std::unique_ptr<AugmentedSymbolTable> copy(table.Copy());
  for (AugmentedSymbolTable* t : {&table, copy.get()}) {
    EXPECT_FALSE(t->IsAugmentedKey(9));
    // Labels 8 and 9 are free again but stay retired, since a label handed out earlier must not
    // come to mean another symbol. The copy, made after the removals, has to remember this as
    // well.
    EXPECT_EQ(t->AddSymbol("new"), 10);
    EXPECT_EQ(t->Find(9), "");
  }
}

}  // namespace
}  // namespace speech
