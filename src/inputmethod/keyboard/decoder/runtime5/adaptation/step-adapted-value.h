#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_ADAPTATION_STEP_ADAPTED_VALUE_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_ADAPTATION_STEP_ADAPTED_VALUE_H_

namespace keyboard {
namespace decoder {

class StepAdaptationSettings;

namespace adaptation {

// A parameter that learning moves by steps of one size, within bounds.
class StepAdaptedValue {
 public:
  // What is wrong goes to the log.
  static bool Validate(const StepAdaptationSettings& settings);

  // Relative settings are factors of the initial value. With invalid ones the value never moves.
  StepAdaptedValue(float initial, const StepAdaptationSettings& settings);

  float Get() const { return value_; }
  float step() const { return step_; }

  // Both keep to the bounds and answer whether the value has changed.
  bool Set(float value);
  bool Add(float difference) { return Set(value_ + difference); }

 private:
  float value_;
  float step_ = 0;
  float min_;
  float max_;
};

}  // namespace adaptation
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_ADAPTATION_STEP_ADAPTED_VALUE_H_
