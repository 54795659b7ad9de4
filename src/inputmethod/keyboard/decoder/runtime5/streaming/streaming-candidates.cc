// What becomes of the candidates of every decode of StreamingDecoder, and the decodes outside its
// run.

#include <algorithm>
#include <limits>
#include <map>

#include "absl/strings/match.h"
#include "absl/strings/str_split.h"
#include "base/logging.h"
#include "base/strings.h"
#include "i18n/utf8/keyboard_text.h"
#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/candidates/candidate-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/candidates/hypothesis-candidates.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-delegator.h"
#include "inputmethod/keyboard/decoder/runtime5/streaming/streaming-decoder.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

using fst::FstDecoderHypothesis;

// Turns the hypotheses of a decode into the list of suggestions, and reads literals or touches
// outside the run. For the run, BuildCandidates converts and filters; ApplyLanguageMarks and
// MarkSwitchCandidates then judge the languages, and FinishDecode settles what is shown and
// whether the text may be corrected. The best score that ApplyLanguageMarks removes is needed by
// MarkSwitchCandidates, so the two run in that order. DecodeLiteral and DecodeTouchData take
// mutex_ themselves, convert with ConvertAll and leave last_results_ empty.
// last_gesture_candidates_ carries suggestions from one decode of a gesture to the next.
constexpr float kInfinity = std::numeric_limits<float>::infinity();
constexpr std::string_view kZeroWidthSpace = "\u200b";

// In characters. A longer text was selected or pasted: it is no word, and to read it would take
// seconds, for some pages minutes.
constexpr int kLongestLiteral = 200;

// Walks back from the end, one space at a time, with begin just behind the space found last. For
// "go to bed" and a count of 2, begin goes from 10 to 6 to 3, which leaves "to bed". The count
// must be at least 1: begin starts beyond the end of the text, where substr() would throw.
std::string_view LastWords(std::string_view text, int count) {
  size_t begin = text.size() + 1;
  for (; count > 0 && begin > 0; --count) {
    // At 1 the text starts with a space, and begin - 2 would wrap round to a search from the end.
    begin = begin == 1 ? 0 : text.rfind(' ', begin - 2) + 1;  // 0 when there is none
  }
  return text.substr(begin);
}

}  // namespace

std::string_view StreamingDecoder::WordSeparator() const {
  return language_utils_->UsesWordSeparators() ? " " : "";
}

// Answers what FilterBadCandidates does. MakeCandidates holds corrections back by it, so a caller
// that builds the list a second time has to decide which answer counts.
bool StreamingDecoder::BuildCandidates(const Hypotheses& hypotheses, const Input& input,
                                       const InputContext& context, Candidates* candidates) {
  const std::string& typed = input.reading.first;
  const std::string_view separator = WordSeparator();
  candidates->Clear();
  for (const FstDecoderHypothesis& hypothesis : hypotheses) {
    if (hypothesis.alignment.empty() && hypothesis.text.empty()) {
      VLOG(2) << "neither hypothesis.alignment nor hypothesis.decoder_result populated";
      continue;
    }
    DecodedCandidate* const candidate = candidates->Add();
    if (hypothesis.alignment.empty()) {
      VLOG(2) << "hypothesis.alignment not populated for " << hypothesis.text;
      HypothesisToCandidate(hypothesis, separator, candidate);
    } else if (context.end_of_composing_span_index() - run_.start() == 1) {
      // The run holds a single span, so there is nothing to divide between spans.
      AlignmentToCandidate(hypothesis.alignment, separator, candidate);
    } else {
      // Words are matched to spans by run_.span_ends(), which is why DecodeRun sets the end of the
      // last span before candidates are made.
      StreamingSpanCandidate(hypothesis.alignment, context, run_.start(), run_.span_ends(),
                             separator, *language_utils_, candidate);
    }
    // The entry was added before it was filled, so one that came out empty has to be taken back.
    if (candidate->alignment().empty() && candidate->text().empty()) {
      candidates->RemoveLast();
      continue;
    }
    if (candidate->ends_with_word_piece() && !typed.empty()) {
      // LiteralContext has lowercased the typed text, so the candidate is lowercased to match. It
      // must also be longer: for "str", "Stre" extends what was typed and "Str" does not.
      const std::string text = language_utils_->ToLowerCase(candidate->text());
      if (text.size() > typed.size() && absl::StartsWith(text, typed)) {
        candidate->set_extends_typed_text(true);
      }
    }
    if (hypothesis.raw_key) candidate->set_kind(DecodedCandidate::KIND_READING_PART);
    CopyHypothesisAttributes(hypothesis, candidate);
  }
  MakePostCorrection().PriceEdits(context, candidates);
  // Comes last because it compares scores, which have to be those that PriceEdits leaves.
  return FilterBadCandidates(input.context_text, candidates);
}

// Bad words

bool StreamingDecoder::IsBadCandidateImpl(const DecodedCandidate& candidate,
                                          std::string_view preceding_text, bool allow_user_words) {
  // Own strings, as the last word may be cut below and the phrase is put together from copies.
  std::vector<std::string> words;
  for (std::string_view word : GetCandidateWords(candidate)) words.emplace_back(word);
  if (words.empty()) return false;
  std::string& last = words.back();
  // With the mark still attached, the word would not be found as it is listed. One character goes,
  // however many bytes it takes; a mark that stood alone takes its word with it.
  if (PredictsPunctuation(last)) {
    last.resize(Utf8PrevCharStart(last.data(), last.data() + last.size()) - last.data());
    if (last.empty()) words.pop_back();
  }
  if (AreBadWords(words, allow_user_words)) return true;
  const int longest = language_utils_->LongestListedPhrase();
  // Spaces at the end would give the phrase empty words. A text of nothing but spaces becomes
  // empty here, as npos + 1 is 0.
  preceding_text = preceding_text.substr(0, preceding_text.find_last_not_of(' ') + 1);
  if (longest < 2 || preceding_text.empty() || words.empty()) return false;
  // A phrase may begin in the text and end in the candidate. If the longest listed one has 3
  // words, "go to bed" before "now" gives "to", "bed", "now". The count passed along tells how
  // many of these, at the end, are the candidate's.
  std::vector<std::string> phrase = absl::StrSplit(Sv(LastWords(preceding_text, longest - 1)), ' ');
  phrase.insert(phrase.end(), words.begin(), words.end());
  return language_utils_->MatchesPhraseList(phrase, words.size());
}

// Removes bad candidates behind the first and treats the first apart. The answer is true when the
// first was bad, or when a removed one had a better score than those that stay: with a good top at
// -3 and a removed word at -2, the list looks fine but must not correct the text.
bool StreamingDecoder::FilterBadCandidates(std::string_view context_text, Candidates* candidates) {
  if (candidates->empty()) return false;
  float best_bad = -kInfinity, best_good = -kInfinity;
  const auto is_bad = [&](const DecodedCandidate& candidate) REQUIRES(mutex_) {
    const bool bad = IsBadCandidateImpl(candidate, context_text, /*allow_user_words=*/true);
    // The predicate also keeps the two best scores. It captures them by reference, so they survive
    // the copies that remove_if makes of it.
    float& best = bad ? best_bad : best_good;
    best = std::max(best, candidate.score());
    return bad;
  };
  const bool bad_top = is_bad((*candidates)[0]);
  candidates->erase(std::remove_if(candidates->begin() + 1, candidates->end(), is_bad),
                    candidates->end());
  // Typed text that is no word of the model stands last, but may lead by its score.
  if (!bad_top) return best_bad > best_good;
  // A bad word that is the sole candidate stays where it is unless this parameter drops it. The
  // answer is true either way.
  if (android_params_.drop_bad_top_candidate()) {
    candidates->DeleteSubrange(0, 1);
  } else if (candidates->size() > 1) {
    candidates->SwapElements(0, 1);  // who types such a word on purpose finds it second
  }
  return true;
}

// Languages

float StreamingDecoder::ApplyLanguageMarks(Candidates* candidates) const {
  // Returned as it is when nothing of the active language was removed, so that it has no effect in
  // a maximum.
  float best_removed_score = -kInfinity;
  // Usually no language is held back, and there is nothing to mark.
  bool all_may_correct = true;
  // Index 0 stands for no known language and is asked about as well, since candidates may carry
  // it.
  for (int id = 0; id <= decoders_.size(); ++id) {
    all_may_correct &= language_utils_->IsLanguageLevelBelow2ForIndex(id);
  }
  if (all_may_correct) return best_removed_score;
  EraseIf(candidates, [&, active_id = active_locale_id_](const DecodedCandidate& candidate) {
    // Two limits apply: a language that is not below level 3 loses its candidates, and one that is
    // not below level 2 keeps them but may not correct the text.
    if (language_utils_->IsLanguageLevelBelow3ForIndex(candidate.locale_id())) return false;
    if (candidate.locale_id() == active_id) {
      best_removed_score = std::max(best_removed_score, candidate.score());
    }
    return true;
  });
  for (DecodedCandidate& candidate : *candidates) {
    if (!language_utils_->IsLanguageLevelBelow2ForIndex(candidate.locale_id())) {
      candidate.set_no_autocorrect(true);
    }
  }
  return best_removed_score;
}

// A word of another language has to be better than all of the current one to correct the text.
void StreamingDecoder::MarkSwitchCandidates(float best_removed_score,
                                            Candidates* candidates) const {
  // Without an active language there is nothing to switch from.
  if (candidates->empty() || active_locale_id_ == 0) return;
  const bool is_active_shown = language_utils_->IsLanguageLevelBelow3ForIndex(active_locale_id_);
  // Where the active language is not shown, its candidates are gone from the list. The best of
  // them still sets the mark that other languages have to reach.
  float best = is_active_shown ? -kInfinity : best_removed_score;
  for (const DecodedCandidate& candidate : *candidates) {
    if (candidate.locale_id() == active_locale_id_) best = std::max(best, candidate.score());
  }
  for (DecodedCandidate& candidate : *candidates) {
    if (candidate.locale_id() == active_locale_id_) continue;
    const float margin =
        is_active_shown ? decoders_.Params(candidate.locale_id()).other_language_flag_margin() : 0;
    // With a best score of -4 and a margin of 1.5, a word at -3 is marked and one at -2 is not. An
    // infinite margin is tested by itself: added to a best score of -infinity it gives NaN, and
    // the comparison would let the word through. With a finite margin and no word of the active
    // language, nothing is marked.
    if (margin == kInfinity || candidate.score() < best + margin) {
      candidate.set_no_autocorrect(true);
    }
  }
}

// Drops candidates for what is a number in their language, but for the text itself. Answers whether
// it is a number in none.
bool StreamingDecoder::FilterNumericCandidates(std::string_view text,
                                               Candidates* candidates) const {
  // No candidates means no language to ask, and the answer is false even for a plain word.
  if (candidates->empty()) return false;
  bool is_word = true;
  std::map<int, bool> drops;  // by language
  for (const DecodedCandidate& candidate : *candidates) {
    // Each language is asked once, however many candidates it has. The lookup with [] below
    // therefore finds an entry for each candidate.
    const auto [entry, is_new] = drops.try_emplace(candidate.locale_id(), false);
    if (!is_new) continue;
    const LanguageUtilsInterface* language =
        language_utils_->LanguageUtilsForIndex(candidate.locale_id());
    if (language->StartsLikeNumber(text, /*allow_hyphen=*/true) ||
        language->HasNumericHyphenPart(text)) {
      is_word = false;
      // A language that allows digits in words keeps its candidates, yet the text still counts as
      // a number for the answer.
      entry->second = !language_utils_->AllowsDigitsInWords(candidate.locale_id());
    }
  }
  EraseIf(candidates, [&](const DecodedCandidate& candidate) {
    return drops[candidate.locale_id()] && candidate.text() != text;
  });
  return is_word;
}

// Called once the candidates are ranked and marked. It may restart the run, which Decode notices
// by the changed start; the answer is whether the text may be corrected.
bool StreamingDecoder::FinishDecode(bool bad_top, InputContext* context, Candidates* candidates) {
  const int last = context->end_of_composing_span_index() - 1;
  const TextSpan& span = context->spans(last);
  const bool is_unfinished = TextSpanIsGestureInProgress(span);
  const std::string text = JoinComposingTexts(*context, kZeroWidthSpace);
  // A gesture that fits nothing behind what was typed begins a new run: at once behind "well-" and
  // "l'", but only when it is finished behind letters, which it may still correct.
  const bool may_restart = !bad_top && run_.start() < last &&
                           (!is_unfinished || LeadsToNextWord(context->spans(last - 1)));
  if (!IsGestureSpan(span)) {
    last_gesture_candidates_.Clear();
  } else if (!candidates->empty()) {
    // Saved for a later moment of the same gesture that finds nothing.
    if (is_unfinished) last_gesture_candidates_ = *candidates;
  } else if (!may_restart) {
    // Neither a moment without results nor a last part that fits no word empties the strip.
    *candidates = last_gesture_candidates_;
  }
  // The answer is not used: it would be false for an empty list. The joined text is checked by
  // itself at the end.
  FilterNumericCandidates(text, candidates);
  if (candidates->empty() && may_restart) {
    // Should the gesture fit nothing alone either, what it showed has to do.
    Candidates shown = std::move(last_gesture_candidates_);
    // RestartRun clears last_gesture_candidates_, which is why they were moved out before.
    RestartRun(context);
    // The new run has one span. What was shown is cut to its last group, and what still covers
    // another number of spans goes. The next DecodeRun can then fall back on the rest, because a
    // run that starts at the last span may not restart again.
    for (DecodedCandidate& candidate : shown) KeepLastSpanGroups(1, &candidate);
    EraseIf(&shown, [](const DecodedCandidate& candidate) { return CountSpans(candidate) != 1; });
    last_gesture_candidates_ = std::move(shown);
    return false;
  }
  if (!is_unfinished) last_gesture_candidates_.Clear();
  if (bad_top) return false;
  return !language_utils_->StartsLikeNumber(text, /*allow_hyphen=*/true) &&
         !language_utils_->HasNumericHyphenPart(text) && !HasCombiningAcuteOnListedChar(text);
}

// Outside the run

void StreamingDecoder::ConvertAll(const Hypotheses& hypotheses, Candidates* candidates) const {
  // Joins the words without regard to spans, as these decodes have no run to match them to.
  candidates->Clear();
  for (const FstDecoderHypothesis& hypothesis : hypotheses) {
    DecodedCandidate* const candidate = candidates->Add();
    if (hypothesis.alignment.empty()) {
      HypothesisToCandidate(hypothesis, WordSeparator(), candidate);
    } else {
      AlignmentToCandidate(hypothesis.alignment, WordSeparator(), candidate);
    }
    if (candidate->text().empty()) {
      LOG(ERROR) << "empty candidate";
      candidates->RemoveLast();
      continue;
    }
    CopyHypothesisAttributes(hypothesis, candidate);
  }
}

bool StreamingDecoder::DecodeLiteral(std::string_view literal, std::string_view context_text,
                                     bool without_phrases, int prediction_count,
                                     Candidates* candidates) {
  MutexLock lock(&mutex_);
  if (decoders_.empty()) return false;
  // Comes before the length check, so even a literal too long to read lets the text before it
  // choose the language.
  ChooseActiveDecoder(context_text);
  if (Utf8CodepointCount(literal) > kLongestLiteral) {
    last_results_.reset();
    candidates->Clear();
    SetFresh(true);
    return false;
  }

  PersonalizedDecoder::LiteralOptions options;
  options.without_phrases = without_phrases;
  options.num_predictions = prediction_count;
  Results results(decoders_.size());
  if (decoders_.size() == 1 || literal.empty()) {
    // Predictions for an empty literal come from one language: the active one, or the first if
    // none is known. The other results stay null, which MergeDecoderResults skips.
    const int id = std::max(active_locale_id_, 1);
    options.is_active = active_locale_id_ != 0;
    results[id - 1] = decoders_.Get(id).DecodeLiteral(literal, context_text, options);
  } else {
    decoders_.RunInParallel([&](int id) REQUIRES(mutex_) {
      PersonalizedDecoder::LiteralOptions own_options = options;  // all threads share this function
      own_options.is_active = active_locale_id_ == id;
      results[id - 1] = decoders_.Get(id).DecodeLiteral(literal, context_text, own_options);
    });
  }
  // UpdateStreamingState adds to the results of the run, and gives up when there are none. After
  // this decode it must not find old ones.
  last_results_.reset();
  const fst::FstDecoderHypothesisList merged = MergeDecoderResults(results, nullptr, {});

  // Far worse words of another language are no help.
  float threshold = -kInfinity;
  if (merged.Best() != nullptr &&
      language_utils_->IsLanguageLevelBelow3ForIndex(active_locale_id_)) {
    // With a best score of -5 and a margin of 4, another language's word at -10 goes and one at -8
    // stays. Words of the active language stay even below that.
    threshold = merged.Best()->score() - ActiveParams().other_language_prune_margin();
  }
  ConvertAll(merged.hypotheses(), candidates);
  EraseIf(candidates, [&](const DecodedCandidate& candidate) REQUIRES(mutex_) {
    return (active_locale_id_ != 0 && candidate.locale_id() != active_locale_id_ &&
            candidate.score() < threshold) ||
           IsBadCandidateImpl(candidate, context_text, /*allow_user_words=*/!literal.empty());
  });
  ApplyLanguageMarks(candidates);
  EraseShortLiteralCandidates(Utf8CodepointCount(literal), candidates);
  // NaN compares false with everything, which leaves a sort without a consistent order, so it has
  // to be replaced first.
  const int num_replaced = ReplaceNanScores(candidates);
  if (num_replaced > 0) LOG(WARNING) << num_replaced << " Nan scores replaced";
  SortByScore(candidates);
  const bool is_word = FilterNumericCandidates(literal, candidates);
  if (VLOG_IS_ON(2)) {
    VLOG(2) << "StreamingDecoder::DecodeLiteral";
    for (const DecodedCandidate& candidate : *candidates) {
      VLOG(2) << candidate.text() << " " << candidate.score();
    }
  }
  SetFresh(true);
  // False also when the filters left no candidate, since FilterNumericCandidates answers false for
  // an empty list.
  return !literal.empty() && is_word;
}

bool StreamingDecoder::DecodeTouchData(const TouchData& touch_data, std::string_view context_text,
                                       bool without_phrases, Candidates* candidates) {
  MutexLock lock(&mutex_);
  if (decoders_.empty()) return false;
  PersonalizedDecoder::DecodeOptions options;
  options.without_phrases = without_phrases;
  Results results(decoders_.size());
  // The first decoder alone reads the touches; the results of the others stay null and are skipped
  // in the merge.
  results[0] = decoders_.Get(1).DecodeTouchData(touch_data, context_text, options);
  last_results_.reset();
  ConvertAll(MergeDecoderResults(results, nullptr, {}).hypotheses(), candidates);
  SetFresh(true);
  // Tells that the decoder gave a result, which may still hold no candidates.
  return results[0] != nullptr;
}

}  // namespace decoder
}  // namespace keyboard
