#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

class CChannelManager;
struct IOProcessorChannel;

// Prints with the runtime's routines, and to a host channel once it has one: each line in a slot of shared memory.
class CLoggerInterProcessor : public CLogger {
 public:
  CLoggerInterProcessor(PrintRoutine print, SNPrintRoutine snprint, bool writeBack);
  ~CLoggerInterProcessor() override;

  // Without the channel or its memory, lines go where they went before.
  static void Channel(CChannelManager* manager, std::uint64_t index);

  static constexpr std::uint32_t kSlotBytes = 128;
  enum Kind : std::uint32_t { kPrint = 0, kDebug = 1, kError = 2, kAssert = 3, kLog = 4 };

 private:
  static char* ClaimSlot();
  static int Send(char* slot, int length, Kind kind);
  static int SendPrint(Kind kind, const char* format, va_list arguments) __attribute__((format(printf, 2, 0)));
  template <Kind kind>
  static int Line(const char* format, va_list arguments) {
    return SendPrint(kind, format, arguments);
  }
  template <Kind kind>
  static int Message(const char* prefix, const char* source, std::uint64_t line, const char* format, va_list arguments);

  static CChannelManager* chanMan;
  static IOProcessorChannel* ch;
  static char* pool;
  static std::uint32_t index;  // bytes
  static std::uint32_t lastentry;
  static bool cached;
  static Outputs parked;
};
