/*
 * Stands in for several languages behind the interface of one. It owns a set of language
 * utilities, one per language code, and sends a question that comes with a locale id to the
 * language at that place in the list, and others to the primary; the phrase lists of all are
 * searched together. On top of this it edits the input context itself, inserting automatic
 * separators, opening new composing spans and splitting the span at the cursor. The mutex covers
 * the list of language names but not the delegates, so changes to the delegates must not run
 * alongside other calls.
 */
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-delegator.h"

#include <algorithm>
#include <set>
#include <utility>

#include "base/logging.h"
#include "i18n/utf8/emoji.h"
#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/params/flag-guards.h"

namespace keyboard {
namespace decoder {

// This is the form that InsertAutoSeparator gives its separators in languages that use empty ones.
// Finding one means that the boundary is already marked.
bool IsSeparatorWithEmptyText(const TextSpan& span) {
  return span.is_separator() && span.text().empty();
}

LanguageUtilsDelegator::LanguageUtilsDelegator(std::unique_ptr<LanguageUtilsInterface> primary) {
  Reset(std::move(primary));
}

// Destroys all former delegates, including the one that primary_ still points to, so SetPrimary
// must follow at once. Pointers obtained earlier from LanguageUtilsForIndex become invalid. The
// list of language names stays as it is.
void LanguageUtilsDelegator::Reset(std::unique_ptr<LanguageUtilsInterface> primary) {
  delegates_.clear();
  SetPrimary(std::move(primary));
}

void LanguageUtilsDelegator::SetPrimary(std::unique_ptr<LanguageUtilsInterface> primary) {
  // primary_ is a plain pointer to an object that delegates_ owns, and it is taken before the
  // ownership moves on. A null argument ends the process here.
  primary_ = CHECK_NOTNULL(primary).get();
  // A delegate with the same code is replaced. A former primary with another code stays as an
  // ordinary delegate.
  delegates_[primary_->GetLanguageCode()] = std::move(primary);
}

// The delegate must not be null. The first one for a language wins, the primary included; a second
// one is logged and destroyed on return.
void LanguageUtilsDelegator::AddDelegate(std::unique_ptr<LanguageUtilsInterface> delegate) {
  // Read before the call to emplace, which moves the delegate away.
  std::string code = delegate->GetLanguageCode();
  if (delegates_.count(code) > 0) {
    LOG(ERROR) << "Tries to add duplicated delegate for language: " << code;
    return;
  }
  delegates_.emplace(std::move(code), std::move(delegate));
}

void LanguageUtilsDelegator::AddLanguage(std::string_view name) {
  LOG(INFO) << "Adding " << name << " to delegate.";
  MutexLock lock(&mutex_);
  if (std::find(languages_.begin(), languages_.end(), name) == languages_.end()) {
    LOG(INFO) << "language " << name << " not found, so added it.";
  }
  // A name is appended even when it is already in the list, and each entry takes up a locale id.
  // After "en", "de", "en" the ids run from 1 to 3, while NumLanguages gives 2.
  languages_.emplace_back(name);
}

std::vector<std::string> LanguageUtilsDelegator::GetLanguages() const {
  MutexLock lock(&mutex_);
  // Returns a copy made under the lock, so the caller can go through it while languages are added.
  return languages_;
}

int LanguageUtilsDelegator::NumLanguages() const {
  MutexLock lock(&mutex_);
  // Counts each name once. The views point into languages_, so the set must not outlive the lock.
  return std::set<std::string_view>(languages_.begin(), languages_.end()).size();
}

// A language that is in the list but has no delegate is served by the primary, so the result is
// never null once a primary is set. The object stays owned by the delegator.
const LanguageUtilsInterface* LanguageUtilsDelegator::LanguageUtilsForIndex(int locale_id) const {
  const auto found = delegates_.find(GetLanguageCodeForIndex(locale_id));
  return found == delegates_.end() ? primary_ : found->second.get();
}

bool LanguageUtilsDelegator::IsLanguageLevelBelow2ForIndex(int locale_id) const {
  // Asks the delegate for the plain level, without an id, because the id has already done its work
  // in choosing the delegate.
  return LanguageUtilsForIndex(locale_id)->IsLanguageLevelBelow2();
}

bool LanguageUtilsDelegator::IsLanguageLevelBelow3ForIndex(int locale_id) const {
  return LanguageUtilsForIndex(locale_id)->IsLanguageLevelBelow3();
}

// Changes of the text

void LanguageUtilsDelegator::InsertAutoSpaceBeforeComposing(int index,
                                                            InputContext* context) const {
  if (NeedsAutoSpace(*context, index)) InsertAutoSeparator(index, context);
}

// Decides whether a space belongs between the span at `start` and the one before it. Both must
// exist, so the first span and positions past the end get none.
bool LanguageUtilsDelegator::NeedsAutoSpace(const InputContext& context, int start) const {
  if (start < 1 || start >= context.spans_size()) return false;
  const TextSpan& before = context.spans(start - 1);
  const std::string& text = context.spans(start).text();
  if (TextSpanIsAllWhitespace(before)) return false;
  if (UsesEmptyAutoSeparators()) {
    // Languages with empty separators need no look at the characters: a boundary is wanted unless
    // one is already there.
    if (IsSeparatorWithEmptyText(before)) return false;
  } else {
    // The word character is judged by the language found for this place in the text, while the
    // connector is judged by the primary. An emoji before the word also calls for a space.
    if (!StartsWithWordCharacter(text, FindRecentSpanLanguage(context, start))) return false;
    if (!EndsWithWordConnector(before.text()) && !TextStartsWithEmoji(before.text())) return false;
  }
  // The user has written over the space that was there, and means it.
  if (FlagGuardEnabled(FlagGuards::GUARD_OVERWRITTEN_SPACES) && before.has_original_span() &&
      TextSpanIsAutomaticSpace(before.original_span())) {
    return false;
  }
  // Two emoji in a row stay together; an emoji next to a word does not hinder the space.
  return !TextStartsWithEmoji(before.text()) || !TextStartsWithEmoji(text);
}

void LanguageUtilsDelegator::InsertAutoSeparator(int index, InputContext* context) const {
  TextSpan* separator = InsertSeparatorSpan(index, TextSpan::AUTO_GENERATED, context);
  // The separator is inserted with its usual text first and emptied afterwards, which leaves the
  // form that IsSeparatorWithEmptyText looks for.
  if (UsesEmptyAutoSeparators()) separator->clear_text();
}

// Puts an empty span behind the current composing span and makes it the one being composed. With
// three spans and an end of 3, a needed separator goes to 3 and the new span to 4; without one the
// new span goes to 3.
void LanguageUtilsDelegator::StartNewComposingSpan(InputContext* context,
                                                   bool add_separator) const {
  int end = context->end_of_composing_span_index();
  // An end equal to the number of spans is valid and appends. The check must come before
  // NeedsSeparatorAt, which uses the index to read spans.
  if (end < 0 || end > context->spans_size()) {
    LOG(ERROR) << "last_composing_span_index < input_context->spans_size()";
    return;
  }
  // The increment moves the end past the separator, so that the empty span comes after it and not
  // before.
  if (add_separator && NeedsSeparatorAt(*context, end)) InsertAutoSeparator(end++, context);
  InsertEmptySpan(end, context);
  // Asked after the insertions, because the index refers to the new span.
  if (IsStartOfSentence(*context, end)) context->mutable_spans(end)->set_starts_sentence(true);
  ComposeSpan(end, 0, context);
}

bool LanguageUtilsDelegator::NeedsSeparatorAt(const InputContext& context, int end) const {
  // Inside the text the span that follows decides: the new word needs a separator when that span
  // is empty or begins with a word character. At the end of the text the span before decides.
  if (end < context.spans_size()) {
    const TextSpan& next = context.spans(end);
    if (UsesEmptyAutoSeparators()) return !IsSeparatorWithEmptyText(next);
    return next.text().empty() || StartsWithWordCharacter(next.text(), /*locale_id=*/0);
  }
  // With no spans at all there is nothing to separate from, and reading the span before would go
  // out of range.
  return end > 0 &&
         (UsesEmptyAutoSeparators() || EndsWithWordConnector(context.spans(end - 1).text()));
}

// Cuts the span at the cursor before each separator that lies ahead of the cursor; text after the
// cursor is not cut. With "ab cd" and the cursor at its end, the span becomes "ab" and " cd".
void LanguageUtilsDelegator::SplitCursorSpanIntoWords(InputContext* context) const {
  if (HasSelection(*context)) {
    LOG(WARNING) << "SplitCursorSpanIntoWords will not split the cursor span on a non-empty "
                    "selection";
    return;
  }
  const int index = context->end_of_selection_span_index();
  if (index < 0 || index >= context->spans_size()) return;
  const std::vector<int32_t> codepoints = TextSpanCodepoints(context->spans(index));
  int end = static_cast<int>(codepoints.size());  // of what is left of the span
  // The cursor can lie beyond the characters of the span, so it is limited to their number.
  int i = std::min(context->end_of_selection_character_index(), end);
  // Goes from back to front, so that each cut leaves the rest of the work in the span at `index`,
  // with its positions unchanged. Position 0 is left out, because a cut there would leave an empty
  // span in front.
  while (--i >= 1) {
    if (end < 2 || !IsSeparator(codepoints[i])) continue;
    SplitTextSpan(index, i, context);
    end = i;
  }
}

// Any language

bool LanguageUtilsDelegator::IsInSingleWordList(std::string_view text) const {
  // The primary is one of the delegates, so it is asked here as well.
  return std::any_of(delegates_.begin(), delegates_.end(),
                     [text](const auto& entry) { return entry.second->IsInSingleWordList(text); });
}

bool LanguageUtilsDelegator::MatchesPhraseList(absl::Span<const std::string> words,
                                               int last) const {
  return std::any_of(delegates_.begin(), delegates_.end(), [words, last](const auto& entry) {
    return entry.second->MatchesPhraseList(words, last);
  });
}

int LanguageUtilsDelegator::LongestListedPhrase() const {
  // The longest over all languages, because MatchesPhraseList accepts a phrase from any of them.
  // It stays 0 when no language lists phrases.
  int longest = 0;
  for (const auto& entry : delegates_) {
    longest = std::max(longest, entry.second->LongestListedPhrase());
  }
  return longest;
}

// One language

std::string LanguageUtilsDelegator::GetLanguageCodeForIndex(int locale_id) const {
  MutexLock lock(&mutex_);
  // Ids count from 1: with two languages, 1 and 2 are valid, while 0, 3 and negative ids are not.
  if (locale_id < 1 || locale_id > static_cast<int>(languages_.size())) return "";
  return languages_[locale_id - 1];
}

std::string LanguageUtilsDelegator::GetLanguageCode() const {
  // Several languages have no single code. SetPrimary and AddDelegate file their argument under
  // its code, so a delegator should not be handed to them as a delegate.
  LOG(ERROR) << "Not supported";
  return "";
}

bool LanguageUtilsDelegator::StartsWithWordCharacter(std::string_view text, int locale_id) const {
  // The id chooses the delegate and is passed on as well, so the delegate sees the same id as the
  // caller gave.
  return LanguageUtilsForIndex(locale_id)->StartsWithWordCharacter(text, locale_id);
}
bool LanguageUtilsDelegator::IsWordCharacter(int32_t codepoint, int locale_id) const {
  return LanguageUtilsForIndex(locale_id)->IsWordCharacter(codepoint, locale_id);
}
bool LanguageUtilsDelegator::IsLetterOfLanguage(int32_t codepoint, int locale_id) const {
  return LanguageUtilsForIndex(locale_id)->IsLetterOfLanguage(codepoint, locale_id);
}
bool LanguageUtilsDelegator::AllowsDigitsInWords(int locale_id) const {
  return LanguageUtilsForIndex(locale_id)->AllowsDigitsInWords(locale_id);
}

// The main language

std::string LanguageUtilsDelegator::ToUpperCase(std::string_view text) const {
  // The methods from here on take no locale id, so the primary answers even for text in another
  // language. A method whose answer must follow the language of the text belongs with those above
  // and needs an id.
  return primary_->ToUpperCase(text);
}
std::string LanguageUtilsDelegator::ToLowerCase(std::string_view text) const {
  return primary_->ToLowerCase(text);
}
std::string LanguageUtilsDelegator::CapitalizeWords(std::string_view text) const {
  return primary_->CapitalizeWords(text);
}
std::string LanguageUtilsDelegator::ToTitleCase(std::string_view text) const {
  return primary_->ToTitleCase(text);
}
std::string LanguageUtilsDelegator::FoldForComparison(std::string_view text) const {
  return primary_->FoldForComparison(text);
}
bool LanguageUtilsDelegator::IsTitleCase(std::string_view text) const {
  return primary_->IsTitleCase(text);
}
bool LanguageUtilsDelegator::IsLowerCase(std::string_view text) const {
  return primary_->IsLowerCase(text);
}
bool LanguageUtilsDelegator::IsUpperCase(std::string_view text) const {
  return primary_->IsUpperCase(text);
}
bool LanguageUtilsDelegator::MatchesMarkedCapitals(std::string_view text, std::string_view marked,
                                                   const std::set<int32_t>& markers) const {
  return primary_->MatchesMarkedCapitals(text, marked, markers);
}
bool LanguageUtilsDelegator::IsLetterOrDigit(int32_t codepoint) const {
  return primary_->IsLetterOrDigit(codepoint);
}
// NeedsAutoSpace and NeedsSeparatorAt ask this about the text before the place where a space may
// go.
bool LanguageUtilsDelegator::EndsWithWordConnector(std::string_view text) const {
  return primary_->EndsWithWordConnector(text);
}
bool LanguageUtilsDelegator::IsWordConnector(int32_t codepoint) const {
  return primary_->IsWordConnector(codepoint);
}
// Decides where SplitCursorSpanIntoWords cuts, so the words of all languages are split by the
// primary's separators.
bool LanguageUtilsDelegator::IsSeparator(int32_t codepoint) const {
  return primary_->IsSeparator(codepoint);
}
bool LanguageUtilsDelegator::IsSentenceStartCharacter(int32_t codepoint) const {
  return primary_->IsSentenceStartCharacter(codepoint);
}
bool LanguageUtilsDelegator::IsSentenceEndCharacter(int32_t codepoint) const {
  return primary_->IsSentenceEndCharacter(codepoint);
}
bool LanguageUtilsDelegator::IsWordInternalCharacter(int32_t codepoint) const {
  return primary_->IsWordInternalCharacter(codepoint);
}
bool LanguageUtilsDelegator::IsSpecialWordCharacter(int32_t codepoint) const {
  return primary_->IsSpecialWordCharacter(codepoint);
}
bool LanguageUtilsDelegator::IsMixedToken(std::string_view text) const {
  return primary_->IsMixedToken(text);
}
bool LanguageUtilsDelegator::IsDecodable(std::string_view text) const {
  return primary_->IsDecodable(text);
}
bool LanguageUtilsDelegator::IsShortNumberEmojiOrEmail(std::string_view text) const {
  return primary_->IsShortNumberEmojiOrEmail(text);
}
bool LanguageUtilsDelegator::IsDigitString(std::string_view text) const {
  return primary_->IsDigitString(text);
}
bool LanguageUtilsDelegator::MixesDigitsAndLetters(std::string_view text) const {
  return primary_->MixesDigitsAndLetters(text);
}
bool LanguageUtilsDelegator::HasNumericHyphenPart(std::string_view text) const {
  return primary_->HasNumericHyphenPart(text);
}
bool LanguageUtilsDelegator::StartsLikeNumber(std::string_view text, bool allow_hyphen) const {
  return primary_->StartsLikeNumber(text, allow_hyphen);
}
int LanguageUtilsDelegator::CountWords(std::string_view text) const {
  return primary_->CountWords(text);
}
bool LanguageUtilsDelegator::IsEmailAddress(std::string_view text) const {
  return primary_->IsEmailAddress(text);
}
// StartNewComposingSpan relies on this to mark a new span that begins a sentence.
bool LanguageUtilsDelegator::IsStartOfSentence(const InputContext& context, int index) const {
  return primary_->IsStartOfSentence(context, index);
}
std::vector<bool> LanguageUtilsDelegator::FindSentenceStarts(const InputContext& context) const {
  return primary_->FindSentenceStarts(context);
}
bool LanguageUtilsDelegator::IsSentenceEndingPeriod(const InputContext& context, int index) const {
  return primary_->IsSentenceEndingPeriod(context, index);
}
bool LanguageUtilsDelegator::EndsWithSentenceStartCharacter(const TextSpan& span) const {
  return primary_->EndsWithSentenceStartCharacter(span);
}
bool LanguageUtilsDelegator::EndsSentence(const TextSpan& span) const {
  return primary_->EndsSentence(span);
}
// Passes the caller's context on to be changed, unlike the questions about sentences above.
void LanguageUtilsDelegator::UpdateSentenceStarts(InputContext* context, int index) const {
  primary_->UpdateSentenceStarts(context, index);
}
bool LanguageUtilsDelegator::FixPeriodsAndAbbreviations(InputContext* context) const {
  return primary_->FixPeriodsAndAbbreviations(context);
}
bool LanguageUtilsDelegator::UsesWordSeparators() const { return primary_->UsesWordSeparators(); }
// Chooses between the two kinds of automatic separators in the methods that insert or look for
// them. The primary decides for the whole text, so the kinds do not mix while it stays the same.
bool LanguageUtilsDelegator::UsesEmptyAutoSeparators() const {
  return primary_->UsesEmptyAutoSeparators();
}
std::vector<int32_t> LanguageUtilsDelegator::GetPunctuationSuggestions() const {
  return primary_->GetPunctuationSuggestions();
}
bool LanguageUtilsDelegator::HasCombinationRules() const { return primary_->HasCombinationRules(); }
bool LanguageUtilsDelegator::ApplyCombinationRules(std::string* text) const {
  return primary_->ApplyCombinationRules(text);
}
bool LanguageUtilsDelegator::IsDoubleSpacePeriodEnabled() const {
  return primary_->IsDoubleSpacePeriodEnabled();
}
bool LanguageUtilsDelegator::IsAutospaceAfterPunctuationEnabled() const {
  return primary_->IsAutospaceAfterPunctuationEnabled();
}
std::string LanguageUtilsDelegator::GetDoubleSpacePeriodText() const {
  return primary_->GetDoubleSpacePeriodText();
}
std::string LanguageUtilsDelegator::GetAbbreviationMarker() const {
  return primary_->GetAbbreviationMarker();
}
// The three level questions without an id concern the primary alone; the variants that take an
// index ask the language at that index.
bool LanguageUtilsDelegator::IsLanguageLevelBelow1() const {
  return primary_->IsLanguageLevelBelow1();
}
bool LanguageUtilsDelegator::IsLanguageLevelBelow2() const {
  return primary_->IsLanguageLevelBelow2();
}
bool LanguageUtilsDelegator::IsLanguageLevelBelow3() const {
  return primary_->IsLanguageLevelBelow3();
}

}  // namespace decoder
}  // namespace keyboard
