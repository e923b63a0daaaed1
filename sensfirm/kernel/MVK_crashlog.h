#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>

#include "sensfirm/kernel/MVK_mbi.h"

struct mvk_exception_frame;

// Types from MVK_CRASH_SNAPSHOT on don't stop the processor.
inline constexpr std::uint32_t MVK_CRASH_PANIC = 0x20;
inline constexpr std::uint32_t MVK_CRASH_STOP = 0x21;
inline constexpr std::uint32_t MVK_CRASH_HOST_STOP = 0x22;
inline constexpr std::uint32_t MVK_CRASH_SNAPSHOT = 0x40;

// Writes one section of a crash record, up to `room` bytes, and returns its length. `room` or more means that it was
// cut, MVK_CRASHLOG_NO_ROOM that it was left out. Interrupts are masked.
using MVK_crashlog_section = std::size_t (*)(void* context, void* destination, std::size_t room);
inline constexpr std::size_t MVK_CRASHLOG_NO_ROOM = ~std::size_t{0};
MVK_status MVK_crashlog_register(std::uint32_t tag, std::uint32_t version, MVK_crashlog_section section, void* context);

// MVK_ST_NO_DEVICE while the host hasn't given a buffer. Frame and format may be null.
MVK_status MVK_crashlog_write(std::uint32_t type, const mvk_exception_frame* frame, const char* format,
                              std::va_list arguments) __attribute__((format(printf, 3, 0)));
MVK_status MVK_crashlog_write_context(const mvk_exception_frame* frame, std::uint32_t type, const char* format, ...)
    __attribute__((format(printf, 3, 4)));
void MVK_crashlog_message(std::uint32_t type);  // as the host asks; MVK_CRASH_HOST_STOP also stops the processor
[[noreturn]] void MVK_crashlog_stop();          // for a fast interrupt

// Aligned to 16 bytes. Null and 0: there is none.
MVK_status MVK_crashlog_set_buffer(void* address, std::size_t size);
void MVK_crashlog_clear();  // the record is no longer needed

MVK_status MVK_crashlog_open(MVK_mbi_endpoint_id endpoint);
