#pragma once

#include <cstdint>
#include <span>

#include "sensfirm/Motion/Pelko/QvmMotionClassifierPelko2.h"
#include "sensfirm/Motion/Shared/QvmFsm.h"

// What is known at a classification besides the class.
struct QvmActivityEvidence {
  float steps = 0;                                // since the last one
  std::int32_t certainty = QvmActivity::kLikely;  // of the verdict, unless a transition knows better
  std::uint64_t stableStart = kQvmNever;
  std::uint64_t now = 0;
  std::uint64_t lastStepTime = 0;
  std::uint64_t gpsTime = 0;
  bool bluetoothConnected = false;
  bool fastWithoutSteps = false;
  bool fastLowerSpeed = false;
  bool radioSpeedHint = false;
  float lowerSpeedTime = 0;
  std::uint32_t previousCode = QvmActivity::kUnknown;
};
static_assert(sizeof(QvmActivityEvidence) == 56);

// Turns the classes of single windows into an activity that lasts. Most changes lead through "moving", so that they
// need two windows. A vehicle is entered on evidence that has built up, and stays through stops at the lights.
class QvmActivityFsm {
 public:
  enum State : std::uint8_t {
    kStill,
    kMoving,
    kWalking,
    kRunning,
    kCycling,
    // The vehicle states, by what they rest on.
    kByMotion,
    kBySpeed,
    kByBluetooth,
    kByLowerSpeed,
    kByRadio,
  };
  // Whether speed, Bluetooth and the radio may move the machine.
  enum Hints : std::uint8_t { kNoHints, kHintsWithoutRadio, kAllHints };

  QvmActivityFsm();

  void reset();
  void takeEvidence(const QvmActivityEvidence& evidence, Hints hints);
  void takeActivity(std::uint32_t code, float speed);  // m/s
  // Moves the sums over the last 24 windows on.
  void addEvidence(const QvmVehicleEvidence& entering, const QvmVehicleEvidence& leaving);

  State state() const { return fsm_.state(); }
  bool isInVehicle() const { return state() >= kByMotion; }
  QvmActivityClassRecord classRecord() const;

 private:
  enum Event : std::uint8_t {
    kOther = 1,
    kWalk,
    kRun,
    kRest,
    kRide,
    kCycle,
    kFast,
    kConnected,
    kNotConnected,
    kSlowGait,
    kFastLower,
    kRadioFast,
    kEvidenceAgainst,
  };
  using Fsm = QvmFsm<QvmActivityFsm, State, Event>;
  static std::span<const Fsm::Row> rows();
  static Event eventOf(std::uint32_t code, float speed);

  void dispatch(Event event) { fsm_.dispatch(*this, event); }
  void takeHints(Hints hints);

  // Guards.
  bool hasSteps() const { return evidence_.steps > 0; }
  bool hasVehicleEvidence() const;
  bool hasPausedLong() const { return pauseCount_ > 19; }
  bool hasRestedLong() const;
  bool isSlow() const { return !evidence_.fastWithoutSteps; }
  bool isParked() const { return isSlow() && hasRestedLong(); }
  bool walksSlowly() const { return isSlow() && hasSteps(); }
  bool hasWalkedLately() const { return isSlow() && evidence_.now < evidence_.lastStepTime + 120 * kQvmSecond; }

  // Actions.
  void beUnsure() { evidence_.certainty = QvmActivity::kUnsure; }
  void beSure() { evidence_.certainty = QvmActivity::kSure; }
  void countPause() { ++pauseCount_; }
  void startWalk() { pauseCount_ = 0; }
  void startUnsureWalk();
  void endRest() { restCount_ = 0; }
  void connect();
  void disconnect();

  Fsm fsm_;
  QvmVehicleEvidence sums_;
  QvmActivityEvidence evidence_;
  std::uint32_t pauseCount_ = 0;  // windows without a gait since the walk began
  std::uint32_t restCount_ = 0;   // still windows in a row
};
