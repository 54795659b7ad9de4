/*
 * Turns the messages of a streaming recogniser into spans at the cursor. Dictated text is pending
 * as long as its span has segment id 0, and numbering the span makes it final. `BeginVoiceInput`
 * settles what is there and resets the word counts, `Transform` takes the pending text out and
 * writes each update piece by piece, and `EndVoiceInput` settles the rest and reports the words.
 * Between updates the start of the composing region tells where pending text may begin, so
 * whatever moves it decides what the next update can replace.
 */
#include "inputmethod/keyboard/decoder/runtime5/transform/voice-transformer.h"

#include <algorithm>
#include <string>
#include <vector>

#include "base/logging.h"
#include "i18n/utf8/unicode_property.h"
#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/metrics/pelltrax-logger-interface.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/proto/plenquorix_transcription.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-interface.h"
#include "inputmethod/keyboard/decoder/runtime5/learning/vocabulary-store.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/span-edits.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

using plenquorix::transcription::StreamingInputContext;
using plenquorix::transcription::StreamingTextSpan;
using speech::common::AlternateParams;
using speech::common::RecognitionClientAlternates;

// Spaces and empty spans stay at 0, and a span that has a number keeps it, so a second call
// changes nothing.
void FinishSpan(int index, InputContext* context) {
  TextSpan* const span = context->mutable_spans(index);
  if (TextSpanIsAllWhitespace(*span) || span->text().empty() || span->segment_id() != 0) return;
  span->set_segment_id(NextSavedSpanId(context));
}

// Final spans come first.
bool IsValid(const StreamingInputContext& update) {
  // An empty update is refused as well, or it would wipe the pending text. The order matters
  // because a final piece commits all that stands before the cursor, and an open span in front of
  // it would become final with it.
  return !update.spans().empty() &&
         std::is_partitioned(update.spans().begin(), update.spans().end(),
                             [](const StreamingTextSpan& span) { return span.is_final(); });
}

// Where the words of a text begin and end, in characters.
std::vector<std::pair<int, int>> FindWords(const std::vector<int32_t>& text) {
  // Each pair is the first character and the one past the last: "été two words" gives 0 to 3, 4 to
  // 7 and 8 to 13.
  std::vector<std::pair<int, int>> words;
  bool in_word = false;
  for (int i = 0; i < static_cast<int>(text.size()); ++i) {
    const bool was_in_word = in_word;
    in_word = !IsWhitespaceCodepoint(text[i]);
    if (in_word && !was_in_word) words.emplace_back(i, i);
    if (in_word) words.back().second = i + 1;
  }
  return words;
}

// The recogniser counts words or bytes; everybody else counts characters.
void AddAlternatives(const StreamingTextSpan& streaming_span, TextSpan* span) {
  const RecognitionClientAlternates& alternatives = streaming_span.alternates();
  const std::string_view text = streaming_span.text();
  const auto words = FindWords(CodepointsFromUtf8(text));
  for (const auto& part : alternatives.span()) {
    // Added up in 64 bits, so that a large start and length cannot overflow and slip past the
    // checks below.
    const int64_t part_end = static_cast<int64_t>(part.start()) + part.length();
    int start, end;
    // Has to come before the indexing below: a length of 0 at start 0 would read `words[-1]`.
    if (part.start() < 0 || part.length() < 1) continue;
    if (alternatives.unit() == AlternateParams::UTF8_BYTES) {
      if (part_end > static_cast<int64_t>(text.size())) continue;
      // In "été two words" the bytes 6 to 9 are "two". The first 6 bytes hold 4 characters and the
      // first 9 hold 7, so the candidate starts at 4 with length 3.
      start = Utf8CodepointCount(text.substr(0, part.start()));
      end = Utf8CodepointCount(text.substr(0, part_end));
    } else {
      if (part_end > static_cast<int64_t>(words.size())) continue;
      // Two words from word 1 on reach from the start of "two" to the end of "words", 4 to 13,
      // with the space between them.
      start = words[part.start()].first;
      end = words[part_end - 1].second;
    }
    TextViewCandidate* const candidate = span->add_text_view_candidates();
    candidate->set_start(start);
    candidate->set_length(end - start);
    // Texts and scores are parallel lists: one of each is added per alternative.
    for (const auto& alternative : part.alternates()) {
      candidate->add_texts(alternative.text());
      candidate->add_scores(alternative.confidence());
    }
  }
}

}  // namespace

VoiceTransformer::VoiceTransformer(const LanguageUtilsInterface* language_utils,
                                   const DecodingContext* decoding_context,
                                   PelltraxLoggerInterface* pelltrax_logger,
                                   const VocabularyStoreInterface* vocabulary_store)
    : language_utils_(language_utils),
      decoding_context_(decoding_context),
      pelltrax_logger_(pelltrax_logger),
      vocabulary_store_(vocabulary_store) {
  CHECK(language_utils != nullptr);
  CHECK(decoding_context != nullptr);
}

void VoiceTransformer::BeginVoiceInput(InputContext* context) {
  if (!IsValidFor(*context)) return;
  KeepTypedKeysAtCursor(context);
  // A selection that the user made is kept. Nothing is deleted yet: the first update removes the
  // selected text in `OpenCursorSpan`, and if none comes, `EndVoiceInput` just puts the cursor at
  // its end.
  if (!HasSelection(*context) && IsSelectionStartInsideSpan(*context)) SelectWord(context);
  CommitSpansBeforeCursor(context);
  FinishSpansPastCursor(context);
  // Text of an earlier dictation that the user has changed since is not pending any more.
  for (int i = 0; i < context->spans_size(); ++i) {
    // Goes over the whole context, since the two calls above leave out the cursor span and
    // everything outside the composing region.
    if (IsPendingDictation(context->spans(i))) FinishSpan(i, context);
  }
  final_words_ = 0;
  pending_words_ = 0;
}

// The word around the cursor, for the dictated text to replace it.
void VoiceTransformer::SelectWord(InputContext* context) const {
  const std::vector<int32_t> text =
      TextSpanCodepoints(context->spans(context->start_of_selection_span_index()));
  const auto is_letter = [&](int i) { return !language_utils_->IsSeparator(text[i]); };
  int start = context->start_of_selection_character_index();
  int end = start;
  // Both indexes are in range only because the caller has checked that the cursor is inside the
  // span. At the edge of a word nothing is selected and the dictated text goes beside it. In
  // "th^ree" the cursor is at 2 and the selection grows to 0 and 5.
  if (!is_letter(start - 1) || !is_letter(start)) return;
  while (start > 0 && is_letter(start - 1)) --start;
  while (end < static_cast<int>(text.size()) && is_letter(end)) ++end;
  context->set_start_of_selection_character_index(start);
  context->set_end_of_selection_character_index(end);
}

void VoiceTransformer::EndVoiceInput(InputContext* context) {
  if (!IsValidFor(*context)) return;
  SetCursor(context->end_of_selection_span_index(), context->end_of_selection_character_index(),
            context);
  CommitSpansBeforeCursor(context);
  // Pending words count too, as the line above has just committed them. `exchange` reads and
  // clears in one step, so a second call reports 0 and not the same words again.
  const int64_t words = final_words_.exchange(0) + pending_words_.exchange(0);
  if (pelltrax_logger_ != nullptr) {
    pelltrax_logger_->RecordLongHistogram("VoiceInput.session.wordsCommitted", words);
  }
}

void VoiceTransformer::Transform(InputContext* context, std::string_view streaming_context) {
  StreamingInputContext update;
  // A message that lacks required fields is good enough.
  if (!update.ParsePartialFromArray(streaming_context.data(), streaming_context.size())) {
    // A failed parse can leave some spans behind; without them `IsValid` refuses the update.
    update.Clear();
  }
  if (!IsValid(update) || !IsValidFor(*context)) {
    LOG(ERROR) << "Invalid Streaming Context. Ignoring the voice update.";
    return;
  }
  // The order matters. The cursor needs an empty span to write into, and the pending text has to
  // go before `CommitSpansBeforeCursor`, which would number it and move the start of the region
  // past it.
  OpenCursorSpan(context);
  FinishSpansPastCursor(context);
  RemovePendingText(context);
  CommitSpansBeforeCursor(context);
  UpdateFlags(context->start_of_selection_span_index(), context);

  // Open text comes again in full with each update, so its words are counted afresh, while final
  // text comes once and is added up.
  int pending_words = 0;
  for (const StreamingTextSpan& span : update.spans()) {
    ApplyStreamingSpan(span, context);
    const int words = language_utils_->CountWords(span.text());
    if (span.is_final()) {
      final_words_ += words;
    } else {
      pending_words += words;
    }
  }
  pending_words_ = pending_words;
  DropNeedlessSpaceBehindCursor(context);
}

// Leaves the cursor in an empty span of the composing region, in place of the selected text.
void VoiceTransformer::OpenCursorSpan(InputContext* context) const {
  int start = context->start_of_composing_span_index();
  if (HasSelection(*context)) {
    DeleteSelectedText(/*keep_deleted=*/false, context);
    // The deletion can leave the cursor in a span before the old start of the region, which then
    // has to reach back to it.
    start = std::min(start, context->start_of_selection_span_index());
    context->set_start_of_composing_span_index(start);
  }
  const int index = context->start_of_selection_span_index();
  if (context->spans(index).text().empty()) return;
  // Taken before the split and the insertion, so that the end can move by the number of spans
  // added. With the cursor inside the only span, "on^e", one span becomes three and the end goes
  // from 1 to 3.
  const int size = context->spans_size();
  const int end = context->end_of_composing_span_index();
  const int character = context->start_of_selection_character_index();
  if (IsSelectionStartInsideSpan(*context)) SplitTextSpan(index, character, context);
  // At character 0 the empty span goes before the text, otherwise behind it or behind the left
  // half of the split.
  const int cursor_span = character == 0 ? index : index + 1;
  InsertCursorSpan(cursor_span, context);
  context->set_start_of_composing_span_index(std::min(start, cursor_span));
  context->set_end_of_composing_span_index(
      std::max(end + context->spans_size() - size, cursor_span + 1));
}

// Removes what the last update left open, with the automatic space before it.
void VoiceTransformer::RemovePendingText(InputContext* context) const {
  const int cursor_span = context->start_of_selection_span_index();
  int first = context->start_of_composing_span_index();
  // Stops at the first pending span. By then `first` is past the last span that was not generated,
  // so it takes in just the automatic space directly before the dictation. In "say|[ |two| |w|^]"
  // it stays at 1, and spans 1 to 4 go.
  for (int i = first; i < cursor_span && !IsPendingDictation(context->spans(i)); ++i) {
    if (context->spans(i).source() != TextSpan::AUTO_GENERATED) first = i + 1;
  }
  if (first >= cursor_span) return;
  // What the first span knows about its place, such as the start of a sentence, stays.
  TextSpan span = context->spans(first);
  span.clear_text();
  span.clear_candidates();
  span.clear_source();
  span.clear_is_separator();
  span.clear_is_emoji();
  span.clear_voice_info();
  span.clear_text_view_candidates();
  *context->mutable_spans(cursor_span) = span;
  // Comes last because it shifts the indexes: the cursor span moves down to `first`.
  DeleteSpans(first, cursor_span, {/*keep_deleted=*/false, /*repair_cursor=*/true}, context);
}

void VoiceTransformer::UpdateFlags(int index, InputContext* context) const {
  TextSpan* const span = context->mutable_spans(index);
  // Only ever raised here: a span already known to start a sentence keeps that whatever stands
  // before it now.
  span->set_starts_sentence(span->starts_sentence() ||
                            language_utils_->IsStartOfSentence(*context, index));
  if (!span->text().empty() && language_utils_->IsSeparator(TextSpanCodepoints(*span)[0])) {
    span->set_is_separator(true);
  }
}

void VoiceTransformer::FinishSpans(int start, int end, InputContext* context) const {
  for (int i = start; i < end; ++i) {
    FinishSpan(i, context);
    UpdateFlags(i, context);
  }
}

void VoiceTransformer::CommitSpansBeforeCursor(InputContext* context) const {
  const int cursor_span = context->start_of_selection_span_index();
  const int start = context->start_of_composing_span_index();
  if (start < cursor_span && context->spans(cursor_span).text().empty()) {
    context->mutable_spans(cursor_span)->clear_candidates();  // they were for the words before
  }
  FinishSpans(start, cursor_span, context);
  // Takes the finished text out of the composing region, where `RemovePendingText` starts looking.
  context->set_start_of_composing_span_index(cursor_span);
}

void VoiceTransformer::FinishSpansPastCursor(InputContext* context) const {
  // One past the cursor span, which itself stays in the region and is not numbered.
  const int end = context->end_of_selection_span_index() + 1;
  FinishSpans(end, context->end_of_composing_span_index(), context);
  context->set_end_of_composing_span_index(end);
}

void VoiceTransformer::ApplyStreamingSpan(const StreamingTextSpan& streaming_span,
                                          InputContext* context) const {
  const std::vector<int32_t> text = CodepointsFromUtf8(streaming_span.text());
  for (size_t begin = 0, end; begin < text.size(); begin = end) {
    // A separator is a piece by itself and other characters run on to the next separator: "Smith.
    // Yes" gives "Smith", ".", " " and "Yes". Starting one past `begin` makes each round advance.
    end = begin + 1;
    const auto is_separator = [&](size_t i) { return language_utils_->IsSeparator(text[i]); };
    while (!is_separator(begin) && end < text.size() && !is_separator(end)) ++end;
    const std::string piece = CodepointsToUtf8(absl::MakeSpan(text).subspan(begin, end - begin));
    ApplyPiece(piece, streaming_span, /*is_first=*/begin == 0, context);
    if (streaming_span.is_final()) CommitSpansBeforeCursor(context);
  }
}

void VoiceTransformer::ApplyPiece(const std::string& piece, const StreamingTextSpan& streaming_span,
                                  bool is_first, InputContext* context) const {
  const int composing_start = context->start_of_composing_span_index();
  // This is the cursor span, as `FinishSpansPastCursor` has ended the region right behind it.
  int index = LastComposingSpanIndex(*context);
  TextSpan* const span = context->mutable_spans(index);
  TextSpanSetText(span, piece, /*strip_zero_width_spaces=*/true);
  span->set_source(TextSpan::VOICE_IME);
  span->clear_segment_id();  // of a text that the span has lost: this one is still pending
  span->clear_candidates();  // they were for what could come here
  span->mutable_voice_info()->set_word_count(language_utils_->CountWords(piece));
  span->mutable_voice_info()->set_locale(streaming_span.locale());
  if (is_first) {
    // The ranges count from the start of the whole streaming text, so they can reach beyond this
    // span, which holds its first piece only.
    if (streaming_span.is_final()) AddAlternatives(streaming_span, span);
    language_utils_->InsertAutoSpaceBeforeComposing(index, context);
    // The automatic space may have moved the piece one span on, so the index is looked up again
    // and `span` is not used from here.
    index = LastComposingSpanIndex(*context);
  }
  // Before the casing, which reads `starts_sentence`.
  UpdateFlags(index, context);
  ApplyCasing(*context, context->mutable_spans(index));
  // Before the cursor span goes in at `index + 1`, so that the space ends up behind the cursor:
  // "two" before "three" gives "two|[^]| |three".
  InsertSpaceBehind(index, *language_utils_, context);
  // The region goes on from where it began, so that the next update finds what is pending.
  InsertCursorSpan(index + 1, context);
  context->set_start_of_composing_span_index(composing_start);
}

void VoiceTransformer::ApplyCasing(const InputContext& context, TextSpan* span) const {
  const KeyboardRuntimeParams::CapsMode caps_mode = decoding_context_->caps_mode();
  // The first rule that fits wins: capitals throughout come before those for sentences or words.
  const auto change_case = [&](const std::string& text, bool starts_sentence) {
    if (context.shift_mode() == SHIFT_MODE_ALL ||
        caps_mode == KeyboardRuntimeParams::CAPS_MODE_CHARACTERS) {
      return language_utils_->ToUpperCase(text);
    }
    if (caps_mode == KeyboardRuntimeParams::CAPS_MODE_SENTENCES && starts_sentence) {
      return language_utils_->ToTitleCase(text);
    }
    if (caps_mode == KeyboardRuntimeParams::CAPS_MODE_WORDS) {
      return language_utils_->CapitalizeWords(text);
    }
    return text;
  };
  // The recogniser's capital is taken off first and put back only where the caps mode asks for it.
  // For sentences, "Hello There" becomes "hello there" and then "Hello there". Without a
  // vocabulary names cannot be told apart, so the text stays as it was sent before the rules
  // apply.
  std::string text = span->text();
  // Recognisers begin what they send with a capital; names keep theirs.
  if (vocabulary_store_ != nullptr && language_utils_->IsTitleCase(text) &&
      !vocabulary_store_->IsPersonalWord(text)) {
    text = language_utils_->ToLowerCase(text);
  }
  span->set_text(change_case(text, span->starts_sentence()));
  for (TextViewCandidate& candidate : *span->mutable_text_view_candidates()) {
    // Only an alternative for the very beginning can start the sentence: "aty" at 0 becomes "Aty",
    // "to worts" at 4 stays.
    const bool starts_sentence = span->starts_sentence() && candidate.start() == 0;
    for (std::string& alternative : *candidate.mutable_texts()) {
      alternative = change_case(alternative, starts_sentence);
    }
  }
}

}  // namespace decoder
}  // namespace keyboard
