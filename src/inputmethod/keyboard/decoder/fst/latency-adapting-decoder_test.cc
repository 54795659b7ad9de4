/*
 * Tests the adaptation of the beam in two ways. The first test drives a fake decoder on a clock
 * that moves only when the fake decodes, so each latency is exact and the beam can be followed
 * decode by decode. The second types on a real small model and changes the beam between two
 * letters, to see that the search goes on with its earlier frames.
 */
#include "inputmethod/keyboard/decoder/fst/latency-adapting-decoder.h"

#include <gtest/gtest.h>

#include <map>
#include <string>

#include "inputmethod/keyboard/decoder/base/touch-point-range.h"
#include "inputmethod/keyboard/decoder/proto/decoder-stats.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "testing/keyboard-model.h"
#include "testing/typing.h"
#include "testing/typist.h"

namespace keyboard {
namespace decoder {
namespace fst {
namespace {

using fixtures::Taps;
using fixtures::Typist;
using speech_decoder::FstSearchParams;

// Takes as long as it is told.
class FakeDecoder : public FstKeyboardDecoderInterface {
 public:
  explicit FakeDecoder(int64_t* now) : now_(now) {}

  std::unique_ptr<FstDecoderResultInterface> Decode(const TouchPointRange&, WordContextInterface*,
                                                    const DecodeOptions&) override {
    *now_ += milliseconds * 1'000'000;
    return nullptr;
  }
  bool SetSearchParams(const FstSearchParams& params, bool) override {
    // Holds the wrapper to moving all three settings together.
    EXPECT_EQ(params.lattice_beam(), params.local_beam());
    EXPECT_EQ(params.histogram_scale(), params.local_beam());
    beam = params.local_beam();
    max_arcs = params.max_arcs();
    return true;
  }
  speech_decoder::keyboard::FramePredictions GetCompletions(MultiWordPredictorInterface*,
                                                            WordContextInterface*,
                                                            const CompletionOptions&) override {
    return {};
  }
  KeyPredictions GetNextKeys(const std::vector<speech_decoder::keyboard::NextKey>&) const override {
    return {};
  }
  int32_t NumFrames() const override { return 0; }
  SpatialModel* spatial_model() const override { return nullptr; }
  void SetLiteralsStartPenalty(float) override {}
  float literals_start_penalty() const override { return 0; }
  bool GetUnigramCost(int32_t, float*) const override { return false; }
  DecoderDebugStatePerLocale GetDebugState() const override { return {}; }
  FstDecoderPerfStats GetPerformanceStats() const override { return {}; }
  bool UpdateUnigram(int32_t, std::string_view, bool) override { return false; }

  int64_t milliseconds = 45;
  // Staying at 0 shows that the wrapper has not called SetSearchParams yet.
  float beam = 0;  // 0 until it is set
  int32_t max_arcs = 0;

 private:
  int64_t* const now_;
};

// The beam of each decode as the latencies come in.
TEST(LatencyAdaptingDecoderTest, KeepsTheLatencyBetweenItsBounds) {
  int64_t now = 0;
  FstSearchParams search_params;
  search_params.set_local_beam(14);
  LatencyAdaptationParams params;
  params.set_enabled(true);
  // With a factor of 1 the average is just the latest latency, so one slow decode is enough to
  // move the beam.
  params.set_smoothing_factor(1);
  auto owned = std::make_unique<FakeDecoder>(&now);
  // Taken before the move, which hands over the pointer but leaves the object where it is; the
  // reference is good as long as the decoder lives.
  FakeDecoder& fake = *owned;
  LatencyAdaptingDecoder decoder(std::move(owned), search_params, params, [&now] { return now; });
  const TouchData touches;
  const auto decode = [&](int64_t milliseconds, bool is_active) {
    fake.milliseconds = milliseconds;
    DecodeOptions options;
    options.is_active = is_active;
    decoder.Decode(TouchPointRange(&touches), nullptr, options);
    return decoder.GetDebugState().beam_size();
  };

  EXPECT_EQ(decode(45, true), 14);
  EXPECT_EQ(decode(60, true), 14);  // the new beam is for the next decode
  EXPECT_EQ(fake.beam, 0);
  EXPECT_EQ(decode(60, true), 13);
  EXPECT_EQ(fake.beam, 13);
  EXPECT_EQ(decode(22, false), 14);  // has a beam of its own
  // The change to 13 started a wait of four decodes. One was used up by the decode that first ran
  // with 13, three go here, and the fourth of these picks 12, which shows only in the next decode.
  for (int i = 0; i < 4; ++i) EXPECT_EQ(decode(60, true), 13);
  EXPECT_EQ(decode(60, true), 12);
  // The wait covers only three of these ten, so the others show that 12 is the lower limit.
  for (int i = 0; i < 10; ++i) EXPECT_EQ(decode(60, true), 12);
  search_params.set_local_beam(20);
  search_params.set_max_arcs(7);
  EXPECT_TRUE(decoder.SetSearchParams(search_params, false));
  // The 20 asked for is dropped in favour of the adapted beam, while other settings such as
  // max_arcs go through.
  EXPECT_EQ(fake.beam, 12);
  EXPECT_EQ(fake.max_arcs, 7);
  // The first decode picks 13 and every fifth one after it may go a step further, so 17 is picked
  // by the 21st. The remaining decodes leave time for 18, which the upper limit prevents.
  for (int i = 0; i < 40; ++i) decode(30, true);
  EXPECT_EQ(decode(30, true), 17);
}

// The rest of the word is found as by a decoder that had the new beam all along.
TEST(LatencyAdaptingDecoderTest, ChangesTheBeamInTheMiddleOfAWord) {
  FstModelParams params = fixtures::SmallModelParams();
  params.mutable_latency_adaptation_params()->set_enabled(true);
  params.mutable_latency_adaptation_params()->set_beam_size_step(10);
  const fixtures::TemporaryDirectory directory;
  ASSERT_TRUE(fixtures::WriteKeyboardModel(
      fixtures::BuildKeyboardModel(fixtures::SmallWordCounts(), fixtures::SmallPairCounts()),
      params, directory.path()));
  const auto model = FstModel::LoadFromDirectory(directory.path());
  ASSERT_NE(model, nullptr);

  int64_t now = 0;
  const auto create = [&model](const FstSearchParams& search_params,
                               LatencyAdaptingDecoder::Clock clock) {
    Typist::Parts parts;
    parts.clock = std::move(clock);
    return Typist::Create(*model, search_params, std::move(parts));
  };
  // Each reading moves the clock on by 60 ms in nanoseconds. Decode reads it once before and once
  // after, so every decode seems to take 60 ms.
  const auto slow = create(params.search_params(), [&now] { return now += 6e7; });
  FstSearchParams narrow = params.search_params();
  narrow.set_local_beam(15);
  narrow.set_lattice_beam(15);
  const auto fresh = create(narrow, [] { return 0; });
  // Keyed by text, so that two lists compare equal whatever order their hypotheses come in.
  const auto texts = [](const FstDecoderHypothesisList& list) {
    std::map<std::string, float> costs;
    for (const auto& hypothesis : list.hypotheses()) costs[hypothesis.text] = hypothesis.score();
    return costs;
  };
  slow->SetContext("<S>");
  fresh->SetContext("<S>");
  EXPECT_FALSE(texts(slow->Type(Taps("h"), true)).empty());
  // This decode still ran with 25; being slow, it picked 25 - 10 = 15 for the next.
  EXPECT_EQ(slow->decoder().GetDebugState().beam_size(), 25);
  const auto found = texts(slow->Type(Taps("he"), true));
  EXPECT_EQ(slow->decoder().GetDebugState().beam_size(), 15);
  // Makes sure that the comparison below is not one of two empty results.
  EXPECT_EQ(found.count("hello\u200b"), 1u);
  EXPECT_EQ(found, texts(fresh->Type(Taps("he"), true)));
}

}  // namespace
}  // namespace fst
}  // namespace decoder
}  // namespace keyboard
