#pragma once

#include "camfirm/bases/CAMFBase.h"

struct sBTRGB16 {
  std::uint16_t red = 0;
  std::uint16_t green = 0;
  std::uint16_t blue = 0;
};

// The white-balance filter, as others command it.
class CAWBBase : public CAMFBase {
 public:
  using CAMFBase::CAMFBase;

  virtual int PreflashRunCntSet(std::uint64_t channel, std::uint8_t first, std::uint8_t second, bool now);
  virtual int GainsUnderFlashSet(std::uint64_t channel, const sBTRGB16* gains, bool now);
};
