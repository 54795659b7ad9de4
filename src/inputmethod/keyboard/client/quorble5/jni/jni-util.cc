// What the library exports to Java. `JniUtil.init` comes first; everything else is registered
// there.

#include <jni.h>

#include <memory>
#include <utility>

#include "absl/strings/str_cat.h"
#include "base/logging.h"
#include "inputmethod/keyboard/client/quorble5/jni/halvoren-jni.h"
#include "inputmethod/keyboard/client/quorble5/jni/jni-bytes.h"
#include "inputmethod/keyboard/client/quorble5/jni/native-objects.h"
#include "inputmethod/keyboard/decoder/crank/crank-dispatcher.h"
#include "inputmethod/keyboard/decoder/lm/dynamic/dynamic-lm-wrapper.h"
#include "inputmethod/keyboard/decoder/lm/dynamic/shared-dynamic-lm.h"
#include "inputmethod/keyboard/decoder/metrics/metrics-manager.h"
#include "inputmethod/keyboard/decoder/runtime5/crash/crash-handler.h"
#include "inputmethod/keyboard/decoder/runtime5/crash/crash-mark.h"

namespace keyboard {
namespace client {
namespace jni {
namespace {

using decoder::Halvoren;
using decoder::crash::ScopedCrashMark;

std::unique_ptr<decoder::crank::DispatcherInterface> MakeDispatcher() {
  return std::make_unique<decoder::crank::CrankDispatcher>();
}

bool RegisterAll(JNIEnv* env) {
  constexpr char kPackage[] = "com/talvex/android/keyboard/client/quorble5/";
  return RegisterNativeTable(env, absl::StrCat(kPackage, "Decoder"), DecoderNatives()) &&
         RegisterNativeTable(env, absl::StrCat(kPackage, "DynamicLm"), DynamicLmNatives()) &&
         RegisterNativeTable(env, absl::StrCat(kPackage, "LanguageIdentifier"),
                             LanguageIdentifierNatives());
}

// Java's classes are looked up without a crash mark, since that may run Java code.
jint Init(JNIEnv* env, jbyteArray crash_directory) {
  if (!RegisterAll(env)) return 0;
  const ScopedCrashMark mark;
  decoder::metrics::MetricsManager::GetInstance()->Enable();
  decoder::crash::InstallCrashHandler(ByteArrayToString(env, crash_directory));
  // What the user taught the old one would be out of reach.
  CallOn(dispatcher, [](auto& old) { old.FlushPersonalizedDataToDisk(); });
  // It keeps its models open, and the host may replace their files.
  decoder::lm::SharedDynamicLm::LeaveOpenModels();
  dynamic_lms = new decoder::lm::DynamicLmWrapper;
  dispatcher = MakeDispatcher().release();
  return JNI_VERSION_1_4;
}

std::unique_ptr<Halvoren> MakeHalvoren(JNIEnv* env, jobject pipe) {
  std::unique_ptr<HalvorenJni> client = HalvorenJni::Create(env, pipe);
  return client == nullptr ? nullptr : std::make_unique<Halvoren>(std::move(client));
}

}  // namespace
}  // namespace jni
}  // namespace client
}  // namespace keyboard

using namespace keyboard::client::jni;  // NOLINT: the exports have no namespace

extern "C" {

JNIEXPORT jint JNICALL Java_com_talvex_android_keyboard_client_quorble5_JniUtil_init(
    JNIEnv* env, jclass, jbyteArray crash_directory) {
  return Init(env, crash_directory);
}

// Gives the current decoder a new pipe to the training cache. False without a decoder.
JNIEXPORT jboolean JNICALL
Java_com_talvex_android_apps_inputmethod_libs_trainingcache_halvoren_HalvorenNativePipe_nativeInit(
    JNIEnv* env, jobject pipe) {
  return CallOn(dispatcher, [=](auto& to) {
    std::unique_ptr<Halvoren> halvoren = MakeHalvoren(env, pipe);
    if (halvoren == nullptr) return false;
    const ScopedCrashMark mark;
    return to.SetHalvorenClient(std::move(halvoren));
  });
}

// The same, unless the decoder has one. Little happens here but what needs Java: no crash mark.
JNIEXPORT void JNICALL
Java_com_talvex_android_apps_inputmethod_libs_trainingcache_halvoren_HalvorenNativePipe_nativeInitIfNeeded(  // NOLINT
    JNIEnv* env, jobject pipe) {
  CallOn(dispatcher,
         [=](auto& to) { to.SetHalvorenFactory([=] { return MakeHalvoren(env, pipe); }); });
}

JNIEXPORT jboolean JNICALL
Java_com_talvex_android_apps_inputmethod_libs_quorble5_SpatialModelAdapter_initNative(
    JNIEnv* env, jclass clazz) {
  if (RegisterNatives(env, clazz, SpatialModelAdapterNatives())) return true;
  LOG(ERROR) << "Failed to register native methods for spatial model training lib.";
  return false;
}

}  // extern "C"
