#ifndef SPEECH_TIV_TFLITE_TFLITE_INFERENCE_ENGINE_H_
#define SPEECH_TIV_TFLITE_TFLITE_INFERENCE_ENGINE_H_

#include <cstdarg>
#include <memory>
#include <string>

#include "speech/tiv/tflite/tflite_model.h"

namespace tiv {

// Every byte of a stored model file is combined with this one by exclusive-or. That keeps the file
// from being taken for a plain model; it guards nothing.
constexpr char kStoredModelByte = 0x5A;

// Takes what TensorFlow Lite reports to the system log.
class LoggingErrorReporter {
 public:
  // The only instance, never destroyed.
  static LoggingErrorReporter* GetInstance();

  // Logs the text at ERROR, cut at 2,047 bytes. Answers what `vsnprintf` does.
  int Report(const char* format, va_list args);
};

// Loads a stored model file. Null, with an ERROR line, when there is no model in it.
std::unique_ptr<TfliteModel> LoadTfliteModel(const std::string& path);

}  // namespace tiv

#endif  // SPEECH_TIV_TFLITE_TFLITE_INFERENCE_ENGINE_H_
