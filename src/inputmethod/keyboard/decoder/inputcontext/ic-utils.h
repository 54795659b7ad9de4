#ifndef INPUTMETHOD_KEYBOARD_DECODER_INPUTCONTEXT_IC_UTILS_H_
#define INPUTMETHOD_KEYBOARD_DECODER_INPUTCONTEXT_IC_UTILS_H_

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "absl/types/span.h"

namespace keyboard {
namespace decoder {

class InputContext;
class TextSpan;
class TouchData;

// Edits and queries of the text around the cursor.
//
// An `InputContext` is a row of spans: words, separators, and the span being typed. Its composing
// region is the spans from the composing start up to, not including, the composing end; it always
// has one span at least. The selection, or the cursor when both its ends are equal, is given by
// spans and characters in them. Characters are code points everywhere; `TextSpanCharLength` counts
// them. The cursor at the start of an empty span means that typing fills that span.
//
// Inserting or deleting spans moves all indexes that point behind them. A span that is edited or
// deleted keeps what it was: the one in `original_span`, the other in the `deleted_span` of the
// span before it. Pointers to spans are good until the next insertion or deletion.
//
// A call with an index that there is not changes nothing and answers nothing, or false.

// Edits

void InsertEmptySpans(int index, int count, InputContext* context);
// Null for a bad index.
TextSpan* InsertEmptySpan(int index, InputContext* context);
// Makes a new empty span the composing region and puts the cursor into it.
void InsertCursorSpan(int index, InputContext* context);
// A blank. `source` is a `TextSpan::Source`.
TextSpan* InsertSeparatorSpan(int index, int source, InputContext* context);

struct DeleteSpansOptions {
  bool keep_deleted = false;  // in `deleted_span` of the span before, for a later revert
  bool repair_cursor = true;  // to the end of a span, or into a new empty one
};
// Deletes the spans from `start` up to `end`.
void DeleteSpans(int start, int end, DeleteSpansOptions options, InputContext* context);
// The cursor is repaired.
void DeleteSpan(int index, bool keep_deleted, InputContext* context);

// Takes the place of a selection.
void SetCursor(int index, int character, InputContext* context);
// Typing goes on there: the span is the composing region alone.
void ComposeSpan(int index, int character, InputContext* context);
// Keeps the other end of a selection.
void MoveCursorToEndOfSpan(int index, InputContext* context);

// The second part of the span, from `character` on, becomes a span of its own behind it. A cursor
// at the cut stays before it, a selection that starts there moves on. Both parts lose their
// candidates, and their touch points unless there is one for each character.
void SplitTextSpan(int index, int character, InputContext* context);
// Joins the next `count` spans to the span, which takes the last one's candidates if asked to.
void MergeFollowingSpans(int index, int count, bool keep_last_candidates, InputContext* context);

// Draws the ends of a selection off the spans that they only touch.
void FitSelectionToSpans(InputContext* context);
// Leaves a cursor where typing can go on. Nothing happens without a selection.
void DeleteSelectedText(bool keep_deleted, InputContext* context);

// Fills the empty span that the cursor is in, and selects the text.
void SetCursorSpanText(std::string_view text, InputContext* context);

// Gives the touches of a key press to the composing span at the cursor, or to a new one there.
void AttachTouchDataToComposing(const TouchData& touch_data, InputContext* context);

// Makes the span's transliteration, the keys as they were typed, its second candidate.
void AddLiteralCandidate(int index, InputContext* context);
void AddLiteralCandidatesToComposing(InputContext* context);

// Removes each run of three zero width non-joiners before the cursor in its span; true if there
// was one.
bool RemoveZwnjTriplesBeforeCursor(InputContext* context);

// Count up; no id is ever given out again.
int NextSavedSpanId(InputContext* context);
int NextCandidateId(InputContext* context);

// Selection and cursor

bool HasSelection(const InputContext& context);
// The selection lies within the spans.
bool IsValidFor(const InputContext& context);
bool IsSelectionStartInsideSpan(const InputContext& context);
bool IsSelectionEndInsideSpan(const InputContext& context);

// False with a selection and for the cursor in another span.
bool IsCursorAtEndOfSpan(const InputContext& context, int index);
bool IsCursorInsideSpan(const InputContext& context, int index);
bool IsCursorAtStartOfNonEmptySpan(const InputContext& context, int index);

// The selection starts at the end of a span with a transliteration, from which a backspace takes a
// key, not a character.
bool IsCursorAtEndOfTypedSpan(const InputContext& context);
bool IsCursorAtEndOfContext(const InputContext& context);
// As after a composing region was aborted: nothing has been typed since.
bool IsEmptyCursorSpanAlone(const InputContext& context);
// Something is being composed at the end of the text, and none of it by editing.
bool IsTypingAtEndOfContext(const InputContext& context);

// Spans

// The span is the whole composing region and waits for a word.
bool IsEmptyComposingSpan(const InputContext& context, int index);
bool IsNextToNonSeparator(const InputContext& context, int index);
bool IsComposingPartialSelection(const InputContext& context);
bool IsLastComposingSpanGestureWithOriginal(const InputContext& context);
// Whether the quotation mark (a code point) stands an even number of times in the text up to the
// composing end. True with a selection.
bool HasEvenNumberOfQuotations(const InputContext& context, int32_t quotation_mark);

int LastComposingSpanIndex(const InputContext& context);
std::optional<int> LastComposingSpanWithCandidates(const InputContext& context);
// The word before the span in the same sentence, -1 for none.
int FindPreviousCommittedSpan(const InputContext& context, int index);
// The language (`locale_id`) of the nearest span before that has one, within 15 spans and the same
// sentence; 0 for none.
int FindRecentSpanLanguage(const InputContext& context, int index);
// Null when there is none.
const TextSpan* GetSpanFromEnd(const InputContext& context, int index, bool from_end);
// What was deleted right before the span and after a separator; null for nothing.
const TextSpan* GetDeletedSpanBefore(const InputContext& context, int index);
// Whoever deleted the space before the span wants none there, nor does who writes it in place of a
// word that had none, as in "3.5".
bool IsSpaceUnwantedBefore(const InputContext& context, int index);
// "Mr. " and its like: the full stop ends no sentence, though it may look so, and a name follows.
bool IsBehindTitle(const InputContext& context, int index);

// Characters

// Both parts of a text that is cut at a character; a text that is too short goes to the first.
std::string_view FirstCharacters(std::string_view text, int count);
std::string_view TextFromCharacter(std::string_view text, int character);

int NumCodepointsInSpans(const InputContext& context, int start, int end);
int NumCodepointsBeforeCursor(const InputContext& context);
// How many code points one backspace removes: all that look like one character, at most 8.
int NumCodepointsInLastCharacter(const InputContext& context);
// The code point `n` places before the end of the span that the cursor is in, 0 for the last one.
std::optional<int32_t> GetCodepointBeforeCursor(const InputContext& context, int n);

// Views of some of the spans, good until the context changes

using SpanView = absl::Span<const TextSpan* const>;

std::string JoinTexts(SpanView spans, std::string_view separator = "");

// The spans from `start` up to `end`, as far as there are any.
SpanView SpansBetween(const InputContext& context, int start, int end);
// Up to and including the one where the selection ends.
SpanView GetTextSpanTextsBeforeCursor(const InputContext& context);
// From the one where the selection starts up to, not including, the one where it ends.
SpanView GetSelectedSpans(const InputContext& context);
std::vector<const TextSpan*> GetFullySelectedSpans(const InputContext& context);
SpanView ComposingSpans(const InputContext& context);
SpanView TextsBeforeComposing(const InputContext& context);
SpanView TextsFollowingComposing(const InputContext& context);

// Texts

// The last word or part of a word before the cursor with all that follows it; the selected text
// when there is one.
std::string GetTextPrecedingCursor(const InputContext& context);
// Null when there is none.
const TextSpan* GetLastWordSpanBeforeCursor(const InputContext& context);
std::string GetSelectedText(const InputContext& context);
std::string GetTextAfterCursor(const InputContext& context);
std::string GetComposingText(const InputContext& context);
// Empty while a gesture has no word yet.
std::string JoinComposingTexts(const InputContext& context, std::string_view separator = "");
// The keys as they were typed, between the separators as they are.
std::string GetComposingLiteral(const InputContext& context);
// The text of the spans before `end`, with "<S>" where a sentence starts.
std::string GetTextWithSentenceMarkers(const InputContext& context, int end);

// For verbose logs only: it holds the text.
std::string InputContextDebugString(const InputContext& context);
// `source` is a `TextSpan::Source`.
std::string_view SpanSourceName(int source);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_INPUTCONTEXT_IC_UTILS_H_
