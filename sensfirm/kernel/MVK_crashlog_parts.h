#pragma once

#include "sensfirm/kernel/MVK_crash_record.h"
#include "sensfirm/kernel/MVK_shared_buffer.h"

// What is being recorded.
struct _mvk_crash {
  std::uint32_t type;
  const mvk_exception_frame* frame;  // may be null, as the format
  const char* format;
  std::va_list* arguments;
};

// The first sections of every record. Their context is the crash.
inline constexpr unsigned _MVK_CRASH_SECTIONS = 5;
extern const _mvk_crash_section _mvk_crash_sections[_MVK_CRASH_SECTIONS];

struct MVK_crashlog_configuration {
  std::size_t size = 8192;  // of the buffer
  MVK_shared_buffer_source memory{};
};
extern MVK_crashlog_configuration _mvk_crashlog_configuration;

void _mvk_crashlog_hand_over(std::size_t used);  // to the host, with interrupts masked
