#ifndef INPUTMETHOD_KEYBOARD_DECODER_BASE_TOUCH_POINT_RANGE_H_
#define INPUTMETHOD_KEYBOARD_DECODER_BASE_TOUCH_POINT_RANGE_H_

#include <algorithm>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/proto/touch-points.pb.h"

namespace keyboard {
namespace decoder {

// A view of consecutive touch points of one input, which must outlive it.
//
// The first `committed_count` of them stand for text that is already committed: they are decoded
// again, but offer nothing to select.
class TouchPointRange {
 public:
  using const_iterator = google::protobuf::RepeatedPtrField<TouchPoint>::const_iterator;

  explicit TouchPointRange(const TouchData* data)
      : TouchPointRange(data, 0, data == nullptr ? 0 : data->touch_points_size()) {}

  // The points from `first` up to `last`, both cut to the points that there are.
  TouchPointRange(const TouchData* data, int first, int last, int committed_count = 0)
      : data_(data), committed_count_(committed_count) {
    CHECK(data);
    first_ = std::clamp(first, 0, data->touch_points_size());
    last_ = std::clamp(last, first_, data->touch_points_size());
  }

  const TouchData& data() const { return *data_; }
  // Where the range starts in the data.
  int first_index() const { return first_; }
  int committed_count() const { return committed_count_; }

  int size() const { return last_ - first_; }
  bool empty() const { return size() == 0; }
  bool is_gesture() const { return data_->is_gesture(); }
  const TouchPoint& operator[](int i) const { return data_->touch_points(first_ + i); }
  const_iterator begin() const { return data_->touch_points().begin() + first_; }
  const_iterator end() const { return data_->touch_points().begin() + last_; }

  // The points of this range from `first` up to `last`.
  TouchPointRange Narrowed(int first, int last) const {
    first = std::clamp(first, 0, size());
    return TouchPointRange(data_, first_ + first, first_ + std::min(last, size()),
                           std::max(0, committed_count_ - first));
  }

 private:
  const TouchData* data_;
  int first_;
  int last_;
  int committed_count_;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_BASE_TOUCH_POINT_RANGE_H_
