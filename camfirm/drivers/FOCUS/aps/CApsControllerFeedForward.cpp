/*
 * Splits a control step into a feedback command and a feed-forward drive. setControlArch() chooses
 * the parts, and the three-argument run() builds them around the two-argument run() of the
 * deriving class. The design functions set coefficients, run() advances the filters and histories,
 * and reset() clears what run() has built up.
 */
#include "camfirm/drivers/FOCUS/aps/CApsControllerFeedForward.h"

#include <algorithm>

namespace {

constexpr std::uint32_t kArchitectureBits = 0xF;
constexpr float kObserverPole = 0.8018736f;

template <std::size_t kLength>
void Remember(std::array<float, kLength>& history, float value) {
  // Shifting comes first so that the old front survives at index 1; index n is then n steps old.
  std::shift_right(history.begin(), history.end(), 1);
  history.front() = value;
}

}  // namespace

CApsControllerFeedForward::CApsControllerFeedForward(std::size_t referenceDelay, float observerGain)
    : observerPoles_{.gain = observerGain, .zero1 = {-1, 0}, .zero2 = {}, .pole1 = {kObserverPole, 0}, .pole2 = {}},
      referenceDelay_(referenceDelay) {
  commandLowPass_.b = observerGain;
  commandLowPass_.a = kObserverPole;
}

float CApsControllerFeedForward::run(float reference, float measured, float* feedForward) {
  float command = 0, ahead = 0;
  if (architecture_ == APS_ARCH_PASS_THROUGH) {
    ahead = reference;
  } else if (feedForwardOn_) {
    Remember(references_, CalculateBiquadFilter(reference, &referenceFilter_));
    ahead = CalculateBicubeFilter(reference, &feedForwardInverse_) + FeedForwardExtra(references_.front());
    if (architecture_ != APS_ARCH_FEED_FORWARD_ONLY) command = run(references_[referenceDelay_], measured);
  } else {
    command = run(reference, measured);
  }

  if (observerOn_) {
    const float observed = CalculateBicubeFilter(measured, &observerInverse_) + ObservedExtra(measured);
    Remember(commands_, CalculateLpf1Tustin(command + ahead, &commandLowPass_));
    // back() is the filtered drive of two steps ago, since this step's was just put in front.
    disturbance_ = observed - commands_.back();
    command -= disturbance_;
  }
  // The returned command leaves the feed-forward out; with plain feedback it is reported as 0.
  if (feedForward) *feedForward = ahead;
  return command;
}

void CApsControllerFeedForward::reset() {
  ResetBiquadFilter(&referenceFilter_);
  ResetBicubeFilter(&feedForwardInverse_);
  ResetBicubeFilter(&observerInverse_);
  ResetDOBLPFFilter(&commandLowPass_);
  references_ = {};
  commands_ = {};
  disturbance_ = 0;
}

void CApsControllerFeedForward::setControlArch(APSControlArchTypes architecture) {
  // 0x13 becomes 3, which turns both additions on; 6 to 15 turn on neither and leave plain
  // feedback.
  architecture_ = static_cast<APSControlArchTypes>(architecture & kArchitectureBits);
  observerOn_ = architecture_ == APS_ARCH_OBSERVER || architecture_ == APS_ARCH_FEED_FORWARD_OBSERVER;
  feedForwardOn_ = architecture_ >= APS_ARCH_FEED_FORWARD && architecture_ <= APS_ARCH_PASS_THROUGH;
}

void CApsControllerFeedForward::ReferenceFilterDesign(const sBiquadPoles& lowPass) {
  const auto real = [](const CComplex& z) { return static_cast<float>(z.GetReal()); };
  const auto gain = static_cast<float>(lowPass.gain);
  referencePoles_ = lowPass;
  // Assigning through the base type replaces the coefficients only. Poles at 0.8 and 0.8 give a1 =
  // 1.6 and a2 = -0.64.
  static_cast<sBiquadCoeff&>(referenceFilter_) = {.b0 = 0,
                                                  .b1 = gain,
                                                  .b2 = -gain * real(lowPass.zero1),
                                                  .a1 = real(lowPass.pole1 + lowPass.pole2),
                                                  .a2 = -real(lowPass.pole1 * lowPass.pole2)};
}

void CApsControllerFeedForward::InverseDesign(sBicubePoles plant, const sBiquadPoles& lowPass, sBicubeFilter* filter) {
  // Inverting swaps zeros and poles, so the low-pass's poles go in as zeros, in place of the
  // plant's own second and third.
  plant.gain /= lowPass.gain;
  plant.zero2 = lowPass.pole1;
  plant.zero3 = lowPass.pole2;
  GetInvCubicFilterCoeffs(plant, filter);
}
