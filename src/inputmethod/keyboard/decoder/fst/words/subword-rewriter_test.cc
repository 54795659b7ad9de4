/*
 * Feeds pieces to the rewriter that MakeSubwordRewriter picks and compares the finished words,
 * then checks when there is no rewriter at all and how binding markers are read and written.
 */
#include "inputmethod/keyboard/decoder/fst/words/subword-rewriter.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace keyboard {
namespace decoder {
namespace {

using fst::FstModelParams;

TEST(SubwordRewriterTest, GluesPiecesThatBind) {
  const struct {
    fst::CompoundCapitalizationMode mode;
    std::vector<std::string> pieces;
    std::string word;  // empty when they make none
  } kCases[] = {
      {fst::NO_COMPOUND_RULES, {"auto+", "+bahn"}, "autobahn"},
      {fst::NO_COMPOUND_RULES, {"auto+", "+Bahn"}, "autoBahn"},
      {fst::NO_COMPOUND_RULES, {"auto"}, "auto"},
      {fst::NO_COMPOUND_RULES, {"+"}, "+"},
      {fst::NO_COMPOUND_RULES, {"auto+", "bahn"}, ""},
      {fst::NO_COMPOUND_RULES, {"auto+", "~bahn"}, ""},
      {fst::NO_COMPOUND_RULES, {"+bahn"}, ""},
      {fst::NO_COMPOUND_RULES, {"auto+"}, ""},
      {fst::NO_COMPOUND_RULES, {"auto", "bahn"}, ""},  // complete after the first
      {fst::HYPHEN_COMPOUND_RULES, {"auto+", "+Bahn"}, "Autobahn"},
      {fst::HYPHEN_COMPOUND_RULES, {"Auto+", "+Bahn+", "+hof"}, "autobahnhof"},
      {fst::HYPHEN_COMPOUND_RULES, {"e-+", "+Mail"}, "e-Mail"},
      {fst::HYPHEN_COMPOUND_RULES, {"süd+", "+Ost-~", "~ßen+", "+Tor"}, "Südost-SSentor"},
      {fst::EXTENDED_HYPHEN_COMPOUND_RULES, {"e-+", "+Mail"}, "E-Mail"},
      {fst::EXTENDED_HYPHEN_COMPOUND_RULES, {"E-+", "+mail+", "+bar"}, "e-mailbar"},
  };
  for (const auto& c : kCases) {
    FstModelParams params;
    // Gives + type 1 and ~ type 2, so auto+ cannot be followed by ~bahn.
    params.set_marker_characters("+~");
    params.set_compound_capitalization_mode(c.mode);
    const auto rewriter = MakeSubwordRewriter(params);
    for (int round = 0; round < 2; ++round) {  // after a reset all is as before
      std::string word;
      bool ok = true;
      // Offers no more pieces after the first refusal.
      for (const std::string& piece : c.pieces) ok = ok && rewriter->AddSubword(piece, &word);
      // A refused or unfinished word counts as empty, whatever text was already added: auto+ alone
      // leaves auto in word but is not complete.
      EXPECT_EQ(ok && rewriter->IsComplete() ? word : "", c.word) << c.pieces[0];
      rewriter->Reset();
    }
  }
}

TEST(SubwordRewriterTest, IsForWordModelsWithMarkers) {
  FstModelParams params;
  // No markers are set yet, which alone is enough for null.
  EXPECT_EQ(MakeSubwordRewriter(params), nullptr);
  params.set_marker_characters("+");
  EXPECT_NE(MakeSubwordRewriter(params), nullptr);
  params.set_lm_type(fst::CHAR_LM);
  EXPECT_EQ(MakeSubwordRewriter(params), nullptr);
}

TEST(CompoundBindingTypeDecoderTest, ReadsAndWritesMarkers) {
  // The second marker takes two bytes in UTF-8, so markers have to be told apart by character.
  const CompoundBindingTypeDecoder decoder("+·");
  EXPECT_EQ(decoder.NumBindingTypes(), 3);
  EXPECT_EQ(decoder.DecodeBindingTypes("·x+"), BindingTypes(2, 1));
  // Made of markers only, the piece is a word of its own and binds to nothing.
  EXPECT_EQ(decoder.DecodeBindingTypes("+·"), BindingTypes(0, 0));
  EXPECT_EQ(decoder.StripBindingMarkers("·x+"), "x");
  EXPECT_EQ(decoder.EncodeBindingTypes("x", {2, 1}), "·x+");
  // Type 3 is out of range: with two markers the types are 0 to 2.
  EXPECT_EQ(decoder.EncodeBindingTypes("x", {0, 3}), "");
  EXPECT_FALSE(CompoundBindingTypeDecoder::AreValidMarkers("+·+"));
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
