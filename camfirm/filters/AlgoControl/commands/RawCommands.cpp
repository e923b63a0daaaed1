// The settings of the raw blocks. Most take effect with the next frame's set-up.

#include <cstring>

#include "camfirm/IspEngine/driver/CISPGOCDrv.h"
#include "camfirm/IspEngine/driver/CISPRawProcDrv.h"
#include "camfirm/common/misc/BlackLevelRange.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/AlgoControl/setup/BlockRules.h"

using namespace algoctl;

namespace {

void ForEachSplitUnit(const sAlgoControlChDescr& ch, auto visit) {
  if (!ch.drv.rawProcDrv) return;
  visit(0);
  if (ch.frame.dualRsclSplit) visit(1);
}

}  // namespace

int CAlgoControl::DPCEnable(std::uint64_t channel, bool enable, bool) {
  return Execute(Code::DPCEnable, channel, [&](Channel& ch) {
    ch.defects.dpcEnable = enable;
    if (ch.drv.rawProcDrv) ch.drv.rawProcDrv->PDCBypass(!enable, 0);
  });
}

int CAlgoControl::DefectivePixelTableConfig(std::uint64_t channel, const void* table, std::uint32_t size,
                                            eImageCaptureType type, std::uint32_t configuration) {
  if (table && size > StaticDpcTable::kBytesMax) return kFailed;
  return Execute(Code::DPCTableSet, channel, [&](Channel& ch) {
    StaticDpcTable& stored = ch.defects.staticDpcTable[type == IMAGE_CAPTURE_STILL];
    if (table) std::memcpy(stored.entries.data(), table, size);
    stored.size = table ? size : 0;
    stored.value = configuration;
  });
}

int CAlgoControl::BLCConfig(std::uint64_t channel, eColorChannel colour, std::uint16_t gain, std::uint32_t black,
                            std::uint32_t secondBlack, std::uint32_t, std::uint32_t white, std::uint32_t bits) {
  if (colour >= kBayerChannels || bits > BlackLevelRange::kBits) return kFailed;
  const BlackLevelRange range(black, secondBlack, white, bits);
  return Execute(Code::BLCConfig, channel, [&](Channel& ch) {
    ch.raw.blcLevel[colour] = range.black;
    ch.raw.blcLevel2[colour] = range.secondBlack;
    ch.raw.blcGain[colour] = gain * range.reciprocal >> 12;
    ForEachSplitUnit(ch, [&](std::size_t unit) {
      ch.drv.blcDrv[unit]->GainSet(colour, range.Stretched(gain));
      ch.drv.blcDrv[unit]->OffsetsSet(colour, Negated17(range.black), Negated17(range.secondBlack));
    });
  });
}

int CAlgoControl::ZeroBiasSet(std::uint64_t channel, std::uint16_t bias) {
  return Execute(Code::ZeroBiasSet, channel, [&](Channel& ch) {
    ForEachSplitUnit(ch, [&](std::size_t unit) { ch.drv.rawScaleDrv[unit]->ZeroBiasSet(bias); });
    ch.raw.zeroBias = bias;
  });
}

int CAlgoControl::RNFEnable(std::uint64_t channel, bool enable, bool) {
  return Execute(Code::RNFEnable, channel, [&](Channel& ch) {
    ch.raw.rnfEnable = enable;
    if (ch.drv.rawProcDrv) ch.drv.rawProcDrv->RNFBypass(!enable);
  });
}

int CAlgoControl::RNFOptCenterSet(std::uint64_t channel, std::uint16_t x, std::uint16_t y) {
  return Execute(Code::RNFOptCenterSet, channel, [&](Channel& ch) {
    CISPRawProcDrv* drv = ch.drv.rawProcDrv;
    if (!drv) return;
    drv->RNFOptCenterSet(x, y);
    drv->MBNROptCenterSet(x, y);
    drv->CCFOptCenterSet(x, y);
  });
}

int CAlgoControl::RNFRadiusScaleSet(std::uint64_t channel, std::uint16_t scale) {
  return Execute(Code::RNFRadiusScaleSet, channel, [&](Channel& ch) {
    ch.raw.rnfRadiusScale = scale;
    CISPRawProcDrv* drv = ch.drv.rawProcDrv;
    if (!drv) return;
    drv->RNFRadiusScaleSet(scale);
    drv->CCFRadiusScaleSet(scale);
  });
}

// The binning comes with each frame's metadata.
int CAlgoControl::RNFBinningModeSet(std::uint64_t channel, std::uint8_t, std::uint8_t) {
  return Execute(Code::RNFBinningModeSet, channel, [](Channel&) {});
}

int CAlgoControl::RNFKnobGainAdaptationEnable(std::uint64_t channel, bool enable) {
  return Execute(Code::RNFKnobGainAdaptationEnable, channel,
                 [&](Channel& ch) { ch.raw.rnfKnobGainAdaptationEnable = enable; });
}

int CAlgoControl::RNFKnobGainAdaptationTableSet(std::uint64_t channel, std::uint16_t count, const std::uint16_t* gains,
                                                const std::uint8_t* knobs) {
  return Execute(Code::RNFKnobGainAdaptationTableSet, channel, [&](Channel& ch) {
    ch.raw.rnfGainAdaptCount = std::min<std::uint16_t>(count, RawFields::kGainAdaptPoints);
    std::copy_n(gains, RawFields::kGainAdaptPoints, ch.raw.rnfGainAdaptGain.begin());
    std::copy_n(knobs, RawFields::kGainAdaptPoints, ch.raw.rnfGainAdaptKnob.begin());
  });
}

int CAlgoControl::RNFKnobGainAdaptationTableGet(std::uint64_t channel, std::uint16_t* count, std::uint16_t* gains,
                                                std::uint8_t* knobs) {
  return Execute(Code::RNFKnobGainAdaptationTableGet, channel, [&](Channel& ch) {
    *count = ch.raw.rnfGainAdaptCount;
    std::ranges::copy(ch.raw.rnfGainAdaptGain, gains);
    std::ranges::copy(ch.raw.rnfGainAdaptKnob, knobs);
  });
}

int CAlgoControl::RNFRadialGainsInit(std::uint64_t channel, const std::uint16_t* gains) {
  return Execute(Code::RNFRadialGainsInit, channel,
                 [&](Channel& ch) { std::copy_n(gains, kCurvePoints, ch.raw.rnfRadialGains.begin()); });
}

int CAlgoControl::RNFKnobSet(std::uint64_t channel, std::uint8_t knob) {
  return Execute(Code::RNFKnobSet, channel, [&](Channel& ch) {
    ch.raw.rnfKnob = ch.raw.rnfKnobActive = knob;
    ch.raw.rnfStrength.fill(knob);  // from which each frame takes its own
  });
}

int CAlgoControl::RNFKnobGet(std::uint64_t channel, std::uint8_t* knob) {
  return Execute(Code::RNFKnobGet, channel, [&](Channel& ch) { *knob = ch.raw.rnfKnobActive; });
}

int CAlgoControl::RNFStrengthSet(std::uint64_t channel, std::uint8_t strength, eCIspNoiseReductionUseCase useCase) {
  if (!IsUseCase(useCase)) return kFailed;
  return Execute(Code::RNFStrengthSet, channel, [&](Channel& ch) { ch.raw.rnfStrength[useCase] = strength; });
}

int CAlgoControl::RNFStrengthGet(std::uint64_t channel, std::uint8_t& strength, eCIspNoiseReductionUseCase useCase) {
  if (!IsUseCase(useCase)) return kFailed;
  return Execute(Code::RNFStrengthGet, channel, [&](Channel& ch) { strength = ch.raw.rnfStrength[useCase]; });
}

int CAlgoControl::HREnable(std::uint64_t channel, bool enable, eCIspTuningKnobUseCase useCase) {
  if (!IsUseCase(useCase)) return kFailed;
  return Execute(Code::HREnable, channel, [&](Channel& ch) { ch.raw.hrEnable[useCase] = enable; });
}

int CAlgoControl::FSCLCropSet(std::uint64_t channel, const sBTRect* crop) {
  return Execute(Code::FSCLCropSet, channel, [&](Channel& ch) { ch.sizes.fsclInputCrop = *crop; });
}

int CAlgoControl::FSCLOutputSizeSet(std::uint64_t channel, std::uint16_t width, std::uint16_t height) {
  return Execute(Code::FSCLOutputSizeSet, channel, [&](Channel& ch) {
    ch.sizes.fsclOutputSize = {width, height};
    ch.sizes.fsclOutputSizeSet = true;
  });
}

int CAlgoControl::PDAFSensorSet(std::uint64_t channel, const PDAF::Sensor& sensor) {
  return Execute(Code::PDAFSensorSet, channel, [&](Channel& ch) { ch.defects.pdafSensor = sensor; });
}

int CAlgoControl::SBSEnable(std::uint64_t channel, bool enable) {
  return Execute(Code::SBSEnable, channel, [&](Channel& ch) { ch.raw.sbsEnable = enable; });
}

int CAlgoControl::DualRsclEnable(std::uint64_t channel, bool first, bool second) {
  return Execute(Code::DualRsclEnable, channel, [&](Channel& ch) {
    ch.raw.dualRsclEnable = first;
    ch.raw.dualRsclSecond = second;
  });
}

int CAlgoControl::PDCRawEnable(std::uint64_t channel, bool video, bool still) {
  return Execute(Code::PDCRawEnable, channel, [&](Channel& ch) { ch.defects.pdcRawEnable = {video, still}; });
}

int CAlgoControl::FPCDataEnable(std::uint64_t channel, bool video, bool still) {
  return Execute(Code::FPCDataEnable, channel, [&](Channel& ch) { ch.defects.fpcDataEnable = {video, still}; });
}
