/*
 * Corrects the heading filter with the course of GPS fixes while the device is mounted in a
 * vehicle. Activity records set the mounted flag in the shared context and renew mountTime_;
 * takeFix reads the flag and turns course mode on, and testExit turns it off again. The course and
 * the mode live in filter.course, not in this class, so the const methods still change the filter
 * they are given.
 */
#include "sensfirm/Motion/Pelko/Vnx/QvmCourseCorrection.h"

#include <cmath>
#include <utility>

#include "sensfirm/Motion/Shared/QvmLogRing.h"

using Course = QvmMagneticAttitudeFilter::Course;

void QvmCourseCorrection::onMotionState(const QvmActivityClassRecord& activity) {
  updateVehicularMount(activity);
  QvmVnxDMStabilityTracker::onMotionState(activity);
}

void QvmCourseCorrection::updateVehicularMount(const QvmActivityClassRecord& activity) {
  const bool mounted = activity.inVehicle && activity.certainty >= QvmActivity::kLikely && activity.stable &&
                       activity.stabilityGrade >= 1;
  // Each confirming record renews this, so the timeout in testExit runs from the last
  // confirmation, not from the first.
  if (mounted) mountTime_ = lastTime();
  if (mounted && !context_.mountedInVehicle) QVM_LOG("CourseCorrection, Enter VehicularMounted");
  context_.mountedInVehicle = mounted;
}

bool QvmCourseCorrection::takeFix(QvmMagneticAttitudeFilter& filter, const QvmGpsSpeedCommand& fix) const {
  constexpr float kLargestUncertainty = 45;  // degrees
  constexpr float kLeastSpeed = 1;           // m/s
  Course& course = filter.course;
  const bool good = fix.course >= 0 && std::isfinite(fix.course) && fix.speed >= 0;
  // Outside course mode a standing device returns here, before a fix too slow to give a course
  // could clear the held value below.
  if (good && filter.isInitialized() && !course.mode && holdWhileStanding(filter, fix)) return false;

  const float sureSpeed = fix.metresPerSecond() - fix.uncertainty();
  // The condition is negated as a whole so that a NaN speed or uncertainty, which fails its
  // comparison, is rejected too. A speed of 3 m/s with an uncertainty of 2.5 leaves a sure 0.5 and
  // is refused.
  if (!(good && std::fabs(fix.courseUncertainty) <= kLargestUncertainty && sureSpeed > kLeastSpeed)) {
    course.value = course.uncertainty = Course::kNone;
    return false;
  }
  course.time = lastTime();
  course.value = fix.course * kQvmRadiansPerDegree;
  course.uncertainty = fix.courseUncertainty * kQvmRadiansPerDegree;
  if (!context_.mountedInVehicle) return false;
  if (!course.mode) {
    course.mode = course.largeCorrectionAllowed = true;
    QVM_LOG("CourseCorrection, Enter courseMode. course_unc,%.2f,speed,%.2f,timestamp,%llu", fix.courseUncertainty,
            sureSpeed, course.time);
  }
  return filter.courseUpdate(course.value, course.uncertainty);
}

bool QvmCourseCorrection::holdWhileStanding(QvmMagneticAttitudeFilter& filter, const QvmGpsSpeedCommand& fix) const {
  constexpr float kQuietRate = 0.02617994f;  // 1.5 degrees per second
  Course& course = filter.course;
  const bool stands = fix.uncertainty() < 1 && fix.metresPerSecond() < 0.5f && rateMagnitudes().mean() < kQuietRate;
  const bool stood = std::exchange(course.stationary, stands);
  if (stands && stood) {
    // Later standing fixes renew only the time; the heading taken at the first one is kept.
    course.time = lastTime();
  } else if (stands) {
    course.value = filter.absoluteHeading();
    course.uncertainty = filter.uncertainty();
  }
  return stands;
}

void QvmCourseCorrection::testExit(QvmMagneticAttitudeFilter& filter, const QvmActivityClassRecord& activity) const {
  constexpr std::uint64_t kMountTimeout = 90 * kQvmSecond;
  constexpr std::uint64_t kCourseTimeout = 1200 * kQvmSecond;
  Course& course = filter.course;
  if (!course.mode) return;
  const QvmCompassCalibrationRecord& calibration = context_.calibration;
  const bool calibrationChanged = std::exchange(course.calibrationChanged, false);
  const bool mounted = context_.mountedInVehicle;

  const bool walks = !mounted && QvmActivity::isOnFoot(activity.code) && activity.certainty >= QvmActivity::kLikely;
  const bool compassIsGood =
      calibrationChanged && calibration.source == calibration.kHistory && calibration.quality >= 0.95f;
  const bool mountTimedOut = mountTime_ + kMountTimeout < lastTime();
  const bool leftHolder = !mounted && (compassIsGood || mountTimedOut) && (!activity.stable || !activity.inVehicle);
  // In course mode only accepted fixes renew course.time, so a stop in traffic does not time out
  // until twenty minutes have passed.
  const bool courseTimedOut = course.time + kCourseTimeout < lastTime();
  if (!walks && !leftHolder && !courseTimedOut) return;
  course.mode = false;
  QVM_LOG("CourseCorrection, exit course mode : ped %d vto %d cto %d state %d cal %d", walks, mountTimedOut,
          courseTimedOut, activity.code, calibrationChanged);
}
