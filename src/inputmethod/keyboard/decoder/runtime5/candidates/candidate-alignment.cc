/*
 * Keeps a candidate's text and its flat row of alignment entries in step, and reads them back unit
 * by unit. The builder appends bytes and the entry that counts them together; callers add marks,
 * end the group and the piece, and trim once at the end. The iterator holds a range of entries,
 * the sums per kind inside it and the sums before it. Both directions maintain these same three,
 * so the text of a unit is found from sums alone, and slices are cut from the range.
 */
#include "inputmethod/keyboard/decoder/runtime5/candidates/candidate-alignment.h"

#include <algorithm>
#include <string>
#include <utility>

namespace keyboard {
namespace decoder {

namespace {

// Hosts send candidates, too: sums of wrong counts must stay numbers.
constexpr int kMaxCount = 1 << 16;

bool IsBoundary(const AlignmentEntry& entry) {
  return entry.kind() == AlignmentEntry::ALIGNMENT_BOUNDARY;
}

}  // namespace

void CandidateAlignmentBuilder::AddEntry(AlignmentEntry::Kind kind, int count) {
  auto* entry = candidate_.add_alignment();
  // A boundary leaves its kind unset and a 0 leaves the count unset, which keeps the message
  // small. IsBoundary() relies on an unset kind reading as ALIGNMENT_BOUNDARY.
  if (kind != AlignmentEntry::ALIGNMENT_BOUNDARY) entry->set_kind(kind);
  if (count != 0) entry->set_count(count);
}

void CandidateAlignmentBuilder::AddText(std::string_view text) {
  candidate_.mutable_text()->append(text);
  // Counts bytes, not characters, because text() cuts the string by these sums.
  AddEntry(AlignmentEntry::ALIGNMENT_TEXT, text.size());
}

void CandidateAlignmentBuilder::AddBoundary() {
  const int size = candidate_.alignment_size();
  if (size > 0 && !IsBoundary(candidate_.alignment(size - 1))) {
    AddEntry(AlignmentEntry::ALIGNMENT_BOUNDARY, 0);
  }
}

void CandidateAlignmentBuilder::EndGroup(int spans) {
  AddEntry(AlignmentEntry::ALIGNMENT_SPANS, spans);
  AddEntry(AlignmentEntry::ALIGNMENT_END, 1);
}

void CandidateAlignmentBuilder::Finish() {
  auto* entries = candidate_.mutable_alignment();
  while (!entries->empty() && IsBoundary(*entries->rbegin())) {
    entries->RemoveLast();
  }
}

CandidateAlignmentIterator::CandidateAlignmentIterator(const DecodedCandidate& candidate,
                                                       AlignmentEntry::Kind unit,
                                                       Direction direction)
    : candidate_(candidate), unit_(unit), direction_(direction) {
  if (direction_ == kForward) {
    ReadForward();
  } else {
    begin_ = end_ = candidate_.alignment_size();
    // Backwards the totals come first and ReadBackward() takes each unit off them. For span groups
    // with the text counts 3, 1 and 3, the sum before the unit goes from 7 to 4, 3 and 0.
    counts_before_ = Sum(0, end_);
    ReadBackward();
  }
}

void CandidateAlignmentIterator::Next() {
  if (direction_ == kForward) {
    // This must come before ReadForward(), which overwrites the counts of the unit being left.
    for (size_t i = 0; i < counts_.size(); ++i) counts_before_[i] += counts_[i];
    ReadForward();
  } else {
    ReadBackward();
  }
}

// The end of the piece that begins there, behind its boundary.
int CandidateAlignmentIterator::PieceEnd(int begin) const {
  const int size = candidate_.alignment_size();
  while (begin < size && !IsBoundary(candidate_.alignment(begin))) ++begin;
  return std::min(begin + 1, size);
}

int CandidateAlignmentIterator::PieceBegin(int end) const {
  // Starts at the piece's last entry, which may be its own boundary, so only an earlier boundary
  // stops the search. An end of 0 gives 0, which keeps a finished backward walk finished.
  int begin = std::max(end - 1, 0);
  while (begin > 0 && !IsBoundary(candidate_.alignment(begin - 1))) --begin;
  return begin;
}

bool CandidateAlignmentIterator::HasUnitEntry(int begin, int end) const {
  for (int i = begin; i < end; ++i) {
    if (candidate_.alignment(i).kind() == unit_) return true;
  }
  return false;
}

void CandidateAlignmentIterator::ReadForward() {
  begin_ = end_;
  for (bool found = false; !found && end_ < candidate_.alignment_size();) {
    const int piece = end_;
    end_ = PieceEnd(piece);
    found = HasUnitEntry(piece, end_);
  }
  counts_ = Sum(begin_, end_);
}

void CandidateAlignmentIterator::ReadBackward() {
  end_ = begin_;
  begin_ = PieceBegin(end_);
  // The last piece is taken whatever it holds. Earlier ones join it until one has the unit's
  // entry, for that one closes the unit before.
  while (begin_ > 0) {
    const int piece = PieceBegin(begin_);
    if (HasUnitEntry(piece, begin_)) break;
    begin_ = piece;
  }
  counts_ = Sum(begin_, end_);
  for (size_t i = 0; i < counts_.size(); ++i) counts_before_[i] -= counts_[i];
}

CandidateAlignmentIterator::Counts CandidateAlignmentIterator::Sum(int begin, int end) const {
  Counts counts{};
  for (int i = begin; i < end; ++i) {
    const auto& entry = candidate_.alignment(i);
    // Negative counts become 0 and large ones 65536, so an int holds the sum of up to 32767
    // entries of a kind.
    counts[entry.kind()] += std::clamp(entry.count(), 0, kMaxCount);
  }
  return counts;
}

std::string_view CandidateAlignmentIterator::text() const {
  const std::string_view text = candidate_.text();
  // Hosts send candidates, too: their counts may be wrong.
  const size_t begin = std::min<size_t>(count_before(AlignmentEntry::ALIGNMENT_TEXT), text.size());
  // substr() shortens a length that is too long but throws on a start behind the end, so only the
  // start is clamped.
  return text.substr(begin, count(AlignmentEntry::ALIGNMENT_TEXT));
}

bool CandidateAlignmentIterator::IsSingleWord() const {
  return words() == 1 && spans() == 1 && count(AlignmentEntry::ALIGNMENT_END) == 1;
}

void CandidateAlignmentIterator::Slice(int begin, int end, std::string_view text,
                                       DecodedCandidate* slice) const {
  if (end > begin && IsBoundary(candidate_.alignment(end - 1))) --end;
  // `slice` may be the candidate and `text` a view into it, so the entries are copied before
  // anything is written, and the text gets a string of its own before set_text() replaces it.
  google::protobuf::RepeatedPtrField<AlignmentEntry> entries(candidate_.alignment().begin() + begin,
                                                             candidate_.alignment().begin() + end);
  slice->set_text(std::string(text));
  *slice->mutable_alignment() = std::move(entries);
}

void CandidateAlignmentIterator::SliceUnit(DecodedCandidate* slice) const {
  Slice(begin_, end_, text(), slice);
}

void CandidateAlignmentIterator::SliceFromUnit(DecodedCandidate* slice) const {
  const std::string_view text = candidate_.text();
  const size_t begin = std::min<size_t>(count_before(AlignmentEntry::ALIGNMENT_TEXT), text.size());
  Slice(begin_, candidate_.alignment_size(), text.substr(begin), slice);
}

}  // namespace decoder
}  // namespace keyboard
