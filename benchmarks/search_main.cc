// Decodes typed text over a model of 50,000 words, once with our search and once with what the FST
// library has ready-made: lazy composition with lookahead, pruning and n shortest paths. Both look
// at the same taps, with the same beam. The figures are microseconds a tap.
#include <benchmark/benchmark.h>
#include <fst/fstlib.h>

#include <algorithm>
#include <random>
#include <string>

#include "base/logging.h"
#include "speech/decoder2/contrib/keyboard/keyboard_decoder.h"
#include "speech/decoder2/contrib/keyboard/word_completions.h"
#include "speech/decoder2/fst_search_params.pb.h"
#include "speech/portable/fst/nbest.h"
#include "testing/keyboard-model.h"
#include "testing/typing-score-cache.h"

namespace {

using fixtures::KeyCosts;
using fst::StdArc;
using fst::StdVectorFst;
using speech_decoder::FstSearchParams;
using speech_decoder::keyboard::KeyboardDecoder;
using speech_decoder::keyboard::MatcherFactory;

constexpr int kNumTaps = 4000;  // in all texts of one length
constexpr int kNumPaths = 20;
constexpr float kPruning = 12;     // above the best path
constexpr float kMaxKeyCost = 25;  // the search's beam

struct Model {
  Model() {
    fixtures::GenerateCounts(50000, 100000, &words, &pairs);
    model = fixtures::BuildKeyboardModel(words, pairs);
    lm =
        std::make_unique<fst::CompositeLmFst>(*model.lm, std::vector<const fst::StdExpandedFst*>());
    fst::FastLogAccumulator<StdArc> accumulator(1000, 20);
    accumulator.Init(*model.lm);
    sums = accumulator.GetData();
    params.set_lattice_beam(kPruning);
  }

  // Texts of `length` taps, as people type them who look ahead a little.
  std::vector<std::vector<KeyCosts>> Taps(int length) const {
    std::mt19937 random(length);
    std::vector<std::vector<KeyCosts>> texts;
    while (static_cast<int>(texts.size()) * length < kNumTaps) {
      std::string text;
      while (static_cast<int>(text.size()) < length) {
        if (!text.empty()) text += ' ';
        text += words[random() % (random() % 20000 + 1)].word;
      }
      if (static_cast<int>(text.size()) != length) continue;  // would end inside a word
      texts.push_back(fixtures::TypeTaps(text, 0.3, &random));
      for (KeyCosts& costs : texts.back()) {
        for (float& cost : costs) {
          if (cost > kMaxKeyCost) cost = speech_decoder::keyboard::kImpossible;
        }
      }
    }
    return texts;
  }

  std::vector<fixtures::WordCount> words;
  std::vector<fixtures::PairCount> pairs;
  fixtures::KeyboardModel model;
  std::unique_ptr<fst::CompositeLmFst> lm;
  std::shared_ptr<fst::FastLogAccumulatorData> sums;
  FstSearchParams params;
};

const Model& TheModel() {
  static const Model* const model = new Model;
  return *model;
}

void ReportTaps(benchmark::State& state) {
  state.counters["per_tap"] =
      benchmark::Counter(state.iterations() * state.range(0),
                         benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
}

// Searches the texts and hands each result to `use`.
template <typename Use>
void Search(benchmark::State& state, FstSearchParams::ResponseType response, const Use& use) {
  const Model& model = TheModel();
  const auto texts = model.Taps(state.range(0));
  fixtures::TypingScoreCache scores;
  FstSearchParams params = model.params;
  params.set_response(response);
  KeyboardDecoder::Parts parts;
  parts.lexicon = model.model.lexicon.get();
  parts.lm = model.lm.get();
  parts.symbols = &model.model.word_symbols;
  parts.score_cache = &scores;
  parts.lm_sums = model.sums;
  parts.completion_factory = speech_decoder::keyboard::MakeWordCompletionPredictor;
  const auto decoder = KeyboardDecoder::Create(params, std::move(parts));
  CHECK(decoder != nullptr);
  size_t i = 0;
  for (auto _ : state) {
    scores.frames = texts[i++ % texts.size()];
    decoder->Reset();
    use(*decoder->DecodeFrames(0, state.range(0) - 1));
  }
  ReportTaps(state);
}

void BM_Search(benchmark::State& state) {
  Search(state, FstSearchParams::ONEBEST_PHONEME, [](const auto& result) {
    speech::Alignment alignment;
    CHECK(result.CreateAlignment(&alignment));
  });
}

// With a lattice and, from it, as many paths as the library is asked for.
void BM_SearchManyPaths(benchmark::State& state) {
  Search(state, FstSearchParams::WORD_LATTICE, [](const auto& result) {
    fst::VectorFst<fst::StdLatticeArc> lattice;
    CHECK(result.CreateLattice(&lattice));
    const auto paths = fst::NbestFst<fst::StdLatticeArc>::SafeCreateNbest(lattice);
    int num_paths = 0;
    while (num_paths < kNumPaths && paths->AddNextPath()) ++num_paths;
    CHECK_GT(num_paths, 0);
  });
}

StdVectorFst TypedFst(const std::vector<KeyCosts>& taps, float next_pen) {
  StdVectorFst typed;
  typed.AddStates(taps.size() + 1);
  typed.SetStart(0);
  typed.SetFinal(taps.size(), 0);
  for (size_t f = 0; f <= taps.size(); ++f) {
    typed.AddArc(f, StdArc(fixtures::kWordEnd, fixtures::kWordEnd, 0, f));
    for (int key = fixtures::kSilence; f < taps.size() && key < fixtures::kNumKeySymbols; ++key) {
      if (taps[f][key] > kMaxKeyCost) continue;
      for (int previous = 0; previous < fixtures::kNumKeySymbols; ++previous) {
        const int label = fixtures::KeyPairLabel(previous, key);
        typed.AddArc(f, StdArc(label, label, taps[f][key] + next_pen, f + 1));
      }
    }
  }
  fst::ArcSort(&typed, fst::OLabelCompare<StdArc>());
  return typed;
}

void BM_Library(benchmark::State& state) {
  const Model& model = TheModel();
  std::vector<StdVectorFst> texts;
  for (const auto& taps : model.Taps(state.range(0))) {
    texts.push_back(TypedFst(taps, model.params.next_pen()));
  }
  // The library chooses lookahead by itself; what it has expanded stays for the next text.
  const fst::ComposeFst<StdArc> graph(*model.model.lexicon, *model.model.lm,
                                      fst::CacheOptions(true, 1 << 28));
  size_t i = 0;
  for (auto _ : state) {
    const fst::ComposeFst<StdArc> composed(texts[i++ % texts.size()], graph);
    StdVectorFst pruned, best;
    fst::Prune(composed, &pruned, kPruning);
    fst::ShortestPath(pruned, &best, kNumPaths);
    CHECK(best.NumStates() > 0);
  }
  ReportTaps(state);
}

BENCHMARK(BM_Search)->Arg(5)->Arg(10)->Arg(20)->Arg(40)->Arg(80)->Unit(benchmark::kMillisecond);
BENCHMARK(BM_SearchManyPaths)->Arg(5)->Arg(10)->Arg(20)->Unit(benchmark::kMillisecond);
BENCHMARK(BM_Library)->Arg(5)->Arg(10)->Arg(20)->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
