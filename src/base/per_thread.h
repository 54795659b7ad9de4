#ifndef BASE_PER_THREAD_H_
#define BASE_PER_THREAD_H_

#include <atomic>
#include <functional>
#include <memory>
#include <utility>

// A slot for one pointer in every thread. The first slot is never given out: key 0 means none yet.
constexpr int kPerThreadSlots = 512;
using PerThreadKey = std::atomic<int>;

// Allocates a slot on first use. What threads leave in it goes to `destructor` when they end.
void PerThreadEnsureKey(PerThreadKey* key, void (*destructor)(void*));
// The calling thread's slot; null at first.
void** PerThreadGet(const PerThreadKey& key);

// The part of ThreadLocal that does not depend on its type.
class ThreadLocalBase {
 public:
  ThreadLocalBase(const ThreadLocalBase&) = delete;
  ThreadLocalBase& operator=(const ThreadLocalBase&) = delete;

 protected:
  ThreadLocalBase();
  ~ThreadLocalBase();

  void* Find() const;  // null when the calling thread has no value
  void Store(std::shared_ptr<void> value) const;

 private:
  const int index_;
};

// A value in every thread that asks for one, made on first use. It goes when its thread ends or
// with the ThreadLocal, which no thread may be using then.
template <typename T>
class ThreadLocal : private ThreadLocalBase {
 public:
  using Creator = std::function<std::shared_ptr<T>()>;

  explicit ThreadLocal(Creator creator = [] { return std::make_shared<T>(); })
      : creator_(std::move(creator)) {}

  T* Get() const {
    void* value = Find();
    if (value == nullptr) {
      std::shared_ptr<T> made = creator_();
      value = made.get();
      Store(std::move(made));
    }
    return static_cast<T*>(value);
  }

 private:
  const Creator creator_;
};

#endif  // BASE_PER_THREAD_H_
