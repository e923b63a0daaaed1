#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

// Algorithm control, which configures the processing blocks for every frame. Nothing is behind it yet: every request
// succeeds.
class CAlgoControl : public CObject {
 public:
  using CObject::CObject;

  virtual int PropertyWrite(std::uint64_t channel, std::uint32_t id, std::uint32_t value);
  virtual int LTMRGBToneCurveEnable(std::uint64_t channel, bool on);
};
