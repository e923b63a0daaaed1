#pragma once

#include <cstdint>

#include "camfirm/bases/ProjectorMode.h"

// The projector's standard modes, and the conversion of currents into the chip's codes.
namespace drelt {

enum eTemplate {
  MODE_DARK,
  MODE_SPARSE,
  MODE_SPARSE_LOW,
  MODE_DENSE,
  MODE_DENSE_LOW,
  MODE_FLOOD,
  MODE_THROTTLED,
  kTemplates
};
extern const ProjectorMode kModeTemplates[kTemplates];

// The chip's outputs, in the order of their registers. The first two drive the dots, and the third the flood.
enum eOutput : std::uint8_t { IOUT0, IOUT1, IOUT2, IOUT3, IOUT4, kOutputs, kMainOutputs = IOUT3 };

constexpr std::uint32_t Milliamps(const ProjectorMode& mode, std::uint32_t output) {
  return mode.groups[ProjectorMode::GroupOf(output)].current & 0xFFFF;
}

inline constexpr std::uint32_t kMaxDotMicroamps = 2'514'300;

// The nearest code of an output. A current beyond its range gives the largest.
std::uint8_t CurrentCode(std::uint32_t microamps, std::uint32_t output);
// The current in mA that a limit in the calibration memory stands for.
std::uint32_t MaxMilliamps(std::uint8_t code, std::uint32_t output);

// How many pulses may still be fired at something that is too close. The frame rate is 8.8.
std::uint32_t PulseLimit(const std::uint32_t (&microamps)[kOutputs], std::uint32_t widthUs, std::uint32_t frameRate,
                         bool kostel);

}  // namespace drelt
