#pragma once

#include "camfirm/drivers/FOCUS/CAutoFocusGravityWindow.h"

// The ROHM64290, which is found only as one of its modules' variants. After gravity has pushed the lens out of the way
// it returns to the code last commanded.
class CAutoFocusROHM64290 : public CAutoFocusGravityWindow {
 public:
  CAutoFocusROHM64290(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address);
  ~CAutoFocusROHM64290() override { Standby(true); }

  int FocusISRCEnableSet(bool on) override;  // only recorded
  int StandbyToInfinity(std::uint32_t* delay) override;
  void MoveToDac(std::uint16_t dac) override;

 private:
  void Park() override;
  void Wake() override;
  std::uint16_t GravityBaseDac() const override { return commandedDac_; }
  void ChipInfo() const override;

  bool enableISRC_ = false;
  std::uint32_t modeSelect_ = 0;
};

class CAutoFocusROHM64290IMX149 : public CAutoFocusROHM64290 {
 public:
  static CAutoFocusDevice* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                      const sCImageSensorInfo* info, std::uint64_t channel);
  CAutoFocusROHM64290IMX149(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address);
};

class CAutoFocusROHM64290OV5690 : public CAutoFocusROHM64290 {
 public:
  static CAutoFocusDevice* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                      const sCImageSensorInfo* info, std::uint64_t channel);
  CAutoFocusROHM64290OV5690(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address);
};
