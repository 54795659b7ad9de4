#ifndef BASE_STRINGPRINTF_H_
#define BASE_STRINGPRINTF_H_

#include <cstdarg>
#include <string>

// printf into a string; a text that cannot be formatted is empty.
std::string StringPrintf(const char* format, ...) __attribute__((format(printf, 1, 2)));
void StringAppendF(std::string* destination, const char* format, ...)
    __attribute__((format(printf, 2, 3)));
void StringAppendV(std::string* destination, const char* format, va_list arguments);

#endif  // BASE_STRINGPRINTF_H_
