/*
 * Stands in for the real decoder with answers that the test sets beforehand. The four decoding
 * calls go through one helper that copies the same candidates to the caller, whatever was typed,
 * so a test fills the public lists first and then runs the code that uses the decoder. Applying a
 * candidate does real work: it rewrites a span of the caller's context, gives it an id and
 * language through `AssignSpanLanguage`, and moves the cursor. Loading, learning and debug calls
 * have no effect and give fixed answers.
 */
#ifndef TESTING_SCRIPTED_DECODER_H_
#define TESTING_SCRIPTED_DECODER_H_

#include <limits>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/streaming/android-decoder-interface.h"

namespace fixtures {

// A decoder without a model, for tests of what uses one: it writes single words into their spans as
// the real one does, and answers questions from a few lists. All spans are in language 1.
class ScriptedDecoder : public keyboard::decoder::AndroidDecoderInterface {
 public:
  using Candidates = keyboard::decoder::Candidates;
  using Context = keyboard::decoder::InputContext;

  Candidates results;                 // of every decode
  // Compared with the whole text that is asked about, so an entry that is just its ending does not
  // match.
  std::set<std::string> punctuation;  // what may be predicted as such
  std::optional<keyboard::decoder::AutocorrectionOptions> options;

  // Both indexes must be in range; neither is checked here. The candidate's text is copied out
  // first, as the list it stands in may be cleared further down.
  void ApplySpanResults(Context* context, int span_index, int candidate_index,
                        keyboard::decoder::TextSpan::Source source, bool) override {
    using keyboard::decoder::TextSpan;
    TextSpan* span = context->mutable_spans(span_index);
    const std::string text = span->candidates(candidate_index).text();
    // The original span lies inside the span itself, so the copy in between keeps a message from
    // being assigned to its own part. Earlier originals go along: when "a" becomes "b" and then
    // "c", the original of "c" is "b", whose own original is "a".
    const TextSpan before = *span;
    *span->mutable_original_span() = before;
    span->set_source(source);
    span->set_text(text);
    if (source != TextSpan::GESTURE) {
      span->clear_touch_data();
      span->clear_transliteration();
      AssignSpanLanguage(context, span_index);
    }
    // The flags go from the live candidates; those in the original span, copied above, keep
    // theirs.
    for (auto& candidate : *span->mutable_candidates()) candidate.clear_is_autocorrection();
    // After a suggestion or an autocorrection the list stays, so another candidate can still be
    // applied. After other sources it is empty and old candidate indexes are no longer valid.
    if (source != TextSpan::SUGGESTION && source != TextSpan::AUTO_CORRECTION) {
      span->clear_candidates();
    }
    // Needed even after `AssignSpanLanguage`, which is skipped for gestures and returns early for
    // separators and spans that have an id.
    span->set_locale_id(1);
    // The new text may be shorter or longer, so a cursor in this span goes to its end: at 4 in
    // "helo", it is at 5 after "hello". A selection is left alone.
    if (context->start_of_selection_span_index() == span_index && !HasSelection(*context)) {
      const int length = TextSpanCharLength(*span);
      context->set_start_of_selection_character_index(length);
      context->set_end_of_selection_character_index(length);
    }
    const int revertible =
        context->has_revertible_span_index() ? context->revertible_span_index() : -1;
    // Keeps the leftmost such span: index 3 and then 1 gives 1, and a later 2 changes nothing.
    if ((source == TextSpan::GESTURE || source == TextSpan::AUTO_CORRECTION) &&
        (revertible == -1 || revertible > span_index)) {
      context->set_revertible_span_index(span_index);
    }
  }
  void AssignSpanLanguage(Context* context, int span_index) override {
    auto* span = context->mutable_spans(span_index);
    // Id 0 counts as none given yet, so a span keeps its first one. An emoji gets an id even if it
    // is a separator.
    if ((span->is_separator() && !span->is_emoji()) || span->segment_id() != 0) return;
    span->set_segment_id(NextSavedSpanId(context));
    span->set_locale_id(1);
  }

  bool Decode(Context*, Candidates* candidates, keyboard::decoder::fst::KeyPredictions*) override {
    return Answer(candidates);
  }
  void UpdateStreamingState(int, Context*, Candidates* candidates) override { Answer(candidates); }
  bool DecodeLiteral(std::string_view, std::string_view, bool, int,
                     Candidates* candidates) override {
    return Answer(candidates);
  }
  bool DecodeTouchData(const keyboard::decoder::TouchData&, std::string_view, bool,
                       Candidates* candidates) override {
    return Answer(candidates);
  }
  // Gives one row for each request with one score for each model name, all minus infinity: two
  // names give two such scores.
  keyboard::decoder::LmScores ScoreWithLanguageModels(
      std::string_view, const std::vector<keyboard::decoder::LmScoreRequest>& requests) override {
    keyboard::decoder::LmScores scores;
    for (const auto& request : requests) {
      scores.emplace_back(request.lm_names.size(), -std::numeric_limits<float>::infinity());
    }
    return scores;
  }
  bool ShouldPredictPunctuation(std::string_view text) override {
    return punctuation.count(std::string(text)) > 0;
  }
  std::optional<keyboard::decoder::AutocorrectionOptions> GetActiveDecoderOptions() override {
    return options;
  }

  // What nobody asks here.
  bool LoadLanguageModel(std::string_view, std::string_view, std::string_view) override {
    return false;
  }
  bool LoadDynamicLm(const keyboard::decoder::LanguageModelDescriptor&, bool) override {
    return false;
  }
  void UnloadDynamicLm(std::string_view) override {}
  bool FlushDynamicLm(std::string_view) override { return false; }
  void SetKeyboardLayout(const keyboard::decoder::KeyboardLayout&) override {}
  void SetDecoderExperimentParams(const keyboard::decoder::DecoderExperimentParams&) override {}
  void SetDropBadTopCandidate(bool) override {}
  void AddOrIncrementTerm(std::string_view, std::string_view, std::string_view, int32_t, int64_t,
                          int) override {}
  bool RemoveTerm(std::string_view, std::string_view) override { return false; }
  int32_t GetTermCount(std::string_view, std::string_view, std::string_view) override { return 0; }
  std::vector<std::string> GetLanguageModelsContainingTerm(std::string_view) override { return {}; }
  std::vector<std::string> GetInitializedLanguageModelsContainingTerm(std::string_view) override {
    return {};
  }
  std::vector<int> GetDecodersContainingWord(std::string_view, bool) override { return {}; }
  int GetDecoderIdByName(std::string_view) override { return 1; }
  void ResetActiveDecoder() override {}
  bool HasFreshResults() override { return true; }
  keyboard::decoder::DecoderDebugState GetDebugState() override { return {}; }
  std::string GetSpatialModelVersion() override { return ""; }
  std::vector<keyboard::decoder::FstDecoderPerfStats> GetPerfStats() override { return {}; }
  bool IsBadPhrase(std::string_view, bool) override { return false; }
  bool IsBadCandidate(std::string_view, std::string_view, bool) override { return false; }

 private:
  // Replaces what the list held instead of adding to it, and accepts null. An empty `results`
  // still counts as success.
  bool Answer(Candidates* candidates) const {
    if (candidates != nullptr) *candidates = results;
    return true;
  }
};

}  // namespace fixtures

#endif  // TESTING_SCRIPTED_DECODER_H_
