/*
 * These tests pin down what the language object gives for letter case, character classes, numbers,
 * phrase lists, combination rules and sentence ends. Each test builds its object through the
 * fixture, either from a language code or from parameters it has extended first, and compares
 * results with fixed values. Where one method has many cases, they stand in a table whose rows
 * print their input on failure. The host's settings live in a decoding context shared by the
 * objects of a test, so a test can change them after an object has been built.
 */
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "testing/languages.h"

namespace keyboard {
namespace decoder {
namespace {

using ::testing::ElementsAre;

class LanguageUtilsTest : public ::testing::Test {
 protected:
  std::unique_ptr<LanguageUtilsInterface> Make(const KeyboardLanguageParams& params) {
    return MakeLanguageUtils(&decoding_context_, params);
  }
  std::unique_ptr<LanguageUtilsInterface> Make(std::string_view code) {
    return Make(LanguageParams(code));
  }

  // The language objects keep using this context, so it has to outlive them. Those built in a test
  // body are gone before the fixture is.
  DecodingContext decoding_context_;
};

// "iPhone" keeps its inner capital and small first letter under CapitalizeWords, and double spaces
// survive. ToTitleCase raises one letter, the first behind any leading spaces. Folding drops
// accents, hyphens and apostrophes as well as case.
TEST_F(LanguageUtilsTest, ChangesCase) {
  const auto english = Make("en");
  EXPECT_EQ(english->ToLowerCase("ABC 1"), "abc 1");
  EXPECT_EQ(english->CapitalizeWords("hello  iPhone world"), "Hello  iPhone World");
  EXPECT_EQ(english->ToTitleCase("  hello world"), "  Hello world");
  EXPECT_EQ(english->ToTitleCase("  "), "  ");
  EXPECT_EQ(english->FoldForComparison("Café-Bar's"), "cafebars");

  // Text without any letters, "1" or the empty string, counts as lower case and as neither of the
  // others.
  const struct {
    std::string_view text;
    bool title, lower, upper;
  } kCases[] = {{"Hello World", true, false, false}, {"HELLO", false, false, true},
                {"hello", false, true, false},       {"hEllo", false, false, false},
                {"1", false, true, false},           {"", false, true, false}};
  for (const auto& c : kCases) {
    EXPECT_EQ(english->IsTitleCase(c.text), c.title) << c.text;
    EXPECT_EQ(english->IsLowerCase(c.text), c.lower) << c.text;
    EXPECT_EQ(english->IsUpperCase(c.text), c.upper) << c.text;
  }
}

// The marker stands before the letter that is to be a capital, so "^he^llo" asks for "HeLlo".
// Equal text without a marker is no match, nor is a marked text that is too short, nor a word
// wholly in capitals.
TEST_F(LanguageUtilsTest, ReadsMarkersAsCapitals) {
  const auto english = Make("en");
  const struct {
    std::string_view text, marked;
    bool matches;
  } kCases[] = {{"Hello", "^hello", true},
                {"HeLlo", "^he^llo", true},
                {"hello", "hello", false},
                {"Hello", "^hell", false},
                {"HELLO", "^h^e^l^l^o", false}};
  for (const auto& c : kCases) {
    EXPECT_EQ(english->MatchesMarkedCapitals(c.text, c.marked, {'^'}), c.matches) << c.text;
  }
}

// The three classes overlap: in English a comma is both a separator and a connector, and an emoji
// is both a separator and a word character. The answer also depends on the language, as 漢
// separates words in English but not in Japanese. 0xD800 is a lone surrogate and no valid
// character, so it belongs to no class.
TEST_F(LanguageUtilsTest, PartsWordsFromSeparators) {
  const struct {
    std::string_view language;
    int32_t character;
    bool separator, word, connector;
  } kCases[] = {{"en", 'a', false, true, true},     {"en", ',', true, false, true},
                {"en", '(', true, false, false},    {"en", U'😀', true, true, false},
                {"en", U'漢', true, false, false},  {"en", 0xD800, false, false, false},
                {"en", '_', false, false, false},   {"fr", '!', true, true, true},
                {"ja", U'漢', false, false, false}, {"ja", U'。', true, false, false},
                {"th", U'ท', false, false, false},  {"ko", U'한', false, true, true}};
  for (const auto& c : kCases) {
    const auto language = Make(c.language);
    EXPECT_EQ(language->IsSeparator(c.character), c.separator) << c.language << c.character;
    EXPECT_EQ(language->IsWordCharacter(c.character, 0), c.word) << c.language << c.character;
    EXPECT_EQ(language->IsWordConnector(c.character), c.connector) << c.language << c.character;
  }
}

// Digits may follow letters but not lead them, and two are accepted where three are not: "ab12"
// passes and "ab123" fails. Han characters pass for Chinese and fail for English. A single space
// can be produced, but empty text cannot.
TEST_F(LanguageUtilsTest, KnowsWhatTheDecoderCanProduce) {
  const struct {
    std::string_view language, text;
    bool decodable;
  } kCases[] = {{"en", "", false},    {"en", "don't", true},  {"en", "1ab", false},
                {"en", "ab12", true}, {"en", "ab123", false}, {"en", " ", true},
                {"en", "a_b", false}, {"en", "¼", false},     {"en", "--", false},
                {"en", "a漢", false}, {"zh", "漢字", true},   {"en", "a.b", false}};
  for (const auto& c : kCases) {
    EXPECT_EQ(Make(c.language)->IsDecodable(c.text), c.decodable) << c.language << " " << c.text;
  }
}

// Digits of other scripts count too: "١٢" is a number of two digits and short enough, while "123"
// is too long.
TEST_F(LanguageUtilsTest, ReadsNumbers) {
  const auto english = Make("en");
  EXPECT_TRUE(english->StartsLikeNumber("1-", /*allow_hyphen=*/true));
  EXPECT_FALSE(english->StartsLikeNumber("1-", /*allow_hyphen=*/false));
  EXPECT_TRUE(english->StartsLikeNumber("12a", false));
  EXPECT_FALSE(english->StartsLikeNumber("a1", false));
  EXPECT_TRUE(english->HasNumericHyphenPart("abc-12"));
  EXPECT_FALSE(english->HasNumericHyphenPart("12"));
  EXPECT_TRUE(english->MixesDigitsAndLetters("3rd"));
  EXPECT_FALSE(english->MixesDigitsAndLetters("a,3"));
  EXPECT_TRUE(english->IsShortNumberEmojiOrEmail("١٢"));
  EXPECT_FALSE(english->IsShortNumberEmojiOrEmail("123"));
  EXPECT_FALSE(english->IsShortNumberEmojiOrEmail("me@x.com"));
  KeyboardRuntimeParams params;
  params.mutable_experiment_values()->set_learn_email_addresses(true);
  // The object built above must see this change without being made again, so the setting has to be
  // read at the time of the call. The same address then turns from false to true.
  decoding_context_.SetRuntimeParams(params);
  EXPECT_TRUE(english->IsShortNumberEmojiOrEmail("me@x.com"));
  EXPECT_EQ(english->CountWords("one, two 😀three"), 3);
}

// The index names the last word of a phrase, not its first. With "what BAD luck today", index 2
// matches "Bad luck" whatever the case, while index 1 has seen just "BAD". "bad" is part of a
// phrase and no entry by itself.
TEST_F(LanguageUtilsTest, FindsBadPhrases) {
  KeyboardLanguageParams params = LanguageParams("en");
  for (const char* entry : {"darn", "Bad luck", "very bad luck"}) params.add_bad_phrases(entry);
  const auto english = Make(params);
  EXPECT_TRUE(english->IsInSingleWordList("darn"));
  EXPECT_FALSE(english->IsInSingleWordList("bad"));
  const std::vector<std::string> words = {"what", "BAD", "luck", "today"};
  EXPECT_FALSE(english->MatchesPhraseList(words, 0));
  EXPECT_FALSE(english->MatchesPhraseList(words, 1));
  EXPECT_TRUE(english->MatchesPhraseList(words, 2));

  // The last letter of a Greek word has a small form of its own, in the list as in the text.
  KeyboardLanguageParams greek_params = LanguageParams("el");
  greek_params.add_bad_phrases("ΟΔΟΣ ΤΟΥ");
  const auto greek = Make(greek_params);
  for (const char* first : {"ΟΔΟΣ", "Οδος", "οδος"}) {
    EXPECT_TRUE(greek->MatchesPhraseList({std::string(first), "του"}, 1)) << first;
  }
}

// A pattern that does not compile is passed over and must not stop the rules after it.
TEST_F(LanguageUtilsTest, RewritesCombinations) {
  KeyboardLanguageParams params = LanguageParams("hi");
  const auto add_rule = [&params](const char* pattern, const char* replacement) {
    CombinationRule* rule = params.mutable_combination_rules()->add_rules();
    rule->set_pattern(pattern);
    rule->set_replacement(replacement);
  };
  add_rule("(broken", "never");
  add_rule("a(b+)$", "\uEE5C1c");  // a private character stands for the backslash
  add_rule("a", "late");
  const auto hindi = Make(params);
  // The second rule takes "abb" at the end, keeps the group "bb" and adds "c", which gives "xbbc".
  // Had the rule for "a" gone first, the text would be "xlatebb" and the second pattern could not
  // match. No "a" is left afterwards, so another call reports no change.
  std::string text = "xabb";
  EXPECT_TRUE(hindi->ApplyCombinationRules(&text));
  EXPECT_EQ(text, "xbbc");
  EXPECT_FALSE(hindi->ApplyCombinationRules(&text));
}

TEST_F(LanguageUtilsTest, TakesTheHostsDoubleSpaceTextEvenWhenEmpty) {
  const auto english = Make("en");
  EXPECT_EQ(english->GetDoubleSpacePeriodText(), ". ");
  KeyboardRuntimeParams params;
  // Set to empty is not the same as unset: unset gives ". ", but an empty text from the host is
  // taken as it is.
  params.set_double_space_period_text("");
  decoding_context_.SetRuntimeParams(params);
  EXPECT_EQ(english->GetDoubleSpacePeriodText(), "");
  // An empty span equals the empty double-space text here, yet it must not count as a sentence
  // end.
  EXPECT_FALSE(english->EndsSentence(TextSpan()));
}

// Default parameters name no language, so the result is null and callers have to check for it.
TEST_F(LanguageUtilsTest, NeedsALanguageCode) {
  EXPECT_EQ(Make(KeyboardLanguageParams()), nullptr);
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
