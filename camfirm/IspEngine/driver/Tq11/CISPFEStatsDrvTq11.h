#pragma once

#include <cstdint>

#include "camfirm/IspEngine/driver/CISPFEStatsDrv.h"
#include "camfirm/IspEngine/driver/Tq11/BlockRegisters.h"

// One of the two statistics units of generation 11. Construction resets it in `image`, which must outlive the driver.
// Indices are not checked. Results come from the image of SetReadRegConfig; without one, reading a table fails and
// reading a window's results stops the firmware.
class CISPFEStatsDrvTq11 final : public CISPFEStatsDrv {
 public:
  static constexpr std::uint32_t kBases[] = {0x1'C000, 0x2'8000};

  CISPFEStatsDrvTq11(const char* name, CObject* parent, CIspHWRegConfigTq11* image, std::uint32_t base);

  int Reset() override;
  int Standby(bool) override;
  void DMAInfo() override;
  void HostMetaDataDMAConfigInfoSet(std::uint64_t, const HostMetaData&) override;
  void RegisterBankSelect(eRegisterBankSelection) override;
  void Config(std::uint16_t width, std::uint16_t height, eFEFirstPixelType first, std::uint16_t frameWidth,
              std::uint16_t frameHeight) override;
  void StatBESrcFrameSizeSet(std::uint16_t width, std::uint16_t height) override;
  int AFLutMemAccess(std::uint32_t* data, std::uint32_t, std::uint32_t count, bool write) override;
  int ColorHistMemAccess(std::uint32_t* data, std::uint32_t, std::uint32_t count, bool write) override;
  int ComponentHistMemAccess(std::uint32_t* data, std::uint32_t, std::uint32_t count, bool write) override;
  int SLinMemAccess(eFEStatsChannel channel, std::uint32_t* data, std::uint32_t, std::uint32_t count, bool) override;
  void SetCSCGamma(const std::uint16_t* table, std::uint16_t count) override;
  void SlinEnable(bool on) override;
  void DPREnable(bool on) override;
  void DecimationClipPreserveSet(bool on) override;
  void DecimationConfig(std::uint8_t horizontal, std::uint8_t vertical) override;
  void DecimationGet(std::uint8_t* horizontal, std::uint8_t* vertical) override;
  void SDECRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) override;
  void CCMCoefficientsSet(const std::int16_t matrix[9]) override;
  void CCMCoefficientsGet(std::int16_t matrix[9]) override;
  void csc2CoefficientsSet(const std::int16_t matrix[9]) override;
  void csc2CoefficientsGet(std::int16_t matrix[9]) override;
  void CCMOffsetSet(const std::int32_t before[3], const std::int32_t after[3]) override;
  void CCMOffsetGet(std::int32_t before[3], std::int32_t after[3]) override;
  void CSC2OffsetSet(const std::int32_t before[3], const std::int32_t after[3]) override;
  void CSC2OffsetGet(std::int32_t before[3], std::int32_t after[3]) override;
  void CSCSet(const sFEStatCSCConfig* config) override;
  void CSCGet(sFEStatCSCConfig* config) override;
  void CSC2Set(const sFEStatCSC2Config* config) override;
  void CSC2Get(sFEStatCSC2Config* config) override;
  void PixelFilterConfig(std::uint32_t filter, eFEStatsColor color, eFEStatsPFCondSel condition, bool flag) override;
  void PixelFilterWinConfig(std::uint32_t filter, std::uint32_t c1Min, std::uint32_t c1Max, std::uint32_t c2Min,
                            std::uint32_t c2Max, std::int32_t c1Delta, std::int32_t c2Delta, std::int32_t offset,
                            std::int32_t distanceMax) override;
  void PixelFilterLumaMinMaxConfig(std::uint32_t filter, std::uint16_t min, std::uint16_t max) override;
  void AWBAECongfig(std::uint32_t window, bool on) override;
  void AWBAEWindowCongfig(std::uint32_t window, std::uint16_t x0, std::uint16_t y0, std::uint16_t x1,
                          std::uint16_t y1) override;
  void AWBAEPixelFilterSel(std::uint32_t window, std::uint8_t a, std::uint8_t b, std::uint8_t c,
                           std::uint8_t d) override;
  void AWBAEStatsDBOffsetSet(const std::int32_t offsets[6][3]) override;
  void AWBAEStatsDBOffsetGet(std::int32_t offsets[6][3]) override;
  void AWBAEStatsDBGainSet(const std::int32_t gains[6][3]) override;
  void AWBAEStatsDBGainGet(std::int32_t gains[6][3]) override;
  void TileRegisonSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) override;
  void TileIntervalSet(std::uint16_t vertical, std::uint16_t horizontal) override;
  void TilePixelFilterSel(std::uint8_t a, std::uint8_t b, std::uint8_t c, std::uint8_t d) override;
  void AFTileRegisonSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) override;
  void AFTileIntervalSet(std::uint16_t vertical, std::uint16_t horizontal) override;
  void AFTileOutSelectSet(eAFTileOutSelMode mode) override;
  void AFTileIntegralModeSet(eAFTileOutSelMode mode, bool on) override;
  void HistogramEnable(bool on) override;
  void HistogramConfig(eFEStatsColor color) override;
  void HistogramConfigGet(eFEStatsColor* color) override;
  void HistogramScaleOffsetSet(std::uint32_t channel, std::uint32_t scale, std::uint16_t offset) override;
  void HistogramScaleOffsetGet(std::uint32_t channel, std::uint32_t* scale, std::uint16_t* offset) override;
  void HistogramRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) override;
  void Histogram0BConfig(eFEStatsColor color) override;
  void Histogram0BConfigGet(eFEStatsColor* color) override;
  void Histogram0BScaleOffsetSet(std::uint32_t channel, std::uint32_t scale, std::uint16_t offset) override;
  void Histogram0BScaleOffsetGet(std::uint32_t channel, std::uint32_t* scale, std::uint16_t* offset) override;
  void Histogram0BRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) override;
  void Histogram1Enable(bool) override;
  void Histogram1ScaleOffsetSet(std::uint32_t, std::uint32_t, std::uint16_t) override;
  void Histogram1ScaleOffsetGet(std::uint32_t, std::uint32_t* scale, std::uint16_t* offset) override;
  void Histogram1RegionSet(std::uint16_t, std::uint16_t, std::uint16_t, std::uint16_t) override;
  void ColorHistogramEnable(bool on) override;
  void ColorHistogramRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) override;
  void ColorHistograLumaThresholdSet(std::int32_t index, std::uint16_t threshold) override;
  void ColorHistogramConfig(eFEStatsColor color) override;
  void ColorHistograZoomPanControl(std::uint16_t zoomX, std::uint16_t panX, std::uint16_t zoomY,
                                   std::uint16_t panY) override;
  void SetColorHistConfig(const sFEStatColorHistConfig* config) override;
  void GetColorHistConfig(sFEStatColorHistConfig* config) override;
  void LumaRowSumEnable(bool on) override;
  void LumaColSumEnable(bool on) override;
  void LumaRowSumRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) override;
  void ThumbnailRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) override;
  void ThumbnailEnable(std::uint16_t index, bool on) override;
  void ThumbnailDownsampleFactorSet(std::uint16_t factorX, std::uint16_t factorY) override;
  void ThumbnailConfig(std::uint16_t index, eFEStatsThumbnailGenSel generator,
                       eFEStatsThumbnailInputSel input) override;
  void LocalHistRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) override;
  void LocalHistogramEnable(bool on) override;
  void LocalHistogramConfig(eFEStatsLocalHistInputSel input) override;
  void LocalHistogramBlockSizeSet(std::uint16_t width, std::uint16_t height) override;
  void LocalStatCCMSet(const std::int32_t matrix[9]) override;
  void LocalStatOffsetSet(const std::int32_t before[3], const std::int32_t after[3]) override;
  void LTMCoeffAvgYSet(std::int16_t red, std::int16_t green, std::int16_t blue) override;

  void AFCongfig(std::uint32_t window, bool on) override;
  void AFWindowCongfig(std::uint32_t window, std::uint16_t x0, std::uint16_t y0, std::uint16_t x1,
                       std::uint16_t y1) override;
  void AFHorzFiltSumModeSet(std::uint16_t windowMask, bool a, bool b, bool c, bool d) override;
  void AFBayerYSumModeSet(std::uint16_t window, std::uint8_t a, std::uint8_t b) override;
  void AFCamYSumModeSet(std::uint16_t window, std::uint8_t a, std::uint8_t b) override;
  void AFBayerY_FIRBP_HIIR_VIIR_SumModeSet(std::uint16_t window, std::uint8_t a, std::uint8_t b, std::uint8_t c,
                                           std::uint8_t d) override;
  void AFSumEnableSet(bool on) override;
  void AFSum2EnableSet(bool on) override;
  void AFCountValidPixEnableSet(bool on) override;
  void AFCountCamYValidPixEnableSet(bool on) override;
  void AFTileConfigHorizSumModeSet(bool a, bool b, bool c, bool d) override;
  void AFTileConfigBayerYSumModeSet(bool a, bool b, bool c, bool d, bool e, bool f) override;
  void AFTileConfigCamYSumModeSet(bool a, bool b) override;
  void AFTileCountValidPixEnableSet(bool on) override;
  void AFTileCountCamYValidPixEnableSet(bool on) override;
  void AFInSelSet(std::uint32_t input) override;
  void AFLutEnable(bool on) override;
  void AFHorzFiltEnableSet(bool a, bool b, bool c, bool d) override;
  void AFCamYFiltEnableSet(bool a, bool b) override;
  void AFBayerYFiltEnableSet(bool a, bool b) override;
  void AFBayerYBPFiltEnableSet(bool a, bool b) override;
  void AFBayerYHIIRFiltEnableSet(bool on) override;
  void AFBayerYVIIRFiltEnableSet(bool on) override;
  void AFFiltIIRBoundarySet(std::uint8_t mode) override;
  void AFCamYOutputFunctionSet(std::uint8_t a, std::uint8_t b, std::uint8_t c, std::uint8_t d) override;
  void AFBayerYOutputFunctionSet(std::uint8_t a, std::uint8_t b, std::uint8_t c, std::uint8_t d, std::uint8_t e,
                                 std::uint8_t f) override;
  void AFBayerY_FIRBP_VIIR_OutputFunctionSet(std::uint8_t a, std::uint8_t b, std::uint8_t c, std::uint8_t d,
                                             std::uint8_t e, std::uint8_t f) override;
  void AFYBPConfigSet(std::uint8_t a, std::uint8_t b, std::uint8_t c, std::uint8_t d) override;
  void AFbayerYCSCCoeffSet(const std::int16_t weights[3]) override;
  void AFbayerYCSCCoeffGet(std::int16_t weights[3]) override;
  void AFHorzFiltCoefSet(const std::int16_t coefficients[4][4]) override;
  void AFHorzFiltCoefGet(std::int16_t coefficients[4][4]) override;
  void SetAF2DFilterCoef(eFEAF2DFitlerColorSpace space, std::uint16_t filter,
                         const std::int16_t coefficients[9]) override;
  void GetAF2DFilterCoef(eFEAF2DFitlerColorSpace space, std::uint16_t filter, std::int16_t coefficients[9]) override;
  void SetAFYBPHorizCoeff(eFEAF2DFitlerColorSpace space, std::uint16_t filter,
                          const std::int16_t coefficients[8]) override;
  void GetAFYBPHorizCoeff(eFEAF2DFitlerColorSpace space, std::uint16_t filter, std::int16_t coefficients[8]) override;
  void SetAFYBPVertCoeff(eFEAF2DFitlerColorSpace space, std::uint16_t filter,
                         const std::int16_t coefficients[3]) override;
  void GetAFYBPVertCoeff(eFEAF2DFitlerColorSpace space, std::uint16_t filter, std::int16_t coefficients[3]) override;
  void AFHIIRCoeffSet(eFEAF2DFitlerColorSpace space, std::uint16_t filter, const std::int16_t coefficients[6]) override;
  void AFHIIRCoeffGet(eFEAF2DFitlerColorSpace space, std::uint16_t filter, std::int16_t coefficients[6]) override;
  void AFVIIRCoeffSet(eFEAF2DFitlerColorSpace space, std::uint16_t filter, const std::int16_t coefficients[6]) override;
  void AFVIIRCoeffGet(eFEAF2DFitlerColorSpace space, std::uint16_t filter, std::int16_t coefficients[6]) override;
  void AFThdModeSet(std::uint8_t a, std::uint8_t b, std::uint8_t c, std::uint8_t d, std::uint8_t e,
                    std::uint8_t f) override;
  void AFbayerYThdF0Set(std::uint32_t threshold) override;
  void AFbayerYThdF1Set(std::uint32_t threshold) override;
  void AFcamYThdF0Set(std::uint32_t threshold) override;
  void AFcamYThdF1Set(std::uint32_t threshold) override;
  void AFhiirBayerYThdSet(std::uint32_t threshold) override;
  void AFviirBayerYThdSet(std::uint32_t threshold) override;
  void AFCamYFiltClipThresSet(std::uint16_t threshold) override;
  void AFBayerYFiltClipThresSet(std::uint16_t threshold) override;
  void AFHorzFiltThdSet(std::uint16_t a, std::uint16_t b, std::uint16_t c, std::uint16_t d) override;
  void AFHorzClipThresSet(std::uint16_t red, std::uint16_t green, std::uint16_t blue) override;

  void AWBAEStatsGet(_AEAWB_Stat_Elem* element, std::uint16_t window) override;
  void AFStatsGet(_AF_Stat_Elem_Tq10* element, std::uint16_t window) override;
  void AFStatsGet_8Bit(_AF_Stat_Elem_8Bit_Tq10* element, std::uint16_t window) override;
  std::uint32_t DefectivePixelsGet(eFEStatsChannel channel) override;
  void StatsHdrGet(_FE_3A_Stats_Tq11* record) override;
  void StatsAFHdrUpdate(_FE_3A_Stats_Tq11* record) override;
  void RegionGet(eCFEStatComponent component, sBTRect* region) override;
  bool IsAWBAEWindowEnable(std::uint32_t window) override;
  bool IsAFWindowEnable(std::uint32_t window) override;
  void AWBAEWindowGet(std::uint32_t window, sBTRect* region) override;
  void AFWindowGet(std::uint32_t window, sBTRect* region) override;

 private:
  // As the first unit numbers them.
  enum Table : std::uint32_t {
    kLinearisationTable = 0,
    kGammaTable = 5,
    kColorHistTable = 6,
    kAfTable = 8,
    kComponentHistTable = 9
  };

  std::uint32_t TableId(Table table) const;
  int TableAccess(Table table, std::uint32_t* data, std::uint32_t count, bool write);
  BlockRegisters Results() const;

  const BlockRegisters regs_;
};
