/*
 * Tests the decoder search from the outside, mainly by comparing it with a second way to the same
 * answer. Random graphs and frame costs go through the search and also through a transducer that
 * unrolls the frames, is composed with the graph and asked for its shortest path; cost and words
 * must agree. Further tests use small hand-made graphs whose costs can be added up by hand, for
 * omissions, dead ends, pruning, trace collection, results, refused parameters and inspectors. A
 * shared fixture holds graph, scores and parameters; the order is to set parameters, then
 * Initialize(), Reset() and one Update() per frame.
 */
#include "speech/decoder2/fst_search.h"

#include <fst/fstlib.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <map>
#include <random>
#include <utility>

#include "speech/decoder2/contrib/keyboard/keyboard_fst_decoder_params.pb.h"
#include "speech/decoder2/frame_stats_inspector.h"
#include "speech/decoder2/fst_search_params.pb.h"
#include "speech/decoder2/search_error.h"
#include "testing/search-fixture.h"

// Process-wide flags: a test that names an inspector clears the name again, or the next search to
// be initialized would get that inspector too.
DECLARE_string(speech_fst_search_inspector);
DECLARE_string(speech_fst_search_debug_write_lattice_path);

namespace speech_decoder {
namespace {

using fixtures::TableScoreCache;
using fixtures::VectorDecoderGraph;
using fst::StdArc;
using fst::StdVectorFst;
using keyboard::KeyboardFstDecoderParams;
using testing::ElementsAre;

// Label 0 means no label, 1 to 9 are special labels and 10 to 15 are keys, which makes 16 labels.
// The special costs are stored from index 0, so label l has its cost at l - 1.
constexpr int kFirstKey = 10;
constexpr int kNumKeys = 6;
constexpr int kNumLabels = kFirstKey + kNumKeys;
// Listed in the fixture's epsilon_words, so this word goes without the word penalty. RandomGraph()
// draws words from 1 to 5 and thus includes it.
constexpr int kEpsilonWord = 5;
constexpr float kTolerance = 2e-3;

// A cost of 1e20 stands for "no path". Both ways of finding a path leave it as it is when they
// fail, so tests may compare it exactly.
struct Path {
  std::vector<int32_t> words;
  float cost = 1e20f;
};

// A search with its inputs.
struct Decoder {
  // The beam of 1000 is far above the cost differences in these graphs, so a test that wants
  // pruning must set another limit. With these penalties a key that advances directly at cost 1
  // adds 1 + 0.25 = 1.25.
  Decoder(StdVectorFst fst, int num_frames, int num_labels = kNumLabels)
      : graph(std::move(fst)), scores(num_frames, num_labels) {
    params.set_local_beam(1000);
    params.set_next_pen(0.25);
    params.set_loop_pen(0.125);
  }
  KeyboardFstDecoderParams* keyboard() {
    return params.MutableExtension(KeyboardFstDecoderParams::id);
  }
  // Hands out pointers to members, so the fixture must stay where it is while its search is in
  // use.
  FstSearchOptions Options() { return FstSearchOptions(&graph, &scores, &epsilon_words); }

  // Starts afresh with the current `params`; changes made to them later have no effect until the
  // next call. Returns void because ASSERT_TRUE leaves the function with a plain return.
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
  // Reads the search as it stands, without a restart. That lets a test ask again after an
  // Initialize() that was refused.
  Path BestPath() {
    Path path;
    const auto result = search.GetResult(/*final=*/true);
    speech::Alignment alignment;
    if (!result->has_final() || !result->CreateAlignment(&alignment)) return path;
    path.cost = result->best_cost();
    // Alignment and result each give a total for the same path; the tolerance covers the rounding
    // of float sums.
    EXPECT_NEAR(alignment.total_cost, path.cost, kTolerance);
    for (const auto& entry : alignment.entries) {
      if (entry.olabel > 0) path.words.push_back(entry.olabel);
    }
    return path;
  }

  // The search holds pointers to the first three members. Being declared last, it is destroyed
  // first, while they still exist.
  VectorDecoderGraph graph;
  TableScoreCache scores;
  absl::flat_hash_set<int32_t> epsilon_words = {kEpsilonWord};
  FstSearchParams params;
  FstSearch search;
};

// Makes 12 states and 60 arcs. About a quarter of the arcs take no key (input label 0, 1 or 2),
// and about half carry a word. Costs lie between 0 and 2.999 and are not negative, so no circle
// can make a path cheaper without end.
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
  // The same state may be drawn twice; the later weight then replaces the earlier one, leaving
  // fewer than three endings.
  for (int i = 0; i < 3; ++i) fst.SetFinal(below(kNumStates), cost());
  if (sorted) fst::ArcSort(&fst, fst::ILabelCompare<StdArc>());
  return fst;
}

// Draws costs from 0 to 3.999 for all ways a frame can be used. The mask lets through the three
// properties that FramesFst models; others, such as kNoOmission, stay off because the reference
// knows nothing of them.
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
  // Each state is a kind, a frame and a label: free to start a key, held between keys, or inside a
  // key that was entered. An arc that uses up a frame leads from f to f + 1, so a path from frame
  // 0 to the last one pays for each frame once.
  explicit FramesFst(const Decoder& decoder) {
    const TableScoreCache& scores = decoder.scores;
    const float next_pen = decoder.params.next_pen();
    const float loop_pen = decoder.params.loop_pen();
    const int num_frames = scores.frames.size();
    fst_.SetStart(State(kFree, 0, 0));
    for (int f = 0; f <= num_frames; ++f) {
      const int free = State(kFree, f, 0), held = State(kHeld, f, 0);
      for (int l = 1; l < kFirstKey; ++l) {
        // Special labels take no frame and therefore loop on the free state. They are priced by
        // the frame just passed; at f = 0 there is none, so frame 0 is used. At f = 3 the costs
        // come from frame 2.
        Arc(free, l, scores.frames[std::max(f - 1, 0)].special[l - 1], free);
      }
      // After the last frame the special labels may still follow, but no frame is left for a key
      // or a hold.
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
          // A key that uses its own token cannot be entered from the held state, though it can
          // from the free one.
          if (from == held && own) continue;
          if (direct) Arc(from, l, next_pen + frame.advance[l], next);
          // A key with kDirectAdvance has just the one-frame way. If direct advance is switched on
          // for all keys, the way through the entered state stays open beside it.
          if (direct && !scores.direct_advance_for_all_keys) continue;
          Arc(from, l, next_pen + frame.stay[l], entered);
        }
        // Leaving an entered key costs a further frame, so a key without direct advance takes at
        // least two frames: one stay and one advance. The label was put on the entering arc, hence
        // 0 here.
        Arc(State(kEntered, f, l), 0, next_pen + frame.advance[l], next);
        if ((properties & keyboard::kNoLoop) == 0) {
          Arc(State(kEntered, f, l), 0, loop_pen + frame.stay[l], entered);
        }
      }
    }
    // A path may end free or held, but not inside a key that was entered and not left.
    fst_.SetFinal(State(kFree, num_frames, 0), 0);
    fst_.SetFinal(State(kHeld, num_frames, 0), 0);
    // Composition needs one side sorted on the labels that meet. Half of the random graphs are
    // unsorted, so this side has to be.
    fst::ArcSort(&fst_, fst::OLabelCompare<StdArc>());
  }

  const StdVectorFst& fst() const { return fst_; }

 private:
  enum Kind { kFree, kHeld, kEntered };

  // Gives the same number for the same triple. The placeholder 0 is replaced at once when the
  // triple is new, so AddState() runs once per triple.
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

// Computes the expected answer from the decoder's inputs, so scores and parameters must be final
// before the call.
Path ShortestPathThroughFrames(const Decoder& decoder) {
  StdVectorFst graph(decoder.graph.fst());
  for (int s = 0; s < graph.NumStates(); ++s) {
    for (fst::MutableArcIterator<StdVectorFst> arcs(&graph, s); !arcs.Done(); arcs.Next()) {
      StdArc arc = arcs.Value();
      if (arc.olabel == 0 || arc.olabel == kEpsilonWord) continue;
      // The search adds the word penalty while it runs; here it is put on the arcs beforehand.
      // With a penalty of 0.5, an arc of weight 1 with word 3 gets 1.5, while words 0 and 5 leave
      // it at 1.
      arc.weight = Times(arc.weight, StdArc::Weight(decoder.params.word_pen()));
      arcs.SetValue(arc);
    }
  }
  StdVectorFst composed, best;
  fst::Compose(FramesFst(decoder).fst(), graph, &composed);
  fst::ShortestPath(composed, &best);
  Path path;
  // An empty result has no start state, and the path keeps its cost of 1e20.
  if (best.Start() < 0) return path;
  path.cost = 0;
  int state = best.Start();
  // The best path is a single chain, so the first arc of each state is the whole story until a
  // state has none; its final weight completes the cost.
  for (; best.NumArcs(state) > 0;) {
    const StdArc arc = fst::ArcIterator<StdVectorFst>(best, state).Value();
    path.cost += arc.weight.Value();
    if (arc.olabel != 0) path.words.push_back(arc.olabel);
    state = arc.nextstate;
  }
  path.cost += best.Final(state).Value();
  return path;
}

// The divisors 2, 3, 4 and 5 mix the settings, so that sorting, direct advance, holding and
// response type meet in many combinations. The fixed seed makes a failing round repeatable by its
// number.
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
    // Seven frames with an interval of 2 collect after frames 3, 5 and 7, so a trace dropped too
    // early would show up as a wrong path.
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
  // Rounds without a path prove little; this makes sure that more than half of the 400 compare
  // real paths.
  EXPECT_GT(num_found, 200);
}

// The word 1 spelled t, h, e; every key takes one frame.
constexpr int kT = kFirstKey, kH = kFirstKey + 1, kE = kFirstKey + 2;

StdVectorFst SpelledWord() {
  StdVectorFst fst;
  fst.AddStates(4);
  fst.SetStart(0);
  fst.SetFinal(3, 0.5);
  fst.AddArc(0, StdArc(kT, 0, 0, 1));
  fst.AddArc(1, StdArc(kH, 0, 0, 2));
  fst.AddArc(2, StdArc(kE, 1, 0, 3));
  return fst;
}

// Makes frame f accept just keys[f], at cost 1 and in one frame. It overwrites the properties of
// all labels, so a test that marks a single key must do so afterwards.
void Type(const std::vector<int>& keys, TableScoreCache* scores) {
  scores->properties.assign(kNumLabels, keyboard::kDirectAdvance);
  for (size_t f = 0; f < keys.size(); ++f) {
    scores->frames[f].advance.assign(kNumLabels, keyboard::kImpossible);
    scores->frames[f].advance[keys[f]] = 1;
  }
}

TEST(FstSearchTest, OmitsKeys) {
  const struct {
    const char* name;
    std::vector<int> typed;
    bool tap, first_key;
    // The value 0 marks label 0, which is on no arc of the spelled word, and so changes nothing.
    int no_omission;  // a key
    bool found;
  } kCases[] = {
      {"a key in the middle", {kT, kE}, true, false, 0, true},
      {"a key that cannot be omitted", {kT, kE}, true, false, kH, false},
      {"gestures omit nothing", {kT, kE}, false, false, 0, false},
      {"one key at a time", {kE}, true, true, 0, false},
      {"the first key", {kH, kE}, true, true, 0, true},
      {"the first key, not allowed", {kH, kE}, true, false, 0, false},
      {"the last key", {kT, kH}, true, false, 0, true},
  };
  // With "t, e" typed, the h is omitted: 1.25 + 2 + 1.25, and 0.5 for the ending, gives 5. With
  // "e" alone, two keys in a row would have to be omitted, which must fail.
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.name);
    Decoder decoder(SpelledWord(), c.typed.size());
    Type(c.typed, &decoder.scores);
    for (auto& frame : decoder.scores.frames) frame.tap = c.tap;
    decoder.scores.properties[c.no_omission] |= keyboard::kNoOmission;
    decoder.keyboard()->set_omission_cost(2);
    decoder.keyboard()->set_reset_omission_states(true);
    decoder.keyboard()->set_enable_first_key_omission(c.first_key);
    const Path path = decoder.Decode();
    if (c.found) {
      EXPECT_FLOAT_EQ(path.cost, 2 * (1 + 0.25) + 2 + 0.5);  // two keys, an omission, the end
      EXPECT_THAT(path.words, ElementsAre(1));
    } else {
      EXPECT_EQ(path.cost, 1e20f);
    }
  }
}

// The second t does not fit after the first, so all tokens die with one frame to go. Update() must
// still return OK for that frame, and the result must be empty.
TEST(FstSearchTest, IsIdleWhenNothingSurvives) {
  Decoder decoder(SpelledWord(), 3);
  Type({kT, kT, kE}, &decoder.scores);
  decoder.SearchAll();
  const auto result = decoder.search.GetResult(true);
  EXPECT_FALSE(result->has_final());
  EXPECT_TRUE(result->finals().empty());
  EXPECT_EQ(result->best_cost(), 1e20f);

  // The same decoder must work again after the dead end: three keys and the ending cost 4.25.
  Type({kT, kH, kE}, &decoder.scores);
  EXPECT_FLOAT_EQ(decoder.Decode().cost, 3 * 1.25 + 0.5);
}

TEST(FstSearchTest, LeavesACircleThatMakesPathsCheaper) {
  StdVectorFst fst = SpelledWord();
  // Returns to the start without a key and takes off 0.5 each time, so no cheapest path exists.
  // The test asks that the search ends all the same and has used the circle: the word alone would
  // cost 4.25, not less than zero.
  fst.AddArc(fst.Start(), StdArc(0, 0, -0.5, fst.Start()));
  Decoder decoder(fst, 3);
  Type({kT, kH, kE}, &decoder.scores);
  decoder.SearchAll();
  EXPECT_LT(decoder.search.GetResult(true)->best_cost(), 0);
}

TEST(FstSearchTest, ReadsNoEndlessPath) {
  Trace traces[4];
  for (int i = 1; i < 4; ++i) traces[i].prev = &traces[i - 1];
  std::vector<Segment> segments;
  // Four linked traces give three segments, because the first one has no step that led to it.
  EXPECT_TRUE(CollectSegments(&traces[3], &segments));
  EXPECT_EQ(segments.size(), 3);
  for (Trace& last : traces) {
    // Closes circles of one, two, three and four traces in turn. In the first three the chain
    // starts outside the circle, so it does not help to watch for the starting trace alone.
    traces[0].prev = &last;
    EXPECT_FALSE(CollectSegments(&traces[3], &segments));
  }
}

// Many equally good keys, as on a keyboard with several letters a key.
TEST(FstSearchTest, HistogramKeepsTiesOfTheBest) {
  StdVectorFst fst;
  fst.AddStates(2);
  fst.SetStart(0);
  fst.SetFinal(1, 0);
  for (int l = kFirstKey; l < kNumLabels; ++l) fst.AddArc(0, StdArc(l, l, 0, 1));
  for (int l = kFirstKey; l < kNumLabels; ++l) fst.AddArc(1, StdArc(l, l, 0, 1));
  Decoder decoder(fst, 4);
  // Six equally good keys compete for two places. Cutting strictly at two would remove them all
  // and give 1e20; any cost below 10 shows that a path survived.
  decoder.params.set_max_arcs(2);
  EXPECT_LT(decoder.Decode().cost, 10);
}

// Keeps which frames ended with a collection.
struct CollectionInspector : FrameStatsInspector {
  // The base class must see the stats too, since last() and total_states() are read from it.
  void InspectFrameStats(const FrameStats& stats) override {
    FrameStatsInspector::InspectFrameStats(stats);
    if (stats.garbage_collected) collected.push_back(stats.frame);
    num_states += stats.num_states;
  }
  std::vector<int32_t> collected;
  int32_t num_states = 0;
};

// Collections fall on frames where (frame - 1) is a multiple of the interval, here 51 and 101 of
// 120. An interval of 0 switches these off, and a graph of 12 states makes too few traces to cause
// one by growth.
TEST(FstSearchTest, CollectsTracesNowAndThen) {
  for (const int interval : {50, 0}) {
    std::mt19937 random(3);
    Decoder decoder(RandomGraph(&random, true), 120);
    CollectionInspector inspector;
    FstSearchOptions options = decoder.Options();
    options.inspector = &inspector;
    decoder.params.set_garbage_collect_interval(interval);
    ASSERT_TRUE(decoder.search.Initialize(decoder.params, options).ok());
    decoder.search.Reset();
    for (int f = 0; f < 120; ++f) ASSERT_TRUE(decoder.search.Update(DecoderFrame(f, f)).ok());
    if (interval == 0) {
      EXPECT_TRUE(inspector.collected.empty());
    } else {
      EXPECT_THAT(inspector.collected, ElementsAre(51, 101));
    }
    EXPECT_EQ(inspector.last().frame, 120);
    EXPECT_GT(inspector.num_states, 120);
    EXPECT_EQ(inspector.total_states(), inspector.num_states);
  }
}

// Counts the traces that live at once.
struct TraceCounter : FrameStatsInspector {
  // Keeps a plain pointer and passes the ownership on, so the pointer is good as long as the
  // search keeps its backtrace.
  std::unique_ptr<Backtrace> CreateBacktrace(std::unique_ptr<Backtrace> made) override {
    backtrace = made.get();
    return made;
  }
  void InspectFrameStats(const FrameStats&) override {
    // The stats are reported before the frame's collection, so this sees the peak and not what is
    // left after it.
    max_traces = std::max(max_traces, backtrace->NumTraces());
  }
  const Backtrace* backtrace = nullptr;
  int32_t max_traces = 0;
};

// As when long text is no words: every frame reaches every state.
TEST(FstSearchTest, LongInputTakesBoundedMemory) {
  constexpr int kNumStates = 500, kFrames = 200;
  StdVectorFst fst;
  fst.AddStates(kNumStates);
  fst.SetStart(0);
  for (int s = 0; s < kNumStates; ++s) {
    for (int k = 0; k < 3; ++k) {
      // State s leads to three neighbours from 3 * s on, modulo 500. The number of states reached
      // grows threefold a frame until, after six frames, 729 paths cover all 500.
      fst.AddArc(s, StdArc(kT + k, 1 + k, 0, (3 * s + k) % kNumStates));
    }
  }
  Decoder decoder(fst, kFrames);
  decoder.scores.properties.assign(kNumLabels, keyboard::kDirectAdvance);
  decoder.params.set_response(FstSearchParams::RESCORED_WORD_LATTICE);
  // The regular collection would first be due after frame 201, and there are 200 frames. What
  // keeps the memory down here is the limit on new traces alone.
  decoder.params.set_garbage_collect_interval(kFrames);
  TraceCounter counter;
  FstSearchOptions options = decoder.Options();
  options.inspector = &counter;
  ASSERT_TRUE(decoder.search.Initialize(decoder.params, options).ok());
  decoder.search.Reset();
  for (int f = 0; f < kFrames; ++f) ASSERT_TRUE(decoder.search.Update(DecoderFrame(f, f)).ok());
  // The bounds are 5000 and 20000 traces. The lower one shows that the input does put pressure on
  // the limit.
  EXPECT_GT(counter.max_traces, 10 * kNumStates);
  EXPECT_LT(counter.max_traces, 40 * kNumStates);
}

// Three endings after one common word, with costs 1, 2 and 3, and one place that is no ending.
StdVectorFst ThreeEndings() {
  StdVectorFst fst;
  fst.AddStates(6);
  fst.SetStart(0);
  fst.AddArc(0, StdArc(kT, 1, 0, 1));
  // Leads to states 2, 3, 4 and 5 at costs 3, 2, 1 and 0. State 5 is the cheapest but no ending,
  // so a filter that fails to work is noticed.
  for (int i = 0; i < 4; ++i) fst.AddArc(1, StdArc(kH + i, 2 + i, 3 - i, 2 + i));
  for (int i = 0; i < 3; ++i) fst.SetFinal(2 + i, 0);
  return fst;
}

TEST(FstSearchTest, AnswersWithTokensAndLattices) {
  Decoder decoder(ThreeEndings(), 2);
  decoder.scores.properties.assign(kNumLabels, keyboard::kDirectAdvance);
  decoder.SearchAll();
  FstSearch& search = decoder.search;

  const auto states = [&](int n, TokenFilter filter) {
    std::vector<int32_t> result;
    for (const auto& token : search.GetBestTokens(n, filter)) result.push_back(token.second);
    return result;
  };
  // The totals are 0.5 for state 5, then 1.5, 2.5 and 3.5 for states 4, 3 and 2, as two keys add
  // 0.25 each. Asking for more tokens than there are gives what there is.
  EXPECT_TRUE(states(0, kAll).empty());
  EXPECT_THAT(states(9, kNonFinalOnly), ElementsAre(5));
  EXPECT_THAT(states(2, kFinalOnly), ElementsAre(3, 4));  // the worse first
  EXPECT_THAT(states(1, kAll), ElementsAre(5));

  // The iterator refers to this list, so the list needs a name and must live longer than the
  // iterator.
  const BestTokens tokens = search.GetBestTokens(1, kFinalOnly);
  FstSearchIntermediateResultIterator token(tokens);
  EXPECT_THAT(token.GetPath(/*input_labels=*/false), ElementsAre(1, 4));
  EXPECT_THAT(token.GetPath(/*input_labels=*/true), ElementsAre(kT, kH + 2));
  EXPECT_EQ(token.GetSegments()[1].start_frame, 1);
  EXPECT_FLOAT_EQ(token.GetSegments()[1].graph_cost, 1);
  EXPECT_FLOAT_EQ(token.GetSegments()[1].input_cost, 0.25);

  const auto result = search.GetResult(/*final=*/false);
  ASSERT_EQ(result->finals().size(), 3);
  EXPECT_FLOAT_EQ(result->best_cost(), 1.5);
  fst::VectorFst<fst::StdLatticeArc> lattice;
  ASSERT_TRUE(result->CreateLattice(&lattice));
  // The start, the place after the common word and the three endings make five states.
  EXPECT_EQ(lattice.NumStates(), 5);  // the common word once
  fst::VectorFst<fst::StdLatticeArc> best;
  fst::ShortestPath(lattice, &best);
  EXPECT_EQ(fst::ArcIterator<decltype(best)>(best, best.Start()).Value().olabel, 1);

  // A final result joins the three endings in one trace; the intermediate one above keeps them
  // apart.
  EXPECT_EQ(search.GetResult(/*final=*/true)->finals().size(), 1);
  search.Reset();
  EXPECT_FALSE(search.GetResult(true)->has_final());
}

TEST(FstSearchTest, EndsSentencesAndUnfinishedPaths) {
  Decoder decoder(SpelledWord(), 3);
  Type({kT, kH, kE}, &decoder.scores);
  decoder.params.set_sentence_end_label(9);
  // The sentence end comes after the last word as a step of its own, though no arc of the graph
  // carries it.
  EXPECT_THAT(decoder.Decode().words, ElementsAre(1, 9));

  // Two keys at 1.25 reach state 2, which is no ending. The path is then offered as unfinished for
  // 2.5, or withheld if an ending is required.
  for (const bool require_final : {false, true}) {
    Decoder unfinished(SpelledWord(), 2);
    Type({kT, kH}, &unfinished.scores);
    unfinished.params.set_require_final(require_final);
    unfinished.SearchAll();
    const auto result = unfinished.search.GetResult(true);
    EXPECT_FALSE(result->has_final());
    EXPECT_EQ(result->finals().size(), require_final ? 0 : 1);
    EXPECT_EQ(result->best_cost(), require_final ? 1e20f : 2.5f);
  }
}

TEST(FstSearchTest, RefusesWhatItCannotSearch) {
  const struct {
    void (*break_it)(Decoder*);
    const char* message;
  } kCases[] = {
      {[](Decoder* d) { d->params.set_response(FstSearchParams::COMPLETE_LATTICE); },
       "unknown response type"},
      {[](Decoder* d) { d->params.set_response(FstSearchParams::PROSPECTIVE_WORD_LATTICE); },
       "response type without the data it needs"},
      {[](Decoder* d) { d->params.set_histogram_buckets(0); },
       "histogram_buckets must be positive"},
      {[](Decoder* d) { d->params.set_histogram_buckets(2147483647); },
       "too many histogram_buckets"},
      {[](Decoder*) { FLAGS_speech_fst_search_inspector = "Unheard-of"; },
       "unknown inspector class"},
  };
  for (const auto& c : kCases) {
    Decoder decoder(SpelledWord(), 3);
    Type({kT, kH, kE}, &decoder.scores);
    // Runs a complete search first, so there is a result that a refused Initialize() could spoil.
    const float cost = decoder.Decode().cost;
    c.break_it(&decoder);
    const util::Status status = decoder.search.Initialize(decoder.params, decoder.Options());
    // Cleared before the checks, since the next case initializes a search of its own.
    FLAGS_speech_fst_search_inspector.clear();
    EXPECT_EQ(status, SearchError(c.message));
    EXPECT_EQ(decoder.BestPath().cost, cost);  // the search before goes on
  }
  Decoder empty(StdVectorFst(), 1);
  EXPECT_EQ(empty.search.Initialize(empty.params, empty.Options()),
            SearchError("search network is empty"));
}

// Each inspector is chosen by name through the flag and judged by one line that it must write to
// stderr.
TEST(FstSearchTest, InspectorsSeeTheSearch) {
  const struct {
    const char* name;
    const char* line;
  } kCases[] = {
      {"BasicInspector", "states: avg=1.75 max=2"},
      {"BestPathInspector", "best path: ([0, 1], 10, 0, 1.250000, 0.000000) ([1, 2], 11, 0, "},
      {"LabelInspector", "ilabels 10 0.25 1 0.333333"},
      {"LatticeInspector", "Wrote lattice to "},
      {"StateInspector", "frame: 2"},
      {"TimerInspector", "# frames: 2"},
      {"VerboseInspector", "arc: state=0 i=10 o=0 w=0 n=1"},
  };
  const std::string folder = testing::TempDir() + "/lattices/";
  std::filesystem::create_directory(folder);
  // The folder must exist before the search starts and ends in a slash.
  FLAGS_speech_fst_search_debug_write_lattice_path = folder;
  for (const auto& c : kCases) {
    Decoder decoder(SpelledWord(), 3);
    Type({kT, kH, kE}, &decoder.scores);
    testing::internal::CaptureStderr();
    // Must be set before SearchAll(), which initializes the search; by the time it is cleared the
    // inspector is in place.
    FLAGS_speech_fst_search_inspector = c.name;
    decoder.SearchAll();
    FLAGS_speech_fst_search_inspector.clear();
    fst::VectorFst<fst::StdLatticeArc> lattice;
    // An inspector may wrap the backtrace, so a lattice has to come out with each of them.
    EXPECT_TRUE(decoder.search.GetResult(true)->CreateLattice(&lattice));
    // Some output may be written at the end, so this comes before the captured text is read.
    decoder.search.FinalizeSearch();
    EXPECT_THAT(testing::internal::GetCapturedStderr(), testing::HasSubstr(c.line)) << c.name;
  }
  std::filesystem::remove_all(folder);
}

}  // namespace
}  // namespace speech_decoder
