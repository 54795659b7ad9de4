/*
 * Plays one language of a decoder that has several, with a word list in place of a model. A test
 * fills in the words, costs and hypotheses; each decode notes the text before it and returns a
 * pointer to the same result object, which then hands out copies of its hypotheses marked with the
 * decoder's index. Questions about words, their costs and their scores are all answered from the
 * one map, so these answers agree with each other. What the language was told last, such as its
 * experiments, can be read back from public fields.
 */
#ifndef TESTING_SCRIPTED_LANGUAGE_H_
#define TESTING_SCRIPTED_LANGUAGE_H_

#include <algorithm>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "inputmethod/keyboard/decoder/base/touch-point-range.h"
#include "inputmethod/keyboard/decoder/runtime5/fst/personalized-decoder.h"

namespace fixtures {

// What a decode hands back: the same hypotheses each time.
class ScriptedResult : public keyboard::decoder::fst::FstDecoderResultInterface {
 public:
  // Kept unchanged by the calls below, which stamp the index on copies, so one script serves any
  // number of decodes.
  std::vector<keyboard::decoder::fst::FstDecoderHypothesis> hypotheses;
  std::vector<keyboard::decoder::fst::FstDecoderHypothesis> partial_selections;
  keyboard::decoder::fst::KeyPredictions keys;

  // The index has to be set before results are fetched; it stays until the next call, as the
  // object is shared by all decodes of its language.
  void SetDecoderIndex(int32_t index) override { index_ = index; }
  void GetResults(const keyboard::decoder::fst::ResultOptions&,
                  const keyboard::decoder::TouchPointRange&,
                  keyboard::decoder::fst::FstDecoderHypothesisList* list) override {
    // By value, so that setting the index and moving from the hypothesis do not touch the script.
    for (auto hypothesis : hypotheses) {
      hypothesis.decoder_index = index_;
      list->Add(std::move(hypothesis), false);
    }
  }
  void GetPartialSelections(int32_t count, const keyboard::decoder::fst::Reading&,
                            const keyboard::decoder::TouchPointRange&,
                            const keyboard::decoder::fst::FstDecoderHypothesisList&,
                            keyboard::decoder::fst::FstDecoderHypothesisList* list) override {
    // Gives the first `count` at most: with two scripted selections, a count of 5 adds two and a
    // count of 0 none. The explicit `int` is needed because the two arguments differ in type.
    for (int i = 0; i < std::min<int>(count, partial_selections.size()); ++i) {
      auto selection = partial_selections[i];
      selection.decoder_index = index_;
      list->Add(std::move(selection), false);
    }
  }
  const std::vector<fst::StdLatticeArc>* best_path() const override { return nullptr; }
  std::vector<int32_t> BestPathLabels() const override { return {}; }
  void AddCompletions(const std::vector<speech_decoder::keyboard::WordCompletion>&,
                      float) override {}
  void set_next_keys(const keyboard::decoder::fst::KeyPredictions& next_keys) override {
    keys = next_keys;
  }
  const keyboard::decoder::fst::KeyPredictions& next_keys() const override { return keys; }

 private:
  int32_t index_ = 0;
};

// One language without a model, for tests of what goes on between languages.
class ScriptedLanguage : public keyboard::decoder::PersonalizedDecoder {
 public:
  std::string locale;
  // What `LoadModel` returns. Overrides are merged in even when this is false.
  bool loads = true;
  keyboard::decoder::fst::FstModelParams params;
  // `std::less<>` lets a `string_view` be looked up without making a string of it.
  std::map<std::string, float, std::less<>> words;  // with their costs
  std::set<std::string> bad_words;
  // Decodes return a pointer to this member, so the pointer is good for as long as the language
  // lives and must not be deleted.
  ScriptedResult result;

  // What it was told
  keyboard::decoder::DecoderExperimentParams experiment_params;
  // The text given to the latest decode of any kind; touch data gets here by way of `Decode`.
  std::string context;

  bool LoadModel(const std::string&, const std::string&,
                 const keyboard::decoder::fst::FstModelParams* overrides) override {
    // A merge and not an assignment: fields that are not set in the overrides keep what the test
    // put there, and a second load adds to the first.
    if (overrides != nullptr) params.MergeFrom(*overrides);
    return loads;
  }
  void SetKeyboardLayout(const keyboard::decoder::KeyboardLayout&) override {}
  void SetExperimentParams(const keyboard::decoder::DecoderExperimentParams& p) override {
    experiment_params = p;
  }
  void UpdateAdaptationParams(const keyboard::decoder::DecoderAdaptationParams&) override {}
  std::string GetLocale() const override { return locale; }

  keyboard::decoder::fst::FstDecoderResultInterface* Decode(
      const keyboard::decoder::TouchPointRange& range, std::string_view text,
      const DecodeOptions&) override {
    context = std::string(text);
    // Three touch points give 5 frames and a single one gives 1. A literal decode leaves the
    // number as it was.
    frames_ = 2 * range.size() - 1;
    return &result;
  }
  keyboard::decoder::fst::FstDecoderResultInterface* DecodeTouchData(
      const keyboard::decoder::TouchData& touch_data, std::string_view text,
      const DecodeOptions& options) override {
    // The range is a temporary over the caller's touch data. `Decode` takes just its size, so
    // nothing points to it afterwards.
    return Decode(keyboard::decoder::TouchPointRange(&touch_data), text, options);
  }
  keyboard::decoder::fst::FstDecoderResultInterface* DecodeLiteral(std::string_view,
                                                                   std::string_view text,
                                                                   const LiteralOptions&) override {
    context = std::string(text);
    return &result;
  }
  keyboard::decoder::fst::FstDecoderResultInterface* GetLastResult() override { return &result; }
  int32_t GetSpatialLabelCount() const override { return frames_; }
  int32_t NumFramesBeforeGesture(bool after_letter) const override { return after_letter ? 2 : 0; }

  bool LoadDynamicLm(const keyboard::decoder::LanguageModelDescriptor&, bool) override {
    return true;
  }
  bool UnloadDynamicLm(std::string_view) override { return false; }
  std::optional<bool> FlushDynamicLm(std::string_view) override { return std::nullopt; }
  void IncrementTerm(std::string_view, std::string_view, std::string_view, int32_t,
                     int64_t) override {}
  int32_t GetTermCount(std::string_view, std::string_view, std::string_view) const override {
    return 0;
  }
  bool RemoveTerm(std::string_view, std::string_view) override { return false; }
  void RefreshDynamicWords() override {}

  // Judges each word by itself, not the phrase as a whole. `is_known` is read as well as written
  // and needs an entry for each word: words already marked are skipped, even bad ones. With "good"
  // in `words` and "bad" in `bad_words`, the phrase "good bad" returns true and marks the first
  // word alone, so a language asked next with the same marks skips "good". The loop goes on after
  // a bad word so that later ones get their marks too.
  bool ContainsBadPhrase(const std::vector<std::string>& phrase, bool,
                         std::vector<bool>* is_known) const override {
    bool found = false;
    for (size_t i = 0; i < phrase.size(); ++i) {
      if (is_known != nullptr && (*is_known)[i]) continue;
      const bool bad = bad_words.count(phrase[i]) > 0;
      found |= bad;
      if (is_known != nullptr && !bad) (*is_known)[i] = IsWordInMainLm(phrase[i]);
    }
    return found;
  }
  bool IsWordInMainLm(std::string_view word) const override { return words.count(word) > 0; }
  bool IsWordInVocabulary(std::string_view word) const override { return IsWordInMainLm(word); }
  int32_t TimesTyped(std::string_view) const override { return 0; }
  // Adds to the list without clearing it, so several languages can fill the same one in turn.
  void GetLanguageModelsContainingTerm(std::string_view word, bool,
                                       std::vector<std::string>* names) override {
    if (IsWordInMainLm(word)) names->push_back(locale);
  }
  std::optional<float> SegmentWord(std::string_view word) override {
    const auto found = words.find(word);
    if (found == words.end()) return std::nullopt;
    return found->second;
  }
  // Scores are negated costs: a word of cost 2.5, asked for two model names, gives -2.5 twice. An
  // unknown word has no cost, which counts as infinite and gives minus infinity.
  keyboard::decoder::LmScores ScoreWithLm(
      std::string_view, const std::vector<keyboard::decoder::LmScoreRequest>& requests) override {
    keyboard::decoder::LmScores scores;
    for (const auto& request : requests) {
      scores.emplace_back(request.lm_names.size(), -SegmentWord(request.text).value_or(INFINITY));
    }
    return scores;
  }
  bool GetWordFeatures(std::string_view) override { return false; }
  bool PredictPunctuation(std::string_view) override { return false; }

  // Includes the overrides of all loads so far.
  const keyboard::decoder::fst::FstModelParams& GetFstModelParams() const override {
    return params;
  }
  keyboard::decoder::DecoderAdaptationParams GetAdaptationParams() const override { return {}; }
  float GetTotalWeight() const override { return 8; }
  std::string GetSpatialModelVersion() const override { return "Bikey_0"; }
  bool IsMixedSpatialModel() const override { return false; }
  keyboard::decoder::DecoderDebugStatePerLocale GetDebugState() const override { return {}; }
  keyboard::decoder::FstDecoderPerfStats GetPerfStats() const override { return {}; }

 private:
  // 0 until the first decode of touch points.
  int32_t frames_ = 0;
};

}  // namespace fixtures

#endif  // TESTING_SCRIPTED_LANGUAGE_H_
