#pragma once

#include "camfirm/drivers/FOCUS/CAutoFocusSimple.h"

// An actuator without a position register. Every move discharges it fully and charges it for a time that grows with the
// position. Its DAC codes are only bookkeeping.
class CAutoFocusSTAMFI : public CAutoFocusSimple {
 public:
  static CAutoFocusDevice* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                      const sCImageSensorInfo* info, std::uint64_t channel);
  CAutoFocusSTAMFI(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address);
  ~CAutoFocusSTAMFI() override { Standby(true); }

  int Reset() override;  // takes about 300 ms
  int FocusEnable(bool enable, std::uint16_t parkDac) override;
  void SoftwareSlewRateControlConfigGet(CAutoFocusSoftwareSlewRateConfigGet* config,
                                        bool towardsInfinity) const override;
  int InfinityToStandby(std::uint32_t* delay) override;
  int StandbyToInfinity(std::uint32_t* delay) override;

  // Both wait for the pulse's end, and return the result of the last status read.
  int Discharge(std::uint32_t microamps, std::uint32_t microseconds) { return Pulse(false, microamps, microseconds); }
  int Charge(std::uint32_t microamps, std::uint32_t microseconds) { return Pulse(true, microamps, microseconds); }

 private:
  void Move(std::uint16_t position, std::uint16_t fraction) override;
  void Park() override;
  int Pulse(bool charge, std::uint32_t microamps, std::uint32_t microseconds);
  int StatusRead();

  std::uint16_t targetDac_ = 0;
  bool enabled_ = true;
  std::uint16_t parkDac_ = 0;
};
