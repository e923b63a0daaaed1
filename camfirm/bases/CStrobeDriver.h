#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

// Base of the flash drivers.
class CStrobeDriver : public CObject {
 public:
  using CObject::CObject;

  static std::uint32_t strobe_hi_period_frames;  // how long one pulse may last
};
