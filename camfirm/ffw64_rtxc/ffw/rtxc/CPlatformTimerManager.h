#pragma once

#include "camfirm/ffw64_rtxc/ffw/CTimerManager.h"

// One of the processor's two generic timers: interrupt 105 is the physical, 106 the virtual one. Counts are given in
// units of 256 of the timer's.
class CPlatformTimerManager : public CTimerManager {
 public:
  CPlatformTimerManager(const char* name, CObject* parent, std::uint32_t minPeriod, std::uint32_t maxPeriod, int number,
                        bool kernelTick);
  ~CPlatformTimerManager() override;
  using CObject::Info;
  int Info() const override;
  void HWReset() override;
  void HWStart() override;
  void HWStop() override;
  void HWClearIRQ() override;
  std::uint32_t CountInISRGet() override { return CountGet(); }
  std::uint32_t CountGet() override;
  std::uint64_t CountsToMs(std::uint64_t counts) override;

 private:
  void Reload();

  unsigned timer_;
  std::uint32_t reload_ = 1;
  std::uint32_t reload256_ = 0;
};
