#pragma once

#include <cstdint>

#include "sensfirm/Motion/Shared/Math/QvmRingBuffer.h"

// How a device is held, from the direction of gravity in its own axes: x to the right, y to the top, z out of the
// screen. Accelerations are in g and angles in degrees.
namespace QvmLift {

using SlowHistory = QvmRingBuffer<QvmVector3f, 25>;   // 10 Hz
using FastHistory = QvmRingBuffer<QvmVector3f, 50>;   // 50 Hz
using GyroHistory = QvmRingBuffer<QvmVector3f, 100>;  // 100 Hz, rad/s

enum Pose : std::uint8_t {
  kNoPose = 0,
  kViewing = 1,
  kFlat = 2,
  kLowAskew = 3,
  kLow = 4,
  kViewingAskew = 5,
  kOverhead = 6,
};
constexpr bool isPresentable(Pose pose) { return pose != kNoPose && pose != kOverhead; }

enum StartType : std::uint8_t {
  kNoStart = 0,
  kFaceUp = 1,
  kInclined = 2,
  kSideways = 3,
  kUpright = 4,
  kUpsideDown = 5,
  kOblique = 6,
  kFaceDown = 7,
};

float tiltDeg(QvmVector3f v);    // 0 face up, 180 face down
float swivelDeg(QvmVector3f v);  // 0 with the top up, 90 on the side
Pose viewPose(QvmVector3f v);
StartType startTypeOf(QvmVector3f direction);
// By how much the top has come up between two directions, less what the device has rolled sideways.
float raiseAngleDeg(QvmVector3f start, QvmVector3f current);

}  // namespace QvmLift

// Where a lift would have started.
struct QvmLiftStartPose {
  // The gyroscope's estimate is a plain average. The accelerometer's prefers the time in which the device rested.
  void estimateWithGyro(const QvmLift::SlowHistory& slow);
  void estimateWithAccel(const QvmLift::SlowHistory& slow, const QvmLift::FastHistory& fast);

  bool isUpright() const;
  // Whether the device is being pushed about on a table.
  bool isPlanarMotion(const QvmLift::SlowHistory& slow, const QvmLift::FastHistory& fast) const;
  float offReference(QvmVector3f acceleration) const;

  bool still = false;
  QvmLift::StartType type = QvmLift::kNoStart;
  QvmVector3f direction{};
  float referenceNorm = 1;  // what the accelerometer reads at rest

 private:
  void refine(const QvmLift::SlowHistory& slow, const QvmLift::FastHistory& fast);
  void classify();
};

// From the newest five samples.
struct QvmLiftCurrentPose {
  enum Mean : bool { kAsMeasured, kNormalised };

  void refresh(const QvmLift::FastHistory& fast, Mean kind);

  float horizontalVariance() const;
  bool isInViewBox(float width) const;
  bool isViewable() const;

  QvmLift::Pose pose = QvmLift::kNoPose;
  QvmVector3f variance{};
  QvmVector3f mean{};
};
