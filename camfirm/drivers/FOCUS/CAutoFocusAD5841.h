#pragma once

#include "camfirm/drivers/FOCUS/CAutoFocusAD5840.h"

// The AD5841, and the base of the AD5842, which drives its coils in the same way.
class CAutoFocusAD5841 : public CAutoFocusOis10Bit {
 public:
  static CAutoFocusDevice* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                      const sCImageSensorInfo* info, std::uint64_t channel);
  CAutoFocusAD5841(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address);
  ~CAutoFocusAD5841() override { Standby(true); }

  using CAutoFocusOis::Info;
  int Info() const override;
  std::uint32_t IDGet() const override { return 0x5841; }
  int Reset() override;
  int FocusARCControlSet(std::uint32_t value) override;  // takes effect at the next reset
  void SoftwareSlewRateControlConfigGet(CAutoFocusSoftwareSlewRateConfigGet* config,
                                        bool towardsInfinity) const override;

  void OisCalibrationDataSet(const sOisCalData* data) override;
  void OisTemperatureGet(std::uint16_t* temperature) override;
  void OisGetPosition(int* x, int* y, bool read) override;
  void OisHardStopsGet(int* maxX, int* minX, int* maxY, int* minY, bool video, std::uint8_t unclamped) override;

 protected:
  // For a subclass, which resets the chip itself.
  CAutoFocusAD5841(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address,
                   std::int16_t unboostedCode);

  int FocusWrite(std::uint16_t dac) override;
  // Older calibrations give the drive gains for another full scale, of which `oldDriveScale` is this chip's share.
  void OisCalibrationTake(const sOisCalData& data, double oldDriveScale);
  void RingingChoose(unsigned actuator, std::uint16_t first, std::uint16_t second, const char* logSource);
  void OisCalibrationPrint(const Focus::Dump& dump) const;

  std::uint16_t ringing_ = 0x0274;
  // Of the old position calculation.
  float hallGain_[2] = {43.55187f, 43.55187f};
  float countsPerCode_[2] = {0.00095451f, 0.00096134f};

 private:
  bool UsesNewCalculation() const { return oisCal_.calFlags & sOisCalData::PRESENT; }
  void OldCoefficientsDerive(double driveScale);
};
