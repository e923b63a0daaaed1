#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

enum eDegradedOISError : std::uint32_t {
  DEGRADED_OIS_BAD_BUFFER = 0x01,
  DEGRADED_OIS_BAD_RING = 0x02,
  DEGRADED_OIS_BAD_FILTER = 0x04,
  DEGRADED_OIS_BAD_THRESHOLD = 0x08,
  DEGRADED_OIS_BUFFER_UNCONFIGURED = 0x10,
  DEGRADED_OIS_RING_UNCONFIGURED = 0x20,
  DEGRADED_OIS_FILTER_UNCONFIGURED = 0x40,
  DEGRADED_OIS_INVALID = 0x80,
};

struct DegradedOISModeIIRFilterConfigParams {
  std::uint32_t order = 1;  // 1 or 2.
  float b[3] = {0.9953f, -0.9953f, 0};
  float a[3] = {1.0f, -0.9906f, 0};
};

// A recursive filter in direct form I. Its output stays 0 until it is configured.
class DegradedOISModeIIRFilter {
 public:
  bool setParams(const DegradedOISModeIIRFilterConfigParams* params);
  float update(float x);
  void inputShift(float x);  // Enters an input into the history without computing an output.
  void clear() { history_ = {}; }
  std::uint32_t errors = 0;

 private:
  bool configured_ = false;
  float b_[3] = {};
  float a_[3] = {};
  struct {
    float x1, x2, y1, y2;
  } history_ = {};
};

// The sum of `length` consecutive samples, the newest of which is `delay` samples old.
class DegradedOISModeBuffer {
 public:
  static constexpr std::uint32_t kCapacity = 300;

  bool configure(std::uint32_t length, std::uint32_t delay);
  void exchange(float sample);
  void clear();
  float sum() const { return sum_; }
  bool isFull() const { return fill_ == length_ + delay_; }
  std::uint32_t summed() const { return fill_ > delay_ ? fill_ - delay_ : 0; }
  std::uint32_t errors = 0;

 private:
  std::uint32_t length_ = 0;  // 0 until it is configured.
  std::uint32_t delay_ = 0;
  std::uint32_t write_ = 0;
  std::uint32_t fill_ = 0;
  float sum_ = 0;
  float samples_[kCapacity] = {};
};

// The most recent few values.
class DegradedOISModeRing {
 public:
  static constexpr std::uint32_t kCapacity = 15;

  bool configure(std::uint32_t length);
  void push(float value);
  void clear() { write_ = count_ = errors = 0; }
  bool isFull() const { return count_ == length_; }
  float range() const;  // The largest value less the smallest.
  std::uint32_t errors = 0;

 private:
  std::uint32_t length_ = 0;
  std::uint32_t write_ = 0;
  std::uint32_t count_ = 0;
  float samples_[kCapacity] = {};
};

// Lengths and periods count samples.
struct DegradedOISModeConfigParams {
  enum eMode : std::uint32_t { kNormal = 0, kDriftOnly = 1, kTestRamp = 2, kTestRampDriftOnly = 3 };

  bool inputsAreRates = true;  // Otherwise they are positions.
  std::uint32_t windowLength = 200;
  std::uint32_t windowDelay = 60;
  std::uint32_t ringLength = 10;
  DegradedOISModeIIRFilterConfigParams highPassFilter;
  float sampleRate = 200.0f;  // Hz
  float varianceThreshold = 46655.390625f;
  float rangeThreshold = 79.19996f;
  std::uint32_t evaluationPeriod = 15;
  eMode mode = kNormal;
  bool subtractBias = true;
  bool driftFallback = true;
  bool highPass = true;
  bool useBestStatistics = false;
  float highVarianceThreshold = 186621.5625f;
  float rampRate[2] = {107.97f, 107.97f};  // Per second.
  bool prefilterRampInputs = true;
  DegradedOISModeIIRFilterConfigParams secondFilter = {.a = {}};  // Not used.
};
static_assert(sizeof(DegradedOISModeConfigParams) == 112);

struct DegradedOISModeInputs {
  static constexpr std::uint32_t kStateNormal = 7;
  static constexpr std::uint32_t kStateDegraded = 1;
  static constexpr std::uint32_t kStateDegradedAlt = 8;

  std::uint32_t state;  // Any other state than these three resets the estimate.
  float motionX;
  float motionY;
  float baseX;
  float baseY;
};

// Corrects the stabiliser's target from the raw motion while its usual input is unavailable.
//
// The mean rate over a delayed window estimates the motion sensor's bias. The estimate is trusted if the window's
// variance and the spread of recent means are both small. During a degraded period the rate, less the bias as it stood
// at the period's start, is integrated and high-passed. Without a trusted bias the running mean stands in for it, and
// if the variance is too high even for that there is no correction.
class DegradedOISMode : public CObject {
 public:
  enum eStatus : std::uint32_t {
    kInactive = 0,
    kNormal = 1,
    kStarted = 2,
    kNoBias = 3,
    kDrift = 4,
    kBiasCorrected = 5,
    kBiasCorrectedHighPassed = 6,
    kHighPassed = 7,
    kInvalidParams = 8,
  };

  DegradedOISMode(const char* name, CObject* parent);

  void setParams(const DegradedOISModeConfigParams* params);  // Invalid ones stop the updates until valid ones are set.
  void reset();
  // Processes one sample. The outputs are not written if the status becomes kInactive or kInvalidParams.
  void update(const DegradedOISModeInputs* in, float* outX, float* outY);

  eStatus status() const { return status_; }
  std::uint32_t errors() const { return errors_; }

 private:
  struct Statistics {
    float mean;
    float variance;
    float range;
  };

  struct AxisState {
    float input;
    float previousInput;
    float rate;
    float ramp;
    float reference;  // The position at the start of the degraded period.
    Statistics current;
    Statistics best;
    float bestScore;
    float bias;
    float drift;
    float integral;
    float output;
  };

  struct Axis : AxisState {
    DegradedOISModeBuffer rates;
    DegradedOISModeBuffer squares;
    DegradedOISModeRing means;
    DegradedOISModeIIRFilter correctionFilter;
    DegradedOISModeIIRFilter inputFilter;  // Never configured, so a pre-filtered test ramp has no motion under it.
  };

  std::uint32_t configure();
  bool isDriftOnly() const;
  void inputTake(Axis& axis, float motion, float rampRate);
  bool statisticsUpdate();
  void evaluate(Axis& axis);
  void periodStart();
  float correction(Axis& axis);

  DegradedOISModeConfigParams params_;
  Axis axes_[2] = {};
  float period_ = 0;   // Seconds between samples.
  float elapsed_ = 0;  // Seconds since the start of the degraded period.
  bool valid_ = false;
  bool resetDone_ = false;
  bool biasValid_ = false;
  bool usesDrift_ = false;
  std::uint32_t previousState_ = 0;
  std::uint32_t evaluationCounter_ = 0;
  eStatus status_ = kInactive;
  std::uint32_t errors_ = 0;
};
