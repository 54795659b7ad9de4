#ifndef THREAD_FIBER_CHANNEL_H_
#define THREAD_FIBER_CHANNEL_H_

#include <deque>
#include <utility>

#include "thread/fiber/channel-internal.h"
#include "thread/fiber/select.h"

namespace thread {

// Hands values from any number of writing threads to any number of reading ones, in order. Holds up
// to `capacity` values that nobody has read yet; with 0 every write waits for its reader.
template <typename T>
class Channel final : public internal::ChannelState {
 public:
  explicit Channel(size_t capacity) : ChannelState(capacity) {}

  // For Select. Writing moves from `value`.
  Case Read(T* value, bool* ok) { return {this, value, ok}; }
  Case Write(T* value) { return {this, value, nullptr}; }

 private:
  static T& Value(void* value) { return *static_cast<T*>(value); }

  void Push(void* from) override { buffer_.push_back(std::move(Value(from))); }
  void Pop(void* to) override {
    Value(to) = std::move(buffer_.front());
    buffer_.pop_front();
  }
  void Move(void* from, void* to) override { Value(to) = std::move(Value(from)); }

  std::deque<T> buffer_;
};

// Waits for a value; false when the channel is closed and empty.
template <typename T>
bool ChannelRead(Channel<T>* channel, T* value) {
  bool ok = false;
  Select({channel->Read(value, &ok)});
  return ok;
}

// Waits for room, or for a reader.
template <typename T>
void ChannelWrite(Channel<T>* channel, T value) {
  Select({channel->Write(&value)});
}

}  // namespace thread

#endif  // THREAD_FIBER_CHANNEL_H_
