/*
 * Writes decoded words into a candidate as text with an alignment, which marks words, separators
 * and literals and groups them by the number of input spans they cover. A bare text is split at
 * the separator, and words for a single span are simply joined. For several spans,
 * MapAlignmentToSpans first matches words to spans by their frames, FindEndsOfJoinedWords then
 * shifts borders by counting letters, and SpanCandidateBuilder walks spans and words side by side
 * to write the groups. That walk needs the words in the order of their frames and a span for each
 * of them.
 */
#include "inputmethod/keyboard/decoder/runtime5/candidates/hypothesis-candidates.h"

#include <cstdlib>
#include <string>
#include <utility>

#include "absl/strings/str_split.h"
#include "base/strings.h"
#include "i18n/utf8/keyboard_text.h"
#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/runtime5/candidates/candidate-alignment.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-interface.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

using fst::HypothesisAlignment;

constexpr std::string_view kUnfinishedMark = "\u200b";

// The text without the mark of an unfinished word, of which the candidate takes note.
std::string_view TakeUnfinishedMark(std::string_view text, DecodedCandidate* candidate) {
  // The mark takes three bytes in UTF-8, so "wor" with its mark shrinks from six bytes to three.
  // The result is a view into `text`, which must outlive it.
  if (!EndsWithZeroWidthSpace(text)) return text;
  candidate->set_ends_with_word_piece(true);
  return text.substr(0, text.size() - kUnfinishedMark.size());
}

// One side in Chinese letters is enough to do without a separator. `previous` is null before the
// first word, and then `next` decides alone.
bool AreWrittenTogether(const HypothesisAlignment* previous, const HypothesisAlignment& next) {
  return ContainsChineseLetter(next.text) ||
         (previous != nullptr && ContainsChineseLetter(previous->text));
}

void AddSeparator(const HypothesisAlignment& previous, const HypothesisAlignment& next,
                  std::string_view separator, CandidateAlignmentBuilder* builder) {
  // The boundaries and the word mark of 0 are written even when no separator text goes in, so the
  // two words stay divided.
  builder->AddBoundary();
  if (!AreWrittenTogether(&previous, next)) builder->AddText(separator);
  builder->MarkWord(0);
  // A separator gets a literal entry only next to a literal word, with 0 where the word has 1.
  // Candidates without literals carry no such entries.
  if (previous.is_literal || next.is_literal) builder->MarkLiteral(0);
  builder->AddBoundary();
}

// Writes no boundary: the caller must have closed the piece before.
void AddWord(std::string_view text, bool is_literal, CandidateAlignmentBuilder* builder) {
  builder->AddText(text);
  builder->MarkWord(1);
  if (is_literal) builder->MarkLiteral(1);
}

// Builds a candidate over several spans, one span group after the other.
class SpanCandidateBuilder {
 public:
  // Units, mapping, context and language utils are only referred to and must outlive the builder.
  // Span numbers in this class count from `start`, and spans behind the composing region are left
  // out.
  SpanCandidateBuilder(WordUnits units, const UnitSpans& mapping, const InputContext& context,
                       int start, std::string_view separator,
                       const LanguageUtilsInterface& language_utils, DecodedCandidate* candidate)
      : units_(units),
        mapping_(mapping),
        context_(context),
        start_(start),
        num_spans_(context.end_of_composing_span_index() - start),
        separator_(separator),
        language_utils_(language_utils),
        candidate_(candidate),
        builder_(candidate) {}

  // Spans without a word of their own stay open until the next word begins and then form a group.
  // For "the| |car" with two words, AddGroup(0) answers 1 and closes "the" with one span, span 1
  // adds its space, and span 2 first closes that space as a group of one.
  void Build() {
    int group = 0;  // its first span
    for (int span = 0; span < num_spans_;) {
      if (!HasNextUnit(span)) {
        AddSpanWithoutWord(span++);
        continue;
      }
      if (span != group) {
        builder_.EndGroup(span - group);
        builder_.AddBoundary();
      }
      group = AddGroup(span);
      // `span` is still the first span of the group and `group` already the one behind it, so the
      // difference is the number of spans covered.
      builder_.EndGroup(group - span);
      if (next_ < units_.size()) builder_.AddBoundary();
      // A gesture right behind this group needs to know whether a separator was already there.
      after_separator_ = Span(group - 1).is_separator();
      span = group;
    }
    builder_.Finish();
  }

 private:
  const TextSpan& Span(int i) const { return context_.spans(start_ + i); }

  // Compares with the first span of the next word, so that must be the span at which the walk
  // arrives, not one inside the previous group.
  bool HasNextUnit(int span) const {
    return next_ < units_.size() && mapping_.of_unit[next_].first == span;
  }

  bool IsCovered(int span) const { return mapping_.num_units[span] > 0; }

  // What parts two words stays; what stands inside a joined word goes.
  void AddSpanWithoutWord(int i) {
    const TextSpan& span = Span(i);
    after_separator_ = span.is_separator();
    if (!span.is_separator()) return;
    const bool is_edge = i == 0 || i == num_spans_ - 1;
    // The check for an edge comes first because span i - 1 or i + 1 would not exist there.
    if (!is_edge && !(IsCovered(i - 1) && IsCovered(i + 1))) return;
    builder_.AddText(span.text());
    if (previous() != nullptr && previous()->is_literal) builder_.MarkLiteral(0);
    builder_.MarkWord(0);
  }

  // Adds all words that share spans from this one on. Answers the span behind them.
  int AddGroup(int span) {
    // Words stay in one group as long as the next begins in the last span of the one before. With
    // "so| |howare", "how" and "are" both lie in span 2 and become the one group "how are".
    AddFirstWord(Span(span));
    for (;;) {
      // Moves on before anything else is asked, so that previous() is the word just written and
      // HasNextUnit() looks at the one to come.
      const int last = mapping_.of_unit[next_++].last;
      // The last word takes all spans that remain, so the candidate covers the input up to the
      // composing end.
      if (next_ == units_.size()) return num_spans_;
      if (!HasNextUnit(last)) return last + 1;
      AddSeparator(*previous(), units_[next_], separator_, &builder_);
      AddWord(UnitText(), units_[next_].is_literal, &builder_);
    }
  }

  void AddFirstWord(const TextSpan& span) {
    const HypothesisAlignment& unit = units_[next_];
    if (!after_separator_ && span.source() == TextSpan::GESTURE) {
      // Gestures follow each other without a space between them: it is only now inserted.
      if (!AreWrittenTogether(previous(), unit)) builder_.AddText(separator_);
      builder_.MarkWord(0);
      // The inserted separator replaces nothing in the input, so its group covers 0 spans and the
      // counts still add up to the number of spans.
      builder_.EndGroup(0);
      builder_.AddBoundary();
    }
    // Keys that become text, or were corrected, show what was decoded last: its capitals are not
    // the user's.
    const std::string& typed = TextSpanLiteral(span);
    // A lone word keeps the form in which it was decoded. Text that lower case leaves unchanged,
    // such as digits, passes on no capital; "Teh" does and turns "the" into "The".
    const bool is_capitalized = units_.size() > 1 && !typed.empty() &&
                                typed != language_utils_.ToLowerCase(typed) &&
                                language_utils_.IsTitleCase(typed);
    const std::string_view text = UnitText();
    AddWord(is_capitalized ? language_utils_.CapitalizeWords(text) : std::string(text),
            unit.is_literal, &builder_);
  }

  // Only the last word is checked for the mark. Reading it also sets the flag on the candidate.
  std::string_view UnitText() {
    const std::string_view text = units_[next_].text;
    return next_ + 1 == units_.size() ? TakeUnfinishedMark(text, candidate_) : text;
  }

  const HypothesisAlignment* previous() const { return next_ == 0 ? nullptr : &units_[next_ - 1]; }

  const WordUnits units_;
  const UnitSpans& mapping_;
  const InputContext& context_;
  const int start_;
  const int num_spans_;
  const std::string_view separator_;
  const LanguageUtilsInterface& language_utils_;
  DecodedCandidate* const candidate_;

  CandidateAlignmentBuilder builder_;
  size_t next_ = 0;  // unit
  // Starts true so that a gesture at the very beginning gets no space in front.
  bool after_separator_ = true;
};

// Counts code points over both ends of the range, without separators.
int CountTypedLetters(const InputContext& context, int first, int last) {
  int count = 0;
  for (int i = first; i <= last; ++i) {
    const TextSpan& span = context.spans(i);
    if (!span.is_separator()) count += Utf8CodepointCount(TextSpanLiteral(span));
  }
  return count;
}

// The decoder often knows a word before its last letters, and the next one seems to begin there.
// For "sti ll the" that looks as if "ll the" were one word: "ll" belongs to the word that lacks
// letters.
void FindEndsOfJoinedWords(WordUnits units, const InputContext& context, int start,
                           absl::Span<const int> span_ends, UnitSpans* mapping) {
  for (size_t i = 1; i < units.size(); ++i) {
    UnitSpans::Range& before = mapping->of_unit[i - 1];
    UnitSpans::Range& own = mapping->of_unit[i];
    const int wanted = Utf8CodepointCount(units[i - 1].text);
    // A span can only move when the words share none, the next word has another one left, and it
    // begins before the frames of the previous word's last span are over.
    while (before.last < own.first && own.first < own.last &&
           units[i].start < span_ends[before.last]) {
      const int typed = CountTypedLetters(context, start + before.first, start + before.last);
      const int joined = CountTypedLetters(context, start + before.first, start + own.first);
      // With "still" and "the" for "sti ll the", `wanted` is 5, `typed` 3 and `joined` 5: a
      // distance of 0 beats 2, so "ll" moves over. On a tie the spans stay as they are.
      if (std::abs(wanted - joined) >= std::abs(wanted - typed)) break;
      // The next word must then begin at a span that counts, so separators are skipped; this ends
      // at `own.last` at the latest, which has been counted. `num_units` keeps its values, so the
      // moved span still counts as covered and the space behind it is kept.
      before.last = own.first++;
      while (mapping->num_units[own.first] == 0) ++own.first;
    }
  }
}

}  // namespace

void HypothesisToCandidate(const fst::FstDecoderHypothesis& hypothesis, std::string_view separator,
                           DecodedCandidate* candidate) {
  CandidateAlignmentBuilder builder(candidate);
  const std::string_view text = TakeUnfinishedMark(hypothesis.text, candidate);
  std::vector<absl::string_view> pieces = {Sv(text)};
  // An empty separator would split the text into single characters, so the text then stays in one
  // piece.
  if (!separator.empty()) pieces = absl::StrSplit(Sv(text), Sv(separator));
  for (size_t i = 0; i < pieces.size(); ++i) {
    if (i > 0) {
      builder.AddBoundary();
      builder.AddText(separator);
      builder.MarkWord(0);
      builder.AddBoundary();
    }
    builder.AddText(StdSv(pieces[i]));
    builder.MarkWord(1);
  }
  builder.EndGroup(1);
  if (pieces.size() > 1) candidate->set_is_multi_word(true);
  builder.Finish();
}

void AlignmentToCandidate(WordUnits units, std::string_view separator,
                          DecodedCandidate* candidate) {
  // Without words the candidate stays untouched, without even an empty group.
  if (units.empty()) return;
  CandidateAlignmentBuilder builder(candidate);
  for (size_t i = 0; i < units.size(); ++i) {
    if (i > 0) AddSeparator(units[i - 1], units[i], separator, &builder);
    AddWord(TakeUnfinishedMark(units[i].text, candidate), units[i].is_literal, &builder);
  }
  builder.EndGroup(1);
  if (units.size() > 1) candidate->set_is_multi_word(true);
  builder.Finish();
}

std::optional<UnitSpans> MapAlignmentToSpans(WordUnits units, absl::Span<const int> span_ends) {
  UnitSpans mapping;
  mapping.of_unit.resize(units.size());
  mapping.num_units.resize(span_ends.size());
  int begin = 0;  // of the span, where the one before ended
  // Words and spans advance in turn. With ends {7, -1, 18, -1, 21}, "keyboard" at 0 to 18 takes
  // spans 0 and 2, and "is" at 18 to 21 finds span 2 already over and takes span 4.
  for (size_t i = 0, span = 0; i < units.size() && span < span_ends.size();) {
    const int end = span_ends[span];
    if (end == -1) {
      ++span;
      continue;
    }
    const auto& [unit_begin, unit_end] = std::pair(units[i].start, units[i].end);
    UnitSpans::Range& spans = mapping.of_unit[i];
    // Ranges exclude their end, so a word without length would never overlap a span that begins
    // where it stands; it is treated as a point instead.
    const bool overlap = unit_begin == unit_end ? begin <= unit_begin && unit_begin < end
                                                : unit_begin < end && begin < unit_end;
    // A word that only reaches into the span of another one does not count there.
    const bool is_inside = begin <= unit_begin && unit_end <= end;
    if (overlap && (mapping.num_units[span] == 0 || is_inside)) {
      ++mapping.num_units[span];
      spans.last = span;
      if (spans.first == -1) spans.first = span;
    }
    // A word that reaches further stays for the next span. Otherwise the span stays, since the
    // next word may lie in it too.
    if (unit_end > end) {
      begin = end;
      ++span;
    } else {
      if (spans.first == -1) return std::nullopt;
      ++i;
    }
  }
  // The spans can run out before the words do. Looking at the last word is enough: the loop only
  // moves past a word that has a span.
  if (!units.empty() && mapping.of_unit.back().first == -1) return std::nullopt;
  return mapping;
}

void StreamingSpanCandidate(WordUnits units, const InputContext& context, int start,
                            absl::Span<const int> span_ends, std::string_view separator,
                            const LanguageUtilsInterface& language_utils,
                            DecodedCandidate* candidate) {
  std::optional<UnitSpans> mapping = MapAlignmentToSpans(units, span_ends);
  if (!mapping) return;
  // Must come before the build, which reads the ranges that are corrected here.
  FindEndsOfJoinedWords(units, context, start, span_ends, &*mapping);
  SpanCandidateBuilder(units, *mapping, context, start, separator, language_utils, candidate)
      .Build();
}

}  // namespace decoder
}  // namespace keyboard
