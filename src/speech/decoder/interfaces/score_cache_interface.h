#ifndef SPEECH_DECODER_INTERFACES_SCORE_CACHE_INTERFACE_H_
#define SPEECH_DECODER_INTERFACES_SCORE_CACHE_INTERFACE_H_

#include <cstdint>

#include "base/logging.h"

namespace speech {

// What any search asks of the scores of its input.
class ScoreCacheInterface {
 public:
  virtual ~ScoreCacheInterface() = default;

  // Forgets everything about the last input.
  virtual void Reset() = 0;

  // For searches that count in integers; no keyboard model does.
  virtual int32_t IntegerScore(int32_t /*frame*/, int32_t /*label*/) {
    LOG(FATAL) << "integer scores not supported";
    return 0;
  }

  // The input labels that can be asked for are 0 to NumLabels() - 1.
  virtual int32_t NumLabels() const = 0;

  // Called before each frame is searched.
  virtual void PrepareFrame(int32_t /*frame*/) {}

  // The cost parameters of the search are multiplied by this.
  virtual int32_t ParameterScale() const { return 1; }
};

}  // namespace speech

#endif  // SPEECH_DECODER_INTERFACES_SCORE_CACHE_INTERFACE_H_
