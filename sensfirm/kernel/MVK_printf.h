#pragma once

#include <cstdarg>
#include <cstddef>

// Both return the length of the whole text, as the standard functions do. Floating-point numbers print as '@'.
int MVK_snprintf(char* buffer, std::size_t size, const char* format, ...) __attribute__((format(printf, 3, 4)));
int MVK_vsnprintf(char* buffer, std::size_t size, const char* format, std::va_list arguments)
    __attribute__((format(printf, 3, 0)));
// Returns the length of what was stored.
int MVK_vscnprintf(char* buffer, std::size_t size, const char* format, std::va_list arguments)
    __attribute__((format(printf, 3, 0)));
