#include "inputmethod/keyboard/decoder/inputcontext/input-context-parser.h"

#include <gtest/gtest.h>

#include <memory>
#include <random>
#include <string>

#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "testing/context-text.h"
#include "testing/languages.h"

namespace keyboard {
namespace decoder {
namespace {

constexpr auto kNoCaps = KeyboardRuntimeParams::CAPS_MODE_OFF;

class InputContextParserTest : public ::testing::Test {
 protected:
  // A text with the cursor ("^") or a selection ("<" and ">") in it.
  static ParseInputContextRequest RequestOf(std::string_view text) {
    ParseInputContextRequest request;
    const size_t start = text.find_first_of("^<");
    const size_t end = text.find_first_of("^>");
    request.set_text_before_selection(std::string(text.substr(0, start)));
    if (end > start) {
      request.set_selected_text(std::string(text.substr(start + 1, end - start - 1)));
    }
    request.set_text_after_selection(std::string(text.substr(end + 1)));
    return request;
  }

  InputContext Parse(std::string_view language, const ParseInputContextRequest& request,
                     KeyboardRuntimeParams::CapsMode caps_mode = kNoCaps) {
    const auto utils = MakeLanguageUtils(&decoding_context_, LanguageParams(language));
    return InputContextParser(utils.get()).Parse(caps_mode, request);
  }

  DecodingContext decoding_context_;
};

TEST_F(InputContextParserTest, CutsTextIntoSpans) {
  const struct {
    const char *language, *text, *spans;
  } kCases[] = {
      {"en", "^", "[^]"},
      {"en", "hello world^", "hello| |[world^]"},
      {"en", "hello ^", "hello| |[^]"},
      {"en", "hello ^world", "hello| |[^world]"},
      {"en", "hello^ world", "[hello^]| |world"},
      {"en", "hello wo^rld", "hello| |[wo^rld]"},
      {"en", "^ hello", "[^]| |hello"},
      {"en", "^hello", "[^hello]"},
      {"en", "hello <world>", "hello| |[<world>]"},
      {"en", "hello<, wor>ld", "hello|[<,| |wor>ld]"},
      {"en", "<all>", "[<all>]"},
      {"en", "a, ^ b", "a|,| |[^]| |b"},
      {"en", "a 1\uFE0F\u20E3🇩🇪🇫🇷👨‍👩‍👧👍🏽b^",
       "a| |1\uFE0F\u20E3|🇩🇪|🇫🇷|👨‍👩‍👧|👍🏽|[b^]"},
      {"en", "🏴󠁧󠁢󠁥󠁮󠁧󠁿 👩‍x^",
       "🏴󠁧󠁢󠁥󠁮󠁧󠁿| |👩‍|[x^]"},
      {"si", "ශ්‍රී ලංකා^", "ශ්‍රී| |[ලංකා^]"},
      {"zh", "你好ab^", "你|好|[ab^]"},
      {"zh", "你^好", "你|[^]|好"},
      {"zh", "^你", "[^]|你"},
      {"ko", "한국 말^", "한국| |[말^]"},
  };
  for (const auto& c : kCases) {
    const InputContext context = Parse(c.language, RequestOf(c.text));
    EXPECT_EQ(LineOf(context), c.spans) << c.text;
    EXPECT_EQ(ValidateInputContext(context), InputContextError::kNone) << c.text;
  }
}

TEST_F(InputContextParserTest, SentencesAndFullStops) {
  const struct {
    const char *text, *spans, *starts;
  } kCases[] = {
      {"Hello. world^", "Hello|.| |[world^]", "Hello,world,"},
      {"Mr. Smith^", "Mr.| |[Smith^]", "Mr.,"},
      {"3.14 is^", "3.14| |[is^]", "3.14,"},
      {"wait... what^", "wait|.|.|.| |[what^]", "wait,what,"},
      {"U.S. is^", "U.S.| |[is^]", "U.S.,"},
      {"me@x.com ok. yes^", "me@x.com| |ok|.| |[yes^]", "me@x.com,yes,"},
      {"Hi!Bye^", "Hi|!|[Bye^]", "Hi,"},
      {"a . b^", "a| |.| |[b^]", "a,b,"},
  };
  for (const auto& c : kCases) {
    const InputContext context = Parse("en", RequestOf(c.text));
    EXPECT_EQ(LineOf(context), c.spans) << c.text;
    std::string starts;
    for (const TextSpan& span : context.spans()) {
      if (span.starts_sentence()) starts += span.text() + ",";
    }
    EXPECT_EQ(starts, c.starts) << c.text;
  }
}

TEST_F(InputContextParserTest, ShiftMode) {
  const struct {
    KeyboardRuntimeParams::CapsMode caps_mode;
    const char* text;
    ShiftMode shift_mode;
  } kCases[] = {
      {KeyboardRuntimeParams::CAPS_MODE_SENTENCES, "^", SHIFT_MODE_NEXT},
      {KeyboardRuntimeParams::CAPS_MODE_SENTENCES, "hi. ^", SHIFT_MODE_NEXT},
      {KeyboardRuntimeParams::CAPS_MODE_SENTENCES, "hi ^", SHIFT_MODE_OFF},
      {KeyboardRuntimeParams::CAPS_MODE_WORDS, "hi ^", SHIFT_MODE_NEXT},
      {KeyboardRuntimeParams::CAPS_MODE_WORDS, "hi^", SHIFT_MODE_OFF},
      {KeyboardRuntimeParams::CAPS_MODE_CHARACTERS, "hi^", SHIFT_MODE_ALL},
      {kNoCaps, "^", SHIFT_MODE_OFF},
  };
  for (const auto& c : kCases) {
    EXPECT_EQ(Parse("en", RequestOf(c.text), c.caps_mode).shift_mode(), c.shift_mode) << c.text;
  }
  ParseInputContextRequest request = RequestOf("hi^");
  request.mutable_input_context()->set_shift_mode(SHIFT_MODE_ALL);
  EXPECT_EQ(Parse("en", request).shift_mode(), SHIFT_MODE_ALL);
}

TEST_F(InputContextParserTest, KeepsWhatWasKnown) {
  ParseInputContextRequest request = RequestOf("so he^llo world");
  InputContext* previous = request.mutable_input_context();
  *previous = ContextOf("so| |hello| |[world^]");
  previous->set_segment_counter(6);
  previous->set_last_candidate_id(30);
  previous->mutable_spans(2)->set_segment_id(6);
  previous->mutable_spans(2)->add_candidates()->set_text("hell");
  previous->mutable_spans(2)->mutable_original_span()->set_text("helo");
  const InputContext context = Parse("en", request);
  EXPECT_EQ(LineOf(context), "so| |[he^llo]| |world");
  EXPECT_EQ(context.spans(2).segment_id(), 6);
  EXPECT_EQ(context.spans(2).candidates(0).text(), "hell");
  EXPECT_EQ(context.spans(2).original_span().text(), "helo");
  EXPECT_EQ(context.spans(4).segment_id(), 7);  // it was being composed
  EXPECT_EQ(context.last_candidate_id(), 30);

  // Of a text that repeats itself, the session knows the end.
  request = RequestOf("so so ^");
  *request.mutable_input_context() = ContextOf("so| |[^]");
  request.mutable_input_context()->mutable_spans(1)->set_source(TextSpan::AUTO_GENERATED);
  const InputContext repeated = Parse("en", request);
  EXPECT_NE(repeated.spans(1).source(), TextSpan::AUTO_GENERATED);
  EXPECT_EQ(repeated.spans(3).source(), TextSpan::AUTO_GENERATED);

  // What is known of a blank or a mark alone may be true of another one.
  for (const std::string mark : {" ", "."}) {
    request = RequestOf("so" + mark + "^" + mark);
    *request.mutable_input_context() = ContextOf("[^]|" + mark);
    request.mutable_input_context()->mutable_spans(1)->set_source(TextSpan::VOICE_IME);
    EXPECT_NE(Parse("en", request).spans(1).source(), TextSpan::VOICE_IME) << mark;
  }

  // So may what is known of a word that was cut.
  request = RequestOf("so no ^");
  *request.mutable_input_context() = ContextOf("o| |yes|[^]");
  request.mutable_input_context()->mutable_spans(0)->set_at_cut_edge(true);
  request.mutable_input_context()->mutable_spans(1)->set_source(TextSpan::AUTO_GENERATED);
  EXPECT_NE(Parse("en", request).spans(3).source(), TextSpan::AUTO_GENERATED);

  // A dictated number has more spans than a parsed one.
  request = RequestOf("a 3.5 a ^");
  *request.mutable_input_context() = ContextOf("a| |3|.|5|[^]");
  request.mutable_input_context()->mutable_spans(1)->set_source(TextSpan::AUTO_GENERATED);
  const InputContext with_number = Parse("en", request);
  EXPECT_EQ(with_number.spans(1).source(), TextSpan::AUTO_GENERATED);
  EXPECT_NE(with_number.spans(5).source(), TextSpan::AUTO_GENERATED);
  // Other words keep all.
  request = RequestOf("a b.c^");
  *request.mutable_input_context() = ContextOf("a| |b.c|[^]");
  request.mutable_input_context()->mutable_spans(2)->add_candidates()->set_text("b.d");
  EXPECT_EQ(Parse("en", request).spans(2).candidates_size(), 1);
}

TEST_F(InputContextParserTest, TextsCutByTheClient) {
  ParseInputContextRequest request = RequestOf("lo world ^ag");
  request.set_text_before_cut(true);
  request.set_text_after_cut(true);
  *request.mutable_input_context() = ContextOf("hello| |world| |[^]");
  request.mutable_input_context()->mutable_spans(2)->set_segment_id(3);
  const InputContext context = Parse("en", request);
  EXPECT_EQ(LineOf(context), "lo| |world| |[^ag]");
  EXPECT_TRUE(context.spans(0).at_cut_edge());
  EXPECT_TRUE(context.spans(0).not_decodable());
  EXPECT_FALSE(context.spans(0).starts_sentence());
  EXPECT_TRUE(context.spans(4).at_cut_edge());

  request.set_text_before_selection("caf\xc3");
  EXPECT_EQ(Parse("en", request).spans_size(), 0);

  ParseInputContextRequest empty;
  empty.set_text_after_cut(true);
  EXPECT_FALSE(Parse("en", empty).spans(0).at_cut_edge()) << "there is no word to cut";
}

// Any two texts can be matched, and no character comes or goes.
TEST_F(InputContextParserTest, AnyEarlierContextWillDo) {
  std::mt19937 random(3);
  const auto random_text = [&](int size) {
    static constexpr const char* kTexts[] = {"a", "b", " ", " ", ".", "mr", "你", "😀", "\u200D"};
    std::string text;
    for (int i = 0; i < size; ++i) text += kTexts[random() % std::size(kTexts)];
    return text;
  };
  for (const char* language : {"en", "zh", "th"}) {
    const auto utils = MakeLanguageUtils(&decoding_context_, LanguageParams(language));
    const InputContextParser parser(utils.get());
    InputContext previous;
    for (int i = 0; i < 3000; ++i) {
      ParseInputContextRequest request;
      request.set_text_before_selection(random_text(random() % 5));
      if (random() % 3 == 0) request.set_selected_text(random_text(1 + random() % 3));
      request.set_text_after_selection(random_text(random() % 5));
      request.set_text_before_cut(random() % 4 == 0);
      // As edits leave it: with empty spans and parts of words.
      for (int k = random() % 3; k > 0 && previous.spans_size() > 0; --k) {
        InsertEmptySpan(random() % (previous.spans_size() + 1), &previous);
        if (random() % 2) previous.mutable_spans(random() % previous.spans_size())->set_text("b");
      }
      if (previous.spans_size() > 0) *request.mutable_input_context() = previous;
      previous = parser.Parse(kNoCaps, request);
      ASSERT_EQ(ValidateInputContext(previous), InputContextError::kNone) << LineOf(previous);
      ASSERT_EQ(GetSelectedText(previous), request.selected_text()) << LineOf(previous);
      ASSERT_EQ(GetTextAfterCursor(previous), request.text_after_selection()) << LineOf(previous);
      ASSERT_EQ(JoinTexts(SpansBetween(previous, 0, previous.spans_size())),
                request.text_before_selection() + request.selected_text() +
                    request.text_after_selection());
    }
  }
}

TEST(ValidateInputContextTest, NamesTheFirstError) {
  const auto changed = [](void (InputContext::*set)(int), int value) {
    InputContext context = ContextOf("a| |[b^]");
    (context.*set)(value);
    return static_cast<int>(ValidateInputContext(context));
  };
  EXPECT_EQ(ValidateInputContext(InputContext()), InputContextError::kNoSpans);
  EXPECT_EQ(ValidateInputContext(ContextOf("a| |[b^]")), InputContextError::kNone);
  EXPECT_EQ(changed(&InputContext::set_revertible_span_index, 3), 2);
  EXPECT_EQ(changed(&InputContext::set_start_of_composing_span_index, 4), 3);
  EXPECT_EQ(changed(&InputContext::set_start_of_composing_span_index, -1), 3);
  EXPECT_EQ(changed(&InputContext::set_end_of_composing_span_index, 4), 3);
  EXPECT_EQ(changed(&InputContext::set_end_of_composing_span_index, 2), 4);
  EXPECT_EQ(changed(&InputContext::set_start_of_selection_span_index, 3), 5);
  EXPECT_EQ(changed(&InputContext::set_start_of_selection_span_index, -1), 6);
  EXPECT_EQ(changed(&InputContext::set_end_of_selection_span_index, 1), 8);
  EXPECT_EQ(changed(&InputContext::set_end_of_selection_span_index, 3), 9);
  EXPECT_EQ(changed(&InputContext::set_start_of_selection_character_index, -1), 10);
  EXPECT_EQ(changed(&InputContext::set_end_of_selection_character_index, 2), 13);

  const InputContext context = ContextOf("a|[b^]");
  EXPECT_EQ(InputContextErrorText(InputContextError::kComposingSpanEndLEStart, context),
            "kComposingSpanEndLEStart: num_spans: 2, revertible_span_index: -1\n"
            "composing: (1, 2], selection_start: [1, 1] selection_end: [1, 1]\n[1][1]");
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
