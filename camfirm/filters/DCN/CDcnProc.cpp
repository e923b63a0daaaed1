#include "camfirm/filters/DCN/CDcnProc.h"

#include <utility>

#include "camfirm/common/Debug/CDebugUtility.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/ffw/CPooledObjects.h"
#include "camfirm/ffw64_rtxc/ffw/CTimerPool.h"
#include "camfirm/ffw64_rtxc/ffw/TriggerSemaphore.h"

namespace {

constexpr std::uint64_t kStackBytes = 4096;
constexpr Ticks kAnswerTicks = 1000, kLostTicks = 3000, kCheckTicks = 250;
constexpr std::uint64_t kTimeCodePerTick = 6000;

}  // namespace

CDetectionFilter::CDetectionFilter(const char* name, CObject* parent, int priority, std::uint32_t identifier,
                                   std::uint64_t channels, std::uint64_t inputs, std::uint64_t outputs,
                                   std::uint64_t pools)
    : CMultiFilter(name, parent, priority, channels, channels, 1, 1, inputs, outputs, pools), identifier_(identifier) {}

CDetectionFilter::~CDetectionFilter() {
  if (!timer_) return;
  KS_stop_timer(timer_);
  CTimerPool::instance->Return(timer_);
}

void CDetectionFilter::TaskSpawn() {
  timer_ = CTimerPool::instance->Acquire();
  timerExpired_ = TriggerAcquire();
  Spawn(kStackBytes, 1, &timerExpired_, true);
}

void CDetectionFilter::AnswerExpect() {
  if (std::exchange(expectsAnswer_, true) || !timer_) return;
  KS_start_timer(timer_, kCheckTicks, 0, timerExpired_);
}

bool CDetectionFilter::IsOverdue(std::uint64_t callTime) {
  return IspTimeCodeGet() - callTime >= kAnswerTicks * kTimeCodePerTick;
}

bool CDetectionFilter::Reclaim(std::uint64_t callTime) {
  constexpr std::uint64_t kLost = kLostTicks * kTimeCodePerTick;
  const std::uint64_t now = IspTimeCodeGet();
  if (now - callTime < kLost) return false;
  if (answeredAt_ > callTime) return true;
  if (now - retriedAt_ < kLost) return false;
  retriedAt_ = now;
  return true;
}

int CDetectionFilter::SignalProcessor(SemaphoreId) {
  expectsAnswer_ = false;
  if (OverdueComplete()) AnswerExpect();
  return 0;
}

void CDetectionFilter::DbgLevelsSet(int level) {
  DbgLevelSet(level);
  if (CDebugUtility::instance) CDebugUtility::instance->DbgLevelSet(level);
}
