#pragma once

#include "sensfirm/Vnx/compass/ChargerCompensation.h"
#include "sensfirm/Vnx/compass/Compass.h"
#include "sensfirm/Vnx/compass/HostCompensation.h"
#include "sensfirm/Vnx/compass/PolarCompensation.h"

// What the drivers of all compass chips have in common: registers, and what is done to a field before the calibration.
class ChipCompass : public Compass {
 public:
  virtual VnxStatus readRegister8(std::uint32_t address, std::uint8_t* value) {
    return readRegister(address, value, 1);
  }
  virtual VnxStatus writeRegister8(std::uint32_t address, std::uint8_t value) {
    return writeRegister(address, &value, 1);
  }
  virtual void readStream() {}  // takes the samples that have come
  virtual void restartStreaming() {}

  AxisVector adjustSample(const AxisVector& field) override;
  std::int32_t ditherAmplitude(std::uint32_t level) override;
  VnxStatus readTestData(std::uint32_t* interval) override;
  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) override;
  VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) override;

 protected:
  struct Chip {
    const char* part;
    const char* source;  // of log entries
    std::uint8_t controlRegister;
    std::uint8_t rateBits;  // of the control register
    std::uint8_t crossAxisRegister;
    bool hasChargerTable;
    PairTable rates;
  };
  static constexpr float kFineResolution = 0.075f;  // microtesla for each count
  static constexpr float kCoarseResolution = 0.15f;

  explicit ChipCompass(const Chip& chip);

  VnxStatus finishProbe(VnxStatus status, bool isKnown, std::uint8_t identity);  // logs the outcome
  void addCompensation(Compensation* compensation);
  VnxStatus readCrossAxis();
  void nameChip(std::uint8_t identity);
  VnxStatus read(std::uint8_t address, std::uint8_t* value, int line);  // logs failures, as write does
  VnxStatus write(std::uint8_t address, std::uint8_t value, int line);
  VnxStatus writeControl(std::uint8_t value, int line);  // keeps the value when it arrived

  void compensate(FieldVector& field) const;
  // `measured` is the field before anything was done to it.
  void publishField(std::uint64_t time, std::uint32_t temperature, const FieldVector& measured,
                    const AxisVector& values);

  std::uint8_t control_ = 0;  // as the register is
  float resolution_ = kCoarseResolution;

 private:
  const Chip chip_;
  std::array<FieldVector, 3> crossAxis_{{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}};  // rows
  ChargerCompensation charger_;
  PolarCompensation polar_;
  HostCompensation host_;
};
