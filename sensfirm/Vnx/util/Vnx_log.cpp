/*
 * Passes messages to the kernel's log while the host is on, and turns broken invariants into
 * panics, which don't depend on the host's state.
 */
#include "sensfirm/Vnx/util/Vnx_log.h"

#include <cstdarg>

#include "sensfirm/kernel/MVK_panic.h"
#include "sensfirm/kernel/MVK_power.h"
#include "sensfirm/kernel/MVK_syslog.h"

namespace {
constexpr std::uint32_t kFailureLevel = 3;
}

void Vnx_log(std::uint32_t level, const char* file, int line, const char* format, ...) {
  if (MVK_power_host_target() != MVK_POWER_ON) return;
  std::va_list arguments;
  va_start(arguments, format);
  MVK_vsyslog(level, file, line, format, arguments);
  va_end(arguments);
}

void Vnx_log_failure(const char* file, int line, std::uint32_t value) {
  Vnx_log(kFailureLevel, file, line, "AssertMacros: %s error: %x", " ", value);
}

// Not inlined, so that the return address printed lies in the code whose check failed.
[[gnu::noinline]] void Vnx_panic_assert(const char* file, int line, std::uint64_t value) {
  MVK_panic("[%s:%d]%s<%p> %#lx", file, line, " assert: ", __builtin_return_address(0), value);
}

[[gnu::noinline]] void Vnx_panic_assert(const char* file, int line, const char* message) {
  // A null message is printed as empty text, since %s must not get a null pointer.
  MVK_panic("[%s:%d]%s<%p> %s", file, line, " assert: ", __builtin_return_address(0), message ? message : "");
}
