#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"

// The block that makes a small map of the picture's hues. It edits a window of the register image, which it does not
// own.
class CISPHueMapDrv : public CObject {
 public:
  CISPHueMapDrv(const char* name, CObject* parent, std::uint32_t* window) : CObject(name, parent), window_(window) {}

  virtual int Reset() = 0;
  virtual void Enable(bool on) = 0;
  virtual void SetSrcSize(std::uint32_t /* width */, std::uint32_t /* height */) {}
  virtual void Config(float /* gain */, const float /* weights */[3], int /* a */, int /* b */, int /* mode */) {}
  virtual void MCConfig(bool /* on */) {}

 protected:
  std::uint32_t* const window_;
};
