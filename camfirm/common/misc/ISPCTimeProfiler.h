#pragma once

#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/ffw/CTimeProfiler.h"

// A profiler by the ISP's clock.
class ISPCTimeProfiler : public CTimeProfiler {
 public:
  ISPCTimeProfiler(const char* name, CObject* parent, int capacity)
      : CTimeProfiler(name, parent, capacity, IspTimeCodeGet, IspTimestampFrequency,
                      [](std::uint64_t ticks) -> std::uint64_t { return ClockToMicroSecondConvert(ticks); }) {}
};
