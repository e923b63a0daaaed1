#pragma once

#include <cstdint>
#include <initializer_list>

#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"
#include "interproc/BackChannelRecord.h"

// Two buffers of trace records: one is filled while the other one, full or empty, is to be sent. For any task.
class CTraceBuffers {
 public:
  enum class eAdded { Kept, Switched, Dropped };  // Switched: kept, and the other buffer is full now

  CTraceBuffers();
  ~CTraceBuffers();
  CTraceBuffers(const CTraceBuffers&) = delete;
  CTraceBuffers& operator=(const CTraceBuffers&) = delete;

  eAdded Add(std::uint32_t kind, std::initializer_list<std::uint32_t> arguments);
  std::uint32_t Take(std::uint32_t buffer, sTraceRecord* records);  // moves them all, and tells how many
  bool Order(std::uint32_t buffer);  // false: somebody has already asked for the buffer to be taken
  std::uint32_t Filling() const { return filling_; }
  std::uint32_t Other() const { return filling_ ^ 1; }

 private:
  sTraceRecord records_[2][sTraceBlock::kRecords];
  std::uint32_t count_[2] = {};
  std::uint32_t filling_ = 0;
  bool ordered_[2] = {};
  ResourceId lock_;
};
