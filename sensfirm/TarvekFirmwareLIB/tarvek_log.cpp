#include "sensfirm/TarvekFirmwareLIB/tarvek_log.h"

#include <cstdarg>

#include "sensfirm/kernel/MVK_syslog.h"

void tarvek_log(std::uint32_t level, const char* file, int line, const char* format, ...) {
  constexpr std::uint32_t kUsual = 5;
  constexpr std::uint32_t kSystemLevel = 1;
  if (level > (tarvek_log_verbose ? TARVEK_LOG_DETAIL : kUsual)) return;
  std::va_list arguments;
  va_start(arguments, format);
  MVK_vsyslog(kSystemLevel, file, line, format, arguments);
  va_end(arguments);
}
