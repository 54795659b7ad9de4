#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_VOICE_TRANSFORMER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_VOICE_TRANSFORMER_H_

#include <atomic>
#include <string_view>

namespace keyboard {
namespace decoder {

class DecodingContext;
class InputContext;
class LanguageUtilsInterface;
class PelltraxLoggerInterface;
class VocabularyStoreInterface;

// Writes dictated text at the cursor. The recogniser sends all that it has heard again and again;
// each update replaces what the last one left open and keeps what is final.
//
// The session owns it and all that it points to. Any thread may call.
class VoiceTransformer {
 public:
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
