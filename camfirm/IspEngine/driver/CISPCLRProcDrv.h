#pragma once

#include <cstdint>

#include "camfirm/IspEngine/driver/CISPDriver.h"
#include "camfirm/common/misc/Rectangles.h"

class HostMetaData;

enum eCLRProcLTMConfigSelMix : std::uint32_t {};        // 0 or 1
enum eCLRProcHITHThumbnailGenSel : std::uint32_t {};    // two bits
enum eCLRProcHITHThumbnailInputSel : std::uint32_t {};  // three bits
enum eCLRProcHITHLocalHistInputSel : std::uint32_t {};  // three bits
enum eCLRProcHistLocation : std::uint32_t {};
// Components count from 1; 0 writes all of them.
enum eClrProcCLUT_CLUTMemConfig_Component : std::uint32_t {};
enum eClrProcCLUT_PreGammaMemConfig_Component : std::uint32_t {};

// What the luma sharpener adapts to.
struct sYSHInput {
  std::uint8_t strength = 0;
  std::uint32_t gain = 256;   // 8.8
  std::uint16_t sigma = 256;  // of the blur kernel, in pixels, 8.8
  float noise = 1;            // variance
  bool noiseAware = false;
};

// The defaults keep their parameters' names, which document the interface.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter"

// The colour block. In order: the side-band mixer (SBM), local tone mapping (LTM), a gain stage, the colour matrix
// (CCM), the colour look-up table (CLUT), a second gain stage, gamma, the conversion to YCbCr (CSC) and the sharpeners.
// It also gathers histograms and thumbnails. Matrices are given row by row.
class CISPCLRProcDrv : public CISPDriver {
 public:
  using CISPDriver::CISPDriver;

  virtual void DMAInfo() {}
  virtual void HostMetaDataDMAConfigInfoSet(std::uint64_t channel, const HostMetaData& meta) {}
  virtual int Standby(bool on) = 0;

  // The side-band mixer, and the block's geometry.
  virtual void IOConfigSBM(std::uint32_t width, std::uint32_t height, std::uint32_t outWidth,
                           std::uint32_t outHeight) = 0;
  virtual void BEConfig(bool a, bool b) {}
  virtual void SBMBypass(bool bypass) = 0;
  virtual void SBMConfig() = 0;
  virtual void SBMwMixCSCOffsetSet(const std::int32_t before[3], const std::int32_t after[3]) {}
  virtual void SBMwMixCSCCoefficientsSet(const std::int16_t matrix[9]) {}
  virtual int SBMWMixMemAccess(std::uint16_t* data, std::uint16_t start, std::uint16_t count, bool write) { return 0; }
  virtual void HPPBypass(bool bypass) {}
  virtual void HPPConfig(std::uint8_t gridColumns, std::uint8_t gridRows, const sBTRegion* region, bool flag) {}

  // Local tone mapping, with its local (LTC) and global (GTC) tone curves.
  virtual void LTMBypass(bool bypass) = 0;
  virtual bool IsLTMBypass() = 0;
  virtual void LTCEnable(bool on) = 0;
  virtual bool IsLTCEnable() = 0;
  virtual void LTMGTCEnable(bool on) = 0;
  virtual void LTMCCMEnable(bool on) = 0;
  virtual void LTMHorzFiltEnable(bool on) {}
  virtual void LTMLinFiltCoeffSet(const std::int16_t coefficients[3]) {}
  virtual void LTMRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) = 0;
  virtual void LTMRegionGet(sBTRect* region) = 0;
  virtual void LTMGridConfig(std::int32_t offsetX, std::int32_t offsetY, std::uint16_t intervalX,
                             std::uint16_t intervalY) = 0;
  virtual void LTMGridSizeSet(std::uint32_t columns, std::uint32_t rows) {}
  virtual void LTMBorderReplicationEnable(bool on) {}
  virtual void LTMCompGainConfig(std::uint16_t intervalX, std::uint16_t intervalY) = 0;
  virtual void LTMCoeffAvgYSet(const std::int16_t weights[3]) = 0;
  virtual void LTMCoeffAvgYGet(std::int16_t weights[3]) = 0;
  virtual void LTMCoeffMaxYSet(const std::uint16_t weights[3]) = 0;
  virtual void LTMCoeffMaxYGet(std::uint16_t weights[3]) = 0;
  virtual void LTMPinWhiteEnable(bool on) = 0;
  virtual void LTMwMixLUTEnable(bool on) = 0;
  virtual void LTMSelMixSet(eCLRProcLTMConfigSelMix mix) = 0;
  virtual void LTMLumaShiftSet(std::uint8_t shift) = 0;
  virtual void BlendWeightWhiteLUTSet() = 0;
  virtual int CompGainMemAccess(std::uint16_t* data, std::uint16_t start, std::uint16_t count, bool write) = 0;
  virtual int WMixMemAccess(std::uint16_t* data, std::uint16_t start, std::uint16_t count, bool write) = 0;

  virtual void GOC1Bypass(bool bypass) = 0;
  virtual void GOC1GainsSet(const std::uint32_t gains[3]) = 0;
  virtual void GOC1GainsGet(std::uint16_t gains[3]) = 0;
  virtual void GOC1OffsetSet(const std::int32_t before[3], const std::int32_t after[3]) = 0;
  virtual void GOC1OffsetGet(std::int32_t before[3], std::int32_t after[3]) = 0;
  virtual void GOC1ClipSet(const std::int32_t low[3], const std::uint32_t high[3]) = 0;
  virtual void GOC1ClipGet(std::int32_t low[3], std::uint32_t high[3]) = 0;
  virtual void GOC1ClipCountGet(std::uint32_t low[3], std::uint32_t high[3]) = 0;

  virtual void CCMBypass(bool bypass) = 0;
  virtual void CCMCoefficientsSet(const std::int16_t matrix[9]) = 0;
  virtual void CCMCoefficientsGet(std::int16_t matrix[9]) = 0;
  virtual void CCMOffsetSet(const std::int32_t before[3], const std::int32_t after[3]) = 0;
  virtual void CCMOffsetGet(std::int32_t before[3], std::int32_t after[3]) = 0;
  virtual void CCMClipSet(const std::int32_t low[3], const std::uint32_t high[3]) = 0;
  virtual void CCMClipGet(std::int32_t low[3], std::uint32_t high[3]) = 0;
  virtual void CCMClipCountGet(std::uint32_t low[3], std::uint32_t high[3]) = 0;

  virtual void CLUTBypass(bool bypass) = 0;
  virtual void CLutBypass(bool bypass) = 0;  // the same
  virtual bool IsCLUTBypass() = 0;
  virtual void CLutConfig(bool a, bool b) = 0;
  virtual void CLutOffsetSet(const std::int32_t before[3], const std::int32_t after[3]) = 0;
  virtual int CLutMemAccess(std::uint16_t* data, std::uint16_t start, std::uint16_t count,
                            eClrProcCLUT_CLUTMemConfig_Component component, bool write) = 0;
  virtual int CLutPreGammaAccess(std::uint16_t* data, std::uint16_t start, std::uint16_t count,
                                 eClrProcCLUT_PreGammaMemConfig_Component component, bool write) = 0;

  virtual void GOC2Bypass(bool bypass) = 0;
  virtual void GOC2GainsSet(const std::uint32_t gains[3]) = 0;
  virtual void GOC2GainsGet(std::uint16_t gains[3]) = 0;
  virtual void GOC2OffsetSet(const std::int32_t before[3], const std::int32_t after[3]) = 0;
  virtual void GOC2OffsetGet(std::int32_t before[3], std::int32_t after[3]) = 0;
  virtual void GOC2ClipSet(const std::int32_t low[3], const std::uint32_t high[3]) = 0;
  virtual void GOC2ClipGet(std::int32_t low[3], std::uint32_t high[3]) = 0;
  virtual void GOC2ClipCountGet(std::uint32_t low[3], std::uint32_t high[3]) = 0;

  virtual void GammaBypass(bool bypass) = 0;
  virtual bool IsGammaBypass() = 0;
  virtual int GammaMemAccess(std::uint16_t* data, std::uint16_t start, std::uint16_t component, std::uint16_t count,
                             bool write) = 0;

  virtual void CSCBypass(bool bypass) = 0;
  virtual void CSCCoefficientsSet(const std::int16_t matrix[9]) = 0;
  virtual void CSCCoefficientsGet(std::int16_t matrix[9]) = 0;
  virtual void CSCOffsetSet(const std::int32_t before[3], const std::int32_t after[3]) = 0;
  virtual void CSCOffsetGet(std::int32_t before[3], std::int32_t after[3]) = 0;
  virtual void CSCClipSet(const std::int32_t low[3], const std::uint32_t high[3]) = 0;
  virtual void CSCClipGet(std::int32_t low[3], std::uint32_t high[3]) = 0;
  virtual void CSCClipCountGet(std::uint32_t low[3], std::uint32_t high[3]) = 0;

  // Luma sharpening (YSH), local contrast enhancement (LCE), and the stages after them. Gains are 8.8.
  virtual void YSHBypass(bool bypass) = 0;
  virtual int YSHProcess(const sYSHInput& input) { return 0; }
  virtual void LCEBypass(bool bypass) {}
  virtual int LCEProcess(std::uint8_t strength, std::uint16_t gain1, std::uint16_t gain2, std::uint16_t gain3,
                         float sigma) {
    return 0;
  }
  virtual void CPPBypass(bool bypass) = 0;
  virtual void CPPHueSatLutEnable(bool on) = 0;
  virtual void HDECBypass(bool bypass) = 0;
  virtual void TileBypass(bool bypass) = 0;
  virtual void TileConfig(std::uint32_t mode, bool flag) = 0;
  virtual void TileSizeSet(std::uint32_t lines, std::uint32_t parameter) = 0;

  // The colour histogram, and the one at the block's end.
  virtual void HistBypass(bool bypass) = 0;
  virtual bool IsHistBypass() = 0;
  virtual void HistConfig(eCLRProcHistLocation location) {}
  virtual void HistRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) = 0;
  virtual void HistRegionGet(sBTRect* region) = 0;
  virtual void HistScaleOffsetSet(const std::uint32_t scales[3], const std::int32_t offsets[3]) = 0;
  virtual void HistScaleOffsetGet(std::uint32_t scales[3], std::int32_t offsets[3]) = 0;
  virtual int HistMemAccess(std::uint32_t* data, std::uint16_t start, std::uint16_t count) = 0;  // reads
  virtual void BHistBypass(bool bypass) = 0;
  virtual void BHistRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) = 0;
  virtual void BHistRegionGet(sBTRect* region) = 0;
  virtual int BHistMemAccess(std::uint32_t* data, std::uint16_t start, std::uint16_t count) = 0;  // reads

  // The statistics for local tone mapping. There are six thumbnails.
  virtual void GlobalHistogramEnable(bool on) = 0;
  virtual void GlobalHistogramOffsetScaleSet(const std::uint16_t offsets[4], const std::uint16_t scales[4]) = 0;
  virtual void GlobalHistRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) = 0;
  virtual void GlobalHistRegionGet(sBTRect* region) = 0;
  virtual void ThumbnailEnable(std::uint16_t index, bool on) = 0;
  virtual void ThumbnailRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) = 0;
  virtual void ThumbnailRegionGet(sBTRect* region) = 0;
  virtual void ThumbnailConfig(std::uint16_t index, eCLRProcHITHThumbnailGenSel generator,
                               eCLRProcHITHThumbnailInputSel input) = 0;
  virtual void ThumbnailDownsampleFactorSet(std::uint16_t factorX, std::uint16_t factorY) = 0;
  virtual void LocalHistogramEnable(bool on) = 0;
  virtual void LocalHistRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) = 0;
  virtual void LocalHistRegionGet(sBTRect* region) = 0;
  virtual void LocalHistogramConfig(eCLRProcHITHLocalHistInputSel input) = 0;
  virtual void LocalHistogramBlockSizeSet(std::uint16_t width, std::uint16_t height) = 0;
  virtual void LocalHistogramBlockSizeSet(std::uint16_t width, std::uint16_t height, std::uint16_t strideX,
                                          std::uint16_t strideY) {}
  virtual void LocalHistogramOffsetScaleSet(std::uint16_t offset, std::uint16_t scale) {}
  virtual void LocalHistogramOffsetScaleGet(std::uint16_t* offset, std::uint16_t* scale) {}
  virtual void LocalHistogramShiftSet(std::uint8_t shift) {}
};

#pragma GCC diagnostic pop
