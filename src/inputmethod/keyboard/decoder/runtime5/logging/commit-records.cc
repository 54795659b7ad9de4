/*
 * Turns text spans into the fields of usage-log records. A span links back through original_span
 * to what stood there before, and the helpers follow that chain to find what was typed, which
 * suggestions were offered and which word was replaced. Typed words, picked suggestions,
 * autocorrections and user edits each have their own entry point, and all four also fill a word
 * commit through FillWordCommitMetadata. FillBackspaceMetadata stands apart and fills just the
 * message it is given. The candidate lists rely on a shared convention: a CandidateMetadata counts
 * as taken once its word count is set.
 */
#include "inputmethod/keyboard/decoder/runtime5/logging/commit-records.h"

#include <algorithm>
#include <utility>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/base/key-neighbourhood.h"
#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-interface.h"
#include "inputmethod/keyboard/decoder/runtime5/logging/key-corrections.h"
#include "inputmethod/keyboard/logging/usage-log.pb.h"

namespace keyboard {
namespace decoder {
namespace {

using google::protobuf::RepeatedPtrField;
using wireless_android_brev_dunmerk::AutocorrectMetadata;
using wireless_android_brev_dunmerk::BackspaceMetadata;
using wireless_android_brev_dunmerk::CandidateMetadata;
using wireless_android_brev_dunmerk::KeyboardSuggestionMetadata;
using wireless_android_brev_dunmerk::TalvexKeyboard;
using wireless_android_brev_dunmerk::UserEditMetadata;
using wireless_android_brev_dunmerk::WordCommitMetadata;

// Limits how many candidates are copied into a record, so that long decoder lists don't swell the
// log.
constexpr int kMaxCandidates = 5;
// Tells a text that is not among the candidates from a candidate whose mask is 0.
constexpr int kUnknownLmMask = -1;

constexpr float kMinSimilarity = 0.7f;
constexpr SimilarityCosts kSimilarityCosts = {1.0f, 1.0f, 1.0f, 0.3f, 1.0f};

// For these sources the candidates and key corrections are read from the original span, which
// holds what was typed. PREDICTION is not among them, so such a span is read for its own.
bool IsPickedOrCorrected(const TextSpan& span) {
  return span.source() == TextSpan::SUGGESTION || span.source() == TextSpan::AUTO_CORRECTION;
}

bool IsPicked(const TextSpan& span) {
  return span.source() == TextSpan::SUGGESTION || span.source() == TextSpan::PREDICTION ||
         span.source() == TextSpan::PUNCTUATION_SUGGESTION;
}

// Among which the text of the span was chosen.
const RepeatedPtrField<DecodedCandidate>& CandidatesForSpan(const TextSpan& span) {
  // Without an original, even a picked span falls back to its own candidates.
  return IsPickedOrCorrected(span) && span.has_original_span() ? span.original_span().candidates()
                                                               : span.candidates();
}

// Returns a pointer into the list, not a copy: ClassifyUserEdit compares its address with that of
// a list element. With duplicates the first match wins.
const DecodedCandidate* FindText(const RepeatedPtrField<DecodedCandidate>& candidates,
                                 const std::string& text) {
  const auto found = std::find_if(candidates.begin(), candidates.end(),
                                  [&](const DecodedCandidate& c) { return c.text() == text; });
  return found != candidates.end() ? &*found : nullptr;
}

int LmMaskOfSpanText(const TextSpan& span) {
  const DecodedCandidate* const candidate = FindText(CandidatesForSpan(span), span.text());
  return candidate != nullptr ? candidate->lm_mask() : kUnknownLmMask;
}

// An unset protobuf submessage reads as an empty default message, never as null. The loops over
// the chain need this null to come to an end.
const TextSpan* Original(const TextSpan& span) {
  return span.has_original_span() ? &span.original_span() : nullptr;
}

// The span itself or the earliest of its originals that was offered suggestions; null for none.
const TextSpan* FindSpanWithSuggestions(const TextSpan& span) {
  const TextSpan* earliest = nullptr;
  for (const TextSpan* at = &span; at != nullptr; at = Original(*at)) {
    // No early exit: each further hit lies further back in the chain, and the last one is the
    // earliest.
    if (at->offered_candidates_size() > 0) earliest = at;
  }
  return earliest;
}

// The latest of the span's originals that was a word of its own; null for none.
const TextSpan* FindEarlierWord(const TextSpan& span) {
  // Starts at the original, so the span itself is never the answer, even if it has a segment id.
  const TextSpan* at = Original(span);
  while (at != nullptr && at->segment_id() == 0) at = Original(*at);
  return at;
}

// The user came back to a word that was the first candidate before, though not a correction.
bool MatchesEarlierFirstCandidate(const TextSpan& span) {
  if (span.text().empty() || span.source() == TextSpan::AUTO_CORRECTION ||
      span.source() == TextSpan::SEGMENTATION) {
    return false;
  }
  for (const TextSpan* at = Original(span); at != nullptr; at = Original(*at)) {
    // An original with the same text is no earlier state to come back from. If the original was
    // "cat" with "car" as its first candidate, and the span now says "car", the next check
    // matches.
    if (at->candidates().empty() || at->text() == span.text()) continue;
    const DecodedCandidate& first = at->candidates(0);
    if (!first.is_autocorrection() && first.text() == span.text()) return true;
  }
  return false;
}

// If a picked span has no original, the count comes from the empty default message.
int KeyCorrectedCount(const TextSpan& span) {
  return IsPickedOrCorrected(span) ? span.original_span().key_corrected_count()
                                   : span.key_corrected_count();
}

// The user typed or picked a word that no model knew.
bool IsNewWord(const TextSpan& span, const TextSpan& earlier) {
  if (span.source() != TextSpan::SUGGESTION && span.source() != TextSpan::USER_EDIT) return false;
  if (!earlier.has_typed_text_candidate() && earlier.candidates().empty()) return false;
  // Prefers the explicit typed text over the head of the candidate list.
  const DecodedCandidate& typed =
      earlier.has_typed_text_candidate() ? earlier.typed_text_candidate() : earlier.candidates(0);
  // The first candidate may be something other than what was typed, so its flag counts only if its
  // text is that of the earlier span.
  return typed.text() == earlier.text() && typed.is_new_word();
}

// Where the word stood among the suggestions.
void FillSuggestionPosition(const TextSpan& span, TalvexKeyboard* record) {
  // The list may belong to an original rather than to the span, since the word can have been
  // offered before it was committed.
  const TextSpan* const offered = FindSpanWithSuggestions(span);
  if (span.text().empty() || offered == nullptr) return;
  for (int i = 0; i < offered->offered_candidates_size(); ++i) {
    const DecodedCandidate& candidate = offered->offered_candidates(i);
    if (candidate.text() != span.text()) continue;
    // The message is created on a match only, so a record without it means that the word wasn't
    // offered, while position 0 means the first place. With "the" and "then" on offer, "then" gets
    // position 1.
    KeyboardSuggestionMetadata* const position = record->mutable_suggestion_position();
    position->set_position(i);
    position->mutable_selected_candidate()->set_lm_mask(candidate.lm_mask());
  }
}

// Tries the closest relation first: the same letters in another case, then a candidate of the
// reference, then mere similarity. "Paris" for "paris" is SAME_TEXT even if "Paris" was also a
// candidate.
UserEditMetadata::EditKind ClassifyUserEdit(const TextSpan& span, const TextSpan& reference,
                                            const LanguageUtilsInterface& utils,
                                            const KeyNeighbourhood& keys) {
  const std::string text = utils.ToLowerCase(span.text());
  const std::string reference_text = utils.ToLowerCase(reference.text());
  if (text == reference_text) return UserEditMetadata::SAME_TEXT;
  const auto& candidates = CandidatesForSpan(reference);
  // The candidate lookup keeps the case of the span, unlike the comparisons before and after it.
  if (const DecodedCandidate* const candidate = FindText(candidates, span.text())) {
    if (candidate->kind() == DecodedCandidate::KIND_TYPED_TEXT) return UserEditMetadata::TYPED_TEXT;
    // The typed text itself doesn't count.
    const int first = candidates[0].kind() == DecodedCandidate::KIND_TYPED_TEXT ? 1 : 0;
    // With the candidates "teh" (typed), "the" and "ten", `first` is 1, so "the" is
    // FIRST_CANDIDATE and "ten" OTHER_CANDIDATE. Index 1 exists here, because the match is not
    // typed text while element 0 is.
    return candidate == &candidates[first] ? UserEditMetadata::FIRST_CANDIDATE
                                           : UserEditMetadata::OTHER_CANDIDATE;
  }
  return IsKeyboardAwareSimilar(text, reference_text, keys, kMinSimilarity, kSimilarityCosts)
             ? UserEditMetadata::SIMILAR_TEXT
             : UserEditMetadata::NONE;
}

// Points into a span of the caller and owns nothing, so it must not outlive that span.
struct Reference {
  const TextSpan* span;
  bool is_deleted;  // it stood in the place of the word, and is no original of it
};

// The word that the user changed; null for none.
Reference FindReference(const TextSpan& span, const TextSpan* deleted) {
  // A deleted span recorded in the span itself goes before the one handed in by the caller, and
  // both go before the chain of originals.
  if (span.has_deleted_span()) return {&span.deleted_span(), true};
  if (deleted != nullptr) return {deleted, true};
  // A correction changes what was typed, not a word.
  if (span.source() == TextSpan::AUTO_CORRECTION) return {nullptr, false};
  // Looks back one step, or two for a suggestion, and not down the whole chain as FindEarlierWord
  // does. If a suggestion replaced typed text with segment id 0, whose own original has id 7, that
  // original is the reference.
  const TextSpan* original = Original(span);
  // A suggestion replaces what was typed, and that may have replaced a word.
  if (original != nullptr && original->segment_id() == 0 && span.source() == TextSpan::SUGGESTION) {
    original = Original(*original);
  }
  // Segment id 0 marks text that was no word of its own, so there is nothing the user can be said
  // to have changed.
  return {original != nullptr && original->segment_id() != 0 ? original : nullptr, false};
}

}  // namespace

CandidateMetadata CommitRecords::MakeCandidateMetadata(const DecodedCandidate& candidate) const {
  CandidateMetadata metadata;
  metadata.set_lm_mask(candidate.lm_mask());
  *metadata.mutable_lm_type_scores() = candidate.lm_type_scores();
  metadata.set_spatial_score(candidate.spatial_score());
  metadata.set_kind(candidate.kind());
  // Must be set for each candidate, even if the count is 0: AddCandidateMetadata and
  // FillCorrectedCandidates take a message with a word count for one already filled.
  metadata.set_word_count(utils_->CountWords(candidate.text()));
  // Copied only if present, so the log can tell missing bits from bits that are 0.
  if (candidate.has_score_adjustment_bits()) {
    metadata.set_score_adjustment_bits(candidate.score_adjustment_bits());
  }
  if (candidate.extends_typed_text()) metadata.set_extends_typed_text(true);
  return metadata;
}

// The first candidate with the text becomes the selected one.
void CommitRecords::AddCandidateMetadata(const std::string& text, const DecodedCandidate& candidate,
                                         CandidateList* others, CandidateMetadata* selected) const {
  // Decided before anything is written, because the copy itself sets the word count. For the text
  // "the" and the candidates "teh", "the", "the", the second becomes the selected one and the
  // other two go to `others`. The conditional runs Add() only for those, so no empty entries
  // arise.
  const bool is_selected = !selected->has_word_count() && candidate.text() == text;
  (is_selected ? *selected : *others->Add()) = MakeCandidateMetadata(candidate);
}

// The fields about the commit come from the span, those about typing from the span that was typed:
// the span itself for plain input, its original for a pick or a correction. A pick without an
// original, such as a prediction that followed no typing, gets no typing fields at all. The echoed
// values reach the log only for a picked span.
void CommitRecords::FillWordCommitMetadata(const TextSpan& span, bool unblacklisted,
                                           EchoedValues echoed, WordCommitMetadata* commit) const {
  commit->set_blacklisted_candidate_dropped(span.blacklisted_candidate_dropped());
  commit->set_length(TextSpanCharLength(span));
  commit->set_source(span.source());
  commit->set_matches_earlier_first_candidate(MatchesEarlierFirstCandidate(span));
  commit->set_is_segmentation(span.source() == TextSpan::SEGMENTATION);
  commit->set_is_voice(span.source() == TextSpan::VOICE_IME);
  if (span.source() == TextSpan::VOICE_IME && span.has_voice_info()) {
    commit->set_voice_word_count(span.voice_info().word_count());
  }
  commit->set_unblacklisted(unblacklisted);
  // Without an earlier word both fields stay unset.
  if (const TextSpan* const earlier = FindEarlierWord(span)) {
    commit->set_earlier_source(earlier->source());
    if (IsNewWord(span, *earlier)) commit->set_is_new_word(true);
  }
  if (!IsPicked(span) && span.source() != TextSpan::AUTO_CORRECTION) {
    DescribeTypedSpan(span, span.text(), commit);
  } else if (span.has_original_span()) {
    // The original supplies the candidates, but the span's text chooses among them. If "teh" was
    // corrected to "the", the typing fields describe "teh" and the selected candidate is "the".
    const TextSpan& original = span.original_span();
    DescribeTypedSpan(original, span.text(), commit);
    FillKeyCorrectionsFromText(original.touch_data(), span.text(), *keys_,
                               commit->mutable_text_key_corrections());
  }
  // DescribeTypedSpan must have run before this. It leaves the selected candidate unset if the
  // typed span had no candidates, and then there is nothing to attach the values to.
  if (IsPicked(span) && commit->has_selected_candidate()) {
    commit->mutable_selected_candidate()->set_echoed_value_1(echoed.value_1);
    commit->mutable_selected_candidate()->set_echoed_value_2(echoed.value_2);
  }
}

// `text` is what was chosen among the candidates of the typed span.
void CommitRecords::DescribeTypedSpan(const TextSpan& typed, const std::string& text,
                                      WordCommitMetadata* commit) const {
  // Where there is a transliteration, its size is logged in place of the span's own length.
  commit->set_typed_length(typed.has_transliteration()
                               ? static_cast<int>(typed.transliteration().size())
                               : TextSpanCharLength(typed));
  commit->set_edited(typed.edited());
  commit->set_key_corrected_count(typed.key_corrected_count());
  commit->set_is_gesture(typed.source() == TextSpan::GESTURE);
  FillKeyCorrections(typed, *keys_, commit->mutable_key_corrections());
  // Returns before the mutable accessors below, since calling them would create the messages that
  // the caller tests for.
  if (typed.candidates().empty()) {
    VLOG(2) << "span.candidates is empty";
    return;
  }
  CandidateMetadata* const selected = commit->mutable_selected_candidate();
  CandidateList* const others = commit->mutable_other_candidates();
  int left = kMaxCandidates;
  // The typed text goes first and uses up one of the five places. With seven candidates besides
  // it, min(4, 7) leaves four of them; without it, five are copied.
  if (typed.has_typed_text_candidate()) {
    AddCandidateMetadata(text, typed.typed_text_candidate(), others, selected);
    --left;
  }
  // Keeps the loop within a list shorter than the places left.
  left = std::min(left, typed.candidates_size());
  for (int i = 0; i < left; ++i) AddCandidateMetadata(text, typed.candidates(i), others, selected);
}

// Dictated words carry the locale of the recognizer's result, others the language found through
// the index in the span. An empty language writes nothing, so the record doesn't get an empty
// message.
void CommitRecords::FillLanguage(const TextSpan& span, TalvexKeyboard* record) const {
  std::string language = span.source() == TextSpan::VOICE_IME
                             ? span.voice_info().locale()
                             : utils_->GetLanguageCodeForIndex(span.locale_id());
  if (!language.empty())
    record->mutable_word_language_metadata()->set_language(std::move(language));
}

void CommitRecords::FillUserEditMetadata(const TextSpan& span, const TextSpan& reference,
                                         bool from_deleted, TalvexKeyboard* record) const {
  // Gestures and picked suggestions are not letter-by-letter typing that the user then changed, so
  // they yield no edit. Identical texts are dropped here too, which leaves SAME_TEXT for words
  // that differ only in case.
  if (span.source() == TextSpan::GESTURE || reference.source() == TextSpan::GESTURE ||
      reference.source() == TextSpan::SUGGESTION || span.text().empty() ||
      reference.text().empty() || span.text() == reference.text()) {
    return;
  }
  const UserEditMetadata::EditKind kind = ClassifyUserEdit(span, reference, *utils_, *keys_);
  // Checked before the message is created, so an unrelated word leaves no trace in the record.
  if (kind == UserEditMetadata::NONE) return;
  UserEditMetadata* const edit = record->mutable_user_edit_metadata();
  edit->set_edit_kind(kind);
  // Either mask is kUnknownLmMask if the text is not among its span's candidates. For a reference
  // that was corrected or picked, the candidates of its original are searched.
  edit->set_lm_mask(LmMaskOfSpanText(span));
  edit->set_reference_lm_mask(LmMaskOfSpanText(reference));
  edit->set_from_reference(from_deleted);
  edit->set_reference_kind(reference.source() == TextSpan::UNKNOWN ? UserEditMetadata::UNKNOWN
                           : reference.source() == TextSpan::AUTO_CORRECTION
                               ? UserEditMetadata::AUTO_CORRECTION
                               : UserEditMetadata::OTHER);
}

// `deleted` may be null. The record stays as it is when edit logging is off or no replaced word is
// found.
void CommitRecords::FillReplacedWord(const TextSpan& span, const TextSpan* deleted,
                                     TalvexKeyboard* record) const {
  if (!logs_user_edits_) return;
  const Reference reference = FindReference(span, deleted);
  if (reference.span == nullptr) return;
  FillUserEditMetadata(span, *reference.span, reference.is_deleted, record);
}

void CommitRecords::FillTypedCommitRecord(const TextSpan& span, bool unblacklisted,
                                          const TextSpan* deleted, TalvexKeyboard* record) const {
  // A segmentation commit gets no position, even if its text was once on offer.
  if (span.source() != TextSpan::SEGMENTATION) FillSuggestionPosition(span, record);
  FillLanguage(span, record);
  FillVoiceMetadata(span, record);
  FillReplacedWord(span, deleted, record);
  // The empty echoed values are never read for a span that wasn't picked.
  FillWordCommitMetadata(span, unblacklisted, {}, record->mutable_word_commit());
}

// The same pick is described twice, in `suggestion_commit` and in `word_commit`, and the echoed
// values go to both.
void CommitRecords::FillSuggestionCommitRecord(const TextSpan& span, EchoedValues echoed,
                                               const TextSpan* deleted,
                                               TalvexKeyboard* record) const {
  FillSuggestionPosition(span, record);
  FillLanguage(span, record);
  FillReplacedWord(span, deleted, record);
  FillSuggestionMetadata(span, echoed, record->mutable_suggestion_commit());
  FillWordCommitMetadata(span, /*unblacklisted=*/false, echoed, record->mutable_word_commit());
}

void CommitRecords::FillSuggestionMetadata(const TextSpan& span, EchoedValues echoed,
                                           KeyboardSuggestionMetadata* suggestion) const {
  // This is an empty default message if there is no original. The fields above the
  // has_original_span() check are written all the same, with its defaults.
  const TextSpan& original = span.original_span();
  suggestion->set_blacklisted_candidate_dropped(span.blacklisted_candidate_dropped());
  suggestion->set_length(TextSpanCharLength(span));
  // The caller's value is passed through unchecked against the list, whereas
  // FillSuggestionPosition searches the offered candidates for its own index.
  suggestion->set_position(echoed.value_1);
  suggestion->set_echoed_value_2(echoed.value_2);
  suggestion->set_matches_earlier_first_candidate(MatchesEarlierFirstCandidate(span));
  FillKeyCorrections(original, *keys_, suggestion->mutable_key_corrections());
  FillKeyCorrectionsFromText(original.touch_data(), span.text(), *keys_,
                             suggestion->mutable_text_key_corrections());
  suggestion->set_edited(original.edited());
  suggestion->set_key_corrected_count(KeyCorrectedCount(span));
  const TextSpan* const offered = FindSpanWithSuggestions(span);
  // The mode is taken from the earliest span with suggestions, the same one that
  // FillSuggestionPosition searches.
  if (offered != nullptr && offered->has_suggestion_mode()) {
    suggestion->set_suggestion_mode(offered->suggestion_mode());
  }
  if (!span.has_original_span()) return;
  suggestion->set_original_source(original.source());
  suggestion->set_original_length(TextSpanCharLength(original));
  // Unlike DescribeTypedSpan, this doesn't look at the separate typed-text candidate, so all five
  // places go to the list.
  const int candidates = std::min(original.candidates_size(), kMaxCandidates);
  for (int i = 0; i < candidates; ++i) {
    AddCandidateMetadata(span.text(), original.candidates(i),
                         suggestion->mutable_other_candidates(),
                         suggestion->mutable_selected_candidate());
  }
}

// Fills both the autocorrect metadata and a word commit. The length and flags come from the
// corrected span, while the original length and the key corrections come from what was typed.
void CommitRecords::FillAutocorrectionRecord(const TextSpan& span, const TextSpan* deleted,
                                             TalvexKeyboard* record) const {
  FillSuggestionPosition(span, record);
  FillLanguage(span, record);
  FillReplacedWord(span, deleted, record);
  const TextSpan& original = span.original_span();
  AutocorrectMetadata* const autocorrect = record->mutable_autocorrect_metadata();
  autocorrect->set_length(TextSpanCharLength(span));
  autocorrect->set_bool_4(false);
  autocorrect->set_bool_11(false);
  autocorrect->set_original_length(TextSpanCharLength(original));
  autocorrect->set_blacklisted_candidate_dropped(span.blacklisted_candidate_dropped());
  autocorrect->set_edited(span.edited());
  autocorrect->set_key_corrected_count(span.key_corrected_count());
  FillKeyCorrections(original, *keys_, autocorrect->mutable_key_corrections());
  FillCorrectedCandidates(span, autocorrect);
  FillWordCommitMetadata(span, /*unblacklisted=*/false, {}, record->mutable_word_commit());
}

// The typed text, what it was corrected to, and the others.
void CommitRecords::FillCorrectedCandidates(const TextSpan& span,
                                            AutocorrectMetadata* autocorrect) const {
  const TextSpan& original = span.original_span();
  // Returns whether the candidate takes one of the limited places. The first one that equals the
  // original text fills the typed slot and returns false; the rest go to the corrected slot or the
  // others.
  const auto add = [&](const DecodedCandidate& candidate) {
    CandidateMetadata* const typed = autocorrect->mutable_typed_candidate();
    if (!typed->has_word_count() && candidate.text() == original.text()) {
      *typed = MakeCandidateMetadata(candidate);
      return false;
    }
    AddCandidateMetadata(span.text(), candidate, autocorrect->mutable_other_candidates(),
                         autocorrect->mutable_corrected_candidate());
    return true;
  };
  int count = 0;
  if (original.has_typed_text_candidate()) {
    // Must come before the loop, so that the explicit typed text gets the typed slot. Its place is
    // counted here because the result of `add` is not used.
    add(original.typed_text_candidate());
    count = 1;
  }
  // For "teh" corrected to "the", with "teh" as the typed text and "the" and "ten" in the list,
  // the count goes 1, 2, 3: "the" becomes the corrected candidate and "ten" one of the others.
  // Typed text first met in this list is not counted.
  for (const DecodedCandidate& candidate : original.candidates()) {
    if (count == kMaxCandidates) return;
    if (add(candidate)) ++count;
  }
}

// Logs two word commits, one for the new text and one for the word it replaced.
void CommitRecords::FillUserEditRecord(const TextSpan& span, bool unblacklisted,
                                       TalvexKeyboard* record) const {
  const TextSpan& original = span.original_span();
  FillSuggestionPosition(span, record);
  FillLanguage(span, record);
  // Voice data comes from the original: the edited span is no dictation itself, but it may change
  // a dictated word.
  FillVoiceMetadata(original, record);
  FillWordCommitMetadata(span, unblacklisted, {}, record->mutable_word_commit());
  // The original is the reference here without a search, so FillReplacedWord and its check of the
  // switch are bypassed. If there is no original, its empty text ends the call early.
  if (logs_user_edits_) FillUserEditMetadata(span, original, /*from_deleted=*/false, record);
  FillWordCommitMetadata(original, /*unblacklisted=*/false, {},
                         record->mutable_replaced_word_commit());
}

void CommitRecords::FillBackspaceMetadata(const TextSpan& span,
                                          BackspaceMetadata* backspace) const {
  backspace->set_length(TextSpanCharLength(span));
  backspace->set_source(span.source());
  backspace->set_is_gesture(span.source() == TextSpan::GESTURE);
  backspace->set_key_corrected_count(KeyCorrectedCount(span));
  // As in DescribeTypedSpan, a span without candidates gets no candidate data, even if it has a
  // typed-text candidate.
  if (span.candidates().empty()) return;
  // The typed-text candidate is preferred to an entry of the same text in the list. If neither
  // matches the span, the candidate stays unset.
  const bool is_typed_text =
      span.has_typed_text_candidate() && span.typed_text_candidate().text() == span.text();
  const DecodedCandidate* const candidate =
      is_typed_text ? &span.typed_text_candidate() : FindText(span.candidates(), span.text());
  if (candidate != nullptr) *backspace->mutable_candidate() = MakeCandidateMetadata(*candidate);
}

void CommitRecords::FillVoiceMetadata(const TextSpan& span, TalvexKeyboard* record) {
  // Missing voice info reads as an empty locale, so this covers both cases and no empty message is
  // created.
  if (span.source() != TextSpan::VOICE_IME || span.voice_info().locale().empty()) return;
  record->mutable_voice_metadata()->set_language(span.voice_info().locale());
}

}  // namespace decoder
}  // namespace keyboard
