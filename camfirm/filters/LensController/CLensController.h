#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

// Moves the lenses. There is none yet.
class CLensController : public CObject {
 public:
  using CObject::CObject;

  virtual int Suspend(std::uint64_t channel) = 0;
};
