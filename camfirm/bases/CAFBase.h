#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

// The focus filter, as others command it. Its operations wait until its task has taken them. `now` false leaves them
// for its next frame. Nothing is behind it yet: every request succeeds.
class CAFBase : public CObject {
 public:
  using CObject::CObject;

  virtual int OneShot(std::uint64_t channel, bool now);
};
