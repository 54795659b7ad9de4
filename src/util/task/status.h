#ifndef UTIL_TASK_STATUS_H_
#define UTIL_TASK_STATUS_H_

#include <memory>
#include <ostream>
#include <string>
#include <string_view>

namespace util {

// Gives the codes of its errors their meaning and their text.
class ErrorSpace {
 public:
  virtual ~ErrorSpace() = default;
  virtual std::string Name() const = 0;
  virtual std::string CodeText(int code) const = 0;
  virtual int CanonicalCode(int code) const = 0;
};

const ErrorSpace& GenericErrorSpace();  // the canonical codes below
const ErrorSpace& SpeechErrorSpace();   // negative codes, chosen by the callers

enum Code {
  kOk = 0,
  kCancelled = 1,
  kUnknown = 2,
  kInvalidArgument = 3,
  kDeadlineExceeded = 4,
  kNotFound = 5,
  kAlreadyExists = 6,
  kPermissionDenied = 7,
  kResourceExhausted = 8,
  kFailedPrecondition = 9,
  kAborted = 10,
  kOutOfRange = 11,
  kUnimplemented = 12,
  kInternal = 13,
  kUnavailable = 14,
  kDataLoss = 15,
  kUnauthenticated = 16,
};

// Success, or an error with a code, a space and a message. A value: copies share the record of an
// error, success has none.
class Status {
 public:
  Status() = default;
  Status(const Status&) = default;
  Status& operator=(const Status&) = default;
  Status(Status&& other) noexcept;
  Status& operator=(Status&& other) noexcept;

  bool ok() const { return error_ == nullptr; }
  int code() const;
  const ErrorSpace& error_space() const;
  const std::string& message() const;
  int CanonicalCode() const;
  std::string ToString() const;

  friend bool operator==(const Status& a, const Status& b);
  friend bool operator!=(const Status& a, const Status& b) { return !(a == b); }

 private:
  struct Error;
  friend Status MakeStatus(const ErrorSpace& space, int code, std::string_view message);

  std::shared_ptr<const Error> error_;
};

Status MakeStatus(const ErrorSpace& space, int code, std::string_view message);
Status MakeStatus(int code, std::string_view message);
Status MakeUnknownError(std::string_view message);
Status MakeResourceExhaustedError(std::string_view message);
Status MakeFailedPreconditionError(std::string_view message);
Status MakeInternalError(std::string_view message);

std::ostream& operator<<(std::ostream& stream, const Status& status);

}  // namespace util

#endif  // UTIL_TASK_STATUS_H_
