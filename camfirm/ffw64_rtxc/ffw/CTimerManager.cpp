#include "camfirm/ffw64_rtxc/ffw/CTimerManager.h"

#include "camfirm/ffw64_rtxc/ffw/CISRManager.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

constinit CTimerManager* CTimerManager::rtosInstance = nullptr;

namespace {
constexpr std::uint32_t kNanosecondsPerSecond = 1'000'000'000;
}

CTimerManager::CTimerManager(const char* name, CObject* parent, std::uint32_t minPeriod, std::uint32_t maxPeriod,
                             int number, bool kernelTick)
    : CObject(name, parent), minPeriod_(minPeriod), maxPeriod_(maxPeriod), number_(number), kernelTick_(kernelTick) {
  handle_ = CISRManager::instance->Register(number, kernelTick ? ServiceRoutine : TimerIteration, this);
  if (kernelTick) rtosInstance = this;
}

// The hardware has been stopped by the derived class.
CTimerManager::~CTimerManager() {
  CISRManager::instance->Unregister(handle_);
  if (rtosInstance == this) rtosInstance = nullptr;
}

int CTimerManager::PeriodSet(std::uint32_t period) {
  if (started_ || !InRange(period)) return kFailed;
  period_ = period;
  HWReset();
  if (kernelTick_) rtxc_timer_ticks_per_second_set(kNanosecondsPerSecond / period);
  return 0;
}

int CTimerManager::Start(std::uint32_t period, std::int32_t iterations, Callback callback, void* argument) {
  if (kernelTick_ || started_ || iterations == 0 || !callback || !InRange(period)) return kFailed;
  period_ = period;
  HWReset();
  remaining_ = iterations;
  iterations_ = 0;
  callback_ = callback;
  argument_ = argument;
  return Start();
}

int CTimerManager::Start() {
  if (started_ || period_ == 0 || (!kernelTick_ && !callback_)) return kFailed;
  started_ = true;  // a short period may end before HWStart() returns
  CISRManager::instance->Unmask(number_);
  HWStart();
  return 0;
}

// The callback is kept, so that a timer can go on after a suspend.
int CTimerManager::Stop() {
  if (!started_) return 0;
  HWStop();
  CISRManager::instance->Mask(number_);
  total_ = 0;
  started_ = false;
  return 0;
}

int CTimerManager::ServiceRoutine(void* manager) {
  static_cast<CTimerManager*>(manager)->HWClearIRQ();
  KS_ISRtick();
  return 1;
}

int CTimerManager::TimerIteration(void* manager) {
  auto& timer = *static_cast<CTimerManager*>(manager);
  timer.HWClearIRQ();
  if (!timer.started_) return 1;
  if (timer.remaining_ > 0) --timer.remaining_;
  timer.callback_(++timer.iterations_, timer.argument_);  // which may stop the timer and start it anew
  if (timer.remaining_ != 0) return 1;
  timer.Stop();
  timer.callback_ = nullptr;
  return 1;
}

int CTimerManager::Info() const {
  CObject::Info();
  outputter_("  RTOS timer = %s\n", kernelTick_ ? "YES" : "NO");
  outputter_("  Interrupt line = %lu [handle = %lu]\n", static_cast<unsigned long>(number_),
             static_cast<unsigned long>(handle_));
  if (started_ && remaining_ > 0)
    outputter_("  started = YES [%ld to go]\n", static_cast<long>(remaining_));
  else
    outputter_("  started = %s\n", started_ ? "YES [indefinite]" : "NO");
  outputter_("  call-back = %p\n", reinterpret_cast<void*>(callback_));
  outputter_("  max period [ns] = %ld\n", static_cast<long>(maxPeriod_));
  outputter_("  min period [ns] = %ld\n", static_cast<long>(minPeriod_));
  outputter_("  cur period [ns] = %ld\n", static_cast<long>(period_));
  return 0;
}
