// The settings of colour processing: gamma, the conversion to YCbCr, local tone mapping with its statistics, and the
// block's own output.

#include <algorithm>

#include "camfirm/IspEngine/driver/CISPCLRProcDrv.h"
#include "camfirm/IspEngine/driver/CISPRawProcDrv.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/filters/AlgoControl/AlgoControlChDescr.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/AlgoControl/Geometry.h"
#include "camfirm/filters/AlgoControl/PipeComponent.h"

using namespace algoctl;

namespace {

// The sub-band path has a coarse copy of the curve, with every fourth entry.
void CoarseGammaAccess(CISPRawProcDrv& drv, std::span<const std::uint16_t> table, std::uint16_t start,
                       std::uint16_t read, bool write) {
  constexpr std::size_t kStride = 4;
  std::array<std::uint32_t, kCurvePoints / kStride + 1> coarse = {};
  for (std::size_t i = 0; i < table.size(); i += kStride) coarse[i / kStride] = table[i];
  drv.PostLTMLutMemAccess(coarse.data(), start, read, coarse.size(), write);
}

}  // namespace

int CAlgoControl::SubBlockLock(std::uint64_t channel, int component, bool lock, bool) {
  return Execute(Code::SubBlockLock, channel, [&](Channel& ch) {
    if (component == kPipeLocalToneMapping) ch.noise.tfFlags.locked = lock;
  });
}

int CAlgoControl::GammaMemAccess(std::uint64_t channel, std::uint16_t* table, std::uint16_t start, std::uint16_t read,
                                 std::uint16_t count, bool write, bool) {
  if (std::size_t{start} + count > kCurvePoints) return kFailed;
  return Execute(Code::GammaMemAccess, channel, [&](Channel& ch) {
    if (ch.drv.clrProcDrv) ch.drv.clrProcDrv->GammaMemAccess(table, start, read, count, write);
    if (ch.raw.sbsEnable && ch.drv.rawProcDrv)
      CoarseGammaAccess(*ch.drv.rawProcDrv, {table, count}, start, read, write);
    if (!read) std::copy_n(table, count, ch.colour.gammaTable.begin() + start);
  });
}

int CAlgoControl::CSCCoefficientsSet(std::uint64_t channel, const std::int16_t* coefficients, eAlgoControlFlowType flow,
                                     bool) {
  if (flow > kStill) return kFailed;
  return Execute(Code::CSCCoefficientsSet, channel, [&](Channel& ch) {
    auto& matrix = ch.colour.clrCsc[flow].coefficient;
    std::copy_n(coefficients, matrix.size(), matrix.begin());
  });
}

int CAlgoControl::CSCConfigSet(std::uint64_t channel, const sCLRProcCSCSettings* settings, eAlgoControlFlowType flow,
                               bool) {
  if (flow > kStill) return kFailed;
  return Execute(Code::CSCConfigSet, channel, [&](Channel& ch) {
    sCLRProcColorRangeSetting& conversion = ch.colour.clrCsc[flow];
    conversion.inOffset = std::to_array(settings->inputOffset);
    conversion.outOffset = std::to_array(settings->outputOffset);
    conversion.clipMin = std::to_array(settings->clipMin);
    conversion.clipMax = std::to_array(settings->clipMax);
  });
}

int CAlgoControl::ThumbnailConfigSet(std::uint64_t channel, const sCLRProcHITHThumbnailConfig* config, bool) {
  const auto [index, enable, generator, input] = *config;
  if (index >= HithFields::kThumbnails) return kFailed;
  return Execute(Code::ThumbnailConfigSet, channel, [&](Channel& ch) {
    ch.hith.hithEnable[index] = enable;
    ThumbnailsCount(ch.hith);
    CISPCLRProcDrv* drv = ch.drv.clrProcDrv;
    if (!drv) return;
    drv->ThumbnailEnable(index, enable != 0);
    drv->ThumbnailConfig(index, generator, input);
  });
}

int CAlgoControl::ThumbnailDownsampleSet(std::uint64_t channel, std::uint16_t factorX, std::uint16_t factorY) {
  return Execute(Code::ThumbnailDownsampleSet, channel, [&](Channel& ch) {
    ch.hith.thumbnailDownsample = {factorX, factorY};
    if (ch.drv.clrProcDrv) ch.drv.clrProcDrv->ThumbnailDownsampleFactorSet(factorX, factorY);
  });
}

int CAlgoControl::LocalHistConfigSet(std::uint64_t channel, eCLRProcHITHLocalHistInputSel input,
                                     std::uint16_t blockWidth, std::uint16_t blockHeight) {
  return Execute(Code::LocalHistConfigSet, channel, [&](Channel& ch) {
    ch.hith.localHistConfig[0] = blockWidth;
    ch.hith.localHistConfig[1] = blockHeight;
    CISPCLRProcDrv* drv = ch.drv.clrProcDrv;
    if (!drv) return;
    drv->LocalHistogramConfig(input);
    drv->LocalHistogramBlockSizeSet(blockWidth, blockHeight);
  });
}

int CAlgoControl::HITHStatConfig(std::uint64_t channel, const sCLRProcHITHStatConfig& config) {
  return Execute(Code::HITHStatConfig, channel, [&](Channel& ch) {
    auto& hith = ch.hith;
    std::ranges::copy(config.thumbnails, hith.hithEnable.begin());
    ThumbnailsCount(hith);
    hith.hithParamA = config.localHistogram;
    hith.hithParamB = config.globalHistogram;
    hith.hithRect = {CornersOf(config.thumbnailWindow), CornersOf(config.localHistogramWindow)};
    hith.thumbnailDownsample = std::to_array(config.thumbnailDownsample);
    std::ranges::copy(config.localHistogramBlockSize, hith.localHistConfig.begin());
  });
}

int CAlgoControl::HITHBufferSizeGet(std::uint64_t channel, std::uint32_t* size) {
  return Execute(Code::HITHBufferSizeGet, channel, [&](Channel& ch) {
    std::uint32_t thumbnail, localHist, globalHist;
    GetHITHStatSize(ch, &thumbnail, &localHist, &globalHist);
    *size = ch.hith.hithAreaOffset[HithFields::kGlobalHistogram] + globalHist;
  });
}

int CAlgoControl::LTMGridConfig(std::uint64_t channel, int offsetX, int offsetY, std::uint16_t cellWidth,
                                std::uint16_t cellHeight, bool) {
  return Execute(Code::LTMGridConfig, channel, [&](Channel& ch) {
    ch.ltm.ltmGrid = {offsetX, offsetY, cellWidth, cellHeight};
    if (ch.drv.clrProcDrv) ch.drv.clrProcDrv->LTMGridConfig(offsetX, offsetY, cellWidth, cellHeight);
  });
}

int CAlgoControl::LTMRGBToneCurveEnable(std::uint64_t channel, bool on) {
  return Execute(Code::LTMRGBToneCurveEnable, channel, [&](Channel& ch) { ch.ltm.ltmRgbToneCurveEnable = on; });
}

int CAlgoControl::LTMCompGainConfig(std::uint64_t channel, std::uint16_t intervalX, std::uint16_t intervalY, bool) {
  return Execute(Code::LTMCompGainConfig, channel, [&](Channel& ch) {
    if (ch.drv.clrProcDrv) ch.drv.clrProcDrv->LTMCompGainConfig(intervalX, intervalY);
  });
}

int CAlgoControl::LTMProcModeSet(std::uint64_t channel, eCIspLTMProcMode mode) {
  return Execute(Code::LTMProcModeSet, channel, [&](Channel& ch) { ch.ltm.ltmProcMode = mode; });
}

int CAlgoControl::LTMMetaDataConfig(std::uint64_t channel, bool paddedGrid) {
  return Execute(Code::LTMMetaDataConfig, channel, [&](Channel& ch) { ch.ltm.ltmMetaDataEnable = paddedGrid; });
}

int CAlgoControl::SqrtToneCurveEnable(std::uint64_t channel, bool enable) {
  return Execute(Code::SqrtToneCurveEnable, channel, [&](Channel& ch) { ch.colour.sqrtToneCurveEnable = enable; });
}

int CAlgoControl::LCEKnobSet(std::uint64_t channel, std::uint8_t knob, eCIspTuningKnobUseCase useCase) {
  if (!IsUseCase(useCase)) return kFailed;
  return Execute(Code::LCEKnobSet, channel, [&](Channel& ch) { ch.colour.lceKnob[useCase] = knob; });
}

int CAlgoControl::LCEKnobGet(std::uint64_t channel, std::uint8_t* knob, eCIspTuningKnobUseCase useCase) {
  if (!IsUseCase(useCase)) return kFailed;
  return Execute(Code::LCEKnobGet, channel, [&](Channel& ch) { *knob = ch.colour.lceKnob[useCase]; });
}

int CAlgoControl::ClrProcOutputFormatSet(std::uint64_t channel, eCIspOutputFormats format, bool compressed) {
  return Execute(Code::ClrProcOutputFormatSet, channel, [&](Channel& ch) {
    ch.out.clrOutputFormat = format;
    ch.out.clrOutputCompressed = compressed;
  });
}

int CAlgoControl::ClrProcCropSet(std::uint64_t channel, const sBTRect* crop, eAlgoControlFlowType kind) {
  return Execute(Code::ClrProcCropSet, channel, [&](Channel& ch) {
    if (kind >= ch.out.clrCrop.size()) return kFailed;
    ch.out.clrCrop[kind] = *crop;
    return 0;
  });
}

int CAlgoControl::ClrProcOutputEnable(std::uint64_t channel, bool enable, std::uint32_t frame) {
  return Execute(Code::ClrProcOutputEnable, channel, [&](Channel& ch) {
    auto& out = ch.out;
    out.yccEnablePending = enable;
    if (enable) {
      out.yccEnableFrame = frame;
    } else {
      out.yccEnable = false;
      out.yccOutDisabled = true;
    }
  });
}
