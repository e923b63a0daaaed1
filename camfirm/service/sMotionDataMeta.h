#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "camfirm/common/math/Quaternion.h"

// One sample of the device's motion, as the motion input posts it and the motion service keeps it.
struct sMotionDataMeta {
  static constexpr std::uint32_t kRaw = 0;     // only the two times and RawPayload() are filled
  static constexpr std::uint32_t kParsed = 2;  // all fields are filled
  static constexpr std::size_t kRawOffset = 24;
  static constexpr std::size_t kRawBytes = 64;

  bool IsValid() const { return kind == kParsed; }
  // The start of the packet's payload, which a raw sample carries in place of the parsed fields.
  std::span<std::uint8_t, kRawBytes> RawPayload() {
    return std::span<std::uint8_t, kRawBytes>(reinterpret_cast<std::uint8_t*>(this) + kRawOffset, kRawBytes);
  }

  std::uint64_t timeCode = 0;    // when the ISP read the packet
  std::uint64_t sampleTime = 0;  // microseconds of the always-on processor
  std::uint32_t kind = kRaw;
  std::uint32_t unused[3] = {};
  std::uint16_t status[2] = {};
  std::uint32_t padding0 = 0;
  _sQuaternion attitude = {};
  _sVector3d gravity = {};  // in g
  std::uint32_t padding1 = 0;
  _sQuaternion predictedAttitude = {};
  _sVector3d acceleration = {};
  std::uint32_t accelerationFlag = 0;  // bit 0 goes with the sample, bit 1 marks the fast rate
  float bias = 0;
  _sVector3d rotation = {};
  std::uint8_t flag = 0;
  std::uint8_t reserved[7] = {};
  std::uint32_t errors = 0;  // the link's error count when the sample was posted
  std::uint32_t padding2 = 0;
};
static_assert(sizeof(sMotionDataMeta) == 168 && offsetof(sMotionDataMeta, attitude) == 40 &&
              offsetof(sMotionDataMeta, predictedAttitude) == 88 && offsetof(sMotionDataMeta, rotation) == 140 &&
              offsetof(sMotionDataMeta, errors) == 160);
