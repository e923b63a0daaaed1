#pragma once

#include <cstdint>
#include <optional>

#include "sensfirm/Motion/Shared/Math/QvmLowPassFilter.h"
#include "sensfirm/Motion/Shared/Motion/Orientation/QvmRotationTracker.h"
#include "sensfirm/Motion/Shared/QvmSamples.h"

// Decides which way the device is held. It takes the axis along which gravity clearly lies, once the accelerometer is
// calm or has been steady enough for a while. A device between two orientations keeps the one it had.
class QvmOrientationDetector {
 public:
  // By the axis along which gravity lies: -y, +y, -x, +x, -z and +z.
  enum Code : std::uint8_t {
    kNone,
    kPortrait,
    kPortraitUpsideDown,
    kLandscapeLeft,
    kLandscapeRight,
    kFaceUp,
    kFaceDown,
    kNothingYet
  };

  // At 100 Hz. True when the sample led to an evaluation, after which code() and isInMotion() may have changed.
  bool feedAccel(const QvmAccelSample& sample);
  // At 200 Hz.
  void feedGyro(const QvmGyroSample& sample);
  void startGyro();
  void stopGyro();

  Code code() const { return code_; }
  bool isInMotion() const { return largestVariance() > 0.0001f; }

  std::uint8_t formFactor = 0;  // up to 1 a phone, above a tablet

 private:
  struct Thresholds {
    float margin = 0.4f;  // over the competing axis
    float level = 0.5f;
  };
  // Sample times, for finding gaps.
  struct Timing {
    std::optional<std::uint64_t> gapBefore(std::uint64_t time, std::uint64_t longest);

    std::uint64_t last = 0;
    std::uint32_t count = 0;
  };
  static constexpr float kRestingLevel = 0.45f;

  float largestVariance() const;
  float nonUnit() const;
  bool isSmall() const { return formFactor <= 1; }
  bool isRotating() const { return gyroOn_ && rotation_.isRotatingAboutZ(); }
  QvmVector3f followRotation();
  void judgeStillness();
  bool isGyroCalm(float variance) const;
  Code decide(QvmVector3f gravity);
  Thresholds adaptThresholds();
  Code decideEdge(QvmVector3f gravity);
  Code decideFace(QvmVector3f gravity) const;
  void settle(Code candidate);
  void adopt(Code code);

  QvmDecimatedLowPassFilter3 accelFilter_{0.01f, 0.04f, 0.006366198f};
  QvmDecimatedLowPassFilter3 gyroFilter_{0.005f, 0.05f, 0.007957747f};
  Timing accelTiming_;
  Timing gyroTiming_;
  QvmRunningStats3<5> accel_;
  bool gyroOn_ = false;
  QvmRotationTracker rotation_;
  bool verticalHold_ = false;  // upright enough for a turn about z to change the orientation
  bool moving_ = false;
  bool fromMotion_ = false;
  std::uint32_t steadyCount_ = 0;
  std::uint32_t landscapeCount_ = 0;
  float adaptiveLevel_ = kRestingLevel;
  Code code_ = kNothingYet;
};
