#pragma once

#include <cstdint>

// The terms of an actuator's last position estimate, for the frame's metadata. All have 8 fraction bits. The two-sensor
// model reports its west channel in the first of a pair of words and its east channel in the second.
struct CAutoFocusApsMetaDataSample {
  std::int32_t oisInteraction[2] = {};  // of the stabiliser's position, and of its drive
  std::int32_t objectDistance = 0;
  std::int32_t opticalFocusPosition = 0;
  std::int32_t z[2] = {};  // as sensed, and by the open-loop model
  std::int32_t gravityZ = 0;
  // The reading before and after the correction for temperature, and the final one. The ROHM64305 and the AD5842 give
  // only one value, the second.
  std::int32_t reading[3] = {};
  std::int32_t offsetEstimate = 0;  // or the east channel's reading
  std::int32_t bottomStopOffset = 0;
  std::int32_t selfInteraction[2] = {};  // of the focus coil, and of the neighbouring camera's
};
static_assert(sizeof(CAutoFocusApsMetaDataSample) == 14 * 4);

// The same for the stabiliser. The matrices are listed by column.
struct COisMetaDataSample {
  std::int32_t focusCoupling[2] = {};
  std::int32_t hallMatrix[4] = {};
  std::int32_t driveMatrix[4] = {};
};
static_assert(sizeof(COisMetaDataSample) == 10 * 4);

// How the stabiliser acts on one hall channel of the focus sensor: a quadratic of its position and the coupling of its
// two coils.
struct sApsWexolCalData {
  std::int16_t c[6] = {};
  std::int16_t B1_emCoupling = 0;
  std::int16_t B2_emCoupling = 0;
};

// Two successive sets of readings. A chip in thermal shutdown keeps reporting the same ones.
struct sAFTSDDetectionVar {
  std::uint16_t count = 0;
  std::int16_t aps[2] = {};
  std::int16_t hall[2] = {};
  float temperature = 0;
  float previousTemperature = 0;
  std::int16_t previousHall[2] = {};
  std::int16_t previousAps[2] = {};
};
static_assert(sizeof(sAFTSDDetectionVar) == 28);
