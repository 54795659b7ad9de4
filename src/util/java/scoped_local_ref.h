/*
 * Deletes a JNI local reference when its owner goes out of scope. Moving hands the reference over
 * and leaves null behind, so it is deleted once.
 */
#ifndef UTIL_JAVA_SCOPED_LOCAL_REF_H_
#define UTIL_JAVA_SCOPED_LOCAL_REF_H_

#include <jni.h>

#include <utility>

#include "base/logging.h"

namespace util::java {

// Owns a local reference of a JNI environment, or null.
template <typename T>
class ScopedLocalRef {
 public:
  ScopedLocalRef(JNIEnv* env, T reference) : env_(env), reference_(reference) {}
  ~ScopedLocalRef() { Reset(); }
  ScopedLocalRef(ScopedLocalRef&& rhs) noexcept
      : env_(rhs.env_), reference_(std::exchange(rhs.reference_, nullptr)) {}
  ScopedLocalRef& operator=(ScopedLocalRef&& rhs) {
    // A local reference must be deleted through its own environment, and env_ cannot change.
    CHECK_EQ(env_, rhs.env_);
    if (this == &rhs) return *this;
    Reset();
    reference_ = std::exchange(rhs.reference_, nullptr);
    return *this;
  }

  T get() const { return reference_; }
  explicit operator bool() const { return reference_ != nullptr; }

 private:
  // Leaves the old value in reference_, so callers must overwrite it or be done with it.
  void Reset() {
    if (reference_ != nullptr) env_->DeleteLocalRef(reference_);
  }

  JNIEnv* const env_;
  T reference_;
};

}  // namespace util::java

#endif  // UTIL_JAVA_SCOPED_LOCAL_REF_H_
