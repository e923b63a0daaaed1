#include "camfirm/filters/AlgoControl/AlgoControlChDescr.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"

int CAlgoControl::LTMRGBToneCurveEnable(std::uint64_t channel, bool on) {
  return Execute(eAlgoControlCmd::LTMRGBToneCurveEnable, channel,
                 [&](Channel& ch) { ch.ltm.ltmRgbToneCurveEnable = on; });
}

int CAlgoControl::MsMBNRM$ConfigGet(std::uint64_t channel, std::uint32_t width, std::uint32_t height,
                                    std::uint32_t levels, sMsMbnrM$ConfigInfo* info) {
  return Execute(eAlgoControlCmd::MsMBNRM$ConfigGet, channel, [&](Channel& ch) {
    ComputeMsMbnrM$Config(width, height, ch.noise.msMbnrFlagA, ch.noise.msMbnrFlagB, ch.noise.msLceEnable, info,
                          levels);
  });
}

int CAlgoControl::HITHBufferSizeGet(std::uint64_t channel, std::uint32_t* size) {
  return Execute(eAlgoControlCmd::HITHBufferSizeGet, channel, [&](Channel& ch) {
    std::uint32_t thumbnail, localHist, globalHist;
    GetHITHStatSize(ch, &thumbnail, &localHist, &globalHist);
    *size = ch.hith.hithAreaOffset[algoctl::HithFields::kGlobalHistogram] + globalHist;
  });
}

// UNBUILT: the other settings of the blocks
int CAlgoControl::RNFStrengthSet(std::uint64_t, std::uint8_t, eCIspNoiseReductionUseCase) { return 0; }
int CAlgoControl::SBSEnable(std::uint64_t, bool) { return 0; }
int CAlgoControl::DualRsclEnable(std::uint64_t, bool, bool) { return 0; }
int CAlgoControl::MBNREnable(std::uint64_t, eCIspMBNRMode, bool, eCIspNoiseReductionUseCase) { return 0; }
int CAlgoControl::MBNRConfig(std::uint64_t, std::uint8_t, std::uint8_t, std::uint8_t, eCIspNoiseReductionUseCase) {
  return 0;
}
int CAlgoControl::ClrProcOutputFormatSet(std::uint64_t, eCIspOutputFormats, bool) { return 0; }
int CAlgoControl::ClrProcOutputEnable(std::uint64_t, bool, std::uint32_t) { return 0; }
