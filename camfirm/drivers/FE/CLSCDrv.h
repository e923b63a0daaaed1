#pragma once

#include "camfirm/common/misc/PixelFormats.h"
#include "camfirm/drivers/FE/CBankedBlockDrv.h"

// A lens-shading stage of the front end. It multiplies pixels by gains that a DMA fetches from a grid in memory.
class CLSCDrv : public CBankedBlockDrv {
 public:
  CLSCDrv(const char* name, CObject* parent, std::uint64_t bank0, std::uint64_t bank1, FEStatsImage* image)
      : CBankedBlockDrv(name, parent, bank0, bank1, image) {}

  virtual void DMAInfo() { Info(); }
  virtual void Enable(bool on) = 0;  // off also stops the grid DMA; on does not start it
  virtual void ConfigFirstPix(eFEFirstPixelType first) = 0;
  virtual void RegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) = 0;
  virtual void RegionGet(sBTRect* region) = 0;
  // Grid nodes lie interval + 1 pixels apart.
  virtual void GridIntervalSet(std::uint16_t intervalX, std::uint16_t intervalY, std::uint32_t unused) = 0;
  virtual void GridAccessSet(std::uint16_t x, std::uint16_t y) = 0;
  virtual void GridOffsetSet(std::uint32_t x, std::uint32_t y) = 0;
  virtual void GridSpacingSet(std::uint16_t x, std::uint16_t y) = 0;
  virtual void LSCTableSet(const void* table, std::uint32_t stride) = 0;  // null stops the grid DMA
  virtual void ConfigPixelFormat(eDMAPixelFormat format, eFEPixelPackType pack) = 0;
  // Limits the grid DMA to the nodes that the region needs. Call it after the region and the grid are set.
  virtual void LSCDMASizeConfig() {}
};
