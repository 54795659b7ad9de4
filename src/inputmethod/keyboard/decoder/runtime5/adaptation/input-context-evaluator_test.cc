/*
 * Checks which spans of a three-span text reach the callback, first when the text is compared with
 * an equal copy of itself, then when all of it is evaluated.
 */
#include "inputmethod/keyboard/decoder/runtime5/adaptation/input-context-evaluator.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "absl/strings/str_cat.h"
#include "inputmethod/keyboard/decoder/proto/decoder-evaluation.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/adaptation/stats-logger.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "testing/languages.h"

namespace keyboard {
namespace decoder {
namespace adaptation {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

TEST(InputContextEvaluatorTest, EvaluatesChangedSpansOrAll) {
  InputContext context;
  for (int id = 1; id <= 3; ++id) {
    TextSpan* const span = context.add_spans();
    span->set_segment_id(id);
    span->set_text("hello");
  }
  // Indices start at 0, so this is the span with id 2. Its original gets no id and therefore
  // reports 0 below.
  context.mutable_spans(1)->mutable_original_span()->set_text("gello");
  context.mutable_spans(2)->set_at_cut_edge(true);  // maybe part of a word

  DecodingContext decoding_context;
  const auto language_utils = MakeLanguageUtils(&decoding_context, LanguageParams("en"));
  std::vector<std::string> evaluated;
  const auto callback = [&](const SpanEvaluation& evaluation, AdaptationInfo*) {
    // StrCat writes a bool as 1 or 0, so the last number tells whether the text is final.
    evaluated.push_back(absl::StrCat(evaluation.span_info().segment_id(), " ",
                                     evaluation.span_position().original_depth(), " ",
                                     evaluation.span_info().text_is_final()));
  };
  // Copied after all the set-up, so the two texts are equal and EvaluateChanges has nothing to
  // report.
  const InputContext before = context;
  EvaluateChanges(before, *language_utils, StatsLogger(nullptr), callback, &context);
  EXPECT_THAT(evaluated, IsEmpty());
  EvaluateAll(*language_utils, StatsLogger(nullptr), callback, &context);
  // The list was still empty, so this is the work of EvaluateAll alone: spans 1 and 2 at depth 0
  // with final text, then "gello" at depth 1, not final. Span 3, at the cut edge, is left out.
  EXPECT_THAT(evaluated, ElementsAre("1 0 1", "2 0 1", "0 1 0"));
}

}  // namespace
}  // namespace adaptation
}  // namespace decoder
}  // namespace keyboard
