#pragma once

#include <cstdint>

struct sTofChannel;

// The frame sequences of a time-of-flight sensor.
struct IcTofState {
  static constexpr int kComplianceOff = -1;

  sTofChannel* channel = nullptr;  // Owned; null unless the sensor measures time of flight.
  bool sequencing = false;
  bool dnlActive = false;
  int complianceMode = kComplianceOff;
  std::uint32_t control = 0;  // Bit 0: the host has set the SPAD voltage.
};
