/*
 * Keeps a block of pointer slots for each thread behind a single pthread key, and builds the
 * values of ThreadLocal on one of those slots. PerThreadEnsureKey hands out slot numbers and
 * PerThreadGet finds the calling thread's slot. When a thread ends, pthread calls ReleaseBlock,
 * which runs the slots' destructors, among them ReleaseThreadValues for the ThreadLocal values.
 */
#include "base/per_thread.h"

#include <pthread.h>

#include <array>
#include <set>
#include <vector>

#include "absl/base/internal/raw_logging.h"
#include "base/logging.h"
#include "base/mutex.h"

namespace {

using Block = std::array<void*, kPerThreadSlots>;
using Destructors = std::array<void (*)(void*), kPerThreadSlots>;

// Bounds the work for destructors that keep filling slots; what is left after the last pass is
// dropped without its destructor.
constexpr int kMaxPasses = 4;

// Never destroyed, nor are the values below: threads may still run while the process exits.
struct Slots {
  Mutex mutex;
  int next_free_key ABSL_GUARDED_BY(mutex) = 1;
  Destructors destructors ABSL_GUARDED_BY(mutex) = {};
  // Needs no lock: it is written once, before GetSlots hands out the object.
  pthread_key_t pthread_key;
};

thread_local Block* block = nullptr;

void ReleaseBlock(void* ending);

Slots& GetSlots() {
  static Slots* const slots = [] {
    Slots* const made = new Slots;
    ABSL_RAW_CHECK(pthread_key_create(&made->pthread_key, ReleaseBlock) == 0, "");
    return made;
  }();
  return *slots;
}

// A destructor may use other slots, so that there is something left to release.
void ReleaseBlock(void* ending) {
  Destructors destructors;
  {
    // Copies the table so that destructors run without the lock; one that calls PerThreadEnsureKey
    // may need it.
    MutexLock lock(&GetSlots().mutex);
    destructors = GetSlots().destructors;
  }
  // Lets PerThreadGet, called from a destructor, find this block instead of making a second one.
  block = static_cast<Block*>(ending);
  bool released = true;
  for (int pass = 0; released && pass < kMaxPasses; ++pass) {
    released = false;
    for (int i = 0; i < kPerThreadSlots; ++i) {
      if ((*block)[i] == nullptr || destructors[i] == nullptr) continue;
      // Empties the slot first, so a value that the destructor puts back is seen by the next pass.
      destructors[i](std::exchange((*block)[i], nullptr));
      released = true;
    }
  }
  delete std::exchange(block, nullptr);
}

// One thread's values, by the index of their ThreadLocal. Only their thread adds values.
using ThreadValues = std::vector<std::shared_ptr<void>>;

struct ThreadLocals {
  Mutex mutex;
  int next_index ABSL_GUARDED_BY(mutex) = 0;
  std::vector<int> free_indexes ABSL_GUARDED_BY(mutex);
  // Lets a ThreadLocal that goes away reach its values in other threads.
  std::set<ThreadValues*> threads ABSL_GUARDED_BY(mutex);
};

ThreadLocals& GetThreadLocals() {
  static ThreadLocals* const locals = new ThreadLocals;
  return *locals;
}

PerThreadKey values_key{0};

void ReleaseThreadValues(void* ending) {
  ThreadValues* const values = static_cast<ThreadValues*>(ending);
  {
    // Unlisted before it is deleted, so that ~ThreadLocalBase never visits freed values. The
    // deletion happens outside the lock because the values' destructors may take it.
    MutexLock lock(&GetThreadLocals().mutex);
    GetThreadLocals().threads.erase(values);
  }
  delete values;
}

int TakeIndex() {
  ThreadLocals& locals = GetThreadLocals();
  MutexLock lock(&locals.mutex);
  if (locals.free_indexes.empty()) return locals.next_index++;
  const int index = locals.free_indexes.back();
  locals.free_indexes.pop_back();
  return index;
}

}  // namespace

void PerThreadEnsureKey(PerThreadKey* key, void (*destructor)(void*)) {
  if (key->load() != 0) return;
  Slots& slots = GetSlots();
  MutexLock lock(&slots.mutex);
  // Another thread may have set the key while this one waited for the lock.
  if (key->load() != 0) return;
  const int next_free_key = slots.next_free_key;
  // Keys run from 1 to 511; asking for one more ends the process.
  ABSL_RAW_CHECK(next_free_key < kPerThreadSlots, "too many PerThread keys in use");
  slots.destructors[next_free_key] = destructor;
  key->store(slots.next_free_key++);
}

// The key must have been through PerThreadEnsureKey. The address holds until the thread's block is
// released.
void** PerThreadGet(const PerThreadKey& key) {
  if (block == nullptr) {
    block = new Block{};
    ABSL_RAW_CHECK(pthread_setspecific(GetSlots().pthread_key, block) == 0, "");
  }
  return &(*block)[key.load()];
}

ThreadLocalBase::ThreadLocalBase() : index_(TakeIndex()) {
  PerThreadEnsureKey(&values_key, ReleaseThreadValues);
}

ThreadLocalBase::~ThreadLocalBase() {
  if (base_logging::FatalInProgress()) return;  // a dying process runs no more destructors
  // Declared before the lock and so destroyed after it: the values' destructors run with the mutex
  // free.
  std::vector<std::shared_ptr<void>> released;
  ThreadLocals& locals = GetThreadLocals();
  MutexLock lock(&locals.mutex);
  for (ThreadValues* values : locals.threads) {
    if (index_ < static_cast<int>(values->size())) {
      // Moving leaves null behind, so the next ThreadLocal with this index finds no value of its
      // predecessor.
      released.push_back(std::move((*values)[index_]));
    }
  }
  locals.free_indexes.push_back(index_);
}

// Reads without the lock: only this thread resizes its vector, and other threads touch only
// elements of a ThreadLocal that is being destroyed.
void* ThreadLocalBase::Find() const {
  const auto* values = static_cast<const ThreadValues*>(*PerThreadGet(values_key));
  if (values == nullptr || index_ >= static_cast<int>(values->size())) return nullptr;
  return (*values)[index_].get();
}

void ThreadLocalBase::Store(std::shared_ptr<void> value) const {
  ThreadLocals& locals = GetThreadLocals();
  void** const slot = PerThreadGet(values_key);
  // Needed even for the thread's own vector, which ~ThreadLocalBase may be walking from another
  // thread.
  MutexLock lock(&locals.mutex);
  if (*slot == nullptr) {
    *slot = new ThreadValues;
    locals.threads.insert(static_cast<ThreadValues*>(*slot));
  }
  ThreadValues& values = *static_cast<ThreadValues*>(*slot);
  // Index 3 in an empty vector makes four elements; the null ones count as no value in Find.
  if (index_ >= static_cast<int>(values.size())) values.resize(index_ + 1);
  values[index_] = std::move(value);
}
