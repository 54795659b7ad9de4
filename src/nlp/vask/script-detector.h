#ifndef NLP_VASK_SCRIPT_DETECTOR_H_
#define NLP_VASK_SCRIPT_DETECTOR_H_

#include <cstdint>
#include <string>
#include <string_view>

#include "speech/decoder/common/registry.h"

namespace nlp_vask::mobile {

// Numbers the writing systems, each detector in its own way.
class ScriptDetector {
 public:
  virtual ~ScriptDetector() = default;

  // The script of one UTF-8 character, which need not be a good one.
  virtual int32_t GetScript(std::string_view character) const = 0;
  // The largest number that it answers.
  virtual int32_t GetMaxScript() const = 0;
};

// The detectors that a model may ask for: "tiny-script-detector" and
// "approx-unicode-script-detector".
using ScriptDetectorRegistry = speech::Registry<std::string, ScriptDetector>;

}  // namespace nlp_vask::mobile

#endif  // NLP_VASK_SCRIPT_DETECTOR_H_
