/*
 * Decides which spans of a text begin a sentence, and joins or splits spans around full stops so
 * that words and sentence ends come apart correctly. A span's answer comes from the spans before
 * it, read backwards until one settles the matter. It is kept as a pair, one answer for a span
 * with a space in front and one for a span without. LookBack works the pair out from scratch and
 * Extend carries it one span on, so a pass over the text need not walk back each time.
 * FixPeriodsAndAbbreviations edits the spans and renews the flags behind each edit.
 */
#include "inputmethod/keyboard/decoder/runtime5/language/sentence-rules.h"

#include <algorithm>
#include <string_view>

#include "absl/strings/match.h"
#include "absl/strings/strip.h"
#include "i18n/utf8/keyboard_text.h"
#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"

namespace keyboard {
namespace decoder {
namespace {

constexpr std::string_view kPeriod = ".";

// A finger's whole path is still to be decoded into the word.
bool IsGesture(const TextSpan& span) {
  return span.source() == TextSpan::GESTURE ||
         (span.text().empty() && span.touch_data().is_gesture());
}

bool IsPlainSpan(const TextSpan& span) {
  return !IsGesture(span) && span.transliteration().empty();
}

// Behind a comma, colon or semicolon the sentence goes on. That of ":)" is none.
bool IsPause(const InputContext& context, int index) {
  const std::string& text = context.spans(index).text();
  if (text != "," && text != ":" && text != ";") return false;
  // With nothing behind it yet, the mark counts as a pause. Otherwise a word or whitespace must
  // follow: ":" before " " is a pause, ":" before ")" is not.
  if (index + 1 == context.spans_size()) return true;
  const TextSpan& next = context.spans(index + 1);
  return !next.is_separator() || TextSpanIsAllWhitespace(next);
}

// The mark ends a remark in brackets, as in "Are you free (or busy?) on Friday", and not the
// sentence around it.
bool EndsRemark(const InputContext& context, int index) {
  const auto text = [&context](int i) -> const std::string& { return context.spans(i).text(); };
  if (text(index) != "!" && text(index) != "?") return false;
  if (index + 1 == context.spans_size() || text(index + 1) != ")") return false;
  // The nearest bracket to the left has to be the opening one. A closing bracket found first means
  // the mark is not directly inside a pair.
  int i = index - 1;
  while (i >= 0 && text(i) != "(" && text(i) != ")") --i;
  if (i < 0 || text(i) != "(") return false;
  do --i;
  while (i >= 0 && text(i) == " ");
  // A word must stand before the bracket. In "Hi. (Really?)" the span before it is a full stop, so
  // the question mark does end a sentence.
  return i >= 0 && !context.spans(i).is_separator();
}

}  // namespace

// The double-space text and the marker are asked for during construction, so `language` must be
// able to answer both by then. Both pointers must stay valid as long as these rules are used.
SentenceRules::SentenceRules(const LanguageUtilsInterface* language, const StringSet* abbreviations)
    : language_(language),
      abbreviations_(abbreviations),
      double_space_period_(language->GetDoubleSpacePeriodText()),
      abbreviation_marker_(language->GetAbbreviationMarker()) {}

bool SentenceRules::EndsSentence(const TextSpan& span) const {
  // The double-space text can be empty, and an empty span would then compare equal to it.
  if (span.text().empty()) return false;
  return span.text() == double_space_period_ ||
         language_->IsSentenceEndCharacter(NthCodepointFromEnd(span.text(), 0));
}

// Tells whether a sentence starts behind span `index`, or gives no value when the spans before it
// have to decide. `spaced` says whether a space has been met between that span and the place in
// question, and is set here when one is found. Span 0 gives a value in every case, so a walk back
// ends there at the latest.
std::optional<bool> SentenceRules::StartsBehind(const InputContext& context, int index,
                                                bool* spaced) const {
  const TextSpan& span = context.spans(index);
  if (language_->EndsWithSentenceStartCharacter(span)) return true;
  const bool ends_sentence = EndsSentence(span) && !EndsRemark(context, index);
  // Picked punctuation ends the sentence even when the next word follows without a space.
  const bool is_picked =
      span.source() == TextSpan::PREDICTION || span.source() == TextSpan::PUNCTUATION_SUGGESTION;
  if (ends_sentence && is_picked && !language_->IsMixedToken(span.text())) return true;
  const bool is_whitespace = TextSpanIsAllWhitespace(span);
  // Nothing stands before the first span, so leading blank text hands on its own flag.
  if (index == 0 && (span.text().empty() || is_whitespace)) return span.starts_sentence();
  if (!*spaced && !ends_sentence && is_whitespace) {
    *spaced = true;
    return std::nullopt;
  }
  if (span.text().empty()) return std::nullopt;
  // A word in between means the sentence is already under way.
  if (!span.is_separator() || ContainsChineseOrJapanese(span.text())) return false;
  if (!ends_sentence) {
    // The first word of a text begins it behind a bracket, too.
    if (index == 0) return span.starts_sentence();
    return IsPause(context, index) ? std::optional(false) : std::nullopt;
  }
  // A sentence end counts when a space follows: behind "Hi" "." " " a new sentence starts, but
  // straight behind "Hi" "." it does not.
  return *spaced && IsSentenceEndingPeriod(context, index);
}

// Walks back twice, as the same spans can give different answers with and without a space in
// front. Each walk has its own copy of `spaced`, so a space found in one does not leak into the
// other.
SentenceRules::SentenceStart SentenceRules::LookBack(const InputContext& context, int index) const {
  const auto walk = [&](bool spaced) {
    for (int i = index - 1; i >= 0; --i) {
      const std::optional<bool> starts = StartsBehind(context, i, &spaced);
      if (starts.has_value()) return *starts;
    }
    return false;
  };
  return {walk(true), walk(false)};
}

// Does one step of LookBack: from the pair that holds before span `index` it makes the pair that
// holds behind it. If the span settles nothing, the earlier answer is taken, and a whitespace span
// turns the question without a space into the one with a space.
SentenceRules::SentenceStart SentenceRules::Extend(const InputContext& context, int index,
                                                   SentenceStart before) const {
  const auto answer = [&](bool spaced) {
    const std::optional<bool> starts = StartsBehind(context, index, &spaced);
    return starts.value_or(spaced ? before.spaced : before.unspaced);
  };
  return {answer(true), answer(false)};
}

bool SentenceRules::IsStart(const InputContext& context, int index, SentenceStart before) const {
  const TextSpan& span = context.spans(index);
  if (language_->EndsWithSentenceStartCharacter(span)) return true;
  if (EndsSentence(span)) return false;
  if (index == 0) return span.starts_sentence();
  const std::string& text = span.text();
  // The space may be inside the span itself, as in " you". A gesture without text yet counts as
  // spaced, while a span of whitespace alone does not.
  const bool spaced = text.empty() ? span.source() == TextSpan::GESTURE
                                   : text.front() == ' ' && !TextSpanIsAllWhitespace(span);
  return spaced ? before.spaced : before.unspaced;
}

bool SentenceRules::IsStartOfSentence(const InputContext& context, int index) const {
  return IsStart(context, index, LookBack(context, index));
}

// Any mark but "." passes at once. A full stop passes as the end of an ellipsis, but not behind
// text that already holds a period, unless that is an email address.
bool SentenceRules::IsSentenceEndingPeriod(const InputContext& context, int index) const {
  const auto text = [&context](int i) -> const std::string& { return context.spans(i).text(); };
  if (text(index) != kPeriod) return true;
  const bool is_ellipsis = index >= 3 && text(index - 1) == kPeriod && text(index - 2) == kPeriod;
  if (is_ellipsis || index == 0) return true;
  if (absl::StrContains(text(index - 1), '.') && !language_->IsEmailAddress(text(index - 1))) {
    return false;
  }
  for (int i = index - 1; i >= 0; --i) {
    // The nearest separator to the left decides. For "U" "." "S" "." the last stop finds the one
    // behind "U", so it belongs to an abbreviation and ends nothing.
    if (context.spans(i).is_separator()) return text(i) != kPeriod;
  }
  return true;
}

std::vector<bool> SentenceRules::FindSentenceStarts(const InputContext& context) const {
  std::vector<bool> starts;
  // The starting value is never used: IsStart does not read it for span 0, and Extend gets its
  // answer from that span itself.
  SentenceStart before;
  for (int i = 0; i < context.spans_size(); ++i) {
    starts.push_back(IsStart(context, i, before));
    before = Extend(context, i, before);
  }
  return starts;
}

// Renews the flags behind span `index` after it was changed. The pair stays right while flags are
// being written, because just the flag of span 0 is ever read for it.
void SentenceRules::UpdateSentenceStarts(InputContext* context, int index) const {
  SentenceStart before = LookBack(*context, index + 1);
  for (int i = index + 1; i < context->spans_size(); ++i) {
    const bool starts = IsStart(*context, i, before);
    TextSpan* span = context->mutable_spans(i);
    // The first span behind the change may be a space whose flag stays the same while the word
    // after it changes, so stopping is allowed from the second one on.
    if (i >= index + 2 && span->starts_sentence() == starts) return;
    span->set_starts_sentence(starts);
    before = Extend(*context, i, before);
  }
}

// Without a marker every word passes as an abbreviation, which keeps RepairPeriod from splitting
// words in such a language.
bool SentenceRules::IsAbbreviation(const TextSpan& span) const {
  if (abbreviation_marker_.empty()) return true;
  std::string_view word = span.text();
  if (absl::EndsWith(Sv(word), double_space_period_)) {
    word.remove_suffix(double_space_period_.size());
  } else if (absl::EndsWith(Sv(word), Sv(kPeriod))) {
    word.remove_suffix(kPeriod.size());
  }
  // The word is looked up in small letters and without its final stop, so "Etc." is found as
  // "etc". An entry with capitals in the set would not be found.
  return absl::StrContains(Sv(word), abbreviation_marker_) ||
         abbreviations_->contains(language_->ToLowerCase(word));
}

// Tries one repair at span `index` and tells which was made. A span must follow, which the
// caller's loop ensures. Gestures and transliterated spans are left alone.
SentenceRules::Repair SentenceRules::RepairPeriod(InputContext* context, int index) const {
  const TextSpan& word = context->spans(index);
  const TextSpan& next = context->spans(index + 1);
  if (!IsPlainSpan(word) || !IsPlainSpan(next)) return Repair::kNone;

  // What grows by typed text has to be committed anew.
  const auto join = [&](int count) {
    // Has to be read before the merge, since the last span is then part of the word and the later
    // indices have moved.
    const bool is_committed = context->spans(index + count).segment_id() > 0;
    MergeFollowingSpans(index, count, /*keep_last_candidates=*/false, context);
    TextSpan* joined = context->mutable_spans(index);
    if (!is_committed && joined->segment_id() > 0) joined->clear_segment_id();
    // Touches for a part of the text alone would be read as all of it.
    const int num_touches = joined->touch_data().touch_points_size();
    // Three touches for the four characters of "e.g." are dropped, for example. A span without
    // touches keeps its source.
    if (num_touches > 0 && num_touches < TextSpanCharLength(*joined)) {
      joined->clear_touch_data();
      // What is typed on belongs to it, also behind a correction.
      if (joined->source() != TextSpan::USER_EDIT) joined->set_source(TextSpan::TAP);
    }
  };
  const bool is_marker = !next.text().empty() && next.text() == abbreviation_marker_;
  // What is typed behind dictated text begins the next word.
  const auto ends_dictation = [context](int i) {
    return context->spans(i).source() == TextSpan::VOICE_IME &&
           context->spans(i + 1).source() != TextSpan::VOICE_IME &&
           !IsSpaceUnwantedBefore(*context, i + 1);
  };
  // Two cases join one span: an abbreviation followed by its marker, as "etc" and ".", and a word
  // with a period inside or behind it that goes on, as "e." and "g".
  if (((is_marker && IsAbbreviation(word)) ||
       (TextSpanContainsPeriod(word) && !next.is_separator() && !ends_dictation(index))) &&
      !language_->IsEmailAddress(word.text())) {
    join(1);
    return Repair::kJoined;
  }

  if (index + 2 >= context->spans_size() || word.is_separator()) return Repair::kNone;
  const TextSpan& last = context->spans(index + 2);
  if (!IsPlainSpan(last)) return Repair::kNone;
  // Text on both sides of the stop without a space makes one word: "example" "." "com" becomes
  // "example.com".
  if (!word.text().empty() && next.text() == kPeriod && !last.text().empty() &&
      !last.is_separator() && !ends_dictation(index + 1)) {
    join(2);
    return Repair::kJoinedAcrossPeriod;
  }
  // "home." before a separator becomes "home" and ".", split at 5 - 1 = 4 characters. A span of
  // one character is the mark itself and is just flagged as a separator.
  if (next.is_separator() && EndsSentence(word) && !IsAbbreviation(word)) {
    const int length = TextSpanCharLength(word);
    if (length > 1) SplitTextSpan(index, length - 1, context);
    context->mutable_spans(length > 1 ? index + 1 : index)->set_is_separator(true);
    // With the cursor inside the word the full stop was not just typed.
    if (context->end_of_selection_span_index() <= index &&
        context->end_of_composing_span_index() == index + 2) {
      context->set_end_of_composing_span_index(index + 1);
    }
    return Repair::kSplit;
  }
  return Repair::kNone;
}

// Returns true if a word was split or joined across a period. Joining a word with just the next
// span does not count as a change here, though the spans and flags are updated all the same.
bool SentenceRules::FixPeriodsAndAbbreviations(InputContext* context) const {
  bool changed = false;
  for (int i = 0; i + 1 < context->spans_size();) {
    const Repair repair = RepairPeriod(context, i);
    if (repair == Repair::kNone) {
      ++i;
      continue;
    }
    changed |= repair != Repair::kJoined;
    UpdateSentenceStarts(context, i);
    if (repair == Repair::kSplit) {
      // Goes on from the split-off mark, as the word before it is done.
      ++i;
      continue;
    }
    // The joined word may go on in the next span.
    context->mutable_spans(i)->clear_candidates();
    // `i` stays where it is, so the joined word is tried again with its new neighbour. Each join
    // leaves fewer spans, which brings the loop to an end.
    context->mutable_spans(i)->set_not_decodable(true);
  }
  return changed;
}

}  // namespace decoder
}  // namespace keyboard
