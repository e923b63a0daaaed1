#include "camfirm/filters/IC/ExposureRecords.h"

#include <algorithm>
#include <bit>

namespace {

constexpr std::int32_t kLensPositionMax = 255;
constexpr std::uint32_t kNoRepeatIndex = 0xffffffff;

void RestoreFieldsSet(sAEMetaData& out, std::uint16_t focusPosition) {
  out.updateFlags = kAEUpdateRegular | kAEUpdateSensorDigitalGain | kAEUpdateFocusPosition;
  out.focusPosition = focusPosition;
  out.bktValid = out.bktIndex = out.bktFirst = out.bktLast = out.bktHostByte = out.bktTag = 0;
  out.bktRatio = out.bktNextRatio = kUnityGain;
}

}  // namespace

void GetEitParams(const EITUpdateParams& entry, sAEMetaData& out, std::uint32_t focusPosition,
                  const ProjectorMode* projector, const sAEStrobe* strobe) {
  out.updateFlags = entry.updateFlags;
  out.vFrameSize = entry.vFrameSize;
  out.exposure = entry.exposure;
  out.analogGain = entry.analogGain;
  out.ispGain = entry.ispGain;
  out.currentEIT = entry.eit;
  out.gainRatio = entry.gainRatio;
  out.splitPd = entry.splitPd;

  out.sifrExposure = entry.sifrExposure;
  out.sifrAnalogGain = entry.sifrAnalogGain;
  out.sifrIspGain = entry.sifrIspGain;
  out.sifrBlankLines = entry.sifrBlankLines;
  out.sifrBlend = entry.sifrBlend;
  out.sifrOn = entry.sifrOn;
  out.sifrHeld = entry.sifrHeld;

  out.bktMode = entry.bktMode;
  out.bktKind = entry.bktKind;
  out.bktIndex = entry.bktIndex;
  out.bktFirst = entry.bktFirst;
  out.bktLast = entry.bktLast;
  out.bktRatio = entry.bktRatio;
  out.bktNextRatio = entry.bktNextRatio;
  out.bktEV = entry.bktEV;
  out.bktFocusMove = entry.bktFocusMove;
  out.bktDuplicate = 0;
  out.bktTag = entry.bktTag;
  out.bktExtendFrame = entry.bktExtendFrame;
  out.analogGainCeiling = std::bit_cast<float>(entry.bktUser0);
  out.bktUser1 = entry.bktUser1;
  out.focusPosition = std::clamp(entry.bktFocusPos + static_cast<std::int32_t>(focusPosition), 0, kLensPositionMax);

  if (projector && (entry.updateFlags & kAEUpdateProjectorMode)) {
    out.projector = *projector;
  } else if (strobe && (entry.updateFlags & kAEUpdateStrobe)) {
    out.strobe = *strobe;
  }
}

void SaveEitParams(sAEMetaData& out, const sAEMetaData& frame, std::uint16_t focusPosition, std::uint16_t updateFlags,
                   std::uint32_t exposure) {
  out = frame;
  RestoreFieldsSet(out, focusPosition);
  if (!(updateFlags & (kAEUpdateStrobe | kAEUpdateProjectorMode))) return;
  out.updateFlags |= kAEUpdateStrobe;
  if (updateFlags & kAEUpdateStrobe) out.exposure = exposure;
  out.strobe = ic::StrobeAfterBrackets(frame);
}

void SaveExposureParams(sAEMetaData& out, const sAEMetaData& frame, std::uint16_t focusPosition) {
  out.exposure = frame.exposure;
  out.exposureTime = frame.exposureTime;
  out.vFrameSize = frame.vFrameSize;
  out.analogGain = frame.analogGain;
  out.sensorDigitalGain = frame.sensorDigitalGain;
  out.ispGain = frame.ispGain;
  out.sifrEnabled = frame.sifrEnabled;
  out.sifrExposure = frame.sifrExposure;
  out.sifrExposureTime = frame.sifrExposureTime;
  out.sifrBlankLines = frame.sifrBlankLines;
  out.sifrAnalogGain = frame.sifrAnalogGain;
  out.sifrSensorDigitalGain = frame.sifrSensorDigitalGain;
  out.sifrIspGain = frame.sifrIspGain;
  out.sifrBlend = frame.sifrBlend;
  out.sifrOn = frame.sifrOn;
  out.sifrHeld = frame.sifrHeld;
  out.binningFactor = frame.binningFactor;
  out.hdrExposureRatio = frame.hdrExposureRatio;
  out.splitPd = frame.splitPd;
  out.evMinusGain = frame.evMinusGain;
  out.currentEIT = frame.currentEIT;
  RestoreFieldsSet(out, focusPosition);
}

const EITUpdateParams* ic::BracketsOf(const sAEMetaDataExt& ae, std::uint64_t channel) {
  if (ae.bktMode != kAEBracketModeMultiChannel) return ae.bktPrimary;
  for (std::uint32_t i = 0; i < std::min(ae.bktChannelCount, kAEBracketChannelsMax); ++i)
    if (ae.bktChannel[i].channelId == channel) return ae.bktChannel[i].records;
  return nullptr;
}

sAEStrobe ic::StrobeAfterBrackets(const sAEMetaData& frame) {
  return {.type = frame.strobeMode == 1 ? frame.strobe.type : 0, .type2 = 0, .value = 0, .value2 = kNoRepeatIndex};
}

std::uint64_t ic::TotalExposure(const sAEMetaData& ae) {
  std::uint64_t total = ae.exposure;
  for (std::uint16_t gain : {ae.analogGain, ae.ispGain, ae.sensorDigitalGain, ae.evMinusGain})
    total = total * gain >> 8;
  return total;
}
