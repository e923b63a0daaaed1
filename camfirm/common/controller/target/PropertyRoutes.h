#pragma once

#include <cstdint>

// Who receives a property that the controller passes on unchanged.
enum class ePropertyOwner {
  Unknown,
  Nobody,  // accepted, without effect
  Exposure,
  Focus,
  WhiteBalance,
  ToneMapping,
  LensShading,
  ToneCurve,
  Capture,
  Lens,
  CaptureAndLens,
  LensDriver,
  PhaseDetection,
  Motion,
  SensorTuning,
  FrameHistory,
  AlgoControl,
  VideoFlow,
  StillFlow,
};

// Many properties can only be written.
ePropertyOwner PropertyWriteOwner(std::uint32_t id);
ePropertyOwner PropertyReadOwner(std::uint32_t id);

constexpr std::uint32_t PropertyGroup(std::uint32_t id) { return id & 0xff00; }
// `count` bits of a property's value, from bit `first` on.
constexpr std::uint8_t PropertyField(std::uint32_t value, std::uint32_t first, std::uint32_t count) {
  return static_cast<std::uint8_t>(value >> first & ((1u << count) - 1));
}

inline constexpr std::uint16_t kPropertyGroupAlgoControl = 0x1400;
inline constexpr std::uint16_t kPropertyGroupVideoFlow = 0x2000;
inline constexpr std::uint16_t kPropertyGroupStillFlow = 0x2100;
inline constexpr std::uint32_t kPropertyPyramid = 0x1419;  // served by the controller
