/*
 * Keeps the text of one keyboard session and hands out shared, read-only versions of it. An
 * operation fetches a context, prepares the text that follows from it and passes both back; the
 * store takes the new one, numbers it and fills the client's diff. The sequence number and
 * timestamp in the request metadata show which version the client knows and whether the request
 * comes too late. All fields but `language_utils_` are guarded by one mutex, which the private
 * helpers expect to be held already.
 */
#ifndef INPUTMETHOD_KEYBOARD_DECODER_INPUTCONTEXT_INPUT_CONTEXT_STORE_H_
#define INPUTMETHOD_KEYBOARD_DECODER_INPUTCONTEXT_INPUT_CONTEXT_STORE_H_

#include <cstdint>
#include <deque>
#include <memory>

#include "base/mutex.h"
#include "inputmethod/keyboard/decoder/inputcontext/input-context-store-interface.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"

namespace keyboard {
namespace decoder {

class LanguageUtilsInterface;

// The store of a session.
class InputContextStore : public InputContextStoreInterface {
 public:
  // `language_utils` must outlive the store.
  explicit InputContextStore(const LanguageUtilsInterface* language_utils);

  // Null for a stale request, so check before use. A client that reports sequence number 1 while
  // the store is at 2 gets the text from before that change, but with the newer
  // `last_candidate_id`.
  std::shared_ptr<const InputContext> GetInputContextForOperation(
      DecoderOperation operation, const DecoderRequestMetadata& request_metadata) override;
  void UpdateInputContext(DecoderOperation operation, std::shared_ptr<const InputContext> before,
                          std::shared_ptr<InputContext> after,
                          const DecoderRequestMetadata& request_metadata,
                          const UpdateOptions& options, ClientDiff* diff) override;
  void UpdateForRecapitalization(std::shared_ptr<const InputContext> before,
                                 std::shared_ptr<InputContext> after,
                                 const DecoderRequestMetadata& request_metadata,
                                 RecapitalizeSelectionResponse* response) override;
  // Returns the new sequence number, which is 1 for the first reset.
  int ResetInputContext(InputContext context,
                        const DecoderRequestMetadata& request_metadata) override;
  void SetAbortedInputContext(InputContext context) override;
  InputContext GetAbortedInputContext() const override;
  GetInputContextResponse MakeGetInputContextResponse(
      const GetInputContextRequest& request) override;
  void GetDebugInputContext(GetDebugInputContextResponse* response) const override;
  SuggestionMode GetSuggestionMode() const override;
  bool IsCursorPastSpanStart() const override;
  void SetParams(const KeyboardRuntimeParams& params) override;

 private:
  // The text is cut to the kept length and depth when it reaches one of the others.
  struct Limits {
    // The gap to `kept_length` leaves room for about 80 more characters before the next cut, so a
    // long text is not cut again at each key.
    int trigger_length = 120;
    int trigger_depth = 15;
    int kept_length = 40;
    int kept_depth = 2;
  };

  // After a request stamped 50, one stamped 49 is stale, while another 50 still passes.
  bool IsStale(const DecoderRequestMetadata& request_metadata) const REQUIRES_SHARED(mutex_);
  void Accept(DecoderOperation operation, std::shared_ptr<const InputContext> before,
              std::shared_ptr<InputContext> after, const DecoderRequestMetadata& request_metadata)
      REQUIRES(mutex_);
  void PruneIfNeeded() REQUIRES(mutex_);
  void RecordHistory(const InputContext& context) REQUIRES(mutex_);

  const LanguageUtilsInterface* const language_utils_;

  mutable Mutex mutex_;
  // Does not change any more once an edit has it.
  std::shared_ptr<InputContext> current_ ABSL_GUARDED_BY(mutex_);
  std::shared_ptr<const InputContext> before_last_change_ ABSL_GUARDED_BY(mutex_);
  // Handed out once: a request that takes the snapshot leaves an empty context here.
  InputContext before_last_cut_ ABSL_GUARDED_BY(mutex_);  // only with `keep_snapshot_`
  InputContext aborted_ ABSL_GUARDED_BY(mutex_);
  // Before cuts and resets, newest first.
  std::deque<InputContext> history_ ABSL_GUARDED_BY(mutex_);
  int32_t change_count_ ABSL_GUARDED_BY(mutex_) = 0;
  DecoderOperation last_operation_ ABSL_GUARDED_BY(mutex_) = CreateOrResetDecoder;
  int64_t last_timestamp_ ABSL_GUARDED_BY(mutex_) = 0;
  Limits limits_ ABSL_GUARDED_BY(mutex_);
  int history_size_ ABSL_GUARDED_BY(mutex_) = 0;
  bool keep_snapshot_ ABSL_GUARDED_BY(mutex_) = false;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_INPUTCONTEXT_INPUT_CONTEXT_STORE_H_
