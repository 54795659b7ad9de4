#ifndef SPEECH_TIV_UTILS_NEON_AVAILABLE_H_
#define SPEECH_TIV_UTILS_NEON_AVAILABLE_H_

namespace tiv {

// Whether the processor is a 32-bit ARM with NEON. Looked up once a process.
bool IsNeonAvailable();

}  // namespace tiv

#endif  // SPEECH_TIV_UTILS_NEON_AVAILABLE_H_
