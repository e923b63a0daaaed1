#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "camfirm/common/misc/TextUtil.h"

// The coefficients of a thermistor in the Steinhart-Hart equation, 1 / T = a + b ln R + c (ln R)^3.
struct sNtcCalibration {
  static constexpr float kInvalid = -1000;

  // Returns kInvalid if the equation gives no temperature, as with the coefficients of an empty memory.
  float Celsius(int ohms) const;

  float a = 0;
  float b = 0;
  float c = 0;
};

// The one-time-programmable memory that identifies the flood illuminator. Its layout changed with version 5.
struct sZemraMap {
  static constexpr std::size_t kBytes = 216;
  static constexpr std::uint8_t kFirstCompactVersion = 5;
  using Serial = std::array<char, kSerialTextSize>;

  std::uint8_t Version() const { return bytes[0]; }
  bool IsCompact() const { return Version() >= kFirstCompactVersion; }
  bool IsEmpty() const { return bytes == decltype(bytes){}; }
  std::size_t UsedBytes() const;
  std::uint8_t Build() const;
  Serial SerialNumber() const;
  sNtcCalibration Ntc() const;
  void Print(bool logsWarnings) const;

  std::array<std::uint8_t, kBytes> bytes = {};
};
