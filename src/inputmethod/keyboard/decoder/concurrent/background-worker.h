#ifndef INPUTMETHOD_KEYBOARD_DECODER_CONCURRENT_BACKGROUND_WORKER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_CONCURRENT_BACKGROUND_WORKER_H_

#include <functional>

namespace keyboard::decoder::concurrent {

// Runs jobs on another thread.
class BackgroundWorker {
 public:
  virtual ~BackgroundWorker() = default;

  // False when the job is refused; it is then destroyed without having run. Never waits.
  virtual bool Enqueue(const std::function<void()>& job) = 0;
};

}  // namespace keyboard::decoder::concurrent

#endif  // INPUTMETHOD_KEYBOARD_DECODER_CONCURRENT_BACKGROUND_WORKER_H_
