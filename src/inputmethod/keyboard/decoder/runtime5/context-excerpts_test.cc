/*
 * Checks the excerpts on small contexts written as text, with sentence starts, languages and
 * offered candidates set by hand. One context serves both the prediction excerpt and the dominant
 * language, and is made invalid only at the end.
 */
#include "inputmethod/keyboard/decoder/runtime5/context-excerpts.h"

#include <gtest/gtest.h>

#include <string>

#include "absl/strings/str_join.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "testing/context-text.h"

namespace keyboard {
namespace decoder {
namespace {

TEST(ContextExcerptsTest, WordsGoBySentences) {
  InputContext context = ContextOf("cut| |end|.| |so| |[on^]| |later");
  context.mutable_spans(0)->set_at_cut_edge(true);
  context.mutable_spans(5)->set_starts_sentence(true);
  context.set_suggestion_mode(SUGGESTION_MODE_COMPLETION);
  // Language 2 has two spans and language 1 only one, so 2 wins, although the composing word is in
  // language 1.
  for (const int i : {2, 5}) context.mutable_spans(i)->set_locale_id(2);
  context.mutable_spans(7)->set_locale_id(1);
  context.mutable_spans(7)->add_candidates()->set_text("one");

  const PredictionContext prediction = MakePredictionContext(context);
  ASSERT_EQ(prediction.sentences_size(), 2);
  // The cut word becomes an empty one but keeps its place, so the joined text begins with a bar.
  EXPECT_EQ(absl::StrJoin(prediction.sentences(0).words(), "|"), "| |end|.| ");
  // "later" lies behind the composing end and is left out.
  EXPECT_EQ(absl::StrJoin(prediction.sentences(1).words(), "|"), "so| |on");
  EXPECT_EQ(prediction.cursor_sentence_index(), 1);
  EXPECT_EQ(prediction.suggestion_mode(), SUGGESTION_MODE_COMPLETION);
  EXPECT_EQ(prediction.candidates(0).text(), "one");
  EXPECT_EQ(DominantLanguage(context), 2);

  // One beyond the last span is already invalid, and the result has no field set at all.
  context.set_end_of_composing_span_index(context.spans_size() + 1);
  EXPECT_EQ(MakePredictionContext(context).ByteSizeLong(), 0);
}

TEST(ContextExcerptsTest, AWordBringsAllThatWasOfferedForIt) {
  InputContext context = ContextOf("[world^]");
  TextSpan* span = context.mutable_spans(0);
  span->add_candidates()->set_text("word");
  DecodedCandidate* const match = span->add_candidates();
  match->set_text("world");
  match->set_lm_mask(2);
  span->add_offered_candidates()->set_text("word");
  span->mutable_original_span()->add_offered_candidates()->set_text("wrold");

  const TrainingContext training = MakeTrainingContext(context);
  ASSERT_EQ(training.spans_size(), 1);
  EXPECT_EQ(training.spans(0).matched_candidate_lm_mask(), 2);
  // Only offered candidates are copied: "word" from the span itself, then "wrold" from its
  // original version. "world" was never offered and only supplies the mask.
  ASSERT_EQ(training.spans(0).candidates_size(), 2);
  EXPECT_EQ(training.spans(0).candidates(1).text(), "wrold");
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
