#include "inputmethod/keyboard/decoder/runtime5/halvoren.h"

#include <gtest/gtest.h>

#include <memory>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "testing/context-text.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

class RecordingClient : public HalvorenClientInterface {
 public:
  explicit RecordingClient(std::vector<HalvorenDiff>* diffs, bool failed = false)
      : diffs_(diffs), failed_(failed) {}

  void LogDecoderDiff(const HalvorenDiff&) const override {}
  void LogDecoderDiffAsync(HalvorenDiff diff) override { diffs_->push_back(std::move(diff)); }
  bool HasFailed() const override { return failed_; }
  void ShutdownClient() override { diffs_->emplace_back().inserted_text = "shutdown"; }

 private:
  std::vector<HalvorenDiff>* const diffs_;
  const bool failed_;
};

std::vector<int32_t> Codepoints(const InputContext& context) {
  return CodepointsFromUtf8(JoinTexts(SpansBetween(context, 0, context.spans_size())));
}

// Short words over three letters, one of them of two bytes, with the cursor at the end.
InputContext RandomContext(std::mt19937* random) {
  std::string line;
  const int spans = 1 + (*random)() % 3;
  for (int i = 0; i < spans; ++i) {
    if (i > 0) line += "| |";
    if (i + 1 == spans) line += "[";
    for (int n = (*random)() % 3; n >= 0; --n) {
      line += std::vector<std::string>{"a", "b", "é"}[(*random)() % 3];
    }
  }
  return ContextOf(line + "^]");
}

TEST(HalvorenTest, TheEditTurnsTheOldTextIntoTheNewOne) {
  std::vector<HalvorenDiff> diffs;
  Halvoren halvoren(std::make_unique<RecordingClient>(&diffs));
  std::mt19937 random(1);
  for (int i = 0; i < 20'000; ++i) {
    const InputContext before = RandomContext(&random);
    const InputContext after = RandomContext(&random);
    diffs.clear();
    ASSERT_TRUE(halvoren.LogInputContextDiff(before, after, DecodeTouch));
    std::vector<int32_t> text = Codepoints(before);
    if (!diffs.empty()) {
      const HalvorenDiff& diff = diffs.front();
      const auto start = text.end() + diff.edit_offset;  // the cursor is at the end
      const std::vector<int32_t> deleted = CodepointsFromUtf8(diff.deleted_text);
      ASSERT_EQ(std::vector<int32_t>(start, start + deleted.size()), deleted);
      const std::vector<int32_t> inserted = CodepointsFromUtf8(diff.inserted_text);
      text.insert(text.erase(start, start + deleted.size()), inserted.begin(), inserted.end());
    }
    ASSERT_EQ(text, Codepoints(after)) << LineOf(before) << " to " << LineOf(after);
  }
}

TEST(HalvorenTest, SaysWhereAndHowTheTextCameAbout) {
  std::vector<HalvorenDiff> diffs;
  Halvoren halvoren(std::make_unique<RecordingClient>(&diffs));
  InputContext before = ContextOf("the| |[cat^]");
  InputContext after = ContextOf("the| |[^]");
  // Sources have other numbers there; those that it doesn't know are kept as they come.
  for (const auto source : {TextSpan::TAP, TextSpan::COMBINATION_RULE, TextSpan::SEGMENTATION}) {
    TextSpan* const span = after.mutable_spans(2);
    span->set_source(source);
    span->set_segment_id(1);
    after.set_segment_counter(1);
    halvoren.LogInputContextDiff(before, after, ScrubDeleteFinish);
  }
  ASSERT_EQ(diffs.size(), 3);
  EXPECT_EQ(diffs[0].deleted_text, "cat");
  EXPECT_EQ(diffs[0].edit_offset, -3);
  EXPECT_EQ(diffs[0].cursor_delta, -3);
  const std::string start("\x08\0\x18\0\x20\0\x30", 7);
  EXPECT_EQ(diffs[0].text_metadata, std::vector<std::string>{start + '\x01'});
  EXPECT_EQ(diffs[1].text_metadata, std::vector<std::string>{start + '\x0b'});
  EXPECT_EQ(diffs[2].text_metadata, std::vector<std::string>{start + '\x10'});
}

TEST(HalvorenTest, AFailedClientIsShutDown) {
  std::vector<HalvorenDiff> diffs;
  Halvoren halvoren(std::make_unique<RecordingClient>(&diffs, /*failed=*/true));
  EXPECT_FALSE(halvoren.LogInputContextDiff(ContextOf("[a^]"), ContextOf("[b^]"), DecodeTouch));
  ASSERT_EQ(diffs.size(), 1);
  EXPECT_EQ(diffs[0].inserted_text, "shutdown");
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
