/*
 * Answers questions about candidates and edits their text, alignment and scores. Whatever concerns
 * spans or words goes through CandidateAlignmentIterator: by ALIGNMENT_END for span groups, by
 * ALIGNMENT_WORD for words. Functions that write an alignment either use the builder or change the
 * entries directly, and must keep the text counts equal to the bytes of the text. The score
 * functions work on the separate score fields, where the total also contains the spatial
 * adjustment, which the prediction of the next character takes out again.
 */
#include "inputmethod/keyboard/decoder/runtime5/candidates/candidate-utils.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/fst/result/fst-decoder-hypothesis.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/candidates/candidate-alignment.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {

std::optional<CandidatePosition> FindCandidateById(const InputContext& context, int candidate_id,
                                                   bool all_spans) {
  // The bounds are clamped to the spans there are, so a negative start or an end behind the last
  // span is harmless here, and an empty range finds nothing.
  const int first = all_spans ? 0 : std::max(context.start_of_composing_span_index(), 0);
  const int end = std::min(context.end_of_composing_span_index(), context.spans_size());
  for (int span = end - 1; span >= first; --span) {
    const auto& candidates = context.spans(span).candidates();
    // Within a span the first match wins, although the spans themselves are searched from the
    // last.
    for (int i = 0; i < candidates.size(); ++i) {
      if (candidates[i].candidate_id() == candidate_id) return CandidatePosition{span, i};
    }
  }
  return std::nullopt;
}

void CandidateFromComposingSpans(const InputContext& context, DecodedCandidate* candidate) {
  CandidateAlignmentBuilder builder(candidate);
  // Each span becomes a group of its own, so CountSpans() gives the number of composing spans.
  // AddText() appends, which is why the candidate has to come without text. Without composing
  // spans it stays empty.
  for (const TextSpan* span : ComposingSpans(context)) {
    builder.AddText(span->text());
    builder.MarkWord(span->is_separator() ? 0 : 1);
    builder.EndGroup(1);
    builder.AddBoundary();
  }
  builder.Finish();
}

bool RebuildAlignment(DecodedCandidate* candidate, int num_spans) {
  if (!candidate->alignment().empty()) return false;
  // The builder works on a second candidate because AddText() would append the text to itself.
  // Only the alignment is taken over: "howare" for one span gets text 6, word 1, spans 1, end 1.
  DecodedCandidate word;
  CandidateAlignmentBuilder builder(&word);
  builder.AddText(candidate->text());
  builder.MarkWord(1);
  builder.EndGroup(num_spans);
  *candidate->mutable_alignment() = std::move(*word.mutable_alignment());
  return true;
}

bool ReplaceCandidateText(const std::string& text, DecodedCandidate* candidate) {
  // Another case can change the number of bytes: "ı" has 2 in UTF-8 and "I" has 1. With equal
  // sizes the sum of the text counts still fits, and the entries are left alone.
  if (text.size() != candidate->text().size()) {
    AlignmentEntry* piece = nullptr;
    for (auto& entry : *candidate->mutable_alignment()) {
      if (entry.kind() != AlignmentEntry::ALIGNMENT_TEXT) continue;
      // A second text entry leaves open which piece grew or shrank. Nothing has been written up to
      // here, so the candidate is unchanged.
      if (piece != nullptr) return false;
      piece = &entry;
    }
    if (piece != nullptr) piece->set_count(text.size());
  }
  candidate->set_text(text);
  return true;
}

int CountSpans(const DecodedCandidate& candidate) {
  int spans = 0;
  for (CandidateAlignmentIterator it(candidate, AlignmentEntry::ALIGNMENT_END); !it.done();
       it.Next()) {
    spans += it.spans();
  }
  return spans;
}

int CountSpanGroups(const DecodedCandidate& candidate) {
  int groups = 0;
  for (CandidateAlignmentIterator it(candidate, AlignmentEntry::ALIGNMENT_END); !it.done();
       it.Next()) {
    // Groups that cover no span are left out, so "how", " " and "are" over 1, 0 and 2 spans are
    // two groups. Pieces behind the last end entry add 0.
    if (it.spans() > 0) groups += it.count(AlignmentEntry::ALIGNMENT_END);
  }
  return groups;
}

bool IsMultiWordCandidate(const DecodedCandidate& candidate) {
  return CountSpanGroups(candidate) >= 2;
}

bool HasMultiSpanGroup(const DecodedCandidate& candidate) {
  for (CandidateAlignmentIterator it(candidate, AlignmentEntry::ALIGNMENT_END); !it.done();
       it.Next()) {
    // Asks for the end entry as well, since pieces left over behind the last group are a unit but
    // no group.
    if (it.count(AlignmentEntry::ALIGNMENT_END) == 1 && it.spans() > 1) return true;
  }
  return false;
}

void KeepLastSpanGroups(int count, DecodedCandidate* candidate) {
  // Counts the groups from the current unit to the end. With "how are" and a `count` of 1 it
  // starts at 2, "how" lowers it to 1, the space is passed over, and the cut falls before "are".
  int groups = CountSpanGroups(*candidate);
  for (CandidateAlignmentIterator it(*candidate, AlignmentEntry::ALIGNMENT_END); !it.done();
       it.Next()) {
    if (it.spans() < 1) continue;  // a separator that the input lacks: none is wanted in front
    if (groups <= count) {
      // Skips the copy when nothing stands in front. Otherwise the candidate changes under the
      // iterator, so the function must return without another step.
      if (it.count_before(AlignmentEntry::ALIGNMENT_TEXT) > 0) it.SliceFromUnit(candidate);
      return;
    }
    groups -= it.count(AlignmentEntry::ALIGNMENT_END);
  }
  // Reached when no group may stay, as with a `count` of 0, and also for a candidate without
  // alignment, which has no units to walk over.
  candidate->clear_text();
  candidate->clear_alignment();
}

void NormalizeSpanMarks(DecodedCandidate* candidate, int num_spans) {
  auto* entries = candidate->mutable_alignment();
  const auto counts_spans = [](const AlignmentEntry& entry) {
    return entry.kind() == AlignmentEntry::ALIGNMENT_SPANS;
  };
  // The old marks go from every piece and a single one is added to the last, behind its end entry
  // but still before any boundary. Groups in front then cover 0 spans, so a candidate of several
  // groups counts as one group afterwards.
  entries->erase(std::remove_if(entries->begin(), entries->end(), counts_spans), entries->end());
  auto* entry = entries->Add();
  entry->set_kind(AlignmentEntry::ALIGNMENT_SPANS);
  entry->set_count(num_spans);
}

std::vector<std::string_view> GetCandidateWords(const DecodedCandidate& candidate) {
  if (candidate.text().empty()) return {};
  if (candidate.alignment().empty()) return {candidate.text()};
  std::vector<std::string_view> words;
  for (CandidateAlignmentIterator it(candidate, AlignmentEntry::ALIGNMENT_WORD); !it.done();
       it.Next()) {
    // Separators are marked as 0 words and drop out here, as do pieces behind the last word mark.
    if (it.words() != 0 && !it.text().empty()) words.push_back(it.text());
  }
  return words;
}

std::vector<std::string_view> JoinCandidateWords(const DecodedCandidate& candidate,
                                                 std::string_view separator, std::string* joined) {
  joined->clear();
  const std::vector<std::string_view> words = GetCandidateWords(candidate);
  for (size_t i = 0; i < words.size(); ++i) {
    if (i > 0) joined->append(separator);
    joined->append(words[i]);
  }
  // The views are made in a second pass, because appending may move the string's bytes. With
  // "how", "are" and the separator "_" they start at 0 and 4 of "how_are".
  std::vector<std::string_view> views;
  size_t begin = 0;
  for (const std::string_view word : words) {
    views.push_back(std::string_view(*joined).substr(begin, word.size()));
    begin += word.size() + separator.size();
  }
  return views;
}

std::string_view CandidateLiteral(const DecodedCandidate& candidate) {
  const std::string_view text = candidate.text();
  size_t begin = text.size();
  // Walks from the end while units are both words and literal. A separator marked as 0 words stops
  // it, so the answer does not reach across one. If the last unit already fails, the start stays
  // at the end of the text and the answer is empty.
  for (CandidateAlignmentIterator it(candidate, AlignmentEntry::ALIGNMENT_WORD,
                                     CandidateAlignmentIterator::kBackward);
       !it.done() && it.words() > 0 && it.count(AlignmentEntry::ALIGNMENT_LITERAL) > 0; it.Next()) {
    begin = std::min<size_t>(begin, it.text().data() - text.data());
  }
  return text.substr(begin);
}

void EraseShortLiteralCandidates(int min_length, Candidates* candidates) {
  EraseIf(candidates, [min_length](const DecodedCandidate& candidate) {
    VLOG(3) << "Candidate: " << candidate.text() << "'";
    const std::string_view literal = CandidateLiteral(candidate);
    // A candidate that does not end in typed words stays, whatever the minimum.
    if (literal.empty()) return false;
    VLOG(3) << "  literal: " << literal;
    // Counts characters, not bytes: "né" has 3 bytes but length 2, and goes when the minimum is 3.
    return Utf8LengthInChars(literal) < min_length;
  });
}

void AddScores(float lm_score, float spatial_score, int64_t reasons, DecodedCandidate* candidate) {
  // Without a change of score the reasons are not recorded either.
  if (lm_score == 0 && spatial_score == 0) return;
  candidate->set_score(candidate->score() + lm_score + spatial_score);
  if (lm_score != 0) candidate->set_lm_score(candidate->lm_score() + lm_score);
  // The spatial part goes into three fields: the total, the spatial score and the adjustment,
  // which PredictNextCode() subtracts from the total.
  if (spatial_score != 0) {
    candidate->set_spatial_adjustment(candidate->spatial_adjustment() + spatial_score);
    candidate->set_spatial_score(candidate->spatial_score() + spatial_score);
  }
  if (reasons != 0) candidate->set_score_adjustment_bits(reasons);
}

bool ReplaceNanScores(DecodedCandidate* candidate) {
  // NaN compares false with everything, which breaks the strict order that sorting needs. Minus
  // infinity has a place in it, behind all other scores.
  constexpr float kWorst = -std::numeric_limits<float>::infinity();
  bool replaced = false;
  const auto repair = [&](float score, auto setter) {
    if (!std::isnan(score)) return;
    (candidate->*setter)(kWorst);
    replaced = true;
  };
  repair(candidate->score(), &DecodedCandidate::set_score);
  repair(candidate->lm_score(), &DecodedCandidate::set_lm_score);
  repair(candidate->spatial_score(), &DecodedCandidate::set_spatial_score);
  repair(candidate->spatial_adjustment(), &DecodedCandidate::set_spatial_adjustment);
  return replaced;
}

int ReplaceNanScores(Candidates* candidates) {
  // The predicate repairs and answers at once. count_if() calls it for each candidate, where a
  // search such as any_of() would stop at the first hit.
  return std::count_if(candidates->begin(), candidates->end(),
                       [](DecodedCandidate& candidate) { return ReplaceNanScores(&candidate); });
}

void CopyHypothesisAttributes(const fst::FstDecoderHypothesis& hypothesis,
                              DecodedCandidate* candidate) {
  // What is 0 stays absent: candidates travel to the host by the dozen with every key.
  const auto copy = [candidate](auto value, auto setter, auto clear) {
    // Clears instead of just skipping, so that a candidate used before does not keep an old value.
    if (value == decltype(value){}) {
      (candidate->*clear)();
    } else {
      (candidate->*setter)(value);
    }
  };
  using C = DecodedCandidate;
  // The sense is reversed, so the field is absent when autocorrection is allowed.
  copy(!hypothesis.allow_autocorrection, &C::set_no_autocorrect, &C::clear_no_autocorrect);
  copy(hypothesis.skip_validation, &C::set_skip_autocorrect_validation,
       &C::clear_skip_autocorrect_validation);
  copy(static_cast<int32_t>(hypothesis.decoder_index), &C::set_locale_id, &C::clear_locale_id);
  copy(static_cast<int32_t>(hypothesis.consumed_points), &C::set_partial_selection_length,
       &C::clear_partial_selection_length);
  copy(hypothesis.score(), &C::set_score, &C::clear_score);
  copy(hypothesis.spatial_score, &C::set_spatial_score, &C::clear_spatial_score);
  copy(hypothesis.lm_score, &C::set_lm_score, &C::clear_lm_score);
  copy(hypothesis.spatial_adjustment, &C::set_spatial_adjustment, &C::clear_spatial_adjustment);
  if (hypothesis.second_text.empty()) {
    candidate->clear_input_text();
  } else {
    candidate->set_input_text(hypothesis.second_text);
  }
}

std::map<int32_t, float> PredictNextCode(const Candidates& candidates, bool by_first_code,
                                         const std::function<int32_t(int32_t)>& normalize) {
  std::vector<std::pair<int32_t, float>> scores;
  for (const DecodedCandidate& candidate : candidates) {
    // Without `by_first_code` all candidates share this key and their texts are not looked at. The
    // answer is then a space with the logarithm of 1, which is 0.
    int32_t code = ' ';
    if (by_first_code) {
      if (!IsStructurallyValidUtf8(candidate.text())) {
        LOG(ERROR) << "PredictNextCode: not structurally valid UTF8";
        continue;
      }
      if (candidate.text().empty()) continue;
      DecodeUtf8Char(candidate.text().c_str(), &code);
      code = normalize(code);
    }
    // Takes out the spatial adjustment, so that spatial changes made by AddScores() do not sway
    // the prediction.
    scores.emplace_back(code, candidate.score() - candidate.spatial_adjustment());
  }

  // Long words have scores whose exponentials are 0, and only the differences matter.
  float best = -std::numeric_limits<float>::infinity();
  for (const auto& [code, score] : scores) best = std::max(best, score);
  // Covers an empty list and one where all scores are minus infinity; subtracting such a best
  // score would give NaN.
  if (!std::isfinite(best)) return {};
  std::map<int32_t, float> shares;
  float sum = 0;
  for (const auto& [code, score] : scores) {
    // The best candidate gets 1 and the others less. Scores of -1000 and -1000.69 give about 1 and
    // 0.5, so with different characters the results are the logarithms of 2/3 and 1/3, about -0.41
    // and -1.10. Candidates with the same character add up.
    const float share = std::exp(score - best);
    shares[code] += share;
    sum += share;
  }
  for (auto& [code, share] : shares) share = std::log(share / sum);
  return shares;
}

namespace {

std::vector<std::string_view> TextsOf(SpanView spans) {
  std::vector<std::string_view> texts;
  for (const TextSpan* span : spans) texts.push_back(span->text());
  return texts;
}

}  // namespace

bool IsComposingOnlyEdit(const InputContext& old_context, const InputContext& new_context) {
  // Both contexts need a span, because the first and last ones are read below.
  if (old_context.spans().empty() || new_context.spans().empty()) return false;
  // The old context alone decides whether selections or composing texts are compared; the new one
  // is read in the same way.
  const bool selection = HasSelection(old_context);
  const std::string old_text =
      selection ? GetSelectedText(old_context) : GetComposingText(old_context);
  const std::string new_text =
      selection ? GetSelectedText(new_context) : GetComposingText(new_context);
  if (old_text == new_text) return false;
  // A selection must be free of spaces, and without a selection something must have been composed
  // before.
  if (selection ? old_text.find(' ') != old_text.npos : old_text.empty()) return false;

  // What only one of them has, where the other was cut, would seem to be new or taken back.
  if (old_context.spans(0).at_cut_edge() != new_context.spans(0).at_cut_edge() ||
      old_context.spans().rbegin()->at_cut_edge() != new_context.spans().rbegin()->at_cut_edge() ||
      TextsOf(TextsBeforeComposing(old_context)) != TextsOf(TextsBeforeComposing(new_context))) {
    return false;
  }
  std::vector<std::string_view> following = TextsOf(TextsFollowingComposing(old_context));
  const std::vector<std::string_view> now = TextsOf(TextsFollowingComposing(new_context));
  for (const std::string_view extra : {std::string_view(" "), std::string_view(new_text)}) {
    // The order matters: the new text is dropped only after a space. Old texts " ", "hello", "x"
    // match a new "x" when "hello" is being composed now. The comparison of sizes also keeps
    // front() off an empty vector, and with a selection nothing is dropped.
    if (selection || following.size() <= now.size() || following.front() != extra) break;
    following.erase(following.begin());
  }
  return following == now;
}

}  // namespace decoder
}  // namespace keyboard
