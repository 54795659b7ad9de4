/*
 * Tries the English rules on texts made of spans: which words start a sentence, and which full
 * stops are joined to the word before them. A text is written as one line with bars between its
 * spans; `ContextOf` builds a context from it and `LineOf` turns one back for comparison. The
 * questions go through the interface that `MakeLanguageUtils` returns, not to `SentenceRules`
 * itself. The last test needs no expected values: it holds the pass over a whole text against the
 * answers for single spans.
 */
#include "inputmethod/keyboard/decoder/runtime5/language/sentence-rules.h"

#include <gtest/gtest.h>

#include <memory>
#include <random>

#include "absl/strings/str_join.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "testing/context-text.h"
#include "testing/languages.h"

namespace keyboard {
namespace decoder {
namespace {

class SentenceRulesTest : public ::testing::Test {
 protected:
  // `english_` is made with a pointer to this, so it has to be declared first: members are made in
  // this order and destroyed in reverse.
  DecodingContext decoding_context_;
  std::unique_ptr<LanguageUtilsInterface> english_ =
      MakeLanguageUtils(&decoding_context_, LanguageParams("en"));
};

// The words that start a sentence now or did before.
std::string SentenceStarts(const LanguageUtilsInterface& language, const InputContext& context) {
  const std::vector<bool> starts = language.FindSentenceStarts(context);
  std::vector<std::string> words;
  for (int i = 0; i < context.spans_size(); ++i) {
    const TextSpan& span = context.spans(i);
    // The mark stored in a span counts as much as the fresh answer. Separators are left out: in
    // "(|[Bye^]" the bracket is marked by the test, yet only "Bye" is listed.
    if ((starts[i] || span.starts_sentence()) && !span.is_separator()) words.push_back(span.text());
  }
  return absl::StrJoin(words, ",");
}

// In "U|.|S|.| |[is^]" four spans become the one word "U.S.", and "is" starts nothing. In
// "Hello|.| |[world^]" the full stop stays a span of its own, and "world" starts a sentence.
TEST_F(SentenceRulesTest, KeepsFullStopsThatBelongToWords) {
  const struct {
    std::string_view typed, joined, starts;
  } kCases[] = {
      {"Hello|.| |[world^]", "Hello|.| |[world^]", "Hello,world"},
      {"Mr|.| |[Smith^]", "Mr.| |[Smith^]", "Mr."},
      {"3|.|14| |[is^]", "3.14| |[is^]", "3.14"},
      {"wait|.|.|.| |[what^]", "wait|.|.|.| |[what^]", "wait,what"},
      {"U|.|S|.| |[is^]", "U.S.| |[is^]", "U.S."},
      {"me@x|.|com| |ok|.| |[yes^]", "me@x.com| |ok|.| |[yes^]", "me@x.com,yes"},
      {"me@x|.|com|.| |[yes^]", "me@x.com|.| |[yes^]", "me@x.com,yes"},
      {"Hi|!|[Bye^]", "Hi|!|[Bye^]", "Hi"},
      {"(|[Bye^]", "(|[Bye^]", "Bye"},
      {"a| |.| |[b^]", "a| |.| |[b^]", "a,b"},
      {"end.| |[b^]", "end|.| |[b^]", "end,b"},
      {"a| |(|b|!|)|,| |[c^]", "a| |(|b|!|)|,| |[c^]", "a"},
      {"a| |(|b|?|)| |[c^]", "a| |(|b|?|)| |[c^]", "a"},
      {"a|.| |(|b|?|)| |[c^]", "a|.| |(|b|?|)| |[c^]", "a,b,c"},
      {"a|!| |:|)| |[b^]", "a|!| |:|)| |[b^]", "a,b"},
  };
  for (const auto& c : kCases) {
    InputContext context = ContextOf(c.typed);
    context.mutable_spans(0)->set_starts_sentence(true);
    // Changes the context in place, so both checks below see the repaired spans. It can also
    // split: "end." becomes "end" and ".".
    english_->FixPeriodsAndAbbreviations(&context);
    EXPECT_EQ(LineOf(context), c.joined);
    EXPECT_EQ(SentenceStarts(*english_, context), c.starts) << c.typed;
  }
}

TEST_F(SentenceRulesTest, LeavesGesturesAndTransliterationsAlone) {
  // Works on a copy, so that the text before is still there to compare with. The return value must
  // agree with it: false for no change.
  const auto expect_unchanged = [this](const InputContext& before) {
    InputContext context = before;
    EXPECT_FALSE(english_->FixPeriodsAndAbbreviations(&context));
    EXPECT_EQ(LineOf(context), LineOf(before));
  };
  InputContext context = ContextOf("3.14|[^]");
  // Span 1 is the empty one behind the number, so the gesture is not on the span that holds the
  // full stop.
  context.mutable_spans(1)->mutable_touch_data()->set_is_gesture(true);
  expect_unchanged(context);
  context = ContextOf("Mr|.");
  context.mutable_spans(0)->set_transliteration("mr");
  expect_unchanged(context);

  // An empty marker is not found in empty texts.
  KeyboardLanguageParams params = LanguageParams("en");
  params.set_abbreviation_marker("");
  // The marker is part of the parameters, so it takes new utilities to change it.
  english_ = MakeLanguageUtils(&decoding_context_, params);
  expect_unchanged(ContextOf("a|,|[^]"));
}

TEST_F(SentenceRulesTest, JoinedWordIsCommittedAnew) {
  InputContext context = ContextOf("Mr|.| |[^]");
  // Any id but 0 will do: the test must see it go when the text changes from "Mr" to "Mr.".
  context.mutable_spans(0)->set_segment_id(3);
  english_->FixPeriodsAndAbbreviations(&context);
  EXPECT_EQ(context.spans(0).text(), "Mr.");
  EXPECT_EQ(context.spans(0).segment_id(), 0);
}

TEST_F(SentenceRulesTest, PickedPunctuationEndsASentenceWithoutASpace) {
  InputContext context = ContextOf("Hi|.|[x^]");
  EXPECT_FALSE(english_->IsStartOfSentence(context, 2));
  // The text stays the same; only the source of the full stop changes, and with it the answer for
  // "x".
  context.mutable_spans(1)->set_source(TextSpan::PUNCTUATION_SUGGESTION);
  EXPECT_TRUE(english_->IsStartOfSentence(context, 2));
}

// The pass over a whole text agrees with the question for each span alone.
TEST_F(SentenceRulesTest, OnePassFindsAllSentenceStarts) {
  constexpr const char* kTexts[] = {"",    " ", ".",  "!",  " a", "word", ",",
                                    "x.y", "¿", "\n", ". ", "(",  ")"};
  // The fixed seed gives the same texts in each run, so a failure can be repeated.
  std::mt19937 random(1);
  for (int round = 0; round < 2000; ++round) {
    InputContext context;
    for (int i = 0; i < 8; ++i) {
      TextSpan* span = context.add_spans();
      const std::string text = kTexts[random() % std::size(kTexts)];
      span->set_text(text);
      // The letters find " a", "word" and "x.y", which are never separators. The other texts, the
      // empty one included, are separators about seven times in eight.
      span->set_is_separator(text.find_first_of("awxy") == text.npos && random() % 8 > 0);
      span->set_starts_sentence(random() % 2 == 0);
      span->set_source(random() % 8 == 0 ? TextSpan::PREDICTION : TextSpan::TAP);
    }
    const std::vector<bool> starts = english_->FindSentenceStarts(context);
    for (int i = 0; i < context.spans_size(); ++i) {
      ASSERT_EQ(starts[i], english_->IsStartOfSentence(context, i)) << LineOf(context) << " " << i;
    }
    InputContext updated = context;
    // The marks behind span 0 are first set to the opposite of what is expected, so a span that
    // the update passes over fails the check. Span 0 keeps its mark and is not compared.
    for (int i = 1; i < 8; ++i) updated.mutable_spans(i)->set_starts_sentence(!starts[i]);
    english_->UpdateSentenceStarts(&updated, 0);
    for (int i = 1; i < 8; ++i) ASSERT_EQ(updated.spans(i).starts_sentence(), starts[i]);
  }
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
