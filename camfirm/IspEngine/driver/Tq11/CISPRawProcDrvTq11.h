/*
 * Declares one front for the raw pipeline, from the two raw scalers through demosaic and colour to
 * full-resolution scaling, noise filtering and highlight recovery. Stages with their own driver
 * objects are reached by forwarding, the others through the register view regs_. Calls with a unit
 * choose a scaler, while scaler calls without one mean scaler 0. Raw noise filtering is done in
 * two steps, with RNFProcess leaving a result in rnf_ that RNFApply uses later. That state belongs
 * to the object, so a second RNFProcess before RNFApply replaces the first result.
 */
#pragma once

#include "camfirm/IspEngine/driver/CISPRawProcDrv.h"
#include "camfirm/IspEngine/driver/RawProcTypes.h"
#include "camfirm/IspEngine/driver/Tq11/CISPRawScaleDrvTq11.h"
#include "camfirm/bases/RawTuningRecords.h"

// The raw pipeline of generation 11. Construction resets the block. Any unit other than 0 means raw scaler 1.
class CISPRawProcDrvTq11 final : public CISPRawProcDrv {
 public:
  CISPRawProcDrvTq11(const char* name, CObject* parent, CIspHWRegConfigTq11* image);
  // Deletes both scalers and the white balance and shading stages, so pointers obtained from
  // BLCGet or RawScaleGet must not outlive this object.
  ~CISPRawProcDrvTq11() override;

  int Reset() override;
  // Also the last step of Reset. Called alone it clears no register ranges and leaves the gains as
  // they are.
  void BlockInit() override;
  int Standby(bool) override;
  // The stage stays owned by its scaler; callers borrow the pointer and must not delete it.
  CISPGOCDrv* BLCGet(std::uint32_t unit) override;
  CISPRawScaleDrv* RawScaleGet(std::uint32_t unit) override;

  // Geometry.
  void SetFirstPixel(eFEFirstPixelType first) override;
  void IOConfig(const sRawProcIOConfig* in, const sRawProcIOConfig* out) override;
  // The first pair of sizes goes to the chosen scaler, the second to the Bayer and RGB blocks that
  // both scalers share.
  void SrcFrameSizeSet(std::uint16_t scalerWidth, std::uint16_t scalerHeight, std::uint16_t width, std::uint16_t height,
                       std::uint32_t unit) override;
  void DualRsclMergeConfig(bool on, const sDualRsclMergeConfigInfo* merge) override;

  // The raw scalers.
  void SLINBypass(bool bypass) override;
  void SlinEnable(bool on) override;
  int SLinMemAccess(eColorChannel channel, std::uint32_t* data, std::uint32_t start, std::uint32_t count,
                    bool write) override;
  void SLinOffsetInSet(eColorChannel channel, std::int32_t offset) override;
  void FPNRBypass(bool bypass) override;
  void ZeroBiasSet(std::uint16_t bias) override;
  void PDCBypass(bool bypass, std::uint32_t unit) override;
  bool IsFPCEnabled(std::uint32_t unit) override;
  bool IsPDCBypass() override;
  bool IsDPCEnabled() override;
  void DPCDisable() override;
  void DPCInputStaticTableConfig(std::uint32_t bytes) override;
  void DPCOutputConfig(std::uint32_t bytes) override;
  void DynamicDPCOutputConfig(bool on, std::uint32_t bytes) override;
  void DPCDefectivePixelCountGet(std::uint32_t* a, std::uint32_t* b, std::uint32_t* c, std::uint32_t* d) override;
  void DPCConfigSettings(const sRawProcDPCTq8Settings* settings) override;
  void DPCConfig(const sRawProcDPCTq8Config* config) override;
  void PDCSetFP(const PDAF::ISP::PDC& params) override;
  void PDCSetConfigFP(const PDAF::ISP::PDC& params) override;
  void PDPBypass(bool bypass, std::uint32_t unit) override;
  bool IsPDPBypass(std::uint32_t unit) override;
  void PDPSet(const PDAF::Sensor& sensor, const PDAF::ISP::PDP::Input& input) override;
  // The shifts are added to the window origins, in x and y, while the parameters themselves stay
  // unchanged.
  void PDPSetParams(const PDAF::ISP::PDP& params, int shiftX, int shiftY) override;
  void PDPSetBlackLevel(std::int16_t level) override;
  void FHSBypass(bool bypass, std::uint32_t unit) override;
  void FHSConfig(std::uint16_t inputWidth, std::uint16_t outputWidth, std::uint32_t unit) override;

  // The demosaic and the colour stages.
  void DemosaicBypass(bool bypass) override;
  void DemosaicSetInputSel(std::uint8_t input) override;
  void DemosaicRadiusScaleSet(std::uint16_t scale) override;
  void DemosaicOptCenterSet(std::uint16_t x, std::uint16_t y) override;
  void DemosaicRadialGainsSet(const std::uint16_t gains[257]) override;
  // Call this before DemosaicSetInputSel, whose bit it clears.
  void DemosaicInit() override;
  void DemosaicGNUMode2Config(const sRGBProcGNUMode2Settings* settings) override;
  void DemosaicGetSettings(sRGBProcDemosaicRegSettings* settings) override;
  // Loads a built-in curve through DemosaicGNUMode2Config, replacing whatever that call had set
  // before.
  void DemosaicGainAdaptiveSet() override;
  void DemosaicNoiseStdGet(std::uint32_t deviations[3], std::uint16_t mantissas[3], std::uint8_t exponents[3]) override;
  void CSCBypass(bool bypass) override;
  // Does the same as CSCBypass.
  void CSC2Bypass(bool bypass) override;
  void GammaBypass(bool bypass) override;
  void CSCCoefficientsSet(const std::int16_t matrix[9]) override;
  void RsmProcCSC2Get(std::int16_t matrix[9]) override;

  // The side-band scaler.
  void SBSBypass(bool bypass) override;
  // Leaves the side-band scaler switched on.
  void SBSSetup(bool flag) override;

  // The full-resolution scaler.
  void FSCLBypass(bool bypass) override;
  void FSCLModeSet(eFSCLMode mode) override;
  void FSCLChromaSuppressEnable(bool on) override;
  void FSCLDotFixEnable(bool on) override;
  void SetFsclHDecCoeff(const std::int16_t coefficients[6]) override;
  void SetFsclCCGray(std::uint16_t high, std::uint16_t low) override;
  // The four coefficient calls take the same 48-entry array for both directions. It is not const,
  // because a read has to fill it.
  void ScalerCoeffYHorzAccess(std::int16_t data[48], bool write) override;
  void ScalerCoeffCHHorzAccess(std::int16_t data[48], bool write) override;
  void ScalerCoeffYVertAccess(std::int16_t data[48], bool write) override;
  void ScalerCoeffCHVertAccess(std::int16_t data[48], bool write) override;
  void FsclDotDetectLUTAccess(std::uint16_t data[33], bool write) override;
  void FsclCSCoeffAccess(std::uint8_t data[4][4], bool write) override;
  void FsclHFCoeffAccess(std::int8_t data[3][3], bool write) override;
  int FsclTargetMixMemAccess(std::uint8_t data[129], std::uint16_t shift, bool write) override;
  int FsclHFMemAccess(std::uint16_t data[129], std::uint16_t shift, bool write) override;
  int FsclLumMemAccess(std::uint16_t data[129], std::uint16_t shift, bool write) override;
  int FsclOriMemAccess(std::uint16_t data[32], bool write) override;
  // Called by BlockInit, and so by each Reset and by the constructor.
  void FsclBlockInit() override;
  void SetPictureSize(std::uint32_t offsetX, std::uint32_t offsetY, std::uint16_t inWidth, std::uint16_t inHeight,
                      std::uint16_t outWidth, std::uint16_t outHeight, bool forceScaling) override;
  void FsclProcess(std::uint32_t sensorId, std::uint32_t settingA, std::uint16_t settingB, std::uint32_t gain) override;
  void FsclApply(bool defaultsWhenUnscaled) override;

  // The raw noise filter.
  void RNFBypass(bool bypass) override;
  bool IsRNFBypass() override;
  void RNFConfig(bool a, bool b, bool c, bool d) override;
  void RNFBinningModeSet(std::uint8_t horizontal, std::uint8_t vertical) override;
  void RNFOptCenterSet(std::uint16_t x, std::uint16_t y) override;
  // Takes the same 257-entry table as RNFRadialGainsSet, which is also the size of the gains kept
  // in rnf_.
  void RNFRadialGainsInit(const std::uint16_t gains[257]) override;
  void RNFRadialGainsSet(const std::uint16_t gains[257]) override;
  void RNFRadialGainsGet(std::uint16_t gains[257]) override;
  // The phase picks one of four 33-entry tables, the same layout as inverseNoise in RnfState.
  void RNFInverseNoiseDevSet(std::uint8_t phase, const std::uint32_t table[33]) override;
  void RNFInverseNoiseDevGet(std::uint8_t phase, std::uint32_t table[33]) override;
  void GetSTSParam(sRNFSTSParam* params) override;
  void RNFRadiusScaleSet(std::uint16_t scale) override;
  // BlockInit sets all four thresholds to 0xFFFF, the largest value they can take.
  void RNFBypassThresholdSet(std::uint16_t a, std::uint16_t b, std::uint16_t c, std::uint16_t d) override;
  void RNFCoefficientsSet(std::uint8_t phase, const std::int32_t kernel[9]) override;
  void RNFCoefficientsGet(std::uint8_t phase, std::int32_t kernel[9]) override;
  void RNFProcess(const sRNFProcessInput& input) override;
  // Needs an earlier RNFProcess. Without one it finds a zero kernel and zero inverse noise, with
  // unity radial gains from Reset.
  void RNFApply(bool strongRadial) override;

  // The raw vertical filter.
  void RVFBypass(bool bypass) override;
  void RVFConfig(const sRVFConfig* config) override;

  // Multi-band noise reduction.
  void MBNRBypass(bool bypass) override;
  void MBNRSetup(std::uint16_t mode) override;
  void MBNRBinningModeSet(std::uint8_t horizontal, std::uint8_t vertical) override;
  void MBNROptCenterSet(std::uint16_t x, std::uint16_t y) override;
  void MBNRNFCoeffSet(const std::int8_t coefficients[3]) override;
  void MBNRConfig(const sMBNRConfigInput& input) override;

  // Highlight recovery.
  void HRBypass(bool bypass) override;
  bool IsHRBypass() override;
  // The argument is ignored, so null is fine.
  void HRConfigSet(const sHRMetaData*) override;
  // This and the next two are not overrides, so they can be called on this class but not through
  // the base interface.
  void HRInBlendLUTSet(const std::uint16_t* table);
  void HRSoftClipLUTSet(const std::uint16_t* table);
  void HRrcvLUTSet(const std::uint16_t* red, const std::uint16_t* green, const std::uint16_t* blue);
  void HRBlockInit() override;
  // The struct is both input and output. The caller fills enable, the size and the two thresholds;
  // the method stores the gains, weights, clip level, cell size and steps it derived.
  void HRParamSet(sHRout* hr, float ratio, const float wbGains[3], float scale, std::uint16_t level, float mix,
                  std::uint32_t cellsX, std::uint32_t cellsY);
  void HRDBypass(bool bypass) override;
  void HRDProcess(const sMetaData* frame, std::uint8_t strength) override;
  // The fringe coefficients may be null, which means no correction is added to the kernels.
  void HRDConfig(const sHRDConfig* config, const sBCFPurpleFringeCoeff* fringes, eFEFirstPixelType first,
                 bool fixedFilter) override;

 private:
  // What RNFProcess leaves for RNFApply.
  struct RnfState {
    std::int32_t kernel[9];  // for all Bayer phases
    // Indexed by Bayer phase, then by table entry.
    std::uint32_t inverseNoise[4][33];
    std::uint16_t radialGains[257];  // 4.12
    sRNFSTSParam sts;
  };

  // The comparison turns any unit into index 0 or 1, so a unit of 7 gives scaler 1 and can't run
  // past the array. The method is const, yet the scaler it returns can be changed.
  CISPRawScaleDrvTq11& Scaler(std::uint32_t unit) const { return *scalers_[unit != 0]; }

  const BlockRegisters regs_;
  // The pointers are fixed at construction and are never null afterwards, which is why Scaler does
  // not check them.
  CISPRawScaleDrvTq11* const scalers_[2];
  // Starts at zero, then Reset in the constructor raises the radial gains to unity.
  RnfState rnf_ = {};
  // Same length as the array of FsclDotDetectLUTAccess.
  std::uint16_t dotDetect_[33] = {};
  sFSCLSetting fscl_ = {};
};
