#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/android-decoder-wrapper.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/commit-transformer.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/voice-transformer.h"

namespace keyboard {
namespace decoder {

VoiceTranscriptionResponse AndroidDecoderWrapper::OnVoiceTranscription(
    const VoiceTranscriptionRequest& request) {
  VoiceTranscriptionResponse response;
  Edit edit(ProcessVoiceTranscription, request.request_metadata());
  if (!StartEdit(&edit, &response)) return response;
  InputContext* const context = edit.after.get();
  switch (request.data().event()) {
    case VoiceTranscriptionData::VOICE_EVENT_BEGIN:
      // Dictated text ends the word that it comes behind. With the cursor before or within a word, a
      // correction would take it along; a part that is selected is about to be replaced.
      if (IsCursorAtEndOfSpan(*context, LastComposingSpanIndex(*context))) {
        parts_.commit->ApplyAutocorrection(context);
      }
      parts_.voice->BeginVoiceInput(context);
      break;
    case VoiceTranscriptionData::VOICE_EVENT_TEXT:
      parts_.voice->Transform(context, request.data().streaming_context());
      break;
    case VoiceTranscriptionData::VOICE_EVENT_END:
      parts_.voice->EndVoiceInput(context);
      break;
  }
  DecoderResponseMetadata* const metadata = response.mutable_metadata();
  LearnFromInputContextChange(*edit.before, context);
  CommitUserHistory(*edit.before, /*release_blacklisted=*/false, metadata);
  SettleEdit(context);
  FinishEdit(edit, /*send_suggestions=*/false, metadata, response.mutable_client_diff());
  return response;
}

}  // namespace decoder
}  // namespace keyboard
