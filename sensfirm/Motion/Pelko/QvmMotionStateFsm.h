#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "sensfirm/Motion/Pelko/QvmMotionFrontEnd.h"
#include "sensfirm/Motion/Shared/QvmActivityRecords.h"
#include "sensfirm/Motion/Shared/QvmFsm.h"

// The host's last fix of the speed.
struct QvmGpsSpeed {
  bool isFresh(std::uint64_t now, std::uint64_t lifetime) const { return time && now < time + lifetime; }

  float speed = 0;         // m/s
  std::uint64_t time = 0;  // 0: none
};

// Tells whether the device lies still. It aligns the front end with gravity whenever the device is calm, so that the
// slightest tilt or push shows in the next block. While the device moves, it watches whether it keeps its tilt, as in a
// holder. Angles are in radians.
class QvmMotionStateFsm {
 public:
  enum State : std::uint8_t { kUndetermined, kStatic, kSemiStatic, kMoving };

  explicit QvmMotionStateFsm(QvmMotionFrontEnd& frontEnd);

  void reset() { dispatch(kReset); }
  void step(const QvmGpsSpeed& gps, bool inVehicle);  // after each block
  QvmActivityClassRecord classRecord() const;

  bool isContradictedBy(const QvmGpsSpeed& gps) const;        // a speed at which the device cannot be at rest
  std::uint64_t stableStart() const { return stableStart_; }  // kQvmNever while the tilt isn't stable

 private:
  enum Event : std::uint8_t { kReset = 1, kQuiet = 3, kTilted, kShaken, kAligned, kNotAligned, kTravelling };
  using Fsm = QvmFsm<QvmMotionStateFsm, State, Event>;
  static std::span<const Fsm::Row> rows();

  void dispatch(Event event) { fsm_.dispatch(*this, event); }
  bool quietTest() const;
  bool hasBeenQuiet() const { return quietTest() && quietRun_ > 8; }
  bool liesAsAligned() const { return frontEnd_.liesAsAligned(); }
  void unalign();
  void settle();
  void leaveQuiet();
  void quietStep();
  void quietStepAndAlign();
  void dropAlignment() { frontEnd_.unalign(); }
  void alignWhenCalm();

  void trackTilt(bool inVehicle);
  void compareWithReference(float tilt, float variance, bool inVehicle);
  void lookForReference(float tilt, float variance, bool inVehicle);
  bool isStable() const { return stableStart_ != kQvmNever; }
  void beginStability();
  void endStability();
  void dropReference();

  Fsm fsm_;
  QvmMotionFrontEnd& frontEnd_;
  int quietCount_ = 0;
  int quietRun_ = 0;
  std::optional<float> referenceTilt_;
  std::uint64_t stableStart_ = kQvmNever;
  int stableCount_ = 0;    // steps that agreed with the reference
  int unstableCount_ = 0;  // steps since one did
  int settleCount_ = 0;    // steps at the same tilt
  float settleFirst_ = 0;
  std::optional<float> previousTilt_;
  int stableSteps_ = 0;
  float largestVariance_ = 0;
  std::uint64_t lastTime_ = 0;
};
