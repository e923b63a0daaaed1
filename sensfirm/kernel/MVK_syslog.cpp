#include "sensfirm/kernel/MVK_syslog.h"

#include "sensfirm/kernel/MVK_panic.h"
#include "sensfirm/kernel/MVK_syslog_device.h"

namespace {
constexpr char kFile[] = "syslog";
}

void MVK_syslog(std::uint32_t level, const char* file, int line, const char* format, ...) {
  std::va_list arguments;
  va_start(arguments, format);
  MVK_vsyslog(level, file, line, format, arguments);
  va_end(arguments);
}

void MVK_vsyslog(std::uint32_t level, const char* file, int line, const char* format, std::va_list arguments) {
  if (!(level & MVK_SYSLOG_SEVERITY)) MVK_vpanic(format, arguments);
  MVK_dev_call({&_mvk_syslog, kFile, 352}, MVK_SYSLOG_WRITE, level, file, line, format, arguments);
}

MVK_status MVK_syslog_control(std::uint32_t function, MVK_argument argument) {
  return MVK_dev_control({&_mvk_syslog, kFile, 231}, function, argument);
}

MVK_status MVK_syslog_open(MVK_mbi_endpoint_id endpoint) { return MVK_syslog_control(MVK_DEV_INIT, endpoint >> 8); }
