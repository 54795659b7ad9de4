#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_REQUESTS_SUGGESTION_RUN_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_REQUESTS_SUGGESTION_RUN_H_

#include <memory>
#include <string>
#include <vector>

#include "inputmethod/keyboard/decoder/fst/result/fst-decoder-result-interface.h"
#include "inputmethod/keyboard/decoder/runtime5/android-decoder-wrapper.h"
#include "inputmethod/keyboard/decoder/runtime5/requests/session-decoder-utils.h"

namespace keyboard {
namespace decoder {

// Makes the candidates of the last composing span: from the decoder's results, or from next words
// where nothing is composed. Lives for one request; first one of the operations that find results,
// then the others in their order here.
class AndroidDecoderWrapper::SuggestionRun {
 public:
  // All must outlive the run.
  SuggestionRun(AndroidDecoderWrapper* session, const KeyboardDecoderRequest& request,
                InputContext* context, DecoderResponseMetadata* metadata);

  // Decodes what is composed, or predicts next words.
  void Decode();
  // Finds more of what the last decode found.
  void FindMore();

  // Where keys are transliterated, the best result becomes the text.
  void FilterResults();
  void UpdateCandidates();
  void MarkMultiCharacterCandidates();

  const Candidates& results() const { return results_; }
  const std::string& composing_text() const { return composing_text_; }
  // The text changed beyond its candidates.
  bool changed_text() const { return changed_text_; }

 private:
  TextSpan* LastSpan() const;
  bool IsTransliterating() const;
  bool HasTouchInsideKeyboard(const TextSpan& span) const;

  bool ExpandPeriodText();
  void DecodeTouches();
  void DecodeLiteral(const std::string& literal);
  void PredictNextWords();
  void NoteTypedSpace();
  void AddPredictionsForLowerCase(bool without_phrases);

  void CommitTransliteration();
  void PutBestTransliterationFirst();
  std::string ApplyCasing(const std::string& text) const;

  const Parts& parts_;
  const KeyboardDecoderRequest& request_;
  InputContext* const context_;
  const std::shared_ptr<const Layout> layout_;
  const std::shared_ptr<const DecoderExperimentParams> experiment_params_;
  const std::shared_ptr<const ShortcutMapping> shortcuts_;
  const std::shared_ptr<const EmojiShortcutMapping> emoji_shortcuts_;
  const SessionDecoderUtils utils_;
  const std::string context_text_;
  DecoderResultsResponseUpdater updater_;

  std::string composing_text_;
  Candidates results_;
  fst::KeyPredictions next_keys_;
  bool may_autocorrect_ = false;
  bool changed_text_ = false;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_REQUESTS_SUGGESTION_RUN_H_
