#pragma once

#include <cstdarg>
#include <cstdint>

#include "sensfirm/kernel/MVK_argument.h"
#include "sensfirm/kernel/MVK_mbi.h"
#include "sensfirm/kernel/MVK_status.h"

inline constexpr std::uint32_t MVK_SYSLOG_SEVERITY = 7;        // bits of the level; severity 0 stops the processor
inline constexpr std::uint32_t MVK_SYSLOG_NO_WAIT = 1u << 30;  // rather lose the entry than wait for room

// The host shows file and line: they are given as texts and numbers it knows.
void MVK_syslog(std::uint32_t level, const char* file, int line, const char* format, ...)
    __attribute__((format(printf, 4, 5)));
void MVK_vsyslog(std::uint32_t level, const char* file, int line, const char* format, std::va_list arguments)
    __attribute__((format(printf, 4, 0)));

inline constexpr std::uint32_t MVK_SYSLOG_DRAIN = 22;  // waits until the host has read what was written so far
MVK_status MVK_syslog_control(std::uint32_t function, MVK_argument argument);

MVK_status MVK_syslog_open(MVK_mbi_endpoint_id endpoint);
