#pragma once

#include <cstdint>

// A text buffer that register dumps print into. A text that doesn't fit leaves it as it was.
class CFile {
 public:
  CFile(char* buffer, std::int32_t size) : position_(buffer), space_(size) {}
  int Print(const char* format, ...) __attribute__((format(printf, 2, 3)));  // characters written, or 0

 private:
  char* position_;
  std::int32_t space_;
};
