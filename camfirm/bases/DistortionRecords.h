#pragma once

#include <cstdint>

// A lens as the host learns of it. Every value is in millionths.
struct sCICCmdDistortionInfo {
  static constexpr std::uint32_t kOrders = 8;  // the even ones, from 0 to 14
  static constexpr double kUnit = 1e6;

  std::int32_t efl;
  std::int32_t radius;
  std::int32_t oc_X;  // the optical centre
  std::int32_t oc_Y;
  std::int32_t dis_oc_x;  // the centre of the distortion
  std::int32_t dis_oc_y;
  std::int32_t temperature;
  std::int32_t base_inverse_order[kOrders];
  std::int32_t dynamic_inverse_order[kOrders];
  std::int32_t base_order[kOrders];
  std::int32_t dynamic_order[kOrders];
  std::int32_t extrinsicMatrix[3][4];
};
static_assert(sizeof(sCICCmdDistortionInfo) == 204);

// The optics of a lens in the current frame, at the start of block B. Positions are pixels of the sensor.
struct sDistortionOptics {
  std::uint32_t recordVersion;
  char name[12];
  std::uint32_t sensorWidth, sensorHeight;
  float sizeRatio;
  float focalLength;
  float pixelSizeMm;
  float opticalCentre[2];
  float distortionCentre[2];
  float movedOpticalCentre[2];
  float calibratedPixelSizeMm;
  double extrinsic[3][4];
};
static_assert(sizeof(sDistortionOptics) == 160);

// Where the calibration of a pair of cameras goes: the lens's record, its optics, and the pose between the cameras. The
// first word of a filled block is not 0.
struct sCICCmdDistortionData {
  static constexpr std::uint32_t kBytesA = 1764;
  static constexpr std::uint32_t kBytesB = 2204;
  static constexpr std::uint32_t kBytesC = 384;

  void* blockA;
  void* blockB;
  void* blockC;  // Its first word names the format.
};
