#ifndef TESTING_JAVA_VM_H_
#define TESTING_JAVA_VM_H_

#include <jni.h>

namespace fixtures {

// The Java virtual machine of the test process, started on first use: a process can have one, and
// only once. It ends the process when JNI is misused.
JavaVM* TheJavaVm();

// The calling thread's environment; attaches the thread if need be.
JNIEnv* JavaEnv();

}  // namespace fixtures

#endif  // TESTING_JAVA_VM_H_
