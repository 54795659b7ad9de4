/*
 * Checks the steps a selection goes through when its case is changed again and again. Each test
 * builds a context from a line, calls Transform on that same context several times and compares
 * the line it gives back. In a line, angle brackets hold the selection, square brackets the
 * composed spans, a bar parts two spans and a caret is the cursor.
 */
#include "inputmethod/keyboard/decoder/runtime5/transform/selection-recapitalization-transformer.h"

#include <gtest/gtest.h>

#include <string>
#include <utility>
#include <vector>

#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "testing/context-text.h"
#include "testing/languages.h"

namespace keyboard {
namespace decoder {
namespace {

TEST(SelectionRecapitalizationTransformerTest, GoesInCircles) {
  const DecodingContext decoding_context;
  const auto language_utils = MakeLanguageUtils(&decoding_context, LanguageParams("en"));
  const SelectionRecapitalizationTransformer transformer(language_utils.get());
  // The length of a circle depends on the first text: "iPhone" comes back after four steps, "GROẞ"
  // after three, and "a" after two, as its title case is also its upper case.
  const std::vector<std::vector<std::string>> kLines = {
      {"[<hello| |world>]", "[<Hello World>]", "[<HELLO WORLD>]", "[<hello world>]",
       "[<Hello World>]"},
      {"[<hello WORLD>]", "[<hello world>]", "[<Hello World>]", "[<HELLO WORLD>]",
       "[<hello WORLD>]"},
      {"[<iPhone>]", "[<iphone>]", "[<Iphone>]", "[<IPHONE>]", "[<iPhone>]"},
      {"[<a>]", "[<A>]", "[<a>]"},
      {"[<I>]", "[<i>]", "[<I>]"},
      {"[<GROẞ>]", "[<groß>]", "[<Groß>]", "[<GROẞ>]"},
      {"[h<éllo| |w>orld]", "h|[<Éllo W>]|orld", "h|[<ÉLLO W>]|orld"},
      {"[hello<| |world>]", "hello|[< World>]"},
      {"[hel^lo]", "[hel^lo]"},
  };
  for (const auto& lines : kLines) {
    // One context serves the whole line, since the span in it remembers the original that later
    // steps return to.
    InputContext context = ContextOf(lines[0]);
    for (size_t i = 1; i < lines.size(); ++i) {
      transformer.Transform(&context);
      EXPECT_EQ(LineOf(context), lines[i]) << "step " << i << " from " << lines[0];
    }
  }
}

// Where an upper-case text does not tell the lower-case one.
TEST(SelectionRecapitalizationTransformerTest, ComesBackToTheTextOfTheUser) {
  const std::pair<std::string, std::string> kCases[] = {
      {"de", "großE"}, {"tr", "iPhone"}, {"el", "άΛφα"}};
  const DecodingContext decoding_context;
  for (const auto& [language, text] : kCases) {
    const auto language_utils = MakeLanguageUtils(&decoding_context, LanguageParams(language));
    const SelectionRecapitalizationTransformer transformer(language_utils.get());
    InputContext context = ContextOf("[<" + text + ">]");
    // A mixed text takes four steps: small, title, upper, then the original.
    for (int i = 0; i < 4; ++i) transformer.Transform(&context);
    EXPECT_EQ(LineOf(context), "[<" + text + ">]");
  }
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
