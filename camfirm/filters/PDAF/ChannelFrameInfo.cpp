// Gathers what phase detection needs to know about a frame from its metadata and from the services.

#include <cmath>

#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/PDAF/Channel.h"
#include "camfirm/filters/PDAF/Rects.h"
#include "camfirm/service/CLensService.h"
#include "camfirm/service/CMotionService.h"
#include "camfirm/service/CNoiseModel.h"

namespace PDAF {
namespace {

FocusMethod MethodOf(std::uint32_t activityCode) {
  constexpr FocusMethod kMethods[] = {kMethodNone,       CBAF_ONESHOT, CBAF_PEAKTRACKING,
                                      CBAF_PEAKTRACKING, kMethodPdaf,  CBAF_PEAKTRACKING};
  return activityCode < std::size(kMethods) ? kMethods[activityCode] : kMethodNone;
}

FrameInfo::Noise NoiseOf(std::size_t channel) {
  constexpr float kOne = 65536;
  if (!CNoiseModel::instance) {
    CLogger::Print("*WARNING*: PDAF noise model not found for channel %d\n", static_cast<int>(channel));
    return {};
  }
  const sSensorNoiseModel& model = *CNoiseModel::instance->SensorNoiseModelGet(channel);
  if (!model.readNoiseUnitGain && !model.readNoiseHighGain && !model.conversionGain) return {};
  return {model.readNoiseUnitGain / kOne, model.readNoiseHighGain / kOne, model.conversionGain / kOne};
}

void GravityRead(FrameInfo& frame) {
  _sVector3d gravity;
  if (!CMotionService::instance || CMotionService::instance->GetGravityByTs(0, &gravity, false) != 0) return;
  for (int axis = 0; const float part : {gravity.x, gravity.y, gravity.z})
    frame.gravity[axis++] = std::acos(Clamp(part, -1, 1)) * 180 / 3.14159f;
}

}  // namespace

Rect OnSensor(const Sensor& sensor, const sBTRect& crop) {
  const auto scaled = [](std::uint32_t value, int bin) { return Saturate<std::int16_t>(value) * bin; };
  return Intersection({sensor.x + scaled(crop.x, sensor.binX), sensor.y + scaled(crop.y, sensor.binY),
                       scaled(crop.width, sensor.binX), scaled(crop.height, sensor.binY)},
                      {sensor.x, sensor.y, sensor.width, sensor.height});
}

// Phase 0 follows a preflash, and phases 2 and 4 are the two preflashes.
FlashState FlashStateOf(const sMetaData& meta) {
  constexpr std::uint32_t kMainFlash = 6;
  const std::uint32_t phase = meta.flash.strobePhase;
  return phase > kMainFlash || phase % 2 ? FlashState::OFF
         : phase == kMainFlash           ? FlashState::STROBE
                                         : FlashState::PREFLASH;
}

// The lens service's record for the end of the read-out holds over the metadata, if it is marked valid.
void Channel::LensRead(const sMetaData& meta, FrameInfo& frame) {
  _sLenPositionZ lens;
  const std::uint64_t time = meta.timestamp + IspTimestampFrequency() / 1'000'000 * meta.readoutTime;
  std::uint64_t before, after;
  bool extrapolate = true;
  const CLensService* service = CLensService::instance;
  const bool found = service && service->GetLenZIndexByTs(time, before, after, extrapolate, index) == 0 &&
                     service->GetLenZByIndex(before, &lens, index) == 0;
  const auto milliseconds = [](std::uint64_t timeCode) { return ClockToMicroSecondConvert(timeCode) / 1000.0; };
  if (found && logMask_ & kLogFlow)
    CLogger::Print("PDAF:CH%d %-10s #%08lld RVS: %.3f FVS: %.3f meta: %.3f valid: %d pos: %u\n", frame.channel,
                   "LENSSERV", static_cast<long long>(frame.frameNumber), milliseconds(lens.timeCode),
                   milliseconds(time), milliseconds(meta.timestamp), lens.valid, lens.startPosition);
  if (!found || !lens.valid) {
    lens.startPosition = meta.af.targetPosition;
    lens.targetPosition = meta.af.pdafTarget;
    lens.moveInProgress = meta.af.moveInProgress;
    lens.focusMapRequest = meta.af.pdafDebugPresent;
    lens.flashFocus = meta.af.flashScanRequest;
    lens.focusMethod = meta.af.activityCode;
  }
  frame.focusPos = lens.startPosition;
  frame.focusPosTarget = lens.targetPosition;
  frame.lensStateFlag = lens.moveInProgress;
  frame.focusMapRequest = lens.focusMapRequest;
  frame.focusMethod = MethodOf(lens.focusMethod);
  frame.flashFocusCanStart = flashFocusLatch_ =
      frame.flashState == FlashState::PREFLASH && (flashFocusLatch_ || lens.flashFocus);
}

void Channel::makeFrameInfo(const sMetaData& meta, const FrameInfo::AFE* afe, const FrameInfo::FPC* fpc,
                            const FrameInfo::ShiftMap* shiftMap, FrameInfo& frame) {
  constexpr float kUnity = kUnityGain;
  frame = {};
  frame.channel = meta.chIndex;
  frame.frameNumber = frame.frameIndex = meta.frameNumber;
  frame.readoutWindow = OnSensor(sensor_, meta.activeRect);
  frame.timeMs = MillisecondsOf(meta.timestamp);
  frame.flashState = FlashStateOf(meta);
  frame.afAllowed = !meta.flashActive && !meta.ae.bktValid && frame.flashState != FlashState::STROBE;
  LensRead(meta, frame);
  frame.shiftMapAvailable = meta.shiftMap.valid;
  frame.pdpEnabled = meta.pdpWindow[0].width != 0;
  frame.noise = NoiseOf(index);
  frame.sensorGain = meta.ae.analogGain / kUnity * (meta.ae.sensorDigitalGain / kUnity);
  frame.ispGain = meta.ae.ispGain && meta.ae.rangeGain ? meta.ae.ispGain / kUnity * (meta.ae.rangeGain / kUnity) : 1;
  frame.shift[0] = meta.lensPosX256 / 256.0f;
  frame.shift[1] = meta.lensPosY256 / 256.0f;
  frame.lux = meta.ae.luxMean;
  frame.brightness = meta.frameRate;
  GravityRead(frame);
  if (afe) frame.afe = *afe;
  if (fpc) frame.fpc = *fpc;
  if (shiftMap) frame.shiftMap = *shiftMap;
}

}  // namespace PDAF
