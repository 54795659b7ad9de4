#ifndef SPEECH_DECODER2_INTERNAL_MEM_CHUNK_H_
#define SPEECH_DECODER2_INTERNAL_MEM_CHUNK_H_

#include <memory>
#include <new>
#include <vector>

namespace speech_decoder {

// Makes the small records of a search by the thousand without a heap call for each. Freed records
// are used again; their memory goes back at Clear or at the end, what they hold at once.
template <typename T>
class MemChunk {
 public:
  // A record as T's constructor leaves it.
  T* New() {
    if (free_.empty()) AddBlock();
    T* const object = free_.back();
    free_.pop_back();
    return object;
  }
  void Free(T* object) {
    object->~T();
    free_.push_back(new (object) T());
  }

  void Clear() {
    free_ = std::vector<T*>();  // `= {}` would keep the memory
    blocks_.clear();
  }
  size_t Capacity() const { return blocks_.size() * kObjectsPerBlock; }

 private:
  static constexpr size_t kObjectsPerBlock = 1024;

  void AddBlock() {
    blocks_.push_back(std::make_unique<T[]>(kObjectsPerBlock));
    for (size_t i = kObjectsPerBlock; i-- > 0;) free_.push_back(&blocks_.back()[i]);
  }

  std::vector<std::unique_ptr<T[]>> blocks_;
  std::vector<T*> free_;
};

}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_INTERNAL_MEM_CHUNK_H_
