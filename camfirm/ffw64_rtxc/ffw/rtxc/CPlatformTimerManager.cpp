/*
 * Makes a periodic timer from one that counts down once. HWReset turns the period into a reload
 * value, HWStart sets the timer going, and HWClearIRQ loads it again on each interrupt and adds
 * the period to total_. CountGet adds what has passed since the last load.
 */
#include "camfirm/ffw64_rtxc/ffw/rtxc/CPlatformTimerManager.h"

#include <algorithm>

#include "camfirm/ffw64_rtxc/board/Processor.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/InterruptRegisters.h"
#include "hardware/GenericTimer.h"
#include "hardware/Hw.h"

using namespace InterruptRegisters;

namespace {

constexpr std::uint32_t kControlField = 0x3e;
constexpr std::uint32_t kControlOn = 0xe;
constexpr std::uint64_t kNanosecondsPerSecond = 1'000'000'000;
constexpr std::uint64_t kCountsPerUnit = 256;

}  // namespace

// timer_ is 0 for interrupt 105 and 1 for another, and picks the registers everywhere below.
CPlatformTimerManager::CPlatformTimerManager(const char* name, CObject* parent, std::uint32_t minPeriod,
                                             std::uint32_t maxPeriod, int number, bool kernelTick)
    : CTimerManager(name, parent, minPeriod, maxPeriod, number, kernelTick), timer_(number != kPhysicalTimerNumber) {
  HWReset();
}

CPlatformTimerManager::~CPlatformTimerManager() { Stop(); }

void CPlatformTimerManager::HWReset() {
  HWStop();
  // period_ is in nanoseconds. A period shorter than one count still gets 1.
  reload_ = std::max<std::uint32_t>(1, GenericTimer::kHz * period_ / kNanosecondsPerSecond);
  // Rounded to the nearest unit: 1000 counts make 4, not 3.
  reload256_ = (reload_ + kCountsPerUnit / 2) / kCountsPerUnit;
  Reload();
  total_ = 0;
}

void CPlatformTimerManager::HWStart() {
  CInterruptLock lock;
  HWStop();
  const std::uint64_t control = kTimerControl + 4 * timer_;
  HwWrite32(control, (HwRead32(control) & ~kControlField) | kControlOn);
  Reload();
  HwWrite32(GenericTimer::Control(timer_), GenericTimer::kEnable);
}

void CPlatformTimerManager::HWStop() { HwWrite32(GenericTimer::Control(timer_), 0); }

void CPlatformTimerManager::HWClearIRQ() {
  CInterruptLock lock;
  // Under the lock with the reload, so that CountGet can't see one without the other.
  total_ += reload256_;
  Reload();
}

void CPlatformTimerManager::Reload() {
  // The new value ends the timer's condition. Acknowledged before that, the interrupt would come
  // again at once.
  HwWrite32(GenericTimer::Value(timer_), reload_);
  HwWrite32(kTimerAcknowledge + 4 * timer_, kTimerBit);
}

std::uint32_t CPlatformTimerManager::CountGet() {
  if (!started_) return 0;
  CInterruptLock lock;
  // The value goes below zero when time is up, and the unsigned difference goes on growing: 1000
  // loaded and -24 read make 1024, or 4 units.
  const std::uint32_t elapsed = reload_ - HwRead32(GenericTimer::Value(timer_));
  return static_cast<std::uint32_t>(total_ + elapsed / kCountsPerUnit);
}

std::uint64_t CPlatformTimerManager::CountsToMs(std::uint64_t counts) {
  return counts * kCountsPerUnit * 1000 / GenericTimer::kHz;
}

int CPlatformTimerManager::Info() const {
  CTimerManager::Info();
  outputter_("  Base address = %p\n", reinterpret_cast<void*>(kController + 4 * timer_));
  outputter_("  Reload mechanism = %s\n", "Manual");
  return 0;
}
