#include "speech/decoder2/fst_search.h"

#include <fst/fstlib.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>
#include <random>
#include <utility>

#include "speech/decoder2/contrib/keyboard/keyboard_fst_decoder_params.pb.h"
#include "speech/decoder2/frame_stats_inspector.h"
#include "speech/decoder2/fst_search_params.pb.h"
#include "testing/search-fixture.h"

DECLARE_string(speech_fst_search_inspector);

namespace speech_decoder {
namespace {

using fixtures::TableScoreCache;
using fixtures::VectorDecoderGraph;
using fst::StdArc;
using fst::StdVectorFst;
using keyboard::KeyboardFstDecoderParams;
using testing::ElementsAre;

constexpr int kFirstKey = 10;
constexpr int kNumKeys = 6;
constexpr int kNumLabels = kFirstKey + kNumKeys;
constexpr int kEpsilonWord = 5;
constexpr float kTolerance = 2e-3;

struct Path {
  std::vector<int32_t> words;
  float cost = 1e20f;
};

// A search with its inputs.
struct Decoder {
  Decoder(StdVectorFst fst, int num_frames, int num_labels = kNumLabels)
      : graph(std::move(fst)), scores(num_frames, num_labels) {
    params.set_local_beam(1000);
    params.set_next_pen(0.25);
    params.set_loop_pen(0.125);
  }
  KeyboardFstDecoderParams* keyboard() {
    return params.MutableExtension(KeyboardFstDecoderParams::id);
  }
  FstSearchOptions Options() { return FstSearchOptions(&graph, &scores, &epsilon_words); }

  void Start() {
    ASSERT_TRUE(search.Initialize(params, Options()).ok());
    search.Reset();
  }
  void SearchAll() {
    Start();
    for (size_t f = 0; f < scores.frames.size(); ++f) {
      ASSERT_TRUE(search.Update(DecoderFrame(f, f)).ok());
    }
  }
  Path Decode() {
    SearchAll();
    return BestPath();
  }
  Path BestPath() {
    Path path;
    const auto result = search.GetResult(/*final=*/true);
    speech::Alignment alignment;
    if (!result->has_final() || !result->CreateAlignment(&alignment)) return path;
    path.cost = result->best_cost();
    EXPECT_NEAR(alignment.total_cost, path.cost, kTolerance);
    for (const auto& entry : alignment.entries) {
      if (entry.olabel > 0) path.words.push_back(entry.olabel);
    }
    return path;
  }

  VectorDecoderGraph graph;
  TableScoreCache scores;
  absl::flat_hash_set<int32_t> epsilon_words = {kEpsilonWord};
  FstSearchParams params;
  FstSearch search;
};

StdVectorFst RandomGraph(std::mt19937* random, bool sorted) {
  constexpr int kNumStates = 12;
  const auto below = [random](int n) { return static_cast<int>((*random)() % n); };
  const auto cost = [&] { return below(3000) / 1000.0f; };
  StdVectorFst fst;
  for (int s = 0; s < kNumStates; ++s) fst.AddState();
  fst.SetStart(0);
  for (int i = 0; i < 5 * kNumStates; ++i) {
    const int ilabel = below(4) == 0 ? below(3) : kFirstKey + below(kNumKeys);
    const int olabel = below(2) == 0 ? 0 : 1 + below(kEpsilonWord);
    fst.AddArc(below(kNumStates), StdArc(ilabel, olabel, cost(), below(kNumStates)));
  }
  for (int i = 0; i < 3; ++i) fst.SetFinal(below(kNumStates), cost());
  if (sorted) fst::ArcSort(&fst, fst::ILabelCompare<StdArc>());
  return fst;
}

void FillWithRandomCosts(std::mt19937* random, TableScoreCache* scores) {
  const auto cost = [random] { return ((*random)() % 4000) / 1000.0f; };
  for (TableScoreCache::Frame& frame : scores->frames) {
    for (float& c : frame.stay) c = cost();
    for (float& c : frame.advance) c = cost();
    for (float& c : frame.special) c = cost();
    frame.hold = cost();
  }
  for (uint8_t& p : scores->properties) {
    p = (*random)() & (keyboard::kDirectAdvance | keyboard::kNoLoop | keyboard::kUseOwnToken);
  }
}

// All that the frames allow, as a transducer from key sequences: what the search should amount to,
// written down once more without any search.
class FramesFst {
 public:
  explicit FramesFst(const Decoder& decoder) {
    const TableScoreCache& scores = decoder.scores;
    const float next_pen = decoder.params.next_pen();
    const float loop_pen = decoder.params.loop_pen();
    const int num_frames = scores.frames.size();
    fst_.SetStart(State(kFree, 0, 0));
    for (int f = 0; f <= num_frames; ++f) {
      const int free = State(kFree, f, 0), held = State(kHeld, f, 0);
      for (int l = 1; l < kFirstKey; ++l) {
        Arc(free, l, scores.frames[std::max(f - 1, 0)].special[l - 1], free);
      }
      if (f == num_frames) break;
      const TableScoreCache::Frame& frame = scores.frames[f];
      if (scores.has_hold_costs) {
        Arc(free, 0, frame.hold + loop_pen, State(kHeld, f + 1, 0));
        Arc(held, 0, frame.hold + loop_pen, State(kHeld, f + 1, 0));
      }
      for (int l = kFirstKey; l < kNumLabels; ++l) {
        const int properties = scores.properties[l];
        const int entered = State(kEntered, f + 1, l), next = State(kFree, f + 1, 0);
        const bool direct =
            scores.direct_advance_for_all_keys || (properties & keyboard::kDirectAdvance) != 0;
        const bool own = scores.has_hold_costs && (properties & keyboard::kUseOwnToken) != 0;
        for (const int from : {free, held}) {
          if (from == held && own) continue;
          if (direct) Arc(from, l, next_pen + frame.advance[l], next);
          if (direct && !scores.direct_advance_for_all_keys) continue;
          Arc(from, l, next_pen + frame.stay[l], entered);
        }
        Arc(State(kEntered, f, l), 0, next_pen + frame.advance[l], next);
        if ((properties & keyboard::kNoLoop) == 0) {
          Arc(State(kEntered, f, l), 0, loop_pen + frame.stay[l], entered);
        }
      }
    }
    fst_.SetFinal(State(kFree, num_frames, 0), 0);
    fst_.SetFinal(State(kHeld, num_frames, 0), 0);
    fst::ArcSort(&fst_, fst::OLabelCompare<StdArc>());
  }

  const StdVectorFst& fst() const { return fst_; }

 private:
  enum Kind { kFree, kHeld, kEntered };

  int State(Kind kind, int frame, int label) {
    const auto found = states_.try_emplace({kind, frame, label}, 0);
    if (found.second) found.first->second = fst_.AddState();
    return found.first->second;
  }
  void Arc(int from, int label, float cost, int to) {
    fst_.AddArc(from, StdArc(label, label, cost, to));
  }

  StdVectorFst fst_;
  std::map<std::tuple<Kind, int, int>, int> states_;
};

Path ShortestPathThroughFrames(const Decoder& decoder) {
  StdVectorFst graph(decoder.graph.fst());
  for (int s = 0; s < graph.NumStates(); ++s) {
    for (fst::MutableArcIterator<StdVectorFst> arcs(&graph, s); !arcs.Done(); arcs.Next()) {
      StdArc arc = arcs.Value();
      if (arc.olabel == 0 || arc.olabel == kEpsilonWord) continue;
      arc.weight = Times(arc.weight, StdArc::Weight(decoder.params.word_pen()));
      arcs.SetValue(arc);
    }
  }
  StdVectorFst composed, best;
  fst::Compose(FramesFst(decoder).fst(), graph, &composed);
  fst::ShortestPath(composed, &best);
  Path path;
  if (best.Start() < 0) return path;
  path.cost = 0;
  int state = best.Start();
  for (; best.NumArcs(state) > 0;) {
    const StdArc arc = fst::ArcIterator<StdVectorFst>(best, state).Value();
    path.cost += arc.weight.Value();
    if (arc.olabel != 0) path.words.push_back(arc.olabel);
    state = arc.nextstate;
  }
  path.cost += best.Final(state).Value();
  return path;
}

TEST(FstSearchTest, WideBeamFindsTheShortestPath) {
  std::mt19937 random(7);
  int num_found = 0;
  for (int round = 0; round < 400; ++round) {
    SCOPED_TRACE(round);
    Decoder decoder(RandomGraph(&random, round % 2 == 0), 7);
    FillWithRandomCosts(&random, &decoder.scores);
    decoder.scores.direct_advance_for_all_keys = round % 3 == 0;
    decoder.scores.has_hold_costs = round % 4 == 0;
    decoder.params.set_word_pen(0.5);
    decoder.params.set_garbage_collect_interval(2);
    if (round % 5 < 2) decoder.params.set_response(FstSearchParams::ONEBEST_WORD);

    const Path expected = ShortestPathThroughFrames(decoder);
    const Path path = decoder.Decode();
    if (expected.cost == 1e20f) {
      EXPECT_EQ(path.cost, 1e20f);
      continue;
    }
    ++num_found;
    ASSERT_NEAR(path.cost, expected.cost, kTolerance);
    ASSERT_EQ(path.words, expected.words);
  }
  EXPECT_GT(num_found, 200);
}

}  // namespace
}  // namespace speech_decoder
