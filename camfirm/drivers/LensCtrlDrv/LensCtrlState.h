#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "camfirm/bases/LensCtrlTypes.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/math/Quaternion.h"
#include "camfirm/ffw64_rtxc/ffw/CFSM.h"

// The state of the lens-control driver by topic. Integer positions are µm in 8.8 fixed point, and floats are µm.
namespace Lens {

inline constexpr std::int32_t kMicrometre = 256;
constexpr float Micrometres(std::int32_t position) { return static_cast<float>(position) / kMicrometre; }
constexpr std::int32_t ToQ8(double value) { return Saturate<std::int32_t>(value * kMicrometre); }

// Positions come from the host and from calibrations, so their sums must not overflow.
constexpr std::int32_t Sum(std::int64_t a, std::int64_t b) { return Saturate<std::int32_t>(a + b); }
constexpr std::int32_t Difference(std::int64_t a, std::int64_t b) { return Saturate<std::int32_t>(a - b); }

template <typename T, typename... Others>
constexpr bool IsOneOf(T value, Others... others) {
  return ((value == static_cast<T>(others)) || ...);
}

// The state machine that both actuators' own position loops follow.
//
// What ends each state, besides a stop of the lens's camera:
//
//   stopped   a start; the loop then settles if it was enabled, and is open otherwise
//   open      a mode that needs the loop
//   settling  the number of samples that the actuator's driver asks for, or a mode that opens the loop
//   closed    a mode that opens the loop
//
// The focus loop settles only when the checks of its range are over, which end after a number of samples, too.
enum eInnerLoopState { kIlStopped = 0, kIlStoppedEnabled = 1, kIlRunOpen = 16, kIlRunClosed = 17, kIlRunSettling = 18 };
enum eInnerLoopEvent { kIlEvStop = 0, kIlEvStart = 1, kIlEvEnable = 2, kIlEvSettled = 3, kIlEvDisable = 4 };
inline constexpr std::uint32_t kSettleCheckInterval = 20;  // samples

template <sCFSMElem::Action Enable, sCFSMElem::Action Disable, sCFSMElem::Action Close>
inline constexpr sCFSMElem kInnerLoopDefinition[] = {
    sCFSMElem::Header(),
    sCFSMElem::State(kIlStopped),
    sCFSMElem::Transition(kIlEvEnable, kIlStoppedEnabled),
    sCFSMElem::Transition(kIlEvDisable, kIlStopped),
    sCFSMElem::Transition(kIlEvStart, kIlRunOpen),
    sCFSMElem::State(kIlStoppedEnabled),
    sCFSMElem::Transition(kIlEvEnable, kIlStoppedEnabled),
    sCFSMElem::Transition(kIlEvDisable, kIlStopped),
    sCFSMElem::Transition(kIlEvStart, kIlRunSettling, Enable),
    sCFSMElem::Transition(kIlEvSettled, kIlStoppedEnabled),
    sCFSMElem::State(kIlRunOpen),
    sCFSMElem::Transition(kIlEvEnable, kIlRunSettling, Enable),
    sCFSMElem::Transition(kIlEvDisable, kIlRunOpen),
    sCFSMElem::Transition(kIlEvStop, kIlStopped),
    sCFSMElem::Transition(kIlEvSettled, kIlRunOpen),
    sCFSMElem::State(kIlRunSettling),
    sCFSMElem::Transition(kIlEvEnable, kIlRunSettling),
    sCFSMElem::Transition(kIlEvDisable, kIlRunOpen, Disable),
    sCFSMElem::Transition(kIlEvStop, kIlStoppedEnabled),
    sCFSMElem::Transition(kIlEvSettled, kIlRunClosed, Close),
    sCFSMElem::State(kIlRunClosed),
    sCFSMElem::Transition(kIlEvEnable, kIlRunClosed),
    sCFSMElem::Transition(kIlEvDisable, kIlRunOpen, Disable),
    sCFSMElem::Transition(kIlEvStop, kIlStoppedEnabled),
    sCFSMElem::End(),
};

// The mean, deviation and extremes of the values of one frame. Without values the first two are 0.
class Moments {
 public:
  constexpr Moments() : Moments(128000) {}
  explicit constexpr Moments(float bound) : min_(bound), max_(-bound) {}

  void Add(double value) {
    ++count_;
    sum_ += value;
    squares_ += value * value;
    min_ = std::min(min_, static_cast<float>(value));
    max_ = std::max(max_, static_cast<float>(value));
  }
  double Total() const { return sum_; }
  double Squares() const { return squares_; }
  double Mean() const { return Quotient(sum_, count_); }
  float Deviation() const { return std::sqrt(std::max(0.0, Quotient(squares_, count_) - Mean() * Mean())); }
  float Min() const { return min_; }
  float Max() const { return max_; }
  float Peak() const { return std::max({0.0f, max_, -min_}); }

 private:
  double sum_ = 0, squares_ = 0;
  std::uint32_t count_ = 0;
  float min_, max_;
};

// The mean and the sample variance of the last N values. It starts filled with one value.
template <int N>
class Window {
 public:
  constexpr Window() = default;
  explicit constexpr Window(float start) : sum_(N * start), squares_(N * start * start) {
    std::ranges::fill(values_, start);
  }

  void Add(float value) {
    const double oldest = values_[index_];
    sum_ += value - oldest;
    squares_ += double{value} * value - oldest * oldest;
    values_[index_] = value;
    index_ = (index_ + 1) % N;
  }
  float Mean() const { return sum_ / N; }
  float Variance() const { return (N * squares_ - sum_ * sum_) / (N * (N - 1)); }

 private:
  float values_[N] = {};
  double sum_ = 0, squares_ = 0;
  int index_ = 0;
};

// One loop's handshake with the bus.
struct SensorRead {
  bool pending = false;
  std::uint16_t misses = 0;  // ticks of this frame that found the read pending
};

struct ApsLoop {
  static constexpr float kNoTemperature = -200;

  // The closed loop works relative to the position at which it took over.
  struct Reference {
    std::int32_t loopReference = 0, loopReferenceTarget = 0, driveOffset = 0;
    std::uint32_t transitionSamples = 0;
    bool loopStartPending = false;
  };
  struct Recalibration {
    std::int16_t east = 0, west = 0, dac = 0;
    std::uint8_t kind = 0;
    float temperature = 0, secondTemperature = 0, x = 0, y = 0;
    std::uint32_t focusOffset = 0;
  };

  eLCAbsolutePositionSystemMode requestedMode = LC_APS_MODE_OFF;
  std::int32_t target = 0, openLoopTarget = 0, focusDistance = 0;
  std::int32_t position = 0, gcolPosition = 0, zFeedback = 0, opticalFocusPosition = 0, objectDistance = 0;
  std::int16_t rawW = 0, rawE = 0, rawDriveForCurrent = 0, manualActuatorValue = 0;
  std::int32_t driveError = 0, residualFiltered = 0, outputDisturbance = 0, inputDisturbance = 0;
  bool feedForwardEnabled = false;
  std::uint16_t innerLoopSettleCounter = 0;
  float innerLoopGain = 0;
  bool innerLoopGainOverride = false;
  float innerLoopGainOverrideValue = 0;  // 8.8
  bool verbose = false;
  Reference reference;
  Recalibration recal;
};

struct ApsFrameSums {
  Moments q, error;  // q is the position that the mode controls
  Moments position, west, east, current, z, zGcol, objectDistance, efl, opticalPosition, temperature, ddf;
  bool closedLoop = false;
};

// The verdict on the closed focus loop, and what decides it.
struct ApsCalibration {
  enum eStatus : std::uint32_t {
    kHardSaturated = 0x002,
    kTimedOut = 0x004,
    kUnderMotion = 0x008,
    kSecondPhaseTimedOut = 0x010,
    kOffsetTooLarge = 0x020,
    kNotRun = 0x080,
    kBackupForced = 0x100,
    kSaturated = 0x200,
    kThermalShutdown = 0x400,
  };

  std::uint32_t status = kNotRun;
  bool calibrated = false, forceBackupMode = false, closedLoopFailed = false;
  eLCAPSOffsetCorrScheme offsetCorrMode = LC_APS_OFFSET_CORR_NONE;
  bool stabilityMonitorEnabled = false, offsetEstimationEnabled = false, offsetFailureSwitch = false;
  bool endStopCalRequested = false, endStopCalRunning = false;
  bool saturationCheckRequested = false, saturationCheckRunning = false, saturationCheckDone = false;

  // From the module's calibration.
  bool endStopKeepRingingControl = false, endStopLargeSteps = false, endStopPositiveDirection = false;
  bool projectQuirk = false;  // a thermal shutdown freezes the readings instead of zeroing them
  float offsetLimitDefault = 40;

  std::int32_t saturationMarginLow = 600, saturationMarginHigh = 600;
  sLCApsStartupCalStats startupCalStats = {};
};

struct SaturationCheck {
  static constexpr std::uint32_t kWindow = 100;  // samples

  std::uint32_t sampleCount = 0;
  std::int16_t minE = 0, minW = 0, maxE = 0, maxW = 0;
  std::int32_t peakE = 0, peakW = 0;
  bool sensorsHardSaturated = false;
};

struct EndStopSearch {
  std::uint32_t timeout = 150, settleSamples = 12, commandWindow = 30;  // samples
  float step = 5, varianceLimit = 4;
  std::int32_t direction = -1;

  std::uint32_t sampleCount = 0, firstCommandSample = 0;
  bool firstCommandSent = false;
  std::int16_t firstCommand = 0, bz = 0, command = 0;
  float commandF = 0;
  Window<24> z, accel, gyro;
  float bestVariance = 1000, bestMean = 0;
  float accelMagnitudeMax = 1, gravityZMin = 0, gravityZMax = 0;
};

// The response to one change of the focus target.
struct StepResponse {
  std::uint32_t sampleCount = 0;
  bool overshootArmed = true, overshootStopped = false, steadyStateValid = false;
  float extremum = 0, overshoot = 0, overshootPercent = 0, rippleMax = 0, rippleMin = 0, ripple = 0;
  Window<8> z, zG;
  float offsetCandidate = 0, offsetSample = 0;
};

struct OffsetEstimation {
  std::uint32_t phase = 0;
  std::int32_t stepTarget = 0, stepSize = 0;
  StepResponse step;
  float appliedOffset = 0, gain = 0.05f, offsetAtCheck = 0, maxChange = 0, limit = 40;
  std::uint32_t checkCount = 0, timeout = 4000, timeoutCount = 0;
};

struct Motion {
  struct Frame {
    Moments acceleration{100}, rotation{100};
    _sVector3d gravitySum;
  };

  float accelMagnitude = 0, gyroMagnitude = 0, gravityZ = 0;
  std::uint32_t holdoff = 1;  // samples
  Frame frame;
};

// Measures how fast the lens returns to the centre when a still capture restarts the tracking.
struct SettlingEstimator {
  static constexpr std::int32_t kSamples = 15;
  static constexpr std::int32_t kWindow = 640;
  enum eMeasure { kSettleSamples, kStep, kFinalDistance, kMeasures };

  struct Value {
    std::uint32_t latest = 0, sum = 0, max = 0;
  };

  bool active = false;
  std::int32_t sample = 0;
  std::int32_t entry[2] = {-1, -1};  // the sample from which the axis has stayed in the window
  std::uint32_t tests = 0;
  Value values[kMeasures][2] = {{{kSamples}, {kSamples}}};
};

// The stabiliser's state that every suspend resets. Arrays are X and Y.
struct OisLoop {
  static constexpr int kHallAverage = 8;  // samples

  struct LowPass {
    double inputs[3] = {}, outputs[3] = {};
  };

  std::int32_t target[2] = {}, targetUnclamped[2] = {}, holdTarget[2] = {}, position[2] = {};
  std::int32_t gravityOffset[2] = {}, appliedGravityOffset[2] = {}, disturbanceEstimate[2] = {};
  std::int32_t outputDisturbance[2] = {}, inputDisturbance[2] = {}, driveResidual[2] = {};
  std::int32_t previousTarget[2] = {};
  std::int16_t hall[2] = {}, rawDrive[2] = {};
  Window<kHallAverage> hallAverage[2] = {Window<kHallAverage>(1), Window<kHallAverage>(1)};
  LowPass disturbanceFilter[2];
  std::int32_t holdLimit = 50 * kMicrometre;
  bool hostPositionSet = false, forcedOff = false;
  std::uint32_t verbose = 0;
  _sQuaternion referenceAttitude = {1}, degradedReference = {1}, previousRelativeAttitude = {1};
  _sQuaternion abwFilteredAttitude = {1}, abwOutput = {1};
  std::uint64_t lastMotionTimestamp = 0;  // µs of the sensor processor
  SettlingEstimator settling;
};

struct OisModeSwitch {
  eLCOpticalImageStabilizationMode savedOisMode = LC_OIS_MODE_MANUAL;
  bool pending = false, exitDue = false, settling = false;
};

struct OisFrameSums {
  Moments position[2], radius, error, current, hardStopDistance, jitter[2];
  std::uint32_t histogram[6] = {};
};

// What became of a log in each frame, for the host's diagnostics.
struct LogCounters {
  enum eOutcome { kTransferred, kSwitchedOff, kNoWorkArea, kNoHostRecord, kOutcomes };

  std::uint8_t frames[kOutcomes] = {};
  std::uint32_t samples = 0;
};

}  // namespace Lens
