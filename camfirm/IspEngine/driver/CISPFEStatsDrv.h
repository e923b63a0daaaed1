#pragma once

#include <cstdint>

#include "camfirm/IspEngine/driver/CISPDriver.h"
#include "camfirm/bases/CDeviceDriver.h"
#include "camfirm/common/misc/PixelFormats.h"
#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/drivers/FE/FEStatConfig.h"

class CISPGOCDrv;
class CISPLSCDrv;
class CISPPDPDrv;
class CIspHWRegConfig;
class HostMetaData;
struct _AEAWB_Stat_Elem;
struct _AF_Stat_Elem_8Bit_Tq10;
struct _AF_Stat_Elem_Tq10;
struct _FE_3A_Stats_Tq11;

// The defaults keep their parameters' names, which document the interface.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter"

// A statistics unit as the engine runs it. It has 8 windows for exposure and white balance, each with 4 of the 8 pixel
// filters, and 16 focus windows. Arguments named by letters are one mode bit or field for each filter of a kind, in the
// hardware's order.
class CISPFEStatsDrv : public CISPDriver {
 public:
  using CISPDriver::CISPDriver;

  virtual void SetReadRegConfig(CIspHWRegConfig* image) {
    readImage_ = image;
  }  // of the finished job whose results are read
  virtual void DMAInfo() = 0;
  virtual void HostMetaDataDMAConfigInfoSet(std::uint64_t channel, const HostMetaData& meta) = 0;
  virtual void RegisterBankSelect(eRegisterBankSelection bank) = 0;
  virtual int Standby(bool on) = 0;
  virtual void Config(std::uint16_t width, std::uint16_t height, eFEFirstPixelType first, std::uint16_t frameWidth,
                      std::uint16_t frameHeight) = 0;
  virtual void StatBESrcFrameSizeSet(std::uint16_t width, std::uint16_t height) {}  // after decimation

  // The sub-drivers belong to this one.
  virtual CISPGOCDrv* BLCDrvGet() { return blc_; }
  virtual CISPGOCDrv* IBLCDrvGet() { return iblc_; }
  virtual CISPGOCDrv* AFIBLCDrvGet() { return afIblc_; }
  virtual CISPLSCDrv* LSCDrvGet() { return lsc_; }
  virtual CISPPDPDrv* PDPDrvGet() { return pdp_; }

  // Results, and the description of what the unit is set to produce.
  virtual void AWBAEStatsGet(_AEAWB_Stat_Elem* element, std::uint16_t window) = 0;
  virtual void AFStatsGet(_AF_Stat_Elem_Tq10* element, std::uint16_t window) = 0;
  virtual void AFStatsGet_8Bit(_AF_Stat_Elem_8Bit_Tq10* element, std::uint16_t window) = 0;
  virtual void StatsHdrGet(_FE_3A_Stats_Tq11* record) = 0;
  virtual void StatsAFHdrUpdate(_FE_3A_Stats_Tq11* record) = 0;
  virtual void RegionGet(eCFEStatComponent component, sBTRect* region) = 0;
  virtual std::uint32_t DefectivePixelsGet(eFEStatsChannel channel) = 0;
  virtual int ColorHistMemAccess(std::uint32_t* data, std::uint32_t start, std::uint32_t count, bool write) = 0;
  virtual int ComponentHistMemAccess(std::uint32_t* data, std::uint32_t start, std::uint32_t count, bool write) = 0;
  virtual int ComponentHist1MemAccess(std::uint32_t* data, std::uint32_t start, std::uint32_t count, bool write) {
    return 0;
  }

  // The raw stages: linearisation, defective pixels, fixed-pattern noise and decimation.
  virtual void SlinEnable(bool on) = 0;
  virtual int SLinMemAccess(eFEStatsChannel channel, std::uint32_t* data, std::uint32_t start, std::uint32_t count,
                            bool write) = 0;
  virtual void DPREnable(bool on) = 0;
  virtual void DPRThresholdSet(eFEStatsChannel channel, std::uint8_t threshold, std::uint16_t value) {}
  virtual void FPNSRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {}
  virtual void FPNSEnable(bool on) {}
  virtual void FPNSConfigSet(const sCFEStatFPNSConfig* config) {}
  virtual void FPNSSizeSet(const sCFEStatFPNSSize* size) {}
  virtual void DecimationConfig(std::uint8_t horizontal, std::uint8_t vertical) = 0;
  virtual void DecimationGet(std::uint8_t* horizontal, std::uint8_t* vertical) = 0;
  virtual void SDECRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) = 0;
  virtual void DecimationClipPreserveSet(bool on) = 0;

  // Colour spaces. Matrices are given row by row.
  virtual void CCMCoefficientsSet(const std::int16_t matrix[9]) = 0;
  virtual void CCMCoefficientsGet(std::int16_t matrix[9]) = 0;
  virtual void CCMOffsetSet(const std::int32_t before[3], const std::int32_t after[3]) = 0;
  virtual void CCMOffsetGet(std::int32_t before[3], std::int32_t after[3]) = 0;
  virtual void CSCSet(const sFEStatCSCConfig* config) = 0;
  virtual void CSCGet(sFEStatCSCConfig* config) = 0;
  virtual void SetCSCGamma(const std::uint16_t* table, std::uint16_t count) = 0;
  virtual void CSC2Set(const sFEStatCSC2Config* config) = 0;
  virtual void CSC2Get(sFEStatCSC2Config* config) = 0;
  virtual void csc2CoefficientsSet(const std::int16_t matrix[9]) = 0;
  virtual void csc2CoefficientsGet(std::int16_t matrix[9]) = 0;
  virtual void CSC2OffsetSet(const std::int32_t before[3], const std::int32_t after[3]) = 0;
  virtual void CSC2OffsetGet(std::int32_t before[3], std::int32_t after[3]) = 0;

  // Pixel filters, the windows of exposure and white balance, and the tiles.
  virtual void PixelFilterConfig(std::uint32_t filter, eFEStatsColor color, eFEStatsPFCondSel condition, bool flag) = 0;
  virtual void PixelFilterWinConfig(std::uint32_t filter, std::uint32_t c1Min, std::uint32_t c1Max, std::uint32_t c2Min,
                                    std::uint32_t c2Max, std::int32_t c1Delta, std::int32_t c2Delta,
                                    std::int32_t offset, std::int32_t distanceMax) = 0;
  virtual void PixelFilterLumaMinMaxConfig(std::uint32_t filter, std::uint16_t min, std::uint16_t max) = 0;
  virtual void AWBAECongfig(std::uint32_t window, bool on) = 0;
  virtual bool IsAWBAEWindowEnable(std::uint32_t window) = 0;
  virtual void AWBAEWindowCongfig(std::uint32_t window, std::uint16_t x0, std::uint16_t y0, std::uint16_t x1,
                                  std::uint16_t y1) = 0;
  virtual void AWBAEWindowGet(std::uint32_t window, sBTRect* region) = 0;
  virtual void AWBAEPixelFilterSel(std::uint32_t window, std::uint8_t a, std::uint8_t b, std::uint8_t c,
                                   std::uint8_t d) = 0;
  virtual void AWBAEStatsDBOffsetSet(const std::int32_t offsets[6][3]) = 0;
  virtual void AWBAEStatsDBOffsetGet(std::int32_t offsets[6][3]) = 0;
  virtual void AWBAEStatsDBGainSet(const std::int32_t gains[6][3]) = 0;
  virtual void AWBAEStatsDBGainGet(std::int32_t gains[6][3]) = 0;
  virtual void TileRegisonSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) = 0;
  virtual void TileIntervalSet(std::uint16_t vertical, std::uint16_t horizontal) = 0;
  virtual void TilePixelFilterSel(std::uint8_t a, std::uint8_t b, std::uint8_t c, std::uint8_t d) = 0;

  // Histograms, and the sums of rows and columns.
  virtual void HistogramEnable(bool on) = 0;
  virtual void HistogramConfig(eFEStatsColor color) = 0;
  virtual void HistogramConfigGet(eFEStatsColor* color) = 0;
  virtual void HistogramScaleOffsetSet(std::uint32_t channel, std::uint32_t scale, std::uint16_t offset) = 0;
  virtual void HistogramScaleOffsetGet(std::uint32_t channel, std::uint32_t* scale, std::uint16_t* offset) = 0;
  virtual void HistogramRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) = 0;
  virtual void Histogram0BConfig(eFEStatsColor color) {}
  virtual void Histogram0BConfigGet(eFEStatsColor* color) {}
  virtual void Histogram0BScaleOffsetSet(std::uint32_t channel, std::uint32_t scale, std::uint16_t offset) {}
  virtual void Histogram0BScaleOffsetGet(std::uint32_t channel, std::uint32_t* scale, std::uint16_t* offset) {}
  virtual void Histogram0BRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {}
  virtual void Histogram1Enable(bool on) = 0;
  virtual void Histogram1ScaleOffsetSet(std::uint32_t channel, std::uint32_t scale, std::uint16_t offset) = 0;
  virtual void Histogram1ScaleOffsetGet(std::uint32_t channel, std::uint32_t* scale, std::uint16_t* offset) = 0;
  virtual void Histogram1RegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) = 0;
  virtual void ColorHistogramEnable(bool on) = 0;
  virtual void ColorHistogramConfig(eFEStatsColor color) = 0;
  virtual void ColorHistogramRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) = 0;
  virtual void ColorHistograLumaThresholdSet(std::int32_t index, std::uint16_t threshold) = 0;
  virtual void ColorHistograZoomPanControl(std::uint16_t zoomX, std::uint16_t panX, std::uint16_t zoomY,
                                           std::uint16_t panY) = 0;
  virtual void SetColorHistConfig(const sFEStatColorHistConfig* config) = 0;
  virtual void GetColorHistConfig(sFEStatColorHistConfig* config) = 0;
  virtual void LumaRowSumEnable(bool on) = 0;
  virtual void LumaColSumEnable(bool on) {}
  virtual void LumaRowSumRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) = 0;

  // Thumbnails and local histograms.
  virtual void ThumbnailRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) = 0;
  virtual void ThumbnailEnable(std::uint16_t index, bool on) = 0;
  virtual void ThumbnailConfig(std::uint16_t index, eFEStatsThumbnailGenSel generator,
                               eFEStatsThumbnailInputSel input) = 0;
  virtual void ThumbnailDownsampleFactorSet(std::uint16_t factorX, std::uint16_t factorY) = 0;
  virtual void LocalHistRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) = 0;
  virtual void LocalHistogramEnable(bool on) = 0;
  virtual void LocalHistogramConfig(eFEStatsLocalHistInputSel input) = 0;
  virtual void LocalHistogramBlockSizeSet(std::uint16_t width, std::uint16_t height) = 0;
  virtual void LocalStatCCMSet(const std::int32_t matrix[9]) = 0;
  virtual void LocalStatOffsetSet(const std::int32_t before[3], const std::int32_t after[3]) = 0;
  virtual void LTMCoeffAvgYSet(std::int16_t red, std::int16_t green, std::int16_t blue) = 0;

  // Focus windows.
  virtual void AFCongfig(std::uint32_t window, bool on) = 0;  // also stops the window's counting of valid pixels
  virtual bool IsAFWindowEnable(std::uint32_t window) = 0;
  virtual void AFWindowCongfig(std::uint32_t window, std::uint16_t x0, std::uint16_t y0, std::uint16_t x1,
                               std::uint16_t y1) = 0;
  virtual void AFWindowGet(std::uint32_t window, sBTRect* region) = 0;
  virtual void AFHorzFiltSumModeSet(std::uint16_t windowMask, bool a, bool b, bool c, bool d) = 0;
  virtual void AFBayerYSumModeSet(std::uint16_t window, std::uint8_t a, std::uint8_t b) = 0;
  virtual void AFCamYSumModeSet(std::uint16_t window, std::uint8_t a, std::uint8_t b) = 0;
  virtual void AFBayerY_FIRBP_HIIR_VIIR_SumModeSet(std::uint16_t window, std::uint8_t a, std::uint8_t b, std::uint8_t c,
                                                   std::uint8_t d) = 0;
  virtual void AFSumEnableSet(bool on) = 0;
  virtual void AFSum2EnableSet(bool on) = 0;
  virtual void AFCountValidPixEnableSet(bool on) = 0;
  virtual void AFCountCamYValidPixEnableSet(bool on) = 0;

  // Focus filters: horizontal ones, 3 x 3 ones on two kinds of luma, band passes (BP) and recursive ones (IIR).
  virtual void AFInSelSet(std::uint32_t input) = 0;
  virtual void AFLutEnable(bool on) = 0;
  virtual int AFLutMemAccess(std::uint32_t* data, std::uint32_t start, std::uint32_t count, bool write) = 0;
  virtual void AFbayerYCSCCoeffSet(const std::int16_t weights[3]) = 0;
  virtual void AFbayerYCSCCoeffGet(std::int16_t weights[3]) = 0;
  virtual void AFHorzFiltEnableSet(bool a, bool b, bool c, bool d) = 0;
  virtual void AFCamYFiltEnableSet(bool a, bool b) = 0;
  virtual void AFBayerYFiltEnableSet(bool a, bool b) = 0;
  virtual void AFBayerYBPFiltEnableSet(bool a, bool b) = 0;
  virtual void AFBayerYHIIRFiltEnableSet(bool on) = 0;
  virtual void AFBayerYVIIRFiltEnableSet(bool on) = 0;
  virtual void AFHorzFiltCoefSet(const std::int16_t coefficients[4][4]) = 0;
  virtual void AFHorzFiltCoefGet(std::int16_t coefficients[4][4]) = 0;
  virtual void SetAF2DFilterCoef(eFEAF2DFitlerColorSpace space, std::uint16_t filter,
                                 const std::int16_t coefficients[9]) = 0;
  virtual void GetAF2DFilterCoef(eFEAF2DFitlerColorSpace space, std::uint16_t filter, std::int16_t coefficients[9]) = 0;
  virtual void SetAFYBPHorizCoeff(eFEAF2DFitlerColorSpace space, std::uint16_t filter,
                                  const std::int16_t coefficients[8]) = 0;
  virtual void GetAFYBPHorizCoeff(eFEAF2DFitlerColorSpace space, std::uint16_t filter,
                                  std::int16_t coefficients[8]) = 0;
  virtual void SetAFYBPVertCoeff(eFEAF2DFitlerColorSpace space, std::uint16_t filter,
                                 const std::int16_t coefficients[3]) = 0;
  virtual void GetAFYBPVertCoeff(eFEAF2DFitlerColorSpace space, std::uint16_t filter, std::int16_t coefficients[3]) = 0;
  virtual void AFHIIRCoeffSet(eFEAF2DFitlerColorSpace space, std::uint16_t filter,
                              const std::int16_t coefficients[6]) = 0;
  virtual void AFHIIRCoeffGet(eFEAF2DFitlerColorSpace space, std::uint16_t filter, std::int16_t coefficients[6]) = 0;
  virtual void AFVIIRCoeffSet(eFEAF2DFitlerColorSpace space, std::uint16_t filter,
                              const std::int16_t coefficients[6]) = 0;
  virtual void AFVIIRCoeffGet(eFEAF2DFitlerColorSpace space, std::uint16_t filter, std::int16_t coefficients[6]) = 0;
  virtual void AFYBPConfigSet(std::uint8_t a, std::uint8_t b, std::uint8_t c, std::uint8_t d) = 0;
  virtual void AFFiltIIRBoundarySet(std::uint8_t mode) = 0;
  virtual void AFCamYOutputFunctionSet(std::uint8_t a, std::uint8_t b, std::uint8_t c, std::uint8_t d) = 0;
  virtual void AFBayerYOutputFunctionSet(std::uint8_t a, std::uint8_t b, std::uint8_t c, std::uint8_t d, std::uint8_t e,
                                         std::uint8_t f) = 0;
  virtual void AFBayerY_FIRBP_VIIR_OutputFunctionSet(std::uint8_t a, std::uint8_t b, std::uint8_t c, std::uint8_t d,
                                                     std::uint8_t e, std::uint8_t f) = 0;

  // Thresholds of the focus filters.
  virtual void AFThdModeSet(std::uint8_t a, std::uint8_t b, std::uint8_t c, std::uint8_t d, std::uint8_t e,
                            std::uint8_t f) = 0;
  virtual void AFHorzFiltThdSet(std::uint16_t a, std::uint16_t b, std::uint16_t c, std::uint16_t d) = 0;
  virtual void AFbayerYThdF0Set(std::uint32_t threshold) = 0;
  virtual void AFbayerYThdF1Set(std::uint32_t threshold) = 0;
  virtual void AFbayerYBPThdSet(std::uint16_t filter, std::uint32_t threshold) {}
  virtual void AFhiirBayerYThdSet(std::uint32_t threshold) = 0;
  virtual void AFviirBayerYThdSet(std::uint32_t threshold) = 0;
  virtual void AFcamYThdF0Set(std::uint32_t threshold) = 0;
  virtual void AFcamYThdF1Set(std::uint32_t threshold) = 0;
  virtual void AFBayerYFiltClipThresSet(std::uint16_t threshold) = 0;
  virtual void AFCamYFiltClipThresSet(std::uint16_t threshold) = 0;
  virtual void AFHorzClipThresSet(std::uint16_t red, std::uint16_t green, std::uint16_t blue) = 0;

  // Focus tiles.
  virtual void AFTileRegisonSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) = 0;
  virtual void AFTileIntervalSet(std::uint16_t vertical, std::uint16_t horizontal) = 0;
  virtual void AFTileOutSelectSet(eAFTileOutSelMode mode) {}
  virtual void AFTileIntegralModeSet(eAFTileOutSelMode mode, bool on) {}
  virtual void AFTileConfigHorizSumModeSet(bool a, bool b, bool c, bool d) = 0;
  virtual void AFTileConfigBayerYSumModeSet(bool a, bool b, bool c, bool d, bool e, bool f) = 0;
  virtual void AFTileConfigCamYSumModeSet(bool a, bool b) = 0;
  virtual void AFTileCountValidPixEnableSet(bool on) = 0;
  virtual void AFTileCountCamYValidPixEnableSet(bool on) = 0;

 protected:
  CIspHWRegConfig* readImage_ = nullptr;
  // The generation's driver creates them, as "PDP", "BLC", "LSC", "IBLC" and "AFIBLC".
  CISPPDPDrv* pdp_ = nullptr;
  CISPGOCDrv* blc_ = nullptr;
  CISPLSCDrv* lsc_ = nullptr;
  CISPGOCDrv* iblc_ = nullptr;
  CISPGOCDrv* afIblc_ = nullptr;
};

#pragma GCC diagnostic pop
