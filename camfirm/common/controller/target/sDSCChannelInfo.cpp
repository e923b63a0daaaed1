#include "camfirm/common/controller/target/sDSCChannelInfo.h"

#include "camfirm/bases/CICBase.h"
#include "camfirm/common/misc/CropInPicture.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDynamic.h"
#include "camfirm/ffw64_rtxc/ffw/Rounding.h"

namespace {

constexpr unsigned long kAlignment = 64;

}  // namespace

sBTRect sDSCChannelInfo::CurrentCrop() const {
  if (cropInUse == CROP_YCC) return ycc.crop;
  const sBTRect &main = output[OUTPUT_MAIN].crop, &scl1 = output[OUTPUT_SCL1].crop;
  if (cropInUse != CROP_SCL1) return main;
  return zoom.cascade ? CropInPicture(scl1, zoom.cascadeImage, main) : scl1;
}

std::optional<std::uint32_t> sDSCChannelInfo::ForcedFlowType() const {
  for (const std::int32_t forced : {overrides.flowType, flow.sessionType})
    if (forced != sDSCFlow::kNotForced) return forced & 0xf;
  return std::nullopt;
}

sRectSize sDSCChannelInfo::RawBufferSize() const {
  const sCICConfigurationGet& mode = configuration.answer;
  if (!flow.BypassesFrontEnd() && !mode.rawSized) return {configuration.sensor.width, configuration.sensor.height};
  return {mode.rawWidth, mode.rawHeight >> WritesOneReadout()};
}

bool sDSCChannelInfo::WritesOneReadout() const {
  return configuration.answer.rawSized && buffers.rawReadout == 1 && !buffers.rawReadoutFull;
}

std::uint32_t sDSCChannelInfo::MetaDataBytes() const {
  return static_cast<std::uint32_t>(RoundUp(capture->MetaDataSizeGet(channel), kAlignment));
}

void sDSCChannelInfo::PoolConfigure(ePoolKind kind, unsigned long stride, unsigned long lines) const {
  const unsigned long size = stride * lines;
  if (pool[kind]) pool[kind]->Configure(1, &size, &kAlignment, &stride);
}

void sDSCChannelInfo::Reset() {
  configuration.selected = configuration.requested = reprocess.captureMode = kNoConfiguration;
  configuration.chosen = false;
  flow.type = sDSCFlow::kUndetermined;
  flow.processingMode = 0;
  flow.highPerformance = flow.forceType3 = false;
  reprocess.quadraMode = 0;
  buffers = {};
  cropInUse = CROP_MAIN;
  pyramid.vioDownScale = sDSCPyramid().vioDownScale;

  exposure.enabled = exposure.suspendedByHost = false;
  exposure.manual = {};
  exposure.maxGain = exposure.contextSwitchMaxGain = kExposureGain1x;
  exposure.bracketingMode = sDSCExposure::kNoBracketing;
  exposure.oisBracketingMode = exposure.bracketSequence = 0;
  whiteBalance.enabled = false;
  focus.hintFallback = sDSCFocus::HINT_ONE_SHOT;
  tone.curveEnabled = sDSCToneMapping().curveEnabled;
  tone.curveHeld = tone.curveLocked = tone.gridLocked = tone.gridCurveLocked = false;
  tone.rgbCurve = tone.localStarted = false;
  faceDetection = {};
  multiCam.member = multiCam.independent = multiCam.skipsFrames = false;
}
