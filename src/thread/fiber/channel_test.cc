/*
 * Exercises channels and selects with real threads: that no value is lost or doubled, that order
 * is kept, and that closing, deadlines and misuse behave as declared. The larger tests let writers
 * finish before the channel is closed, and readers stop when a read reports a closed and empty
 * channel. Capacity 0 covers direct handover, larger ones the buffer.
 */
#include "thread/fiber/channel.h"

#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <thread>
#include <vector>

#include "absl/time/clock.h"

namespace thread {
namespace {

using Value = std::unique_ptr<int>;

// Several threads write distinct numbers to several channels, others read them, all by selects over
// all channels. Every number must arrive once.
void ExchangeAll(size_t capacity) {
  constexpr int kThreads = 3, kEach = 3000, kChannels = 3;
  std::vector<std::unique_ptr<Channel<Value>>> channels;
  for (int i = 0; i < kChannels; ++i)
    channels.push_back(std::make_unique<Channel<Value>>(capacity));
  // One counter for each number; writer w sends w * 3000 to w * 3000 + 2999, so no two writers
  // share one.
  std::vector<std::atomic<int>> seen(kThreads * kEach);
  std::vector<std::thread> writers, readers;
  for (int w = 0; w < kThreads; ++w) {
    writers.emplace_back([&channels, w] {
      for (int i = 0; i < kEach; ++i) {
        const int number = w * kEach + i;
        if (i % 3 == 0) {
          ChannelWrite(channels[i % kChannels].get(), std::make_unique<int>(number));
          continue;
        }
        // The same number is offered on all three channels, but only one case may be performed. A
        // move empties a unique_ptr, so exactly the picked value must be null afterwards and the
        // others untouched.
        Value values[kChannels];
        std::vector<Case> cases;
        for (int c = 0; c < kChannels; ++c) {
          values[c] = std::make_unique<int>(number);
          cases.push_back(channels[c]->Write(&values[c]));
        }
        const int picked = Select(cases);
        for (int c = 0; c < kChannels; ++c) EXPECT_EQ(values[c] == nullptr, c == picked);
      }
    });
  }
  for (int r = 0; r < kThreads; ++r) {
    readers.emplace_back([&channels, &seen] {
      // Case indices refer to this list, not to the channels: with {0, 2} left, a picked index of
      // 1 means channel 2.
      std::vector<int> open = {0, 1, 2};
      while (!open.empty()) {
        Value values[kChannels];
        bool oks[kChannels];
        std::vector<Case> cases;
        for (int c : open) cases.push_back(channels[c]->Read(&values[c], &oks[c]));
        // A deadline that often passes just before a writer comes.
        const int picked = SelectUntil(nullptr, absl::Now() + absl::Microseconds(20), cases);
        // Nothing was read before the deadline. The next round builds new cases, so a value taken
        // by an abandoned one would be missing from the counts.
        if (picked == -1) continue;
        const int channel = open[picked];
        if (oks[channel]) {
          ++seen[*values[channel]];
        } else {
          // Closed and drained; a closed channel left in the list would be ready each time and
          // keep the loop from ending.
          open.erase(open.begin() + picked);
        }
      }
    });
  }
  // Close allows no waiting writer, so all writers end first. The readers end only after it, since
  // they run until each channel is closed.
  for (std::thread& writer : writers) writer.join();
  for (auto& channel : channels) channel->Close();
  for (std::thread& reader : readers) reader.join();
  for (const std::atomic<int>& times : seen) ASSERT_EQ(times, 1);
}

TEST(ChannelTest, EveryValueArrivesOnce) {
  for (size_t capacity : {0, 1, 5}) ExchangeAll(capacity);
}

TEST(ChannelTest, KeepsTheOrder) {
  for (size_t capacity : {0, 1, 3}) {
    Channel<int> channel(capacity);
    std::thread writer([&channel] {
      for (int i = 0; i < 1000; ++i) ChannelWrite(&channel, i);
      // With capacity 3 some values may still be buffered here; they must be read before the
      // reader is told of the end.
      channel.Close();
    });
    int value;
    for (int i = 0; i < 1000; ++i) {
      ASSERT_TRUE(ChannelRead(&channel, &value));
      ASSERT_EQ(value, i);
    }
    EXPECT_FALSE(ChannelRead(&channel, &value));
    writer.join();
  }
}

TEST(ChannelTest, BufferedValuesOutliveTheClosing) {
  // Room for both values, so that the writes return although this single thread reads only later.
  Channel<int> channel(2);
  ChannelWrite(&channel, 1);
  ChannelWrite(&channel, 2);
  channel.Close();
  int value;
  for (int expected : {1, 2}) {
    EXPECT_TRUE(ChannelRead(&channel, &value));
    EXPECT_EQ(value, expected);
  }
  EXPECT_FALSE(ChannelRead(&channel, &value));
}

TEST(SelectTest, PicksEveryReadyCaseAboutAsOften) {
  constexpr int kRuns = 3000;
  int picked[3] = {};
  for (int run = 0; run < kRuns; ++run) {
    Channel<int> channels[3] = {Channel<int>(1), Channel<int>(1), Channel<int>(1)};
    // All cases can share these, as only one of them is performed.
    int value;
    bool ok;
    std::vector<Case> cases;
    for (Channel<int>& channel : channels) {
      ChannelWrite(&channel, 1);
      cases.push_back(channel.Read(&value, &ok));
    }
    ++picked[Select(cases)];
  }
  // Each count should be near 1000. Its standard deviation is sqrt(3000 * 1/3 * 2/3), about 26, so
  // chance alone hardly ever exceeds 200.
  for (int times : picked) EXPECT_NEAR(times, kRuns / 3, 200);
}

TEST(SelectTest, GivesUpAtTheDeadline) {
  Channel<int> channel(1);
  int value = 7;
  bool ok;
  // The infinite past tries the case once without queueing it.
  EXPECT_EQ(SelectUntil(nullptr, absl::InfinitePast(), {channel.Read(&value, &ok)}), -1);
  const absl::Time deadline = absl::Now() + absl::Milliseconds(5);
  EXPECT_EQ(SelectUntil(util::RealClock(), deadline, {channel.Read(&value, &ok)}), -1);
  EXPECT_GE(absl::Now(), deadline);

  // The cases above left nothing that would take this value.
  EXPECT_EQ(SelectUntil(nullptr, absl::InfinitePast(), {channel.Write(&value)}), 0);
  // The single place is taken by the write before, so a second one is not ready.
  EXPECT_EQ(SelectUntil(nullptr, absl::InfinitePast(), {channel.Write(&value)}), -1);
  EXPECT_EQ(SelectUntil(nullptr, absl::InfinitePast(), {channel.Read(&value, &ok)}), 0);
}

TEST(SelectTest, MisuseEndsTheProcess) {
  Channel<int> channel(1);
  channel.Close();
  // Each statement runs in a child process, so its end leaves this process and the channel as they
  // were.
  EXPECT_DEATH(Select({}), "cases.size\\(\\) > 0.* No cases provided");
  EXPECT_DEATH(ChannelWrite(&channel, 1), "Calling Write\\(\\) on closed channel");
  EXPECT_DEATH(channel.Close(), "Calling Close\\(\\) on closed channel");
}

}  // namespace
}  // namespace thread
