#pragma once

#include <cstdint>
#include <span>

#include "sensfirm/Motion/Pelko/QvmSpectrumConsumer.h"
#include "sensfirm/Motion/Shared/QvmActivityRecords.h"
#include "sensfirm/Motion/Shared/QvmFsm.h"

// Tells the host promptly whether the user walks or stands, in the sessions for which it asks that.
class QvmStillnessFsm {
 public:
  enum State : std::uint8_t { kOff, kStanding, kPausing, kWalking };

  QvmStillnessFsm();

  void setEnabled(bool on) { dispatch(on ? kEnable : kDisable); }
  // `run` counts the candidates that wait for their confirmation.
  void step(int steps, int run, float energy, const QvmSampleWindow& window25);

  bool isStill() const { return still_; }
  QvmStillnessRecord record() const { return {fsm_.state(), code_}; }

 private:
  enum Event : std::uint8_t { kEnable, kDisable, kWindow };
  using Fsm = QvmFsm<QvmStillnessFsm, State, Event>;
  static std::span<const Fsm::Row> rows();

  void dispatch(Event event) { fsm_.dispatch(*this, event); }
  bool startsWalking() const { return steps_ >= 2 && !still_ && energy_ > kLeastEnergy; }
  bool startsVigorously() const { return !steps_ && run_ >= 2 && energy_ > 324; }
  bool hasSteps() const { return steps_ > 0; }
  bool hasNoSteps() const { return !steps_; }
  bool isCalm() const { return !steps_ && energy_ < kLeastEnergy; }
  bool hasPausedLong() const { return !steps_ && zeroRuns_ > 5; }

  template <std::uint8_t kCode>
  void report() {
    code_ = kCode;
    if (fsm_.state() == kWalking) zeroRuns_ = 0;
  }

  static constexpr float kLeastEnergy = 2.25f;

  Fsm fsm_;
  int steps_ = 0;
  int run_ = 0;
  float energy_ = 0;
  bool still_ = false;
  std::uint32_t zeroRuns_ = 0;  // windows without a step
  std::uint8_t code_ = 0;
};
