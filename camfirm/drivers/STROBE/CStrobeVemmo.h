#pragma once

#include <cstdint>

#include "camfirm/bases/CStrobeDriver.h"

class CGPIODriver;

// A light that one of the ISP's GPIO lines switches. It has no current control, colour mixing or fault reporting.
class CStrobeVemmo : public CStrobeDriver {
 public:
  // Returns null on a board without such a light. The bus is never used.
  static CStrobeDriver* IsAttached(CSMBusController* bus, const char* name, CObject* parent, std::uint64_t channel);
  CStrobeVemmo(const char* name, CObject* parent, CSMBusController* bus);

  std::uint32_t IDGet() const override { return 0xFFC0; }
  int Reset() override;
  int Standby(bool) override { return Reset(); }
  void PowerOff() override { Switch(false); }
  void SetStrobe(std::uint32_t) override { Switch(true); }
  void DurationGet(std::uint32_t* maxMilliseconds, std::uint32_t* minMilliseconds) const override;
  void SetLEDType(eFlashLEDType type, std::uint16_t) override { ledType_ = type; }
  eFlashLEDType GetLEDType() const override { return ledType_; }

  void SetCCT(std::uint16_t cct, std::uint32_t blend) override;
  std::uint32_t gStrLookup(std::uint32_t, std::uint32_t) override;
  void LEDConvertStrobeRegisterToCurrents(std::uint32_t, std::uint32_t* total, std::uint32_t* cool) const override;
  void GetWhitePointProjector(std::uint32_t, float* intensity, float* warmShare, eFlashLEDType* type,
                              sPerModuleLEDCalibData* calibration) const override;

 protected:
  CGPIODriver* gpio_;  // null: the firmware does not switch the light

 private:
  void Switch(bool on);

  std::uint16_t currentCct_ = 5500;
};

// The screen as a flash. The host lights it, except on the one board where a GPIO line does.
class CStrobeDisplay : public CStrobeVemmo {
 public:
  static CStrobeDriver* IsAttached(CSMBusController* bus, const char* name, CObject* parent, std::uint64_t channel);
  CStrobeDisplay(const char* name, CObject* parent, CSMBusController* bus);

  std::uint32_t IDGet() const override { return 0xD5FA; }
  void DurationGet(std::uint32_t* maxMilliseconds, std::uint32_t* minMilliseconds) const override;
  std::uint32_t gStrLookup(std::uint32_t, std::uint32_t) override;
};
