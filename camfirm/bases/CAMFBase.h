#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

// An algorithm filter that serves several channels. Its operations wait until its task has taken them. `now` false
// leaves them for its next frame. Nothing is behind it yet: every request succeeds.
class CAMFBase : public CObject {
 public:
  using CObject::CObject;

  virtual int ChannelStart(std::uint64_t channel);
  virtual int ChannelStop(std::uint64_t channel, int timeout);
  virtual int PropertyWrite(std::uint64_t channel, std::uint32_t id, std::uint32_t value, int timeout);
  virtual bool ChannelInMF(std::uint64_t channel) const;  // whether it serves the channel
};
