#include "camfirm/common/util/CParallelTaskProc.h"

#include <cstring>

#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"

namespace {

constexpr std::uint64_t kStack = 1024;

struct Job {
  std::uint64_t one;
  CParallelTaskProc::Function function;
  std::uint64_t first;
  std::uint64_t second;
};

}  // namespace

CParallelTaskProc::CParallelTaskProc(const char* name, CObject* parent, int priority)
    : CFilter(name, parent, priority, 1, 0, 0), lock_(CResourcePool::instance->ObjectAcquire()) {
  KS_defres(lock_, 1);
  Spawn(kStack, 0, nullptr, true);
}

CParallelTaskProc::~CParallelTaskProc() {
  Wait();
  CResourcePool::instance->Return(lock_);
}

int CParallelTaskProc::Submit(Function function, std::uint64_t first, std::uint64_t second) {
  CResourceLock lock(lock_);
  if (pending_) return kFailed;
  job_.word = MsgWord(sizeof job_.code + sizeof(Job), commandsIssued_++, eMsgClass::Command);
  job_.code = kJob;
  job_.Set(0, Job{1, function, first, second});
  const int result = Cmd(&job_, 0);
  pending_ = result == 0;
  return result;
}

int CParallelTaskProc::Wait() {
  CResourceLock lock(lock_);
  sCIOObjectCmd command;
  command.word = MsgWord(sizeof command.code + sizeof(std::uint64_t), commandsIssued_++, eMsgClass::Command);
  command.code = kWait;
  command.Set<std::uint64_t>(0, 1);
  const int result = Cmd(&command, kForEver);
  pending_ = false;
  return result;
}

int CParallelTaskProc::CmdProcessor(std::int32_t code, std::uint64_t, std::uint64_t, void* data) {
  if (code != kJob) return 0;
  Job job;
  std::memcpy(&job, data, sizeof job);
  TracePoint(KTRACE_EVENT_PARALLELTASK_JOB_STARTED);
  job.function(job.first, job.second);
  TracePoint(KTRACE_EVENT_PARALLELTASK_JOB_DONE);
  return 0;
}
