/*
 * Fans calls out to a list of per-language decoders and merges their answers into one, by maximum,
 * by logical or, or by collecting ids. Languages get ids from 1 in the order they finish loading,
 * and 0 stands for none. One mutex guards the list and the settings, which are stored here as well
 * as passed on, so that a language loaded later starts with the current layout and experiment
 * parameters. Loads are serialized by a second mutex, taken first, and the freshness flag has a
 * third, taken last. Changing the layout or the loaded models clears that flag.
 */
#include "inputmethod/keyboard/decoder/runtime5/streaming/streaming-decoder.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "absl/strings/str_cat.h"
#include "absl/strings/str_split.h"
#include "base/logging.h"
#include "base/strings.h"
#include "i18n/utf8/unicode_property.h"
#include "inputmethod/keyboard/decoder/runtime5/adaptation/adaptation-learner.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-delegator.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"

namespace keyboard {
namespace decoder {
namespace {

constexpr int32_t kShiftKeyCode = -10000;

// Gives adapted parameters to one language, between two decodes.
class PersonalizedDecoderAdaptationCallback : public adaptation::AdaptationCallbackInterface {
 public:
  // Owns neither pointer, so the decoder and the mutex must both outlive the callback.
  PersonalizedDecoderAdaptationCallback(PersonalizedDecoder* decoder, Mutex* mutex)
      : decoder_(decoder), mutex_(mutex) {}

  void PushParams(const DecoderAdaptationParams& params) override {
    // This is the mutex that StreamingDecoder holds while it uses its decoders, so parameters
    // can't change in the middle of such a call. Whoever triggers the callback must not already
    // hold it.
    MutexLock lock(mutex_);
    decoder_->UpdateAdaptationParams(params);
  }

 private:
  PersonalizedDecoder* const decoder_;
  Mutex* const mutex_;
};

// The characters of the keys around the shift key: one of them may have been hit in its place.
std::set<int32_t> FindNearKeyCodes(const KeyboardLayout& layout) {
  // The list is searched rather than indexed because a layout may have no shift key; the result is
  // then an empty set.
  const auto shift = std::find_if(layout.keys().begin(), layout.keys().end(),
                                  [](const Key& key) { return key.code() == kShiftKeyCode; });
  std::set<int32_t> codes;
  if (shift == layout.keys().end()) return codes;
  for (const Key& key : layout.keys()) {
    // Distance is measured between the x and y of the two keys, with a strict limit of one and a
    // half key heights. With a key height of 100 the limit is 150: a key 60 across and 80 up is at
    // distance 100 and counts, one 90 across and 120 up is at exactly 150 and doesn't. The test
    // for a positive code also keeps out shift itself and other keys with negative codes.
    if (!key.exclude_from_decoding() && key.code() > 0 && IsAlnumCodepoint(key.code()) &&
        std::hypot(key.x() - shift->x(), key.y() - shift->y()) < 1.5f * layout.key_height()) {
      codes.insert(key.code());
    }
  }
  return codes;
}

}  // namespace

StreamingDecoder::StreamingDecoder(Options options)
    : decoding_context_(options.decoding_context),
      language_utils_(options.language_utils),
      adaptation_learner_(options.adaptation_learner),
      decoder_params_(std::move(options.decoder_params)),
      decoder_factory_(std::move(options.decoder_factory)),
      android_params_(std::move(options.android_params)) {
  // These two are used later without a null check. The adaptation learner may be null, in which
  // case LoadLanguageModel skips it.
  CHECK(decoding_context_ != nullptr);
  CHECK(language_utils_ != nullptr);
}

// Has its own small mutex, so it can be called with mutex_ held, and HasFreshResults needn't wait
// for whoever holds mutex_.
void StreamingDecoder::SetFresh(bool fresh) {
  MutexLock lock(&fresh_mutex_);
  fresh_ = fresh;
}

bool StreamingDecoder::HasFreshResults() {
  MutexLock lock(&fresh_mutex_);
  return fresh_;
}

// Models

bool StreamingDecoder::LoadLanguageModel(std::string_view path, std::string_view locale,
                                         std::string_view variant) {
  // One after the other: languages are numbered as they come.
  MutexLock loading(&loading_mutex_);
  PersonalizedDecoderOptions options;
  options.locale = std::string(locale);
  options.decoder_params = decoder_params_;
  options.max_ngram_order = decoding_context_->dynamic_lm_ngram_order();
  {
    // Both settings can be changed by setters while a load is under way, so they are read under
    // the mutex.
    MutexLock lock(&mutex_);
    options.android_params = android_params_;
    options.experiment_params = experiment_params_;
  }
  // Without the other mutex: it takes long, and the user may be typing in another language.
  std::unique_ptr<PersonalizedDecoder> loaded = decoder_factory_(options);
  // A failed load returns before the decoder joins the list, so it uses up no id and leaves the
  // other languages as they were.
  if (!loaded->LoadModel(std::string(path), decoder_params_.adaptation_state_dir(),
                         FindParamsOverride(locale, variant))) {
    LOG(ERROR) << "Cannot load model: " << path;
    return false;
  }
  // The raw pointer is taken before the move below empties the unique_ptr; the learner's callback
  // needs it afterwards.
  PersonalizedDecoder* const decoder = loaded.get();
  int id;
  {
    MutexLock lock(&mutex_);
    decoder->SetKeyboardLayout(layout_);
    decoders_.Add(std::move(loaded));
    // Read after Add, so the size is the new decoder's 1-based id: the third model loaded gets 3.
    id = decoders_.size();
    // Must follow Add, since the number of languages decides what is sent. Loading a second
    // language also changes the parameters of the first.
    ApplyExperimentParams();
    language_utils_->AddLanguage(decoder->GetLocale());
    SetFresh(false);
  }
  // The learner calls back, which takes the mutex.
  if (adaptation_learner_ != nullptr) {
    // Runs with mutex_ released but loading_mutex_ still held, so learners are registered in id
    // order.
    adaptation_learner_->Load(
        locale, id, decoder->GetAdaptationParams(),
        std::make_unique<PersonalizedDecoderAdaptationCallback>(decoder, &mutex_));
  }
  return true;
}

// Returns null when there is no override, and loading goes on without one. Otherwise the pointer
// leads into decoder_params_, so it is good only while those stay unchanged.
const fst::FstModelParams* StreamingDecoder::FindParamsOverride(std::string_view locale,
                                                                std::string_view variant) const {
  const auto& overrides = decoder_params_.fst_model_params_overrides();
  // The two lists are parallel, matched by position. If their lengths differ, no pairing can be
  // relied on and all overrides are ignored.
  if (overrides.locales_size() != overrides.overrides_size()) {
    LOG(ERROR) << "FstModelParamsOverrides has " << overrides.locales_size() << " locales but "
               << overrides.overrides_size() << " overrides";
    return nullptr;
  }
  // Locale "en" with variant "x" looks for "en_x" only, with no fallback to a plain "en" entry. If
  // that is found at position 2, the override at position 2 is returned.
  const std::string key =
      variant.empty() ? std::string(locale) : absl::StrCat(Sv(locale), "_", Sv(variant));
  const auto found = std::find(overrides.locales().begin(), overrides.locales().end(), key);
  if (found == overrides.locales().end()) return nullptr;
  return &overrides.overrides(found - overrides.locales().begin());
}

bool StreamingDecoder::LoadDynamicLm(const LanguageModelDescriptor& descriptor,
                                     bool create_if_missing) {
  MutexLock lock(&mutex_);
  for (const auto& decoder : decoders_) {
    // The first decoder with the matching locale takes the model, and its result is final.
    if (decoder->GetLocale() != descriptor.language_code()) continue;
    SetFresh(false);
    return decoder->LoadDynamicLm(descriptor, create_if_missing);
  }
  LOG(ERROR) << "Cannot load DynamicLm";
  return false;
}

void StreamingDecoder::UnloadDynamicLm(std::string_view lm_filename) {
  MutexLock lock(&mutex_);
  bool unloaded = false;
  // The |= operator doesn't short-circuit, so each decoder is asked even after one has unloaded
  // the model.
  for (const auto& decoder : decoders_) unloaded |= decoder->UnloadDynamicLm(lm_filename);
  if (unloaded) {
    SetFresh(false);
  } else {
    LOG(ERROR) << "Failed to unload dynamic LM.";
  }
}

bool StreamingDecoder::FlushDynamicLm(std::string_view lm_filename) {
  MutexLock lock(&mutex_);
  bool is_known = false, flushed = true;
  for (const auto& decoder : decoders_) {
    // An empty result means that this decoder doesn't know the file, and value_or(true) keeps it
    // from counting as a failure. Results of empty, true and false give known but not flushed,
    // hence false; if all are empty, flushed stays true and is_known makes the answer false.
    const std::optional<bool> result = decoder->FlushDynamicLm(lm_filename);
    is_known |= result.has_value();
    flushed &= result.value_or(true);
  }
  if (!is_known) LOG(ERROR) << "Cannot flush: unknown lm_filename: " << lm_filename;
  return is_known && flushed;
}

// Settings

void StreamingDecoder::SetKeyboardLayout(const KeyboardLayout& layout) {
  MutexLock lock(&mutex_);
  // Kept for languages loaded later, which get it in LoadLanguageModel.
  layout_ = layout;
  for (const auto& decoder : decoders_) decoder->SetKeyboardLayout(layout_);
  near_key_codes_ = FindNearKeyCodes(layout_);
  SetFresh(false);
}

void StreamingDecoder::SetDecoderExperimentParams(const DecoderExperimentParams& params) {
  MutexLock lock(&mutex_);
  experiment_params_ = params;
  ApplyExperimentParams();
}

// The caller must hold mutex_. The change is made on a copy, so experiment_params_ keeps what was
// asked for.
void StreamingDecoder::ApplyExperimentParams() {
  DecoderExperimentParams params = experiment_params_;
  // Scores of neural models don't compare with those of other languages.
  if (decoders_.size() > 1) params.set_use_neural_spatial_model(false);
  for (const auto& decoder : decoders_) decoder->SetExperimentParams(params);
}

void StreamingDecoder::SetDropBadTopCandidate(bool drop) {
  MutexLock lock(&mutex_);
  android_params_.set_drop_bad_top_candidate(drop);
}

// Words

void StreamingDecoder::AddOrIncrementTerm(std::string_view lm_filename, std::string_view term,
                                          std::string_view context, int32_t delta,
                                          int64_t timestamp, int locale_id) {
  MutexLock lock(&mutex_);
  // Ids run from 1 to the number of languages: with two loaded, 0 and 3 are both refused.
  if (locale_id < 1 || locale_id > decoders_.size()) {
    LOG(ERROR) << "Cannot AddOrIncrementTerm, Invalid decoder Id";
    return;
  }
  decoders_.Get(locale_id).IncrementTerm(lm_filename, term, context, delta, timestamp);
}

bool StreamingDecoder::RemoveTerm(std::string_view lm_filename, std::string_view term) {
  MutexLock lock(&mutex_);
  bool removed = false;
  for (const auto& decoder : decoders_) removed |= decoder->RemoveTerm(lm_filename, term);
  return removed;
}

int32_t StreamingDecoder::GetTermCount(std::string_view lm_filename, std::string_view term,
                                       std::string_view context) {
  MutexLock lock(&mutex_);
  int32_t count = 0;
  for (const auto& decoder : decoders_) {
    // The highest count, not the sum: 3 in one language and 5 in another give 5. With no languages
    // the result is 0.
    count = std::max(count, decoder->GetTermCount(lm_filename, term, context));
  }
  return count;
}

std::vector<std::string> StreamingDecoder::GetLanguageModelsContainingTerm(std::string_view term) {
  MutexLock lock(&mutex_);
  std::vector<std::string> names;
  for (const auto& decoder : decoders_)
    decoder->GetLanguageModelsContainingTerm(term, /*only_when_decoding=*/false, &names);
  return names;
}

std::vector<std::string> StreamingDecoder::GetInitializedLanguageModelsContainingTerm(
    std::string_view term) {
  MutexLock lock(&mutex_);
  std::vector<std::string> names;
  for (const auto& decoder : decoders_)
    decoder->GetLanguageModelsContainingTerm(term, /*only_when_decoding=*/true, &names);
  return names;
}

std::vector<int> StreamingDecoder::GetDecodersContainingWord(std::string_view word,
                                                             bool main_lm_only) {
  MutexLock lock(&mutex_);
  std::vector<int> ids;
  for (int id = 1; id <= decoders_.size(); ++id) {
    const PersonalizedDecoder& decoder = decoders_.Get(id);
    // The narrower test looks at the main model alone, the other at the decoder's vocabulary.
    if (main_lm_only ? decoder.IsWordInMainLm(word) : decoder.IsWordInVocabulary(word)) {
      ids.push_back(id);
    }
  }
  return ids;
}

// Takes no lock, so the caller must hold mutex_ and pass a valid id. The lowercase form is tried
// too, so that a word capitalized at the start of a sentence is still recognized.
bool StreamingDecoder::IsWordKnownToDecoder(int id, std::string_view word) const {
  const PersonalizedDecoder& decoder = decoders_.Get(id);
  return decoder.IsWordInVocabulary(word) ||
         decoder.IsWordInVocabulary(language_utils_->ToLowerCase(word));
}

void StreamingDecoder::AddDecodersKnowingWord(std::string_view word, TextSpan* span) const {
  for (int id = 1; id <= decoders_.size(); ++id) {
    if (IsWordKnownToDecoder(id, word)) span->add_vocabulary_locale_ids(id);
  }
}

LmScores StreamingDecoder::ScoreWithLanguageModels(std::string_view context_text,
                                                   const std::vector<LmScoreRequest>& requests) {
  MutexLock lock(&mutex_);
  LmScores best;
  for (const LmScoreRequest& request : requests) {
    // One row per request, one column per model name. Starting at minus infinity lets any real
    // score win, and it remains where no decoder offers one. Scores of -4.2 and -3.1 for the same
    // cell give -3.1.
    best.emplace_back(request.lm_names.size(), -std::numeric_limits<float>::infinity());
  }
  for (const auto& decoder : decoders_) {
    const LmScores scores = decoder->ScoreWithLm(context_text, requests);
    // The merge goes cell by cell, so each decoder must return exactly the shape of the requests.
    CHECK_EQ(scores.size(), best.size());
    for (size_t i = 0; i < best.size(); ++i) {
      CHECK_EQ(scores[i].size(), best[i].size());
      for (size_t k = 0; k < best[i].size(); ++k) best[i][k] = std::max(best[i][k], scores[i][k]);
    }
  }
  return best;
}

// Bad words

bool StreamingDecoder::IsBadPhrase(std::string_view text, bool allow_user_sourced_badwords) {
  MutexLock lock(&mutex_);
  // Splits at each single space, so two spaces in a row yield an empty word between them.
  const std::vector<std::string> words = absl::StrSplit(Sv(text), ' ');
  return AreBadWords(words, allow_user_sourced_badwords);
}

bool StreamingDecoder::IsBadCandidate(std::string_view candidate_text,
                                      std::string_view preceding_text,
                                      bool allow_user_sourced_badwords) {
  MutexLock lock(&mutex_);
  DecodedCandidate candidate;
  candidate.set_text(std::string(candidate_text));
  return IsBadCandidateImpl(candidate, preceding_text, allow_user_sourced_badwords);
}

// Expects mutex_ to be held. The checks go from word lists that apply whatever the language, to
// phrase lists, to the decoders' own verdicts.
bool StreamingDecoder::AreBadWords(absl::Span<const std::string> words, bool allow_user_words) {
  if (words.empty()) return false;
  std::vector<std::string> lowered;
  for (const std::string& word : words) {
    lowered.push_back(language_utils_->ToLowerCase(word));
    if (language_utils_->IsInSingleWordList(lowered.back())) return true;
  }
  if (language_utils_->MatchesPhraseList(words, words.size())) return true;
  // With a single language there is no other to excuse a word, so its verdict stands and no record
  // of known words is needed.
  if (decoders_.size() == 1)
    return decoders_.Get(1).ContainsBadPhrase(lowered, allow_user_words, nullptr);

  // What is bad in one language may be harmless in another.
  std::vector<bool> is_known(words.size());
  bool found = false;
  for (const auto& decoder : decoders_) {
    found |= decoder->ContainsBadPhrase(lowered, allow_user_words, &is_known);
  }
  // A phrase that some decoder calls bad is let through only if each of its words ended up marked
  // as known. For two words, marks of true and false leave it bad, while true and true clear it.
  return found && std::find(is_known.begin(), is_known.end(), false) != is_known.end();
}

bool StreamingDecoder::ShouldPredictPunctuation(std::string_view text) {
  MutexLock lock(&mutex_);
  return PredictsPunctuation(text);
}

// The variant without a lock, for callers that already hold mutex_. Empty text gives false without
// asking a decoder.
bool StreamingDecoder::PredictsPunctuation(std::string_view text) {
  return !text.empty() && std::any_of(decoders_.begin(), decoders_.end(), [&](const auto& decoder) {
    return decoder->PredictPunctuation(text);
  });
}

// The languages

int StreamingDecoder::GetDecoderIdByName(std::string_view locale) {
  MutexLock lock(&mutex_);
  for (int id = 1; id <= decoders_.size(); ++id) {
    if (decoders_.Get(id).GetLocale() == locale) return id;
  }
  // Ids start at 1, so 0 can't be mistaken for a language.
  return 0;
}

void StreamingDecoder::ResetActiveDecoder() {
  MutexLock lock(&mutex_);
  active_locale_id_ = 0;
}

std::optional<AutocorrectionOptions> StreamingDecoder::GetActiveDecoderOptions() {
  MutexLock lock(&mutex_);
  const fst::FstModelParams& params = ActiveParams();
  // Null tells Make that the language has no criteria of its own. The experiment parameters passed
  // are the ones set, not the copy adjusted for several languages.
  return AutocorrectionOptions::Make(
      params.has_autocorrection_criteria() ? &params.autocorrection_criteria() : nullptr,
      experiment_params_, decoding_context_->keyboard_mode());
}

DecoderDebugState StreamingDecoder::GetDebugState() {
  MutexLock lock(&mutex_);
  DecoderDebugState state;
  state.set_streaming_flag(decoder_params_.use_secondary_search_params());
  for (const auto& decoder : decoders_) {
    DecoderDebugStatePerLocale* entry = state.add_per_locale();
    *entry = decoder->GetDebugState();
    // Has to come after the assignment, which replaces the whole entry.
    entry->set_locale(decoder->GetLocale());
  }
  return state;
}

std::string StreamingDecoder::GetSpatialModelVersion() {
  MutexLock lock(&mutex_);
  // The first language loaded answers for all; with none loaded the version is empty.
  return decoders_.empty() ? "" : decoders_.Get(1).GetSpatialModelVersion();
}

std::vector<FstDecoderPerfStats> StreamingDecoder::GetPerfStats() {
  MutexLock lock(&mutex_);
  std::vector<FstDecoderPerfStats> stats;
  // Follows loading order, so the entry at index 0 belongs to id 1.
  for (const auto& decoder : decoders_) stats.push_back(decoder->GetPerfStats());
  return stats;
}

}  // namespace decoder
}  // namespace keyboard
