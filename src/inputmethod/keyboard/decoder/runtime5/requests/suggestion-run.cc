/*
 * Finds what to offer for the last composing span during one request and hands it to the updater.
 * Decode picks one source for results_: a period rule, the touch points, the text or keys taken
 * literally, or next words; FindMore goes on from an earlier decode instead. FilterResults may
 * then write the best transliteration into the context, so it has to run before UpdateCandidates,
 * which passes results_, composing_text_, next_keys_ and may_autocorrect_ on. Since decoder calls
 * can move the start of the composing region, composing_text_ is read again after them, while
 * context_text_ stays as it was at construction.
 */
#include "inputmethod/keyboard/decoder/runtime5/requests/suggestion-run.h"

#include <algorithm>
#include <optional>
#include <set>
#include <utility>

#include "absl/strings/match.h"
#include "i18n/utf8/emoji.h"
#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/candidates/candidate-alignment.h"
#include "inputmethod/keyboard/decoder/runtime5/candidates/candidate-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-delegator.h"
#include "inputmethod/keyboard/decoder/runtime5/learning/blacklist-assembly.h"
#include "inputmethod/keyboard/decoder/runtime5/learning/user-history-learner.h"
#include "inputmethod/keyboard/decoder/runtime5/learning/vocabulary-store.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "inputmethod/keyboard/decoder/runtime5/reply/context-casing.h"
#include "inputmethod/keyboard/decoder/runtime5/streaming/android-decoder-interface.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/commit-transformer.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/segmentation-transformers.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/suggestion-transformer.h"
#include "inputmethod/keyboard/lm/base/constants.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

// Keys that end with this are not written as text by CommitTransliteration while only part of the
// span is selected.
constexpr char kZeroWidthSpace[] = "\u200b";
// With fewer results than this PredictNextWords asks a second time: 2 results lead to another
// query, 3 do not.
constexpr int kFewPredictions = 3;

// Keeps words one blank apart: "a" becomes "a ", while "a " and an empty text stay as they are.
void AddBlank(std::string* text) {
  if (!text->empty() && text->back() != ' ') text->push_back(' ');
}

// What the result makes of the last span alone: it can begin with earlier words, which are in the
// text already. Nothing when they cannot be told apart.
std::optional<std::string> TextForLastSpan(const DecodedCandidate& result,
                                           const InputContext& context) {
  // Goes backward, so that the first group it yields is the one at the end of the text.
  const CandidateAlignmentIterator last_group(result, AlignmentEntry::ALIGNMENT_END,
                                              CandidateAlignmentIterator::kBackward);
  if (last_group.done()) return result.text();
  // A group that covers several spans cannot be divided among them. CommitTransliteration then
  // falls back on the keys, and PutBestTransliterationFirst looks for another result.
  if (last_group.spans() > 1) return std::nullopt;
  // When the region starts at the last span, the whole text is for that span. Otherwise only the
  // last group is: for a region of "good" and "nigt" the result "good night", aligned word by
  // word, gives "night".
  const bool is_for_last_span =
      context.start_of_composing_span_index() == LastComposingSpanIndex(context);
  return is_for_last_span ? result.text() : std::string(last_group.text());
}

// The text before the span, for the language models. What is behind a sentence does not matter.
std::string ContextText(const LanguageUtilsInterface& language_utils, const InputContext& context,
                        int end, bool lower_case) {
  // The check of end keeps the index from becoming -1. A sentence that ends right before the span
  // reduces the whole context to the start marker.
  if (end > 0 && language_utils.EndsSentence(context.spans(end - 1)))
    return ::keyboard::lm::kSentenceStartText;
  std::string text;
  // For example, a first span "Hi" that starts a sentence, then " " and "you", give "<S> Hi you".
  // An empty span counts only if it starts a sentence, and then leaves just its marker.
  for (int i = 0; i < end; ++i) {
    const TextSpan& span = context.spans(i);
    if (!span.starts_sentence() && span.text().empty()) continue;
    // A span that is itself a blank gets none in front of it, or the words would end up two blanks
    // apart.
    if (span.text() != " ") AddBlank(&text);
    if (span.starts_sentence()) text += ::keyboard::lm::kSentenceStartText;
    if (span.text().empty()) continue;
    if (span.starts_sentence()) text += ' ';
    text += lower_case ? language_utils.ToLowerCase(span.text()) : span.text();
  }
  // The span at the end is read in any case, so end must be a valid index, not the number of
  // spans. If that span starts a sentence, "ok" becomes "ok <S>".
  if (context.spans(end).starts_sentence()) {
    AddBlank(&text);
    text += ::keyboard::lm::kSentenceStartText;
  }
  return text;
}

// Moves the first candidate that fulfils the condition to the front.
template <typename Condition>
void PutFirst(Candidates* candidates, Condition condition) {
  // The others keep their order: moving c to the front of a, b, c gives c, a, b. Without a match
  // nothing moves, so several calls in a row act as priorities, the last one being the strongest.
  const auto found = std::find_if(candidates->begin(), candidates->end(), condition);
  if (found != candidates->end()) std::rotate(candidates->begin(), found, found + 1);
}

}  // namespace

// The layout, parameters and shortcuts are held as shared pointers taken here, so they live as
// long as the run. Members are initialized in the order of their declaration: updater_ takes the
// address of utils_ and uses context_text_ and the shared pointers, so it must stay declared after
// them.
AndroidDecoderWrapper::SuggestionRun::SuggestionRun(AndroidDecoderWrapper* session,
                                                    const KeyboardDecoderRequest& request,
                                                    InputContext* context,
                                                    DecoderResponseMetadata* metadata)
    : parts_(session->parts_),
      request_(request),
      context_(context),
      layout_(session->layout_.Get()),
      experiment_params_(session->experiment_params_.Get()),
      shortcuts_(session->shortcuts_.Get()),
      emoji_shortcuts_(session->emoji_shortcuts_.Get()),
      utils_(session->MakeDecoderUtils()),
      context_text_(ContextText(*parts_.language_utils, *context,
                                context->start_of_composing_span_index(), /*lower_case=*/false)),
      updater_({parts_.decoder.get(), parts_.decoding_context.get(), experiment_params_.get(),
                parts_.language_utils.get(), &utils_, shortcuts_.get(), emoji_shortcuts_.get(),
                parts_.key_correction.get()},
               request, context_text_, context, metadata),
      composing_text_(JoinComposingTexts(*context)),
      results_(context->GetArena()) {}

TextSpan* AndroidDecoderWrapper::SuggestionRun::LastSpan() const {
  return context_->mutable_spans(LastComposingSpanIndex(*context_));
}

// The user types keys from which the decoder makes the text.
bool AndroidDecoderWrapper::SuggestionRun::IsTransliterating() const {
  return parts_.decoding_context->keyboard_mode() ==
         KeyboardRuntimeParams::KEYBOARD_MODE_TRANSLITERATION;
}

bool AndroidDecoderWrapper::SuggestionRun::HasTouchInsideKeyboard(const TextSpan& span) const {
  const TouchData& touches = span.touch_data();
  const KeyboardLayout& layout = layout_->message;
  if (!touches.is_gesture()) {
    // Dynamic keys are typed as text, and a finger that moved on a key chose something else.
    if (layout.dynamic_keys_size() > 0 && !experiment_params_->decode_taps_with_dynamic_keys()) {
      return false;
    }
    if (touches.touch_points_size() >= 2 && touches.touch_points(1).action() == ACTION_MOVE) {
      return false;
    }
  }
  // One point on the keyboard is enough, and the edges count: with a width of 100 both x = 0 and x
  // = 100 are inside. A span without touch points gives false, which sends Decode on to the
  // literal text.
  return std::any_of(touches.touch_points().begin(), touches.touch_points().end(),
                     [&](const TouchPoint& point) {
                       return point.x() >= 0 && point.x() <= layout.width() && point.y() >= 0 &&
                              point.y() <= layout.height();
                     });
}

void AndroidDecoderWrapper::SuggestionRun::Decode() {
  // The period rule goes before the flag, since it can clear the flag itself. It also answers true
  // when it has nothing to offer, which ends the decoding here.
  if (ExpandPeriodText() || LastSpan()->not_decodable()) return;
  if (HasTouchInsideKeyboard(*LastSpan())) return DecodeTouches();
  std::string literal;
  if (IsTransliterating()) literal = GetComposingLiteral(*context_);
  // No keys are known of a word that was there already: next words would take its place.
  if (literal.empty()) literal = composing_text_;
  if (literal.empty()) return PredictNextWords();
  DecodeLiteral(literal);
}

void AndroidDecoderWrapper::SuggestionRun::FindMore() {
  // Keys that are no text yet are a word, too: a next word would become their text.
  if (composing_text_.empty() && LastSpan()->transliteration().empty()) return PredictNextWords();
  // may_autocorrect_ keeps its initial false on this path; only FilterResults can still set it.
  parts_.decoder->UpdateStreamingState(request_.num_candidates(), context_, &results_);
  composing_text_ = JoinComposingTexts(*context_);
}

// An address or the like is no word: only its capitals may be wrong.
bool AndroidDecoderWrapper::SuggestionRun::ExpandPeriodText() {
  TextSpan* const span = LastSpan();
  if (!TextSpanContainsPeriod(*span) || span->source() != TextSpan::TAP) return false;
  const std::string lower_case = parts_.language_utils->ToLowerCase(span->text());
  const TextSpan& original = span->original_span();
  if (lower_case == span->text() || !absl::StartsWith(lower_case, original.text())) return true;
  span->set_not_decodable(false);
  results_.Add()->set_text(lower_case);
  DecodedCandidate* const with_capitals = results_.Add();
  with_capitals->set_text(span->text());
  AddScores(/*lm_score=*/-1, /*spatial_score=*/0, kCapitalsInAddress, with_capitals);
  // Each text starts with an empty original, so that case gets candidates as well, but they may
  // not correct the text by themselves.
  may_autocorrect_ = original.source() == TextSpan::TAP && !original.text().empty();
  return true;
}

void AndroidDecoderWrapper::SuggestionRun::DecodeTouches() {
  using AutoCommitResult = SegmentationTransformersInterface::AutoCommitResult;
  may_autocorrect_ = parts_.decoder->Decode(context_, &results_, &next_keys_);
  switch (parts_.segmentation->AutoCommit(*parts_.decoding_context, context_, &results_,
                                          &composing_text_)) {
    case AutoCommitResult::kNothing:
      break;
    // AutoCommit was given composing_text_ to write to, and this case leaves with what it put
    // there, without the reading at the end.
    case AutoCommitResult::kCommitted:
      changed_text_ = true;
      may_autocorrect_ = false;
      return;
    case AutoCommitResult::kCommittedDecodeAgain:
      changed_text_ = true;
      // These results were made before the commit. Without clearing, they could stay among those
      // of the second decode.
      results_.Clear();
      may_autocorrect_ = parts_.decoder->Decode(context_, &results_, &next_keys_);
      break;
  }
  composing_text_ = JoinComposingTexts(*context_);  // the decoder may have widened the region
}

void AndroidDecoderWrapper::SuggestionRun::DecodeLiteral(const std::string& literal) {
  may_autocorrect_ = parts_.decoder->DecodeLiteral(
      parts_.language_utils->ToLowerCase(literal), context_text_,
      IsLastComposingSpanGestureWithOriginal(*context_), request_.num_candidates(), &results_);
  // What is offered for the text of several spans takes the place of all.
  const int num_spans = ComposingSpans(*context_).size();
  // The composed text is compared before it is read again below. A literal that differs from it,
  // as transliterated keys can, keeps the alignment that the decoder gave; with a single span
  // there is nothing to spread.
  if (num_spans > 1 && !LastSpan()->text().empty() && literal == composing_text_) {
    for (DecodedCandidate& result : results_) {
      RebuildAlignment(&result);
      NormalizeSpanMarks(&result, num_spans);
    }
  }
  composing_text_ = JoinComposingTexts(*context_);
}

void AndroidDecoderWrapper::SuggestionRun::PredictNextWords() {
  // Comes before the early returns, so that the decoder learns of the space even when no words are
  // predicted.
  NoteTypedSpace();
  const SuggestionMode mode = context_->suggestion_mode();
  if ((mode == SUGGESTION_MODE_SENTENCE_START || mode == SUGGESTION_MODE_EMPTY_FIELD) &&
      !parts_.decoding_context->suggest_in_modes_3_and_4()) {
    return;
  }
  // Without predictions the user still gets punctuation, and may_autocorrect_ stays false.
  if (!parts_.decoding_context->user_pref_predictions()) {
    results_ = parts_.suggestion->GetPunctuationCandidates();
    return;
  }
  const bool without_phrases = IsLastComposingSpanGestureWithOriginal(*context_);
  // An empty literal asks the decoder for next words instead of a decoding.
  may_autocorrect_ = parts_.decoder->DecodeLiteral("", context_text_, without_phrases,
                                                   request_.num_candidates(), &results_);
  if (results_.size() < kFewPredictions) AddPredictionsForLowerCase(without_phrases);
  // Runs after both queries and so clears emoji from either. Their removal does not lead to
  // another query, as the results were counted before.
  if (!parts_.decoding_context->emoji_suggestions()) {
    EraseIf(&results_, [](const auto& result) { return TextStartsWithEmoji(result.text()); });
  }
}

// The decoder goes on from its last run: it must not miss the touch on the space bar.
void AndroidDecoderWrapper::SuggestionRun::NoteTypedSpace() {
  const int last = LastComposingSpanIndex(*context_);
  // At index 0 there is no span before this one. After "hello " the spans may be "hello", " " and
  // an empty one: last is 2, and the blank at 1 is the one looked at.
  if (last == 0 || context_->spans(last).starts_sentence()) return;
  const TextSpan& before = context_->spans(last - 1);
  if (before.text() == " " && !parts_.language_utils->EndsSentence(before) &&
      HasTouchInsideKeyboard(before)) {
    // Without candidates the call only takes note of the touch points; results_ and next_keys_
    // stay untouched.
    parts_.decoder->Decode(context_, /*candidates=*/nullptr, /*next_keys=*/nullptr);
  }
}

void AndroidDecoderWrapper::SuggestionRun::AddPredictionsForLowerCase(bool without_phrases) {
  const std::string lower_case =
      ContextText(*parts_.language_utils, *context_, context_->start_of_composing_span_index(),
                  /*lower_case=*/true);
  // The same context would only bring the same predictions again.
  if (lower_case == context_text_) return;
  std::set<std::string> texts;
  for (const DecodedCandidate& result : results_) texts.insert(result.text());
  // Shares the arena of results_, which lets candidates be moved over without a deep copy.
  Candidates more(results_.GetArena());
  parts_.decoder->DecodeLiteral("", lower_case, without_phrases, request_.num_candidates(), &more);
  for (DecodedCandidate& result : more) {
    // A text that is there already is dropped, and new ones go to the end: "you", "the" followed
    // by "the", "and" becomes "you", "the", "and".
    if (texts.insert(result.text()).second) results_.Add(std::move(result));
  }
}

void AndroidDecoderWrapper::SuggestionRun::FilterResults() {
  if (IsTransliterating()) {
    CommitTransliteration();
    if (IsComposingPartialSelection(*context_)) may_autocorrect_ = true;
  }
  // Has to follow the commit above, which can change composing_text_, and it overrules the
  // permission to correct given there. With "'ti" composed, "'tis" stays and "it" goes.
  if (absl::StartsWith(composing_text_, "'")) {
    EraseIf(&results_,
            [&](const auto& result) { return !absl::StartsWith(result.text(), composing_text_); });
    may_autocorrect_ = false;
  }
}

void AndroidDecoderWrapper::SuggestionRun::CommitTransliteration() {
  TextSpan* const span = LastSpan();
  const std::string& keys = span->transliteration();
  // A word that the user has left, or gone back into, stays as it is, and so does the cursor.
  const bool is_typing = IsCursorAtEndOfSpan(*context_, LastComposingSpanIndex(*context_));
  if (keys.empty() || !is_typing) return;
  std::string text = keys;
  if (results_.empty()) {
    // Without results, keys with a digit such as "12" become the text themselves; "abc" leaves the
    // span as it is.
    if (std::none_of(keys.begin(), keys.end(), [](char c) { return c >= '0' && c <= '9'; })) return;
  } else {
    PutBestTransliterationFirst();
    if (IsComposingPartialSelection(*context_)) {
      if (absl::EndsWith(keys, kZeroWidthSpace)) return;
    } else {
      if (results_[0].ends_with_word_piece()) return;
      text = TextForLastSpan(results_[0], *context_).value_or(keys);
      // Only the last span is written, so the region shrinks to it and earlier words are no longer
      // part of what is composed.
      context_->set_start_of_composing_span_index(LastComposingSpanIndex(*context_));
    }
  }
  composing_text_ = ApplyCasing(text);
  changed_text_ = composing_text_ != span->text();
  span->set_text(composing_text_);
  // The cursor is counted in code points, not in bytes: behind "né", which can take three bytes,
  // it stands at 2.
  SetCursor(LastComposingSpanIndex(*context_), Utf8CodepointCount(composing_text_), context_);
  parts_.commit->Transform(context_);
}

void AndroidDecoderWrapper::SuggestionRun::PutBestTransliterationFirst() {
  // Expects at least one result, as results_[0] is read below; the caller has checked that.
  PutFirst(&results_, [](const auto& result) { return !result.ends_with_word_piece(); });
  if (!IsComposingPartialSelection(*context_)) {
    PutFirst(&results_, [](const auto& result) { return result.partial_selection_length() == 0; });
    if (TextForLastSpan(results_[0], *context_)) return;
    // The leading result cannot be divided among the spans, so one that meets all three conditions
    // is preferred. If there is none, the order stays and the caller writes the keys.
    PutFirst(&results_, [this](const auto& result) {
      return !result.ends_with_word_piece() && result.partial_selection_length() == 0 &&
             TextForLastSpan(result, *context_);
    });
    return;
  }
  DecodedCandidate* const first = &results_[0];
  if (first->input_text().empty()) first->set_input_text(LastSpan()->transliteration());
  // Copied, because erasing moves the elements about and first may then point to another result.
  const float score = first->score();
  // Results that name their own input stay whatever their score. Of the others only those level
  // with the best do: next to a best score of -1, one with -2 goes.
  EraseIf(&results_, [=](const auto& result) {
    return result.score() != score && result.input_text().empty();
  });
}

std::string AndroidDecoderWrapper::SuggestionRun::ApplyCasing(const std::string& text) const {
  return ApplyContextCasing(*parts_.language_utils, text, *context_,
                            parts_.decoding_context->caps_mode(), /*keep_case=*/false);
}

void AndroidDecoderWrapper::SuggestionRun::UpdateCandidates() {
  DecoderResultsResponseUpdater::Input input;
  input.typed_text = composing_text_;
  // Counts the text as it is now, so any commit of a transliteration must be done by this time.
  input.typed_text_count =
      parts_.user_history_learner->GetUserHistoryCount(parts_.decoder.get(), composing_text_);
  input.may_autocorrect = may_autocorrect_;
  input.next_keys = next_keys_;
  updater_.Update(results_, input);
}

void AndroidDecoderWrapper::SuggestionRun::MarkMultiCharacterCandidates() {
  updater_.MarkMultiCharacterCandidates();
}

}  // namespace decoder
}  // namespace keyboard
