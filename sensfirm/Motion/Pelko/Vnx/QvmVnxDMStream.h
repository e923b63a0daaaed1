#pragma once

#include <cstdint>
#include <optional>
#include <utility>

#include "sensfirm/Motion/Shared/Motion/Attitude/QvmMagneticAttitudeFilter.h"

class QvmVnxDMProvider;
class QvmVnxDMService;

struct [[gnu::packed]] QvmDeviceMotionReport {
  std::uint8_t type = 3;
  std::uint16_t status;
  std::uint8_t zero[9] = {};
  QvmQuaternionf attitude;
  QvmVector3f rate;              // rad/s
  QvmVector3f userAcceleration;  // g
};
static_assert(sizeof(QvmDeviceMotionReport) == 52);

struct [[gnu::packed]] QvmMagneticMotionReport {
  std::uint8_t type = 2;
  std::uint8_t calibrationSource;
  std::uint16_t status;
  std::uint8_t zero[8] = {};
  float calibrationQuality;
  QvmVector3f field;  // µT, with the centre still in it
  QvmQuaternionf attitude;
  QvmVector3f rate;
  QvmVector3f userAcceleration;
  float heading;  // degrees
  float headingAccuracy;
  QvmVector3f centre;       // µT
  float visionCompassBias;  // degrees
};
static_assert(sizeof(QvmMagneticMotionReport) == 92);

// What a device-motion service shares with the provider, under the provider's lock.
struct QvmVnxDMStream {
  enum Status : std::uint16_t {
    // Events since the last report.
    kGyroSaturated = 1 << 0,
    kAccelSaturated = 1 << 1,
    kAccelCorrected = 1 << 2,
    kNorthCorrected = 1 << 3,
    kBiasUpdated = 1 << 4,
    kCourseCorrected = 1 << 5,
    kQuiescent = 1 << 6,
    kHasVisionBias = 1 << 7,
    kEvents = 0xff,
    // States.
    kReady = 1 << 8,
    kHasBias = 1 << 9,
    kHasCalibration = 1 << 10,
    kCourseMode = 1 << 11,
    kHasMagnitude = 1 << 12,
    kHasHeading = 1 << 13,
    kHasReference = 1 << 14,
  };

  void setStatus(Status bit, bool on) { status = on ? status | bit : status & ~bit; }
  std::uint16_t takeStatus() { return std::exchange(status, status & ~kEvents); }

  // Of an active stream.
  QvmAttitudeFilter& filter() { return magneticFilter ? *magneticFilter : *plainFilter; }
  // Null unless the stream is active and has a compass.
  QvmMagneticAttitudeFilter* magnetic() { return service && magneticFilter ? &*magneticFilter : nullptr; }

  static inline QvmVnxDMStream* first = nullptr;  // the streams of all services, the last constructed first
  QvmVnxDMStream* next = nullptr;

  QvmVnxDMProvider* provider = nullptr;  // from the provider's start on
  QvmVnxDMService* service = nullptr;    // while the stream is active
  bool usesCompass = false;
  bool followsCourse = false;
  bool reportsToHost = false;
  bool correctsVisionBias = false;
  std::uint16_t status = 0;
  float visionCompassBias = 0;
  std::optional<QvmAttitudeFilter> plainFilter;
  std::optional<QvmMagneticAttitudeFilter> magneticFilter;
};
