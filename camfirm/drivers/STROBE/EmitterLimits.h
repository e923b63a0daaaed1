#pragma once

// The temperatures, in °C, between which the projector and the laser may emit. A value below absolute zero stands for a
// missing reading, which passes none of the tests.
namespace strobe {

inline constexpr float kAbsoluteZero = -273;

constexpr bool IsOverheated(float celsius) { return celsius >= 70; }
constexpr bool HasCooledDown(float celsius) { return celsius > kAbsoluteZero && celsius < 60; }
constexpr bool IsTooCold(float celsius) { return celsius >= kAbsoluteZero && celsius <= -10; }

}  // namespace strobe
