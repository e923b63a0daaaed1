/*
 * Declares the common base for chips with a 10-bit focus DAC and the AD5840 driver built on it.
 * The base handles focus windows, frame reads and temperature; a driver supplies its reset, its
 * focus write and its position calculation. A driver's Reset has to run before the revision can
 * decide what the chip supports.
 */
#pragma once

#include "camfirm/drivers/FOCUS/CAutoFocusOis.h"

// What the three chips with a 10-bit focus DAC share.
class CAutoFocusOis10Bit : public CAutoFocusOis {
 public:
  void FocusLimitsSet(std::uint16_t min, std::uint16_t max) override;
  void FocusDACLimitingEnable(bool enable) override;
  void OisTriggerPositionRead() override;
  void OisGetRawSensorMeasurement(std::int16_t* x, std::int16_t* y, bool read, std::int16_t*, std::int16_t*) override;

 protected:
  static constexpr int kMidScale = 512;
  static constexpr std::uint16_t kAddress = 0x0E;
  static constexpr float kMilliamperesPerDac = 0.25f;

  // Degrees are (counts - zero) / countsPerDegree.
  struct TemperatureScale {
    double zero, countsPerDegree;
  };

  CAutoFocusOis10Bit(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address,
                     std::int16_t unboostedCode, TemperatureScale temperatureScale);

  // Makes the DAC value signed around mid-scale, two codes per step: 512 gives 0, 267 gives -490
  // and 792 gives 560.
  static int FocusCode(std::uint16_t dac) { return 2 * (dac - kMidScale); }
  virtual Focus::DacWindow LimitedWindow() const;
  void FrameTemperatureTake();
  void TemperatureRead(std::uint8_t reg, std::uint16_t* temperature);

  // The trigger asks it which frame length to request, and the read asks it whether to decode the
  // temperature, so both must use this one counter.
  Focus::SlowMeasurementCounter frames_;

 private:
  TemperatureScale temperatureScale_;
};

// The oldest chip. Its focus coil and its stabiliser share one current budget.
class CAutoFocusAD5840 final : public CAutoFocusOis10Bit {
 public:
  static CAutoFocusDevice* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                      const sCImageSensorInfo* info, std::uint64_t channel);
  CAutoFocusAD5840(const char* name, CObject* parent, CSMBusController* bus, std::uint64_t address);
  // Standby is called here because in a base destructor a virtual call would no longer reach this
  // class's overrides.
  ~CAutoFocusAD5840() override { Standby(true); }

  using CAutoFocusOis::Info;
  int Info() const override;
  std::uint32_t IDGet() const override { return 0x5840; }
  int Reset() override;
  int FocusEnable(bool enable, std::uint16_t parkDac) override { return COisDevice::FocusEnable(enable, parkDac); }

  void OisCalibrationDataSet(const sOisCalData* data) override;
  void OisTemperatureGet(std::uint16_t* temperature) override;
  void OisGetPosition(int* x, int* y, bool read) override;
  void OisPositionConstrained(int& x, int& y) override;
  void OisHardStopsGet(int* maxX, int* minX, int* maxY, int* minY, bool, std::uint8_t) override;

 private:
  int FocusWrite(std::uint16_t dac) override { return sendBiDirPosition(dac); }
  int sendBiDirPosition(std::uint16_t dac);
  bool OisIsSupported() const override { return revision_ >= 2; }
};
