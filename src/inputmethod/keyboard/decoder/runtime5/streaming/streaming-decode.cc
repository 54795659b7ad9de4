// A decode of StreamingDecoder: the run of touches, the languages side by side, their results in
// one list.

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "absl/strings/match.h"
#include "absl/strings/str_split.h"
#include "base/logging.h"
#include "base/strings.h"
#include "base/timer.h"
#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/candidates/candidate-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/candidates/hypothesis-candidates.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-delegator.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "inputmethod/keyboard/decoder/runtime5/streaming/streaming-decoder.h"
#include "inputmethod/keyboard/lm/base/constants.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

using fst::FstDecoderHypothesis;
using fst::FstDecoderHypothesisList;
using fst::HypothesisAlignment;

// Decodes the composing text as a run of touches that grows from call to call. Decode continues
// the run or restarts it at the last span; DecodeRun feeds the touches to the languages in
// parallel and merges their results into last_results_, from which MakeCandidates makes the
// suggestions. UpdateStreamingState later extends the same results without decoding again.
// Language ids count from 1, with 0 for none known, so results are found at id - 1. The run, the
// results, the active language and reset_limit_ are shared state: public entries take mutex_, and
// the helpers rely on it being held.
constexpr float kDefaultTouchPointCost = 2.5;

// The last word decides: earlier words may be literal in a hypothesis that still ends in a decoded
// one.
bool EndsInLiteral(const FstDecoderHypothesis& hypothesis) {
  return !hypothesis.alignment.empty() && hypothesis.alignment.back().is_literal;
}

// The composing region shrinks to its last span, and must not leave a part of the selection
// outside.
bool IsSelectionInOneSpan(const InputContext& context) {
  return context.start_of_selection_span_index() == context.end_of_selection_span_index();
}

// Brings the spatial scores of decoded words nearer to that of the typed text, where they are
// better.
void PullTowardsLiteral(float weight, std::vector<FstDecoderHypothesis>* hypotheses) {
  std::optional<float> literal_score;
  for (const FstDecoderHypothesis& hypothesis : *hypotheses) {
    // A score of 0 says nothing about the touches. AddLiteralHypothesis gives it to typed text
    // without earlier words, whose cost is counted as language cost instead.
    if (!EndsInLiteral(hypothesis) || hypothesis.spatial_score == 0) continue;
    literal_score =
        std::max(literal_score.value_or(hypothesis.spatial_score), hypothesis.spatial_score);
  }
  if (!literal_score) return;
  for (FstDecoderHypothesis& hypothesis : *hypotheses) {
    if (EndsInLiteral(hypothesis) || hypothesis.spatial_score <= *literal_score) continue;
    // With a weight of 0.25, typed text at -8 and a word at -4, the word moves to -5. Words that
    // are no better than the typed text stay as they are, so a weight up to 1 puts none below it.
    hypothesis.spatial_score = weight * *literal_score + (1 - weight) * hypothesis.spatial_score;
  }
}

}  // namespace

// The run

StreamingRun::Rules StreamingDecoder::RunRules() const {
  // Frames are counted by the first decoder here and in DecodeRun, so that the numbers fit
  // together.
  const PersonalizedDecoder& decoder = decoders_.Get(1);
  StreamingRun::Rules rules;
  rules.language_utils = language_utils_;
  rules.parts_gestures = decoder.IsMixedSpatialModel();
  rules.frames_after_letter = decoder.NumFramesBeforeGesture(/*after_letter=*/true);
  // A finished word that ends there may be read anew with the gesture, but not against the user's
  // will.
  if (!decoding_context_->auto_correction()) {
    rules.frames_after_space = decoder.NumFramesBeforeGesture(/*after_letter=*/false);
  }
  return rules;
}

// Tells whether the run has to begin anew at the last span, before it is even tried to advance.
// The cheap reasons come first; the frame counts are compared only if the run has touches and
// known span ends.
bool StreamingDecoder::MustRestart(const InputContext& context) const {
  const int end = context.end_of_composing_span_index();
  // The run already begins at the last span, so a restart would gain nothing.
  if (run_.start() == end - 1) return false;
  if (decoders_.StreamingWindow() == 0) return true;
  if (decoders_.size() > 1 && experiment_params_.restart_with_several_languages()) return true;
  if (!run_.span_ends().empty() && !run_.empty()) {
    // A decoder that has fewer frames than the run was used for something else since.
    const int frames = experiment_params_.restart_skips_undecoded_spans()
                           ? run_.SpanBegin(run_.span_ends().size())
                           : run_.span_ends().back();
    // One decoder that lags behind is enough, as they are fed the same touches and have to
    // continue from the same frame.
    for (const auto& decoder : decoders_) {
      if (decoder->GetSpatialLabelCount() < frames) return true;
    }
  }
  // The limit is the end of the composing region at the decode that set it. With a limit of 3,
  // decoding again up to 3 goes on with the run, and the first decode up to 4 restarts it. -1
  // means no limit.
  return reset_limit_ != -1 && end > reset_limit_;
}

// Shrinks the composing region to its last span and forgets what was derived from the old run: the
// limit, the gesture's suggestions and the results. A caller that still needs the suggestions has
// to take them out first, as FinishDecode does. Until DecodeRun has run again,
// UpdateStreamingState finds nothing to extend.
void StreamingDecoder::RestartRun(InputContext* context) {
  const int last = context->end_of_composing_span_index() - 1;
  context->set_start_of_composing_span_index(last);
  run_.Restart(*context);
  partial_commits_.UpdateCommittedWordsFromRequest(context->spans(last));
  reset_limit_ = -1;
  last_gesture_candidates_.Clear();
  for (const auto& decoder : decoders_) decoder->RefreshDynamicWords();
  last_results_.reset();
}

StreamingDecoder::Input StreamingDecoder::PrepareInput(InputContext* context) {
  // Whether earlier words are corrected as well is decided anew each time: otherwise the text would
  // depend on how often suggestions were asked for.
  const int last = context->end_of_composing_span_index() - 1;
  context->set_start_of_composing_span_index(last);
  // The text before the run, not before the last span: the run's earlier words are decoded from
  // their touches and would otherwise count twice.
  std::string context_text = GetTextWithSentenceMarkers(*context, run_.start());
  // Gets the text by pointer and may change it, so the text is moved into the result only
  // afterwards.
  const TouchPointRange range = partial_commits_.GetPartialCommitTouchRange(
      run_.touch_data(), context->spans(last), &context_text);
  return {std::move(context_text), range, LiteralContext(*context)};
}

// What was typed for the last span, and the frame where it begins.
fst::Reading StreamingDecoder::LiteralContext(const InputContext& context) const {
  const int last = context.end_of_composing_span_index() - 1;
  const int index = last - run_.start();
  // An index equal to the number of known ends is still fine: the span begins where the last known
  // one ends. Beyond that its begin is unknown, and 0 is used.
  const bool is_in_run = index <= static_cast<int>(run_.span_ends().size());
  return {language_utils_->ToLowerCase(TextSpanLiteral(context.spans(last))),
          is_in_run ? run_.SpanBegin(index) : 0};
}

// The languages

StreamingDecoder::Results StreamingDecoder::RunDecoders(const InputContext& context,
                                                        const Input& input, bool want_results) {
  PersonalizedDecoder::DecodeOptions options;
  // Without results the touches are still consumed, which keeps the decoders in step with the run.
  options.want_result = want_results;
  options.without_phrases = IsLastComposingSpanGestureWithOriginal(context);
  // PrepareInput has set the start of the composing region to its last span, so this is the length
  // of the last text alone.
  options.text_length =
      Utf8CodepointCount(context.spans(context.start_of_composing_span_index()).text());
  Results results(decoders_.size());
  decoders_.RunInParallel([&](int id) REQUIRES(mutex_) {
    PersonalizedDecoder::DecodeOptions own_options = options;  // all threads share this function
    // A single decoder counts as active even when no language has been chosen.
    own_options.is_active = decoders_.size() == 1 || active_locale_id_ == id;
    // Each thread writes to its own element of a vector that was sized beforehand, so the writes
    // need no order.
    results[id - 1] = decoders_.Get(id).Decode(input.range, input.context_text, own_options);
  });
  return results;
}

// Who types fast presses the next key before suggestions were asked for behind the space.
void StreamingDecoder::DecodeSkippedSpace(const InputContext& context, Input* input) {
  // The number of points up to and including the space, or 0 if none was skipped.
  const int num_points = run_.skipped_space();
  if (num_points == 0) return;
  const int num_later = run_.touch_data().touch_points_size() - num_points;
  Input before = *input;
  // Leaves out the touches behind the space. With 7 points, 5 of them up to the space, the last 2
  // are cut from the end of the range. Counting from the end also fits a range that a partial
  // commit has shortened at its front.
  before.range = input->range.Narrowed(0, input->range.size() - num_later);
  RunDecoders(context, before, /*want_results=*/false);
  // Just now the decoders stand right behind the space, so their frame count tells where the word
  // ended. After the full decode that place could not be read from it.
  run_.SetFrames(num_points, decoders_.Get(1).GetSpatialLabelCount());
  run_.Advance(context, RunRules());  // finds the end of the word before
  // The last span's first frame was not known when the input was prepared.
  input->reading = LiteralContext(context);
}

// Goes back from the last word until some language knows one, and lets that word decide alone. The
// answer is 0 if no language knows a word, but always 1 with a single decoder, which needs no
// lookup.
int StreamingDecoder::ChooseDecoderForText(std::string_view text, int previous_id) const {
  if (decoders_.size() == 1) return 1;
  const std::vector<std::string> words = absl::StrSplit(Sv(text), ' ');
  for (auto word = words.rbegin(); word != words.rend(); ++word) {
    if (*word == ::keyboard::lm::kSentenceStartText) continue;
    const std::string lowered = language_utils_->ToLowerCase(*word);
    int best_id = 0;
    float best_cost = std::numeric_limits<float>::infinity();
    for (int id = 1; id <= decoders_.size(); ++id) {
      std::optional<float> cost = decoders_.Get(id).SegmentWord(*word);
      // Lowercase is a second try for words such as those that begin a sentence. A word known as
      // written keeps the cost of that spelling.
      if (!cost && lowered != *word) cost = decoders_.Get(id).SegmentWord(lowered);
      if (!cost) continue;
      *cost += static_cast<float>(decoders_.Params(id).language_cost_offset());
      // Makes the choice stick to the language before. At equal offsets, with a cost of 5 in the
      // previous language, 4.5 in another and 1 for the switch, the other comes to 5.5 and loses.
      if (previous_id != 0 && previous_id != id)
        *cost += decoders_.Params(id).language_switch_cost();
      // At equal cost the language with the lower id stays.
      if (*cost < best_cost) {
        best_cost = *cost;
        best_id = id;
      }
    }
    if (best_id != 0) return best_id;
  }
  return 0;
}

void StreamingDecoder::ChooseActiveDecoder(std::string_view text) {
  const int id = ChooseDecoderForText(text, active_locale_id_);
  // Text that no language knows leaves the choice as it was.
  if (id != 0) active_locale_id_ = id;
}

// Without an input, as for decodes outside the run, the results get an empty touch range and no
// reading. The list is passed in because DecodeRun starts it with the committed words.
FstDecoderHypothesisList StreamingDecoder::MergeDecoderResults(
    const Results& results, const Input* input, FstDecoderHypothesisList merged) const {
  const TouchData no_touches;
  const TouchPointRange no_range(&no_touches);
  fst::ResultOptions options;
  options.with_partial_selections = decoders_.StreamingWindow() < 1;
  if (input != nullptr) options.reading = input->reading;
  for (int id = 1; id <= decoders_.size(); ++id) {
    fst::FstDecoderResultInterface* result = results[id - 1];
    // Decoders that were not asked leave null here.
    if (result == nullptr) continue;
    const fst::FstModelParams& params = decoders_.Params(id);
    options.max_results = params.max_results();
    options.max_paths = params.max_result_paths();
    // Set afresh for each language, so that the switch cost added below does not carry over to the
    // next one.
    options.lm_offset = params.language_cost_offset();
    if (active_locale_id_ != 0 && active_locale_id_ != id) {
      options.lm_offset += empty_context_ ? params.alternative_language_switch_cost()
                                          : params.language_switch_cost();
    }
    // Has to come before the results are read: candidates and the typed text find their language
    // by this index.
    result->SetDecoderIndex(id);
    result->GetResults(options, input == nullptr ? no_range : input->range, &merged);
  }
  // Once, after the last language, so that the hypotheses of the languages are ranked against each
  // other.
  merged.Finalize();
  return merged;
}

// Decode

bool StreamingDecoder::Decode(InputContext* context, Candidates* candidates,
                              fst::KeyPredictions* next_keys) {
  MutexLock lock(&mutex_);
  // Cleared before the checks, so a call that fails leaves no old suggestions behind.
  if (candidates != nullptr) candidates->Clear();
  const int start = context->start_of_composing_span_index();
  const int end = context->end_of_composing_span_index();
  // The composing region must hold at least one span and lie within the context.
  if (decoders_.empty() || start < 0 || start >= end || end > context->spans_size() ||
      !IsSelectionInOneSpan(*context)) {
    return false;
  }
  if (MustRestart(*context)) {
    if (candidates == nullptr) {
      // Without candidates the touches are merely fed ahead. Where the run would have to restart,
      // it is given up, and the decode that wants suggestions begins a new one.
      run_.Drop();
    } else {
      RestartRun(context);
    }
  } else if (!run_.Advance(*context, RunRules())) {
    RestartRun(context);
  }
  if (run_.empty()) return false;

  // Remembered because FinishDecode, deep inside DecodeRun, may restart the run.
  const int run_start = run_.start();
  const bool may_correct = DecodeRun(context, candidates, next_keys);
  // Behind "well-", the search may know nothing but longer words. The gesture is a word of its own
  // then, with which a new run has begun.
  const bool is_lost = run_.start() != run_start && IsGestureSpan(context->spans(end - 1));
  // The second time the run begins at the last span, where FinishDecode may not restart it, so two
  // rounds are enough.
  return is_lost ? DecodeRun(context, candidates, next_keys) : may_correct;
}

bool StreamingDecoder::DecodeRun(InputContext* context, Candidates* candidates,
                                 fst::KeyPredictions* next_keys) {
  const Timer timer;
  const int end = context->end_of_composing_span_index();
  // Comes first, since the context text that it puts together is what the language is chosen by.
  Input input = PrepareInput(context);
  empty_context_ = end == 1 && context->spans_size() == 1;
  ChooseActiveDecoder(input.context_text);
  VLOG(2) << "last_active_decoder_id=" << active_locale_id_
          << ", is_empty_context=" << empty_context_;
  VLOG(2) << "Decode workers started " << timer.ElapsedMilliseconds() << " ms";
  // Has to precede the full decode, as it stops the decoders at the space. It also corrects the
  // input's reading.
  DecodeSkippedSpace(*context, &input);
  const Results results = RunDecoders(*context, input, /*want_results=*/candidates != nullptr);
  VLOG(2) << "Decode workers done " << timer.ElapsedMilliseconds() << " ms";
  const int frames = decoders_.Get(1).GetSpatialLabelCount();
  // Recorded even when no candidates are wanted, since the next decode continues from here.
  run_.SetFrames(frames);
  last_results_.reset();
  // The old results are gone by now, as they no longer fit the touches that the decoders have
  // read.
  if (candidates == nullptr) return false;

  last_results_ =
      MergeDecoderResults(results, &input,
                          FstDecoderHypothesisList(partial_commits_.committed_words(),
                                                   partial_commits_.decodes_committed_text()));
  // Candidates and the typed text are matched to spans by these ends, so the last one has to be
  // known before MakeCandidates.
  run_.SetLastSpanEnd(end - run_.start(), frames);
  if (next_keys != nullptr) CopyNextKeys(results, next_keys);

  const bool may_correct = MakeCandidates(input, context, candidates);
  VLOG(2) << "DecodeSpans done " << timer.ElapsedMilliseconds() << " ms";
  return may_correct;
}

PostCorrection StreamingDecoder::MakePostCorrection() const {
  return PostCorrection({decoders_, *language_utils_, experiment_params_, near_key_codes_,
                         active_locale_id_, run_.start(),
                         /*keeps_letters=*/!decoding_context_->auto_correction()});
}

bool StreamingDecoder::MakeCandidates(const Input& input, InputContext* context,
                                      Candidates* candidates) {
  // A copy: the typed text and the changed scores must not get into last_results_, which the
  // second build below and UpdateStreamingState read as the decoders left it.
  Hypotheses hypotheses = last_results_->hypotheses();
  const bool is_gesture = IsGestureSpan(context->spans(context->start_of_composing_span_index()));
  const bool transliterates =
      decoding_context_->keyboard_mode() == KeyboardRuntimeParams::KEYBOARD_MODE_TRANSLITERATION;
  // A gesture has no typed text to offer. In transliteration the text is added only if several
  // languages are in use.
  if (!is_gesture && (!transliterates || decoders_.size() > 1)) {
    AddLiteralHypothesis(*context, &hypotheses);
  }
  const float pull = experiment_params_.marked_score_pull();
  // Needs the typed text in the list, and does nothing if there is none.
  if (pull > 0) PullTowardsLiteral(pull, &hypotheses);

  const PostCorrection post_correction = MakePostCorrection();
  const bool bad_top = BuildCandidates(hypotheses, input, *context, candidates);
  EraseShortLiteralCandidates(Utf8CodepointCount(input.reading.first), candidates);
  post_correction.PostProcessCandidates(context, candidates);

  // The strictest language decides how many suggestions there have to be.
  int min_candidates = 0;
  for (const auto& decoder : decoders_) {
    min_candidates = std::max(min_candidates, decoder->GetFstModelParams().min_candidates());
  }
  if (candidates->size() < min_candidates) {
    // Too few were left, so the list is built again from the untouched results, without the typed
    // text added above and without dropping short ones. The answer of the first build stays in
    // force.
    BuildCandidates(last_results_->hypotheses(), input, *context, candidates);
    post_correction.PostProcessCandidates(context, candidates);
  }

  // Their scores may have brought the bad word back to the top.
  if (bad_top && candidates->size() > 1 &&
      IsBadCandidateImpl((*candidates)[0], input.context_text, /*allow_user_words=*/true)) {
    candidates->SwapElements(0, 1);
  }

  // Kept for MarkSwitchCandidates, because the active language's candidates may be gone from the
  // list by then.
  const float best_removed_score = ApplyLanguageMarks(candidates);
  // The search reads no marks in words that it doesn't know: with the next word it would make
  // "rhys's" "Rose's". But "I'l" is how "I'll" begins.
  const std::string& typed = input.reading.first;
  const auto begins_as_typed = [&](const DecodedCandidate& candidate) {
    return absl::StartsWith(language_utils_->ToLowerCase(candidate.text()), typed);
  };
  const bool keeps_marks =
      typed.find_first_of("'-") != typed.npos && !candidates->empty() &&
      language_utils_->ToLowerCase((*candidates)[0].text()) == typed &&
      std::none_of(candidates->begin() + 1, candidates->end(), begins_as_typed);
  // The run ends here, but not at once: MustRestart acts on the limit when a further span follows.
  reset_limit_ = bad_top || keeps_marks || post_correction.ResetStreamingOnNextSpan(*candidates)
                     ? context->end_of_composing_span_index()
                     : -1;
  MarkSwitchCandidates(best_removed_score, candidates);
  if (VLOG_IS_ON(3)) {
    for (const DecodedCandidate& candidate : *candidates) {
      VLOG(3) << candidate.text() << " " << candidate.score();
    }
  }
  SetFresh(true);
  // Before FinishDecode, which may store the list and show it again later.
  partial_commits_.MapCandidateTouchCounts(candidates);
  // Last, as it may restart the run and thereby reset the limit set above.
  return FinishDecode(bad_top, context, candidates);
}

// The probabilities of the keys, from the language in use.
void StreamingDecoder::CopyNextKeys(const Results& results, fst::KeyPredictions* next_keys) const {
  // The first language stands in while none is chosen.
  const int id = decoders_.size() < 2 || active_locale_id_ == 0 ? 1 : active_locale_id_;
  const fst::FstDecoderResultInterface* result = results[id - 1];
  // Leaves next_keys as it was. It also ensures that there is a smallest cost to find.
  if (result == nullptr || result->next_keys().empty()) return;
  *next_keys = result->next_keys();
  // Costs count from the smallest: exp() of the large ones alone would all be 0.
  const float min_cost =
      std::min_element(next_keys->begin(), next_keys->end(), [](const auto& a, const auto& b) {
        return a.second < b.second;
      })->second;
  float sum = 0;
  // Costs of 2 and 3 become 1 and about 0.37, and then 0.73 and 0.27. The cheapest key gives
  // exactly 1, so with finite costs the sum is never 0.
  for (auto& [key, value] : *next_keys) sum += value = std::exp(min_cost - value);
  for (auto& [key, value] : *next_keys) value /= sum;
}

// Adds the typed text, which competes with the words of the models. Earlier words stay as they were
// decoded.
void StreamingDecoder::AddLiteralHypothesis(const InputContext& context,
                                            Hypotheses* hypotheses) const {
  // The costs of the earlier words are borrowed from a decoded hypothesis, so there has to be one.
  if (hypotheses->empty()) return;
  // A decoder may have brought the typed text itself. Unless the parameter asks for a replacement,
  // that one stands.
  if (!experiment_params_.replace_marked_results() &&
      std::any_of(hypotheses->begin(), hypotheses->end(), EndsInLiteral)) {
    return;
  }
  // What the earlier words cost, where a hypothesis has them: others have cheaper ones there.
  const std::string earlier = language_utils_->ToLowerCase(
      JoinTexts(SpansBetween(context, run_.start(), context.start_of_composing_span_index())));
  const auto found = std::find_if(hypotheses->begin(), hypotheses->end(), [&](const auto& other) {
    return absl::StartsWith(language_utils_->ToLowerCase(other.text), earlier);
  });
  // If no hypothesis begins with the earlier words, the first has to serve, with what its own
  // words cost there.
  const FstDecoderHypothesis& top = found == hypotheses->end() ? hypotheses->front() : *found;
  if (top.alignment.empty()) return;
  int id = active_locale_id_ != 0 ? active_locale_id_ : top.decoder_index;
  // The index may lie outside the decoders, and the parameters are looked up by it.
  if (id < 1 || id > decoders_.size()) id = 1;
  // Tells which spans each decoded word covers. Without that the earlier costs can't be assigned,
  // and no typed text is added.
  const std::optional<UnitSpans> mapping = MapAlignmentToSpans(top.alignment, run_.span_ends());
  if (!mapping) {
    LOG(WARNING) << "No span found for result words.";
    return;
  }

  const fst::FstModelParams& params = decoders_.Params(id);
  // The default steps in when the parameter is 0 or negative, as typed letters must cost
  // something.
  const float point_cost = params.uncovered_span_unit_cost() > 0 ? params.uncovered_span_unit_cost()
                                                                 : kDefaultTouchPointCost;
  const int num_earlier = context.start_of_composing_span_index() - run_.start();
  std::vector<HypothesisAlignment> words;
  float spatial_cost = 0, lm_cost = 0;
  for (int i = 0; i < static_cast<int>(run_.span_ends().size()); ++i) {
    const TextSpan& span = context.spans(run_.start() + i);
    // Separators make no word of their own, but still count in i, which indexes spans and their
    // ends alike.
    if (span.text().empty() || span.is_separator()) continue;
    HypothesisAlignment& word = words.emplace_back();
    word.text = span.has_transliteration() ? span.transliteration() : span.text();
    word.start = run_.SpanBegin(i);
    word.end = run_.span_ends()[i];
    word.is_literal = true;
    if (i < num_earlier) {
      for (size_t unit = 0; unit < top.alignment.size(); ++unit) {
        const UnitSpans::Range& spans = mapping->of_unit[unit];
        // Both ends belong to the range.
        if (i < spans.first || i > spans.last) continue;
        word.spatial_cost += top.alignment[unit].spatial_cost;
        word.lm_cost += top.alignment[unit].lm_cost;
      }
    } else {
      // What was typed last has no decoded counterpart to take costs from. With a total weight of
      // 12, 4 touch points and a cost of 2.5 for each, it costs 22. The spatial cost stays 0.
      word.lm_cost =
          decoders_.Get(id).GetTotalWeight() + point_cost * span.touch_data().touch_points_size();
    }
    spatial_cost += word.spatial_cost;
    lm_cost += word.lm_cost;
  }
  // Costs turn into scores by their sign: the higher the score, the better.
  FstDecoderHypothesis literal(std::move(words), -spatial_cost, -lm_cost,
                               /*skip_prefix_check=*/false, /*raw_key=*/false);
  literal.decoder_index = id;
  // The decoders' results carry the same offset through lm_offset, so the typed text needs it to
  // compete on equal terms.
  literal.lm_score -= static_cast<float>(params.language_cost_offset());
  // The variable top refers into this list, so it must not be read from here on.
  hypotheses->erase(std::remove_if(hypotheses->begin(), hypotheses->end(), EndsInLiteral),
                    hypotheses->end());
  // Goes to the end whatever its score, so the order of the list is not that of the scores.
  hypotheses->push_back(std::move(literal));
}

// More suggestions

void StreamingDecoder::UpdateStreamingState(int count, InputContext* context,
                                            Candidates* candidates) {
  MutexLock lock(&mutex_);
  // An early return leaves the caller's candidates as they were.
  if (!last_results_ || !IsSelectionInOneSpan(*context)) return;
  // The store may have cut the text since.
  if (!run_.Matches(*context, RunRules())) {
    LOG(ERROR) << "Input context doesn't match the streaming decoder status.";
    return;
  }
  const Input input = PrepareInput(context);
  AddPartialSelections(count, input);
  BuildCandidates(last_results_->hypotheses(), input, *context, candidates);
  MakePostCorrection().PostProcessCandidates(context, candidates);
  partial_commits_.MapCandidateTouchCounts(candidates);
  FinishDecode(/*bad_top=*/false, context, candidates);
}

void StreamingDecoder::AddPartialSelections(int count, const Input& input) {
  // Without committed words: what is in the list has lost them already.
  FstDecoderHypothesisList more;
  more.Merge(*last_results_);
  for (const auto& decoder : decoders_) {
    fst::FstDecoderResultInterface* result = decoder->GetLastResult();
    if (result == nullptr) continue;
    result->GetPartialSelections(count, input.reading, input.range, *last_results_, &more);
  }
  more.Finalize();
  last_results_ = std::move(more);
}

// The language of a word

void StreamingDecoder::AssignSpanLanguage(InputContext* context, int span_index) {
  MutexLock lock(&mutex_);
  AssignLanguage(context, span_index);
}

void StreamingDecoder::AssignLanguage(InputContext* context, int span_index) {
  if (span_index < 0 || span_index >= context->spans_size()) return;
  TextSpan* span = context->mutable_spans(span_index);
  if ((span->is_separator() && !span->is_emoji()) || span->segment_id() != 0) return;
  span->set_segment_id(NextSavedSpanId(context));
  if (decoders_.size() < 2) {
    span->set_locale_id(1);
    return;
  }
  span->set_locale_id(
      ChooseDecoderForText(span->text(), FindRecentSpanLanguage(*context, span_index)));
  if (!span->has_current_locale_id() && !span->candidates().empty()) {
    span->set_current_locale_id(active_locale_id_);
    AddDecodersKnowingWord(span->candidates(0).text(), span);
  }
}

}  // namespace decoder
}  // namespace keyboard
