#pragma once

#include <array>
#include <cstdint>

#include "camfirm/service/CNoiseModel.h"

struct sMetaData;

// N signal levels at equal distances from 0 to 1024.
template <std::size_t N>
inline constexpr auto kEvenLevels = [] {
  std::array<std::uint16_t, N> levels = {};
  for (std::size_t i = 0; i < N; ++i) levels[i] = static_cast<std::uint16_t>(1024 * i / (N - 1));
  return levels;
}();

// The sensor's noise deviations at these levels, in 16.16. They are 0 while there is no noise model.
template <std::size_t N>
std::array<std::uint32_t, N> NoiseCurve(std::uint32_t sensorId, const sNoiseTableRequest& request,
                                        const std::array<std::uint16_t, N>& levels) {
  std::array<std::uint32_t, N> deviations = {};
  if (CNoiseModel::instance)
    CNoiseModel::instance->GetStdTableByID(sensorId, request, levels.data(), N, deviations.data());
  return deviations;
}

// The conditions under which a frame was taken, with its digital gain divided by `gainDivisor`.
sNoiseTableRequest FrameNoiseRequest(const sMetaData& frame, float gainDivisor = 1);
