#pragma once

#include <cstdint>

// What the host may tune.
struct TarvekSettings {
  enum PathChoice : std::uint8_t { kBudget = 0, kAdaptive = 1, kFixed = 2, kFirstPaths = 3, kHostBlock = 4 };

  enum Option80 : std::uint8_t {
    kTakeOutCrosstalk = 1 << 0,         // of the module itself, from the distance
    kTakeOutDistantCrosstalk = 1 << 1,  // likewise, where it seems to come from a distance of its own
    kFilteredDistance = 1 << 4,         // the host gets the detector's distance instead of the last scan's
  };

  std::uint8_t ecoAllowed = 1;
  std::uint8_t channelMode = kAdaptive;  // a PathChoice
  std::uint8_t channelParameter = 0;     // the paths, or the budget for them
  std::uint16_t rateFull = 0;            // 0: the channel's own
  std::uint16_t rateEco = 13;
  std::uint8_t channel = 3;
  std::uint8_t gainSearchEnabled = 1;
  std::uint8_t chirpMode = 0;
  std::uint8_t calibrationEnabled = 1;
  std::uint8_t trimEnabled = 1;
  std::uint8_t overrideByte = 0;
  std::uint8_t overrideEnable = 0;
  std::uint8_t reportMask = 1;
  std::uint8_t alwaysReport = 0;
  std::uint8_t statusWordMode = 0;
  std::uint8_t gainCompensation = 1;
  std::uint8_t suppressInFastMode = 0;
  std::uint8_t option80 = kTakeOutDistantCrosstalk | kFilteredDistance;
  std::uint8_t detectorOption = 1;  // 0: the baseline isn't tracked
  std::uint8_t rawRegister = 0;
  std::uint8_t rawLength = 1;
  std::uint16_t stateOverride = 0;  // with a low byte, the high one is the state
};
