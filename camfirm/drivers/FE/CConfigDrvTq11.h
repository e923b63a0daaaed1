#pragma once

#include "camfirm/drivers/FE/CConfigDrv.h"

class CConfigDrvTq11 : public CConfigDrv {
 public:
  CConfigDrvTq11(const char* name, CObject* parent, std::uint64_t registers);

  int Reset() override;
  void TimerConfig(bool enable, std::uint8_t mode) override;
  void TimeCodeGet(std::uint32_t* low, std::uint32_t* high) override;
  std::uint64_t IspTimestampFrequency() override;
  void IspClockOff() override;
  std::uint32_t ClockToMicroSecondConvert(std::uint32_t ticks) override;
  std::uint64_t IspTimerFrequency() override;
  int BEIFConfig(std::uint64_t channel, std::uint32_t chromaAlignment, std::uint32_t pixelFormat, int option,
                 std::uint32_t input) override;

 private:
  std::uint32_t TimerMode() const;

  const std::uint64_t registers_;
};
