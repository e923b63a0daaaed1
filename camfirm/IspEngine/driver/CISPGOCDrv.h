#pragma once

#include <cstdint>

#include "camfirm/common/misc/PixelFormats.h"
#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"

// The defaults keep their parameters' names, which document the interface.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter"

// A gain, offset and clip stage within a processing block.
class CISPGOCDrv : public CObject {
 public:
  // `window` is the sub-block's first register in a shadow image.
  CISPGOCDrv(const char* name, CObject* parent, std::uint32_t* window) : CObject(name, parent), window_(window) {}

  virtual void Enable(bool on) = 0;
  virtual void RegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) = 0;
  virtual void RegionGet(sBTRect* region) = 0;
  virtual void GainSet(eColorChannel channel, std::uint16_t gain) = 0;  // also clears the channel's shift
  virtual void GainShiftSet(eColorChannel channel, std::uint16_t shift) {}
  virtual void GainGet(std::uint16_t gains[4]) = 0;
  virtual void OffsetsSet(eColorChannel channel, std::uint32_t beforeGain, std::uint32_t afterGain) = 0;
  virtual void ClipsSet(eColorChannel channel, std::uint32_t low, std::uint32_t high) = 0;
  virtual std::uint32_t GetLowCount(eColorChannel channel) = 0;  // of clipped pixels
  virtual std::uint32_t GetHighCount(eColorChannel channel) = 0;

 protected:
  std::uint32_t* const window_;
};

#pragma GCC diagnostic pop
