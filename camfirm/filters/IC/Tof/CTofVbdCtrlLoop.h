#pragma once

#include <cstdint>

#include "camfirm/bases/TofRecords.h"

// Makes the supply of the sensor's avalanche diodes (VSPAD) follow their breakdown voltage (VBD), which rises with the
// temperature. The mean of the last 30 readings goes into one of two calibrated quadratics. Voltages are in volts.
class CTofVbdCtrlLoop {
 public:
  static constexpr std::uint32_t kManual = 1u << 0;  // In the control word: the host has set the supply.

  static float Celsius(std::uint8_t code);

  void Load(const sTofCalData& calibration);  // The readings so far stay.
  int SetVSet(std::uint32_t code);
  int SetVSPAD(float volts);  // Takes the converter's nearest step, from -17.074 down to -24.574.
  // Returns 1, and does nothing, before the first Load. `raw` is only printed.
  int ProcessNewFrameTemp(std::uint32_t raw, std::uint32_t, std::uint8_t temperatureCode, std::uint32_t controlWord);
  float VSPAD() const { return vspad_; }

 private:
  static constexpr std::uint32_t kReadings = 30;

  void ConverterSet(std::uint32_t code);
  void SupplySet(float volts);

  float converterOutput_ = 0;
  float vspad_ = 0;
  float vset_ = 0;
  bool vsetValid_ = false;
  bool initialised_ = false;
  float upper_[3] = {};  // Coefficients, the constant first, for temperatures above the threshold.
  float lower_[3] = {};
  float threshold_ = 0;  // Degrees Celsius, like the readings.
  float readings_[kReadings] = {};
  std::uint32_t next_ = 0;
  std::uint32_t count_ = 0;
};
