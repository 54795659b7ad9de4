#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_CANDIDATES_CANDIDATE_UTILS_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_CANDIDATES_CANDIDATE_UTILS_H_

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/candidates/candidates.h"

namespace keyboard {
namespace decoder {
namespace fst {
struct FstDecoderHypothesis;
}

// Questions to candidates and small changes of them. What a candidate covers is told by its
// alignment: candidate-alignment.h says what span groups and words are.

struct CandidatePosition {
  int span = 0;
  int candidate = 0;
};

// Searches the composing region, or with `all_spans` all up to its end; the last span with such a
// candidate wins.
std::optional<CandidatePosition> FindCandidateById(const InputContext& context, int candidate_id,
                                                   bool all_spans);

// Gives a new candidate the composing region: it says what is there already.
void CandidateFromComposingSpans(const InputContext& context, DecodedCandidate* candidate);

// Alignment

// Makes a candidate without alignment one word over this many spans; false when it has one.
bool RebuildAlignment(DecodedCandidate* candidate, int num_spans = 1);

// Gives the candidate its text in another case. A single word takes one of any length; false, and
// nothing changes, when the text does not fit the alignment of several.
bool ReplaceCandidateText(const std::string& text, DecodedCandidate* candidate);
// How many spans it replaces, and in how many groups.
int CountSpans(const DecodedCandidate& candidate);
int CountSpanGroups(const DecodedCandidate& candidate);
// It has two span groups or more.
bool IsMultiWordCandidate(const DecodedCandidate& candidate);
// One of its span groups covers several spans.
bool HasMultiSpanGroup(const DecodedCandidate& candidate);
// Cuts the candidate at the front, so that it has `count` span groups at most.
void KeepLastSpanGroups(int count, DecodedCandidate* candidate);
// Makes the whole candidate cover this many spans.
void NormalizeSpanMarks(DecodedCandidate* candidate, int num_spans = 1);

// Texts. Views point into the candidate.

// The words, or the whole text when there is no alignment.
std::vector<std::string_view> GetCandidateWords(const DecodedCandidate& candidate);
// Writes the words to `joined`, with the separator in between; the answer points there.
std::vector<std::string_view> JoinCandidateWords(const DecodedCandidate& candidate,
                                                 std::string_view separator, std::string* joined);
// The words at the end that are kept as they were typed.
std::string_view CandidateLiteral(const DecodedCandidate& candidate);
// Removes the candidates that end in such words, but in fewer than `min_length` characters of them.
void EraseShortLiteralCandidates(int min_length, Candidates* candidates);

// Scores

// Why a score was changed: bits of `score_adjustment_bits`, which logs keep.
enum ScoreReason : int64_t {
  kCjkCandidate = 2,
  kOtherCharacter = 4,
  kOtherFormOfCharacter = 8,
  kOtherWord = 16,
  kCaseChange = 32,
  kAllCapitals = 64,
  kHyphenated = 128,
  kNearShiftKey = 256,
  kCapitalsInAddress = 512,
  kInsertedConnectors = 1024,
};
void AddScores(float lm_score, float spatial_score, int64_t reasons, DecodedCandidate* candidate);
// NaN becomes minus infinity. Answers whether there was one, or for how many candidates.
bool ReplaceNanScores(DecodedCandidate* candidate);
int ReplaceNanScores(Candidates* candidates);
// All but text and alignment.
void CopyHypothesisAttributes(const fst::FstDecoderHypothesis& hypothesis,
                              DecodedCandidate* candidate);

// The natural logarithms of how likely each character comes next, judged by the candidates' first
// characters after `normalize`. Without `by_first_code` the answer is a space.
std::map<int32_t, float> PredictNextCode(const Candidates& candidates, bool by_first_code,
                                         const std::function<int32_t(int32_t)>& normalize);

// Whether nothing but the composing text, or the selected word, differs between two contexts. The
// old one may have a space more behind it, or a space and what is being composed now.
bool IsComposingOnlyEdit(const InputContext& old_context, const InputContext& new_context);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_CANDIDATES_CANDIDATE_UTILS_H_
