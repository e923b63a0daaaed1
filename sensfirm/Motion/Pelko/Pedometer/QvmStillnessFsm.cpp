/*
 * Decides at each window whether the user stands, pauses or walks. step() stores the window's
 * figures in members, the guards in the transition table read them, and report() keeps the code of
 * the row taken for record(). The figures are refreshed in kOff too, though only kEnable leads out
 * of it.
 */
#include "sensfirm/Motion/Pelko/Pedometer/QvmStillnessFsm.h"

namespace {

// Whether any second of the last two and a quarter was quiet.
bool hadQuietSecond(const QvmSampleWindow& window) {
  constexpr std::size_t kSecond = 25;  // samples
  constexpr std::size_t kPositions = 32;
  constexpr float kQuietVariance = 0.00722f;
  // Too few samples count as quiet, which keeps startsWalking() false until the window has filled.
  if (window.samples.count() < kSecond + kPositions - 1) return true;
  QvmRingBuffer<QvmVector3f, kSecond> second;
  // Once 25 samples are in, each push shifts the second one sample further back, so 56 samples
  // yield 32 overlapping seconds.
  for (std::size_t back = 0; back < kSecond + kPositions - 1; ++back) {
    second.push(window.samples.newest(back));
    if (second.full() && QvmRingBuffer3::totalVariance(second) < kQuietVariance) return true;
  }
  return false;
}

}  // namespace

std::span<const QvmStillnessFsm::Fsm::Row> QvmStillnessFsm::rows() {
  using F = QvmStillnessFsm;
  // In kWalking, isCalm implies hasNoSteps, so its narrower row stands first.
  static constexpr Fsm::Row kRows[] = {
      {kOff, kEnable, kStanding, Fsm::alwaysTrue, &F::report<0>},
      {kStanding, kDisable, kOff, Fsm::alwaysTrue, &F::report<1>},
      {kPausing, kDisable, kOff, Fsm::alwaysTrue, &F::report<2>},
      {kWalking, kDisable, kOff, Fsm::alwaysTrue, &F::report<3>},
      {kPausing, kWindow, kStanding, &F::isStill, &F::report<4>},
      {kWalking, kWindow, kStanding, &F::isStill, &F::report<5>},
      {kStanding, kWindow, kWalking, &F::startsWalking, &F::report<6>},
      {kStanding, kWindow, kWalking, &F::startsVigorously, &F::report<7>},
      {kPausing, kWindow, kWalking, &F::hasSteps, &F::report<8>},
      {kPausing, kWindow, kStanding, &F::isCalm, &F::report<9>},
      {kWalking, kWindow, kStanding, &F::isCalm, &F::report<10>},
      {kPausing, kWindow, kStanding, &F::hasPausedLong, &F::report<11>},
      {kWalking, kWindow, kPausing, &F::hasNoSteps, &F::report<12>},
  };
  return kRows;
}

QvmStillnessFsm::QvmStillnessFsm() : fsm_(rows()) {}

void QvmStillnessFsm::step(int steps, int run, float energy, const QvmSampleWindow& window25) {
  steps_ = steps;
  run_ = run;
  energy_ = energy;
  still_ = hadQuietSecond(window25);
  zeroRuns_ = steps > 0 ? 0 : zeroRuns_ + 1;
  dispatch(kWindow);
}
