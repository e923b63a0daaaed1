#pragma once

#include <cstdint>

// Keeps the ISP engine from one of the raw inputs, through which its jobs read the frames of other cameras: from the
// input's registers in both banks, and so from the input itself. It is for one task; others may ask IsHeld.
class RawInputHold {
 public:
  // Waits for the end of the jobs that use the input. Returns false, and holds nothing, if they take too long.
  bool Take(std::uint32_t input);
  void Release();  // It may be called without a hold.
  bool IsHeld() const { return held_; }

 private:
  std::uint8_t section_ = 0;
  bool held_ = false;
};
