#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "standins/hostrt/MediaTime.h"
#include "standins/hostrt/Value.h"

// What the camera firmware reports about one frame of the face module's infrared camera. The numbers keep the kinds
// that the frame's metadata gives them.
struct MkzTolvinFrameDescription {
  std::uint64_t monotonicCount = 0;
  hostrt::MediaTime presentationTime;
  hostrt::Value creationDate = hostrt::Value::date(std::chrono::system_clock::now());
  hostrt::Value projectorMode = 0;
  hostrt::Value infraredLightSource = 0;
  hostrt::Value projectorIndex = 0;
  hostrt::Value projectorPowerLow = 0;
  hostrt::Value projectorPowerHigh = 0;
  hostrt::Value projectorPowerFlood = 0;
  hostrt::Value projectorProbeMode = 0;
  hostrt::Value projectorPowerProbeA = 0;
  hostrt::Value projectorPowerProbeB = 0;
  hostrt::Value projectorPulseWidth = 0;
  hostrt::Value floodActiveTemperature;  // none if the firmware gives none
  hostrt::Value NTCTemperatureIdle = 0;
  hostrt::Value NTCTemperatureStandby = 0;
  hostrt::Value NTCTemperatureActive = 0;
  hostrt::Value DIETemperatureIdle = 0;
  hostrt::Value DIETemperatureStandby = 0;
  hostrt::Value DIETemperatureActive = 0;
  hostrt::Value hardwareEvents = 0;  // 16 flags

  // None if the metadata lacks one of its numbers.
  static std::optional<MkzTolvinFrameDescription> descriptionWithMonotonicCount(
      std::uint64_t monotonicCount, const hostrt::MediaTime& presentationTime, const hostrt::Value& metadata);

  bool isIlluminated() const;
  bool safetyDisabledProjection() const;

  std::string description() const;
  static std::string csvHeader();
  std::string csvRepresentation() const;
};
