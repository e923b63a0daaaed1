#pragma once

#include <cstdint>

#include "sensfirm/Motion/Shared/Math/QvmMath.h"
#include "sensfirm/Motion/Shared/Math/QvmMatrix3.h"

// A calibration of the compass and how good it is. The default is the empty record: no calibration.
struct QvmCompassCalibrationRecord {
  enum Source : std::uint8_t { kNone = 0, kPlanar = 2, kAccepted = 4, kHistory = 5, kFreshFit = 6 };

  static QvmAffine3x4f matrixOf(QvmVector3f centre, QvmVector3f scale) {
    return {QvmMatrix3::diagonal(scale), -QvmVector3::product(centre, scale)};
  }

  QvmVector3f scale() const { return {matrix.linear(0, 0), matrix.linear(1, 1), matrix.linear(2, 2)}; }
  // The hard-iron offset and the strength of the field, in µT.
  QvmVector3f centre() const {
    const QvmVector3f s = scale();
    return {-matrix.offset.x / s.x, -matrix.offset.y / s.y, -matrix.offset.z / s.z};
  }
  float radius() const {
    const QvmVector3f s = scale();
    return (1 / s.x + 1 / s.y + 1 / s.z) / 3;
  }

  float quality = 0;         // 0 to 1
  float score = 0;           // 0 to 1
  float magnitudeError = 0;  // of the radius, relative to the expected field; -1 when none is expected
  float rms = kQvmLargest;   // µT
  float horizontalCoverage = 0;
  float solidAngleCoverage = 0;
  float normalisedResidual = kQvmLargest;
  float elevationSpread = 0;
  bool confirmed = false;  // by at least three consistent fits
  Source source = kNone;
  QvmVector3f gravity{};                         // when the fit was made; zero when unknown
  QvmAffine3x4f matrix{QvmMatrix3::identity()};  // maps a raw sample to a unit vector
};

struct QvmCompassCalibrationStatus {
  // Of the samples' fourth value since the last status.
  struct Auxiliary {
    float last = 0;
    float min = 100;
    float max = -100;
    float mean = 0;
  };

  QvmCompassCalibrationRecord calibration;
  std::uint8_t resetCount = 0;
  bool magnitudeReceived = false;
  bool hostAwake = false;
  std::uint64_t lastSampleTime = 0;
  Auxiliary auxiliary;
};
