/*
 * Sets up rescoring with the user's models and answers questions about their costs. Init works out
 * the parameters of each model, joins a language model from MakeLm and a weight combiner into the
 * components, and keeps a bare pointer to that language model. The context, prediction and cost
 * calls go straight to it, so they need an Init that got that far. Weights, extra costs and infos
 * follow the order of the constructor's models, so one index means the same model in each of them.
 * The two vocabulary methods read models and symbols directly and need no Init.
 */
#include "inputmethod/keyboard/decoder/fst/rescoring/dynamic-lm-rescoring-model.h"

#include <algorithm>
#include <cmath>
#include <tuple>
#include <utility>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/fst/model/fst-model.h"
#include "inputmethod/keyboard/decoder/fst/rescoring/keyboard-weight-combiner.h"
#include "inputmethod/keyboard/decoder/fst/rescoring/multi-dynamic-rescoring-lm.h"
#include "inputmethod/keyboard/decoder/fst/rescoring/subword-rescoring-lm.h"
#include "inputmethod/keyboard/decoder/lm/dynamic/dynamic-lm.h"
#include "inputmethod/keyboard/decoder/proto/decoder-adaptation.pb.h"
#include "inputmethod/keyboard/lm/base/constants.h"
#include "speech/portable/fst/augmented_symbol_table.h"

namespace keyboard::decoder {
namespace {

using fst::DynamicLmParams;
using fst::FstModelParams;
using speech_decoder::WeightCombinationParams;

// The entry for this kind of model, or else the last one for any kind.
DynamicLmParams ParamsFor(const FstModelParams& model_params, int32_t type) {
  DynamicLmParams found;
  // Holds only when no entry fits: an entry of type UNKNOWN replaces the whole message, this flag
  // included.
  found.mutable_weight_combination_params()->set_positive_biasing(true);
  for (const DynamicLmParams& params : model_params.dynamic_lm_params()) {
    if (params.type() == type) return params;
    if (params.type() == LanguageModelDescriptor::UNKNOWN) found = params;
  }
  return found;
}

// They may come with a request, unchecked.
void Adapt(const DecoderAdaptationParams& adaptation, int32_t type, DynamicLmParams* params) {
  const auto& all = adaptation.lm_params();
  // With two entries for one type the first counts and the other is ignored.
  const auto found =
      std::find_if(all.begin(), all.end(), [type](const auto& lm) { return lm.lm_type() == type; });
  if (found == all.end()) return;
  // Cost and scale are checked apart from each other, so a NaN scale doesn't keep a good cost from
  // being taken.
  if (found->has_oov_cost() && std::isfinite(found->oov_cost())) {
    params->set_oov_cost(found->oov_cost());
  }
  // NaN has to go before the clamp, which would hand it on because comparisons with it are false.
  // Infinity passes here and becomes 1 or 0 below.
  if (!found->has_lm_scale() || std::isnan(found->lm_scale())) return;
  const float scale = std::clamp(found->lm_scale(), 0.0f, 1.0f);
  if (scale != found->lm_scale()) {
    LOG(ERROR) << "The scale of a user's model is not between 0 and 1: " << found->lm_scale();
  }
  params->mutable_weight_combination_params()->set_rescore_lm_scale(scale);
  // After an adaptation the two scales add up to 1: 0.25 for the user's model leaves 0.75 for the
  // lattice, and 1.5 is cut to 1 and leaves 0.
  params->mutable_weight_combination_params()->set_lattice_lm_scale(1 - scale);
}

// Init and IsAdaptedTo both come through here, so that what is compared is worked out just like
// what was set. The result is a copy; the model's own parameters stay as they are.
DynamicLmParams AdaptedParamsFor(const FstModelParams& model_params,
                                 const DecoderAdaptationParams& adaptation, int32_t type) {
  DynamicLmParams params = ParamsFor(model_params, type);
  Adapt(adaptation, type, &params);
  return params;
}

// Zero and negative values would make no sense under a fraction, so they are logged and replaced,
// and Init goes on.
int32_t PositiveOr(int32_t value, int32_t fallback) {
  if (value > 0) return value;
  LOG(ERROR) << "Not a denominator: " << value;
  return fallback;
}

}  // namespace

// The adaptation is copied, since IsAdaptedTo compares with it later. Symbols and model must not
// be null, or the process ends here.
DynamicLmRescoringModel::DynamicLmRescoringModel(std::vector<lm::DynamicLm*> user_models,
                                                 const speech::AugmentedSymbolTable* word_symbols,
                                                 const fst::FstModel* model,
                                                 const DecoderAdaptationParams& adaptation)
    : lms_(std::move(user_models)),
      word_symbols_(CHECK_NOTNULL(word_symbols)),
      model_(CHECK_NOTNULL(model)),
      adaptation_(std::make_unique<DecoderAdaptationParams>(adaptation)) {}

// Defined here because the header only declares DecoderAdaptationParams, and a unique_ptr needs
// the complete type to delete it.
DynamicLmRescoringModel::~DynamicLmRescoringModel() = default;

bool DynamicLmRescoringModel::Init(const speech_decoder::RescoringLmParams& params) {
  const FstModelParams& model_params = model_->params();
  std::vector<WeightCombinationParams> weight_params;
  std::vector<float> oov_costs;
  // A second Init would otherwise append to the infos of the first, and their indices would no
  // longer fit the models.
  infos_.clear();
  for (lm::DynamicLm* lm : lms_) {
    const auto type = lm->descriptor().type();
    const DynamicLmParams lm_params = AdaptedParamsFor(model_params, *adaptation_, type);
    const DynamicLmParams& defaults = DynamicLmParams::default_instance();
    // This changes the user's model itself, not a copy, so whoever else holds the model sees it
    // too.
    lm->SetMinDenominators(
        PositiveOr(lm_params.min_unigram_denominator(), defaults.min_unigram_denominator()),
        PositiveOr(lm_params.min_ngram_denominator(), defaults.min_ngram_denominator()));
    weight_params.push_back(lm_params.weight_combination_params());
    oov_costs.push_back(static_cast<float>(lm_params.oov_cost()));
    infos_.push_back({type, lm->descriptor().file_path(), oov_costs.back(),
                      weight_params.back().rescore_lm_scale()});
  }

  const std::vector<std::string> names(lms_.size());
  auto combiner = std::make_unique<KeyboardWeightCombiner>(names, weight_params, oov_costs,
                                                           model_params.lm_type());
  util::Status status = combiner->Initialize();
  auto lm = MakeLm();
  // Runs only if the combiner is ready. If either fails, components_ and lm_ stay as they were,
  // which is null on a first Init.
  if (status.ok()) status = lm->Initialize(params);
  if (!status.ok()) {
    LOG(ERROR) << status;
    return false;
  }
  // Taken before the move below, which leaves `lm` empty. The components own the object from then
  // on.
  lm_ = lm.get();
  components_ =
      std::make_unique<speech_decoder::RescoringComponents>(std::move(lm), std::move(combiner));
  return lm_->IsValid();
}

// Compares results, not messages: scales of 1.5 and 1 both end as 1 and count as equal. The
// denominators are left out because no adaptation touches them. Without infos, as before Init, the
// answer is true.
bool DynamicLmRescoringModel::IsAdaptedTo(const DecoderAdaptationParams& adaptation) const {
  // Not the models themselves: another thread may be using them.
  return std::all_of(infos_.begin(), infos_.end(), [&](const UserModel& user_model) {
    const auto values = [&](const DecoderAdaptationParams& from) {
      const DynamicLmParams params = AdaptedParamsFor(model_->params(), from, user_model.type);
      const WeightCombinationParams& scales = params.weight_combination_params();
      return std::make_tuple(static_cast<float>(params.oov_cost()), scales.rescore_lm_scale(),
                             scales.lattice_lm_scale());
    };
    return values(adaptation) == values(*adaptation_);
  });
}

// The innermost layer scores whole words with the user's models. For models of characters or
// segments, a wrapper around it takes the pieces.
std::unique_ptr<speech_decoder::keyboard::KeyboardRescoringLm> DynamicLmRescoringModel::MakeLm()
    const {
  const FstModelParams& params = model_->params();
  const fst::LmType type = params.lm_type();
  const bool keeps_histories =
      params.search_params().response() == speech_decoder::FstSearchParams::RESCORED_WORD_LATTICE;
  MultiDynamicRescoringLm::Options options;
  options.min_lexicon_size_at_sentence_start = params.min_lexicon_size_at_sentence_start();
  options.words_are_segments = type == fst::BISE_LM;
  options.skip_char_symbols = params.use_subword_segmenter();
  // Unknown words are dropped only where the model isn't one of characters and the response is a
  // rescored word lattice.
  options.keep_unknown_words = type == fst::CHAR_LM || !keeps_histories;
  auto words = std::make_unique<MultiDynamicRescoringLm>(lms_, word_symbols_, options);
  if (type == fst::CHAR_LM) {
    const std::string& separator = params.word_terminator_symbol();
    // Without a terminator the label is -1; Find gives a negative one too if the symbols lack it.
    const int64_t label = separator.empty() ? -1 : word_symbols_->Find(separator);
    // A character model must have its main FST here, and a segment model its segment symbols
    // below; a null ends the process.
    return std::make_unique<CharSubwordRescoringLm>(
        std::move(words), word_symbols_, static_cast<int32_t>(label),
        *CHECK_NOTNULL(model_->lm_fst()), model_->weight_discounter());
  }
  if (type == fst::BISE_LM) {
    return std::make_unique<BiseSubwordRescoringLm>(std::move(words), word_symbols_,
                                                    CHECK_NOTNULL(model_->bise_symbols()));
  }
  return words;
}

void DynamicLmRescoringModel::SetContext(const std::vector<int32_t>& context, bool sentence_start) {
  lm_->SetContext(context, sentence_start);
}

int32_t DynamicLmRescoringModel::ContextState(const std::vector<int32_t>& context,
                                              bool sentence_start) {
  return lm_->StateForContext(context, sentence_start);
}

bool DynamicLmRescoringModel::CheckContext(const std::vector<int32_t>& context,
                                           bool sentence_start) {
  return lm_->CheckContext(context, sentence_start);
}

std::map<int32_t, float> DynamicLmRescoringModel::PredictNextWords(
    const std::vector<int32_t>& context, bool sentence_start) {
  return lm_->PredictNextWords(context, sentence_start);
}

// These are the bare costs of the user's models: neither the scales nor the costs for unknown
// words are in them.
std::vector<float> DynamicLmRescoringModel::Costs(int32_t state, int32_t label,
                                                  float main_cost) const {
  std::vector<float> costs;
  int32_t next_state;
  if (!lm_->ScoreNextWord(state, label, main_cost, &costs, &next_state)) costs.clear();
  // Fills up with `kNoScore` after a failure and cuts off extra scores: one user model and scores
  // of {0.92, 2} for a segment give {0.92}.
  costs.resize(lms_.size(), speech_decoder::kNoScore);  // without what subwords add
  return costs;
}

absl::flat_hash_set<std::string> DynamicLmRescoringModel::BuildVocabulary() const {
  absl::flat_hash_set<std::string> words;
  const auto add = [&](std::string_view text) {
    std::string word(text);
    // Asks all the word symbols, the added ones too, unlike ForEachDynamicWord. The set takes care
    // of words that several models share.
    if (word_symbols_->Find(word) < 0) words.insert(std::move(word));
  };
  add(::keyboard::lm::kSentenceStartText);
  add(::keyboard::lm::kUnknownText);
  for (const lm::DynamicLm* lm : lms_) lm->ForEachTerm(add);
  return words;
}

void DynamicLmRescoringModel::ForEachDynamicWord(
    const std::function<void(std::string_view word, bool in_main_model)>& callback) const {
  // Only the base symbols count as the main model's. In the full table a user's word that was
  // added later would look like one of them.
  const ::fst::SymbolTable& main_words = word_symbols_->GetBaseSymbols();
  for (const lm::DynamicLm* lm : lms_) {
    lm->ForEachTerm(
        [&](std::string_view word) { callback(word, main_words.Find(std::string(word)) >= 0); });
  }
}

}  // namespace keyboard::decoder
