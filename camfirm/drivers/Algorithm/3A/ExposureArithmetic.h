#pragma once

#include <cstdint>

#include "camfirm/bases/sAEMetaData.h"
#include "camfirm/common/math/Arithmetic.h"

// Products and quotients of times and 8.8 gains. A division by zero gives 0.
namespace AE {

constexpr std::uint64_t kMicrosecondsPerSecond = 1'000'000;

constexpr std::uint64_t WithGain(std::uint64_t ticks, std::uint64_t gain) { return ticks * gain >> 8; }
constexpr std::uint64_t WithoutGain(std::uint64_t eit, std::uint64_t gain) { return Quotient(eit << 8, gain); }

// The gain with which `exposure` meets `eit`, rounded down and rounded to nearest.
constexpr std::uint64_t GainFor(std::uint64_t eit, std::uint64_t exposure) { return Quotient(eit << 8, exposure); }
constexpr std::uint64_t NearestGainFor(std::uint64_t eit, std::uint64_t exposure) {
  return Quotient((eit << 8) + exposure / 2, exposure);
}

constexpr std::uint64_t DifferenceOrZero(std::uint64_t from, std::uint64_t part) {
  return from > part ? from - part : 0;
}

constexpr bool WithinOnePerMille(std::uint32_t a, std::uint32_t b) {
  return static_cast<float>(a) <= static_cast<float>(b) * 1.001f &&
         static_cast<float>(b) <= static_cast<float>(a) * 1.001f;
}

// The factor of a number of stops, given in 8.8.
inline float StopsToFactor(std::int16_t stops) { return std::exp2(static_cast<float>(stops) / 256); }

constexpr std::uint64_t Scaled(std::uint64_t ticks, float factor) {
  return Saturate<std::uint64_t>(static_cast<float>(ticks) * factor);
}

// Copies what the sensor is told, between two updates or from a result to an update.
constexpr void CopySettings(const auto& from, EITUpdateParams& to) {
  to.vFrameSize = from.vFrameSize;
  to.exposure = from.exposure;
  to.analogGain = from.analogGain;
  to.ispGain = from.ispGain;
  to.sifrExposure = from.sifrExposure;
  to.sifrAnalogGain = from.sifrAnalogGain;
  to.sifrIspGain = from.sifrIspGain;
  to.sifrBlankLines = from.sifrBlankLines;
}

// Copies the part of an update that a saved state holds.
constexpr void CopyExposures(const EITUpdateParams& from, EITUpdateParams& to) {
  CopySettings(from, to);
  to.sifrOn = from.sifrOn;
  to.eit = from.eit;
  to.prevEit = from.prevEit;
}

}  // namespace AE
