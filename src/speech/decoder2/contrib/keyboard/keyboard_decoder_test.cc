/*
 * Checks the keyboard decoder against an exhaustive search by the library, and then its
 * completions, next keys, graph trimming and refusals. The fixture owns the models, the score
 * cache and the parameters; decoders get pointers to the models and the cache through
 * KeyboardDecoder::Parts. Decode puts the taps into the shared cache, resets the decoder to a
 * context, decodes the frames and reads words and cost from the result; GetPredictions then speaks
 * for that same search. BruteForce turns the same taps into an FST and composes it with both
 * models.
 */
#include "speech/decoder2/contrib/keyboard/keyboard_decoder.h"

#include <fst/fstlib.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <map>
#include <random>
#include <string>

#include "absl/strings/str_join.h"
#include "speech/decoder2/contrib/keyboard/word_completions.h"
#include "speech/decoder2/fst_search_params.pb.h"
#include "speech/decoder2/rescoring/rescoring_lm_params.pb.h"
#include "testing/keyboard-model.h"
#include "testing/typing-score-cache.h"

namespace speech_decoder {
namespace keyboard {
namespace {

using fixtures::KeyCosts;
using fixtures::TypeTaps;
using fst::StdArc;
using fst::StdVectorFst;

// The words and the cost of a path.
struct Answer {
  std::string words;
  // Stays at this value when no path is found, in Decode and BruteForce alike, so that two
  // failures compare equal.
  float cost = 1e20f;
};

class KeyboardDecoderTest : public testing::Test {
 protected:
  // The fixed seed repeats the same random texts on each run. Member initializers run before this
  // body, so model_ is ready for the accumulator.
  KeyboardDecoderTest() : random_(1) {
    fst::FastLogAccumulator<StdArc> accumulator(10, 5);
    accumulator.Init(*model_.lm);
    sums_ = accumulator.GetData();
    // These limits are wide so that pruning does not drop the best path; otherwise the comparison
    // with BruteForce would not hold.
    params_.set_local_beam(1000);
    params_.set_max_arcs(1000000);
    KeyboardParams()->set_compute_perf_stats(true);
  }

  KeyboardFstDecoderParams* KeyboardParams() {
    return params_.MutableExtension(KeyboardFstDecoderParams::id);
  }

  std::unique_ptr<KeyboardDecoder> Create() { return Create(*model_.lexicon); }
  std::unique_ptr<KeyboardDecoder> Create(const fst::Fst<StdArc>& lexicon) {
    return KeyboardDecoder::Create(params_, PartsWith(lexicon, lm_));
  }
  std::unique_ptr<KeyboardDecoder> Create(const fst::CompositeLmFst& lm,
                                          std::unique_ptr<RescoringModel> rescoring_model,
                                          const fst::ExpandedFst<StdArc>* extra_fst) {
    KeyboardDecoder::Parts parts = PartsWith(*model_.lexicon, lm);
    parts.rescoring_model = std::move(rescoring_model);
    parts.extra_fst = extra_fst;
    return KeyboardDecoder::Create(params_, std::move(parts));
  }
  // Stores the addresses of its arguments and of the fixture's members, so they must live as long
  // as the decoder made from them.
  KeyboardDecoder::Parts PartsWith(const fst::Fst<StdArc>& lexicon, const fst::CompositeLmFst& lm) {
    KeyboardDecoder::Parts parts;
    parts.lexicon = &lexicon;
    parts.lm = &lm;
    parts.symbols = &model_.word_symbols;
    parts.score_cache = &scores_;
    parts.lm_sums = sums_;
    parts.completion_factory = MakeWordCompletionPredictor;
    return parts;
  }

  Answer Decode(KeyboardDecoder* decoder, const std::vector<int32_t>& context,
                const std::vector<KeyCosts>& taps) {
    // The frames stay in the cache after the search, since a test may ask for predictions next. A
    // further Decode replaces them for all decoders that share the cache.
    scores_.frames = taps;
    decoder->Reset(context, context.empty());
    const auto result = decoder->DecodeFrames(0, static_cast<int32_t>(taps.size()) - 1);
    speech::Alignment alignment;
    Answer answer;
    if (!result->has_final() || !result->CreateAlignment(&alignment)) return answer;
    std::vector<std::string> words;
    for (const auto& entry : alignment.entries) {
      if (entry.olabel != 0) words.push_back(model_.Word(entry.olabel));
    }
    return {absl::StrJoin(words, " "), result->best_cost()};
  }

  // The same by the library's composition and shortest path.
  Answer BruteForce(const std::vector<KeyCosts>& taps) const {
    StdVectorFst typed;
    // State f means that f taps have been used, so n taps need n + 1 states and state n is final.
    typed.AddStates(taps.size() + 1);
    typed.SetStart(0);
    typed.SetFinal(taps.size(), 0);
    for (size_t f = 0; f <= taps.size(); ++f) {
      // A word may end after any tap, the last included, without using one up; hence a free loop
      // at each state.
      typed.AddArc(f, StdArc(fixtures::kWordEnd, fixtures::kWordEnd, 0, f));
      if (f == taps.size()) break;
      for (int key = fixtures::kSilence; key < fixtures::kNumKeySymbols; ++key) {
        if (taps[f][key] >= kImpossible) continue;
        // A label names a pair of keys but a tap tells only the second, so there is one arc for
        // each possible first key. The lexicon then admits the ones that fit the word.
        for (int previous = 0; previous < fixtures::kNumKeySymbols; ++previous) {
          const int label = fixtures::KeyPairLabel(previous, key);
          typed.AddArc(f, StdArc(label, label, taps[f][key] + params_.next_pen(), f + 1));
        }
      }
    }
    StdVectorFst lexicon(*model_.lexicon), words, scored, best;
    fst::ArcSort(&lexicon, fst::ILabelCompare<StdArc>());
    fst::Compose(typed, lexicon, &words);
    fst::ArcSort(&words, fst::OLabelCompare<StdArc>());
    fst::Compose(words, *model_.lm, &scored);
    fst::ShortestPath(scored, &best);
    Answer answer;
    if (best.Start() < 0) return answer;
    std::vector<std::string> found;
    answer.cost = 0;
    int state = best.Start();
    while (best.NumArcs(state) > 0) {
      const StdArc arc = fst::ArcIterator<StdVectorFst>(best, state).Value();
      answer.cost += arc.weight.Value();
      if (arc.olabel != 0) found.push_back(model_.Word(arc.olabel));
      state = arc.nextstate;
    }
    answer.words = absl::StrJoin(found, " ");
    return answer;
  }

  std::string RandomText() {
    const auto& words = fixtures::SmallWordCounts();
    std::string text = words[random_() % words.size()].word;
    for (int i = random_() % 3; i > 0; --i) text += " " + words[random_() % words.size()].word;
    // Lengths run from 1 to size + 5, and substr stops at the end: a text of 4 letters draws 1 to
    // 9, where 4 to 9 keep it whole and 1 to 3 cut it.
    return text.substr(0, 1 + random_() % (text.size() + 5));  // often cut inside a word
  }

  std::mt19937 random_;
  const fixtures::KeyboardModel model_ =
      fixtures::BuildKeyboardModel(fixtures::SmallWordCounts(), fixtures::SmallPairCounts());
  const fst::CompositeLmFst lm_{*model_.lm, {}};
  std::shared_ptr<fst::FastLogAccumulatorData> sums_;
  fixtures::TypingScoreCache scores_;
  FstSearchParams params_;
};

TEST_F(KeyboardDecoderTest, FindsTheBestWords) {
  const auto decoder = Create();
  ASSERT_NE(decoder, nullptr);
  int num_words = 0;
  for (int round = 0; round < 100; ++round) {
    const std::vector<KeyCosts> taps = TypeTaps(RandomText(), 0.5, &random_);
    const Answer expected = BruteForce(taps), answer = Decode(decoder.get(), {}, taps);
    // Without a path both costs are exactly 1e20, so no tolerance is given then.
    ASSERT_NEAR(answer.cost, expected.cost, expected.cost < 1e20f ? 0.02 : 0) << round;
    ASSERT_EQ(answer.words, expected.words) << round;
    num_words += !answer.words.empty();
  }
  // Guards against a run in which most texts decode to nothing and agree for that reason alone.
  EXPECT_GT(num_words, 50);

  // The context decides.
  const std::vector<KeyCosts> taps = TypeTaps("night", 0, &random_);
  // The word costs 0.981 after "good", and its five taps add next_pen each.
  EXPECT_NEAR(Decode(decoder.get(), {model_.Label("good")}, taps).cost,
              0.981 + 5 * params_.next_pen(), 0.01);
  EXPECT_GT(decoder->GetFrameStats().total_states, 4);
  EXPECT_EQ(decoder->GetFrameStats().last.frame, 5);
}

std::map<std::string, float> Totals(const fixtures::KeyboardModel& model,
                                    const FramePredictions& predictions) {
  std::map<std::string, float> totals;
  for (const WordCompletion& completion : predictions.completions) {
    std::vector<std::string> words;
    for (const Segment& s : completion.path) words.push_back(model.Word(s.olabel));
    // Keyed by words, or by the label in digits below, so the two kinds share one map and the
    // order of the predictions is not compared.
    totals[absl::StrJoin(words, " ")] = completion.input_cost + completion.graph_cost;
  }
  for (const NextKey& key : predictions.next_keys) {
    totals[std::to_string(key.label)] = key.input_cost + key.graph_cost;
  }
  return totals;
}

TEST_F(KeyboardDecoderTest, TrimmingChangesNoAnswer) {
  const auto untrimmed = Create(), trimmed = Create();
  for (int round = 0; round < 150; ++round) {
    // Draws new limits in each round: up to 19999 for the cache, up to 199 states, and a fraction
    // from 0 to 99 / 80, so zero limits and fractions above one can occur.
    KeyboardParams()->set_decoder_graph_cache_size(random_() % 20000);
    KeyboardParams()->set_state_table_max_size(random_() % 200);
    KeyboardParams()->set_decoder_graph_cache_gc_fraction(random_() % 100 / 80.0);
    // The round picks the kind of change in turn, though no model changes, so each kind must leave
    // the answers alone.
    ASSERT_TRUE(trimmed->Initialize(params_, static_cast<KeyboardDecoder::Change>(round % 3)));
    const std::vector<KeyCosts> taps = TypeTaps(RandomText(), 0.5, &random_);
    std::vector<int32_t> context;
    if (round % 2 == 0) context = {static_cast<int32_t>(random_() % 20)};
    const Answer expected = Decode(untrimmed.get(), context, taps);
    const auto predictions = Totals(model_, untrimmed->GetPredictions());
    const Answer answer = Decode(trimmed.get(), context, taps);
    ASSERT_EQ(answer.words, expected.words);
    ASSERT_EQ(answer.cost, expected.cost);
    ASSERT_EQ(Totals(model_, trimmed->GetPredictions()), predictions);
  }
}

TEST_F(KeyboardDecoderTest, TrimsTheGraphAsTheModelAsks) {
  const ComposedKeyboardDecoderGraph* graph = nullptr;
  KeyboardDecoder::Parts parts = PartsWith(*model_.lexicon, lm_);
  // The factory is handed the decoder's graph. Keeping the pointer lets the test measure it; the
  // call then goes on to the usual factory.
  parts.completion_factory = [&](const auto& params, const auto* the_graph, auto&&... others) {
    graph = the_graph;
    return MakeWordCompletionPredictor(params, the_graph, others...);
  };
  const auto decoder = KeyboardDecoder::Create(params_, std::move(parts));
  const auto taps = TypeTaps("good morning", 0.5, &random_);
  Decode(decoder.get(), {}, taps);
  const int64_t memory = graph->MemoryUsage();
  const int32_t num_states = graph->NumStates();

  // Use within both limits trims nothing, as in the first row. One byte over the size trims to
  // that size times the fraction: half with 0.5, nearly all kept with 1. One state too many trims
  // to half even though the fraction is 1, and a limit of no states leaves nothing. A fraction
  // that is not a number counts as 1.
  const struct {
    int64_t size;
    float fraction;
    int32_t max_states;
    int64_t left;
  } kCases[] = {
      {memory, 0.5, num_states, memory},
      {memory - 1, 0.5, num_states, memory / 2},
      {memory - 1, 1, num_states, memory},
      {memory, 1, num_states - 1, memory / 2},
      {memory, 1, 0, 0},
      {memory - 1, NAN, num_states, memory},
  };
  for (const auto& c : kCases) {
    KeyboardParams()->set_decoder_graph_cache_size(c.size);
    KeyboardParams()->set_decoder_graph_cache_gc_fraction(c.fraction);
    KeyboardParams()->set_state_table_max_size(c.max_states);
    ASSERT_TRUE(decoder->Initialize(params_, KeyboardDecoder::Change::kNothing));
    Decode(decoder.get(), {}, taps);
    // The trimming shows once the decoder is reset for another search, so the use is read after
    // this.
    decoder->Reset({}, true);
    EXPECT_NEAR(graph->MemoryUsage(), c.left, 500)  // as much as the next search begins with
        << c.size << " " << c.fraction << " " << c.max_states;
  }
}

TEST_F(KeyboardDecoderTest, CompletesWords) {
  KeyboardParams()->set_word_completion_num_states(20);
  KeyboardParams()->set_word_completion_max_states(20);
  const auto decoder = Create();
  for (const std::string prefix : {"h", "he", "hel", "w", "wor", "world", "mor", "y", "x"}) {
    Decode(decoder.get(), {}, TypeTaps(prefix, 0, &random_));
    const FramePredictions predictions = decoder->GetPredictions();
    std::map<std::string, float> expected;
    for (const auto& [word, count] : fixtures::SmallWordCounts()) {
      if (word.compare(0, prefix.size(), prefix) != 0) continue;
      // The full word's cost holds next_pen for letters that the prefix has not reached. For
      // "hello" after "hel" two penalties come off; exact taps cost nothing beyond them.
      expected[word] = BruteForce(TypeTaps(word, 0, &random_)).cost -
                       (word.size() - prefix.size()) * params_.next_pen();
    }
    ASSERT_EQ(predictions.completions.size(), expected.size()) << prefix;
    float last = 1e20f;
    for (const WordCompletion& completion : predictions.completions) {
      ASSERT_EQ(completion.path.size(), 1);
      const Segment& segment = completion.path[0];
      const float total = completion.input_cost + completion.graph_cost;
      EXPECT_NEAR(total, expected[model_.Word(segment.olabel)], 0.01) << prefix;
      EXPECT_NEAR(segment.input_cost + segment.graph_cost, total, 0.01);
      EXPECT_EQ(segment.start_frame, 0);
      EXPECT_EQ(segment.end_frame, prefix.size());
      EXPECT_LE(total, last + 1e-4);  // the best comes last
      last = total;
    }
  }
}

// The words of the completions, in their order.
std::vector<std::string> Words(const fixtures::KeyboardModel& model,
                               const FramePredictions& predictions) {
  std::vector<std::string> completions;
  for (const WordCompletion& completion : predictions.completions) {
    std::vector<std::string> words;
    for (const Segment& segment : completion.path) words.push_back(model.Word(segment.olabel));
    completions.push_back(absl::StrJoin(words, " "));
  }
  return completions;
}

TEST_F(KeyboardDecoderTest, CompletesPhrasesOfAnAdditionalModel) {
  StdVectorFst phrases;  // "gold word" and "gold world"
  phrases.AddStates(3);
  phrases.SetStart(0);
  phrases.SetFinal(1, 0);
  phrases.AddArc(0, StdArc(model_.Label("gold"), model_.Label("gold"), 1, 2));
  for (const char* word : {"word", "world"}) {
    phrases.AddArc(2, StdArc(model_.Label(word), model_.Label(word), 1, 1));
  }
  fst::ArcSort(&phrases, fst::ILabelCompare<StdArc>());
  const fst::CompositeLmFst lm(*model_.lm, {&phrases});
  const auto completions = [&](const StdVectorFst* extra_fst) {
    // The language model knows the phrases in both cases; extra_fst alone decides whether words
    // past the typed one are offered.
    const auto decoder = Create(lm, nullptr, extra_fst);
    Decode(decoder.get(), {}, TypeTaps("gold", 0, &random_));
    return Words(model_, decoder->GetPredictions());
  };
  EXPECT_THAT(completions(&phrases), testing::IsSupersetOf({"gold", "gold word", "gold world"}));
  EXPECT_THAT(completions(nullptr), testing::ElementsAre("gold"));
}

// A user who often types one word after the context.
class OneWordLm : public RescoringLm {
 public:
  // Scores one word in the context state 3 and refuses anything else. The word leads to state 4,
  // which scores nothing, so a second word gets no score.
  explicit OneWordLm(int32_t word) : word_(word) {}
  int32_t ContextState() const override { return 3; }
  int32_t InitialState() const override { return 0; }
  bool ScoreNextWord(int32_t state, int32_t label, float, std::vector<float>* scores,
                     int32_t* next_state) override {
    if (state != ContextState() || label != word_) return false;
    scores->assign(1, 0.25f);
    *next_state = 4;
    return true;
  }

 protected:
  util::Status InitializeLm(const RescoringLmParams&) override { return {}; }

 private:
  const int32_t word_;
};

// Lets the user's cost replace the one passed as first argument, which it ignores. It needs at
// least one score.
class TakeTheUsersCost : public WeightCombiner {
 public:
  TakeTheUsersCost() : WeightCombiner({"user"}, {WeightCombinationParams()}, 0) {}
  std::pair<int32_t, float> Combine(float, const std::vector<float>& scores) override {
    return {0, scores[0]};
  }
};

class OneWordModel : public RescoringModel {
 public:
  explicit OneWordModel(int32_t word)
      : components_(std::make_unique<OneWordLm>(word), std::make_unique<TakeTheUsersCost>()) {}
  bool Init(const RescoringLmParams&) override { return true; }
  RescoringComponents* components() const override { return &components_; }
  void SetContext(const std::vector<int32_t>&, bool) override {}
  // Agrees with OneWordLm::ContextState; in another state that model scores nothing.
  int32_t ContextState(const std::vector<int32_t>&, bool) override { return 3; }
  bool CheckContext(const std::vector<int32_t>&, bool) override { return true; }
  std::map<int32_t, float> PredictNextWords(const std::vector<int32_t>&, bool) override {
    return {};
  }

 private:
  mutable RescoringComponents components_;
};

TEST_F(KeyboardDecoderTest, UsersModelsReorderCompletions) {
  const auto decoder = Create(lm_, std::make_unique<OneWordModel>(model_.Label("held")), nullptr);
  Decode(decoder.get(), {}, TypeTaps("hel", 0, &random_));
  const FramePredictions predictions = decoder->GetPredictions();
  // Cheapest first here: "held" gets the user's 0.25 and comes before "hello" at about 1.183,
  // which the user's model does not score.
  EXPECT_THAT(Words(model_, predictions), testing::ElementsAre("held", "hello", "help"));
  EXPECT_NEAR(predictions.completions[0].graph_cost, 0.25, 1e-4);
  EXPECT_NEAR(predictions.completions[1].graph_cost, 1.183, 0.01);
}

TEST_F(KeyboardDecoderTest, PredictsNextKeys) {
  const auto decoder = Create();
  const auto next = [&](const std::string& typed) {
    Decode(decoder.get(), {}, TypeTaps(typed, 0, &random_));
    std::string keys;
    for (const NextKey& key : decoder->GetPredictions().next_keys) {
      // Undoes the pairing of KeyPairLabel: the division drops the previous key and leaves the
      // next one. The word end is no such pair and is shown as a full stop.
      const int symbol = (key.label - 9) / fixtures::kNumKeySymbols;
      // Inserting at the front turns the order round: keys predicted as d, p, l read "l p d ".
      keys.insert(0, key.label == fixtures::kWordEnd ? "." : model_.key_symbols.Find(symbol) + " ");
    }
    return keys;
  };
  EXPECT_EQ(next("hel"), "l p d ");
  EXPECT_EQ(next("yo"), "u ");
}

TEST_F(KeyboardDecoderTest, RefusesUnfitModelsAndParameters) {
  EXPECT_EQ(Create(StdVectorFst(*model_.lexicon)), nullptr);

  const auto decoder = Create();
  const Answer answer = Decode(decoder.get(), {}, TypeTaps("hel", 0, &random_));
  params_.set_response(FstSearchParams::COMPLETE_LATTICE);
  EXPECT_EQ(Create(), nullptr);
  EXPECT_FALSE(decoder->Initialize(params_, KeyboardDecoder::Change::kAnything));
  // A refused Initialize must leave the last search as it was: "held", "hello" and "help" still
  // complete "hel".
  EXPECT_EQ(decoder->GetPredictions().completions.size(), 3);  // as if nothing had happened
}

}  // namespace
}  // namespace keyboard
}  // namespace speech_decoder
