#ifndef SPEECH_DECODER2_INTERNAL_TRACE_POOL_H_
#define SPEECH_DECODER2_INTERNAL_TRACE_POOL_H_

#include <cstdint>
#include <vector>

#include "speech/decoder2/backtrace.h"
#include "speech/decoder2/internal/mem_chunk.h"

namespace speech_decoder {

// The live traces of one backtrace. T derives from Trace.
template <typename T>
class TracePool {
 public:
  T* New(int32_t frame) {
    T* const trace = pool_.New();
    trace->frame = frame;
    live_.push_back(trace);
    return trace;
  }

  // Marks a trace and all before it for the next Sweep.
  static void Mark(Trace* trace) {
    for (; trace != nullptr && !trace->marked; trace = trace->prev) trace->marked = true;
  }

  // Frees what is not marked and takes the marks away.
  void Sweep() {
    size_t kept = 0;
    for (T* trace : live_) {
      if (trace->marked) {
        trace->marked = false;
        live_[kept++] = trace;
      } else {
        pool_.Free(trace);
      }
    }
    live_.resize(kept);
  }

  void Clear() {
    if (pool_.Capacity() > kMaxKept) {
      pool_.Clear();
      live_ = std::vector<T*>();
      return;
    }
    for (T* trace : live_) pool_.Free(trace);
    live_.clear();
  }

  int32_t Size() const { return static_cast<int32_t>(live_.size()); }

 private:
  static constexpr size_t kMaxKept = 1 << 15;  // more than usual words need

  MemChunk<T> pool_;
  std::vector<T*> live_;
};

}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_INTERNAL_TRACE_POOL_H_
