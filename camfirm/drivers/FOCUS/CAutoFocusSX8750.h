#pragma once

#include "camfirm/drivers/FOCUS/CAutoFocusSimple.h"

// The SX8750, whose codes run from 320 to 620. With focus disabled it holds the actuator at a park code.
class CAutoFocusSX8750 : public CAutoFocusSimple {
 public:
  static CAutoFocusDevice* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                      const sCImageSensorInfo* info, std::uint64_t channel);
  CAutoFocusSX8750(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address);
  ~CAutoFocusSX8750() override { Standby(true); }

  int Reset() override;
  int FocusEnable(bool enable, std::uint16_t parkDac) override;
  void SoftwareSlewRateControlConfigGet(CAutoFocusSoftwareSlewRateConfigGet* config,
                                        bool towardsInfinity) const override;
  int InfinityToStandby(std::uint32_t* delay) override;
  int StandbyToInfinity(std::uint32_t* delay) override;

 private:
  static constexpr std::uint16_t kRestDac = 320;

  void Move(std::uint16_t position, std::uint16_t fraction) override;
  void Park() override;
  void CodeWrite(std::uint16_t dac);
  void TargetSet(std::uint16_t dac);

  std::uint16_t targetDac_ = kRestDac;
  bool enabled_ = true;
  std::uint16_t parkDac_ = kRestDac;
  bool stepsOncePerFrame_ = false;
};
