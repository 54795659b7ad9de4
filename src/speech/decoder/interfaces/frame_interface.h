#ifndef SPEECH_DECODER_INTERFACES_FRAME_INTERFACE_H_
#define SPEECH_DECODER_INTERFACES_FRAME_INTERFACE_H_

#include <cstdint>

namespace speech {

// One step of the input as the search sees it.
class FrameInterface {
 public:
  virtual ~FrameInterface() = default;
  virtual int32_t index() const = 0;
  virtual int64_t time() const = 0;
};

}  // namespace speech

#endif  // SPEECH_DECODER_INTERFACES_FRAME_INTERFACE_H_
