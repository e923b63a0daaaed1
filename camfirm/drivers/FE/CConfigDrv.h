#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

// The ISP's top-level block, reached through the one driver of this chip generation.
class CConfigDrv : public CObject {
 public:
  // Created on first use, under the root object when no parent is given.
  static CConfigDrv* Instance(CObject* parent = nullptr);

  CConfigDrv(const char* name, CObject* parent) : CObject(name, parent) {}
  ~CConfigDrv() override;

  virtual int Reset() = 0;
  virtual void TimerConfig(bool enable, std::uint8_t mode) = 0;
  virtual void TimeCodeGet(std::uint32_t* low, std::uint32_t* high) = 0;
  virtual std::uint64_t IspTimestampFrequency() = 0;  // of the time code, in Hz
  virtual void IspClockOff() = 0;
  virtual std::uint32_t ClockToMicroSecondConvert(std::uint32_t ticks) = 0;  // all ones when it doesn't fit
  virtual std::uint64_t IspTimerFrequency() = 0;
  virtual std::uint64_t IspSMBFrequency() { return 24'000'000; }
  virtual void SensorClockEnable(std::uint64_t, bool, std::uint32_t) {}  // UNBUILT: the sensor clocks
  // What the face detector of a channel reads, and how.
  virtual int BEIFConfig(std::uint64_t channel, std::uint32_t chromaAlignment, std::uint32_t pixelFormat, int option,
                         std::uint32_t input) = 0;

  static CConfigDrv* instance;
};

// Makes the generation's driver.
CConfigDrv* CConfigDrvTqxInit(CObject* parent);
