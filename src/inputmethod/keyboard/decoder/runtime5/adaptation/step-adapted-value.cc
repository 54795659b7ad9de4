#include "inputmethod/keyboard/decoder/runtime5/adaptation/step-adapted-value.h"

#include <algorithm>
#include <cmath>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/proto/decoder-adaptation.pb.h"

namespace keyboard {
namespace decoder {
namespace adaptation {

bool StepAdaptedValue::Validate(const StepAdaptationSettings& settings) {
  if (settings.type() != ABSOLUTE && settings.type() != RELATIVE) {
    LOG(ERROR) << "Unsupported Type: " << settings.type();
    return false;
  }
  if (!(settings.learning_step() >= 0)) {
    LOG(ERROR) << "The learning step is not supposed to be negative (" << settings.learning_step()
               << ").";
    return false;
  }
  if (!(settings.min_value() <= settings.max_value())) {
    LOG(ERROR) << "Invalid per LM step adaptation settings. "
               << "The min value is greater than the max value. (" << settings.min_value() << ":"
               << settings.max_value() << ")";
    return false;
  }
  return true;
}

StepAdaptedValue::StepAdaptedValue(float initial, const StepAdaptationSettings& settings)
    : value_(initial), min_(initial), max_(initial) {
  if (!Validate(settings)) {
    LOG(ERROR) << "Invalid Settings";
    return;
  }
  // A model without such completions stays without them: no share of infinity is a step.
  if (settings.type() == RELATIVE && std::isinf(initial)) return;
  const float unit = settings.type() == RELATIVE ? initial : 1;
  step_ = settings.learning_step() * unit;
  min_ = settings.min_value() * unit;
  max_ = settings.max_value() * unit;
  Set(initial);
}

bool StepAdaptedValue::Set(float value) {
  if (std::isnan(value)) return false;  // from a file that an earlier version has written
  // Relative bounds of a negative value are the wrong way round: the minimum wins.
  const float next = std::max(std::min(value, max_), min_);
  if (next == value_) return false;
  value_ = next;
  return true;
}

}  // namespace adaptation
}  // namespace decoder
}  // namespace keyboard
