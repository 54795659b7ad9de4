#include "inputmethod/keyboard/decoder/runtime5/reply/decoder-results-response-updater.h"

#include <algorithm>
#include <limits>

#include "base/logging.h"
#include "i18n/utf8/emoji.h"
#include "inputmethod/keyboard/decoder/base/autocorrection-criteria.h"
#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/proto/language-model-descriptor.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/candidates/candidate-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/keycorrection/key-correction-manager.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-interface.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "inputmethod/keyboard/decoder/runtime5/reply/context-casing.h"
#include "inputmethod/keyboard/decoder/runtime5/streaming/android-decoder-interface.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

using Params = KeyboardRuntimeParams;

constexpr int SourceBit(int type) { return 1 << type; }

// A word that one of these knows is not new.
constexpr int kTrustedSources =
    SourceBit(LanguageModelDescriptor::MAIN) | SourceBit(LanguageModelDescriptor::CONTACTS) |
    SourceBit(LanguageModelDescriptor::PERSONAL_DICTIONARY) |
    SourceBit(LanguageModelDescriptor::VOICE_IME) | SourceBit(LanguageModelDescriptor::EMAIL);
// A word that the user typed this often isn't either.
constexpr int kMaxCountOfNewWord = 2;

// By how much a word that is never written with a capital has to be likelier than a name that no
// model knows: a short one is soon like it.
float MarginOverName(std::string_view word) {
  return std::max(3, 24 - 4 * Utf8LengthInChars(word));
}

DecodedCandidate* FindByText(std::string_view text, TextSpan* span) {
  for (DecodedCandidate& candidate : *span->mutable_candidates()) {
    if (candidate.text() == text) return &candidate;
  }
  return nullptr;
}

// One of the earlier versions of the span had this text.
bool IsInHistory(std::string_view text, const TextSpan& span) {
  for (const TextSpan* version = &span; version->has_original_span();) {
    version = &version->original_span();
    if (version->text() == text) return true;
  }
  return false;
}

void MoveTo(int index, const DecodedCandidate* candidate, TextSpan* span) {
  auto* candidates = span->mutable_candidates();
  int from = 0;
  while (from < candidates->size() && &candidates->Get(from) != candidate) ++from;
  for (; from > index; --from) candidates->SwapElements(from, from - 1);
}

}  // namespace

DecoderResultsResponseUpdater::DecoderResultsResponseUpdater(const Dependencies& dependencies,
                                                             const KeyboardDecoderRequest& request,
                                                             std::string context_text,
                                                             InputContext* context,
                                                             DecoderResponseMetadata* metadata)
    : deps_(dependencies),
      request_(request),
      context_text_(std::move(context_text)),
      context_(context),
      metadata_(metadata) {
  CHECK(deps_.decoder != nullptr);
  CHECK(deps_.decoding_context != nullptr);
  CHECK(deps_.experiment_params != nullptr);
  CHECK(deps_.language_utils != nullptr);
  CHECK(deps_.decoder_utils != nullptr);
  CHECK(deps_.shortcuts != nullptr);
  CHECK(deps_.emoji_shortcuts != nullptr);
  CHECK(deps_.key_correction_manager != nullptr);
  CHECK(context_ != nullptr);
  CHECK(metadata_ != nullptr);
}

TextSpan* DecoderResultsResponseUpdater::LastComposingSpan() const {
  const int index = LastComposingSpanIndex(*context_);
  const bool exists = index >= 0 && index < context_->spans_size();
  return exists ? context_->mutable_spans(index) : nullptr;
}

void DecoderResultsResponseUpdater::Update(const Candidates& results, const Input& input) {
  span_ = LastComposingSpan();
  if (span_ == nullptr) return;
  params_ = deps_.decoding_context->params();
  input_ = &input;
  results_ = &results;
  is_gesture_ = span_->source() == TextSpan::GESTURE;
  top_result_ = FindTopResult();
  span_->clear_candidates();

  AddTypedText();
  AddShortcut();
  if (shortcut_candidate_ != nullptr && typed_candidate_ != nullptr) {
    // It stands for all that is typed, which has several spans where a sign came from a popup.
    RebuildAlignment(shortcut_candidate_, ComposingSpans(*context_).size());
  }
  AddCorrectionThatWasReverted();
  AddLowerCaseWww();
  AddResults();
  if (is_gesture_) {
    OrderGestureCandidates();
  } else {
    OrderTapCandidates();
  }
  MarkAutocorrection();
  RecordInstrumentation();
  ScoreByLanguageModels();
  if (!span_->edited()) deps_.key_correction_manager->UpdateKeyPredictions(input.next_keys);
}

void DecoderResultsResponseUpdater::MarkMultiCharacterCandidates() {
  TextSpan* const span = LastComposingSpan();
  if (span == nullptr) return;
  for (DecodedCandidate& candidate : *span->mutable_candidates()) {
    const bool stays = candidate.kind() == DecodedCandidate::KIND_TYPED_TEXT ||
                       candidate.kind() == DecodedCandidate::KIND_READING_PART;
    candidate.set_hide_from_strip(!stays && Utf8LengthInChars(candidate.text()) != 1);
  }
}

// Building blocks

DecodedCandidate* DecoderResultsResponseUpdater::AddCandidate(std::string_view text,
                                                              DecodedCandidate::Kind kind,
                                                              int sources) {
  DecodedCandidate* candidate = span_->add_candidates();
  candidate->set_text(std::string(text));
  candidate->set_kind(kind);
  candidate->set_candidate_id(NextCandidateId(context_));
  candidate->set_lm_mask(sources);
  return candidate;
}

DecodedCandidate* DecoderResultsResponseUpdater::AddCopy(const DecodedCandidate& result,
                                                         DecodedCandidate::Kind kind) {
  DecodedCandidate* candidate = span_->add_candidates();
  *candidate = result;
  candidate->set_kind(kind);
  candidate->set_candidate_id(NextCandidateId(context_));
  return candidate;
}

void DecoderResultsResponseUpdater::ReportBlacklisted(std::string_view text) {
  metadata_->add_blacklisted_texts(std::string(text));
  span_->set_blacklisted_candidate_dropped(true);
}

std::string DecoderResultsResponseUpdater::Normalize(std::string_view text) const {
  if (deps_.language_utils->IsMixedToken(text)) return std::string(text);
  return ApplyContextCasing(*deps_.language_utils, text, *context_,
                            deps_.decoding_context->caps_mode(), /*keep_case=*/false);
}

int DecoderResultsResponseUpdater::NumWanted() const {
  return TextSpanIsGestureInProgress(*span_) ? 1 : request_.num_candidates();
}

bool DecoderResultsResponseUpdater::IsGreylisted(const DecodedCandidate& result) const {
  const std::vector<std::string_view> words = GetCandidateWords(result);
  return std::any_of(words.begin(), words.end(), [&](std::string_view word) {
    return deps_.decoder_utils->GetGreylistScore(word) >=
           params_->experiment_values().greylist_threshold();
  });
}

// The result to put first: normally the best one, but not a word that the user just replaced by the
// same gesture again, nor one that he keeps undoing.
int DecoderResultsResponseUpdater::FindTopResult() const {
  if (results_->size() < 2) return 0;
  const auto find = [this](auto is_good) -> int {
    const auto found = std::find_if(results_->begin(), results_->end(), is_good);
    return found == results_->end() ? 0 : found - results_->begin();
  };
  if (TextSpanIsGestureWithOriginal(*span_)) {
    return find([this](const DecodedCandidate& result) {
      return !IsInHistory(Normalize(result.text()), *span_);
    });
  }
  const ExperimentValues& values = params_->experiment_values();
  if (values.greylist() && values.greylist_threshold() > 0 && params_->user_history_learning()) {
    return find([this](const DecodedCandidate& result) { return !IsGreylisted(result); });
  }
  return 0;
}

// What goes before the results

bool DecoderResultsResponseUpdater::IsNewWord(std::string_view text, int sources) const {
  constexpr int kHistory = SourceBit(LanguageModelDescriptor::USER_HISTORY);
  if (!params_->mark_unknown_words() || text.size() < 2 || (sources & kTrustedSources) != 0 ||
      (sources == kHistory && input_->typed_text_count > kMaxCountOfNewWord)) {
    return false;
  }
  const std::string lower = deps_.language_utils->ToLowerCase(text);
  return lower == text || (deps_.decoder_utils->GetVocabularySources(lower) & kTrustedSources) == 0;
}

void DecoderResultsResponseUpdater::AddTypedText() {
  const std::string& text = input_->typed_text;
  if (text.empty() || params_->keyboard_mode() == Params::KEYBOARD_MODE_TRANSLITERATION) return;
  typed_candidate_ = AddCandidate("", DecodedCandidate::KIND_TYPED_TEXT, /*sources=*/0);
  CandidateFromComposingSpans(*context_, typed_candidate_);
  const int sources = deps_.decoder_utils->GetVocabularySources(typed_candidate_->text());
  typed_candidate_->set_lm_mask(sources);
  typed_candidate_->set_is_new_word(IsNewWord(typed_candidate_->text(), sources));

  for (const DecodedCandidate& result : *results_) {
    if (result.text().empty()) {
      LOG(ERROR) << "Unexpected empty result.";
      continue;
    }
    if (Normalize(result.text()) != text) continue;
    // The decoder knows the typed text: its scores are what a correction is compared with.
    DecodedCandidate merged = result;
    if (!ReplaceCandidateText(text, &merged)) merged.clear_alignment();
    if (!merged.alignment().empty()) typed_candidate_->clear_alignment();
    merged.MergeFrom(*typed_candidate_);
    *typed_candidate_ = std::move(merged);
    span_->set_locale_id(typed_candidate_->locale_id());
    break;
  }
  reference_ = typed_candidate_;
}

void DecoderResultsResponseUpdater::AddShortcut() {
  std::string key = input_->typed_text;
  if (params_->keyboard_mode() == Params::KEYBOARD_MODE_TRANSLITERATION) {
    key = span_->transliteration();
  } else if (key.empty() && is_gesture_ && !results_->empty()) {
    key = (*results_)[top_result_].text();
  }
  if (key.empty()) return;

  auto found = deps_.shortcuts->find(key);
  if (found == deps_.shortcuts->end() && deps_.language_utils->IsTitleCase(key)) {
    found = deps_.shortcuts->find(deps_.language_utils->ToLowerCase(key));
  }
  if (found == deps_.shortcuts->end()) return AddEmojiShortcut(key);

  const ShortcutExpansion& expansion = found->second;
  if (deps_.decoder_utils->IsBlacklisted(expansion.text)) return ReportBlacklisted(expansion.text);
  // While the finger is down, the word that it draws must not change into something else.
  if (is_gesture_ && NumWanted() < 2 && expansion.leads) return;
  const std::string text =
      ApplyContextCasing(*deps_.language_utils, expansion.text, *context_,
                         deps_.decoding_context->caps_mode(), /*keep_case=*/true);
  shortcut_candidate_ = AddCandidate(text, DecodedCandidate::KIND_WORD,
                                     deps_.decoder_utils->GetVocabularySources(expansion.text) |
                                         SourceBit(LanguageModelDescriptor::SHORTCUT));
  shortcut_leads_ = is_gesture_ && expansion.leads;
}

void DecoderResultsResponseUpdater::AddEmojiShortcut(std::string_view key) {
  const std::string* emoji = nullptr;
  const auto find = [&](const EmojiShortcutMapping::mapped_type& shortcuts) {
    auto found = shortcuts.find(key);
    if (found == shortcuts.end() && deps_.language_utils->IsTitleCase(key)) {
      found = shortcuts.find(deps_.language_utils->ToLowerCase(key));
    }
    if (found != shortcuts.end()) emoji = &found->second;
    return emoji != nullptr;
  };
  const EmojiShortcutMapping& maps = *deps_.emoji_shortcuts;
  if (maps.empty()) return;
  if (params_->experiment_values().emoji_shortcuts_by_span_language()) {
    const auto map = maps.find(deps_.language_utils->GetLanguageCodeForIndex(span_->locale_id()));
    if (map != maps.end()) find(map->second);
  } else {
    std::any_of(maps.begin(), maps.end(), [&](const auto& entry) { return find(entry.second); });
  }
  if (emoji == nullptr) return;
  if (deps_.decoder_utils->IsBlacklisted(*emoji)) return ReportBlacklisted(*emoji);
  if (NumWanted() < 2) return;
  shortcut_candidate_ = AddCandidate(*emoji, DecodedCandidate::KIND_EMOJI,
                                     deps_.decoder_utils->GetVocabularySources(*emoji) |
                                         SourceBit(LanguageModelDescriptor::EMOJI_SHORTCUT));
  shortcut_leads_ = !is_gesture_;  // a gesture takes the first candidate: that must stay a word
}

void DecoderResultsResponseUpdater::AddCorrectionThatWasReverted() {
  if (!params_->experiment_values().revert_offers_typed_word() ||
      span_->source() != TextSpan::REVERT ||
      span_->original_span().source() != TextSpan::AUTO_CORRECTION) {
    return;
  }
  const std::string& text = span_->original_span().original_span().text();
  if (text.empty() || FindByText(text, span_) != nullptr) return;
  AddCandidate(text, DecodedCandidate::KIND_TYPED_TEXT,
               deps_.decoder_utils->GetVocabularySources(text));
}

// "Www" gets its capital from the start of the sentence, and nobody wants it.
void DecoderResultsResponseUpdater::AddLowerCaseWww() {
  if (!span_->starts_sentence() || span_->text() != "Www") return;
  const std::string text = deps_.language_utils->ToLowerCase(span_->text());
  AddCandidate(text, DecodedCandidate::KIND_WORD, deps_.decoder_utils->GetVocabularySources(text))
      ->set_is_autocorrection(true);
  correction_decided_ = true;
}

// The results

std::vector<const DecodedCandidate*> DecoderResultsResponseUpdater::TopResultFirst() const {
  std::vector<const DecodedCandidate*> ordered;
  for (const DecodedCandidate& result : *results_) ordered.push_back(&result);
  if (top_result_ > 0) {
    std::rotate(ordered.begin(), ordered.begin() + top_result_, ordered.begin() + top_result_ + 1);
  }
  return ordered;
}

bool DecoderResultsResponseUpdater::IsWordOfLanguage(std::string_view text) const {
  return !deps_.decoder->GetDecodersContainingWord(text, /*main_lm_only=*/true).empty();
}

void DecoderResultsResponseUpdater::AddResults() {
  const int wanted = NumWanted();
  int counted = 0;
  for (const DecodedCandidate* each : TopResultFirst()) {
    const DecodedCandidate& result = *each;
    const bool counts = result.kind() != DecodedCandidate::KIND_READING_PART;
    if (counts && counted >= wanted) continue;
    if (result.text().empty()) {
      LOG(ERROR) << "Unexpected empty result.";
      continue;
    }
    std::string text = Normalize(result.text());
    // The capital of "Toge ther" stands before the text that is being composed.
    if (HasMultiSpanGroup(result)) {
      const int first = context_->end_of_composing_span_index() - CountSpans(result);
      if (first >= 0 && deps_.language_utils->IsTitleCase(context_->spans(first).text())) {
        text = deps_.language_utils->ToTitleCase(text);
      }
    }
    if (text != result.text()) original_texts_.emplace(text, result.text());

    const bool is_punctuation = result.kind() == DecodedCandidate::KIND_PUNCTUATION;
    if (!is_punctuation && span_->source() == TextSpan::USER_EDIT && span_->has_original_span() &&
        span_->original_span().text() == text) {
      continue;
    }
    DecodedCandidate* candidate = nullptr;
    if (typed_candidate_ != nullptr && text == input_->typed_text) {
      candidate = typed_candidate_;
    } else if (shortcut_candidate_ != nullptr && text == shortcut_candidate_->text()) {
      candidate = shortcut_candidate_;
    } else if (is_punctuation) {
      AddCopy(result, DecodedCandidate::KIND_PUNCTUATION);
      ++counted;
      continue;
    } else if (deps_.decoder->ShouldPredictPunctuation(text)) {
      if (!deps_.experiment_params->enable_punctuation_prediction()) continue;
      AddCopy(result, DecodedCandidate::KIND_PUNCTUATION)
          ->set_origin(DecodedCandidate::ORIGIN_OUTSIDE);
      ++counted;
      continue;
    } else {
      candidate = AddResult(result, text);
    }
    if (candidate == nullptr) continue;
    if (counts) ++counted;
    if (first_result_candidate_ == nullptr) first_result_candidate_ = candidate;
    if (candidate->matches_typed_text() && candidate->score() != 0 &&
        (reference_ == nullptr || reference_->score() == 0)) {
      reference_ = candidate;
    }
    ConsiderForCorrection(result, text, candidate);
  }
}

DecodedCandidate* DecoderResultsResponseUpdater::AddResult(const DecodedCandidate& result,
                                                           const std::string& text) {
  if (deps_.decoder_utils->IsBlacklistedCandidate(result)) {
    ReportBlacklisted(result.text());
    return nullptr;
  }
  const int sources = deps_.decoder_utils->GetVocabularySources(result.text());
  const auto is_reading_part = [](const DecodedCandidate& candidate) {
    return candidate.kind() == DecodedCandidate::KIND_READING_PART;
  };
  for (DecodedCandidate& candidate : *span_->mutable_candidates()) {
    if (candidate.text() != text || is_reading_part(candidate) != is_reading_part(result)) continue;
    candidate.set_lm_mask(candidate.lm_mask() | sources);
    return nullptr;
  }
  DecodedCandidate* candidate = AddCopy(result, result.kind());
  if (!ReplaceCandidateText(text, candidate)) {
    LOG(ERROR) << "normalization length difference in multi-word candidate:" << text.size()
               << " vs. " << result.text().size();
  }
  candidate->set_lm_mask(sources);
  SetKind(result, candidate);
  return candidate;
}

void DecoderResultsResponseUpdater::SetKind(const DecodedCandidate& result,
                                            DecodedCandidate* candidate) const {
  const LanguageUtilsInterface& language_utils = *deps_.language_utils;
  const std::string& text = result.text();
  const bool is_partial = result.partial_selection_length() > 0;
  const bool continues_partial = IsComposingPartialSelection(*context_);
  if (params_->keyboard_mode() == Params::KEYBOARD_MODE_TRANSLITERATION &&
      (is_partial || continues_partial)) {
    candidate->set_capitalized_input_text(
        ApplyContextCasing(language_utils, result.input_text(), *context_,
                           deps_.decoding_context->caps_mode(), /*keep_case=*/false));
    candidate->set_kind(DecodedCandidate::KIND_TRANSLITERATED_PART);
  } else if (is_partial && result.kind() != DecodedCandidate::KIND_READING_PART) {
    candidate->set_kind(DecodedCandidate::KIND_PARTIAL_SELECTION);
  }

  if (result.ends_with_word_piece() && !result.is_multi_word()) {
    candidate->set_kind(DecodedCandidate::KIND_UNFINISHED_WORD);
  } else if (TextStartsWithEmoji(text)) {
    candidate->set_kind(DecodedCandidate::KIND_EMOJI);
  } else if (language_utils.MixesDigitsAndLetters(text)) {
    candidate->set_kind(DecodedCandidate::KIND_WITH_DIGITS);
  } else if (language_utils.IsDigitString(text)) {
    candidate->set_kind(DecodedCandidate::KIND_NUMBER);
  } else if (continues_partial) {
    return;
  } else if (IsMultiWordCandidate(*candidate)) {
    candidate->set_kind(DecodedCandidate::KIND_SEVERAL_SPANS);
  } else if (HasMultiSpanGroup(*candidate)) {
    candidate->set_kind(DecodedCandidate::KIND_JOINED_SPANS);
  } else if (!result.is_multi_word()) {
    return;
  } else if (params_->inline_multi_word_suggestions() && !is_gesture_) {
    candidate->set_kind(DecodedCandidate::KIND_INLINE_PHRASE);
  } else if (result.ends_with_word_piece()) {
    candidate->set_kind(DecodedCandidate::KIND_UNFINISHED_WORD);
  }
}

// Only the first result that is not the typed text itself may correct it.
void DecoderResultsResponseUpdater::ConsiderForCorrection(const DecodedCandidate& result,
                                                          const std::string& text,
                                                          DecodedCandidate* candidate) {
  const auto refuse = [&text](std::string_view reason) {
    VLOG(2) << "No correction to " << text << ": " << reason;
  };
  const bool transliterates = params_->keyboard_mode() == Params::KEYBOARD_MODE_TRANSLITERATION;
  if (correction_decided_ || span_->source() == TextSpan::USER_EDIT ||
      span_->touch_data().touch_points().empty() ||
      (transliterates && !IsComposingPartialSelection(*context_))) {
    return;
  }
  if (text == input_->typed_text) {
    typed_text_seen_ = true;
    return;
  }
  // What stands for the beginning alone would leave the rest behind.
  if (!transliterates && result.partial_selection_length() > 0) return;
  correction_decided_ = true;
  if (!params_->auto_correction()) return refuse("the host has switched corrections off");
  if (!IsEligible(result, text)) return refuse("not in place of this text");
  candidate->set_autocorrect_eligible(true);
  if (typed_text_seen_) return refuse("the typed text is likelier");
  if (!input_->may_autocorrect) return refuse("the decoder is against it");
  // What is left of a transliteration is replaced when it was read as it was typed.
  if (transliterates && (&result != &(*results_)[top_result_] ||
                         (!result.input_text().empty() && result.input_text() != span_->text()))) {
    return;
  }
  correction_ = candidate;
}

bool DecoderResultsResponseUpdater::IsEligible(const DecodedCandidate& result,
                                               std::string_view text) const {
  const LanguageUtilsInterface& language_utils = *deps_.language_utils;
  if (shortcut_candidate_ != nullptr || input_->typed_text == "www" || result.no_autocorrect() ||
      (language_utils.IsMixedToken(text) && !TextSpanContainsPeriod(*span_))) {
    return false;
  }
  // "stone" is a word, and needs no ending.
  if (result.ends_with_word_piece() &&
      (IsWordOfLanguage(input_->typed_text) ||
       IsWordOfLanguage(language_utils.ToLowerCase(input_->typed_text)))) {
    return false;
  }
  // The user deleted this very word to type something else.
  const TextSpan* const deleted =
      span_->has_deleted_span()
          ? &span_->deleted_span()
          : GetDeletedSpanBefore(*context_, LastComposingSpanIndex(*context_));
  if (deleted != nullptr &&
      language_utils.ToLowerCase(text) == language_utils.ToLowerCase(deleted->text())) {
    return false;
  }
  return result.skip_autocorrect_validation() ||
         AcceptsCasing(language_utils, *deps_.decoding_context, input_->typed_text, text,
                       span_->starts_sentence());
}

// What goes after the results

// The end of a gesture takes the first candidate. So its best word stands there, then what the
// decoder read, then everything else, unless the user wants his shortcut at once.
void DecoderResultsResponseUpdater::OrderGestureCandidates() {
  if (first_result_candidate_ == nullptr) return;
  MoveTo(0, first_result_candidate_, span_);
  if (input_->typed_text.empty()) {
    const std::string text =
        ApplyContextCasing(*deps_.language_utils, (*results_)[top_result_].input_text(), *context_,
                           deps_.decoding_context->caps_mode(), /*keep_case=*/false);
    if (!text.empty() && NumWanted() > 1 && FindByText(text, span_) == nullptr) {
      const int sources = deps_.decoder_utils->GetVocabularySources(text);
      DecodedCandidate* candidate = AddCandidate(text, DecodedCandidate::KIND_TYPED_TEXT, sources);
      candidate->set_is_new_word(IsNewWord(text, sources));
      MoveTo(1, candidate, span_);
    }
  }
  if (shortcut_leads_) MoveTo(0, shortcut_candidate_, span_);
}

void DecoderResultsResponseUpdater::OrderTapCandidates() {
  if (shortcut_candidate_ == nullptr) return;
  if (shortcut_leads_ && span_->candidates_size() >= 2) {
    span_->mutable_candidates()->SwapElements(0, 1);
  } else if (params_->keyboard_mode() == Params::KEYBOARD_MODE_TRANSLITERATION) {
    span_->mutable_candidates(0)->set_is_autocorrection(true);
  }
}

// Who presses shift within a sentence writes a name, perhaps a new one. Another name may be meant,
// but hardly a word that is never written with a capital.
bool DecoderResultsResponseUpdater::IsNameMeant() const {
  const LanguageUtilsInterface& language_utils = *deps_.language_utils;
  const std::string& typed = input_->typed_text;
  const bool has_own_capital =
      language_utils.IsTitleCase(typed) &&
      (!span_->starts_sentence() || IsBehindTitle(*context_, LastComposingSpanIndex(*context_))) &&
      deps_.decoding_context->caps_mode() != Params::CAPS_MODE_WORDS &&
      !correction_->skip_autocorrect_validation();  // the shift key was hit for a letter
  if (!has_own_capital || is_gesture_ || reference_ == nullptr || typed.find(' ') != typed.npos) {
    return false;
  }
  if (correction_->ends_with_word_piece()) return true;  // "Jasmin" is no hasty "Jasmine"

  const std::string& text = correction_->text();
  const size_t space = text.find(' ');
  const std::string word = language_utils.ToLowerCase(text.substr(0, space));
  if (!IsWordOfLanguage(word) || IsWordOfLanguage(language_utils.ToTitleCase(word))) return false;
  return space != text.npos || correction_->score() < reference_->score() + MarginOverName(text);
}

void DecoderResultsResponseUpdater::MarkAutocorrection() {
  if (correction_ == nullptr) return;
  if (IsNameMeant()) {
    VLOG(2) << "No correction to " << correction_->text() << ": a name is meant";
    return;
  }
  const std::optional<AutocorrectionOptions> options = deps_.decoder->GetActiveDecoderOptions();
  const bool accepted =
      options ? MeetsAutocorrectionCriteria(*options, correction_, reference_)
              : MeetsAutocorrectionLengthRule(*deps_.experiment_params, *correction_, reference_);
  if (accepted) {
    correction_->set_is_autocorrection(true);
  } else {
    VLOG(2) << "No correction to " << correction_->text() << ": it is too little better";
  }
}

void DecoderResultsResponseUpdater::RecordInstrumentation() {
  if (results_->empty() || !request_.record_instrumentation() || span_->not_decodable()) return;
  DecoderCallInstrumentation* call = span_->mutable_instrumentation()->add_decoder_calls();
  if (span_->touch_data().touch_points().empty()) {
    call->set_composing_text(input_->typed_text);
  } else {
    *call->mutable_touch_data() = span_->touch_data();
  }
  call->set_left_context(context_text_);
  *call->mutable_candidates() = span_->candidates();
  call->set_is_prediction(span_->source() == TextSpan::PREDICTION);
}

// Each candidate learns what each type of model that knows it thinks of it in this place.
void DecoderResultsResponseUpdater::ScoreByLanguageModels() {
  struct Target {
    DecodedCandidate* candidate;
    std::vector<int> entries;  // of `lm_type_scores`, one for each model that is asked
  };
  std::vector<Target> targets;
  std::vector<LmScoreRequest> requests;
  std::vector<std::optional<std::vector<std::string>>> models_by_type(32);
  for (DecodedCandidate& candidate : *span_->mutable_candidates()) {
    Target target = {&candidate, {}};
    LmScoreRequest request;
    int entry = 0;
    for (int type = 0; type < 32; ++type) {
      if ((static_cast<uint32_t>(candidate.lm_mask()) >> type & 1) == 0) continue;
      auto& models = models_by_type[type];
      if (!models) models = deps_.decoder_utils->GetLanguageModelsForSource(type);
      request.lm_names.insert(request.lm_names.end(), models->begin(), models->end());
      target.entries.insert(target.entries.end(), models->size(), entry++);
    }
    candidate.mutable_lm_type_scores()->Resize(entry, -std::numeric_limits<float>::infinity());
    if (request.lm_names.empty()) continue;
    const auto original = original_texts_.find(candidate.text());
    request.text = original == original_texts_.end() ? candidate.text() : original->second;
    targets.push_back(std::move(target));
    requests.push_back(std::move(request));
  }
  if (requests.empty()) return;

  const LmScores scores = deps_.decoder_utils->ScoreWithLanguageModels(context_text_, requests);
  if (scores.size() < requests.size()) return;
  for (size_t i = 0; i < targets.size(); ++i) {
    auto* best = targets[i].candidate->mutable_lm_type_scores();
    for (size_t k = 0; k < std::min(scores[i].size(), targets[i].entries.size()); ++k) {
      float* const entry = best->Mutable(targets[i].entries[k]);
      *entry = std::max(*entry, scores[i][k]);
    }
  }
}

}  // namespace decoder
}  // namespace keyboard
