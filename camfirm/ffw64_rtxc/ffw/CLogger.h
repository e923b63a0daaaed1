#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"
#include "camfirm/ffw64_rtxc/kernel/CpuStop.h"

// The one logger. Lines logged from interrupt context are dropped.
class CLogger : public ffwAllocated {
 public:
  using PrintRoutine = int (*)(const char* format, va_list arguments);
  using SNPrintRoutine = int (*)(char* buffer, std::size_t size, const char* format, va_list arguments);
  using MessageOut = int (*)(const char* prefix, const char* source, std::uint64_t line, const char* format,
                             va_list arguments);

  CLogger(PrintRoutine print, SNPrintRoutine snprint);
  virtual ~CLogger();

  static int Print(const char* format, ...) __attribute__((format(printf, 1, 2)));
  static int VPrint(const char* format, va_list arguments) __attribute__((format(printf, 1, 0)));
  static int Log(const char* format, ...) __attribute__((format(printf, 1, 2)));
  static int Error(const char* prefix, const char* source, std::uint64_t line, const char* format, ...)
      __attribute__((format(printf, 4, 5)));
  static int Assert(const char* prefix, const char* source, std::uint64_t line, const char* format, ...)
      __attribute__((format(printf, 4, 5)));

  // Builds one line with its newline and terminating zero, and answers the length with both; 0 below three bytes.
  static int BuildMessageString(char* buffer, std::size_t size, const char* prefix, const char* source,
                                std::uint64_t line, const char* format, va_list arguments)
      __attribute__((format(printf, 6, 0)));

  static CLogger* instance;  // the one constructed last

 protected:
  // Where lines go. Each kind of logger installs its own.
  struct Outputs {
    PrintRoutine PrintOutMethod;
    PrintRoutine LogOutMethod;
    MessageOut DebugOutMethod;
    MessageOut ErrorOutMethod;
    MessageOut AssertOutMethod;
  };
  static Outputs outputs;
  static PrintRoutine vprint;
  static SNPrintRoutine vsnprint;
  static bool printEnabled;
  static bool debugEnabled;
  static bool errorEnabled;
  static bool assertEnabled;

 private:
  static int OutputMessage(const char* prefix, const char* source, std::uint64_t line, const char* format,
                           va_list arguments);
  static int printInternal(const char* format, ...) __attribute__((format(printf, 1, 2)));
  static int snprintInternal(char* buffer, std::size_t size, const char* format, ...)
      __attribute__((format(printf, 3, 4)));
};

extern bool gCLoggerAsserted;  // an assertion failed since the logger was made

// Each source file that logs defines `kLogSource`, its path as log lines show it, such as "ffw64_rtxc/ffw/CFSM".
#define FFW_ERROR(format, ...) CLogger::Error("ERR: ", kLogSource, __LINE__, format __VA_OPT__(, ) __VA_ARGS__)
#define FFW_WARNING(format, ...) CLogger::Error("WRN: ", kLogSource, __LINE__, format __VA_OPT__(, ) __VA_ARGS__)

// For programming errors only: the failing task stops for ever. Input from outside never gets here.
#define FFW_ASSERT(condition)                                                \
  do {                                                                       \
    if (!(condition)) {                                                      \
      CLogger::Assert("ASSERT: ", kLogSource, __LINE__, "%s\n", #condition); \
      CpuStop();                                                             \
    }                                                                        \
  } while (false)
