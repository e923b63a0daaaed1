#pragma once

#include <array>

#include "camfirm/common/util/FilterDesign.h"
#include "camfirm/drivers/FOCUS/aps/CApsController.h"

// A feedback controller with the additions that APSControlArchTypes names.
//
// Feed-forward: the reference goes through a second-order low-pass, which is the motion that the lens is to make. The
// inverse plant gives the drive for that motion, and the feedback only corrects what remains. Disturbance observer: the
// inverse plant turns the measured position into the drive that would explain it. What that exceeds the commanded drive
// by, both through the same low-pass, is a disturbance and is subtracted.
class CApsControllerFeedForward : public CApsController {
 public:
  using CApsController::run;
  float run(float reference, float measured, float* feedForward) override;
  void reset() override;
  void setControlArch(APSControlArchTypes architecture) override;
  bool isFFWDEnabled() const override { return feedForwardOn_; }

 protected:
  static constexpr float kReferenceQ = 0.5f / 0.9f;

  // The feedback sees the filtered reference `referenceDelay` steps late, at most 4.
  CApsControllerFeedForward(std::size_t referenceDelay, float observerGain);

  // What a plant that is more than its inverse filter adds to the feed-forward, and to the observed drive.
  virtual float FeedForwardExtra(float /*filteredReference*/) { return 0; }
  virtual float ObservedExtra(float /*measured*/) { return 0; }

  void ReferenceFilterDesign(const sBiquadPoles& lowPass);  // keeps the filter's state

  // The filter that inverts `plant` and follows it by `lowPass`. The low-pass's zero must already stand among the
  // plant's poles, or cancel its second zero.
  static void InverseDesign(sBicubePoles plant, const sBiquadPoles& lowPass, sBicubeFilter* filter);

  APSControlArchTypes architecture_ = APS_ARCH_FEEDBACK;
  sBiquadPoles referencePoles_, observerPoles_;
  sBicubeFilter feedForwardInverse_, observerInverse_;
  sLpf1Tustin commandLowPass_;

 private:
  const std::size_t referenceDelay_;
  bool observerOn_ = false;
  bool feedForwardOn_ = false;
  sBiquadFilter referenceFilter_;
  std::array<float, 5> references_ = {};  // filtered, newest first
  std::array<float, 3> commands_ = {};    // likewise
  float disturbance_ = 0;
};
