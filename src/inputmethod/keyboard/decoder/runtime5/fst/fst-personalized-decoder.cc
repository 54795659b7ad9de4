/*
 * Decodes touches and literal text for one locale and predicts next words, with objects built in
 * layers: the model, the word tables on it, and on demand the spatial model and the decoding
 * stack. A new layout or a change in the set of user models drops the stack, and the next decoding
 * or prediction builds it again through TryInitializeDecoder. These layers are guarded by mutex_,
 * which helpers such as ResetDecoders and RefreshDecoder expect their caller to hold. Results stay
 * owned here, so a returned pointer lasts until the next decoding, prediction or reset.
 */
#include "inputmethod/keyboard/decoder/runtime5/fst/fst-personalized-decoder.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "base/logging.h"
#include "i18n/utf8/keyboard_text.h"
#include "inputmethod/keyboard/decoder/base/keyboard-layout.h"
#include "inputmethod/keyboard/decoder/base/touch-point-range.h"
#include "inputmethod/keyboard/decoder/fst/model/search-params.h"
#include "inputmethod/keyboard/decoder/fst/result/fst-decoder-result.h"
#include "inputmethod/keyboard/decoder/fst/spatial-model-factory.h"
#include "inputmethod/keyboard/decoder/runtime5/fst/lm-scorer.h"
#include "inputmethod/keyboard/spatial_model/neural-spatial-model-serializer.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

using speech_decoder::keyboard::kImpossible;

// Beyond that it is quicker to add all others anew.
constexpr size_t kMaxWordsToRemove = 100;

// Lite messages have no reflection to compare fields with, so the bytes are compared. Equal
// messages may in rare cases be written differently; then the caller merely does an update that it
// could have skipped.
bool AreEqual(const google::protobuf::MessageLite& a, const google::protobuf::MessageLite& b) {
  return a.SerializeAsString() == b.SerializeAsString();
}

// One tap in the middle of each character's key. A character without a key is far from all others.
TouchData TapsFor(std::string_view text, const KeyboardLayout& layout) {
  TouchData touch_data;
  touch_data.set_is_gesture(false);
  for (const int32_t code : CodepointsFromUtf8(text)) {
    const Key* const key = GetKeyGeometry(layout, code);
    constexpr float kFarAway = -std::numeric_limits<float>::infinity();
    TouchPoint* const tap = touch_data.add_touch_points();
    tap->set_action(ACTION_DOWN);
    tap->set_pointer_id(0);
    tap->set_x(key == nullptr ? kFarAway : key->x());
    tap->set_y(key == nullptr ? kFarAway : key->y());
    // The tap is already added, so this is its index: three characters get the times 0, 1 and 2,
    // which keeps the taps in order.
    tap->set_time(touch_data.touch_points_size() - 1);
    tap->set_tapped_code(code);
  }
  return touch_data;
}

}  // namespace

// The user's models are made here and stay through every change of the main model. Nothing can be
// decoded until a model and a layout have been set.
FstPersonalizedDecoder::FstPersonalizedDecoder(const PersonalizedDecoderOptions& options)
    : locale_(options.locale),
      decoder_params_(options.decoder_params),
      user_models_(
          std::make_unique<lm::DynamicLmManager>(options.android_params, options.max_ngram_order)),
      experiment_params_(options.experiment_params) {}

FstPersonalizedDecoder::~FstPersonalizedDecoder() = default;

// Model, layout and parameters

bool FstPersonalizedDecoder::LoadModel(const std::string& path, const std::string& cache_dir,
                                       const fst::FstModelParams* overrides) {
  // Loading and checking happen before SetModel takes the lock, so the old model can go on
  // decoding while the file is read.
  std::unique_ptr<fst::FstModel> model = fst::FstModel::Load(path, cache_dir);
  if (model != nullptr && overrides != nullptr) {
    fst::FstModelParams params = model->params();
    // Single fields that are set in the overrides replace those of the model, and repeated fields
    // are appended to them. The result may contradict the model's data, which is why it is checked
    // again below.
    params.MergeFrom(*overrides);
    model->set_params(params);
    if (!model->IsFit()) {
      LOG(ERROR) << "Parameters that don't fit the model " << path;
      model = nullptr;
    }
  }
  // A failed load is passed on as null, so it removes the old model, too.
  return SetModel(path, std::move(model));
}

bool FstPersonalizedDecoder::SetModel(const std::string& path,
                                      std::unique_ptr<const fst::FstModel> model) {
  WriterMutexLock lock(&mutex_);
  // The old model goes first, whatever comes of the new one. After a failure there is no model at
  // all, rather than the previous one.
  DropModel();
  if (model == nullptr) return false;
  CHECK(model->lm_fst() != nullptr);
  model_ = std::move(model);
  if (!InitWords()) {
    DropModel();
    return false;
  }
  model_path_ = path;
  fst::SearchParamsDefaults defaults;
  defaults.use_secondary = decoder_params_.use_secondary_search_params();
  defaults.reset_omission_states = experiment_params_.reset_omission_states();
  defaults.enable_first_key_omission = experiment_params_.enable_first_key_omission();
  // This is worked out once for each model. Experiment parameters that are set later do not change
  // it until a model is set again.
  search_params_ = fst::ConfigureSearchParams(model_->params(), defaults);
  return true;
}

// Installs a finished decoder. InitWords needs a model to work on, so it gets a minimal one: a
// copy of the symbols and a language model of a single state. The stack has no predictors and
// there is no spatial model, so PredictNextWords gives null, and ResetDecoders drops the given
// decoder like any other.
void FstPersonalizedDecoder::SetFstKeyboardDecoder(
    std::unique_ptr<fst::FstKeyboardDecoderInterface> decoder,
    const ::fst::SymbolTable& word_symbols) {
  WriterMutexLock lock(&mutex_);
  DropModel();
  auto model = std::make_unique<fst::FstModel>();
  model->set_lm_symbols(std::unique_ptr<const ::fst::SymbolTable>(word_symbols.Copy()));
  auto lm = std::make_unique<::fst::StdVectorFst>();
  lm->SetStart(lm->AddState());
  model->set_lm_fst(std::move(lm));
  model_ = std::move(model);
  CHECK(InitWords());
  stack_ = std::make_unique<DecodingStack>();
  stack_->decoder = std::move(decoder);
}

// Needs model_, and any stack must be dropped before, since it is built on words_. The user's
// words and the bad phrases point into words_ as well, so they are cleared before it is replaced
// and made again after it. On failure all three are null.
bool FstPersonalizedDecoder::InitWords() {
  user_words_ = nullptr;
  bad_phrases_ = nullptr;
  words_ = ModelWords::Create(*model_);
  if (words_ == nullptr) return false;
  bad_phrases_ = MakeBadPhrases();
  user_words_ = std::make_unique<DynamicOovWords>(
      decoder_params_, model_.get(), words_.get(),
      [this](std::string_view word) { return user_models_->ContainsTerm(word); });
  return true;
}

// The scorer may have been given the user models of the stack, so it goes before the stack. The
// spatial model and the neural models stay until the next build replaces them. Pointers to the
// last result that were handed out earlier end here.
void FstPersonalizedDecoder::ResetDecoders() {
  last_result_ = nullptr;
  scorer_ = nullptr;
  stack_ = nullptr;
}

// Takes things down in the reverse order of building, so that users go before what they point to:
// the stack before the spatial model, the word tables before the model.
void FstPersonalizedDecoder::DropModel() {
  ResetDecoders();
  spatial_model_ = nullptr;
  neural_models_ = {};
  user_words_ = nullptr;
  bad_phrases_ = nullptr;
  words_ = nullptr;
  model_ = nullptr;
  model_path_.clear();
}

void FstPersonalizedDecoder::SetKeyboardLayout(const KeyboardLayout& layout) {
  WriterMutexLock lock(&mutex_);
  if (KeyboardLayoutsEqual(layout, layout_)) return;
  // The stack holds a pointer to layout_, so it is dropped before the layout changes under it. An
  // equal layout returns above and keeps both the stack and the last result.
  ResetDecoders();
  layout_ = layout;
}

// What is built already stays as it is.
void FstPersonalizedDecoder::SetExperimentParams(const DecoderExperimentParams& params) {
  WriterMutexLock lock(&mutex_);
  // Switches that are read with each call, such as commas_as_spaces, count from the next call on.
  // Phrases are different: turning them on brings none while the present stack was built without a
  // predictor for them.
  experiment_params_ = params;
}

void FstPersonalizedDecoder::UpdateAdaptationParams(const DecoderAdaptationParams& params) {
  WriterMutexLock lock(&mutex_);
  if (AreEqual(params, adaptation_params_)) return;
  // How the user's models count is settled when they are put in. Often it stays the same, and
  // nobody is to lose the word that he is typing.
  if (stack_ != nullptr && stack_->user_models != nullptr &&
      !stack_->user_models->IsAdaptedTo(params)) {
    ResetDecoders();
  }
  // ApplyAdaptationScale reads the member, so it has to be stored first. If the stack was dropped
  // above, the next build applies the scale to the new one.
  adaptation_params_ = params;
  ApplyAdaptationScale();
}

// Shares one penalty between the decoder and the spatial model in the proportion that the model
// came with. With a ratio of 0.75 a penalty of 8 becomes 6 for the decoder and 2 for the spatial
// model. The ratio is not touched here, so repeated updates do not drift. Without a penalty in the
// parameters, the present weights stay.
void FstPersonalizedDecoder::ApplyAdaptationScale() {
  if (!adaptation_params_.has_literal_start_penalty()) return;
  const float penalty = adaptation_params_.literal_start_penalty();
  if (spatial_model_ != nullptr) {
    spatial_model_->SetSpatialWeight(penalty * (1 - decoder_weight_ratio_));
  }
  if (stack_ != nullptr) stack_->decoder->SetLiteralsStartPenalty(penalty * decoder_weight_ratio_);
}

// Runs before TryInitializeDecoder in each decoding and prediction, so a stack that is dropped
// here is built again within the same call.
void FstPersonalizedDecoder::FollowChangesByOthers() {
  if (!user_models_->TakeChangesByOthers() || user_words_ == nullptr) return;
  const std::vector<std::string> forgotten = user_words_->GetForgottenWords();
  // Up to 100 forgotten words are removed one by one. From 101 on, the word tables are made anew,
  // and the stack has to go first because it points to them.
  if (forgotten.size() > kMaxWordsToRemove) {
    ResetDecoders();
    InitWords();
    return;
  }
  for (const std::string& word : forgotten) user_words_->RemoveWord(word);
  // Such models favour the user's words in other ways, too.
  if (model_->params().has_unigram_updater_params()) ResetDecoders();
  if (stack_ == nullptr) return;
  if (stack_->user_models != nullptr) {
    const lm::DynamicLmManager::Hold hold(*user_models_);
    user_words_->AddVocabulary(stack_->user_models->BuildVocabulary());
  }
  RefreshDecoder();
}

// Returns at once when there is a stack. Otherwise each call tries to build one, so a missing
// model, lexicon or layout is no lasting failure: the first call after it has arrived succeeds.
bool FstPersonalizedDecoder::TryInitializeDecoder() {
  if (stack_ != nullptr) return true;
  if (model_ == nullptr || model_->lexicon_fst() == nullptr || !layout_.has_key_width()) {
    return false;
  }
  // No stack exists at this point, so nothing in a stack still points to the spatial model that is
  // replaced here.
  spatial_model_ = MakeSpatialModel(*model_, layout_, experiment_params_, words_.get());
  if (spatial_model_ == nullptr) {
    LOG(ERROR) << "Cannot create spatial model";
    return false;
  }
  neural_models_ = MakeNeuralModels(*model_, experiment_params_);
  DecodingStackParts parts;
  parts.model = model_.get();
  parts.search_params = &search_params_;
  parts.layout = &layout_;
  parts.spatial_model = spatial_model_.get();
  parts.phrase_lengths = neural_models_.phrase_lengths.get();
  parts.words = words_.get();
  parts.user_words = user_words_.get();
  parts.user_models = user_models_->GetAllLms();
  const lm::DynamicLmManager::Hold hold(*user_models_);
  stack_ = BuildDecodingStack(parts, experiment_params_, adaptation_params_);
  if (stack_ == nullptr) return false;
  scorer_ = nullptr;  // it lacks the user's models
  const float decoder_weight = model_->params().lattice_literals_start_penalty();
  const float total_weight = decoder_weight + spatial_model_->GetSpatialWeight();
  // Both weights are read before ApplyAdaptationScale overwrites them. A decoder weight of 3 and a
  // spatial weight of 1 give 0.75; if the sum is not positive, each side gets half, which avoids a
  // division by zero.
  decoder_weight_ratio_ = total_weight > 0 ? decoder_weight / total_weight : 0.5f;
  ApplyAdaptationScale();
  return true;
}

// Decoding

fst::FstDecoderResultInterface* FstPersonalizedDecoder::Decode(const TouchPointRange& range,
                                                               std::string_view context,
                                                               const DecodeOptions& options) {
  WriterMutexLock lock(&mutex_);
  // Frees the previous result even if this call fails, so that GetLastResult never returns one
  // that belongs to older input.
  last_result_ = nullptr;
  FollowChangesByOthers();
  if (!TryInitializeDecoder()) {
    LOG(WARNING) << "Decoder not initialized for decode: " << locale_;
    return nullptr;
  }
  // Checked only after the decoder is ready, so a call without points still does the work of
  // building it. DecodeWithCompletions relies on at least one point.
  if (range.empty()) return nullptr;
  const lm::DynamicLmManager::Hold hold(*user_models_);
  words_->context()->SetText(context);
  last_result_ = DecodeWithCompletions(range, options);
  return last_result_.get();
}

// The user's adaptation goes before the model's own value. Only a range that ends with a finger
// going down counts as tapping; a move or a lift takes the cost of gestures.
float FstPersonalizedDecoder::CompletionCost(TouchAction last_action) const {
  if (last_action == ACTION_DOWN) {
    return adaptation_params_.has_tap_completion_cost() ? adaptation_params_.tap_completion_cost()
                                                        : model_->params().tap_completion_cost();
  }
  return adaptation_params_.has_gesture_completion_cost()
             ? adaptation_params_.gesture_completion_cost()
             : model_->params().gesture_completion_cost();
}

std::unique_ptr<fst::FstDecoderResultInterface> FstPersonalizedDecoder::DecodeWithCompletions(
    const TouchPointRange& range, const DecodeOptions& options) {
  fst::FstKeyboardDecoderInterface& decoder = *stack_->decoder;
  fst::WordContextInterface* const context = words_->context();
  const TouchAction last_action = range[range.size() - 1].action();
  const float completion_cost = CompletionCost(last_action);
  fst::DecodeOptions decode_options;
  decode_options.is_active = options.is_active;
  decode_options.want_result = options.want_result;
  // Written as a negation so that a cost that is not a number also turns completions off, as an
  // impossible one does.
  if (!options.want_result || !(completion_cost < kImpossible)) {
    return decoder.Decode(range, context, decode_options);
  }

  // Where a finger is lifted its gesture is complete: what it may still become is asked for before.
  std::unique_ptr<fst::FstDecoderResultInterface> result;
  const bool is_lifted = last_action == ACTION_UP;
  if (is_lifted) {
    decode_options.want_result = false;
    // The result is dropped, since this pass only brings the decoder to the state before the lift.
    // For five points it reads the first four, completions are asked for, and the pass below reads
    // all five and gives the result.
    decoder.Decode(range.Narrowed(0, range.size() - 1), context, decode_options);
  } else {
    result = decoder.Decode(range, context, decode_options);
  }
  // In the middle of a gesture no phrases are asked for, only after a tap or a lift. The predictor
  // may be null even when this is true, if the stack was built without it.
  const bool with_phrases = (last_action == ACTION_DOWN || is_lifted) &&
                            experiment_params_.enable_multi_word_decoding() &&
                            !options.without_phrases;
  CompletionOptions completion_options;
  completion_options.is_gesture = last_action != ACTION_DOWN;
  completion_options.text_length = options.text_length;
  const speech_decoder::keyboard::FramePredictions predictions =
      decoder.GetCompletions(with_phrases ? stack_->multi_word_predictor.get() : nullptr,
                             with_phrases ? context : nullptr, completion_options);
  if (is_lifted) {
    decode_options.want_result = true;
    result = decoder.Decode(range, context, decode_options);
  }
  // On this path a result was asked for in either branch, so it is used without a check. The
  // completions may stem from the state before the lift, but they join the result of the whole
  // range.
  result->AddCompletions(predictions.completions, completion_cost);
  result->set_next_keys(decoder.GetNextKeys(predictions.next_keys));
  return result;
}

fst::FstDecoderResultInterface* FstPersonalizedDecoder::DecodeTouchData(
    const TouchData& touch_data, std::string_view context, const DecodeOptions& options) {
  return Decode(TouchPointRange(&touch_data), context, options);
}

fst::FstDecoderResultInterface* FstPersonalizedDecoder::DecodeLiteral(
    std::string_view literal, std::string_view context, const LiteralOptions& options) {
  if (literal.empty()) return PredictNextWords(context, options);
  TouchData touch_data;
  {
    // The block ends the reader lock before DecodeTouchData, which takes the same mutex for
    // writing and would otherwise wait for itself.
    ReaderMutexLock lock(&mutex_);
    touch_data = TapsFor(literal, layout_);
  }
  DecodeOptions decode_options;
  decode_options.is_active = options.is_active;
  decode_options.without_phrases = options.without_phrases;
  // Counts characters rather than bytes, as there is one tap for each code point: "né" is three
  // bytes long in UTF-8 but gives 2.
  decode_options.text_length = touch_data.touch_points_size();
  return DecodeTouchData(touch_data, context, decode_options);
}

fst::FstDecoderResultInterface* FstPersonalizedDecoder::PredictNextWords(
    std::string_view context, const LiteralOptions& options) {
  WriterMutexLock lock(&mutex_);
  last_result_ = nullptr;
  FollowChangesByOthers();
  if (!TryInitializeDecoder()) {
    LOG(WARNING) << "Decoder not initialized for prediction: " << locale_;
    return nullptr;
  }
  if (stack_->next_word_predictor == nullptr) return nullptr;
  const lm::DynamicLmManager::Hold hold(*user_models_);
  fst::WordContextInterface* const word_context = words_->context();
  std::string text(context);
  // Only the copy is changed: "yes,and" is looked up as "yes and". The punctuation model below
  // gets this copy, too.
  if (experiment_params_.commas_as_spaces()) std::replace(text.begin(), text.end(), ',', ' ');
  word_context->SetText(text);
  // The model can raise the number but not lower it: with 3 asked for and a minimum of 5, the
  // count is 5.
  const int32_t count =
      std::max(options.num_predictions, model_->params().prediction_params().min_num_predictions());
  const bool with_phrases = experiment_params_.enable_multi_word_prediction() &&
                            stack_->multi_word_predictor != nullptr && !options.without_phrases;
  WordPredictions predictions = with_phrases
                                    ? stack_->multi_word_predictor->Predict(word_context, count)
                                    : stack_->next_word_predictor->Predict(word_context, count);
  if (experiment_params_.enable_punctuation_prediction() && neural_models_.punctuation != nullptr) {
    predictions = AddPunctuation(text, std::move(predictions));
    // The mark that was merged in may make the list longer than asked for, so the last entry can
    // fall out in its favour.
    if (predictions.size() > static_cast<size_t>(count)) predictions.resize(count);
  }
  auto result = std::make_unique<fst::NextWordPredictionResult>();
  result->SetPredictions(predictions);
  last_result_ = std::move(result);
  return last_result_.get();
}

// The caller makes sure that there is a punctuation model. A context that already ends in a mark
// gets no other: "hello " may be given one, "hello. " is not.
WordPredictions FstPersonalizedDecoder::AddPunctuation(const std::string& context,
                                                       WordPredictions predictions) const {
  if (!EndsWithAlnumIgnoringSpaces(context)) return predictions;
  const WordPredictions marks = neural_models_.punctuation->PredictNextCharacters(
      context, predictions, /*max_results=*/1, experiment_params_.multi_word_min_words());
  return ::keyboard::lm::NeuralCharPredictionModel::MergeByCost(predictions, marks);
}

fst::FstDecoderResultInterface* FstPersonalizedDecoder::GetLastResult() {
  ReaderMutexLock lock(&mutex_);
  // The lock protects only the reading of the pointer. The result itself can be freed by the next
  // decoding, prediction or reset.
  return last_result_.get();
}

int32_t FstPersonalizedDecoder::GetSpatialLabelCount() const {
  ReaderMutexLock lock(&mutex_);
  return stack_ == nullptr ? 0 : stack_->decoder->NumFrames();
}

int32_t FstPersonalizedDecoder::NumFramesBeforeGesture(bool after_letter) const {
  ReaderMutexLock lock(&mutex_);
  return spatial_model_ == nullptr ? 0 : spatial_model_->NumFramesBeforeGesture(after_letter);
}

// The user's own models

bool FstPersonalizedDecoder::LoadDynamicLm(const LanguageModelDescriptor& descriptor, bool create) {
  WriterMutexLock lock(&mutex_);
  if (!user_models_->Load(descriptor, create)) return false;
  // The stack takes the list of user models when it is built, so it must be built again to see the
  // new one. A failed load changes nothing here and keeps the stack.
  ResetDecoders();
  return true;
}

bool FstPersonalizedDecoder::UnloadDynamicLm(std::string_view lm_path) {
  WriterMutexLock lock(&mutex_);
  if (!user_models_->IsLoaded(lm_path)) return false;
  ResetDecoders();  // first: it points to the model
  user_models_->Unload(lm_path);
  // Its words go with it.
  if (model_ == nullptr) {
    LOG(WARNING) << "Cannot call InitWords without a model.";
  } else {
    InitWords();
  }
  return true;
}

// Nullopt means that no such model is loaded, which a caller can thus tell from a flush that
// returned false.
std::optional<bool> FstPersonalizedDecoder::FlushDynamicLm(std::string_view lm_path) {
  // A model that is written is read again afterwards.
  WriterMutexLock lock(&mutex_);
  if (!user_models_->IsLoaded(lm_path)) return std::nullopt;
  return user_models_->Flush(lm_path);
}

// The parameters are the same as before; the call is made for its reset, after the words have
// changed. Without a stack there is nothing to do, as the next one is built on the current words.
void FstPersonalizedDecoder::RefreshDecoder() {
  if (stack_ == nullptr) return;
  const lm::DynamicLmManager::Hold hold(*user_models_);
  stack_->decoder->SetSearchParams(search_params_, /*reset=*/true);
}

void FstPersonalizedDecoder::IncrementTerm(std::string_view lm_path, std::string_view term,
                                           std::string_view context, int32_t delta, int64_t time) {
  WriterMutexLock lock(&mutex_);
  if (words_ == nullptr || user_models_->GetAllLms().empty()) return;
  lm::DynamicLmManager::Increment increment;
  increment.delta = delta;
  increment.time = static_cast<uint32_t>(time);
  increment.out_of_vocabulary = words_->model_symbols().Find(std::string(term)) == ::fst::kNoSymbol;
  const bool came_or_went = user_models_->IncrementNgram(lm_path, term, context, increment);
  // Counts within a context leave the vocabulary as it is, so the decoder needs no refresh.
  if (!context.empty()) return;  // a word comes and goes with its own count

  // A word that comes is only queued, and RefreshDynamicWords adds it later. If it is counted up
  // again, it is added at once. Counting down removes it only when that makes it go from the user
  // model, so lowering a count from 3 to 2 leaves it in place.
  bool changed = false;
  if (delta < 0) {
    changed = came_or_went && user_words_->RemoveWord(term);
  } else if (came_or_went) {
    user_words_->AddLater(term);
  } else {
    changed = delta > 0 && user_words_->AddNow(term);
  }
  // The compound assignment calls FavourUserWord even if something has changed already, which a
  // short-circuiting operator would not.
  if (came_or_went) changed |= FavourUserWord(term);
  if (changed) RefreshDecoder();
}

// Tells the decoder whether a word of the main model is now also one of the user's. The user
// models are asked here, so they must be changed before the call. True means that the caller has
// to refresh the decoder; without a stack, or for a word that the model lacks, it is false.
bool FstPersonalizedDecoder::FavourUserWord(std::string_view word) {
  const int64_t label = words_->model_symbols().Find(std::string(word));
  return stack_ != nullptr && label != ::fst::kNoSymbol &&
         stack_->decoder->UpdateUnigram(label, word, user_models_->ContainsTerm(word));
}

int32_t FstPersonalizedDecoder::GetTermCount(std::string_view lm_path, std::string_view term,
                                             std::string_view context) const {
  // No method here replaces user_models_ after construction, so the pointer is read without
  // mutex_.
  return user_models_->GetTermCount(lm_path, term, context);
}

bool FstPersonalizedDecoder::RemoveTerm(std::string_view lm_path, std::string_view term) {
  WriterMutexLock lock(&mutex_);
  if (!user_models_->RemoveTerm(lm_path, term)) return false;
  if (user_words_ == nullptr) return true;
  const bool removed = user_words_->RemoveWord(term);
  // FavourUserWord stands first because it must run in any case; behind a true flag it would be
  // skipped.
  if (FavourUserWord(term) || removed) RefreshDecoder();
  return true;
}

void FstPersonalizedDecoder::RefreshDynamicWords() {
  WriterMutexLock lock(&mutex_);
  if (user_words_ != nullptr && user_words_->AddPendingWords()) RefreshDecoder();
}

// Words

bool FstPersonalizedDecoder::ContainsBadPhrase(const std::vector<std::string>& words,
                                               bool allow_user_words,
                                               std::vector<bool>* is_known) const {
  ReaderMutexLock lock(&mutex_);
  // Without a model the answer is false and the flags stay untouched.
  return bad_phrases_ != nullptr && bad_phrases_->Contains(words, allow_user_words, is_known);
}

// Needs model_ and words_, since the phrases are labels of this model and the words must be split
// in the same way. Models of characters and of pieces end each word with their own separator,
// while others fall through to one label a word.
std::unique_ptr<BadPhrasesInterface> FstPersonalizedDecoder::MakeBadPhrases() const {
  const ::fst::SymbolTable* const symbols = &words_->model_symbols();
  const fst::FstModel::PhraseSet* const phrases = &model_->phrases();
  switch (model_->params().lm_type()) {
    case fst::WORD_LM:
      break;
    case fst::CHAR_LM: {
      const int32_t separator = symbols->Find(model_->params().word_terminator_symbol());
      return std::make_unique<SubwordBadPhrases>(phrases, user_models_.get(), separator,
                                                 SplitIntoCharacters(symbols, separator));
    }
    case fst::BISE_LM: {
      const int32_t separator = symbols->Find("<epsilon>");
      return std::make_unique<SubwordBadPhrases>(
          phrases, user_models_.get(), separator,
          [segmenter = words_->segmenter(), separator](std::string_view word) {
            return SegmentAndAppend(*segmenter, word, separator);
          });
    }
  }
  return std::make_unique<BadPhrases>(phrases, user_models_.get(), symbols);
}

bool FstPersonalizedDecoder::IsWordInMainLm(std::string_view word) const {
  ReaderMutexLock lock(&mutex_);
  return words_ != nullptr && words_->IsInModel(word);
}

bool FstPersonalizedDecoder::IsWordInVocabulary(std::string_view word) const {
  ReaderMutexLock lock(&mutex_);
  // Without a main model the answer is false even for the user's own words.
  return words_ != nullptr && (words_->IsInModel(word) || user_models_->ContainsTerm(word));
}

int32_t FstPersonalizedDecoder::TimesTyped(std::string_view word) const {
  return user_models_->TimesTyped(word);
}

// Appends to the list without clearing it, the main model first under its path. It may build the
// whole stack, hence the writer lock; with only_when_decoding it leaves the list alone unless a
// stack exists already.
void FstPersonalizedDecoder::GetLanguageModelsContainingTerm(std::string_view term,
                                                             bool only_when_decoding,
                                                             std::vector<std::string>* names) {
  WriterMutexLock lock(&mutex_);
  if (only_when_decoding && stack_ == nullptr) return;
  if (!TryInitializeDecoder()) return;
  if (words_->CanWrite(term)) names->push_back(model_path_);
  for (std::string& path : user_models_->GetLmsContainingTerm(term)) {
    names->push_back(std::move(path));
  }
}

std::optional<float> FstPersonalizedDecoder::SegmentWord(std::string_view word) {
  WriterMutexLock lock(&mutex_);
  if (!TryInitializeDecoder()) {
    LOG(WARNING) << "Decoder not initialized: " << locale_;
    return std::nullopt;
  }
  return words_->Cost(word);
}

LmScores FstPersonalizedDecoder::ScoreWithLm(std::string_view context,
                                             const std::vector<LmScoreRequest>& requests) {
  WriterMutexLock lock(&mutex_);
  LmScores scores;
  for (const LmScoreRequest& request : requests) {
    // One row for each request and one entry for each name in it. What cannot be scored keeps
    // minus infinity, be it for an unknown name or because the main model is not one of whole
    // words.
    scores.emplace_back(request.lm_names.size(), -std::numeric_limits<float>::infinity());
  }
  if (model_ == nullptr || model_->params().lm_type() != fst::WORD_LM) return scores;
  const lm::DynamicLmManager::Hold hold(*user_models_);
  // Kept between calls until the stack is built or dropped, because either changes which user
  // models it should have.
  if (scorer_ == nullptr) {
    scorer_ = std::make_unique<LmScorer>(model_path_, model_.get(), words_->symbols(),
                                         stack_ == nullptr ? nullptr : stack_->user_models);
  }
  scorer_->SetContext(context);
  for (size_t i = 0; i < requests.size(); ++i) {
    const std::vector<float> found = scorer_->Score(requests[i].text);
    for (size_t j = 0; j < requests[i].lm_names.size(); ++j) {
      // Score gives one value for each model of the scorer, so the name has to be turned into a
      // position. A negative one means that the scorer has no such model.
      const int32_t index = scorer_->IndexOf(requests[i].lm_names[j]);
      if (index >= 0) scores[i][j] = found[index];
    }
  }
  return scores;
}

bool FstPersonalizedDecoder::GetWordFeatures(std::string_view word) {
  WriterMutexLock lock(&mutex_);
  return words_ != nullptr && words_->HasUnknownPieces(word);
}

// Predicts nothing itself, but tells whether the model has a threshold for the last character. The
// neural models are made along with the stack, so before the first build it is false.
bool FstPersonalizedDecoder::PredictPunctuation(std::string_view text) {
  ReaderMutexLock lock(&mutex_);
  return neural_models_.punctuation != nullptr &&
         neural_models_.punctuation->HasThresholdForLastChar(text);
}

// Parameters and state for others

const fst::FstModelParams& FstPersonalizedDecoder::GetFstModelParams() const {
  ReaderMutexLock lock(&mutex_);
  // The reference points into the model and outlives the lock, so it must not be used after the
  // model is replaced. The default instance lasts as long as the process.
  return model_ == nullptr ? fst::FstModelParams::default_instance() : model_->params();
}

DecoderAdaptationParams FstPersonalizedDecoder::GetAdaptationParams() const {
  ReaderMutexLock lock(&mutex_);
  const fst::FstModelParams& model_params =
      model_ == nullptr ? fst::FstModelParams::default_instance() : model_->params();
  DecoderAdaptationParams params;
  // Added to the decoder's share below: 5 for the decoder and 2 here are reported as 7. When the
  // neural spatial model works alone, its own cost takes this place and the version names it.
  float spatial_weight = model_params.bikey_model_params().lattice_literals_start_penalty();
  params.set_params_version("");
  if (model_ != nullptr && UsesNeuralSpatialModelAlone(*model_, experiment_params_)) {
    const auto& options = model_->neural_spatial_model()->options();
    spatial_weight = options.tap_special_cost_3();
    params.set_params_version("NSM_" + options.name_suffix());
  }
  params.set_literal_start_penalty(model_params.lattice_literals_start_penalty() + spatial_weight);
  params.set_tap_completion_cost(adaptation_params_.has_tap_completion_cost()
                                     ? adaptation_params_.tap_completion_cost()
                                     : model_params.tap_completion_cost());
  params.set_gesture_completion_cost(adaptation_params_.has_gesture_completion_cost()
                                         ? adaptation_params_.gesture_completion_cost()
                                         : model_params.gesture_completion_cost());
  const auto add_lm = [&params](int32_t type, float scale, float oov_cost) {
    LmAdaptationParams* const lm_params = params.add_lm_params();
    lm_params->set_lm_type(type);
    lm_params->set_lm_scale(scale);
    lm_params->set_oov_cost(oov_cost);
  };
  // A stack with user models reports the values that are in use. Otherwise those that the model's
  // parameters provide are given, in the same form.
  if (stack_ != nullptr && stack_->user_models != nullptr) {
    for (const auto& lm : stack_->user_models->user_models()) {
      add_lm(lm.type, lm.rescore_scale, lm.oov_cost);
    }
  } else {
    for (const fst::DynamicLmParams& lm : model_params.dynamic_lm_params()) {
      add_lm(lm.type(), lm.weight_combination_params().rescore_lm_scale(), lm.oov_cost());
    }
  }
  return params;
}

float FstPersonalizedDecoder::GetTotalWeight() const {
  ReaderMutexLock lock(&mutex_);
  if (stack_ == nullptr || spatial_model_ == nullptr) return 0;
  // Puts together again what ApplyAdaptationScale has shared out: 6 and 2 give 8.
  return stack_->decoder->literals_start_penalty() + spatial_model_->GetSpatialWeight();
}

std::string FstPersonalizedDecoder::GetSpatialModelVersion() const {
  ReaderMutexLock lock(&mutex_);
  return spatial_model_ == nullptr ? "" : spatial_model_->Name();
}

bool FstPersonalizedDecoder::IsMixedSpatialModel() const {
  ReaderMutexLock lock(&mutex_);
  return spatial_model_ != nullptr && spatial_model_->IsMixed();
}

DecoderDebugStatePerLocale FstPersonalizedDecoder::GetDebugState() const {
  ReaderMutexLock lock(&mutex_);
  DecoderDebugStatePerLocale state;
  if (stack_ != nullptr) state = stack_->decoder->GetDebugState();
  // Set last, because the state of the decoder replaces the whole message above.
  state.set_locale(locale_);
  return state;
}

FstDecoderPerfStats FstPersonalizedDecoder::GetPerfStats() const {
  ReaderMutexLock lock(&mutex_);
  return stack_ == nullptr ? FstDecoderPerfStats() : stack_->decoder->GetPerformanceStats();
}

}  // namespace decoder
}  // namespace keyboard
