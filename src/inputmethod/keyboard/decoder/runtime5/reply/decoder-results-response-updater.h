#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_REPLY_DECODER_RESULTS_RESPONSE_UPDATER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_REPLY_DECODER_RESULTS_RESPONSE_UPDATER_H_

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/strings.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/candidates/candidates.h"
#include "inputmethod/keyboard/decoder/runtime5/fst/lm-score-request.h"

namespace keyboard {
namespace decoder {

class AndroidDecoderInterface;
class DecodingContext;
class KeyCorrectionManager;
class LanguageUtilsInterface;

// The user's abbreviations.
struct ShortcutExpansion {
  std::string text;
  bool leads = false;  // before the typed text
};
using ShortcutMapping = std::map<std::string, ShortcutExpansion, std::less<>>;
// By language code, then by shortcut.
using EmojiShortcutMapping =
    std::map<std::string, std::map<std::string, std::string, std::less<>>, std::less<>>;

// Turns the results of one decode into the candidates of the last composing span: with the typed
// text and shortcuts among them, in the case in which the user types, without blacklisted words and
// duplicates, and with the one marked that replaces the typed text when the word is committed.
//
// Lives for one call, as do all that it is given.
class DecoderResultsResponseUpdater {
 public:
  // What it asks of the session.
  class DecoderUtils {
   public:
    virtual ~DecoderUtils() = default;

    // The types of the language models that know the text, as `lm_mask` has them.
    virtual int32_t GetVocabularySources(std::string_view text) const = 0;
    virtual bool IsBlacklisted(std::string_view text) const = 0;
    // A sequence of the candidate's words is blacklisted.
    virtual bool IsBlacklistedCandidate(const DecodedCandidate& candidate) const = 0;
    // For each request one log-probability for each of its models.
    virtual LmScores ScoreWithLanguageModels(std::string_view context_text,
                                             const std::vector<LmScoreRequest>& requests) const = 0;
    // How often the user took the word back.
    virtual float GetGreylistScore(std::string_view word) const = 0;
    // The files of the loaded models of a type, a `LanguageModelDescriptor::LanguageModelType`.
    virtual std::vector<std::string> GetLanguageModelsForSource(int type) const = 0;
  };

  struct Dependencies {
    AndroidDecoderInterface* decoder = nullptr;
    const DecodingContext* decoding_context = nullptr;
    const DecoderExperimentParams* experiment_params = nullptr;
    const LanguageUtilsInterface* language_utils = nullptr;
    const DecoderUtils* decoder_utils = nullptr;
    const ShortcutMapping* shortcuts = nullptr;
    const EmojiShortcutMapping* emoji_shortcuts = nullptr;
    KeyCorrectionManager* key_correction_manager = nullptr;
  };

  // What is known beside the results.
  struct Input {
    std::string typed_text;    // of the composing region
    int typed_text_count = 0;  // how often the user has typed it before
    bool may_autocorrect = false;
    // The keys that may come next, with their probabilities.
    std::vector<std::pair<std::string, float>> next_keys;
  };

  // All dependencies are required. `context_text` is the text before the composing region, with
  // "<S>" where a sentence starts. `metadata` learns which texts were blacklisted.
  DecoderResultsResponseUpdater(const Dependencies& dependencies,
                                const KeyboardDecoderRequest& request, std::string context_text,
                                InputContext* context, DecoderResponseMetadata* metadata);

  // `results` come best first.
  void Update(const Candidates& results, const Input& input);

  // Keeps all candidates of more than one character out of the strip, but for the typed text and
  // partial selections.
  void MarkMultiCharacterCandidates();

 private:
  TextSpan* LastComposingSpan() const;
  // At the end of the span's candidates.
  DecodedCandidate* AddCandidate(std::string_view text, DecodedCandidate::Kind kind, int sources);
  DecodedCandidate* AddCopy(const DecodedCandidate& result, DecodedCandidate::Kind kind);
  void ReportBlacklisted(std::string_view text);

  std::string Normalize(std::string_view text) const;
  int NumWanted() const;
  int FindTopResult() const;
  bool IsGreylisted(const DecodedCandidate& result) const;
  bool IsNewWord(std::string_view text, int sources) const;

  void AddTypedText();
  void AddShortcut();
  void AddEmojiShortcut(std::string_view key);
  void AddCorrectionThatWasReverted();
  void AddLowerCaseWww();

  std::vector<const DecodedCandidate*> TopResultFirst() const;
  // With these very capitals.
  bool IsWordOfLanguage(std::string_view text) const;
  void AddResults();
  // Null when the result gives no candidate of its own.
  DecodedCandidate* AddResult(const DecodedCandidate& result, const std::string& text);
  void SetKind(const DecodedCandidate& result, DecodedCandidate* candidate) const;
  void ConsiderForCorrection(const DecodedCandidate& result, const std::string& text,
                             DecodedCandidate* candidate);
  bool IsEligible(const DecodedCandidate& result, std::string_view text) const;

  void OrderGestureCandidates();
  void OrderTapCandidates();
  bool IsNameMeant() const;
  void MarkAutocorrection();
  void RecordInstrumentation();
  void ScoreByLanguageModels();

  const Dependencies deps_;
  const KeyboardDecoderRequest& request_;
  const std::string context_text_;
  InputContext* const context_;
  DecoderResponseMetadata* const metadata_;

  // While `Update` runs
  std::shared_ptr<const KeyboardRuntimeParams> params_;
  const Input* input_ = nullptr;
  const Candidates* results_ = nullptr;
  int top_result_ = 0;
  TextSpan* span_ = nullptr;  // the last composing one
  bool is_gesture_ = false;

  // Candidates of the span, null for none.
  DecodedCandidate* typed_candidate_ = nullptr;
  DecodedCandidate* shortcut_candidate_ = nullptr;
  DecodedCandidate* first_result_candidate_ = nullptr;
  DecodedCandidate* reference_ = nullptr;   // which a correction has to beat
  DecodedCandidate* correction_ = nullptr;  // may replace the typed text

  bool shortcut_leads_ = false;
  bool typed_text_seen_ = false;
  bool correction_decided_ = false;
  // What the decoder called the candidates whose case was changed.
  StringMap<std::string> original_texts_;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_REPLY_DECODER_RESULTS_RESPONSE_UPDATER_H_
