#ifndef SPEECH_TIV_ENGINES_NET_IMPL_ACTIVATION_H_
#define SPEECH_TIV_ENGINES_NET_IMPL_ACTIVATION_H_

#include <cstdint>

#include "speech/tiv/engines/net/impl/layer.h"

namespace tiv {

// What a layer does with its sums. Any other value does nothing.
enum class ActivationFunctionType : int32_t {
  LINEAR = 0,
  RECTIFIED_LINEAR = 1,
  LOG_SOFTMAX = 2,
  SIGMOID = 3,
  TANH = 4,
  SOFTMAX = 5,
};

// The first two need nothing but the number at hand; the others wait for the whole vector, in a
// stage of their own.
inline bool HasStageOfItsOwn(int32_t activation) { return activation >= 2 && activation <= 5; }

// Zero for every negative number.
void Rectify(const MatrixBlock& block);

// Runs an activation over the vectors of the batch slots in use, which are the columns of `out`.
void RunActivationStage(int32_t activation, const StepTask& task, const MatrixBlock& out);

}  // namespace tiv

#endif  // SPEECH_TIV_ENGINES_NET_IMPL_ACTIVATION_H_
