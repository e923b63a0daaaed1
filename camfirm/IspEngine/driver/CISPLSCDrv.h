#pragma once

#include <cstdint>

#include "camfirm/common/misc/PixelFormats.h"
#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"

// A lens-shading stage within a processing block.
class CISPLSCDrv : public CObject {
 public:
  // `window` is the sub-block's first register in a shadow image.
  CISPLSCDrv(const char* name, CObject* parent, std::uint32_t* window) : CObject(name, parent), window_(window) {}

  virtual void DMAInfo() {}
  virtual void Enable(bool on) = 0;
  virtual void ConfigFirstPix(eFEFirstPixelType first) = 0;
  virtual void RegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) = 0;
  virtual void RegionGet(sBTRect* region) = 0;
  virtual void GridIntervalSet(std::uint32_t stepX,
                               std::uint32_t stepY) = 0;  // grid cells per pixel, with 32 fraction bits
  virtual void GridAccessSet(std::uint16_t x, std::uint16_t y) = 0;
  virtual void GridOffsetSet(std::uint32_t x, std::uint32_t y) = 0;
  virtual void GridSpacingSet(std::uint16_t x, std::uint16_t y) = 0;
  virtual void LSCTableSet(void* table, std::uint32_t stride) = 0;
  virtual void ConfigPixelFormat(eDMAPixelFormat format, eFEPixelPackType pack) = 0;

 protected:
  std::uint32_t* const window_;
};
