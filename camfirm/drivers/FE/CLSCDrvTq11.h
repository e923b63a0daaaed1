#pragma once

#include "camfirm/drivers/FE/CDMADrvTq11.h"
#include "camfirm/drivers/FE/CLSCDrv.h"

class CLSCDrvTq11 : public CLSCDrv {
 public:
  CLSCDrvTq11(const char* name, CObject* parent, std::uint64_t bank0, std::uint64_t bank1, std::uint64_t dmaBank0,
              std::uint64_t dmaBank1, FEStatsImage* image = nullptr);

  void Enable(bool on) override;
  void ConfigFirstPix(eFEFirstPixelType first) override;
  void RegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) override;
  void RegionGet(sBTRect* region) override;
  void GridIntervalSet(std::uint16_t intervalX, std::uint16_t intervalY, std::uint32_t unused) override;
  void GridAccessSet(std::uint16_t, std::uint16_t) override {}
  void GridOffsetSet(std::uint32_t x, std::uint32_t y) override;
  void GridSpacingSet(std::uint16_t x, std::uint16_t y) override;
  void LSCTableSet(const void* table, std::uint32_t stride) override;
  void ConfigPixelFormat(eDMAPixelFormat format, eFEPixelPackType pack) override;
  void RegisterBankSelect(eRegisterBankSelection bank) override;
  void LSCDMASizeConfig() override;

 private:
  CDMADrvTq11Src gridDma_;
};

// The window of grid nodes that a region from (x0, y0) up to (x1, y1) needs, for the given values of the step, spacing
// phase and offset registers.
void GetLSCDMASetting(std::uint32_t stepX, std::uint32_t stepY, std::uint32_t phaseX, std::uint32_t phaseY,
                      std::uint32_t offsetX, std::uint32_t offsetY, std::uint32_t x0, std::uint32_t y0,
                      std::uint32_t x1, std::uint32_t y1, std::uint16_t* countX, std::uint16_t* countY,
                      std::uint16_t* firstX, std::uint16_t* firstY);
