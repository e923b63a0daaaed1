// The image has one heap and one way to print, also for the C library.

#include <cstdarg>
#include <cstddef>

#include "sensfirm/kernel/MVK_heap.h"
#include "sensfirm/kernel/MVK_printf.h"
#include "sensfirm/kernel/MVK_string.h"

extern "C" {

// Library code that allocates must run in a thread, because the heap's lock asserts that.
void* malloc(std::size_t size) { return MVK_malloc(size); }
void* calloc(std::size_t count, std::size_t size) { return MVK_calloc(count, size); }
void* realloc(void* pointer, std::size_t size) { return MVK_realloc(pointer, size); }
// The result may go to free() and realloc() like any other memory. An alignment that isn't a power
// of two gives null.
void* memalign(std::size_t alignment, std::size_t size) { return MVK_memalign(alignment, size); }
void free(void* pointer) { MVK_free(pointer); }

// The argument list still belongs to the caller, who has to end it.
int vsnprintf(char* buffer, std::size_t size, const char* format, std::va_list arguments) {
  return MVK_vsnprintf(buffer, size, format, arguments);
}
int snprintf(char* buffer, std::size_t size, const char* format, ...) {
  std::va_list arguments;
  va_start(arguments, format);
  // Kept in a variable because va_end must run before the return.
  const int length = MVK_vsnprintf(buffer, size, format, arguments);
  va_end(arguments);
  return length;
}

// Fortified builds call this in place of memcpy, with the destination's size as the last argument.
void* __memcpy_chk(void* destination, const void* source, std::size_t length, std::size_t room) {
  return MVK_memcpy_chk(destination, source, length, room);
}
void* __memset_chk(void* destination, int value, std::size_t length, std::size_t room) {
  return MVK_memset_chk(destination, value, length, room);
}
}
