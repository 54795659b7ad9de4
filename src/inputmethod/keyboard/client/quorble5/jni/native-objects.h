#ifndef INPUTMETHOD_KEYBOARD_CLIENT_QUORBLE5_JNI_NATIVE_OBJECTS_H_
#define INPUTMETHOD_KEYBOARD_CLIENT_QUORBLE5_JNI_NATIVE_OBJECTS_H_

#include <atomic>

#include "absl/types/span.h"
#include "inputmethod/keyboard/client/quorble5/jni/jni-bytes.h"
#include "inputmethod/keyboard/decoder/crank/dispatcher-interface.h"
#include "inputmethod/keyboard/decoder/lm/dynamic/dynamic-lm-wrapper.h"

namespace keyboard {
namespace client {
namespace jni {

// What the natives work on. Null before the host starts the library. Starting it again replaces
// them; the old ones stay, since calls may still be in them.
inline std::atomic<decoder::crank::DispatcherInterface*> dispatcher{nullptr};
inline std::atomic<decoder::lm::DynamicLmWrapper*> dynamic_lms{nullptr};

// What `operation` answers for such an object; without one, an empty result.
template <typename Object, typename Operation>
auto CallOn(const std::atomic<Object*>& holder, Operation operation) {
  Object* const object = holder;
  using Result = decltype(operation(*object));
  return object == nullptr ? Result() : operation(*object);
}

// The natives of each of the host's classes.
absl::Span<const NativeMethod> DecoderNatives();
absl::Span<const NativeMethod> DynamicLmNatives();
absl::Span<const NativeMethod> LanguageIdentifierNatives();
absl::Span<const NativeMethod> SpatialModelAdapterNatives();

}  // namespace jni
}  // namespace client
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_CLIENT_QUORBLE5_JNI_NATIVE_OBJECTS_H_
