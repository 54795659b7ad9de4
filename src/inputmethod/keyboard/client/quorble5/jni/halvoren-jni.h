#ifndef INPUTMETHOD_KEYBOARD_CLIENT_QUORBLE5_JNI_HALVOREN_JNI_H_
#define INPUTMETHOD_KEYBOARD_CLIENT_QUORBLE5_JNI_HALVOREN_JNI_H_

#include <jni.h>

#include <atomic>
#include <memory>

#include "inputmethod/keyboard/decoder/concurrent/single-thread-background-worker.h"
#include "inputmethod/keyboard/decoder/runtime5/halvoren.h"

namespace keyboard {
namespace client {
namespace jni {

// Takes edits to the host's `HalvorenNativePipe`, on a thread of its own: the only one of this
// library that calls Java. The Java machine may end while it lives.
class HalvorenJni : public decoder::HalvorenClientInterface {
 public:
  // Null, with an exception pending, when `pipe` lacks the methods.
  static std::unique_ptr<HalvorenJni> Create(JNIEnv* env, jobject pipe);
  // Any thread may destroy it.
  ~HalvorenJni() override;

  void LogDecoderDiff(const decoder::HalvorenDiff& diff) const override;
  void LogDecoderDiffAsync(decoder::HalvorenDiff diff) override;
  bool HasFailed() const override { return failed_; }
  void ShutdownClient() override;

 private:
  HalvorenJni(JNIEnv* env, JavaVM* vm, jobject pipe, jmethodID log_decoder_diff,
              jmethodID shutdown_client);

  // Run on the worker.
  void AttachWorkerThread();
  void DetachWorkerThread();
  void CallShutdownClient();

  // Null on a thread that Java does not know.
  JNIEnv* Env() const;
  JNIEnv* Attach() const;

  JavaVM* const vm_;
  const jobject pipe_;
  const jint version_;
  const jmethodID log_decoder_diff_;
  const jmethodID shutdown_client_;
  mutable std::atomic<bool> failed_{false};
  std::atomic<bool> owes_shutdown_{false};  // the queue had no room for the call
  std::unique_ptr<decoder::concurrent::SingleThreadBackgroundWorker> worker_;
};

}  // namespace jni
}  // namespace client
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_CLIENT_QUORBLE5_JNI_HALVOREN_JNI_H_
