#pragma once

#include <cstdint>

#include "sensfirm/Motion/Shared/Math/QvmVector3.h"

// Times are microseconds of the sensor processor's timebase.

struct [[gnu::packed, gnu::aligned(4)]] QvmAccelSample {
  QvmVector3f acceleration;  // g; a device at rest feels the direction down
  std::uint64_t time;
};
static_assert(sizeof(QvmAccelSample) == 20);

struct QvmGyroSample {
  QvmVector3f rate;   // degrees per second
  float temperature;  // °C
  std::uint64_t time;
};
static_assert(sizeof(QvmGyroSample) == 24);

struct QvmCompassSample {
  QvmVector3f field;  // µT
  float auxiliary;    // the driver's own
  std::uint64_t time;
};
static_assert(sizeof(QvmCompassSample) == 24);

struct QvmPressureSample {
  float pressure;     // Pa
  float temperature;  // °C
  std::uint64_t time;
};
static_assert(sizeof(QvmPressureSample) == 16);
