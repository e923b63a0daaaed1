#pragma once

#include <cstdint>

#include "sensfirm/Motion/Pelko/Vnx/QvmCommands.h"
#include "sensfirm/Motion/Shared/Motion/Attitude/QvmMagneticAttitudeFilter.h"

// Lets the heading follow the course over ground while the device sits in a holder in a vehicle, whose body bends the
// magnetic field. As a tracker it also knows whether the device is mounted.
class QvmCourseCorrection final : public QvmVnxDMStabilityTracker {
 public:
  explicit QvmCourseCorrection(QvmMagneticContext& context) : context_(context) {}

  void onMotionState(const QvmActivityClassRecord& activity) override;

  // Enters course mode with the first fix in motion. True when the fix corrected the heading.
  bool takeFix(QvmMagneticAttitudeFilter& filter, const QvmGpsSpeedCommand& fix) const;
  // Leaves it when the user walks, the holder is long left, the compass is newly trusted, or fixes have ceased.
  void testExit(QvmMagneticAttitudeFilter& filter, const QvmActivityClassRecord& activity) const;

 private:
  void updateVehicularMount(const QvmActivityClassRecord& activity);
  bool holdWhileStanding(QvmMagneticAttitudeFilter& filter, const QvmGpsSpeedCommand& fix) const;

  QvmMagneticContext& context_;
  std::uint64_t mountTime_ = 0;  // when it was last confirmed
};
