/*
 * Tests the parser of feature descriptions together with the writer. Accepted texts are parsed and
 * written back, which shows their structure in one comparison. Names are not written, so a
 * separate test looks at them and at the raw parameters.
 */
#include "nlp/vask/fel-parser.h"

#include <gtest/gtest.h>

namespace nlp_vask::mobile {
namespace {

std::string Repeated(const std::string& text, int times) {
  std::string result;
  while (times-- > 0) result += text;
  return result;
}

TEST(FelParserTest, ReadsAndWritesFeatures) {
  // The last case has 64 levels, the most that the parser takes.
  const struct {
    std::string source;
    std::vector<std::string> features;
  } kCases[] = {
      {"f(5,b=c)", {"f(5,b=\"c\")"}},
      {"f(b=-1,c=\"x,y)\")", {"f(b=\"-1\",c=\"x,y)\")"}},
      {"a.b(2).c", {"a.b(2).c"}},
      {"a{b c}", {"a { b c } "}},
      {"a{b{c d} e}", {"a { b { c d }  e } "}},
      {"one # and more\n two(3):name # last", {"one", "two(3)"}},
      {" \n# nothing", {}},
      {"a" + Repeated(".a", 63), {"a" + Repeated(".a", 63)}},
  };
  for (const auto& c : kCases) {
    std::vector<FeatureDescriptor> features;
    EXPECT_TRUE(ParseFel(c.source, &features)) << c.source;
    std::vector<std::string> written;
    for (const FeatureDescriptor& feature : features) written.push_back(FelToString(feature));
    EXPECT_EQ(written, c.features) << c.source;
  }
}

TEST(FelParserTest, KeepsNamesAndParameters) {
  std::vector<FeatureDescriptor> features;
  ASSERT_TRUE(ParseFel("f(010,k=a/b-c_d,k=2):\"my f\"", &features));
  EXPECT_EQ(features[0].name, "my f");
  // A leading zero makes the number octal.
  EXPECT_EQ(features[0].argument, 8);
  // Both parameters called k are kept, in the order written.
  const std::vector<std::pair<std::string, std::string>> kParameters = {{"k", "a/b-c_d"},
                                                                        {"k", "2"}};
  EXPECT_EQ(features[0].parameters, kParameters);
}

TEST(FelParserTest, RefusesMistakes) {
  // 2147483648 is one more than an int32_t can hold. In "f(a=1) )g" the feature is complete, and
  // the bracket after it begins no other.
  const std::string kCases[] = {
      "f()",
      "f(a=1",
      "f(a)",
      "f(a=)",
      "f(1.5)",
      "f(2147483648)",
      "f=g",
      "f:",
      "f{g",
      "f.",
      "f(a=\"",
      "f(a=1) )g",
      "5",
      "{f}",
      "f(+)",                    // a sign alone
      "a" + Repeated(".a", 64),  // damaged files could nest without end
      "a" + Repeated("{a", 100000),
  };
  for (const std::string& source : kCases) {
    std::vector<FeatureDescriptor> features;
    // Cut short because the longest source has 200001 characters.
    EXPECT_FALSE(ParseFel(source, &features)) << source.substr(0, 80);
  }
}

}  // namespace
}  // namespace nlp_vask::mobile
