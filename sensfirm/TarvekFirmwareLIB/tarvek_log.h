#pragma once

#include <atomic>
#include <cstdint>

inline constexpr std::uint32_t TARVEK_LOG_DETAIL = 7;  // only written while tarvek_log_verbose is set
inline std::atomic<bool> tarvek_log_verbose = false;

void tarvek_log(std::uint32_t level, const char* file, int line, const char* format, ...)
    __attribute__((format(printf, 4, 5)));
