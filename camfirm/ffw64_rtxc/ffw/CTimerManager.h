#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

// A hardware timer: the kernel's tick, or a periodic one with a callback in interrupt context.
class CTimerManager : public CObject {
 public:
  using Callback = void (*)(std::uint64_t iteration, void* argument);
  static constexpr std::int32_t kIndefinitely = -1;

  CTimerManager(const char* name, CObject* parent, std::uint32_t minPeriod, std::uint32_t maxPeriod, int number,
                bool kernelTick);
  ~CTimerManager() override;
  using CObject::Info;
  int Info() const override;
  virtual void HWReset() = 0;
  virtual void HWStart() = 0;
  virtual void HWStop() = 0;
  virtual void HWClearIRQ() = 0;
  virtual std::uint32_t CountInISRGet() = 0;
  virtual std::uint32_t CountGet() = 0;
  virtual std::uint64_t CountsToMs(std::uint64_t counts) = 0;

  // Each answers 0, or all ones when refused. Periods are in nanoseconds.
  int PeriodSet(std::uint32_t period);
  int Start(std::uint32_t period, std::int32_t iterations, Callback callback, void* argument);
  int Start();  // the kernel's tick, or goes on after Stop()
  int Stop();
  bool IsStarted() const { return started_; }

  static CTimerManager* rtosInstance;

 private:
  static int ServiceRoutine(void* manager);
  static int TimerIteration(void* manager);
  bool InRange(std::uint32_t period) const { return period >= minPeriod_ && period <= maxPeriod_; }

 protected:
  std::uint32_t minPeriod_;
  std::uint32_t maxPeriod_;
  std::uint32_t period_ = 0;
  int number_;
  int handle_ = 0;
  std::int32_t remaining_ = 0;
  std::uint64_t iterations_ = 0;
  Callback callback_ = nullptr;
  void* argument_ = nullptr;
  std::uint64_t total_ = 0;
  bool started_ = false;
  bool kernelTick_;
};
