#ifndef INPUTMETHOD_KEYBOARD_DECODER_LM_DYNAMIC_SHARED_DYNAMIC_LM_H_
#define INPUTMETHOD_KEYBOARD_DECODER_LM_DYNAMIC_SHARED_DYNAMIC_LM_H_

#include <memory>
#include <string>

#include "base/mutex.h"
#include "inputmethod/keyboard/decoder/lm/dynamic/dynamic-lm.h"
#include "inputmethod/keyboard/decoder/proto/language-model-descriptor.pb.h"

namespace keyboard::decoder::lm {

// A user's language model as one of those who have it open: a decoder, or the host for its own
// calls. Whoever opens a file that is open gets the same model, whatever path leads him there, so
// that nobody writes over what another has changed.
//
// The model goes with the last of them, and what was not flushed is lost. Threads may use it side
// by side, each through its own Access.
class SharedDynamicLm {
 public:
  enum class User { kHost, kDecoder };

  // The answers are those of DynamicLm::Open. Of several users' settings those of the decoder that
  // came last hold; those of the host only while no decoder has the model open.
  static std::unique_ptr<SharedDynamicLm> Open(User user, const LanguageModelDescriptor& descriptor,
                                               const DynamicLm::Options& options,
                                               bool create_if_missing);
  // The model emptied for all, with its file.
  static std::unique_ptr<SharedDynamicLm> OpenCleared(User user,
                                                      const LanguageModelDescriptor& descriptor,
                                                      const DynamicLm::Options& options);
  // From now on nobody gets a model that is open now: the next one to open its path reads the file.
  // For a host that starts anew and never closes what it had.
  static void LeaveOpenModels();
  ~SharedDynamicLm();
  SharedDynamicLm(const SharedDynamicLm&) = delete;
  SharedDynamicLm& operator=(const SharedDynamicLm&) = delete;

  // Keeps everybody else out of the model. Who needs several models takes them in the order of
  // their paths; nothing may be opened or closed meanwhile.
  class Access {
   public:
    explicit Access(const SharedDynamicLm& shared);
    DynamicLm* operator->() const { return model_; }
    DynamicLm& operator*() const { return *model_; }

   private:
    MutexLock lock_;
    DynamicLm* const model_;
  };
  Access Lock() const { return Access(*this); }

  // These three write the file, one at a time: the model itself must not be told to. Saving takes
  // the disk's time, and nobody else has to wait for the model meanwhile.
  bool Flush() const;
  bool Save() const;
  void Clear() const;

  // For whoever looks into the model later, while he has an Access.
  DynamicLm* model() const;

 private:
  struct Model;
  class Models;

  SharedDynamicLm(User user, const LanguageModelDescriptor& descriptor,
                  const DynamicLm::Options& options);

  const User user_;
  const LanguageModelDescriptor descriptor_;
  const std::string true_path_;
  const DynamicLm::Options options_;
  std::shared_ptr<Model> model_;
};

}  // namespace keyboard::decoder::lm

#endif  // INPUTMETHOD_KEYBOARD_DECODER_LM_DYNAMIC_SHARED_DYNAMIC_LM_H_
