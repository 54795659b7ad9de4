/*
 * Represents success or an error with a code, a message and the space that gives the code its
 * meaning. MakeStatus leaves error_ empty for kOk, and the accessors then answer with fixed values
 * instead of reading it. An error sits behind a shared pointer, and its space turns the code into
 * text and into a canonical code.
 */
#include "util/task/status.h"

#include <array>

namespace util {

struct Status::Error {
  int code;
  // Not owned: the space must outlive every status that uses it. The two spaces of this library
  // are never destroyed.
  const ErrorSpace* space;
  std::string message;
};

namespace {

// The index is the code, so the order must follow the numbering of the codes: entry 5 is
// "not_found".
constexpr std::array<const char*, 17> kCodeTexts = {
    "OK",
    "cancelled",
    "unknown",
    "invalid_argument",
    "deadline_exceeded",
    "not_found",
    "already_exists",
    "permission_denied",
    "resource_exhausted",
    "failed_precondition",
    "aborted",
    "out_of_range",
    "unimplemented",
    "internal",
    "unavailable",
    "data_loss",
    "unauthenticated",
};
constexpr int kUnnamedKnownCode = 20;

bool IsCanonical(int code) { return code >= 0 && code < static_cast<int>(kCodeTexts.size()); }

class GenericSpace : public ErrorSpace {
 public:
  std::string Name() const override { return "generic"; }
  // 5 gives "not_found", 20 gives "unknown", and 99 gives "99".
  std::string CodeText(int code) const override {
    if (code == kUnnamedKnownCode) return kCodeTexts[kUnknown];
    return IsCanonical(code) ? kCodeTexts[code] : std::to_string(code);
  }
  int CanonicalCode(int code) const override { return IsCanonical(code) ? code : kUnknown; }
};

class SpeechSpace : public ErrorSpace {
 public:
  std::string Name() const override { return "SpeechErrorSpace"; }
  std::string CodeText(int code) const override {
    return "SpeechError(" + std::to_string(code) + ")";
  }
  int CanonicalCode(int code) const override { return code == kOk ? kOk : kUnknown; }
};

const std::string& EmptyMessage() {
  // Never destroyed, so references to it hold even while the process shuts down.
  static const std::string* const empty = new std::string;
  return *empty;
}

}  // namespace

const ErrorSpace& GenericErrorSpace() {
  static const ErrorSpace* const space = new GenericSpace;
  return *space;
}

const ErrorSpace& SpeechErrorSpace() {
  static const ErrorSpace* const space = new SpeechSpace;
  return *space;
}

// A moved-from status is an error, so that nobody takes it for success.
static const Status& MovedFrom() {
  static const Status* const moved =
      new Status(MakeStatus(kInternal, "Status accessed after move."));
  return *moved;
}

// Moving the pointer alone would leave other empty, which reads as success; it gets a share of the
// common moved-from error instead, even if it was OK before.
Status::Status(Status&& other) noexcept : error_(std::move(other.error_)) {
  other.error_ = MovedFrom().error_;
}

Status& Status::operator=(Status&& other) noexcept {
  // Without this, moving a status onto itself would replace its error with the moved-from one.
  if (this == &other) return *this;
  error_ = std::move(other.error_);
  other.error_ = MovedFrom().error_;
  return *this;
}

int Status::code() const { return ok() ? kOk : error_->code; }

const ErrorSpace& Status::error_space() const {
  return ok() ? GenericErrorSpace() : *error_->space;
}

const std::string& Status::message() const { return ok() ? EmptyMessage() : error_->message; }

int Status::CanonicalCode() const { return ok() ? kOk : error_->space->CanonicalCode(code()); }

std::string Status::ToString() const {
  if (ok()) return "OK";
  return error_->space->Name() + "::" + error_->space->CodeText(code()) + ": " + message();
}

// Spaces are compared by address, so each must exist as a single object. Any two OK statuses are
// equal, as both report the generic space and an empty message.
bool operator==(const Status& a, const Status& b) {
  return a.code() == b.code() && &a.error_space() == &b.error_space() &&
         a.message() == b.message();
}

Status MakeStatus(const ErrorSpace& space, int code, std::string_view message) {
  Status status;
  // For kOk the space and the message are dropped, so an OK made with SpeechErrorSpace reports the
  // generic space.
  if (code != kOk) {
    status.error_ = std::make_shared<Status::Error>(
        Status::Error{code, &space, std::string(message)});
  }
  return status;
}

Status MakeStatus(int code, std::string_view message) {
  return MakeStatus(GenericErrorSpace(), code, message);
}
Status MakeUnknownError(std::string_view message) { return MakeStatus(kUnknown, message); }
Status MakeResourceExhaustedError(std::string_view message) {
  return MakeStatus(kResourceExhausted, message);
}
Status MakeFailedPreconditionError(std::string_view message) {
  return MakeStatus(kFailedPrecondition, message);
}
Status MakeInternalError(std::string_view message) { return MakeStatus(kInternal, message); }

std::ostream& operator<<(std::ostream& stream, const Status& status) {
  return stream << status.ToString();
}

}  // namespace util
