/*
 * Checks how candidates are looked up by id, cut to their last words, split into words, filtered
 * by their literal part and scored, and how an edit of the composing word is told from other
 * changes. Each test builds its own input, so none depends on another: Context() makes the spans
 * for lookups and edits, while CandidateOf makes candidates from short pieces of text. Tests that
 * change a candidate step by step, such as those for words and scores, rely on the order of their
 * calls.
 */
#include "inputmethod/keyboard/decoder/runtime5/candidates/candidate-utils.h"

#include <cmath>
#include <limits>
#include <string>
#include <vector>

#include "gmock/gmock.h"
#include "gtest/gtest.h"
#include "inputmethod/keyboard/decoder/fst/result/fst-decoder-hypothesis.h"
#include "testing/span-groups.h"

namespace keyboard {
namespace decoder {
namespace {

using ::testing::ElementsAre;

// Only a span that is exactly one space becomes a separator. `composing_end` is exclusive, and the
// selection is put on the last composing span, so it must be at least 1.
InputContext Context(const std::vector<std::string>& texts, int composing_start,
                     int composing_end) {
  InputContext context;
  for (const std::string& text : texts) {
    TextSpan* span = context.add_spans();
    span->set_text(text);
    span->set_is_separator(text == " ");
  }
  context.set_start_of_composing_span_index(composing_start);
  context.set_end_of_composing_span_index(composing_end);
  context.set_start_of_selection_span_index(composing_end - 1);
  context.set_end_of_selection_span_index(composing_end - 1);
  return context;
}

TEST(CandidateUtilsTest, FindsTheLastCandidateWithAnId) {
  // The composing region is spans 1 and 2. Id 7 is on all four spans, and the one on span 2 wins,
  // the last before the composing end. Id 10 is on span 0, in front of the region, so only the
  // search with `true` reaches it.
  InputContext context = Context({"a", "b", "c", "d"}, 1, 3);
  for (const int span : {0, 1, 2, 3}) {
    context.mutable_spans(span)->add_candidates()->set_candidate_id(10 + span);
    context.mutable_spans(span)->add_candidates()->set_candidate_id(7);
  }
  const auto both = FindCandidateById(context, 7, false);
  ASSERT_TRUE(both);
  EXPECT_EQ(both->span, 2);
  EXPECT_EQ(both->candidate, 1);
  EXPECT_FALSE(FindCandidateById(context, 10, false));
  EXPECT_TRUE(FindCandidateById(context, 10, true));
  EXPECT_FALSE(FindCandidateById(context, 13, true)) << "behind the composing region";
}

TEST(CandidateUtilsTest, CutsAtTheFront) {
  // The count goes by groups, not by spans, and groups with a 0 are left out: "how", "are" and
  // "you" make three, although "are" has a 2. So a count of 3 already keeps everything, and 2 also
  // drops the space before "are".
  const DecodedCandidate whole = CandidateOf({{"how"}, {" ", 0}, {"are", 2}, {" ", 0}, {"you"}});
  const struct {
    int count;
    std::string text;
  } kCases[] = {{4, "how are you"}, {3, "how are you"}, {2, "are you"}, {1, "you"}, {0, ""}};
  for (const auto& c : kCases) {
    DecodedCandidate candidate = whole;
    KeepLastSpanGroups(c.count, &candidate);
    EXPECT_EQ(candidate.text(), c.text) << c.count;
    EXPECT_EQ(IsMultiWordCandidate(candidate), c.count >= 2);
    EXPECT_EQ(HasMultiSpanGroup(candidate), c.count >= 2);
  }
  // A group with 0 at the very front must go as well, or the text would begin with a space.
  DecodedCandidate after_gesture = CandidateOf({{" ", 0}, {"you"}});
  KeepLastSpanGroups(1, &after_gesture);
  EXPECT_EQ(after_gesture.text(), "you");
}

TEST(CandidateUtilsTest, GivesWords) {
  DecodedCandidate candidate = CandidateOf({{"how"}, {" "}, {"are"}});
  EXPECT_THAT(GetCandidateWords(candidate), ElementsAre("how", "are"));
  // Starts with other text to show that the result replaces it and is not appended.
  std::string joined = "x";
  EXPECT_THAT(JoinCandidateWords(candidate, "--", &joined), ElementsAre("how", "are"));
  EXPECT_EQ(joined, "how--are");

  // Without alignment nothing tells where words end, so the whole text counts as one. Rebuilding
  // keeps it as one word and answers true only when there was something to rebuild, hence false
  // the second time.
  candidate.clear_alignment();
  EXPECT_THAT(GetCandidateWords(candidate), ElementsAre("how are"));
  EXPECT_TRUE(RebuildAlignment(&candidate));
  EXPECT_FALSE(RebuildAlignment(&candidate));
  EXPECT_THAT(GetCandidateWords(candidate), ElementsAre("how are"));
}

TEST(CandidateUtilsTest, DropsCandidatesWithShortLiterals) {
  EXPECT_EQ(CandidateLiteral(CandidateOf({{"a"}, {"é", 1, true}, {"b", 1, true}})), "éb");
  Candidates candidates;
  *candidates.Add() = CandidateOf({{"word"}});
  *candidates.Add() = CandidateOf({{"an"}, {" "}, {"é", 1, true}});
  *candidates.Add() = CandidateOf({{"aé", 1, true}});
  // The limit is in code points: "é" has one and goes, though it takes two bytes in UTF-8, while
  // "aé" has two and stays. "word" has no literal part, so the limit does not touch it.
  EraseShortLiteralCandidates(2, &candidates);
  ASSERT_EQ(candidates.size(), 2u);
  EXPECT_EQ(candidates[0].text(), "word");
  EXPECT_EQ(candidates[1].text(), "aé");
}

TEST(CandidateUtilsTest, KeepsScores) {
  fst::FstDecoderHypothesis hypothesis;
  hypothesis.spatial_score = -2;
  hypothesis.lm_score = -3;
  hypothesis.decoder_index = 2;
  DecodedCandidate candidate;
  // Set beforehand to show that copying a hypothesis also resets what the candidate held.
  candidate.set_no_autocorrect(true);
  CopyHypothesisAttributes(hypothesis, &candidate);
  EXPECT_EQ(candidate.score(), -5);
  EXPECT_EQ(candidate.locale_id(), 2);
  EXPECT_FALSE(candidate.no_autocorrect());
  EXPECT_FALSE(candidate.has_spatial_adjustment());

  // The first value goes to the language score, -3 - 1 = -4, the second to the spatial one, -2 +
  // 0.5 = -1.5, and the total follows with -5.5. The spatial part is also noted on its own.
  AddScores(-1, 0.5, 4, &candidate);
  EXPECT_EQ(candidate.score(), -5.5);
  EXPECT_EQ(candidate.lm_score(), -4);
  EXPECT_EQ(candidate.spatial_score(), -1.5);
  EXPECT_EQ(candidate.spatial_adjustment(), 0.5);
  EXPECT_EQ(candidate.score_adjustment_bits(), 4);

  EXPECT_FALSE(ReplaceNanScores(&candidate));
  // NaN compares false with everything, so an order by score could not place it; minus infinity
  // puts it last.
  candidate.set_lm_score(std::nanf(""));
  EXPECT_TRUE(ReplaceNanScores(&candidate));
  EXPECT_EQ(candidate.lm_score(), -std::numeric_limits<float>::infinity());
}

TEST(CandidateUtilsTest, PredictsNextCharacters) {
  const auto normalize = [](int32_t code) { return code == 'T' ? 't' : code; };
  Candidates candidates;
  for (const char* text : {"the", "To", "a"}) candidates.Add()->set_text(text);
  // Far beyond what has an exponential of its own.
  for (DecodedCandidate& candidate : candidates) candidate.set_score(-500);
  // Equal scores give each of the three texts a third, and "the" and "To" add up under 't' because
  // codes are normalized first. As a float, exp(-500) is zero, so only the differences between
  // scores can lead to these shares.
  const auto codes = PredictNextCode(candidates, true, normalize);
  ASSERT_EQ(codes.size(), 2u);
  EXPECT_NEAR(std::exp(codes.at('t')), 2.0 / 3, 1e-5);
  EXPECT_NEAR(std::exp(codes.at('a')), 1.0 / 3, 1e-5);
  // With `false` the space, code 32, takes all the probability: log 1 is 0.
  EXPECT_THAT(PredictNextCode(candidates, false, normalize), ElementsAre(std::make_pair(32, 0.0f)));
  EXPECT_TRUE(PredictNextCode({}, true, normalize).empty());
}

TEST(CandidateUtilsTest, RecognisesEditsOfTheComposingWord) {
  // What stands before the composing word must be the same, and the word itself must change from
  // something that was not empty. Behind it a lost space is tolerated, but "b" turning into "c" is
  // not.
  const struct {
    InputContext before, after;
    bool composing_only;
  } kCases[] = {
      {Context({"a", " ", "teh", " ", "b"}, 2, 3), Context({"a", " ", "the", " ", "b"}, 2, 3),
       true},
      {Context({"a", " ", "teh"}, 2, 3), Context({"a", " ", "teh"}, 2, 3), false},
      {Context({"a", " ", "teh"}, 2, 3), Context({" ", "the"}, 1, 2), false},
      {Context({"x", " ", "teh"}, 2, 3), Context({"a", " ", "the"}, 2, 3), false},
      {Context({"teh", " ", "b"}, 0, 1), Context({"the", "b"}, 0, 1), true},
      {Context({"teh", " ", "b"}, 0, 1), Context({"the", "c"}, 0, 1), false},
      {Context({"teh", " ", "the", " ", "b"}, 0, 1), Context({"the", " ", "b"}, 0, 1), true},
      {Context({""}, 0, 1), Context({"the"}, 0, 1), false},
  };
  for (const auto& c : kCases) {
    EXPECT_EQ(IsComposingOnlyEdit(c.before, c.after), c.composing_only)
        << c.before.ShortDebugString() << " to " << c.after.ShortDebugString();
    // A cut first span rules out every case, also those that are true without it.
    InputContext cut = c.after;
    cut.mutable_spans(0)->set_at_cut_edge(true);
    EXPECT_FALSE(IsComposingOnlyEdit(c.before, cut)) << cut.ShortDebugString();
  }
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
