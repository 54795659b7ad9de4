#ifndef UTIL_JAVA_SCOPED_BYTE_ARRAY_ELEMENTS_H_
#define UTIL_JAVA_SCOPED_BYTE_ARRAY_ELEMENTS_H_

#include <jni.h>

#include "util/java/jni_helper.h"

namespace util::java {

// The bytes of a Java array, which get back into it when this goes. The helper must outlive it.
class ScopedByteArrayElements {
 public:
  ScopedByteArrayElements(JniHelper* helper, jbyteArray array)
      : env_(helper->env()), array_(array), elements_(helper->GetByteArrayElements(array)) {}
  ~ScopedByteArrayElements() {
    if (elements_ != nullptr) env_->ReleaseByteArrayElements(array_, elements_, 0);
  }
  ScopedByteArrayElements(const ScopedByteArrayElements&) = delete;
  ScopedByteArrayElements& operator=(const ScopedByteArrayElements&) = delete;

  jbyte* get() const { return elements_; }  // null after a failure

 private:
  JNIEnv* const env_;
  const jbyteArray array_;
  jbyte* const elements_;
};

}  // namespace util::java

#endif  // UTIL_JAVA_SCOPED_BYTE_ARRAY_ELEMENTS_H_
