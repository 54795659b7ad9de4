/*
 * Carries the decoder's edits to a Java object by calling its `logDecoderDiff` and
 * `shutdownClient`. `Create` looks both methods up, and the constructor queues a job that attaches
 * the worker's thread to Java before other jobs need it. Edits and the shutdown then pass through
 * the same queue, in order. Exceptions from Java are logged, cleared and remembered in `failed_`.
 * The destructor ends the worker before it releases the Java object.
 */
#include "inputmethod/keyboard/client/quorble5/jni/halvoren-jni.h"

#include <functional>
#include <string>
#include <utility>

#include "base/logging.h"
#include "inputmethod/keyboard/client/quorble5/jni/jni-bytes.h"
#include "inputmethod/keyboard/decoder/runtime5/crash/crash-mark.h"
#include "inputmethod/keyboard/logging/halvoren/proto/halvoren-runtime.pb.h"
#include "util/java/jni_helper.h"
#include "util/java/scoped_local_ref.h"

namespace keyboard {
namespace client {
namespace jni {
namespace {

using decoder::HalvorenDiff;
using logging::halvoren::HalvorenDecoderDiff;
using util::java::ScopedLocalRef;
using util::java::ThrowingJniHelper;

constexpr char kException[] = "java/lang/InternalError";

// Runs when its thread ends, after everything that was queued.
class AtThreadEnd {
 public:
  ~AtThreadEnd() {
    // An empty function would throw when called, so a thread that was given no action ends
    // quietly.
    if (action_) action_();
  }
  void Run(std::function<void()> action) { action_ = std::move(action); }

 private:
  std::function<void()> action_;
};

// Empty texts are left unset, while the numbers and the source are set even when 0. Metadata keeps
// its order, empty strings included.
HalvorenDecoderDiff MessageFrom(const HalvorenDiff& diff) {
  HalvorenDecoderDiff message;
  message.set_cursor_delta(diff.cursor_delta);
  if (!diff.deleted_text.empty()) message.set_deleted_text(diff.deleted_text);
  message.set_edit_offset(diff.edit_offset);
  if (!diff.inserted_text.empty()) message.set_inserted_text(diff.inserted_text);
  message.set_source(diff.source);
  for (const std::string& metadata : diff.text_metadata) message.add_text_metadata(metadata);
  return message;
}

std::string TakeException(JNIEnv* env) {
  // The text has to be fetched first, as clearing discards the exception.
  std::string text = ThrowingJniHelper(env, kException).ExceptionDescribe();
  env->ExceptionClear();
  return text;
}

}  // namespace

std::unique_ptr<HalvorenJni> HalvorenJni::Create(JNIEnv* env, jobject pipe) {
  ThrowingJniHelper helper(env, kException);
  const ScopedLocalRef<jclass> clazz(env, env->GetObjectClass(pipe));
  const jmethodID log = helper.GetMethodID(clazz.get(), "logDecoderDiff", "([B)V");
  // Returns at once, because the failed lookup leaves an exception pending and further lookups are
  // not allowed until it is cleared.
  if (log == nullptr) return nullptr;
  const jmethodID shutdown = helper.GetMethodID(clazz.get(), "shutdownClient", "()V");
  if (shutdown == nullptr) return nullptr;
  JavaVM* vm = nullptr;
  if (const jint code = env->GetJavaVM(&vm); code != JNI_OK) {
    helper.HandleFailure("GetJavaVmNoCache", code);
    return nullptr;
  }
  return std::unique_ptr<HalvorenJni>(new HalvorenJni(env, vm, pipe, log, shutdown));
}

HalvorenJni::HalvorenJni(JNIEnv* env, JavaVM* vm, jobject pipe, jmethodID log_decoder_diff,
                         jmethodID shutdown_client)
    : vm_(vm),
      pipe_(env->NewGlobalRef(pipe)),
      version_(env->GetVersion()),
      log_decoder_diff_(log_decoder_diff),
      shutdown_client_(shutdown_client),
      worker_(std::make_unique<decoder::concurrent::SingleThreadBackgroundWorker>()) {
  // First in the queue, so later jobs find the thread attached. `worker_` is the last member, so
  // the others are ready even if the job runs at once.
  worker_->Enqueue([this] { AttachWorkerThread(); });
}

HalvorenJni::~HalvorenJni() {
  // Must come first, since the remaining jobs and the thread's end still use `pipe_` and `vm_`.
  worker_ = nullptr;  // everything queued arrives
  JNIEnv* env = nullptr;
  const jint status = vm_->GetEnv(reinterpret_cast<void**>(&env), version_);
  if (status == JNI_OK && env != nullptr) {
    env->DeleteGlobalRef(pipe_);
  } else if (status != JNI_EDETACHED) {
    LOG(WARNING) << "Unable to attach to JNIEnv to clean up HalvorenJni. Status: " << status;
  } else if (env = Attach(); env != nullptr) {
    env->DeleteGlobalRef(pipe_);
    // Only undoes the attachment made just above; a thread that Java knew already took the first
    // branch and stays attached.
    vm_->DetachCurrentThread();
  } else {
    LOG(WARNING) << "HalvorenJni unexpectedly detached from VM and was unable to re-attach. Not "
                    "deleting HalvorenNativePipe global ref.";
  }
}

JNIEnv* HalvorenJni::Env() const {
  JNIEnv* env = nullptr;
  vm_->GetEnv(reinterpret_cast<void**>(&env), version_);
  return env;
}

// As a daemon: the program ends without waiting for this thread.
JNIEnv* HalvorenJni::Attach() const {
  // An array, as the attach arguments want a pointer to non-const char.
  char name[] = "Halvoren";
  JavaVMAttachArgs arguments = {version_, name, nullptr};
  JNIEnv* env = nullptr;
  vm_->AttachCurrentThreadAsDaemon(reinterpret_cast<void**>(&env), &arguments);
  return env;
}

void HalvorenJni::AttachWorkerThread() {
  // For want of a thread, jobs run on the caller's, which Java may know already.
  if (Env() != nullptr || Attach() == nullptr) return;
  // Constructed on the worker's thread, so its destructor runs when that thread ends. A thread
  // that Java knew before never gets here and is not detached.
  static thread_local AtThreadEnd at_thread_end;
  at_thread_end.Run([this] { DetachWorkerThread(); });
}

void HalvorenJni::DetachWorkerThread() {
  // Before detaching, because the call needs this thread's environment.
  if (owes_shutdown_) CallShutdownClient();
  vm_->DetachCurrentThread();
}

void HalvorenJni::LogDecoderDiff(const HalvorenDiff& diff) const {
  JNIEnv* const env = Env();
  if (env == nullptr) return;
  std::string bytes;
  {
    // The mark covers only the serialising and ends before Java is called.
    const decoder::crash::ScopedCrashMark mark;
    bytes = MessageFrom(diff).SerializeAsString();
  }
  const ScopedLocalRef<jbyteArray> array(env, StringToByteArray(env, bytes));
  // Without an array the call is skipped, and an exception left by the failed allocation is
  // handled below.
  if (array) env->CallVoidMethod(pipe_, log_decoder_diff_, array.get());
  if (!env->ExceptionCheck()) return;
  LOG(INFO) << "Java threw an exception on Halvoren native thread.";
  LOG(INFO) << TakeException(env);
  failed_ = true;
}

void HalvorenJni::LogDecoderDiffAsync(HalvorenDiff diff) {
  // The job owns its copy of the edit, so the caller's may go before it runs.
  if (worker_->Enqueue([this, diff = std::move(diff)] { LogDecoderDiff(diff); })) return;
  LOG(INFO) << "Failed to add job to Halvoren background worker.";
  failed_ = true;
}

void HalvorenJni::ShutdownClient() {
  if (worker_->Enqueue([this] { CallShutdownClient(); })) return;
  LOG(ERROR) << "Failed to dispatch ShutdownClient task to background worker.";
  // `DetachWorkerThread` reads this at the thread's end, so the shutdown still comes after the
  // queued edits.
  owes_shutdown_ = true;
}

void HalvorenJni::CallShutdownClient() {
  JNIEnv* const env = Env();
  if (env == nullptr) return;
  env->CallVoidMethod(pipe_, shutdown_client_);
  if (!env->ExceptionCheck()) return;
  LOG(ERROR) << "Java threw an uncaught exception on Halvoren native thread while shutting down "
                "client.";
  LOG(ERROR) << TakeException(env);
  failed_ = true;
}

}  // namespace jni
}  // namespace client
}  // namespace keyboard
