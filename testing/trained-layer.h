#ifndef TESTING_TRAINED_LAYER_H_
#define TESTING_TRAINED_LAYER_H_

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

namespace fixtures {

using Values = std::vector<float>;

inline Values RandomValues(size_t size, float deviation, std::mt19937* random) {
  std::normal_distribution<float> normal(0, deviation);
  Values values(size);
  for (float& value : values) value = normal(*random);
  return values;
}

// A layer of a network that learns by gradient descent, one sample at a time.
struct TrainedLayer {
  TrainedLayer(size_t inputs, size_t outputs, std::mt19937* random)
      : weights(RandomValues(inputs * outputs, 1 / std::sqrt(static_cast<float>(inputs)), random)),
        bias(outputs) {}

  Values Compute(const Values& input) const {
    Values output = bias;
    for (size_t i = 0; i < input.size(); ++i) {
      for (size_t o = 0; o < bias.size(); ++o) output[o] += input[i] * weights[i * bias.size() + o];
    }
    return output;
  }

  // Takes a step down, and answers the gradient at the input.
  Values Learn(const Values& input, const Values& gradient, float rate) {
    Values at_input(input.size());
    for (size_t i = 0; i < input.size(); ++i) {
      for (size_t o = 0; o < bias.size(); ++o) {
        float& weight = weights[i * bias.size() + o];
        at_input[i] += gradient[o] * weight;
        weight -= rate * gradient[o] * input[i];
      }
    }
    for (size_t o = 0; o < bias.size(); ++o) bias[o] -= rate * gradient[o];
    return at_input;
  }

  Values weights;  // a row for each input
  Values bias;
};

// The gradient at the scores, when `right` should have been the likeliest output.
inline Values SoftmaxGradient(Values scores, size_t right) {
  const float highest = *std::max_element(scores.begin(), scores.end());
  float sum = 0;
  for (float& score : scores) sum += score = std::exp(score - highest);
  for (float& probability : scores) probability /= sum;
  scores[right] -= 1;
  return scores;
}

}  // namespace fixtures

#endif  // TESTING_TRAINED_LAYER_H_
