#ifndef TESTING_JAVA_VM_H_
#define TESTING_JAVA_VM_H_

#include <jni.h>

#include <string>
#include <vector>

namespace fixtures {

// The Java virtual machine of the test process, started on first use: a process can have one, and
// only once. It ends the process when JNI is misused.
JavaVM* TheJavaVm();

// The calling thread's environment; attaches the thread if need be.
JNIEnv* JavaEnv();

// For death tests, whose child may start the machine in another way: with the classes below
// `java/`. Warnings and errors of the machine go to standard error, as does the program's own
// output.
JNIEnv* StartJavaVmWithClasses(const std::vector<std::string>& more_options = {});

// Runs `main` of a class, then ends the process as the command `java` does: once all threads have
// ended that are no daemons, with 1 after an exception. By a signal when that takes too long.
[[noreturn]] void RunJavaMain(JNIEnv* env, const std::string& class_name,
                              const std::vector<std::string>& arguments);

}  // namespace fixtures

#endif  // TESTING_JAVA_VM_H_
