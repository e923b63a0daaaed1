// The settings from which a channel makes the lens-shading grids of its stills.

#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/filters/AlgoControl/AlgoControlChDescr.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/AlgoControl/setup/StillShading.h"

using algoctl::StillShading;

namespace {

// Turns an action on a channel's StillShading into a command's handler, which fails without memory for one.
auto WithShading(auto action) {
  return [action](sAlgoControlChDescr& ch) -> int {
    if (!ch.stillShading) ch.stillShading = new StillShading;
    if (!ch.stillShading) return kFailed;
    action(*ch.stillShading);
    return 0;
  };
}

}  // namespace

int CAlgoControl::LsParamsFullImageSet(std::uint64_t channel, const sCIspCmdVorteChLSCConfigure* params) {
  return Execute(Code::LSParamsFullImageSet, channel, [&](Channel& ch) -> int {
    const sCIspCmdVorteChLSCConfigure* kept = nullptr;
    WithShading([&](StillShading& still) { kept = still.lensShading.CalibrationKeep(params); })(ch);
    if (!kept) return kFailed;
    ch.shading.lsParamsFullImage = kept;
    StillShading& still = *ch.stillShading;
    const sLSCalibrationChannel& grid = kept->channels[1];
    still.lensShading.SetLSParamFullImage(kept, ch.shading.lensShadingHalfMode);
    still.adaptiveLS.SetParamsFullImage(kept->width, kept->height);
    still.adaptiveLS.SetCameraChannel(ch.channel, kept->width, kept->height, grid.stepX, grid.stepY, grid.columns,
                                      grid.rows);
    return 0;
  });
}

int CAlgoControl::FlashLsParamsFullImageSet(std::uint64_t channel, const sCIspCmdVorteChFlashLSCConfigure* params) {
  return Execute(Code::FlashLSParamsFullImageSet, channel, [&](Channel& ch) -> int {
    const sCIspCmdVorteChFlashLSCConfigure* kept = nullptr;
    WithShading([&](StillShading& still) { kept = still.lensShading.FlashCalibrationKeep(params); })(ch);
    if (!kept) return kFailed;
    ch.shading.flashLsParamsFullImage = kept;
    ch.shading.flashLsParamsValid = true;
    return 0;
  });
}

int CAlgoControl::LSParamsCroppedImageSet(std::uint64_t channel, const sLSParamsCropped* crop) {
  return Execute(Code::LSParamsCroppedImageSet, channel, [&](Channel& ch) {
    ch.shading.lsParamsCropped = *crop;
    ch.shading.lsParamsCroppedValid = true;
  });
}

int CAlgoControl::LensShadingModeSet(std::uint64_t channel, eLSMode mode) {
  return Execute(Code::LensShadingModeSet, channel, [&](Channel& ch) {
    ch.shading.lensShadingMode = mode;
    ch.shading.lensShadingHalfMode = mode == LS_MODE_NORMALISED;
  });
}

int CAlgoControl::ALSEnableSet(std::uint64_t channel, bool enable, eCIspALSMethod method) {
  return Execute(Code::ALSEnableSet, channel,
                 WithShading([&](StillShading& still) { still.adaptiveLS.SetEnable(enable, method); }));
}

int CAlgoControl::ALSCOperationModeSet(std::uint64_t channel, eALSCOpMode mode) {
  return Execute(Code::ALSCOperationModeSet, channel,
                 WithShading([&](StillShading& still) { still.adaptiveLS.SetALSCOperationMode(mode); }));
}

int CAlgoControl::ALSPolynomialTableSet(std::uint64_t channel, std::uint8_t table, std::uint8_t count,
                                        std::uint32_t value, const std::int64_t* coefficients) {
  if (table >= CAdaptiveLS::kReferences || count > CAdaptiveLS::kCoefficients) return kFailed;
  std::int64_t copy[CAdaptiveLS::kCoefficients] = {};
  std::copy_n(coefficients, count, copy);
  return Execute(Code::ALSPolynomialTableSet, channel, WithShading([&](StillShading& still) {
                   still.adaptiveLS.SetALSPolynomialTable(table, count, value, copy);
                 }));
}

int CAlgoControl::ALSTestPatternSet(std::uint64_t channel, eALSTestPattern pattern, bool) {
  return Execute(Code::ALSTestPatternSet, channel, WithShading([&](StillShading& still) {
                   if (pattern <= ALS_TEST_PATTERN_HALF)
                     still.adaptiveLS.EnableHalfALSC(pattern == ALS_TEST_PATTERN_HALF);
                 }));
}

int CAlgoControl::ALS2ProfileSet(std::uint64_t channel, const sCIspCmdChAls2ProfileSet* profile) {
  return Execute(Code::ALS2ProfileSet, channel,
                 WithShading([&](StillShading& still) { still.adaptiveLS.ProfileSet(profile); }));
}

int CAlgoControl::ALSFastmodeEnable(std::uint64_t channel, bool enable) {
  return Execute(Code::ALSFastmodeEnable, channel,
                 WithShading([&](StillShading& still) { still.adaptiveLS.ALSFastmodeEnable(enable); }));
}

int CAlgoControl::FlashLSCEnable(std::uint64_t channel, bool enable) {
  return Execute(Code::FlashLSCEnable, channel,
                 WithShading([&](StillShading& still) { still.lensShading.FlashLSCEnable(enable); }));
}
