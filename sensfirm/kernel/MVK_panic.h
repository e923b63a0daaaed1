#pragma once

#include <atomic>
#include <cstdarg>
#include <cstdint>

enum MVK_halt_reason : std::uint32_t {
  MVK_HALT_MAIN_RETURNED = 2,
  MVK_HALT_EXCEPTION = 3,
  MVK_HALT_PANIC = 4,
  MVK_HALT_CRASHLOG = 6,
};

// The text goes to the host in a crash record, then the processor stops.
[[noreturn]] void MVK_panic(const char* format, ...) __attribute__((format(printf, 1, 2)));
[[noreturn]] void MVK_vpanic(const char* format, std::va_list arguments) __attribute__((format(printf, 1, 0)));
[[noreturn]] void MVK_halt(MVK_halt_reason reason);

// What stopped the kernel, for a debugger and for tests.
struct MVK_halt_record {
  std::uint32_t reason;  // 0 while the kernel runs
  char text[256];        // of the first panic
};
extern MVK_halt_record _mvk_halt;

// Where another processor may stop at the same time, one waits for the other. Null: there is none.
struct MVK_shared_halt {
  std::atomic<std::uint32_t> stopping;  // this processor
  std::atomic<std::uint32_t> other_stopping;
  std::atomic<std::uint32_t> turn;  // not 0: this processor goes first
  std::atomic<std::uint32_t> halted;
};
extern MVK_shared_halt* _mvk_shared_halt;
void _mvk_halt_handshake();  // for the port, before it stops the processor

// The host's tools know the expression, the file and, for some checks, the line, so these are not always this source's.
// A path is cut to the name without directory, "MVK_" and ending.
[[noreturn]] void MVK_assertion_failed(const char* expression, const char* file, int line);

inline void MVK_assert(bool holds, const char* expression, const char* file = __builtin_FILE(),
                       int line = __builtin_LINE()) {
  if (!holds) MVK_assertion_failed(expression, file, line);
}
