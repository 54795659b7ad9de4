/*
 * Tests the way from a raw text to the features of a network, and the script detectors on the way.
 * SetupExtractor plays the model by writing the two parameters under the prefix "p". Extract cuts
 * a text into lowercase words and runs one embedding space over them. Its pairs are mostly
 * compared exactly, so the order of features matters as well as their weights.
 */
#include "nlp/vask/feature-extractor.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "nlp/vask/lang-id-text.h"
#include "nlp/vask/script-detector.h"

namespace nlp_vask::mobile {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Setup refuses this function without include_terminators=true, as the refusal cases below show.
constexpr char kTriples[] = "continuous-bag-of-ngrams(include_terminators=true)";

bool SetupExtractor(const std::string& features, const std::string& dims,
                    EmbeddingFeatureExtractor* extractor) {
  ParameterContext parameters;
  parameters.Set("p_features", features);
  parameters.Set("p_embedding_dims", dims);
  return extractor->Setup(parameters, "p");
}

// Pairs of id and weight, in the order found.
std::vector<std::pair<int32_t, float>> Extract(const std::string& feature,
                                               const std::string& text) {
  EmbeddingFeatureExtractor extractor;
  // ASSERT_TRUE cannot stand here, because it needs a function that returns void.
  EXPECT_TRUE(SetupExtractor(feature, "1", &extractor)) << feature;
  const auto features = extractor.ExtractFeatures(lang_id::LangIdPreprocessText(text, true));
  std::vector<std::pair<int32_t, float>> found;
  for (const Feature& f : features[0]) {
    found.emplace_back(f.id, f.weight);
  }
  return found;
}

TEST(LangIdTextTest, CutsTextIntoWords) {
  // In "a1Ж" the digit ends one word and belongs to none. The byte E2 announces three bytes, so
  // the "A" and "B" after it are swallowed and stay capitals even in lowercase. The text with a
  // zero byte needs its length, or the string would end there before the code under test sees it.
  const struct {
    std::string text;
    std::vector<std::string> words, lowercase;
  } kCases[] = {
      {"Hello, WÖRLD 42!", {"^Hello$", "^WÖRLD$"}, {"^hello$", "^wörld$"}},
      {"a1Ж", {"^a$", "^Ж$"}, {"^a$", "^ж$"}},
      {"", {}, {}},
      {"7 + 8", {}, {}},
      {"caf\xc3", {"^caf$"}, {"^caf$"}},  // ends inside a character
      {"ab\xe2\x41\x42y",
       {"^ab\xe2\x41\x42y$"},
       {"^ab\xe2\x41\x42y$"}},  // no character, but three bytes
      {std::string("ab\0cd", 5), {"^ab$"}, {"^ab$"}},
  };
  for (const auto& c : kCases) {
    EXPECT_EQ(lang_id::LangIdPreprocessText(c.text, false), c.words) << c.text;
    EXPECT_EQ(lang_id::LangIdPreprocessText(c.text, true), c.lowercase) << c.text;
  }
}

// The numbers were computed apart, in another language.
TEST(FeatureExtractorTest, HashesTriplesOfCharacters) {
  // Marks count as characters: "^hello$" has seven and so five triples, and the two words of the
  // first case give ten. "aa aa" has four triples but two different ones, each with 2/4 of the
  // weight.
  const struct {
    const char* text;
    std::vector<int32_t> ids;
  } kCases[] = {
      {"Hello, wörld 42!", {2891, 9229, 2644, 5857, 14, 2394, 1990, 8241, 1409, 5825}},
      {"aa aa", {2105, 4439}},
      {"ñandú", {8423, 4268, 2437, 634, 4489}},
      {"5", {}},
  };
  for (const auto& c : kCases) {
    std::vector<std::pair<int32_t, float>> expected;
    // Equal shares fit these cases because the different triples of a text come equally often. For
    // "5" the loop does not run, so nothing is divided by zero.
    for (const int32_t id : c.ids) expected.emplace_back(id, 1.0f / c.ids.size());
    EXPECT_EQ(Extract(kTriples, c.text), expected) << c.text;
  }
  // "^a$" and "^b$" have three characters each, too few for a piece of four.
  EXPECT_THAT(Extract("continuous-bag-of-ngrams(include_terminators=true,size=4)", "a b"),
              IsEmpty());
  // Without "continuous" in its name, a feature counts as 1 however often it comes.
  EXPECT_THAT(Extract(std::string(kTriples) + ":triples", "a b"),
              ElementsAre(testing::Pair(testing::_, 1.0f), testing::Pair(testing::_, 1.0f)));
}

TEST(FeatureExtractorTest, SharesOutScripts) {
  const std::string tiny = "continuous-bag-of-relevant-scripts";
  const std::string approx = tiny + "(script_detector_name=approx-unicode-script-detector)";
  using Scripts = std::vector<std::pair<int32_t, float>>;
  // The marks around a word do not count: three ASCII letters of five give 0.6, the two with
  // accents 0.4.
  EXPECT_EQ(Extract(tiny, "ñandú"), (Scripts{{1, 0.6f}, {2, 0.4f}}));
  EXPECT_EQ(Extract(tiny, "αβжд 1"), (Scripts{{5, 0.5f}, {6, 0.5f}}));
  // Six scripts means numbers 0 to 5. Script 6 is left out before the shares are taken, so script
  // 5 gets the whole instead of half.
  EXPECT_EQ(Extract(tiny + "(num_supported_scripts=6)", "αβжд"), (Scripts{{5, 1.0f}}));
  // The pairs come by rising number, not in the order of the text: "ж" with 8 stands before "α"
  // with 14.
  EXPECT_EQ(Extract(approx, "αβжñ"), (Scripts{{8, 0.25f}, {14, 0.5f}, {25, 0.25f}}));
  EXPECT_EQ(Extract(approx, "𐴀"), Scripts());  // number 182, more than the default knows
}

TEST(ScriptDetectorTest, KnowsTheEdges) {
  const auto tiny = ScriptDetectorRegistry::Get().Create("tiny-script-detector");
  const auto approx = ScriptDetectorRegistry::Get().Create("approx-unicode-script-detector");
  // The characters lie at the borders of ranges, and the two detectors draw them differently:
  // U+0500 is no longer 6 for the tiny one, but still 8 for the other, like U+0400.
  const struct {
    const char* character;
    int32_t tiny, approx;
  } kCases[] = {
      {"", 0, 103},       {"7", 1, 103},         {"z", 1, 25},           {"\u036F", 2, 103},
      {"\u0370", 5, 14},  {"\u0400", 6, 8},      {"\u0500", 2, 8},       {"\u0590", 7, 103},
      {"\u05D0", 7, 19},  {"\u06FF", 8, 2},      {"\u0700", 2, 34},      {"\u1100", 9, 18},
      {"\u3040", 3, 103}, {"\u3041", 10, 20},    {"\u30A0", 11, 103},    {"\u30FA", 11, 22},
      {"\u3100", 3, 103}, {"\U0002FA1D", 4, 17}, {"\U0002FA1E", 4, 103},
  };
  for (const auto& c : kCases) {
    EXPECT_EQ(tiny->GetScript(c.character), c.tiny) << c.character;
    EXPECT_EQ(approx->GetScript(c.character), c.approx) << c.character;
  }
}

TEST(FeatureExtractorTest, RefusesWhatItCannotDo) {
  const std::string ngrams = "continuous-bag-of-ngrams";
  // The last three fail outside the functions: a stray bracket is a mistake in the syntax, "one"
  // is no number, and "1;1" has two dimensions for one space.
  const std::pair<std::string, std::string> kCases[] = {
      {"unheard-of", "1"},
      {ngrams, "1"},  // words always have marks at both ends
      {ngrams + "(include_terminators=true,include_spaces=true)", "1"},
      {ngrams + "(include_terminators=true,use_equal_weight=true)", "1"},
      {ngrams + "(include_terminators=true,id_dim=0)", "1"},
      {ngrams + "(include_terminators=true,size=0)", "1"},
      {"continuous-bag-of-relevant-scripts(num_supported_scripts=-1)", "1"},
      {"continuous-bag-of-relevant-scripts(script_detector_name=x)", "1"},
      {std::string(kTriples) + "(", "1"},
      {kTriples, "one"},
      {kTriples, "1;1"},
  };
  for (const auto& [features, dims] : kCases) {
    // Each case needs a new extractor, since Setup adds to the spaces that are already there.
    EmbeddingFeatureExtractor extractor;
    EXPECT_FALSE(SetupExtractor(features, dims, &extractor)) << features << " " << dims;
  }
}

}  // namespace
}  // namespace nlp_vask::mobile
