#ifndef SPEECH_DECODER2_CONTRIB_KEYBOARD_DECODER_GRAPH_CACHE_STORE_H_
#define SPEECH_DECODER2_CONTRIB_KEYBOARD_DECODER_GRAPH_CACHE_STORE_H_

#include <fst/arc.h>

#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <vector>

namespace speech_decoder {
namespace keyboard {

// An expanded state of the decoder graph.
struct DecoderGraphCacheState {
  fst::TropicalWeight final_weight = fst::TropicalWeight::Zero();
  int32_t num_arcs = 0;
  int32_t num_incoming_arcs = 0;        // from expanded states
  int32_t last_use = 0;                 // after so many trimmings
  std::unique_ptr<fst::StdArc[]> arcs;  // stay where they are; null: not expanded
};

// Keeps expanded states of the decoder graph until GC is asked to trim them to a bound.
//
// The states wait in a queue. When room is needed the first one goes, unless it was used while it
// waited: then it queues up again.
//
// A number is in use as long as its state is here or an arc of one that is here leads to it.
class DecoderGraphCacheStore {
 public:
  // Null for a state that is not here.
  const DecoderGraphCacheState* Find(int32_t state);

  // The state must not be here. The answer is valid until the next Insert.
  const DecoderGraphCacheState* Insert(int32_t state, const std::vector<fst::StdArc>& arcs,
                                       fst::TropicalWeight final_weight);

  // An estimate of the bytes in use.
  int64_t MemoryUsage() const {
    return kBytesPerState * static_cast<int64_t>(queue_.size()) + kBytesPerArc * num_arcs_;
  }

  // Drops states until the memory is within the limit. Returns the numbers that are not in use any
  // more.
  std::vector<int32_t> GC(int64_t limit);
  // The same for the states that `predicate` picks. States that it has spared before are not asked
  // about again.
  std::vector<int32_t> DropIf(const std::function<bool(int32_t)>& predicate);
  void Clear();

 private:
  struct Waiting {
    int32_t state;
    int32_t last_use;  // when it queued up
  };

  static constexpr int64_t kBytesPerState = 40;
  static constexpr int64_t kBytesPerArc = 16;

  void Drop(int32_t state, std::vector<int32_t>* unused);

  std::deque<DecoderGraphCacheState> states_;  // by number; never moves, however many there are
  std::deque<Waiting> queue_;
  size_t num_spared_ = 0;  // at the front of the queue, by DropIf
  int32_t num_trimmings_ = 0;
  int64_t num_arcs_ = 0;
};

}  // namespace keyboard
}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_CONTRIB_KEYBOARD_DECODER_GRAPH_CACHE_STORE_H_
