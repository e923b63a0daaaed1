#pragma once

#include <cstddef>
#include <cstdint>

// How the device moved at one moment. Quaternions have their real part first.
struct sMotionDataMeta {
  static constexpr std::uint32_t kParsed = 2;

  std::uint64_t timeCode = 0;
  std::uint64_t sampleTime = 0;  // microseconds of the always-on processor
  std::uint32_t kind = 0;
  std::uint32_t unused[3] = {};
  std::uint16_t status[2] = {};
  double attitude[4] = {};
  float gravity[3] = {};
  double predictedAttitude[4] = {};
  float acceleration[3] = {};
  std::uint32_t accelerationFlag = 0;
  float bias = 0;
  float rotation[3] = {};
  std::uint8_t flag = 0;
  std::uint8_t reserved[7] = {};
  std::uint32_t errors = 0;
};
static_assert(sizeof(sMotionDataMeta) == 168 && offsetof(sMotionDataMeta, attitude) == 40 &&
              offsetof(sMotionDataMeta, predictedAttitude) == 88 && offsetof(sMotionDataMeta, rotation) == 140 &&
              offsetof(sMotionDataMeta, errors) == 160);
