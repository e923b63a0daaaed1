#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

// An algorithm filter of one channel. Its operations wait until its task has taken them. `now` false leaves them for
// its next frame. Nothing is behind it yet: every request succeeds.
class CAFilterBase : public CObject {
 public:
  using CObject::CObject;

  virtual int UpdateSuspend(bool now);
  virtual int UpdateResume(bool now);
  virtual int PropertyWrite(std::uint32_t id, std::uint32_t value, int timeout);
};
