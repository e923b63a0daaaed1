#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

// Writes every line into a ring of slots in the host's memory. The first slot holds the ring's two offsets; the oldest
// line makes room for the newest.
class CLoggerSharedBuffer : public CLogger {
 public:
  // Sizes in bytes. A buffer without room for its header and one line takes none.
  CLoggerSharedBuffer(SNPrintRoutine snprint, void* buffer, std::uint32_t totalSize, std::uint32_t slotSize);
  ~CLoggerSharedBuffer() override;

 private:
  static char* ClaimSlot();
  static int PrintSharedBuffer(const char* format, va_list arguments) __attribute__((format(printf, 1, 0)));
  static int MessageSharedBuffer(const char* prefix, const char* source, std::uint64_t line, const char* format,
                                 va_list arguments);
};
