// What the compiler and the standard headers expect of a program without an operating system. Allocation is each
// firmware's own.

#include <bits/functexcept.h>

#include <cstdlib>
#include <new>

extern "C" {

void* __dso_handle = nullptr;
int __cxa_atexit(void (*)(void*), void*, void*) { return 0; }  // nothing ever exits
[[gnu::weak]] void __cxa_pure_virtual() { std::abort(); }      // a firmware may report it its own way

// Ends a run in the emulator; elsewhere it is an undefined instruction and goes to the exception handler.
void abort() {
  for (;;) asm volatile("hvc #0");
}
}

namespace std {

const nothrow_t nothrow{};

void __throw_bad_alloc() { abort(); }
void __throw_bad_array_new_length() { abort(); }
void __throw_bad_function_call() { abort(); }
void __throw_invalid_argument(const char*) { abort(); }
void __throw_length_error(const char*) { abort(); }
void __throw_logic_error(const char*) { abort(); }
void __throw_out_of_range(const char*) { abort(); }
void __throw_out_of_range_fmt(const char*, ...) { abort(); }

}  // namespace std
