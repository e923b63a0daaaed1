#pragma once

#include "camfirm/ffw64_rtxc/ffw/CFilter.h"
#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"

// Runs a function in a task of its own while the caller does something else. Whoever submits a job waits for it before
// the next one, and a job does neither on its own runner.
class CParallelTaskProc : public CFilter {
 public:
  using Function = void (*)(std::uint64_t first, std::uint64_t second);

  CParallelTaskProc(const char* name, CObject* parent, int priority);
  ~CParallelTaskProc() override;

  int Submit(Function function, std::uint64_t first, std::uint64_t second);  // 0: it will run
  int Wait();                                                                // until the job is done, if there is one

  int CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) override;

 private:
  enum eCmd : std::int32_t { kJob, kWait };

  ResourceId lock_;
  sCIOObjectCmd job_;
  bool pending_ = false;  // the record is in use
};
