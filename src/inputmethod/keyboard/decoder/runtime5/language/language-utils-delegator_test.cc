/*
 * Runs `LanguageUtilsDelegator` over the real rules of single languages, made from test
 * parameters, and checks which language answers and how spans are changed. The cases that change
 * spans write a context as one line, turn it into an `InputContext`, call one operation and
 * compare the line that comes back. In these lines `|` parts spans, brackets hold the composing
 * region, `^` is the cursor and `~` a separator without text.
 */
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-delegator.h"

#include <gtest/gtest.h>

#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "inputmethod/keyboard/decoder/runtime5/params/flag-guards.h"
#include "testing/context-text.h"
#include "testing/languages.h"

namespace keyboard {
namespace decoder {
namespace {

class LanguageUtilsDelegatorTest : public ::testing::Test {
 protected:
  // Guards are set through a free function, not on the fixture, so one left on would reach the
  // tests that follow.
  ~LanguageUtilsDelegatorTest() override { SetFlagGuards(FlagGuards()); }

  std::unique_ptr<LanguageUtilsInterface> Make(std::string_view code) {
    return MakeLanguageUtils(&decoding_context_, LanguageParams(code));
  }

  // The rules keep a pointer to this, so it has to outlive the delegators that the test bodies
  // create.
  DecodingContext decoding_context_;
};

TEST_F(LanguageUtilsDelegatorTest, AsksTheLanguageWithTheNumber) {
  LanguageUtilsDelegator languages(Make("en"));
  languages.AddDelegate(Make("fr"));
  // Numbers go by order, repeats included: `en_US` gets 1 and 2, `fr` gets 3. That makes two
  // languages but three numbers, with 0 and 4 unknown.
  for (const char* name : {"en_US", "en_US", "fr"}) languages.AddLanguage(name);
  EXPECT_EQ(languages.NumLanguages(), 2);
  EXPECT_EQ(languages.GetLanguageCodeForIndex(0), "");
  EXPECT_EQ(languages.GetLanguageCodeForIndex(2), "en_US");
  EXPECT_EQ(languages.GetLanguageCodeForIndex(3), "fr");
  EXPECT_EQ(languages.GetLanguageCodeForIndex(4), "");
  // Number 2 is named `en_US` while the rules are kept as `en`, so the main language answers, as
  // it does for number 4.
  EXPECT_FALSE(languages.IsWordCharacter('!', 2));  // no rules go by this name
  EXPECT_TRUE(languages.IsWordCharacter('!', 3));
  EXPECT_FALSE(languages.IsWordCharacter('!', 4));
}

// The phrase is listed for French alone, which is not the main language here.
TEST_F(LanguageUtilsDelegatorTest, AnyLanguageKnowsBadWords) {
  LanguageUtilsDelegator languages(Make("en"));
  KeyboardLanguageParams french = LanguageParams("fr");
  french.add_bad_phrases("zut");
  languages.AddDelegate(MakeLanguageUtils(&decoding_context_, french));
  EXPECT_TRUE(languages.IsInSingleWordList("zut"));
}

// A comma wants a space behind it and an opening bracket does not. French also wants one before
// `!`. Rows that already have a separator must not get a second.
TEST_F(LanguageUtilsDelegatorTest, PutsASpaceWhereWordsRunTogether) {
  const struct {
    std::string_view language, before, after;
  } kCases[] = {
      {"en", "hello|[world^]", "hello| |[world^]"},
      {"en", "hello| |[world^]", "hello| |[world^]"},
      {"en", "hello|[!^]", "hello|[!^]"},
      {"fr", "hello|[!^]", "hello| |[!^]"},
      {"en", "hello|,|[world^]", "hello|,| |[world^]"},
      {"en", "(|[world^]", "(|[world^]"},
      {"en", "😀|[world^]", "😀| |[world^]"},
      {"en", "😀|[😀^]", "😀|[😀^]"},
      {"en", "[world^]", "[world^]"},
      {"th", "ที่|[นี่^]", "ที่|~|[นี่^]"},
      {"th", "ที่|~|[นี่^]", "ที่|~|[นี่^]"},
  };
  for (const auto& c : kCases) {
    const LanguageUtilsDelegator languages(Make(c.language));
    InputContext context = ContextOf(c.before);
    languages.InsertAutoSpaceBeforeComposing(context.start_of_composing_span_index(), &context);
    EXPECT_EQ(LineOf(context), c.after) << c.language;
  }
}

TEST_F(LanguageUtilsDelegatorTest, LeavesWhatTheUserWroteOverASpace) {
  const LanguageUtilsDelegator languages(Make("en"));
  InputContext context = ContextOf("hello|,|[world^]");
  TextSpan* const overwritten = context.mutable_spans(1)->mutable_original_span();
  overwritten->set_source(TextSpan::AUTOSPACE_AFTER_PUNCTUATION);
  overwritten->set_text(" ");
  FlagGuards guards;
  guards.add_guards(FlagGuards::GUARD_OVERWRITTEN_SPACES);
  SetFlagGuards(guards);
  languages.InsertAutoSpaceBeforeComposing(2, &context);
  EXPECT_EQ(LineOf(context), "hello|,|[world^]");
  SetFlagGuards(FlagGuards());
  // The context is still as it was before the first call, so the guard alone makes the difference.
  languages.InsertAutoSpaceBeforeComposing(2, &context);
  EXPECT_EQ(LineOf(context), "hello|,| |[world^]");
}

// A separator that is asked for is still left out where none is needed: before a comma that
// follows, or after an opening bracket.
TEST_F(LanguageUtilsDelegatorTest, OpensTheNextWord) {
  const struct {
    std::string_view language, before, after;
    bool add_separator;
  } kCases[] = {
      {"en", "[hello^]", "hello|[^]", false},
      {"en", "[hello^]", "hello| |[^]", true},
      {"en", "[hello^]|world", "hello| |[^]|world", true},
      {"en", "[hello^]|, world", "hello|[^]|, world", true},
      {"th", "[ที่^]", "ที่|~|[^]", true},
      {"en", "[(^]", "(|[^]", true},
  };
  for (const auto& c : kCases) {
    const LanguageUtilsDelegator languages(Make(c.language));
    InputContext context = ContextOf(c.before);
    languages.StartNewComposingSpan(&context, c.add_separator);
    EXPECT_EQ(LineOf(context), c.after);
  }
}

// The space behind the cursor stays inside its span, and a separator at the very start does not
// leave an empty span before it.
TEST_F(LanguageUtilsDelegatorTest, SplitsTypedWordsBeforeSeparators) {
  const struct {
    std::string_view before, after;
  } kCases[] = {{"[ab😀cd^]", "[ab|😀cd^]"}, {"[a b c^ d]", "[a| b| c^ d]"}, {"[ ^]", "[ ^]"}};
  for (const auto& c : kCases) {
    const LanguageUtilsDelegator languages(Make("en"));
    InputContext context = ContextOf(c.before);
    languages.SplitCursorSpanIntoWords(&context);
    EXPECT_EQ(LineOf(context), c.after);
  }
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
