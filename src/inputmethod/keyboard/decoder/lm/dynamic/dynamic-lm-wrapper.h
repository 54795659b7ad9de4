#ifndef INPUTMETHOD_KEYBOARD_DECODER_LM_DYNAMIC_DYNAMIC_LM_WRAPPER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_LM_DYNAMIC_DYNAMIC_LM_WRAPPER_H_

#include <map>
#include <memory>
#include <string>

#include "base/mutex.h"
#include "inputmethod/keyboard/decoder/lm/dynamic/dynamic-lm.h"
#include "inputmethod/keyboard/decoder/lm/dynamic/shared-dynamic-lm.h"
#include "inputmethod/keyboard/decoder/proto/android-decoder-params.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-dynamic-lm.pb.h"
#include "inputmethod/keyboard/decoder/proto/language-model-descriptor.pb.h"

namespace keyboard::decoder::lm {

// The user's language models as the host reads and edits them, whether a decoder has them open or
// not. Each request names its model by the path in its descriptor; one that is not open is an ERROR
// line and an empty reply.
//
// Thread-safe.
class DynamicLmWrapper {
 public:
  DynamicLmWrapper();
  ~DynamicLmWrapper();

  // Makes an empty model when there is no file or none that can be used. False when there is a file
  // that cannot be read just now.
  bool Open(const LanguageModelDescriptor& descriptor);
  // What was not flushed is lost, unless a decoder has the model open.
  void Close(const LanguageModelDescriptor& descriptor);
  // Writes the model in any case. False when the file does not hold it afterwards.
  bool Flush(const LanguageModelDescriptor& descriptor);
  // Empties the model and its file; leaves it open.
  void Clear(const LanguageModelDescriptor& descriptor);

  DynamicLmGetNgramResponse GetNgram(const DynamicLmGetNgramRequest& request);
  void SetNgram(const DynamicLmSetNgramRequest& request);
  DynamicLmIncrementNgramResponse IncrementNgram(const DynamicLmIncrementNgramRequest& request);
  void Prune(const DynamicLmPruneRequest& request);
  DynamicLmIterateResponse Iterate(const DynamicLmIterateRequest& request);
  DynamicLmStats GetStats(const LanguageModelDescriptor& descriptor);
  // Opens, teaches, writes and closes the model of phrases.
  void UpdateTwiddler(const UpdateTwiddlerRequest& request);

 private:
  const SharedDynamicLm* FindOpen(const LanguageModelDescriptor& descriptor) const
      REQUIRES_SHARED(mutex_);
  // Leaves a line in the log when there is none.
  const SharedDynamicLm* Find(const LanguageModelDescriptor& descriptor) const
      REQUIRES_SHARED(mutex_);
  const SharedDynamicLm* FindOrOpen(const LanguageModelDescriptor& descriptor) REQUIRES(mutex_);

  const android::DynamicLmParams params_;
  const DynamicLm::Options options_;
  Mutex mutex_;  // comes before the locks of models and of the twiddler state
  std::map<std::string, std::unique_ptr<SharedDynamicLm>> lms_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace keyboard::decoder::lm

#endif  // INPUTMETHOD_KEYBOARD_DECODER_LM_DYNAMIC_DYNAMIC_LM_WRAPPER_H_
