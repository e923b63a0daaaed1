#pragma once

#include <cstdint>
#include <limits>

namespace Focus {

class Dump;

// Keeps the outer loop from pressing the lens against its mechanical stops, which it learns from stalls.
//
// The measured position passes a low-pass. When the target has stood still for a settling window and the lens stays at
// least 3 µm short of it, with a residual that varies by less than 2 µm, the lens is resting on a stop: that end's
// clamp moves 10 µm inside the position, once until it is re-armed. A residual that varies more lengthens the window.
// All positions are Z.
class EndStopClamp {
 public:
  enum eMode { OFF = 0, ON = 1, REARM = 2 };

  struct Rules {
    std::uint16_t rearmedWindow = 10;                                       // samples
    std::int32_t longestTravel = std::numeric_limits<std::int32_t>::max();  // from the bottom clamp to a top stop
    bool rearmingClearsCounts = false;
  };

  explicit EndStopClamp(const Rules& rules) : rules_(rules) {}

  void ModeSet(int mode);
  std::int32_t Compute(std::int32_t target, std::int32_t measured);
  std::int32_t Bottom() const { return bottom_; }
  std::int32_t Top() const { return top_; }
  void Print(const Dump& dump) const;

 private:
  bool Settled();
  void WindowExtend();
  void StopLearn();

  Rules rules_;
  int mode_ = OFF;
  std::int32_t bottom_ = -100 * 256, top_ = 450 * 256;
  bool bottomArmed_ = true, topArmed_ = true;

  float filtered_ = 0;
  std::int32_t previousMeasured_ = 0;
  std::int32_t output_ = 0, previousOutput_ = 0;
  float residual_ = 0, residualMin_ = 0, residualMax_ = 0;
  bool still_ = false, previousStill_ = false;

  std::uint16_t settleCount_ = 0, settleWindow_ = 60;
  std::uint16_t extensions_ = 0, extensionLimit_ = 0, extensionBase_ = 60;
  std::uint16_t detections_ = 0;
};

}  // namespace Focus
