#ifndef INPUTMETHOD_KEYBOARD_NEURAL_FLOAT_MATRIX_H_
#define INPUTMETHOD_KEYBOARD_NEURAL_FLOAT_MATRIX_H_

#include <cstddef>
#include <cstdint>
#include <vector>

namespace keyboard {
namespace neural {

// What goes into a network and comes out of it: a column for each step, one after another.
class FloatMatrix {
 public:
  FloatMatrix(int32_t rows, int32_t cols)
      : rows_(rows), cols_(cols), values_(static_cast<size_t>(rows) * cols) {}

  int32_t rows() const { return rows_; }
  int32_t cols() const { return cols_; }

  float& operator()(int32_t row, int32_t col) { return column(col)[row]; }
  float operator()(int32_t row, int32_t col) const { return column(col)[row]; }

  float* column(int32_t col) { return &values_[static_cast<size_t>(rows_) * col]; }
  const float* column(int32_t col) const { return &values_[static_cast<size_t>(rows_) * col]; }

 private:
  int32_t rows_;
  int32_t cols_;
  std::vector<float> values_;
};

}  // namespace neural
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_NEURAL_FLOAT_MATRIX_H_
