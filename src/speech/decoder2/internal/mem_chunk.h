#ifndef SPEECH_DECODER2_INTERNAL_MEM_CHUNK_H_
#define SPEECH_DECODER2_INTERNAL_MEM_CHUNK_H_

#include <memory>
#include <new>
#include <vector>

namespace speech_decoder {

// Makes the small records of a search by the thousand without a heap call for each. Freed records
// are used again; the memory goes back at Clear or at the end.
template <typename T>
class MemChunk {
 public:
  // A record as T's constructor leaves it.
  T* New() {
    if (free_.empty()) AddBlock();
    T* const object = free_.back();
    free_.pop_back();
    object->~T();
    return new (object) T();
  }
  void Free(T* object) { free_.push_back(object); }

  void Clear() {
    free_.clear();
    blocks_.clear();
  }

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
