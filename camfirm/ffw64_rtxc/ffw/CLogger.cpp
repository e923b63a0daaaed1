#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

#include <algorithm>

#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

constinit CLogger* CLogger::instance = nullptr;
constinit CLogger::Outputs CLogger::outputs = {};
constinit CLogger::PrintRoutine CLogger::vprint = nullptr;
constinit CLogger::SNPrintRoutine CLogger::vsnprint = nullptr;
constinit bool CLogger::printEnabled = false;
constinit bool CLogger::debugEnabled = false;
constinit bool CLogger::errorEnabled = false;
constinit bool CLogger::assertEnabled = false;
constinit bool gCLoggerAsserted = false;

CLogger::CLogger(PrintRoutine print, SNPrintRoutine snprint) {
  vprint = print;
  vsnprint = snprint;
  outputs = {print, print, OutputMessage, OutputMessage, OutputMessage};
  printEnabled = debugEnabled = errorEnabled = assertEnabled = true;
  gCLoggerAsserted = false;
  instance = this;
}

CLogger::~CLogger() {
  if (instance == this) instance = nullptr;
}

int CLogger::Print(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const int result = VPrint(format, arguments);
  va_end(arguments);
  return result;
}

int CLogger::VPrint(const char* format, va_list arguments) {
  if (isrcnt || !printEnabled || !outputs.PrintOutMethod) return 0;
  return outputs.PrintOutMethod(format, arguments);
}

int CLogger::Log(const char* format, ...) {
  if (isrcnt || !printEnabled || !outputs.LogOutMethod) return 0;
  va_list arguments;
  va_start(arguments, format);
  const int result = outputs.LogOutMethod(format, arguments);
  va_end(arguments);
  return result;
}

int CLogger::Error(const char* prefix, const char* source, std::uint64_t line, const char* format, ...) {
  if (isrcnt || !errorEnabled) return 0;
  va_list arguments;
  va_start(arguments, format);
  const int result = outputs.ErrorOutMethod(prefix, source, line, format, arguments);
  va_end(arguments);
  return result;
}

int CLogger::Assert(const char* prefix, const char* source, std::uint64_t line, const char* format, ...) {
  gCLoggerAsserted = true;
  if (isrcnt || !assertEnabled) return 0;
  va_list arguments;
  va_start(arguments, format);
  const int result = outputs.AssertOutMethod(prefix, source, line, format, arguments);
  va_end(arguments);
  return result;
}

int CLogger::OutputMessage(const char* prefix, const char* source, std::uint64_t line, const char* format,
                           va_list arguments) {
  if (!vprint) return 0;
  int printed = source ? printInternal("%s%s, %zu: ", prefix, source, static_cast<std::size_t>(line))
                       : printInternal("%s: ", prefix);
  printed += vprint(format, arguments);
  return printed + printInternal("%s", "\n");
}

int CLogger::BuildMessageString(char* buffer, std::size_t size, const char* prefix, const char* source,
                                std::uint64_t line, const char* format, va_list arguments) {
  if (size < 3 || !vsnprint) return 0;
  const int room = static_cast<int>(size - 2);  // a newline and a zero follow
  int length = source ? snprintInternal(buffer, room, "%s%s, %zu: ", prefix, source, static_cast<std::size_t>(line))
                      : snprintInternal(buffer, room, "%s: ", prefix);
  if (length < room) length += vsnprint(buffer + length, room - length, format, arguments);
  length = std::min(length, room - 1);
  buffer[length] = '\n';
  buffer[length + 1] = '\0';
  return length + 2;
}

int CLogger::printInternal(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const int result = vprint(format, arguments);
  va_end(arguments);
  return result;
}

int CLogger::snprintInternal(char* buffer, std::size_t size, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const int result = vsnprint(buffer, size, format, arguments);
  va_end(arguments);
  return result;
}
