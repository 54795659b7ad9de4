#include "inputmethod/keyboard/decoder/fst/words/bise-symbols.h"

#include <gtest/gtest.h>

#include <sstream>
#include <string>

#include "inputmethod/keyboard/decoder/fst/proto/fst-model-params.pb.h"

namespace keyboard {
namespace decoder {
namespace fst {
namespace {

class BiseSymbolsTest : public testing::Test {
 protected:
  BiseSymbolsTest() {
    params_.set_word_terminator_symbol("</w>");
    symbols_.AddSymbol("<epsilon>", 0);
    symbols_.AddSymbol("B___auto", 1);
    symbols_.AddSymbol("I___bahn", 2);
    symbols_.AddSymbol("E___en", 4);
    symbols_.AddSymbol("S___a", 5);
    symbols_.AddSymbol("xy", 6);
    symbols_.AddSymbol("</w>", 7);
  }

  void ExpectSegments(const BiseSymbols& bise) {
    const struct {
      int32_t label;
      bool is_segment, begins, ends;
      std::string text;
    } kCases[] = {
        {1, true, true, false, "auto"}, {2, true, false, false, "bahn"},
        {3, false, false, false, ""},   {4, true, false, true, "en"},
        {5, true, true, true, "a"},     {7, false, false, false, ""},
    };
    EXPECT_TRUE(bise.IsValid());
    for (const auto& c : kCases) {
      EXPECT_EQ(bise.IsSegment(c.label), c.is_segment) << c.label;
      EXPECT_EQ(bise.IsBegin(c.label), c.begins) << c.label;
      EXPECT_EQ(bise.IsEnd(c.label), c.ends) << c.label;
      EXPECT_EQ(bise.SubwordText(c.label), c.text) << c.label;
    }
    EXPECT_FALSE(bise.InRange(8));
    EXPECT_FALSE(bise.IsSegment(-1));
  }

  ::fst::SymbolTable symbols_;
  FstModelParams params_;
};

TEST_F(BiseSymbolsTest, TellsRolesAndTexts) {
  ExpectSegments(BiseSymbols(&symbols_, params_));
  params_.set_max_bise_text_length(3);  // no table: "auto" is longer
  ExpectSegments(BiseSymbols(&symbols_, params_));
  params_.set_max_bise_text_length(4);
  ExpectSegments(BiseSymbols(&symbols_, params_));

  params_.set_bise_end_prefix("E__");
  EXPECT_FALSE(BiseSymbols::HasValidPrefixes(params_));
}

TEST_F(BiseSymbolsTest, ReadsWhatItWritesAndNothingLess) {
  std::ostringstream out;
  out << "start";
  ASSERT_TRUE(BiseSymbols(&symbols_, params_).Write(out));
  const std::string file = out.str();
  for (size_t size = 5; size <= file.size(); ++size) {
    std::istringstream in(file.substr(0, size));
    in.seekg(5);
    const auto read = BiseSymbols::Read(&symbols_, 4, in, "test");
    ASSERT_EQ(read != nullptr, size == file.size()) << size;
    if (read != nullptr) ExpectSegments(*read);
  }
}

}  // namespace
}  // namespace fst
}  // namespace decoder
}  // namespace keyboard
