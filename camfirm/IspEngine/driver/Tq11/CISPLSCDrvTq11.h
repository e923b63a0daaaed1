#pragma once

#include "camfirm/IspEngine/driver/CISPLSCDrv.h"

// A lens-shading stage, whose table comes by DMA. Its writes reach the hardware only when the section is copied by
// force.
class CISPLSCDrvTq11 final : public CISPLSCDrv {
 public:
  using CISPLSCDrv::CISPLSCDrv;

  void Enable(bool on) override;
  void ConfigFirstPix(eFEFirstPixelType first) override;
  void RegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) override;
  void RegionGet(sBTRect* region) override;
  void GridIntervalSet(std::uint32_t stepX, std::uint32_t stepY) override;
  void GridOffsetSet(std::uint32_t x, std::uint32_t y) override;
  void GridSpacingSet(std::uint16_t x, std::uint16_t y) override;
  void GridAccessSet(std::uint16_t, std::uint16_t) override;
  void LSCTableSet(void*, std::uint32_t) override;
  void ConfigPixelFormat(eDMAPixelFormat, eFEPixelPackType) override;
};
