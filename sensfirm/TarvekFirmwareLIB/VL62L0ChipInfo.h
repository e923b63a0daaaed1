#pragma once

#include <array>
#include <cstdint>

// What the chip's fuses say of it.
struct VL62L0ChipInfo {
  static constexpr std::uint32_t kChannels = 4;
  static constexpr std::uint32_t kSerialNumberLength = 17;
  using Cells = std::array<std::uint8_t, 18>;  // a bit for each
  using Fuses = std::array<std::uint8_t, 120>;
  using ChannelBytes = std::array<std::uint8_t, kChannels>;

  static VL62L0ChipInfo from(const Fuses& fuses);

  std::uint8_t revision() const { return revisionControl[2]; }

  float scale;               // offset of the distance while the chip isn't calibrated
  Cells blockA;              // for register 54
  std::uint8_t usualGain;    // above the lowest
  std::uint8_t minimumGain;  // code
  ChannelBytes revisionControl;
  ChannelBytes trims;                        // the oscillator's codes
  ChannelBytes deviations;                   // of the trimmed oscillator, in 1/10,000
  std::array<float, kChannels> frequencies;  // MHz
  std::array<std::uint32_t, kChannels> rates;
  std::uint8_t cellCount;
  Cells cells;  // that are in use
  std::uint8_t code118;
  std::uint8_t packed96;
  std::uint8_t packed92;
  std::array<char, kSerialNumberLength> serialNumber;
};
