/*
 * Declares the abstract interface for setting up the whole raw path, with the structs that feed
 * its stages. Most operations act on a stage directly, but white balance, lens shading, black
 * level and the raw scalers can also be reached as drivers of their own. Some filters work in two
 * steps, one that computes from the frame's gains or sizes and one that writes the result, so the
 * order of calls matters. Pure operations have to be supplied by a concrete driver, whereas those
 * with an empty body are optional and silently do nothing when a generation lacks the stage.
 */
#pragma once

#include <cstdint>

#include "camfirm/IspEngine/driver/CISPRawScaleDrv.h"
#include "camfirm/service/NoiseTables.h"

// Names are enough here, since these types appear only behind pointers and references. Code that
// calls a sub-driver must include its header.
class CISPGOCDrv;
class CISPLSCDrv;
class HostMetaData;
struct sBCFPurpleFringeCoeff;
struct sHRDConfig;
struct sHRMetaData;
struct sMetaData;
struct sRGBProcDemosaicRegSettings;
struct sRGBProcGNUMode2Settings;
struct sRNFSTSParam;
struct sRVFConfig;

enum eFSCLMode : std::uint32_t { FSCL_UNSCALED = 0, FSCL_SCALED = 1 };

// The part of a frame that each raw scaler reads.
struct sDualRsclCropConfigInfo {
  std::uint32_t width;
  std::uint32_t height;
  // The index is the number of the raw scaler, the same as `unit` below.
  sBTRect part[2];
};

// The corners of each raw scaler's part of a merged frame.
struct sDualRsclMergeConfigInfo {
  struct Point {
    std::uint32_t x;
    std::uint32_t y;
  };
  // The end corners are declared before the start corners, so an initialiser without member names
  // must list them in that order.
  Point end[2];
  Point start[2];
};

// What the raw noise filter adapts to. Gains are 8.8.
struct sRNFProcessInput {
  std::uint32_t sensorId = 0;
  sNoiseTableRequest noise;            // its analogue and digital gains are two factors of the total gain
  // 256 is 1.0. A product of two such gains has 16 fraction bits: 512 times 384 is 196608, which
  // shifted down by 8 gives 768, or 3.0.
  std::uint32_t ispGain = 256;         // the third
  // Nothing ties this to the three factors above; changing them leaves it as it is, so the caller
  // must keep them consistent.
  std::uint16_t gain = 256;            // selects the filter's fixed parameters
  std::uint8_t strength = 0;           // 0 passes the picture unchanged
  // These start at zero, not at 1.0, so the caller has to fill all three.
  std::uint16_t whiteBalance[3] = {};  // red, green, blue
  bool boostFree = false;              // no extra margin for the darkest level
};

// What the first stage of multi-band noise reduction adapts to.
struct sMBNRConfigInput {
  // The struct only borrows this and the two arrays below, and does not carry the arrays' lengths.
  // The data must stay alive while MBNRConfig uses it.
  const sMetaData* frame = nullptr;
  std::uint8_t mode = 0;
  bool keepControl = false;
  const std::uint16_t* curve = nullptr;
  const std::int16_t* offsets = nullptr;
  float stdScale = 1;
  float gainDivisor = 1;
  // This is wider than the parameters of MBNRBinningModeSet; a value above 255 passed on to it
  // would lose its upper bits, so that 256 becomes 0.
  std::uint16_t binningH = 0;
  std::uint16_t binningV = 0;
};

// The defaults keep their parameters' names, which document the interface.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter"

// The raw pipeline, from the two raw scalers through the Bayer stages and the demosaic to the full-resolution scaler
// (FSCL). Operations of a raw scaler that take no `unit` concern scaler 0.
class CISPRawProcDrv : public CISPDriver {
 public:
  using CISPDriver::CISPDriver;

  virtual void DMAInfo() {}
  virtual void HostMetaDataDMAConfigInfoSet(std::uint64_t channel, const HostMetaData& meta) {}
  virtual int Standby(bool on) = 0;
  virtual void BlockInit() = 0;

  // The sub-drivers belong to this one.
  virtual CISPGOCDrv* WBGDrvGet() { return whiteBalance_; }
  // Hands out the member as it stands, which is null until the generation's driver has created the
  // stage.
  virtual CISPLSCDrv* LSCDrvGet() { return shading_; }
  // There are two raw scalers, so `unit` is 0 or 1.
  virtual CISPGOCDrv* BLCGet(std::uint32_t unit) = 0;
  // This is the way to scaler 1 for the operations below that take no `unit`.
  virtual CISPRawScaleDrv* RawScaleGet(std::uint32_t unit) = 0;

  // Geometry.
  virtual void SetFirstPixel(eFEFirstPixelType first) = 0;
  // Both sides carry a first pixel because cropping an odd number of columns or rows changes the
  // colour with which a Bayer picture begins.
  virtual void IOConfig(const sRawProcIOConfig* in, const sRawProcIOConfig* out) = 0;
  // Sizes are 16 bits here but 32 bits in sDualRsclCropConfigInfo, so a value copied from there
  // must not exceed 65535.
  virtual void SrcFrameSizeSet(std::uint16_t scalerWidth, std::uint16_t scalerHeight, std::uint16_t width,
                               std::uint16_t height, std::uint32_t unit) = 0;
  virtual void DualRsclCropConfig(bool on, const sDualRsclCropConfigInfo* crop) {}
  // Unlike the crop above, which a driver may leave empty, merging has to be defined.
  virtual void DualRsclMergeConfig(bool on, const sDualRsclMergeConfigInfo* merge) = 0;

  // The raw scalers; see CISPRawScaleDrv.
  virtual void SLINBypass(bool bypass) = 0;
  // The sense is opposite to SLINBypass: true asks for the stage here and takes it out there.
  virtual void SlinEnable(bool on) = 0;
  virtual int SLinMemAccess(eColorChannel channel, std::uint32_t* data, std::uint32_t start, std::uint32_t count,
                            bool write) = 0;
  virtual void SLinOffsetInSet(eColorChannel channel, std::int32_t offset) = 0;
  virtual void FPNRBypass(bool bypass) = 0;
  virtual void ZeroBiasSet(std::uint16_t bias) = 0;
  virtual void CheckProcessingStart() {}
  virtual void PDCBypass(bool bypass, std::uint32_t unit) = 0;
  virtual bool IsFPCEnabled(std::uint32_t unit) = 0;
  // This answers for scaler 0 even right after PDCBypass has changed scaler 1; ask the driver from
  // RawScaleGet(1) for the other.
  virtual bool IsPDCBypass() = 0;
  virtual bool IsDPCEnabled() = 0;
  // Defect and focus-pixel correction share one stage, so PDCBypass would stop both, while this
  // call is meant for defects alone.
  virtual void DPCDisable() = 0;
  virtual void DPCRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {}
  // The default leaves the caller's rectangle unchanged.
  virtual void DPCRegionGet(sBTRect* region) {}
  virtual void DPCInputStaticTableConfig(std::uint32_t bytes) = 0;
  virtual void DPCOutputConfig(std::uint32_t bytes) = 0;
  virtual void DynamicDPCOutputConfig(bool on, std::uint32_t bytes) = 0;
  virtual void DPCDefectivePixelCountGet(std::uint32_t* a, std::uint32_t* b, std::uint32_t* c, std::uint32_t* d) = 0;
  virtual void DPCConfigSettings(const sRawProcDPCTq8Settings* settings) = 0;
  virtual void DPCConfig(const sRawProcDPCTq8Config* config) = 0;
  virtual void PDCSetFP(const PDAF::ISP::PDC& params) = 0;
  virtual void PDCSetConfigFP(const PDAF::ISP::PDC& params) = 0;
  virtual void PDPBypass(bool bypass, std::uint32_t unit) = 0;
  virtual bool IsPDPBypass(std::uint32_t unit) = 0;
  // The parameters go to scaler 0, although PDPBypass can address either one. When both are in
  // use, scaler 1 needs its own PDPSet.
  virtual void PDPSet(const PDAF::Sensor& sensor, const PDAF::ISP::PDP::Input& input) = 0;
  virtual void PDPSetParams(const PDAF::ISP::PDP& params, int shiftX, int shiftY) = 0;
  virtual void PDPSetBlackLevel(std::int16_t level) = 0;
  virtual void FHSBypass(bool bypass, std::uint32_t unit) = 0;
  // Widths are enough because this scaler works along the line: going from 4000 to 2000 halves
  // each line and keeps the number of lines.
  virtual void FHSConfig(std::uint16_t inputWidth, std::uint16_t outputWidth, std::uint32_t unit) = 0;

  // The raw noise filter. RNFProcess only computes; RNFApply writes the result into the image.
  virtual void RNFBypass(bool bypass) = 0;
  virtual bool IsRNFBypass() = 0;
  virtual void RNFConfig(bool a, bool b, bool c, bool d) = 0;
  virtual void RNFBypassThresholdSet(std::uint16_t a, std::uint16_t b, std::uint16_t c, std::uint16_t d) = 0;
  virtual void RNFBinningModeSet(std::uint8_t horizontal, std::uint8_t vertical) = 0;
  virtual void RNFRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {}
  virtual void RNFRegionGet(sBTRect* region) {}
  // The centre, the radius scale and the radial gains belong together: a pixel's distance from the
  // centre, once scaled, selects its gain. A change of crop or binning therefore calls for a new
  // centre and scale.
  virtual void RNFOptCenterSet(std::uint16_t x, std::uint16_t y) = 0;
  virtual void RNFRadiusScaleSet(std::uint16_t scale) = 0;
  // The table waits for RNFApply, so do not expect RNFRadialGainsGet to show it before then.
  virtual void RNFRadialGainsInit(const std::uint16_t gains[257]) = 0;  // for the next RNFApply
  // The 257 points bound 256 intervals, which gives the last one an end point.
  virtual void RNFRadialGainsSet(const std::uint16_t gains[257]) = 0;
  virtual void RNFRadialGainsGet(std::uint16_t gains[257]) = 0;
  virtual void RNFCoefficientsSet(std::uint8_t phase, const std::int32_t kernel[9]) = 0;
  virtual void RNFCoefficientsGet(std::uint8_t phase, std::int32_t kernel[9]) = 0;
  // The entries are reciprocals, so twice the deviation means half the entry.
  virtual void RNFInverseNoiseDevSet(std::uint8_t phase, const std::uint32_t table[33]) = 0;
  virtual void RNFInverseNoiseDevGet(std::uint8_t phase, std::uint32_t table[33]) = 0;
  virtual void RNFProcess(const sRNFProcessInput& input) = 0;
  // Call RNFProcess first for each new set of gains; without it there is no new result to write.
  virtual void RNFApply(bool strongRadial) = 0;
  virtual void GetSTSParam(sRNFSTSParam* params) {}

  // The raw vertical filter, highlight recovery (HR) and its noise filter (HRD).
  virtual void RVFBypass(bool bypass) = 0;
  virtual void RVFConfig(const sRVFConfig* config) = 0;
  virtual void HRBlockInit() {}  // loads the default settings and tables
  virtual void HRBypass(bool bypass) = 0;
  virtual bool IsHRBypass() = 0;
  // `data` has no stated length, so the caller must know the size of the chosen table.
  virtual void HRLutAccess(std::uint16_t* data, std::uint32_t table, bool write) {}
  virtual void HRConfigSet(const sHRMetaData* settings) = 0;
  virtual void HRDBypass(bool bypass) = 0;
  // Starts from the frame's metadata and a strength, whereas HRDConfig takes finished settings. In
  // a driver that keeps this empty body, the strength has no effect.
  virtual void HRDProcess(const sMetaData* frame, std::uint8_t strength) {}
  virtual void HRDConfig(const sHRDConfig* config, const sBCFPurpleFringeCoeff* fringes, eFEFirstPixelType first,
                         bool fixedFilter) = 0;

  // The demosaic and the colour stages after it.
  virtual void DemosaicBypass(bool bypass) = 0;
  virtual void DemosaicInit() {}
  virtual void DemosaicSetInputSel(std::uint8_t input) = 0;
  virtual void DemosaicGNUMode2Config(const sRGBProcGNUMode2Settings* settings) = 0;
  virtual void DemosaicGetSettings(sRGBProcDemosaicRegSettings* settings) = 0;
  virtual void DemosaicRadialGainsSet(const std::uint16_t gains[257]) {}
  virtual void DemosaicOptCenterSet(std::uint16_t x, std::uint16_t y) {}
  virtual void DemosaicRadiusScaleSet(std::uint16_t scale) {}
  virtual void DemosaicGainAdaptiveSet() = 0;
  // The empty default writes none of the nine results, so initialise the arrays before the call.
  virtual void DemosaicNoiseStdGet(std::uint32_t deviations[3], std::uint16_t mantissas[3], std::uint8_t exponents[3]) {
  }
  virtual void CSCBypass(bool bypass) = 0;
  virtual void GammaBypass(bool bypass) = 0;
  virtual void CSC2Bypass(bool bypass) = 0;
  virtual void CSCCoefficientsSet(const std::int16_t matrix[9]) = 0;
  virtual void RsmProcCSC2Get(std::int16_t matrix[9]) {}

  // The full-resolution scaler. For each frame: SetPictureSize, FsclProcess, FsclApply.
  virtual void FSCLBypass(bool bypass) = 0;
  virtual void FSCLModeSet(eFSCLMode mode) = 0;
  virtual void FSCLDotFixEnable(bool on) = 0;
  virtual void FSCLChromaSuppressEnable(bool on) = 0;
  virtual void FsclBlockInit() = 0;
  // Equal input and output sizes leave nothing to scale; `forceScaling` is there to run the scaler
  // all the same.
  virtual void SetPictureSize(std::uint32_t offsetX, std::uint32_t offsetY, std::uint16_t inWidth,
                              std::uint16_t inHeight, std::uint16_t outWidth, std::uint16_t outHeight,
                              bool forceScaling) = 0;
  virtual void FsclProcess(std::uint32_t sensorId, std::uint32_t settingA, std::uint16_t settingB,
                           std::uint32_t gain) = 0;
  virtual void FsclApply(bool defaultsWhenUnscaled) = 0;
  // Luma and chroma have separate tables for each direction, so replacing the whole filter takes
  // all four calls.
  virtual void ScalerCoeffYHorzAccess(std::int16_t data[48], bool write) = 0;
  virtual void ScalerCoeffCHHorzAccess(std::int16_t data[48], bool write) = 0;
  virtual void ScalerCoeffYVertAccess(std::int16_t data[48], bool write) = 0;
  virtual void ScalerCoeffCHVertAccess(std::int16_t data[48], bool write) = 0;
  virtual void SetFsclHDecCoeff(const std::int16_t coefficients[6]) = 0;
  // The high value comes first, the reverse of CISPGOCDrv::ClipsSet. Both have the same type, so
  // swapped arguments still compile.
  virtual void SetFsclCCGray(std::uint16_t high, std::uint16_t low) = 0;
  virtual void FsclDotDetectLUTAccess(std::uint16_t data[33], bool write) = 0;
  virtual void FsclCSCoeffAccess(std::uint8_t data[4][4], bool write) = 0;
  virtual void FsclHFCoeffAccess(std::int8_t data[3][3], bool write) = 0;
  virtual int FsclTargetMixMemAccess(std::uint8_t data[129], std::uint16_t shift, bool write) = 0;
  // `shift` is passed by value, so a read cannot hand it back; the caller has to remember it.
  virtual int FsclHFMemAccess(std::uint16_t data[129], std::uint16_t shift, bool write) = 0;
  virtual int FsclLumMemAccess(std::uint16_t data[129], std::uint16_t shift, bool write) = 0;
  virtual int FsclOriMemAccess(std::uint16_t data[32], bool write) = 0;

  // The first stage of multi-band noise reduction, and the side-band scaler.
  virtual void MBNRBypass(bool bypass) {}
  virtual void MBNRSetup(std::uint16_t mode) = 0;
  virtual void MBNRConfig(const sMBNRConfigInput& input) {}
  virtual void MBNRBinningModeSet(std::uint8_t horizontal, std::uint8_t vertical) = 0;
  virtual void MBNROptCenterSet(std::uint16_t x, std::uint16_t y) = 0;
  virtual void MBNRNFCoeffSet(const std::int8_t coefficients[3]) = 0;
  virtual void SBSBypass(bool bypass) = 0;
  virtual void SBSSetup(bool flag) = 0;

  // Stages of earlier generations.
  virtual void HFFBypass(bool bypass) {}
  // The untyped pointer means the compiler cannot check that the caller passes the structure the
  // driver expects.
  virtual void HFFConfig(const void* config) {}
  virtual void MBNRCSC1CoeffSet(const std::int16_t matrix[9]) {}
  virtual void MBNRCSC2CoeffSet(const std::int16_t matrix[9]) {}
  virtual void SBSConfig(const void* config) {}
  virtual void LTMCompCoeffAvgYSet(const std::uint16_t weights[3]) {}
  virtual void LTMCompCoeffMaxYSet(const std::uint16_t weights[3]) {}
  virtual void LTMCompWMixLutMemAccess(std::uint16_t* data, std::uint16_t start, std::uint16_t count, bool write) {}
  // `count` has 16 bits, so one call moves at most 65535 entries, although `start` can lie beyond
  // that.
  virtual void PostLTMLutMemAccess(std::uint32_t* data, std::uint32_t start, std::uint16_t count,
                                   std::uint16_t component, bool write) {}
  virtual void PostLTMCSC1CoefficientsSet(const std::int16_t matrix[9]) {}
  virtual void CCFBypass(bool bypass) {}
  virtual void CCFBlockInit() {}
  virtual void CCFProcess(const sMetaData* frame) {}
  virtual void CCFCoeffGet(std::int16_t* coefficients) {}
  virtual void CCFInvStdMemAccess(std::uint32_t* data, bool write) {}
  virtual void CCFOptCenterSet(std::uint16_t x, std::uint16_t y) {}
  virtual void CCFRadiusScaleSet(std::uint16_t scale) {}
  virtual void CCFRadialGainsSet(const std::uint16_t gains[257]) {}
  virtual void CCFBinningModeSet(std::uint8_t horizontal, std::uint8_t vertical) {}

 protected:
  // The generation's driver creates them, as "WBG" and "LSC".
  CISPGOCDrv* whiteBalance_ = nullptr;
  // The derived driver has to set both members before either getter is used.
  CISPLSCDrv* shading_ = nullptr;
};

#pragma GCC diagnostic pop
