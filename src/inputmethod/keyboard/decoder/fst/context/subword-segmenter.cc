/*
 * Cuts a word into labels of a language model and prices it there. One segmenter builds a lattice
 * of segments and searches it in two ways, for the fewest segments in Segment and for the lowest
 * model cost in CanSegment, so the two may describe different cuts. The other looks up each
 * character and composes the chain with a character model, so its Segment can succeed where its
 * CanSegment fails.
 */
#include "inputmethod/keyboard/decoder/fst/context/subword-segmenter.h"

#include <fst/compose.h>
#include <fst/shortest-distance.h>

#include <limits>
#include <string>

#include "absl/strings/str_split.h"
#include "base/logging.h"
#include "base/strings.h"
#include "speech/portable/fst/sequence_fst.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

using ::fst::StdArc;

constexpr float kNoCost = std::numeric_limits<float>::max();

}  // namespace

BiseSubwordSegmenter::BiseSubwordSegmenter(const ::fst::SymbolTable* word_symbols,
                                           const ::fst::Fst<StdArc>* lm,
                                           const fst::FstModelParams& params)
    : context_(fst::BiseSubwordContext::Mode::kStrict, word_symbols, lm, params, nullptr) {}

// An uncuttable word leaves a lattice without states and an empty word leaves one state, hence the
// test for two.
bool BiseSubwordSegmenter::CanSegment(std::string_view word, float* cost) const {
  ::fst::StdVectorFst lattice;
  context_.BuildLattice({std::string(word)}, &lattice);
  const bool found = lattice.NumStates() >= 2;
  if (cost == nullptr) return found;
  *cost = kNoCost;
  std::vector<int32_t> labels;
  // SetText is never called on this context, so the path is priced from the unigram state, without
  // the back-off weight of the start state.
  if (found) context_.ShortestLmPath(lattice, &labels, cost);
  return found;
}

std::vector<int32_t> BiseSubwordSegmenter::Segment(std::string_view word) const {
  ::fst::StdVectorFst lattice;
  context_.BuildLattice({std::string(word)}, &lattice);
  std::vector<int32_t> labels;
  context_.FewestSegmentsPath(lattice, &labels);
  return labels;
}

// Only a reference to the model is kept, so it must outlive the segmenter; a null pointer ends the
// process.
SupplementalLexiconSegmenter::SupplementalLexiconSegmenter(
    const ::fst::SymbolTable* word_symbols, const ::fst::Fst<StdArc>* supplemental_lm)
    : char_symbols_(word_symbols, /*key_symbols=*/nullptr),
      supplemental_lm_(*CHECK_NOTNULL(supplemental_lm)) {}

bool SupplementalLexiconSegmenter::CanSegment(std::string_view word, float* cost) const {
  if (cost != nullptr) *cost = kNoCost;
  const std::vector<int32_t> labels = Segment(word);
  if (labels.empty()) return false;
  // Segment lets only positive labels through, so epsilons come from the model alone and the
  // trivial filter makes no duplicate paths.
  const speech::SequenceFst<StdArc> spelling(labels.begin(), labels.end());
  ::fst::StdVectorFst paths;
  ::fst::Compose(spelling, supplemental_lm_, &paths,
                 ::fst::ComposeOptions(/*connect=*/true, ::fst::TRIVIAL_FILTER));
  // Composing with connect set trims dead ends, so a missing start means that no complete path
  // exists.
  if (paths.Start() == ::fst::kNoStateId) return false;
  if (cost != nullptr) *cost = ::fst::ShortestDistance(paths).Value();
  return true;
}

std::vector<int32_t> SupplementalLexiconSegmenter::Segment(std::string_view word) const {
  std::vector<int32_t> labels;
  for (const absl::string_view c :
       absl::StrSplit(Sv(word), Utf8FixedLengthDelimiter(1), absl::SkipEmpty())) {
    const int64_t label = char_symbols_.FindCharLabel(StdSv(c));
    // One unknown character gives up the whole word. Label 0 is refused too, as it would act as an
    // epsilon.
    if (label <= 0) return {};
    labels.push_back(label);
  }
  return labels;
}

std::unique_ptr<SubwordSegmenter> MakeSupplementalLexiconSegmenter(
    const ::fst::SymbolTable* word_symbols, const ::fst::Fst<StdArc>* supplemental_lm) {
  return std::make_unique<SupplementalLexiconSegmenter>(word_symbols, supplemental_lm);
}

std::vector<int32_t> SegmentAndAppend(const SubwordSegmenter& segmenter, std::string_view word,
                                      int32_t label) {
  // A failed cut is only logged, so the result holds at least `label` and is never empty.
  std::vector<int32_t> labels = segmenter.Segment(word);
  if (labels.empty()) VLOG(1) << "Failed to get segmentation: " << word;
  labels.push_back(label);
  return labels;
}

}  // namespace decoder
}  // namespace keyboard
