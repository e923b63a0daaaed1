#pragma once

#include <cstdint>
#include <optional>

#include "camfirm/bases/CDeviceDriverPeripheral.h"

// The projector module's temperature sensor. It sits on a bus of the always-on processor, so every transfer is a
// request through the motion input.
class CPukko : public CDeviceDriverPeripheral {
 public:
  static constexpr int kNoTemperature = -999;

  // Returns null only without the motion input. A sensor that does not answer yet is looked for again at every access.
  static CPukko* IsAttached(CSMBusController* bus, const char* name, CObject* parent);

  CPukko(const char* name, CObject* parent, CSMBusController* bus, bool detected);

  std::uint64_t SpecialFn(std::uint64_t command, std::uint64_t a, std::uint64_t b, std::uint64_t c) override;
  int Reset() override { return 0; }
  int Standby(bool) override { return 0; }

  // Returns the status register, or kFailed.
  virtual int Status();
  virtual std::uint32_t Capacitance() { return 0; }
  // Starts a conversion and returns whole degrees Celsius, or kNoTemperature. With `startOnly` it does not wait, and
  // the result is that of the conversion before.
  virtual int GetTemperature(bool startOnly);

 private:
  bool IsAccessible();
  bool Read(std::uint8_t reg, std::uint8_t* bytes, std::uint8_t count);
  std::optional<std::uint8_t> Read(std::uint8_t reg);
  bool Write(std::uint8_t reg, std::uint8_t value);
  bool StartConversion();
  int Celsius(std::uint8_t conversion) const;

  bool detected_;
  std::optional<std::uint8_t> offset_;  // the code at 30 degrees
  std::uint64_t conversionStart_ = 0;   // a time code
};
