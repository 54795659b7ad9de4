#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_CANDIDATES_CANDIDATE_ALIGNMENT_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_CANDIDATES_CANDIDATE_ALIGNMENT_H_

#include <array>
#include <string_view>

#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"

namespace keyboard {
namespace decoder {

// How a candidate's text lines up with the input.
//
// The alignment is a flat row of entries, each a kind and a count. Boundaries part it into
// pieces: a word with what is said about it, or what stands between two words. One or more pieces
// make a span group, the text that replaces one or more whole spans; its last piece says how many.
// "how are", which covers the spans "hwo", " " and "aer", is
//
//     text 3, word 1, spans 1, end 1 | text 1, word 0, spans 1, end 1 | text 3, word 1, spans 1,
//     end 1
//
// and as the answer to the single span "howare"
//
//     text 3, word 1 | text 1, word 0 | text 3, word 1, spans 1, end 1
//
// A group that covers no span is a separator that the input lacks. A count of 0 says that a piece
// is no word, or not typed as it stands.
using AlignmentEntry = DecodedCandidate::AlignmentEntry;

// Gives a candidate its text and alignment piece by piece.
class CandidateAlignmentBuilder {
 public:
  // `candidate` has neither yet, and must outlive the builder.
  explicit CandidateAlignmentBuilder(DecodedCandidate* candidate) : candidate_(*candidate) {}

  void AddText(std::string_view text);
  // Ends a piece; does nothing at the start or after another one.
  void AddBoundary();
  void MarkWord(int words) { AddEntry(AlignmentEntry::ALIGNMENT_WORD, words); }
  void MarkLiteral(int words) { AddEntry(AlignmentEntry::ALIGNMENT_LITERAL, words); }
  // Ends a span group.
  void EndGroup(int spans);

  // To be called at the end.
  void Finish();

 private:
  void AddEntry(AlignmentEntry::Kind kind, int count);

  DecodedCandidate& candidate_;
};

// Walks over the units of a candidate, in either direction:
//
//     for (CandidateAlignmentIterator it(candidate, AlignmentEntry::ALIGNMENT_END); !it.done();
//          it.Next())
//
// A unit is the pieces up to and including one that has an entry of the given kind; pieces after
// the last of them are a unit, too. So units of ALIGNMENT_WORD are words, each with the
// separator before it left apart, and units of ALIGNMENT_END are span groups. A candidate without
// alignment has no units.
//
// The candidate must outlive the iterator and stay as it is.
class CandidateAlignmentIterator {
 public:
  enum Direction { kForward, kBackward };

  CandidateAlignmentIterator(const DecodedCandidate& candidate, AlignmentEntry::Kind unit,
                             Direction direction = kForward);

  bool done() const { return begin_ == end_; }
  void Next();

  std::string_view text() const;
  // The sum over the entries of one kind in the unit.
  int count(AlignmentEntry::Kind kind) const { return counts_[kind]; }
  // The sum over all entries of a kind that come before the unit in the text.
  int count_before(AlignmentEntry::Kind kind) const { return counts_before_[kind]; }
  int words() const { return count(AlignmentEntry::ALIGNMENT_WORD); }
  int spans() const { return count(AlignmentEntry::ALIGNMENT_SPANS); }
  // The unit is a span group with one word for one span.
  bool IsSingleWord() const;

  // These give `slice` the text and the alignment of a part of the candidate and leave its other
  // fields alone. It may be the candidate itself, which ends the walk.
  void SliceUnit(DecodedCandidate* slice) const;
  void SliceFromUnit(DecodedCandidate* slice) const;

 private:
  using Counts = std::array<int, AlignmentEntry::Kind_ARRAYSIZE>;

  int PieceEnd(int begin) const;
  int PieceBegin(int end) const;
  bool HasUnitEntry(int begin, int end) const;
  void ReadForward();
  void ReadBackward();
  Counts Sum(int begin, int end) const;
  void Slice(int begin, int end, std::string_view text, DecodedCandidate* slice) const;

  const DecodedCandidate& candidate_;
  const AlignmentEntry::Kind unit_;
  const Direction direction_;
  // The entries of the unit, with the boundary that ends it.
  int begin_ = 0;
  int end_ = 0;
  Counts counts_{};
  Counts counts_before_{};
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_CANDIDATES_CANDIDATE_ALIGNMENT_H_
