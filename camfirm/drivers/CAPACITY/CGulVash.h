#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

#include "camfirm/bases/CDeviceDriverPeripheral.h"
#include "camfirm/drivers/CAPACITY/ZemraMap.h"

enum eMeasureGVZCap : std::uint32_t {
  GVZ_CAP_MEASURE = 0,
  GVZ_CAP_START = 1,    // returns 0 at once
  GVZ_CAP_COLLECT = 2,  // the result of a measurement that was started before
};

// The chip in the projector module that measures the capacitance of its optics, which shows whether they are intact,
// and holds the module's identification. It can be powered and can measure only until it has been armed.
class CGulVash : public CDeviceDriverPeripheral {
 public:
  // Returns null if another chip answers, if the status cannot be read, or if the chip is in a faulty state.
  static CGulVash* IsAttached(CSMBusController* bus, const char* name, CObject* parent);

  CGulVash(const char* name, CObject* parent, CSMBusController* bus, std::uint32_t status);
  ~CGulVash() override;

  std::uint64_t SpecialFn(std::uint64_t command, std::uint64_t a, std::uint64_t b, std::uint64_t c) override;
  int Reset() override;
  int Standby(bool) override { return 0; }
  void PowerOn() override;
  void PowerOff() override;
  virtual std::uint32_t Status() const { return status_; }  // as the probe read it

  // Reads and decodes the map, unless one is held and `reread` is false. A failed read keeps what was held.
  void GetOTPMap(bool reread);
  // Replaces the start of the map with the host's copy.
  virtual void SetZemraParams(const std::uint8_t* bytes, std::size_t length);
  virtual const char* GetZemraSN(std::size_t* length);
  virtual std::uint8_t GetZemraBuild();
  // Prints the map and returns it.
  virtual const std::uint8_t* OTPDataGet(std::size_t* length);

  // Returns 0 if the chip cannot measure, or fails to.
  virtual std::uint32_t Capacitance(eMeasureGVZCap mode);
  // Both return degrees Celsius, or sNtcCalibration::kInvalid. The first corrects what a nominal thermistor would read.
  virtual float TemperatureCal(float nominalCelsius);
  virtual float TemperatureCal(int ohms);

 private:
  static std::optional<std::uint32_t> GetGulVashStatus(CSMBusController& bus);
  bool IsArmed() const;
  void Write(std::uint16_t reg, std::uint32_t value);
  bool ReadMap();
  void DecodeMap();
  bool IsMeasurementDone();
  bool Measure(eMeasureGVZCap mode);
  void PrintSerial(std::uint64_t first, std::uint64_t last) const;

  const std::uint32_t status_;
  std::uint32_t thresholds_[4] = {};
  sZemraMap map_;
  sZemraMap::Serial serial_ = {};  // empty until the map is decoded
  sNtcCalibration ntc_;
};
