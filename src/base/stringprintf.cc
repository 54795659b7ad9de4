/*
 * Formats printf arguments into a string; StringPrintf and StringAppendF wrap their arguments in a
 * va_list and leave the work to StringAppendV.
 */
#include "base/stringprintf.h"

#include <cstdio>

void StringAppendV(std::string* destination, const char* format, va_list arguments) {
  char buffer[1024];
  va_list again;
  // The first vsnprintf uses up arguments, so a second pass needs a copy.
  va_copy(again, arguments);
  const int size = std::vsnprintf(buffer, sizeof(buffer), format, arguments);
  // The size leaves out the terminator: 1023 characters fit, 1024 need the second pass.
  if (size >= 0 && size < static_cast<int>(sizeof(buffer))) {
    destination->append(buffer, size);
  } else if (size >= 0) {
    std::string text(size + size_t{1}, '\0');
    const int written = std::vsnprintf(text.data(), text.size(), format, again);
    if (written >= 0 && written <= size) destination->append(text, 0, written);
  }
  va_end(again);
}

std::string StringPrintf(const char* format, ...) {
  std::string text;
  va_list arguments;
  va_start(arguments, format);
  StringAppendV(&text, format, arguments);
  va_end(arguments);
  return text;
}

void StringAppendF(std::string* destination, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  StringAppendV(destination, format, arguments);
  va_end(arguments);
}
