#pragma once

#include <cstdint>

#include "camfirm/IspEngine/IspEngineRequest.h"
#include "camfirm/ffw64_rtxc/ffw/CFilter.h"
#include "camfirm/ffw64_rtxc/ffw/CPooledObjects.h"

// The task that starts committed jobs and reports their completion.
class CIspEngineExeLoop : public CFilter {
 public:
  CIspEngineExeLoop(const char* name, CObject* parent, int priority, std::uint32_t rows, std::uint32_t columns,
                    std::uint32_t depth)
      : CFilter(name, parent, priority, 1, 0, 0), rows_(rows), columns_(columns), itemCount_(rows * columns * depth) {}

  // Copies a job that lies in its bank. Returns kFailed when too many are waiting.
  virtual int SendHWRequest(const _sIspRequest& request) = 0;

 protected:
  CPooledLock lock_;  // for the pool of items
  const std::uint32_t rows_;
  const std::uint32_t columns_;
  const std::uint32_t itemCount_;
};
