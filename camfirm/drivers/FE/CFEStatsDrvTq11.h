/*
 * Joins the settings inherited from UnitSettings with the drivers of the unit's DMA channels and
 * processing blocks, which are members here and are handed out by pointer. A bank is chosen on
 * this class, which passes the choice on to the DMA, black level and shading drivers. A frame's
 * set-up then goes through the setters and ends with ImageShow. Methods for blocks that this
 * generation lacks are empty, so a call to them compiles and changes nothing.
 */
#pragma once

#include <cstdint>

#include "camfirm/drivers/FE/CFEStatsDrv.h"
#include "camfirm/drivers/FE/CGOCDrvTq11.h"
#include "camfirm/drivers/FE/CLSCDrvTq11.h"
#include "camfirm/drivers/FE/CPDPDrvTq11.h"
#include "camfirm/drivers/FE/FEStatsImage.h"
#include "camfirm/drivers/FE/StatsUnitSettings.h"

// A front-end statistics unit as one camera sets it up. Settings go into the camera's image of the unit, which reaches
// the selected bank with ImageShow; DMA transfers are programmed directly, and results are read there. The operations
// mean what those of CISPFEStatsDrv mean; callers check their indices. Pipes 1 and 2 have the upper copy of the
// registers as bank 0.
class CFEStatsDrvTq11
    : public StatsRegisters::UnitSettings<CFEStatsDrv, FEStatsImage, /*offsetBits=*/32, /*firstCsc2Offset=*/3> {
 public:
  // The unit, 0 or 1, indexes the tables of register offsets without a check. The pipe decides
  // which copy of the registers counts as bank 0.
  CFEStatsDrvTq11(const char* name, CObject* parent, int pipe, int unit);
  ~CFEStatsDrvTq11() override;
  // Static, because after a suspension it may have to run while no driver exists.
  static void Resume();
  int Reset() override;
  int Standby(bool) override { return 0; }
  void RegisterBankSelect(eRegisterBankSelection bank) override;
  void ImageShow();  // when a frame's set-up is complete
  // Pulses a reset bit that the pipe selects. The registers need their settings again afterwards.
  void ProcBlockReset(int pipe);
  void DMAInfo();
  void RegDump();

  // The pointers returned here and below refer to members, so they end with this driver and must
  // not be deleted.
  CDMADrv* DMASrcGet() { return &rawDma_; }
  CDMADrv* DMADstGet() { return &outDma_; }
  CGOCDrv* BLCDrvGet() { return &blc_; }
  CGOCDrv* IBLCDrvGet() { return &iblc_; }
  CGOCDrv* AFIBLCDrvGet() { return &afIblc_; }
  CLSCDrv* LSCDrvGet() { return &lsc_; }
  CPDPDrvTq11* PDPDrvGet() { return &pdp_; }

  void Config(std::uint16_t width, std::uint16_t height, eFEFirstPixelType first) { InputSet(width, height, first); }
  // Changes the image only. The DMA block's copy of the control word follows in ImageShow.
  void Histogram0BEnable(bool on) { regs_.Set(StatsRegisters::kHist0B.control, StatsRegisters::kEnable, on); }
  void AFbayerYBPThdSet(std::uint16_t filter, std::uint32_t threshold);

  void SLinMemAccess(eFEStatsChannel channel, std::uint32_t* data, std::uint32_t start, std::uint32_t count,
                     bool write);
  void AFLutMemAccess(std::uint32_t* data, std::uint32_t start, std::uint32_t count, bool write);
  void SetCSCGamma(const std::uint16_t* table, std::uint16_t count);

  void AWBAEStatsGet(_AEAWB_Stat_Elem* element, std::uint32_t window);
  void AFStatsGet(_AF_Stat_Elem_Tq10* element, std::uint32_t window);
  void AFStatsGet_8Bit(_AF_Stat_Elem_8Bit_Tq10* element, std::uint32_t window);
  std::uint32_t DefectivePixelsGet(eFEStatsChannel channel);
  void ColorHistMemAccess(std::uint32_t* data, std::uint32_t start, std::uint32_t count, bool write);
  void ComponentHistMemAccess(std::uint32_t* data, std::uint32_t start, std::uint32_t count, bool write);

  void StatsDMATransfer(void* misc, void* tiles, std::uint32_t miscBytes, std::uint32_t tileBytes, std::uint32_t rows,
                        std::uint32_t columns);
  void ThumbnailDMATransfer(void* address, std::uint32_t bytes);
  void LocalHistogramDMATransfer(void* address, std::uint32_t bytes);
  // Takes an address that the DMA already understands, unlike the transfers above, which convert a
  // pointer.
  void AFTileDMATransfer(std::uint32_t address, std::uint32_t bytes);
  void AFTileDMAOutputEnable(bool on);
  void TileMiscStatDMAOutputEnable(bool on);

  // This generation lacks these blocks.
  void HostMetaDataDMAConfigInfoSet(std::uint64_t, const HostMetaData&) {}
  void DPRThresholdSet(eFEStatsChannel, std::uint8_t, std::uint16_t) {}
  void Histogram1Enable(bool) {}
  void Histogram1ScaleOffsetSet(std::uint32_t, std::uint32_t, std::uint16_t) {}
  // Leaves the caller's scale and offset as they were, so they need a value beforehand.
  void Histogram1ScaleOffsetGet(std::uint32_t, std::uint32_t*, std::uint16_t*) {}
  void Histogram1RegionSet(std::uint16_t, std::uint16_t, std::uint16_t, std::uint16_t) {}
  void ComponentHist1MemAccess(std::uint32_t*, std::uint32_t, std::uint32_t, bool) {}
  void FPNSRegionSet(std::uint16_t, std::uint16_t, std::uint16_t, std::uint16_t) {}
  void FPNSEnable(bool) {}
  void FPNSConfigSet(const sCFEStatFPNSConfig*) {}
  void FPNSSizeSet(const sCFEStatFPNSSize*) {}
  // Reports 0 without looking at the buffer.
  std::uint32_t FPNSDMATransfer(void*) { return 0; }

 private:
  // Reads a register in the selected bank.
  auto Results() const {
    // The lambda holds its own copy of the base address. One obtained before a change of bank goes
    // on reading the old bank.
    return [registers = RegisterBlock{registerBase_}](std::uint32_t offset) { return registers.Read(offset); };
  }
  RegisterBlock Dma() const;
  std::uint64_t Address(std::uint32_t bank, std::uint32_t offset) const;
  void Table(std::uint32_t port, std::uint32_t component, std::uint32_t start, std::uint32_t* data, std::uint32_t count,
             bool write);
  void ResultTable(std::uint32_t port, std::uint32_t start, std::uint32_t* data, std::uint32_t count, bool write,
                   unsigned entryBits);
  static void DefaultsLoad(std::uint32_t bank, int unit);
  void Target(std::uint32_t output, std::uint32_t address, std::uint32_t units);

  // Has to stay above the block drivers: members are initialised in the order of declaration, and
  // their addresses are worked out from pipe_.
  const int pipe_;
  const int unit_;
  // True while a register dump is still due; RegDump clears it and Reset sets it.
  bool dumpArmed_ = true;
  CDMADrvTq11Src rawDma_;
  CDMADrvTq11Dst outDma_;
  // All three work on the image that the base refers to, as lsc_ does.
  CGOCDrvTq11 blc_, iblc_, afIblc_;
  CLSCDrvTq11 lsc_;
  CPDPDrvTq11 pdp_;
};
