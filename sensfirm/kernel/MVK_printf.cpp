#include "sensfirm/kernel/MVK_printf.h"

#include <cstdio>

int MVK_snprintf(char* buffer, std::size_t size, const char* format, ...) {
  std::va_list arguments;
  va_start(arguments, format);
  const int length = MVK_vsnprintf(buffer, size, format, arguments);
  va_end(arguments);
  return length;
}

int MVK_vsnprintf(char* buffer, std::size_t size, const char* format, std::va_list arguments) {
  return std::vsnprintf(buffer, size, format, arguments);
}
