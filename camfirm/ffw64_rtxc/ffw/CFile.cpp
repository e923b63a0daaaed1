#include "camfirm/ffw64_rtxc/ffw/CFile.h"

#include <cstdarg>
#include <cstdio>

int CFile::Print(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const int length = std::vsnprintf(position_, space_, format, arguments);
  va_end(arguments);
  if (length < 0 || length >= space_) return 0;
  position_ += length;
  space_ -= length;
  return length;
}
