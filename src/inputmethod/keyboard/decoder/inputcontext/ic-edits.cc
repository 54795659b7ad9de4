/*
 * Edits the spans of an input context in place and keeps the indexes into them in step: the
 * composing region, the selection and the revertible span. Spans come in through InsertEmptySpans
 * and go through DeleteSpans, which shift these indexes; splitting, merging and deleting a
 * selection build on the two and then set right what a shift alone can't know. The region is half
 * open, from its first span up to the one behind its last, while the end of the selection names a
 * span and a character in it. Places in a text count characters, not bytes. Deleted text can be
 * kept as a chain of records on the span before it.
 */
#include <algorithm>
#include <limits>
#include <optional>
#include <string>
#include <utility>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

constexpr int kKeptHistoryDepth = 15;

bool HasSpan(const InputContext& context, int index) {
  return index >= 0 && index < context.spans_size();
}

void SetComposingRegion(int start, int end, InputContext* context) {
  context->set_start_of_composing_span_index(start);
  context->set_end_of_composing_span_index(end);
}

void SetSelectionStart(int span, int character, InputContext* context) {
  context->set_start_of_selection_span_index(span);
  context->set_start_of_selection_character_index(character);
}

void SetSelectionEnd(int span, int character, InputContext* context) {
  context->set_end_of_selection_span_index(span);
  context->set_end_of_selection_character_index(character);
}

// What is kept of a span that goes: a word that was changed and then deleted comes back as it was
// before the change.
TextSpan* DeletedSpanRecord(TextSpan* span) {
  const TextSpan& original = span->original_span();
  // An unset original_span reads as an empty message with id 0, so a span without one is its own
  // record.
  const bool changed = original.segment_id() != 0 && !original.text().empty();
  return changed ? span->mutable_original_span() : span;
}

// Hangs each of the spans from `start` up to `end`, which are about to go, on the one before it, so
// that the span before `start` gets the whole chain. At the start of the text the chain is
// returned.
TextSpan KeepDeletedSpans(int start, int end, InputContext* context) {
  // Goes backwards so that a record already carries what was deleted behind it when it moves on.
  // Deleting "b" and "c" behind "a" hangs "c" on "b", then "b" with "c" on "a".
  for (int i = end - 1; i >= start; --i) {
    TextSpan* record = DeletedSpanRecord(context->mutable_spans(i));
    // An empty span only hands on what was deleted behind it.
    if (i < end - 1 && record->text().empty()) record = record->mutable_deleted_span();
    TruncateSpanHistory(record, kKeptHistoryDepth);
    // No span stands before the first one to hold the record. It goes back without a new id;
    // DeleteSpans gives it one when it hangs it on a new cursor span.
    if (i == 0) return *record;
    TextSpan* holder = context->mutable_spans(i - 1)->mutable_deleted_span();
    if (record->text().empty()) continue;
    record->set_segment_id(NextSavedSpanId(context));
    // What the holder had before ends up in the span that is about to go, and goes with it.
    holder->Swap(record);
  }
  return TextSpan();
}

// Where an index of a span goes when the spans from `start` up to `end` are deleted.
int IndexAfterDeletion(int index, int start, int end) {
  // Deleting from 2 up to 4 takes 5 to 3 and 4 to 2; 3, which is itself deleted, goes to 2, and 1
  // stays.
  if (index >= end) return index - (end - start);
  return std::min(index, start);
}

void MoveIndexesAfterDeletion(int start, int end, InputContext* context) {
  const auto moved = [&](int index) { return IndexAfterDeletion(index, start, end); };
  const auto deleted = [&](int index) { return index >= start && index < end; };
  if (context->has_revertible_span_index()) {
    const int revertible = context->revertible_span_index();
    // A revertible span that is gone can't be reverted, so its index isn't passed on to the span
    // that takes its place.
    context->set_revertible_span_index(deleted(revertible) ? -1 : moved(revertible));
  }
  // An end of 0 means that there is no region to move. A region that is deleted whole comes out
  // empty here; DeleteSpans widens it to one span afterwards.
  if (context->end_of_composing_span_index() > 0) {
    SetComposingRegion(moved(context->start_of_composing_span_index()),
                       moved(context->end_of_composing_span_index()), context);
  }
  // The old index is kept because, once moved, it no longer tells whether its span went. If it
  // did, the old character has no meaning in the span now standing there.
  const int selection_start = context->start_of_selection_span_index();
  context->set_start_of_selection_span_index(moved(selection_start));
  if (deleted(selection_start)) context->set_start_of_selection_character_index(0);
  const int selection_end = context->end_of_selection_span_index();
  context->set_end_of_selection_span_index(moved(selection_end));
  if (deleted(selection_end)) context->set_end_of_selection_character_index(0);
}

// A cursor before a word goes behind the span before it.
void RepairCursor(InputContext* context) {
  if (context->end_of_selection_span_index() < 1) return;
  // The cursor was behind all that is left, so it goes to the end of the last span. With no spans
  // at all, nothing happens here and DeleteSpans puts in a cursor span.
  if (context->end_of_selection_span_index() >= context->spans_size()) {
    MoveCursorToEndOfSpan(context->spans_size() - 1, context);
  }
  const int end = context->end_of_selection_span_index();
  // An empty span is a place to type in and keeps its cursor.
  if (end >= 1 && HasSpan(*context, end) && context->end_of_selection_character_index() == 0 &&
      !context->spans(end).text().empty()) {
    MoveCursorToEndOfSpan(end - 1, context);
  }
}

// Also true of an empty span without touch points.
bool HasTouchPointForEachCharacter(const TextSpan& span) {
  return span.touch_data().touch_points_size() == TextSpanCharLength(span);
}

// Gives the touch points from `character` on to the second part of a typed span that is being
// split. Where it is unknown which point belongs to which character, both parts lose them.
void SplitTouchPoints(int character, TextSpan* first, TextSpan* second) {
  // With four characters and four points, a split at 1 leaves point 0 in the first part and moves
  // 1 to 3 to the second. A gesture has no such match, and a transliteration means that the text
  // isn't what was typed.
  const bool typed = first->source() == TextSpan::TAP || first->source() == TextSpan::USER_EDIT;
  if (typed && !first->touch_data().is_gesture() && HasTouchPointForEachCharacter(*first) &&
      first->transliteration().empty()) {
    auto* points = first->mutable_touch_data()->mutable_touch_points();
    for (int i = character; i < points->size(); ++i) {
      second->mutable_touch_data()->add_touch_points()->Swap(points->Mutable(i));
    }
    points->DeleteSubrange(character, points->size() - character);
    second->mutable_touch_data()->set_is_gesture(false);
    second->set_source(TextSpan::TAP);
    return;
  }
  if (TextSpanIsWholeWord(*first)) first->set_source(TextSpan::TAP);  // neither part is one
  // Copied after the line above may have changed it, so that both parts of a whole word become
  // typed ones.
  if (first->has_source()) second->set_source(first->source());
  first->clear_touch_data();
  first->clear_transliteration();
}

// Joins the span behind `index` to it; its candidates stay behind.
void MergeNextSpan(int index, InputContext* context) {
  TextSpan* span = context->mutable_spans(index);
  const TextSpan& next = context->spans(index + 1);
  // Measured before the text grows, since places in the next span move up by this much: when "ab"
  // takes in "cd", a cursor at 1 of "cd" goes to 3.
  const int length = TextSpanCharLength(*span);
  // If either text is empty, the joined text is the same as one of the two, and the source needs
  // no change.
  const bool grows = length > 0 && !next.text().empty();
  if (grows && TextSpanIsWholeWord(*span) && next.source() != span->source()) {
    span->set_source(TextSpan::TAP);  // a word of which a part was typed is like a typed one
  }
  if (grows && span->source() == TextSpan::AUTO_CORRECTION) {
    span->set_source(TextSpan::TAP);
    span->clear_original_span();  // to take the correction back would take the rest along
  }
  span->mutable_text()->append(next.text());
  if (next.touch_data().touch_points_size() > 0) {
    span->mutable_touch_data()->mutable_touch_points()->MergeFrom(next.touch_data().touch_points());
  }
  // The joined span ends where the next one did, so what was deleted behind that one now belongs
  // here and replaces the span's own record.
  if (next.has_deleted_span()) *span->mutable_deleted_span() = next.deleted_span();
  // The higher id of the two stays, and an id of 0 doesn't replace one that was given.
  if (next.segment_id() >= 1 && next.segment_id() > span->segment_id()) {
    span->set_segment_id(next.segment_id());
  }
  span->clear_candidates();
  span->clear_transliteration();  // it would stand for a part of the text only, and replace it all

  // The indexes first: a cursor that still stood in the deleted span would be put elsewhere.
  if (context->start_of_composing_span_index() == index + 1) {
    // Left as it was, the start would point to the span behind the joined one once the deletion is
    // done.
    context->set_start_of_composing_span_index(index);
  }
  if (context->end_of_composing_span_index() == index + 2) {
    context->set_end_of_composing_span_index(index + 1);
  }
  if (context->start_of_selection_span_index() == index + 1) {
    SetSelectionStart(index, context->start_of_selection_character_index() + length, context);
  }
  if (context->end_of_selection_span_index() == index + 1) {
    SetSelectionEnd(index, context->end_of_selection_character_index() + length, context);
  }
  // Nothing is kept as deleted, because the text lives on in the joined span.
  DeleteSpan(index + 1, /*keep_deleted=*/false, context);
}

// A word that was finished before the user went back into it: what it was is worth keeping.
bool KeepsOriginalWhenEdited(const TextSpan& span) {
  return span.source() == TextSpan::GESTURE ||
         (span.source() != TextSpan::USER_EDIT && span.segment_id() != 0);
}

// Notes the touch points of the characters from `start` up to `end`, which go.
void KeepDeletedTouchPoints(int start, int end, TextSpan* span) {
  // A selection may reach past the points, so the loop stops at whichever ends first. The points
  // are copied and stay in the touch data as well.
  for (int i = start; i < std::min(end, span->touch_data().touch_points_size()); ++i) {
    span->add_deleted_touch_point_indexes(i);
    *span->add_deleted_touch_points() = span->touch_data().touch_points(i);
  }
}

// Cuts the spans so that the selection covers whole ones.
void SplitAtSelection(InputContext* context) {
  // The end is cut first, while the start still stands in the same span at the same character.
  // With 2 to 4 of "abcdef" selected, the first cut gives "abcd" and "ef", the second "ab", "cd"
  // and "ef", and the selection covers "cd".
  if (IsSelectionEndInsideSpan(*context)) {
    SplitTextSpan(context->end_of_selection_span_index(),
                  context->end_of_selection_character_index(), context);
  }
  if (!IsSelectionStartInsideSpan(*context)) return;
  const int index = context->start_of_selection_span_index();
  SplitTextSpan(index, context->start_of_selection_character_index(), context);
  // A space left at the end of the first part becomes a separator of its own: "so " turns into
  // "so" and " ".
  const TextSpan& left = context->spans(index);
  if (left.is_separator() || left.text().empty() || left.text().back() != ' ') return;
  SplitTextSpan(index, TextSpanCharLength(left) - 1, context);
  context->mutable_spans(index + 1)->set_is_separator(true);
}

// Typing must not go on in a separator, nor in front of a word.
void EnsureCursorSpan(InputContext* context) {
  const int index = context->start_of_selection_span_index();
  const int character = context->start_of_selection_character_index();
  // An index without a span means the end of the text, so the new span is appended.
  if (!HasSpan(*context, index)) return InsertCursorSpan(context->spans_size(), context);
  const TextSpan& span = context->spans(index);
  if (span.is_separator() && character == TextSpanCharLength(span)) {
    InsertCursorSpan(index + 1, context);
  } else if (index == 0 && character == 0 && !span.text().empty()) {
    // There is no span before the first one whose end could take the cursor, so an empty one is
    // put in front of the word.
    InsertCursorSpan(0, context);
  }
}

}  // namespace

void InsertEmptySpans(int index, int count, InputContext* context) {
  auto* spans = context->mutable_spans();
  // An index equal to the size is allowed and appends.
  if (index < 0 || count <= 0 || index > spans->size()) return;
  for (int i = 0; i < count; ++i) spans->Add();
  // Only pointers are turned round, so the spans that were there stay at their addresses. The new
  // ones go from the end to `index`, and the others keep their order.
  std::rotate(spans->pointer_begin() + index, spans->pointer_end() - count, spans->pointer_end());

  const auto moved = [&](int i) { return i >= index ? i + count : i; };
  // The end is exclusive and therefore moves only when it is greater than `index`. One span put in
  // at 3 leaves a region from 1 up to 3 alone; at 2 it widens it to 4, and at 1 it moves the whole
  // region to 2 up to 4.
  const int composing_end = context->end_of_composing_span_index();
  if (composing_end > 0) {
    SetComposingRegion(moved(context->start_of_composing_span_index()),
                       composing_end > index ? composing_end + count : composing_end, context);
  }
  // A cursor in the span at `index` moves back with its text and doesn't enter the new span.
  context->set_start_of_selection_span_index(moved(context->start_of_selection_span_index()));
  context->set_end_of_selection_span_index(moved(context->end_of_selection_span_index()));
  if (context->has_revertible_span_index()) {
    context->set_revertible_span_index(moved(context->revertible_span_index()));
  }
}

TextSpan* InsertEmptySpan(int index, InputContext* context) {
  if (index < 0 || index > context->spans_size()) return nullptr;
  InsertEmptySpans(index, 1, context);
  return context->mutable_spans(index);
}

// The new span becomes the whole composing region and takes the cursor, whatever was composed or
// selected before.
void InsertCursorSpan(int index, InputContext* context) {
  TextSpan* span = InsertEmptySpan(index, context);
  if (span == nullptr) return;
  span->set_source(TextSpan::AUTO_GENERATED);
  span->set_text("");
  span->set_is_separator(false);
  ComposeSpan(index, 0, context);
}

// The cursor isn't put into the separator; indexes at or behind it just move on. `source` must be
// the number of a TextSpan::Source.
TextSpan* InsertSeparatorSpan(int index, int source, InputContext* context) {
  TextSpan* span = InsertEmptySpan(index, context);
  if (span == nullptr) return nullptr;
  span->set_source(static_cast<TextSpan::Source>(source));
  span->set_text(" ");
  span->set_is_separator(true);
  return span;
}

void DeleteSpans(int start, int end, DeleteSpansOptions options, InputContext* context) {
  VLOG(3) << "start_index: " << start << "; end_index: " << end
          << "; input_context: " << InputContextDebugString(*context);
  if (start < 0 || start >= end || end > context->spans_size()) return;
  // This and the cut edge are read before the deletion, which changes the indexes and may take the
  // first span away.
  const bool cursor_was_in_first = context->start_of_selection_span_index() == 0;
  const bool at_cut_edge = start == 0 && context->spans(0).at_cut_edge();
  TextSpan first_deleted;
  // The records are made while the spans are still there, and the holder before `start` keeps its
  // place through the deletion.
  if (options.keep_deleted) first_deleted = KeepDeletedSpans(start, end, context);
  context->mutable_spans()->DeleteSubrange(start, end - start);
  MoveIndexesAfterDeletion(start, end, context);
  if (options.repair_cursor) {
    RepairCursor(context);
    // At the start of the text RepairCursor has no earlier span to go to, so a cursor that would
    // stand in front of a word gets an empty span. That span also holds the records for which
    // KeepDeletedSpans found no holder.
    if (context->spans().empty() ||
        (cursor_was_in_first && start == 0 && context->start_of_selection_character_index() == 0 &&
         !context->spans(0).text().empty())) {
      InsertCursorSpan(0, context);
      if (options.keep_deleted) {
        TextSpan* holder = context->mutable_spans(0)->mutable_deleted_span();
        if (!first_deleted.text().empty()) {
          first_deleted.set_segment_id(NextSavedSpanId(context));
          *holder = std::move(first_deleted);
        }
      }
    }
  }
  // The text that was cut off still goes on before the first span.
  if (at_cut_edge && !context->spans().empty()) context->mutable_spans(0)->set_at_cut_edge(true);
  // The region must not be left empty. If it was 2 up to 3 and span 2 went, it comes out as 2 up
  // to 2 and is widened to 3, which takes in the span that followed or the place behind the last
  // one.
  const int composing_start = context->start_of_composing_span_index();
  if (context->end_of_composing_span_index() <= composing_start) {
    context->set_end_of_composing_span_index(composing_start + 1);
  }
}

void DeleteSpan(int index, bool keep_deleted, InputContext* context) {
  DeleteSpansOptions options;
  options.keep_deleted = keep_deleted;
  DeleteSpans(index, index + 1, options, context);
}

void SetCursor(int index, int character, InputContext* context) {
  SetSelectionStart(index, character, context);
  SetSelectionEnd(index, character, context);
}

void ComposeSpan(int index, int character, InputContext* context) {
  SetComposingRegion(index, index + 1, context);
  SetCursor(index, character, context);
}

void MoveCursorToEndOfSpan(int index, InputContext* context) {
  if (!HasSpan(*context, index)) return;
  // Asked before the end moves, as two ends that have come apart would look like a selection. A
  // real selection keeps its start, while a cursor takes both ends along.
  const bool selection = HasSelection(*context);
  const int old_index = context->end_of_selection_span_index();
  // An edge of the region that stood at the cursor's span goes with it: with the cursor in span 3
  // and a region from 2 up to 4, a move to span 2 leaves 2 up to 3.
  if (context->start_of_composing_span_index() == old_index) {
    context->set_start_of_composing_span_index(index);
  }
  if (context->end_of_composing_span_index() == old_index + 1) {
    context->set_end_of_composing_span_index(index + 1);
  }
  const int character = TextSpanCharLength(context->spans(index));
  SetSelectionEnd(index, character, context);
  if (!selection) SetSelectionStart(index, character, context);
}

void SplitTextSpan(int index, int character, InputContext* context) {
  if (!HasSpan(*context, index) || character < 0) return;
  // Read before the insertion, which moves the region by its own rule; the corrections below need
  // the old edges.
  const int composing_start = context->start_of_composing_span_index();
  const int composing_end = context->end_of_composing_span_index();
  TextSpan* second = InsertEmptySpan(index + 1, context);
  // Fetched after the insertion and still the span to be split, because the new one went in behind
  // it.
  TextSpan* first = context->mutable_spans(index);
  const int length = TextSpanCharLength(*first);
  if (length < character) {
    LOG(ERROR) << "SplitTextSpan: invalid codepoint_index=" << character << " length=" << length;
    return;
  }
  // Has to come before the texts are set, since the touch points are compared with the length of
  // the whole text.
  SplitTouchPoints(character, first, second);
  first->clear_candidates();
  if (first->has_is_separator()) second->set_is_separator(first->is_separator());
  if (first->has_not_decodable()) second->set_not_decodable(first->not_decodable());
  // A copy, because the first part overwrites the text from which the second is still to be taken.
  const std::string text = first->text();
  TextSpanSetText(first, FirstCharacters(text, character), /*strip_zero_width_spaces=*/true);
  TextSpanSetText(second, TextFromCharacter(text, character), /*strip_zero_width_spaces=*/true);

  // A region that ended with the split span takes in the second part. One that began right behind
  // it now begins with the second part, where the insertion alone would have left that out.
  if (composing_end == index + 1) context->set_end_of_composing_span_index(index + 2);
  if (composing_start == index + 1) context->set_start_of_composing_span_index(index + 1);
  const bool selection = HasSelection(*context);
  const int selection_end = context->end_of_selection_character_index();
  // A cursor right at the cut stays at the end of the first part, but a selection that starts
  // there goes to the second, so that it doesn't begin with no text. In "abcd" cut at 2, a cursor
  // at 3 goes to character 1 of the second part.
  if (context->end_of_selection_span_index() == index && selection_end > character) {
    SetSelectionEnd(index + 1, selection_end - character, context);
  }
  const int selection_start = context->start_of_selection_character_index();
  if (!selection) {
    // Without a selection both ends have to stay together, so the start takes over what was
    // decided for the end.
    SetSelectionStart(context->end_of_selection_span_index(),
                      context->end_of_selection_character_index(), context);
  } else if (context->start_of_selection_span_index() == index && selection_start >= character) {
    SetSelectionStart(index + 1, selection_start - character, context);
  }
}

void MergeFollowingSpans(int index, int count, bool keep_last_candidates, InputContext* context) {
  if (index < 0) return;
  for (; count > 0 && index + 1 < context->spans_size(); --count) {
    // Copied before the merge, which deletes the span they belong to.
    google::protobuf::RepeatedPtrField<DecodedCandidate> candidates;
    // The last merge comes when the count is used up or the spans run out. Candidates saved any
    // earlier would be cleared again by the next merge.
    const bool last = count == 1 || index + 2 == context->spans_size();
    if (last && keep_last_candidates) candidates = context->spans(index + 1).candidates();
    MergeNextSpan(index, context);
    context->mutable_spans(index)->mutable_candidates()->MergeFrom(candidates);
  }
}

void FitSelectionToSpans(InputContext* context) {
  if (!HasSelection(*context) || !IsValidFor(*context)) return;
  const int end = context->end_of_selection_span_index();
  // An end before the first character of a span selects nothing of it. In "ab" and "cd", an end at
  // 0 of "cd" becomes 2 of "ab".
  if (end > context->start_of_selection_span_index() &&
      context->end_of_selection_character_index() == 0 && !context->spans(end).text().empty()) {
    SetSelectionEnd(end - 1, TextSpanCharLength(context->spans(end - 1)), context);
  }
  const int start = context->start_of_selection_span_index();
  const int length = TextSpanCharLength(context->spans(start));
  // Likewise a start behind the last character moves on to the next span. The end is read anew, as
  // it may have just moved; the start can't pass it, because it moves only while it stands in an
  // earlier span.
  if (start < context->end_of_selection_span_index() && length > 0 &&
      context->start_of_selection_character_index() == length) {
    SetSelectionStart(start + 1, 0, context);
  }
}

void DeleteSelectedText(bool keep_deleted, InputContext* context) {
  if (!HasSelection(*context) || !IsValidFor(*context)) return;
  if (context->end_of_selection_character_index() == 0 &&
      !context->spans(context->end_of_selection_span_index()).text().empty()) {
    return;
  }
  FitSelectionToSpans(context);

  // What is needed of the first span is noted here, before the splits and the deletion change it
  // or take it away.
  const int index = context->start_of_selection_span_index();
  const int character = context->start_of_selection_character_index();
  const bool within_span = context->end_of_selection_span_index() == index;
  const bool inside = IsSelectionStartInsideSpan(*context);
  TextSpan* span = context->mutable_spans(index);
  const bool starts_sentence = span->starts_sentence();
  const bool at_cut_edge = span->at_cut_edge();
  const bool not_decodable = span->not_decodable();
  // A word without a segment id is just marked as edited; one that was finished is copied as the
  // original instead.
  const bool edited = inside && span->segment_id() == 0;
  std::optional<TextSpan> original;
  if (inside && KeepsOriginalWhenEdited(*span)) original = *span;
  if (HasTouchPointForEachCharacter(*span)) {
    // Done before the split, while the points still match the characters of the whole word. A
    // selection that goes on into other spans takes the points to the end of this one.
    KeepDeletedTouchPoints(character,
                           within_span ? context->end_of_selection_character_index()
                                       : span->touch_data().touch_points_size(),
                           span);
  }

  // From here on the selection covers whole spans: with "el" of "hello" selected, the spans are
  // "h", "el" and "lo", and the middle one is deleted.
  SplitAtSelection(context);
  DeleteSpansOptions options;
  options.keep_deleted = keep_deleted;
  DeleteSpans(context->start_of_selection_span_index(), context->end_of_selection_span_index() + 1,
              options, context);
  // The deletion may leave the cursor behind a separator or in front of the first word.
  EnsureCursorSpan(context);

  if (index < context->spans_size()) {
    // Fetched again, because the span of the old pointer may be gone. At this index now stands
    // what is left of the first span, or whatever came into its place.
    span = context->mutable_spans(index);
    if (at_cut_edge) span->set_at_cut_edge(true);
    if (at_cut_edge && not_decodable) span->set_not_decodable(true);
    if (starts_sentence) span->set_starts_sentence(true);
    if (edited) span->set_edited(true);
    if (original) {
      span->set_source(TextSpan::USER_EDIT);
      *span->mutable_original_span() = *std::move(original);
      // The rest of the word no longer is the finished one, so it gives up the id, which lives on
      // in the original.
      span->clear_segment_id();
      if (!keep_deleted) span->clear_deleted_span();
    }
  }
  const int cursor_span = context->start_of_selection_span_index();
  // Whatever was composed before, the region shrinks to the span with the cursor.
  SetComposingRegion(cursor_span, cursor_span + 1, context);
}

void SetCursorSpanText(std::string_view text, InputContext* context) {
  const int index = context->end_of_selection_span_index();
  // Both ends of the selection must be in one span, and its start at character 0; otherwise
  // nothing changes.
  if (!HasSpan(*context, index) || context->start_of_selection_span_index() != index ||
      context->start_of_selection_character_index() != 0) {
    return;
  }
  TextSpan* span = context->mutable_spans(index);
  TextSpanSetText(span, text, /*strip_zero_width_spaces=*/true);
  // The length is taken from the span, not from `text`, which may lose characters when it is set.
  // The start stays at 0.
  context->set_end_of_selection_character_index(TextSpanCharLength(*span));
}

void AttachTouchDataToComposing(const TouchData& touch_data, InputContext* context) {
  DeleteSelectedText(/*keep_deleted=*/false, context);
  // Read after the deletion, which can move the region.
  const int end = context->end_of_composing_span_index();
  const int last = end - 1;
  if (!HasSpan(*context, last)) return;
  if (IsCursorInsideSpan(*context, last)) {
    SplitTextSpan(last, context->end_of_selection_character_index(), context);
    // The split widened the region by the second part; it is taken out again, so that the new span
    // can go between the two. "wo^rd" becomes "wo", the new span and "rd", with the region over
    // the first two.
    context->set_end_of_composing_span_index(end);
  }
  // An empty span takes the data itself, and no second one is needed.
  if (TextSpanIsEmpty(context->spans(last))) {
    *context->mutable_spans(last)->mutable_touch_data() = touch_data;
  } else if (IsCursorAtEndOfSpan(*context, last)) {
    *InsertEmptySpan(end, context)->mutable_touch_data() = touch_data;
    context->set_end_of_composing_span_index(end + 1);
    SetCursor(end, 0, context);
  } else {
    *InsertEmptySpan(last, context)->mutable_touch_data() = touch_data;
    // The cursor is neither in the last span nor at its end, so the data goes in front of that
    // span and the new span alone is composed.
    SetComposingRegion(last, end, context);
    SetCursor(last, 0, context);
  }
}

void AddLiteralCandidate(int index, InputContext* context) {
  if (!HasSpan(*context, index)) return;
  TextSpan* span = context->mutable_spans(index);
  auto* candidates = span->mutable_candidates();
  const auto is_literal = [](const DecodedCandidate& candidate) {
    return candidate.kind() == DecodedCandidate::KIND_TYPED_TEXT;
  };
  // The size of the list stands for "none found"; a candidate added at the end then has this very
  // index.
  const int old = static_cast<int>(
      std::find_if(candidates->begin(), candidates->end(), is_literal) - candidates->begin());
  const std::string& typed = span->transliteration();
  if (typed.empty()) {
    // Without a transliteration there is nothing literal to offer, so a literal left from earlier
    // goes.
    if (old < candidates->size()) candidates->DeleteSubrange(old, 1);
    return;
  }
  if (old == candidates->size()) candidates->Add();
  // Brings the literal to the front and leaves the others in their order.
  std::rotate(candidates->pointer_begin(), candidates->pointer_begin() + old,
              candidates->pointer_begin() + old + 1);
  DecodedCandidate* literal = candidates->Mutable(0);
  literal->set_kind(DecodedCandidate::KIND_TYPED_TEXT);
  literal->set_text(typed);
  literal->set_locale_id(span->locale_id());
  literal->set_candidate_id(NextCandidateId(context));
  // The search starts behind the literal, so it drops other candidates with the same text and not
  // the literal itself.
  candidates->erase(std::remove_if(candidates->begin() + 1, candidates->end(),
                                   [&](const DecodedCandidate& c) { return c.text() == typed; }),
                    candidates->end());
  // The best other candidate stays first and the literal comes second. With "a" and "b" and a
  // typed "b", the list goes from literal "b", "a" to "a", literal "b". Alone, the literal stays
  // first.
  if (candidates->size() >= 2) candidates->SwapElements(0, 1);
}

void AddLiteralCandidatesToComposing(InputContext* context) {
  if (IsComposingPartialSelection(*context)) return;
  for (int i = context->start_of_composing_span_index();
       i < std::min(context->end_of_composing_span_index(), context->spans_size()); ++i) {
    AddLiteralCandidate(i, context);
  }
}

bool RemoveZwnjTriplesBeforeCursor(InputContext* context) {
  constexpr std::string_view kTriple = "\u200C\u200C\u200C";
  const int index = context->start_of_selection_span_index();
  if (!HasSpan(*context, index)) return false;
  std::string text = context->spans(index).text();
  bool changed = false;
  for (size_t at; (at = text.find(kTriple)) != text.npos; changed = true) {
    // The search finds bytes, while the cursor counts characters: a triple is 9 bytes but 3
    // characters.
    const int before = Utf8LengthInChars(std::string_view(text).substr(0, at));
    const int start = context->start_of_selection_character_index();
    // A triple that ends behind the start of the selection stays, and so do those after it. With
    // one character before the triple and the cursor at 4, the triple goes and the cursor comes to
    // 1.
    if (before + 3 > start) break;
    text.erase(at, kTriple.size());
    context->set_start_of_selection_character_index(start - 3);
    // An end in the same span stands behind the removed characters too; in another span it isn't
    // touched.
    if (context->end_of_selection_span_index() == index) {
      context->set_end_of_selection_character_index(context->end_of_selection_character_index() -
                                                    3);
    }
  }
  if (changed) {
    TextSpanSetText(context->mutable_spans(index), text, /*strip_zero_width_spaces=*/false);
  }
  return changed;
}

namespace {

// The numbers begin anew where a host's context has used them up.
int NextNumber(int last) { return last < std::numeric_limits<int>::max() ? last + 1 : 1; }

}  // namespace

int NextSavedSpanId(InputContext* context) {
  // The counter is stored in the context, so the numbers go on from one edit to the next.
  context->set_segment_counter(NextNumber(context->segment_counter()));
  return context->segment_counter();
}

int NextCandidateId(InputContext* context) {
  context->set_last_candidate_id(NextNumber(context->last_candidate_id()));
  return context->last_candidate_id();
}

}  // namespace decoder
}  // namespace keyboard
