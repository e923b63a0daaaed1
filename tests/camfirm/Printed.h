/*
 * Stands in for a printf-like function and gathers the output in a static string, so that a plain
 * function pointer suffices; take() returns and empties it.
 */
#pragma once

#include <cstdarg>
#include <cstdio>
#include <string>
#include <utility>

// Collects what Info, List and the like print.
class Printed {
 public:
  static int print(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int length = vprint(format, arguments);
    va_end(arguments);
    return length;
  }
  static int vprint(const char* format, va_list arguments) {
    // Each call keeps at most 511 characters.
    char text[512];
    const int length = std::vsnprintf(text, sizeof text, format, arguments);
    text_ += text;
    return length;
  }
  static std::string take() { return std::exchange(text_, {}); }

 private:
  inline static std::string text_;
};
