#pragma once

#include <cstdint>

#include "camfirm/drivers/FOCUS/lens/RegisterPort.h"

struct sInnerLoopParams;

namespace Focus {

// A second-order section. Coefficients have 20 bits, 18 of them fraction.
struct AD5844NotchConfig {
  bool enable = false;
  std::uint32_t c[4] = {0x40000, 0, 0, 0};
};

// The register image and the state of the AD5844's own position loops. The chip forgets both at a reset.
struct AD5844InnerLoop {
  static constexpr std::int32_t kDefaultGain = 61830;
  enum eLoop { FOCUS, OIS };
  enum eInteraction { SELF, OIS_X, OIS_Y, kInteractions };

  struct Controller {
    void Take(const sInnerLoopParams& parameters);  // A notch that is disabled there keeps its setting.

    std::uint32_t gain = kDefaultGain;  // 19 bits, 14 of them fraction
    std::uint32_t pole = 390719;        // 19 bits, 18 of them fraction
    AD5844NotchConfig notches[2];
  };
  struct State {
    bool enabled = false;
    bool closed = false;
  };

  int Write(RegisterPort port) const;                           // the whole image, with both loops disabled
  static void SwitchesQueue(RegisterPort port, bool hallSwap);  // with both loops open
  void FocusGainWrite(RegisterPort port, float gain);
  bool InteractionQueue(RegisterPort port, eInteraction which, std::int16_t gain);  // false: it has not changed
  // These return 1 for a change that is not allowed. `operation` is for the log.
  int Enable(RegisterPort port, eLoop loop, bool on, const char* operation);
  int Close(RegisterPort port, eLoop loop, bool close, const char* operation);

  // Drive codes for each count of the focus sensor.
  void FeedSet(double codesPerCount);
  float Feed() const;

  std::int16_t oisInput[12] = {};
  Controller oisX, oisY, focus;
  std::uint8_t spinMode = 0;
  std::uint32_t feed = 0;  // signed, 20 bits, 14 of them fraction
  std::int16_t interaction[kInteractions] = {};
  State focusState, oisState;
};

}  // namespace Focus
