/*
 * Ends the kernel: a failed assertion becomes a panic, a panic leaves its text in the halt record
 * and the crash log, and MVK_halt notes the reason and stops the processor. The handshake is
 * separate and lets two processors stop one after the other.
 */
#include "sensfirm/kernel/MVK_panic.h"

#include <cstdarg>
#include <cstring>

#include "sensfirm/kernel/MVK_arch.h"
#include "sensfirm/kernel/MVK_crashlog.h"
#include "sensfirm/kernel/MVK_interrupt.h"
#include "sensfirm/kernel/MVK_printf.h"
#include "sensfirm/kernel/MVK_timebase.h"

MVK_halt_record _mvk_halt;
MVK_shared_halt* _mvk_shared_halt = nullptr;

namespace {

constexpr char kPrefix[] = "MVK_";

// "sensfirm/kernel/MVK_thread.cpp" -> "thread"
void cut_to_name(const char* path, char* name, std::size_t size) {
  if (const char* slash = std::strrchr(path, '/')) path = slash + 1;
  if (!std::strncmp(path, kPrefix, sizeof kPrefix - 1)) path += sizeof kPrefix - 1;
  MVK_snprintf(name, size, "%.*s", static_cast<int>(std::strcspn(path, ".")), path);
}

}  // namespace

void MVK_panic(const char* format, ...) {
  std::va_list arguments;
  va_start(arguments, format);
  MVK_vpanic(format, arguments);
}

void MVK_vpanic(const char* format, std::va_list arguments) {
  MVK_interrupts_disable();
  // Only the first text is kept, so a second panic raised while the crash log is written doesn't
  // hide the cause. Formatting uses up an argument list, hence the copy: the crash log needs the
  // original.
  if (!_mvk_halt.text[0]) {
    std::va_list again;
    va_copy(again, arguments);
    MVK_vsnprintf(_mvk_halt.text, sizeof _mvk_halt.text, format, again);
    va_end(again);
  }
  MVK_crashlog_write(MVK_CRASH_PANIC, nullptr, format, arguments);
  MVK_halt(MVK_HALT_PANIC);
}

void MVK_halt(MVK_halt_reason reason) {
  MVK_interrupts_disable();
  _mvk_halt.reason = reason;
  MVK_cpu_stop();
}

void _mvk_halt_handshake() {
  MVK_shared_halt* shared = _mvk_shared_halt;
  if (!shared) return;
  // Set before the other flag is read, so that if both processors do the same at once, at least
  // one sees the other.
  shared->stopping = 1;
  while (shared->other_stopping && !shared->turn) MVK_now();  // which lets time pass
  shared->halted = 1;
  shared->turn = 0;
}

void MVK_assertion_failed(const char* expression, const char* file, int line) {
  char name[64];
  cut_to_name(file, name, sizeof name);
  MVK_panic("ASSERTION FAILED: %s:%d\n\t%s\n", name, line, expression);
}
