#pragma once

#include <cstdint>

#include "camfirm/filters/PDAF/Records.h"
#include "camfirm/filters/PDAF/Scene.h"

namespace PDAF {

// A channel's decision about one frame.
struct Output {
  static constexpr std::uint32_t kNoPosition = 9999;
  static constexpr std::uint16_t kNoControlWord = 0xFFFF;

  void PositionHold() { focusPos = focusPosGoal = frame.focusPos; }
  void DetailRectsClear() { focusRegion.rects[1] = focusRegion.rects[2] = {}; }

  Status status = Status::kNotAvailable;
  FrameInfo frame;
  float smoothing = -1;  // the weight of the previous target; -1 asks for the lens's position
  std::uint32_t focusPos = kNoPosition;
  std::uint32_t focusPosGoal = kNoPosition;
  float targetPos = 0;
  std::int32_t minStep = 0;
  std::int32_t maxStep = 0;
  std::uint16_t controlWord = kNoControlWord;
  CurvePoint blendCurve[kCurvePoints];
  std::uint32_t validPercent = 0;
  std::uint32_t confidencePercent = 0;
  bool focusStable = false;
  bool forcedTrigger = false;  // asks for a contrast search
  bool available = false;      // there are enough tiles, with enough confidence
  std::uint8_t searchPositions[32] = {};
  std::uint16_t searchCount = 0;
  bool muteFocusHint = false;
  bool marginal = false;  // it tracks on barely enough data

  // The channel fills in the rest.
  std::uint32_t workload = 0;  // tiles
  bool tilesProcessed = false;
  bool correlated = false;
  bool tilesSkipped = false;
  std::uint8_t duty = 0;
  FocusRegion focusRegion = kDefaultFocusRegion;
};

// While the main estimate has no data, this watches the correlation's. When that moves away from where it was and
// settles, the scene has changed, and a contrast sweep is asked for in that direction.
struct Correction {
  void Restart();
  void Bypass(Intent intent, const SceneDefocus& estimate);
  void Run(Intent intent, const SceneDefocus& estimate, bool logs, Output& output);

  float history[5] = {};        // the first estimates after the data was lost
  float stableHistory[4] = {};  // the latest ones
  int stableIndex = 0;
  int counter = 0;
  int triggerCount = 0;
  int minConf = 1500;
  int minValid = 4;
  int totalConf = 0;
  int totalValid = 0;
  struct {
    int max, min, range, maxStable, minStable;
  } last = {};

 private:
  void Watch(Intent intent, const SceneDefocus& estimate, bool logs, Output& output);
  void LimitsSet(Intent intent, bool confident);
};

// Turns the scene's estimates into a decision: whether the data suffices, where the lens should go and how fast, and
// whether a request to lock is satisfied. Times are in milliseconds.
class Controller {
 public:
  void reset();
  void focusNow(std::uint64_t now, const PDAFCommandFocusNow& command);
  Output run(const FocusTuning& tuning, bool hint, Intent intent, const FrameInfo& frame, const SceneDefocus& region,
             const SceneDefocus& correctionEstimate, int workload, std::uint64_t now);

  std::uint32_t logMask = 0;
  bool forced = false;  // the next decisions are NO_DATA, because the leading camera has none
  Correction correction;

 private:
  struct Params {
    Intent intent;
    int minLux;
    int confidenceEnter, confidenceAbort;
    int validEnter, validAbort;
    std::uint8_t dutyBudget;
  };
  struct Verdict;

  static const Params& ParamsFor(Intent intent, int lux);
  static Params ScaledFor(Params params, const SceneDefocus& region);
  void begin(const Params& params, const FocusTuning::Control& control, bool hint, float defocus, int workload,
             std::uint64_t now, Output& output);
  void update(const Params& params, const SceneDefocus& region, std::uint64_t now, Output& output);
  void LockUpdate(std::uint64_t now, Output& output);
  bool IsMarginal(const Params& params, const SceneDefocus& region);
  void StateLog(const Verdict& verdict, const SceneDefocus& region, const Output& output) const;

  PDAFCommandFocusNow command_;
  std::uint64_t inFocusStartTime_ = 0;  // 0: out of focus
  bool fallbackInProgress_ = false;
  std::uint64_t dutyUsed_ = 0;
  std::uint64_t dutyBudget_ = 0;
  struct {
    std::uint64_t requestTime;
    int scanGoal, scanRemaining;  // tiles to measure before the lock may end
    bool completed;               // it has handed over to contrast focus
    bool didYieldToFallback;
    bool timeout;
  } lock_ = {};
  float smoothedConfidence_ = -1;  // negative: none yet
  float smoothedValid_ = -1;
};

}  // namespace PDAF
