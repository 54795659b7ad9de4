/*
 * Checks which points are left to decode after a commit, what is added to the context, and how
 * candidate lengths map back to the typed points. The helpers build commits and read a range back
 * as a string, so that the expectations can be written as plain text.
 */
#include "inputmethod/keyboard/decoder/runtime5/streaming/partial-commit-state.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <string_view>
#include <vector>

#include "testing/typing.h"

namespace keyboard {
namespace decoder {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

// The length is independent of the text, which lets a test pass one that does not fit.
void Commit(std::string_view text, int length, PartialCommit::PartialCommitKind kind,
            TextSpan* span) {
  PartialCommit* commit = span->add_partial_commits();
  commit->set_kind(kind);
  commit->mutable_candidate()->set_text(std::string(text));
  commit->mutable_candidate()->set_partial_selection_length(length);
}

std::string Codes(const TouchPointRange& range) {
  std::string codes;
  for (const TouchPoint& point : range) codes += static_cast<char>(point.tapped_code());
  return codes;
}

// Uses what the state kept of its last range, so GetPartialCommitTouchRange has to be called
// first.
int MapLength(const PartialCommitState& state, int length) {
  Candidates candidates;
  candidates.Add()->set_partial_selection_length(length);
  state.MapCandidateTouchCounts(&candidates);
  return candidates[0].partial_selection_length();
}

TEST(PartialCommitStateTest, ContextOrDecodedAgain) {
  const TouchData typed = fixtures::Taps("goodnight");
  PartialCommitState state;
  TextSpan span;
  std::string context = "<S>";
  EXPECT_EQ(Codes(state.GetPartialCommitTouchRange(typed, span, &context)), "goodnight");
  EXPECT_EQ(context, "<S>");
  EXPECT_EQ(MapLength(state, 3), 3);

  Commit("good", 4, PartialCommit::PARTIAL_COMMIT_CONTEXT, &span);
  EXPECT_EQ(Codes(state.GetPartialCommitTouchRange(typed, span, &context)), "night");
  EXPECT_EQ(context, "<S> good");
  // Decoding began at point 4, hence 2 + 4.
  EXPECT_EQ(MapLength(state, 2), 6);

  // Spelled out with the space that nobody typed.
  TextSpan again;
  Commit("hood", 4, PartialCommit::PARTIAL_COMMIT_DECODE_AGAIN, &again);
  // `again` holds one commit just like `span` did. With an equal number the old state would not
  // read the commits anew.
  state = PartialCommitState();
  const TouchPointRange range = state.GetPartialCommitTouchRange(typed, again, &context);
  EXPECT_EQ(Codes(range), "hood night");
  // Four letters and the space.
  EXPECT_EQ(range.committed_count(), 5);
  EXPECT_THAT(state.committed_words(), ElementsAre("hood"));
  // Seven points of "hood night" include the inserted space, which leaves six typed ones.
  EXPECT_EQ(MapLength(state, 7), 6);
}

// The lengths come from the client.
TEST(PartialCommitStateTest, LengthsThatAreWrong) {
  const TouchData typed = fixtures::Taps("go");
  const struct {
    PartialCommit::PartialCommitKind kind;
    int length;
    std::string codes;
  } kCases[] = {
      {PartialCommit::PARTIAL_COMMIT_CONTEXT, 100, ""},
      {PartialCommit::PARTIAL_COMMIT_CONTEXT, -5, "go"},
      {PartialCommit::PARTIAL_COMMIT_DECODE_AGAIN, 100, "ho "},
      {PartialCommit::PARTIAL_COMMIT_DECODE_AGAIN, -5, "go"},
  };
  // A length of 100 is cut to the two typed points: the context then leaves nothing, and text that
  // is decoded again stands alone. With -5 the context starts at 0, and the other commit is
  // skipped because it does not reach beyond the context.
  for (const auto& c : kCases) {
    PartialCommitState state;
    TextSpan span;
    Commit("ho", c.length, c.kind, &span);
    std::string context;
    EXPECT_EQ(Codes(state.GetPartialCommitTouchRange(typed, span, &context)), c.codes) << c.length;
  }
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
