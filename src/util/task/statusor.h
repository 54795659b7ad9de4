#ifndef UTIL_TASK_STATUSOR_H_
#define UTIL_TASK_STATUSOR_H_

#include <optional>
#include <utility>

#include "util/task/status.h"

namespace util {
namespace internal {

// What a StatusOr keeps of `status`: an error, even when it is none.
Status RefuseOk(Status status);
[[noreturn]] void FailWithoutValue(const Status& status);

}  // namespace internal

// A value, or the error that stands in its place. Reading the value of an error ends the process.
template <typename T>
class StatusOr {
 public:
  StatusOr(Status error) : status_(internal::RefuseOk(std::move(error))) {}
  StatusOr(T value) : value_(std::move(value)) {}

  bool ok() const { return status_.ok(); }
  const Status& status() const { return status_; }

  const T& value() const& {
    if (!ok()) internal::FailWithoutValue(status_);
    return *value_;
  }
  T& value() & {
    if (!ok()) internal::FailWithoutValue(status_);
    return *value_;
  }
  T&& value() && { return std::move(value()); }

  const T& operator*() const& { return value(); }
  T& operator*() & { return value(); }
  T&& operator*() && { return std::move(value()); }
  const T* operator->() const { return &value(); }
  T* operator->() { return &value(); }

 private:
  Status status_;
  std::optional<T> value_;
};

}  // namespace util

#endif  // UTIL_TASK_STATUSOR_H_
