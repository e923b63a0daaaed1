#pragma once

#include <cstdint>
#include <optional>

#include "sensfirm/Motion/Shared/Motion/Attitude/QvmAttitudeFilter.h"
#include "sensfirm/Motion/Shared/Motion/Compass/QvmCompassCalibrationRecord.h"

// What the owner of the magnetic filters knows about the field and the device.
struct QvmMagneticContext {
  QvmRingBuffer<QvmVector3f, 16> fields;  // raw, µT
  QvmCompassCalibrationRecord calibration;
  float anomaly = 0;  // by how much the calibrated field is longer than 1
  bool fieldUsable = false;
  bool headsForwards = true;  // else the heading is turned by 180 degrees
  bool mountedInVehicle = false;
};

// An attitude filter whose reference x axis is magnetic north. The compass corrects only the heading. In course mode,
// for a device in a holder in a vehicle, the course over ground takes the compass's place.
class QvmMagneticAttitudeFilter final : public QvmAttitudeFilter {
 public:
  struct Heading {
    bool valid = false;
    float degrees = -1;
    float accuracy = 180;  // degrees
  };

  // Kept by the owner; see QvmCourseCorrection.h.
  struct Course {
    static constexpr float kNone = -1;

    bool mode = false;
    bool largeCorrectionAllowed = false;
    bool stationary = false;  // the filter's own heading is held as the course
    bool calibrationChanged = false;
    std::uint64_t time = 0;
    float value = kNone;  // radians, clockwise
    float uncertainty = kNone;
  };

  QvmMagneticAttitudeFilter(const QvmVnxDMStabilityTracker& tracker, const QvmMagneticContext& context)
      : QvmAttitudeFilter(tracker), context_(context) {}

  void reset() override;
  void restart() override;
  QvmQuaternionf attitude() const override { return relativeAttitude(); }
  bool referenceFlag() const override { return referenceValid_; }

  QvmQuaternionf relativeAttitude() const;
  void setReference(std::optional<QvmQuaternionf> reference);
  float absoluteHeading() const;  // radians

  // Both are true when the heading was corrected.
  bool magnetometerUpdate(QvmVector3f rawField, std::uint64_t time);
  bool courseUpdate(float direction, float directionUncertainty);

  // Each call after a correction makes the accuracy a little better.
  Heading heading();

  Course course;

 private:
  void initialize() override { initializeNorth(); }
  void initializeNorth();
  bool northAllowed();
  float calibrationVariance() const;
  float northNoise(float anomaly) const;
  bool northUpdate(QvmVector3f rawField);
  bool repeatCourse(std::uint64_t time);
  void headingUpdate(const QvmMatrix3f& h, float variance, QvmVector3f residual, float errorAngle);

  const QvmMagneticContext& context_;
  bool northInitialized_ = false;
  bool referenceValid_ = false;
  QvmQuaternionf reference_ = QvmQuaternion::kIdentity;
  bool northUpdated_ = false;
  float extraHeadingUncertainty_ = kQvmPi / 4;
  QvmCompassCalibrationRecord::Source lastSource_ = QvmCompassCalibrationRecord::kNone;
};
