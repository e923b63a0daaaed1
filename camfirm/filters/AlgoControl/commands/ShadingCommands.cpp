// The settings from which a channel makes the lens-shading grids of its stills.

#include "camfirm/filters/AlgoControl/AlgoControlChDescr.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"

int CAlgoControl::LsParamsFullImageSet(std::uint64_t channel, const sCIspCmdVorteChLSCConfigure* params) {
  return Execute(Code::LSParamsFullImageSet, channel, [&](Channel& ch) {
    ch.shading.lsParamsFullImage = params;
    // UNBUILT: lensShading and adaptiveLS take the calibration
  });
}

int CAlgoControl::FlashLsParamsFullImageSet(std::uint64_t channel, const sCIspCmdVorteChFlashLSCConfigure* params) {
  return Execute(Code::FlashLSParamsFullImageSet, channel, [&](Channel& ch) {
    ch.shading.flashLsParamsFullImage = params;
    ch.shading.flashLsParamsValid = true;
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

// UNBUILT: the calls to adaptiveLS and lensShading in the operations below
int CAlgoControl::ALSEnableSet(std::uint64_t channel, bool, eCIspALSMethod) {
  return Execute(Code::ALSEnableSet, channel, [](Channel&) {});
}

int CAlgoControl::ALSCOperationModeSet(std::uint64_t channel, eALSCOpMode) {
  return Execute(Code::ALSCOperationModeSet, channel, [](Channel&) {});
}

int CAlgoControl::ALSPolynomialTableSet(std::uint64_t channel, std::uint8_t, std::uint8_t, std::uint32_t,
                                        const std::int64_t*) {
  return Execute(Code::ALSPolynomialTableSet, channel, [](Channel&) {});
}

int CAlgoControl::ALSTestPatternSet(std::uint64_t channel, eALSTestPattern, bool) {
  return Execute(Code::ALSTestPatternSet, channel, [](Channel&) {});
}

int CAlgoControl::ALS2ProfileSet(std::uint64_t channel, const sCIspCmdChAls2ProfileSet*) {
  return Execute(Code::ALS2ProfileSet, channel, [](Channel&) {});
}

int CAlgoControl::ALSFastmodeEnable(std::uint64_t channel, bool) {
  return Execute(Code::ALSFastmodeEnable, channel, [](Channel&) {});
}

int CAlgoControl::FlashLSCEnable(std::uint64_t channel, bool) {
  return Execute(Code::FlashLSCEnable, channel, [](Channel&) {});
}
