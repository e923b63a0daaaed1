#pragma once

#include <array>
#include <cstdint>

#include "camfirm/IspEngine/driver/CISPCLRProcDrv.h"
#include "camfirm/IspEngine/driver/Tq11/BlockRegisters.h"

// The colour block of generation 11. Construction resets the block in `image`, which must outlive the driver.
class CISPCLRProcDrvTq11 final : public CISPCLRProcDrv {
 public:
  CISPCLRProcDrvTq11(const char* name, CObject* parent, CIspHWRegConfigTq11* image);

  int Reset() override;
  int Standby(bool) override;
  void IOConfigSBM(std::uint32_t width, std::uint32_t height, std::uint32_t outWidth, std::uint32_t outHeight) override;
  void BEConfig(bool a, bool b) override;
  void SBMBypass(bool bypass) override;
  void SBMConfig() override;
  void SBMwMixCSCOffsetSet(const std::int32_t before[3], const std::int32_t after[3]) override;
  void SBMwMixCSCCoefficientsSet(const std::int16_t matrix[9]) override;
  int SBMWMixMemAccess(std::uint16_t* data, std::uint16_t start, std::uint16_t count, bool write) override;
  void HPPBypass(bool bypass) override;
  void HPPConfig(std::uint8_t gridColumns, std::uint8_t gridRows, const sBTRegion* region, bool flag) override;
  void LTMBypass(bool bypass) override;
  bool IsLTMBypass() override;
  void LTCEnable(bool on) override;
  bool IsLTCEnable() override;
  void LTMGTCEnable(bool on) override;
  void LTMCCMEnable(bool on) override;
  void LTMHorzFiltEnable(bool on) override;
  void LTMPinWhiteEnable(bool) override;
  void LTMwMixLUTEnable(bool on) override;
  void LTMLumaShiftSet(std::uint8_t shift) override;
  void LTMBorderReplicationEnable(bool on) override;
  void LTMLinFiltCoeffSet(const std::int16_t coefficients[3]) override;
  void LTMCoeffAvgYSet(const std::int16_t weights[3]) override;
  void LTMCoeffAvgYGet(std::int16_t weights[3]) override;
  void LTMCoeffMaxYSet(const std::uint16_t weights[3]) override;
  void LTMCoeffMaxYGet(std::uint16_t weights[3]) override;
  void LTMRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) override;
  void LTMRegionGet(sBTRect* region) override;
  void LTMGridSizeSet(std::uint32_t columns, std::uint32_t rows) override;
  void LTMSelMixSet(eCLRProcLTMConfigSelMix mix) override;
  void LTMGridConfig(std::int32_t offsetX, std::int32_t offsetY, std::uint16_t intervalX,
                     std::uint16_t intervalY) override;
  void LTMCompGainConfig(std::uint16_t intervalX, std::uint16_t intervalY) override;
  void BlendWeightWhiteLUTSet() override;
  int CompGainMemAccess(std::uint16_t* data, std::uint16_t start, std::uint16_t count, bool write) override;
  int WMixMemAccess(std::uint16_t* data, std::uint16_t start, std::uint16_t count, bool write) override;
  void GOC1Bypass(bool bypass) override;
  void GOC1GainsSet(const std::uint32_t gains[3]) override;
  void GOC1GainsGet(std::uint16_t gains[3]) override;
  void GOC1OffsetSet(const std::int32_t before[3], const std::int32_t after[3]) override;
  void GOC1OffsetGet(std::int32_t before[3], std::int32_t after[3]) override;
  void GOC1ClipSet(const std::int32_t low[3], const std::uint32_t high[3]) override;
  void GOC1ClipGet(std::int32_t low[3], std::uint32_t high[3]) override;
  void GOC1ClipCountGet(std::uint32_t low[3], std::uint32_t high[3]) override;
  void CCMBypass(bool bypass) override;
  void CCMCoefficientsSet(const std::int16_t matrix[9]) override;
  void CCMCoefficientsGet(std::int16_t matrix[9]) override;
  void CCMOffsetSet(const std::int32_t before[3], const std::int32_t after[3]) override;
  void CCMOffsetGet(std::int32_t before[3], std::int32_t after[3]) override;
  void CCMClipSet(const std::int32_t low[3], const std::uint32_t high[3]) override;
  void CCMClipGet(std::int32_t low[3], std::uint32_t high[3]) override;
  void CCMClipCountGet(std::uint32_t low[3], std::uint32_t high[3]) override;
  void CLUTBypass(bool bypass) override;
  void CLutBypass(bool bypass) override;
  bool IsCLUTBypass() override;
  void CLutConfig(bool a, bool b) override;
  void CLutOffsetSet(const std::int32_t before[3], const std::int32_t after[3]) override;
  int CLutMemAccess(std::uint16_t* data, std::uint16_t start, std::uint16_t count,
                    eClrProcCLUT_CLUTMemConfig_Component component, bool write) override;
  int CLutPreGammaAccess(std::uint16_t* data, std::uint16_t start, std::uint16_t count,
                         eClrProcCLUT_PreGammaMemConfig_Component component, bool write) override;
  void GOC2Bypass(bool bypass) override;
  void GOC2GainsSet(const std::uint32_t gains[3]) override;
  void GOC2GainsGet(std::uint16_t gains[3]) override;
  void GOC2OffsetSet(const std::int32_t before[3], const std::int32_t after[3]) override;
  void GOC2OffsetGet(std::int32_t before[3], std::int32_t after[3]) override;
  void GOC2ClipSet(const std::int32_t low[3], const std::uint32_t high[3]) override;
  void GOC2ClipGet(std::int32_t low[3], std::uint32_t high[3]) override;
  void GOC2ClipCountGet(std::uint32_t low[3], std::uint32_t high[3]) override;
  void GammaBypass(bool bypass) override;
  bool IsGammaBypass() override;
  int GammaMemAccess(std::uint16_t* data, std::uint16_t start, std::uint16_t component, std::uint16_t count,
                     bool write) override;
  void CSCBypass(bool bypass) override;
  void CSCCoefficientsSet(const std::int16_t matrix[9]) override;
  void CSCCoefficientsGet(std::int16_t matrix[9]) override;
  void CSCOffsetSet(const std::int32_t before[3], const std::int32_t after[3]) override;
  void CSCOffsetGet(std::int32_t before[3], std::int32_t after[3]) override;
  void CSCClipSet(const std::int32_t low[3], const std::uint32_t high[3]) override;
  void CSCClipGet(std::int32_t low[3], std::uint32_t high[3]) override;
  void CSCClipCountGet(std::uint32_t low[3], std::uint32_t high[3]) override;
  void CPPBypass(bool bypass) override;
  void CPPHueSatLutEnable(bool on) override;
  void HDECBypass(bool bypass) override;
  void TileConfig(std::uint32_t mode, bool flag) override;
  void TileSizeSet(std::uint32_t lines, std::uint32_t parameter) override;
  void TileBypass(bool bypass) override;
  void HistBypass(bool bypass) override;
  bool IsHistBypass() override;
  void HistConfig(eCLRProcHistLocation) override;
  void HistRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) override;
  void HistRegionGet(sBTRect* region) override;
  int HistMemAccess(std::uint32_t* data, std::uint16_t start, std::uint16_t count) override;
  void HistScaleOffsetSet(const std::uint32_t scales[3], const std::int32_t offsets[3]) override;
  void HistScaleOffsetGet(std::uint32_t scales[3], std::int32_t offsets[3]) override;
  void BHistBypass(bool bypass) override;
  void BHistRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) override;
  void BHistRegionGet(sBTRect* region) override;
  int BHistMemAccess(std::uint32_t* data, std::uint16_t start, std::uint16_t count) override;
  void GlobalHistogramEnable(bool on) override;
  void GlobalHistRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) override;
  void GlobalHistRegionGet(sBTRect* region) override;
  void GlobalHistogramOffsetScaleSet(const std::uint16_t offsets[4], const std::uint16_t scales[4]) override;
  void ThumbnailEnable(std::uint16_t index, bool on) override;
  void ThumbnailRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) override;
  void ThumbnailRegionGet(sBTRect* region) override;
  void ThumbnailDownsampleFactorSet(std::uint16_t factorX, std::uint16_t factorY) override;
  void ThumbnailConfig(std::uint16_t index, eCLRProcHITHThumbnailGenSel generator,
                       eCLRProcHITHThumbnailInputSel input) override;
  void LocalHistogramEnable(bool on) override;
  void LocalHistogramConfig(eCLRProcHITHLocalHistInputSel input) override;
  void LocalHistogramShiftSet(std::uint8_t shift) override;
  void LocalHistRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) override;
  void LocalHistRegionGet(sBTRect* region) override;
  void LocalHistogramBlockSizeSet(std::uint16_t width, std::uint16_t height) override;
  void LocalHistogramBlockSizeSet(std::uint16_t width, std::uint16_t height, std::uint16_t strideX,
                                  std::uint16_t strideY) override;
  void LocalHistogramOffsetScaleSet(std::uint16_t offset, std::uint16_t scale) override;
  void LocalHistogramOffsetScaleGet(std::uint16_t* offset, std::uint16_t* scale) override;

  void YSHBypass(bool bypass) override;
  int YSHProcess(const sYSHInput& input) override;
  void LCEBypass(bool bypass) override;
  int LCEProcess(std::uint8_t strength, std::uint16_t gain1, std::uint16_t gain2, std::uint16_t gain3,
                 float sigma) override;

 private:
  void YSHInit();

  const BlockRegisters regs_;
  std::array<std::uint32_t, 129> whiteBlendWeights_ = {};  // 1.15
};
