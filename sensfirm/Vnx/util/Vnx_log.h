#pragma once

#include <cstdint>

// The host's tools know file names and lines: they are given as texts and numbers.

// Nothing is written unless the host is fully awake.
void Vnx_log(std::uint32_t level, const char* file, int line, const char* format, ...)
    __attribute__((format(printf, 4, 5)));

// Of a check after which the firmware goes on. The value is mostly a status.
void Vnx_log_failure(const char* file, int line, std::uint32_t value = 0);

// Of a broken invariant.
[[noreturn]] void Vnx_panic_assert(const char* file, int line, std::uint64_t value = 0);
[[noreturn]] void Vnx_panic_assert(const char* file, int line, const char* message);
