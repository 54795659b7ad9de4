#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_VOICE_TRANSFORMER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_VOICE_TRANSFORMER_H_

#include <atomic>
#include <string>
#include <string_view>

namespace plenquorix {
namespace transcription {
class StreamingTextSpan;
}
}  // namespace plenquorix

namespace keyboard {
namespace decoder {

class DecodingContext;
class InputContext;
class LanguageUtilsInterface;
class PelltraxLoggerInterface;
class TextSpan;
class VocabularyStoreInterface;

// Writes dictated text at the cursor. Each update of the recogniser brings what has become final
// and what is still open. Open text is pending: it stays in the composing region, and the next
// update replaces it.
//
// The session owns it and all that it points to. Any thread may call.
class VoiceTransformer {
 public:
  // Logger and vocabulary may be null.
  VoiceTransformer(const LanguageUtilsInterface* language_utils,
                   const DecodingContext* decoding_context,
                   PelltraxLoggerInterface* pelltrax_logger,
                   const VocabularyStoreInterface* vocabulary_store);

  // Selects the word that the cursor is in, for the dictated text to replace it.
  void BeginVoiceInput(InputContext* context);
  // `streaming_context` is a serialised `StreamingInputContext`. A bad one changes nothing.
  void Transform(InputContext* context, std::string_view streaming_context);
  void EndVoiceInput(InputContext* context);

 private:
  void SelectWord(InputContext* context) const;
  void OpenCursorSpan(InputContext* context) const;
  void RemovePendingText(InputContext* context) const;

  // Numbers the words among the spans and refreshes their flags.
  void FinishSpans(int start, int end, InputContext* context) const;
  void CommitSpansBeforeCursor(InputContext* context) const;
  void FinishSpansPastCursor(InputContext* context) const;
  void UpdateFlags(int index, InputContext* context) const;

  void ApplyStreamingSpan(const plenquorix::transcription::StreamingTextSpan& streaming_span,
                          InputContext* context) const;
  // One word or separator.
  void ApplyPiece(const std::string& piece,
                  const plenquorix::transcription::StreamingTextSpan& streaming_span, bool is_first,
                  InputContext* context) const;
  void ApplyCasing(const InputContext& context, TextSpan* span) const;

  const LanguageUtilsInterface* const language_utils_;
  const DecodingContext* const decoding_context_;
  PelltraxLoggerInterface* const pelltrax_logger_;
  const VocabularyStoreInterface* const vocabulary_store_;

  // Since the voice input began.
  std::atomic<int> final_words_{0};
  std::atomic<int> pending_words_{0};
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_VOICE_TRANSFORMER_H_
