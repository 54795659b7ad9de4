/*
 * Loads stored models, undoing their exclusive-or in memory before parsing, and sends error texts
 * to the log.
 */
#include "speech/tiv/tflite/tflite_inference_engine.h"

#include <cstdio>
#include <utility>

#include "base/files.h"
#include "base/logging.h"

namespace tiv {

LoggingErrorReporter* LoggingErrorReporter::GetInstance() {
  static auto* const reporter = new LoggingErrorReporter;
  return reporter;
}

int LoggingErrorReporter::Report(const char* format, va_list args) {
  char text[2048];
  // The length is that of the whole text: one of 3,000 bytes gives 3,000, though 2,047 are logged.
  const int length = std::vsnprintf(text, sizeof(text), format, args);
  LOG(ERROR) << text;
  return length;
}

std::unique_ptr<TfliteModel> LoadTfliteModel(const std::string& path) {
  std::string bytes;
  std::unique_ptr<TfliteModel> model;
  if (ReadWholeFile(path, &bytes) == FileReading::kDone) {
    for (char& byte : bytes) byte ^= kStoredModelByte;
    model = TfliteModel::FromBytes(std::move(bytes));
  }
  // Covers both a failed read and bytes that hold no model.
  if (model == nullptr) LOG(ERROR) << "Failed to load the model at " << path << "\n";
  return model;
}

}  // namespace tiv
