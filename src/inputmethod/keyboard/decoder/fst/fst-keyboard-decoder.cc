#include "inputmethod/keyboard/decoder/fst/fst-keyboard-decoder.h"

#include <fst/vector-fst.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <string>
#include <utility>

#include "absl/container/flat_hash_set.h"
#include "base/logging.h"
#include "inputmethod/keyboard/decoder/base/touch-point-range.h"
#include "inputmethod/keyboard/decoder/fst/result/fst-decoder-result.h"
#include "inputmethod/keyboard/decoder/fst/selection/partial-selection-generator-factory.h"
#include "inputmethod/keyboard/decoder/proto/decoder-stats.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "speech/portable/fst/ngram_fst_state.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace fst {
namespace {

namespace nlp_fst = ::fst;
using ::fst::StdArc;
using ::fst::StdLatticeArc;
using ::fst::StdLatticeWeight;
using speech_decoder::FstSearchParams;
using speech_decoder::keyboard::FramePredictions;
using speech_decoder::keyboard::KeyboardDecoder;
using speech_decoder::keyboard::kFirstKeyLabel;
using speech_decoder::keyboard::kSilenceSymbol;
using speech_decoder::keyboard::kWordEndLabel;
using speech_decoder::keyboard::NextKey;
using speech_decoder::keyboard::WordCompletion;

// The keys typed for each word are only kept for lattices that hold them.
bool WantsTypedKeys(const FstSearchParams& params) {
  return params.response() == FstSearchParams::RESCORED_WORD_LATTICE &&
         params.GetExtension(speech_decoder::WordLatticeBacktraceParams::id).use_input_labels();
}

const ::fst::ExpandedFst<StdArc>* Expanded(const FstModel::StdFst* fst) {
  return static_cast<const ::fst::ExpandedFst<StdArc>*>(fst);
}

// What characters cost where nothing is known before them. Few begin a sentence: the others have
// their cost without a history.
UnigramCostFn CharacterCosts(const ::fst::Fst<StdArc>& lm) {
  const auto lm_state = std::make_shared<speech::NgramFstState>(lm, /*match_output=*/false);
  return [lm_state](int label, float* cost) {
    if (label <= 0 || !lm_state->IsValid()) return false;
    int32_t state = lm_state->fst().Start();
    float found = 0;
    if (!lm_state->Advance(label, &state, &found) || std::isinf(found)) return false;
    *cost = found;
    return true;
  };
}

}  // namespace

std::unique_ptr<FstKeyboardDecoder> FstKeyboardDecoder::Create(FstKeyboardDecoderParts parts) {
  const FstModel& model = *CHECK_NOTNULL(parts.model);
  CHECK(model.lexicon_fst());
  std::unique_ptr<FstKeyboardDecoder> decoder(new FstKeyboardDecoder(parts));
  SpatialModel* const spatial_model = parts.spatial_model;
  KeyboardDecoder::Parts search;
  search.lexicon = model.lexicon_fst();
  search.lm = decoder->composite_lm_.get();
  search.symbols = parts.word_symbols;
  search.score_cache = spatial_model;
  search.rescoring_model = std::move(parts.rescoring_model);
  search.extra_fst = parts.extra_lm;
  search.lm_sums = model.lm_accumulator();
  search.completion_factory = parts.completion_factory;
  decoder->decoder_ = KeyboardDecoder::Create(decoder->search_params_, std::move(search));
  if (decoder->decoder_ == nullptr) return nullptr;
  if (parts.with_partial_selections) {
    decoder->partial_selection_generator_ = CreatePartialSelectionGenerator(
        &model, CHECK_NOTNULL(parts.layout), CharacterCosts(decoder->composite_lm_->main_lm()),
        [spatial_model](int frame) { return spatial_model->PointOfFrame(frame); },
        [spatial_model](int point) { return spatial_model->FrameOfPoint(point); });
  }
  return decoder;
}

FstKeyboardDecoder::FstKeyboardDecoder(const FstKeyboardDecoderParts& parts)
    : key_symbols_(CHECK_NOTNULL(parts.model->key_symbols())),
      word_symbols_(CHECK_NOTNULL(parts.word_symbols)),
      literal_symbols_(CHECK_NOTNULL(parts.model->literal_symbols())),
      spatial_model_(CHECK_NOTNULL(parts.spatial_model)),
      key_pair_labels_(*key_symbols_),
      literals_start_penalty_(parts.model->params().lattice_literals_start_penalty()),
      unigram_single_char_only_(
          parts.model->params().unigram_updater_params().single_characters_only()),
      swap_word_texts_(parts.model->params().swap_word_texts()) {
  const FstModel& model = *parts.model;
  const FstModelParams& model_params = model.params();
  if (model.result_transform_fst() != nullptr) {
    result_transform_ = std::make_unique<BiseResultTransform>(
        word_symbols_, model.bise_symbols(), *model.result_transform_fst(),
        model_params.word_terminator_symbol());
  }
  if (model_params.use_subword_segmenter()) {
    char_symbols_ = std::make_unique<CharSymbols>(word_symbols_, key_symbols_);
  }
  word_generator_ = std::make_unique<ResultWordGenerator>(
      *word_symbols_, literal_symbols_, model.bise_symbols(), model_params,
      WantsTypedKeys(parts.search_params) ? key_symbols_ : nullptr, char_symbols_.get());
  MakeLms(model, parts.extra_lm);
  search_params_ = AdjustParams(parts.search_params);
}

void FstKeyboardDecoder::MakeLms(const FstModel& model,
                                 const ::fst::ExpandedFst<StdArc>* extra_lm) {
  CHECK(model.lm_fst()->Properties(nlp_fst::kExpanded, false));
  std::vector<const ::fst::ExpandedFst<StdArc>*> components;
  for (const FstModel::StdFst* fst : {model.literals_fst(), model.supplemental_lm_fst()}) {
    if (fst == nullptr) continue;
    CHECK(fst->Properties(nlp_fst::kExpanded, false));
    components.push_back(Expanded(fst));
  }
  if (extra_lm != nullptr) components.push_back(extra_lm);

  const UnigramUpdaterParams& updater = model.params().unigram_updater_params();
  // Without a unigram state there will be no search either.
  if (updater.max_unigram_cost() != 0 && updater.max_updated_unigrams() != 0 &&
      speech::NgramFstState(*model.lm_fst(), /*match_output=*/false).IsValid()) {
    unigram_updater_ = std::make_unique<UnigramUpdater>(
        *model.lm_fst(), updater.unigram_cost_delta(), updater.max_unigram_cost(),
        updater.max_updated_unigrams());
  }
  const FstModel::StdFst& main_lm =
      unigram_updater_ == nullptr ? *model.lm_fst() : unigram_updater_->fst();
  composite_lm_ = std::make_unique<::fst::CompositeLmFst>(main_lm, components);
  start_matcher_ = std::make_unique<LmMatcher>(&composite_lm_->main_lm(), ::fst::MATCH_INPUT);
  start_matcher_->SetState(composite_lm_->Start());
}

FstSearchParams FstKeyboardDecoder::AdjustParams(FstSearchParams params) const {
  if (params.word_pen() != 0) {  // a literal is one word, not one for each key
    if (literal_symbols_->begin_label() != ::fst::kNoSymbol) {
      params.add_epsilon_words(word_symbols_->Find(literal_symbols_->begin_label()));
    }
    for (const int32_t label : literal_symbols_->labels()) {
      params.add_epsilon_words(word_symbols_->Find(label));
    }
  }
  if (params.has_require_final() && !params.require_final()) {
    LOG(ERROR) << "Overriding FstSearchParams.require_final";
  }
  params.set_require_final(true);
  if (params.has_expand_decoder_graph() && params.expand_decoder_graph()) {
    LOG(ERROR) << "Overriding FstSearchParams.expand_decoder_graph";
  }
  params.set_expand_decoder_graph(false);
  if (params.has_histogram_scale() && params.histogram_scale() != params.local_beam()) {
    LOG(ERROR) << "Overriding FstSearchParams.histogram_scale: " << params.histogram_scale();
  }
  params.set_histogram_scale(params.local_beam());
  return params;
}

bool FstKeyboardDecoder::SetSearchParams(const FstSearchParams& params, bool reset) {
  CHECK(decoder_ != nullptr);
  search_params_ = AdjustParams(params);
  spatial_model_->Reset();
  is_search_valid_ = false;
  const auto change = !reset            ? KeyboardDecoder::Change::kNothing
                      : is_graph_stale_ ? KeyboardDecoder::Change::kAnything
                                        : KeyboardDecoder::Change::kExtraFst;
  if (!decoder_->Initialize(search_params_, change)) return false;
  if (reset) is_graph_stale_ = false;
  return true;
}

bool FstKeyboardDecoder::CanContinue(WordContextInterface* context) {
  if (is_graph_stale_) {
    is_search_valid_ = false;
    is_graph_stale_ = !decoder_->Initialize(search_params_, KeyboardDecoder::Change::kAnything);
  }
  return is_search_valid_ && context->labels() == context_ &&
         context->at_sentence_start() == at_sentence_start_;
}

std::unique_ptr<FstDecoderResultInterface> FstKeyboardDecoder::Decode(
    const TouchPointRange& range, WordContextInterface* context, const DecodeOptions& options) {
  const bool can_continue = CanContinue(context);
  if (!can_continue) spatial_model_->Reset();
  spatial_model_->SelectSecondModel(range.is_gesture());
  int32_t first = spatial_model_->NumFrames();
  if (!spatial_model_->ComputeScores(range, options.incremental) || !can_continue) {
    context_ = context->labels();
    at_sentence_start_ = context->at_sentence_start();
    decoder_->Reset(context_, at_sentence_start_);
    is_search_valid_ = true;
    first = 0;
  }
  const int32_t last = spatial_model_->NumFrames() - 1;
  const auto found = decoder_->DecodeFrames(first, last);
  spatial_model_->ReleaseFramesUpTo(last);
  if (!options.want_result) return nullptr;

  auto result = std::make_unique<FstDecoderResult>(
      *word_symbols_, word_generator_.get(), result_transform_.get(),
      partial_selection_generator_.get(), swap_word_texts_);
  Lattice lattice;
  if (found->best_cost() < speech_decoder::keyboard::kImpossible &&
      found->CreateLattice(&lattice)) {
    result->SetLattice(literals_start_penalty_ == 0 ? lattice : PenalizeLiterals(lattice));
  }
  return result;
}

// A literal begins with a marker or, in some models, with its first key. Each state of the lattice
// becomes up to two: one outside of literals and one inside.
FstKeyboardDecoder::Lattice FstKeyboardDecoder::PenalizeLiterals(const Lattice& lattice) const {
  const StdLatticeWeight penalty(0, literals_start_penalty_);
  Lattice penalized;
  std::vector<std::pair<int32_t, bool>> states;
  std::vector<int32_t> numbers(2 * lattice.NumStates(), ::fst::kNoStateId);
  const auto find_state = [&](int32_t state, bool inside) {
    int32_t& number = numbers[2 * state + inside];
    if (number == ::fst::kNoStateId) {
      number = penalized.AddState();
      states.emplace_back(state, inside);
    }
    return number;
  };
  if (lattice.Start() == ::fst::kNoStateId) return penalized;
  penalized.SetStart(find_state(lattice.Start(), false));
  for (size_t i = 0; i < states.size(); ++i) {
    const auto [state, inside] = states[i];
    penalized.SetFinal(i, lattice.Final(state));
    for (::fst::ArcIterator<Lattice> it(lattice, state); !it.Done(); it.Next()) {
      StdLatticeArc arc = it.Value();
      const bool is_literal = arc.olabel == literal_symbols_->begin_label() ||
                              literal_symbols_->labels().contains(arc.olabel);
      const bool stays_inside = arc.olabel == 0 ? inside : is_literal;
      if (stays_inside && !inside) arc.weight = Times(arc.weight, penalty);
      arc.nextstate = find_state(arc.nextstate, stays_inside);
      penalized.AddArc(i, arc);
    }
  }
  return penalized;
}

void FstKeyboardDecoder::PenalizeLiterals(WordCompletion* completion) const {
  const auto& literals = literal_symbols_->labels();
  bool inside = false;
  for (speech_decoder::Segment& word : completion->path) {
    if (word.olabel == 0) continue;
    const bool is_literal = literals.contains(word.olabel);
    if (inside) {
      inside = is_literal;
    } else if (is_literal || word.olabel == literal_symbols_->begin_label()) {
      inside = true;
      word.graph_cost += literals_start_penalty_;
      completion->graph_cost += literals_start_penalty_;
    }
  }
}

FramePredictions FstKeyboardDecoder::GetCompletions(MultiWordPredictorInterface* predictor,
                                                    WordContextInterface* context,
                                                    const CompletionOptions& options) {
  FramePredictions predictions = decoder_->GetPredictions();
  std::vector<WordCompletion>& completions = predictions.completions;
  // Text kept as typed has no completion.
  const auto is_no_completion = [this](const WordCompletion& completion) {
    if (completion.path.empty()) return true;
    const int32_t last = completion.path.back().olabel;
    return last == literal_symbols_->end_label() || literal_symbols_->labels().contains(last);
  };
  completions.erase(std::remove_if(completions.begin(), completions.end(), is_no_completion),
                    completions.end());
  for (WordCompletion& completion : completions) PenalizeLiterals(&completion);
  if (predictor != nullptr && context != nullptr) {
    predictor->ExtendCompletions(options, context, &completions);
  }
  return predictions;
}

KeyPredictions FstKeyboardDecoder::GetNextKeys(const std::vector<NextKey>& next_keys) const {
  KeyPredictions predictions;
  absl::flat_hash_set<int64_t> seen;
  for (auto next = next_keys.rbegin(); next != next_keys.rend(); ++next) {
    int64_t key = 0;
    if (next->label == kWordEndLabel) {
      key = key_symbols_->Find(kSilenceSymbol);
    } else if (next->label >= kFirstKeyLabel) {
      key = key_pair_labels_.Key(next->label);
    }
    if (key < 1 || !seen.insert(key).second) continue;
    predictions.emplace_back(key_symbols_->Find(key), next->input_cost + next->graph_cost);
  }
  return predictions;
}

bool FstKeyboardDecoder::GetUnigramCost(int32_t label, float* cost) const {
  if (label <= 0 || !start_matcher_->Find(label)) return false;
  *cost = start_matcher_->Value().weight.Value();
  return true;
}

DecoderDebugStatePerLocale FstKeyboardDecoder::GetDebugState() const { return {}; }

FstDecoderPerfStats FstKeyboardDecoder::GetPerformanceStats() const {
  CHECK(decoder_.get() != nullptr)
      << "Performance stats were requested before the decoder was initialized.";
  const speech_decoder::keyboard::KeyboardFrameStats frame_stats = decoder_->GetFrameStats();
  FstDecoderPerfStats stats;
  stats.set_frame_arcs(frame_stats.last.num_arc_hyps);
  stats.set_total_arcs(frame_stats.total_arc_hyps);
  stats.set_frame_states(frame_stats.last.num_states);
  stats.set_total_states(frame_stats.total_states);
  stats.set_best_cost(frame_stats.last.best_cost);
  stats.set_beam(frame_stats.last.beam);
  stats.set_frame_count(frame_stats.last.frame);
  return stats;
}

bool FstKeyboardDecoder::UpdateUnigram(int32_t label, std::string_view text, bool add) {
  if (unigram_updater_ == nullptr) return false;
  if (unigram_single_char_only_ && Utf8LengthInChars(text) != 1) return false;
  const bool changed = add ? unigram_updater_->Add(label) : unigram_updater_->Remove(label);
  // The search keeps the arcs that it has seen.
  is_graph_stale_ |= changed;
  return changed;
}

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard
