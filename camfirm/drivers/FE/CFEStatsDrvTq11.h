#pragma once

#include <initializer_list>
#include <utility>

#include "camfirm/IspEngine/driver/CISPFEStatsDrv.h"
#include "camfirm/drivers/FE/CFEStatsDrv.h"
#include "camfirm/drivers/FE/CGOCDrvTq11.h"
#include "camfirm/drivers/FE/CLSCDrvTq11.h"
#include "camfirm/drivers/FE/CPDPDrvTq11.h"
#include "camfirm/drivers/FE/FEStatsImage.h"

// A front-end statistics unit as one camera sets it up. Settings go into the camera's image of the unit, which reaches
// the selected bank with ImageShow; DMA transfers are programmed directly, and results are read there. The operations
// mean what those of CISPFEStatsDrv mean; callers check their indices. Pipes 1 and 2 have the upper copy of the
// registers as bank 0.
class CFEStatsDrvTq11 : public CFEStatsDrv {
 public:
  CFEStatsDrvTq11(const char* name, CObject* parent, int pipe, int unit);
  ~CFEStatsDrvTq11() override;
  static void Resume();
  int Reset() override;
  int Standby(bool) override { return 0; }
  void RegisterBankSelect(eRegisterBankSelection bank) override;
  void ImageShow();  // when a frame's set-up is complete
  void ProcBlockReset(int pipe);
  void DMAInfo();
  void RegDump();

  CDMADrv* DMASrcGet() { return &rawDma_; }
  CDMADrv* DMADstGet() { return &outDma_; }
  CGOCDrv* BLCDrvGet() { return &blc_; }
  CGOCDrv* IBLCDrvGet() { return &iblc_; }
  CGOCDrv* AFIBLCDrvGet() { return &afIblc_; }
  CLSCDrv* LSCDrvGet() { return &lsc_; }
  CPDPDrvTq11* PDPDrvGet() { return &pdp_; }

  void StatsHdrGet(_FE_3A_Stats_Tq11* header);
  void StatsAFHdrUpdate(_FE_3A_Stats_Tq11* header);
  void AWBAEStatsGet(_AEAWB_Stat_Elem* element, std::uint32_t window);
  void AFStatsGet(_AF_Stat_Elem_Tq10* element, std::uint32_t window);
  void AFStatsGet_8Bit(_AF_Stat_Elem_8Bit_Tq10* element, std::uint32_t window);
  std::uint32_t DefectivePixelsGet(eFEStatsChannel channel);
  void ColorHistMemAccess(std::uint32_t* data, std::uint32_t start, std::uint32_t count, bool write);
  void ComponentHistMemAccess(std::uint32_t* data, std::uint32_t start, std::uint32_t count, bool write);

  void TileRegisonSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1);
  void LumaRowSumRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1);
  void HistogramRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1);
  void Histogram0BRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1);
  void ColorHistogramRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1);
  void AFTileRegisonSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1);
  void ThumbnailRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1);
  void LocalHistRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1);
  void SDECRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1);
  void AWBAEWindowCongfig(std::uint32_t window, std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1);
  void AWBAEWindowGet(std::uint32_t window, sBTRect* region);
  bool IsAWBAEWindowEnable(std::uint32_t window);
  void AFWindowCongfig(std::uint32_t window, std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1);
  void AFWindowGet(std::uint32_t window, sBTRect* region);
  bool IsAFWindowEnable(std::uint32_t window);
  void AWBAECongfig(std::uint32_t window, bool on);
  void AFCongfig(std::uint32_t window, bool on);
  void AFHorzFiltSumModeSet(std::uint16_t windows, bool a, bool b, bool c, bool d);
  void AFBayerYSumModeSet(std::uint32_t window, std::uint8_t a, std::uint8_t b);
  void AFCamYSumModeSet(std::uint32_t window, std::uint8_t a, std::uint8_t b);
  void AFBayerY_FIRBP_HIIR_VIIR_SumModeSet(std::uint32_t window, std::uint8_t a, std::uint8_t b, std::uint8_t c,
                                           std::uint8_t d);
  void AFSumEnableSet(bool on);
  void AFSum2EnableSet(bool on);
  void AFCountValidPixEnableSet(bool on);
  void AFCountCamYValidPixEnableSet(bool on);
  void AFThdModeSet(std::uint8_t a, std::uint8_t b, std::uint8_t c, std::uint8_t d, std::uint8_t e, std::uint8_t f);
  void AFHorzFiltEnableSet(bool a, bool b, bool c, bool d);
  void AFCamYFiltEnableSet(bool a, bool b);
  void AFBayerYFiltEnableSet(bool a, bool b);
  void AFBayerYBPFiltEnableSet(bool a, bool b);
  void AFBayerYHIIRFiltEnableSet(bool on);
  void AFBayerYVIIRFiltEnableSet(bool on);
  void AFFiltIIRBoundarySet(bool on);
  void AFCamYOutputFunctionSet(bool a, bool b, bool c, bool d);
  void AFBayerYOutputFunctionSet(bool a, bool b, bool c, bool d, bool e, bool f);
  void AFBayerY_FIRBP_VIIR_OutputFunctionSet(bool a, bool b, bool c, bool d, bool e, bool f);
  void AFInSelSet(bool on);
  void AFTileConfigHorizSumModeSet(bool a, bool b, bool c, bool d);
  void AFTileConfigBayerYSumModeSet(bool a, bool b, bool c, bool d, bool e, bool f);
  void AFTileConfigCamYSumModeSet(bool a, bool b);
  void AFTileCountValidPixEnableSet(bool on);
  void AFTileCountCamYValidPixEnableSet(bool on);
  void LumaRowSumEnable(bool on);
  void LumaColSumEnable(bool on);
  void DecimationClipPreserveSet(bool on);
  void LocalHistogramEnable(bool on);
  void AFLutEnable(bool on);
  void SlinEnable(bool on);
  void DPREnable(bool on);
  void HistogramEnable(bool on);
  void Histogram0BEnable(bool on);
  void ColorHistogramEnable(bool on);
  void HistogramConfig(eFEStatsColor color);
  void HistogramConfigGet(eFEStatsColor* color);
  void HistogramScaleOffsetSet(std::uint32_t channel, std::uint32_t scale, std::uint16_t offset);
  void HistogramScaleOffsetGet(std::uint32_t channel, std::uint32_t* scale, std::uint16_t* offset);
  void Histogram0BConfig(eFEStatsColor color);
  void Histogram0BConfigGet(eFEStatsColor* color);
  void Histogram0BScaleOffsetSet(std::uint32_t channel, std::uint32_t scale, std::uint16_t offset);
  void Histogram0BScaleOffsetGet(std::uint32_t channel, std::uint32_t* scale, std::uint16_t* offset);
  void ColorHistogramConfig(eFEStatsColor color);
  void ColorHistograLumaThresholdSet(std::uint32_t index, std::uint16_t level);
  void ColorHistograZoomPanControl(std::uint32_t zoomX, std::uint32_t panX, std::uint32_t zoomY, std::uint32_t panY);
  void AFbayerYThdF0Set(std::uint32_t level);
  void AFbayerYThdF1Set(std::uint32_t level);
  void AFcamYThdF0Set(std::uint32_t level);
  void AFcamYThdF1Set(std::uint32_t level);
  void AFhiirBayerYThdSet(std::uint32_t level);
  void AFviirBayerYThdSet(std::uint32_t level);
  void AFCamYFiltClipThresSet(std::uint32_t level);
  void AFBayerYFiltClipThresSet(std::uint32_t level);
  void AFbayerYBPThdSet(std::uint16_t filter, std::uint32_t level);
  void AFHorzFiltThdSet(std::uint16_t a, std::uint16_t b, std::uint16_t c, std::uint16_t d);
  void AFHorzClipThresSet(std::uint16_t red, std::uint16_t green, std::uint16_t blue);
  void LTMCoeffAvgYSet(std::uint16_t red, std::uint16_t green, std::uint16_t blue);
  void AFHorzFiltCoefSet(const std::int16_t taps[4][4]);
  void AFHorzFiltCoefGet(std::int16_t taps[4][4]);
  void AFbayerYCSCCoeffSet(const std::int16_t values[3]);
  void AFbayerYCSCCoeffGet(std::int16_t values[3]);
  void CCMCoefficientsSet(const std::int16_t values[9]);
  void CCMCoefficientsGet(std::int16_t values[9]);
  void csc2CoefficientsSet(const std::int16_t values[9]);
  void csc2CoefficientsGet(std::int16_t values[9]);
  void SetAF2DFilterCoef(eFEAF2DFitlerColorSpace space, std::uint16_t filter, const std::int16_t taps[9]);
  void GetAF2DFilterCoef(eFEAF2DFitlerColorSpace space, std::uint16_t filter, std::int16_t taps[9]);
  void SetAFYBPHorizCoeff(eFEAF2DFitlerColorSpace space, std::uint16_t filter, const std::int16_t taps[8]);
  void SetAFYBPVertCoeff(eFEAF2DFitlerColorSpace space, std::uint16_t filter, const std::int16_t taps[3]);
  void AFHIIRCoeffSet(eFEAF2DFitlerColorSpace space, std::uint16_t filter, const std::int16_t taps[6]);
  void AFVIIRCoeffSet(eFEAF2DFitlerColorSpace space, std::uint16_t filter, const std::int16_t taps[6]);
  void GetAFYBPHorizCoeff(eFEAF2DFitlerColorSpace space, std::uint16_t filter, std::int16_t taps[8]);
  void GetAFYBPVertCoeff(eFEAF2DFitlerColorSpace space, std::uint16_t filter, std::int16_t taps[3]);
  void AFHIIRCoeffGet(eFEAF2DFitlerColorSpace space, std::uint16_t filter, std::int16_t taps[6]);
  void AFVIIRCoeffGet(eFEAF2DFitlerColorSpace space, std::uint16_t filter, std::int16_t taps[6]);
  void AFYBPConfigSet(std::uint8_t a, std::uint8_t b, std::uint8_t c, std::uint8_t d);
  void CCMOffsetSet(const std::int32_t before[3], const std::int32_t after[3]);
  void CSC2OffsetSet(const std::int32_t before[3], const std::int32_t after[3]);
  void CCMOffsetGet(std::int32_t before[3], std::int32_t after[3]);
  void CSC2OffsetGet(std::int32_t before[3], std::int32_t after[3]);
  void LocalStatOffsetSet(const std::int32_t before[3], const std::int32_t after[3]);
  void LocalStatCCMSet(const std::int32_t matrix[9]);
  void AWBAEStatsDBOffsetSet(const std::int32_t values[6][3]);
  void AWBAEStatsDBGainSet(const std::int32_t values[6][3]);
  void AWBAEStatsDBOffsetGet(std::int32_t values[6][3]);
  void AWBAEStatsDBGainGet(std::int32_t values[6][3]);
  void AWBAEPixelFilterSel(std::uint32_t window, std::uint8_t a, std::uint8_t b, std::uint8_t c, std::uint8_t d);
  void TilePixelFilterSel(std::uint8_t a, std::uint8_t b, std::uint8_t c, std::uint8_t d);
  void TileIntervalSet(std::uint16_t vertical, std::uint16_t horizontal);
  void AFTileIntervalSet(std::uint16_t vertical, std::uint16_t horizontal);
  void AFTileOutSelectSet(eAFTileOutSelMode mode);
  void AFTileIntegralModeSet(eAFTileOutSelMode mode, bool on);
  void PixelFilterConfig(std::uint32_t filter, eFEStatsColor color, eFEStatsPFCondSel condition, bool flag);
  void PixelFilterLumaMinMaxConfig(std::uint32_t filter, std::uint16_t min, std::uint16_t max);
  void PixelFilterWinConfig(std::uint32_t filter, std::uint16_t c1Min, std::uint16_t c1Max, std::uint16_t c2Min,
                            std::uint16_t c2Max, std::uint32_t c1Delta, std::uint32_t c2Delta, std::uint32_t offset,
                            std::uint32_t distanceMax);
  void AFLutMemAccess(std::uint32_t* data, std::uint32_t start, std::uint32_t count, bool write);
  void SLinMemAccess(eFEStatsChannel channel, std::uint32_t* data, std::uint32_t start, std::uint32_t count,
                     bool write);
  void SetCSCGamma(const std::uint16_t* table, std::uint16_t count);
  void CSCSet(const sFEStatCSCConfig* config);
  void CSCGet(sFEStatCSCConfig* config);
  void CSC2Set(const sFEStatCSC2Config* config);
  void CSC2Get(sFEStatCSC2Config* config);
  void SetColorHistConfig(const sFEStatColorHistConfig* config);
  void GetColorHistConfig(sFEStatColorHistConfig* config);
  void DecimationConfig(bool horizontal, bool vertical);
  void DecimationGet(std::uint8_t* horizontal, std::uint8_t* vertical);
  void ThumbnailEnable(std::uint16_t index, bool on);
  void ThumbnailConfig(std::uint16_t index, eFEStatsThumbnailGenSel generator, eFEStatsThumbnailInputSel input);
  void ThumbnailDownsampleFactorSet(std::uint16_t factorX, std::uint16_t factorY);
  void LocalHistogramConfig(eFEStatsLocalHistInputSel input);
  void LocalHistogramBlockSizeSet(std::uint16_t width, std::uint16_t height);
  void Config(std::uint16_t width, std::uint16_t height, eFEFirstPixelType first);
  void StatBESrcFrameSizeSet(std::uint16_t width, std::uint16_t height);
  void StatsDMATransfer(void* misc, void* tiles, std::uint32_t miscBytes, std::uint32_t tileBytes, std::uint32_t rows,
                        std::uint32_t columns);
  void ThumbnailDMATransfer(void* address, std::uint32_t bytes);
  void LocalHistogramDMATransfer(void* address, std::uint32_t bytes);
  void AFTileDMATransfer(std::uint32_t address, std::uint32_t bytes);
  void AFTileDMAOutputEnable(bool on);
  void TileMiscStatDMAOutputEnable(bool on);
  void RegionGet(eCFEStatComponent component, sBTRect* region);

  // This generation lacks these blocks.
  void HostMetaDataDMAConfigInfoSet(std::uint64_t, const HostMetaData&) {}
  void DPRThresholdSet(eFEStatsChannel, std::uint8_t, std::uint16_t) {}
  void Histogram1Enable(bool) {}
  void Histogram1ScaleOffsetSet(std::uint32_t, std::uint32_t, std::uint16_t) {}
  void Histogram1ScaleOffsetGet(std::uint32_t, std::uint32_t*, std::uint16_t*) {}
  void Histogram1RegionSet(std::uint16_t, std::uint16_t, std::uint16_t, std::uint16_t) {}
  void ComponentHist1MemAccess(std::uint32_t*, std::uint32_t, std::uint32_t, bool) {}
  void FPNSRegionSet(std::uint16_t, std::uint16_t, std::uint16_t, std::uint16_t) {}
  void FPNSEnable(bool) {}
  void FPNSConfigSet(const sCFEStatFPNSConfig*) {}
  void FPNSSizeSet(const sCFEStatFPNSSize*) {}
  std::uint32_t FPNSDMATransfer(void*) { return 0; }

 private:
  RegisterBlock Unit() const { return {registerBase_, image_}; }
  RegisterBlock Dma() const;
  std::uint64_t Address(std::uint32_t bank, std::uint32_t offset) const;
  void Switch(std::uint32_t offset, std::initializer_list<std::pair<int, bool>> bits);
  void Rectangle(std::uint32_t start, std::uint32_t end, const sBTRegion& region, std::uint32_t mask);
  void Table(std::uint32_t port, std::uint32_t component, std::uint32_t start, std::uint32_t* data, std::uint32_t count,
             bool write);
  void ResultTable(std::uint32_t port, std::uint32_t start, std::uint32_t* data, std::uint32_t count, bool write,
                   unsigned entryBits);
  template <typename Element>
  void FocusResultsRead(Element& element, std::uint32_t window, bool wide);
  static void DefaultsLoad(std::uint32_t bank, int unit);
  void Target(std::uint32_t output, std::uint32_t address, std::uint32_t units);
  template <typename T>
  void Words(std::uint32_t offset, const T* values, std::uint32_t count, std::uint32_t mask = ~0u) {
    for (std::uint32_t i = 0; i < count; ++i) Unit().Write(offset + 4 * i, values[i] & mask);
  }
  template <typename T>
  void WordsRead(std::uint32_t offset, T* values, std::uint32_t count, std::uint32_t mask = ~0u) {
    for (std::uint32_t i = 0; i < count; ++i) values[i] = static_cast<T>(Unit().Read(offset + 4 * i) & mask);
  }

  const int pipe_;
  const int unit_;
  FEStatsImage* const image_;
  bool dumpArmed_ = true;
  CDMADrvTq11Src rawDma_;
  CDMADrvTq11Dst outDma_;
  CGOCDrvTq11 blc_, iblc_, afIblc_;
  CLSCDrvTq11 lsc_;
  CPDPDrvTq11 pdp_;
};
