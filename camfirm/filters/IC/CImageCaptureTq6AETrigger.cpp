// Applies the queued exposure updates, one entry at each sync point.

#include <algorithm>

#include "camfirm/bases/CStrobeDriver.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/LensCtrlDrv/CLensCtrlDrv.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/IC/CImageCaptureTq6.h"
#include "camfirm/filters/IC/ExposureRecords.h"
#include "camfirm/filters/IC/IcTime.h"
#include "camfirm/filters/LensController/CLensController.h"

namespace {

constexpr char kLogSource[] = "filters/IC/CImageCaptureTq6AE";

// The writes of an entry, as a failure's log line numbers them.
enum eWriteStep : std::uint32_t {
  kStepExposureAndFrameLength = 1,
  kStepExposure = 2,
  kStepFrameLength = 3,
  kStepAnalogGain = 4,
  kStepBinningFactor = 5,
  kStepDigitalGain = 6,
};

constexpr std::uint32_t kFullLevel = 0xff;
constexpr std::uint32_t kNoMarginLimit = 0xffffffff;
constexpr std::int32_t kFixedActiveLines = 8;
constexpr std::int32_t kGuardLines = 2;

template <class T>
void AssignUnlessZero(T& to, T value) {
  if (value != 0) to = value;
}

void PassedThroughRecord(sAEMetaData& frame, const sFrameMetaUnit& meta) {
  frame.sequenceNumber = meta.sequenceNumber;
  frame.currentEIT = meta.currentEIT;
  frame.sifrBlend = meta.sifrBlend;
  frame.gainRatio = meta.gainRatio;
  frame.evMinusGain = meta.evMinusGain;
  frame.exposureBias = meta.exposureBias;
  frame.requestId = meta.requestId;
  frame.hostTag = meta.hostTag;
  frame.irParameter = meta.irParameter;
  frame.analogGainCeiling = meta.analogGainCeiling;
  frame.bktUser1 = meta.bktUser1;
  frame.bktValid = meta.bktValid;
  frame.bktFirst = meta.bktFirst;
  frame.bktIndex = meta.bktIndex;
  frame.bktLast = meta.bktLast;
  frame.bktHostByte = meta.bktHostByte;
  frame.bktTag = meta.bktTag;
  frame.bktMode = kAEBracketModeNone;
  frame.bktStartsNext = 0;
  frame.status = 0;
}

void BracketInfoRecord(sAEMetaData& frame, const sFlashInfoUnit& info) {
  frame.bktMode = info.bktMode;
  frame.bktKind = info.bktKind;
  frame.bktValid = info.bktValid;
  frame.bktFirst = info.bktFirst;
  frame.bktStartsNext = info.bktStartsNext;
  frame.bktHdr = info.bktHdr;
  frame.bktRatio = info.bktRatio;
  frame.bktNextRatio = info.bktNextRatio;
  frame.bktEV = info.bktEV;
  frame.bktHostByte = info.bktHostByte;
  frame.bktExtendFrame = info.bktExtendFrame;
  if (info.bktMode == kAEBracketModeSilent || info.bktMode == kAEBracketModeProjector)
    frame.bktStartsNext = frame.bktValid = 0;
  if (info.bktMode == kAEBracketModeSilent) {
    frame.bktFirst = frame.bktIndex = frame.bktHostByte = 0;
    frame.bktMode = kAEBracketModeNone;
  }
}

// Returns the queued description of a frame that has an exposure of its own, or null.
const sFrameMetaUnit* ExposureAt(const CImageCaptureMultiQ& queue, std::uint32_t position) {
  sUpdateEntry entry;
  const auto* meta = queue.UpdatePeek(entry, position) ? entry.Get<sFrameMetaUnit>() : nullptr;
  const bool isSet = meta && (meta->updateFlags & kAEUpdateExposure) && !(meta->updateFlags & kAEUpdateMetaDataOnly);
  return isSet ? meta : nullptr;
}

// A time code that lies in the future counts as having wrapped.
float MicrosecondsSince(std::uint64_t timeCode, std::uint64_t now) {
  return static_cast<float>(IcMicroseconds(now - timeCode - (timeCode > now ? 1 : 0)));
}

}  // namespace

CImageCaptureMultiQ& CImageCaptureTq6::DueUpdates() {
  const bool servesPattern = exposure_.irQueue.UpdateQueueSize() != 0 && !exposure_.mainQueueFirst;
  return servesPattern ? exposure_.irQueue : exposure_.mainQueue;
}

void CImageCaptureTq6::AEUpdateTrigger(bool atReadoutSync) {
  CImageCaptureMultiQ& queue = DueUpdates();
  sUpdateEntry entry;
  if (!record_ || !devices_.sensor || !queue.UpdatePeek(entry) || entry.AtReadoutSync() != atReadoutSync) return;

  VBlankMarginRegister();  // The other camera of the pair may be on the same bus.
  // After a failed write the entry stays at the head of the queue, and the next matching sync repeats all of it.
  if (!SensorTimingWrite(entry) || !AnalogGainWrite(entry)) return;
  const auto* focus = devices_.focus ? entry.Get<sFocusUnit>() : nullptr;
  const bool movesLens = focus && devices_.focus->PositionGet() != focus->focusPosition;
  if (focus) FocusPositionUpdate(focus->focusPosition);
  if (auto* strobe = entry.Get<sStrobeUnit>(); strobe && devices_.strobe) StrobeProgram(*strobe);
  const auto* meta = entry.Get<sFrameMetaUnit>();
  if (meta) {
    if (!DigitalGainsWrite(entry, *meta)) return;
    if (record_->ae.bktLast) ++record_->af.endedBrackets;
    FrameSettingsRecord(*meta);
  }
  if (const auto* info = entry.Get<sFlashInfoUnit>()) {
    BracketInfoRecord(record_->ae, *info);
    if (info->bktExtendFrame == 1 && devices_.lensController)
      devices_.lensController->DriverPropertyAccess(channel_, CLensCtrlDrv::PROPERTY_OIS_TRACKING_RESET, 1, true);
  }
  record_->bracketNotFirst = record_->ae.bktValid && record_->ae.bktIndex != 0;
  FramePropertiesTake(*record_);
  focus_.movedByExposure = movesLens && !record_->ae.bktValid;

  if (IsIrCamera()) {
    if (record_->irTrace) IrTriggerLog(entry, atReadoutSync);
    if (meta && meta->bktLast) {
      exposure_.mainQueueFirst = false;
      RepeatingIRNumberFollow();
    }
  }
  const bool settingsApplied = meta != nullptr;
  queue.UpdateGet(entry);
  if (entry.Repeats()) {
    queue.UpdatePut(entry);
  } else {
    queue.UpdateReturn(entry);
  }

  // The machines' actions may queue or flush updates, so they run once the entry is out of the way.
  if (settingsApplied) flashFsm_.PostIfActive(eFlashEvent::SettingsApplied);
  if (queue.UpdateQueueSize() != 0) return;
  if (contextsFsm_.Get() == kCtxHighFpsPending) {
    contextsFsm_.Post(eCtxEvent::HighFps);
  } else if (contextsFsm_.Get() == kCtxNormalPending) {
    contextsFsm_.Post(eCtxEvent::Back);
  }
}

// Logs a failed write. Returns true if the entry goes on, as the IR camera's always does: its pattern must keep step.
// In any other camera the frame looks like the last one, but it is no further photograph of a series.
bool CImageCaptureTq6::SensorWriteCheck(const sUpdateEntry& entry, std::uint32_t step, int result) const {
  if (result == 0) return true;
  if (IsIrCamera()) {
    CLogger::Log("AEIRTrigger fail on %u (err %d)!\n", step, result);
    return true;
  }
  if (LogsWarnings())
    FFW_WARNING("%s: AETrigger i2c fail! # %u rc %d (%d %d)\n", Name(), record_->ae.sequenceNumber, result,
                entry.Get<sExposureUnit>() != nullptr, entry.Get<sFrameLengthUnit>() != nullptr);
  record_->ae.bktValid = 0;
  return false;
}

bool CImageCaptureTq6::SensorTimingWrite(const sUpdateEntry& entry) {
  CImageSensor& sensor = *devices_.sensor;
  if (const auto* hdr = entry.Get<sHdrRatioUnit>()) sensor.UpdateHdrRatio(hdr->hdrRatio);

  const auto* exposure = entry.Get<sExposureUnit>();
  const auto* length = entry.Get<sFrameLengthUnit>();
  if (exposure && HasProjector()) projector_.sensorExposureUs = ExposureMicroseconds(exposure->exposure);
  if (!length)
    return !exposure ||
           SensorWriteCheck(entry, kStepExposure, sensor.ExposureUpdate(exposure->exposure, exposure->exposure2));

  bool written;
  if (exposure) {
    sensor.ExposureUpdatePrepare();
    SplitPdFollow(exposure->splitPd);
    written = SensorWriteCheck(entry, kStepExposureAndFrameLength,
                               sensor.ExposureWithTotalVUpdate(length->totalVSize, length->totalVSize2,
                                                               exposure->exposure, exposure->exposure2));
  } else {
    written = SensorWriteCheck(entry, kStepFrameLength, sensor.TotalVSizeSet(length->totalVSize, length->totalVSize2));
  }
  if (!written) return false;

  const std::uint32_t previousRate = stream_.frameRate;
  stream_.frameRate = ic::FrameRate(SensorMode().pixelClock, sensor.TotalVGet(), LineLength(sideData_.splitPdActive));
  if (stream_.frameRate < previousRate && timers_.framePurpose == eFrameTimer::Frame) FrameAwait();
  return true;
}

// Switches split phase detection as auto-exposure wants it, unless the host has switched it on.
void CImageCaptureTq6::SplitPdFollow(bool wanted) {
  if (IsReplaying() || devices_.sensor->SplitPdEnabledGet() == wanted ||
      sideData_.splitPd == IcSideDataState::kSplitPdOn)
    return;
  devices_.sensor->SplitPdEnable(wanted);
  sideData_.splitPdActive = wanted;
  if (!wanted) return;
  sideData_.path |= IcSideDataState::kSplitPdJustOn;
  CLogger::Log("Enable SplitPD AE: @%llu (%llu, %llu)\n", IcNowUs(), static_cast<unsigned long long>(times_.frameStart),
               static_cast<unsigned long long>(times_.frameEnd));
}

bool CImageCaptureTq6::AnalogGainWrite(const sUpdateEntry& entry) {
  const auto* gain = entry.Get<sAnalogGainUnit>();
  if (!gain) return true;
  if (!IsReplaying()) devices_.sensor->SifrSkipRatioSet(gain->sifrSkipRatio);
  return SensorWriteCheck(entry, kStepAnalogGain,
                          devices_.sensor->AnalogGainUpdate(gain->analogGain, gain->analogGain2));
}

// These two are written only when they change, to keep the bus traffic within the vertical blanking.
bool CImageCaptureTq6::DigitalGainsWrite(const sUpdateEntry& entry, const sFrameMetaUnit& meta) {
  CImageSensor& sensor = *devices_.sensor;
  const sAEMetaData& frame = record_->ae;
  const bool newBinning = (meta.updateFlags & kAEUpdateBinningFactor) && meta.binningFactor != frame.binningFactor;
  if (newBinning &&
      !SensorWriteCheck(entry, kStepBinningFactor, sensor.InverseBinningGainFactorSet(meta.binningFactor)))
    return false;
  const bool newGain =
      (meta.updateFlags & kAEUpdateSensorDigitalGain) && meta.sensorDigitalGain != frame.sensorDigitalGain;
  if (!newGain && !(meta.updateFlags & kAEUpdateForceGains)) return true;
  return SensorWriteCheck(entry, kStepDigitalGain,
                          sensor.DigitalGainUpdate(meta.sensorDigitalGain, meta.sifrSensorDigitalGain));
}

void CImageCaptureTq6::StrobeProgram(const sStrobeUnit& strobe) {
  ProjectorMode& applied = record_->ae.projector;
  projector_.strobeTimeUs = ExposureMicroseconds(strobe.durationTicks);
  if (strobe.kind == sStrobeUnit::kStrobe) {
    const std::uint32_t level = strobe.strobeType == STROBE_FLOOD ? projector_.floodLevel : kFullLevel;
    devices_.strobe->ProjectorModeControl(static_cast<eStrobeType>(strobe.strobeType), strobe.strobeType2, level,
                                          projector_.strobeTimeUs, &applied);
  } else {
    applied = strobe.projector;
    applied.widthMarker = ProjectorMode::kExplicitWidth;
    applied.pulseWidth = projector_.strobeTimeUs;
    devices_.strobe->ProjectorModeControl(&applied);
  }
  ProjectorRearm();
  ProjectorDeviceControl(true, EMISSION_LOAD);
}

// Writes the settings that are now in effect into the frame's record.
void CImageCaptureTq6::FrameSettingsRecord(const sFrameMetaUnit& meta) {
  sAEMetaData& frame = record_->ae;
  const auto has = [&](std::uint16_t flags) { return (meta.updateFlags & flags) != 0; };
  if (has(kAEUpdateExposure)) {
    AssignUnlessZero(frame.exposure, meta.exposure);
    AssignUnlessZero(frame.sifrExposure, meta.sifrExposure);
    frame.exposureTime = ExposureMicroseconds(frame.exposure);
    frame.sifrExposureTime = ExposureMicroseconds(frame.sifrExposure);
    frame.hdrExposureRatio = devices_.sensor->HdrRatioGet();
    frame.splitPd = IsReplaying() ? 0 : meta.splitPd;
    if (IsReplaying()) sideData_.splitPdActive = false;
  }
  if (has(kAEUpdateFrameSize)) {
    frame.vFrameSize = meta.vFrameSize;
    frame.sifrBlankLines = meta.sifrBlankLines;
    record_->frameRate = Saturate<std::uint16_t>(
        ic::FrameRate(SensorMode().pixelClock, meta.vFrameSize, LineLength(sideData_.splitPdActive)));
  }
  if (has(kAEUpdateAnalogGain)) {
    frame.analogGain = meta.analogGain;
    AssignUnlessZero(frame.sifrAnalogGain, meta.sifrAnalogGain);
  }
  if (has(kAEUpdateGains)) {
    frame.sensorDigitalGain = meta.sensorDigitalGain;
    frame.ispGain = meta.ispGain;
    AssignUnlessZero(frame.sifrSensorDigitalGain, meta.sifrSensorDigitalGain);
    AssignUnlessZero(frame.sifrIspGain, meta.sifrIspGain);
  }
  if (has(kAEUpdateBinningFactor)) frame.binningFactor = meta.binningFactor;

  if (has(kAEUpdateProjectorMode)) {
    projector_.exposureMode = meta.projector;
    frame.strobe.type = STROBE_FLOOD;
  } else if (has(kAEUpdateStrobe)) {
    frame.strobe = meta.strobe;
    frame.strobeMode = meta.strobeMode;
    record_->projectorActive = meta.strobe.type != 0 && meta.strobe.type != STROBE_FLOOD;
    record_->projectorMode = ProjectorModeConvert(meta.strobe.type);
  }
  if (!IsReplaying()) frame.sifrOn = meta.sifrOn;
  PassedThroughRecord(frame, meta);
}

// An exposure is written a frame before the record tells it. A sensor that is about to be programmed from its record
// would lose it, and the record would then tell what the sensor doesn't have.
void CImageCaptureTq6::WrittenExposureTake() {
  const sFrameMetaUnit* next = IsIrCamera() ? nullptr : ExposureAt(exposure_.mainQueue, 0);
  if (!next) return;
  sAEMetaData& frame = record_->ae;
  frame.exposure = next->exposure;
  frame.exposureTime = ExposureMicroseconds(frame.exposure);
  frame.analogGain = next->analogGain;
  if (next->updateFlags & kAEUpdateFrameSize) frame.vFrameSize = next->vFrameSize;
}

// An infrared camera's record also tells how the frame is lit. So its sensor starts with the record's exposure, and
// only then gets the next frame's again. A frame whose update switches the light has two entries: the first one sets
// the light, and only the second one tells the frame's exposure.
void CImageCaptureTq6::WrittenExposureRenew() {
  if (!IsIrCamera()) return;
  const CImageCaptureMultiQ& queue = DueUpdates();
  sUpdateEntry first;
  const bool arms = queue.UpdatePeek(first) && first.AtReadoutSync();
  const sFrameMetaUnit* next = ExposureAt(queue, arms ? 1 : 0);
  if (!next) return;
  VBlankMarginRegister();  // The other camera of the pair may be on the same bus.
  devices_.sensor->ExposureUpdate(next->exposure);
}

void CImageCaptureTq6::IrTriggerLog(const sUpdateEntry& entry, bool atReadoutSync) const {
  const auto* strobe = entry.Get<sStrobeUnit>();
  const unsigned written = (entry.Get<sExposureUnit>() ? kAEUpdateExposure : 0) |
                           (entry.Get<sFrameLengthUnit>() ? kAEUpdateFrameSize : 0) |
                           (entry.Get<sAnalogGainUnit>() ? kAEUpdateAnalogGain : 0) |
                           (strobe && strobe->kind == sStrobeUnit::kStrobe ? kAEUpdateStrobe : 0);
  const sAEMetaData& frame = record_->ae;
  CLogger::Log("%s:%s @%f {R %f F %f}: req 0x%x, e/v %.3f/%.3f, ag 0x%x, strobe %u\n",
               exposure_.mainQueueFirst ? "IRBKT" : "IR", atReadoutSync ? "Rsync" : "Fsync",
               IcSeconds(IspTimeCodeGet()), IcSeconds(times_.frameStart), IcSeconds(times_.frameEnd), written,
               frame.exposureTime / 1000.0, devices_.sensor->LineTimeGet() * frame.vFrameSize / 1000.0,
               frame.analogGain, frame.strobe.type);
}

void CImageCaptureTq6::VBlankMarginRegister() {
  if (devices_.bus) devices_.bus->RegisterVBlankMargin(GetVBlankMargin, this);
}

// The sensor latches its registers some lines before the next frame starts. A sensor on the serial link is timed from
// the frame's start, and any other from the frame's end, which is estimated while it has not been seen. A sensor that
// pauses has no frame for which its settings would have to wait.
std::uint32_t CImageCaptureTq6::GetVBlankMargin(void* filter, eDeviceI2CUpdateType kind) {
  const auto& self = *static_cast<const CImageCaptureTq6*>(filter);
  const CImageSensor* sensor = self.devices_.sensor;
  const bool timed = kind >= I2C_UPDATE_EXPOSURE && kind <= I2C_UPDATE_EXPOSURE_AND_FRAME_LENGTH;
  const bool hasFrames = self.stream_.streaming && self.frame_.count >= 0 && self.pause_.state != IcPauseState::kPaused;
  if (!timed || !sensor || !sensor->IsStreaming() || !hasFrames || !self.record_) return kNoMarginLimit;
  if (!sensor->IsUpdateAllowed(kind, self.frame_.endSeen && !self.frame_.sent)) return 0;

  const sAEMetaData& frame = self.record_->ae;
  const std::uint64_t now = IspTimeCodeGet();
  std::int32_t lines = frame.vFrameSize;
  float elapsed = MicrosecondsSince(self.times_.frameStart, now);
  if (self.SensorInterfaceType() != SENSOR_INTERFACE_LPDP) {
    const std::int32_t height = self.SensorMode().outputHeight;
    const float active = sensor->LineTimeGet() * height;
    const float sinceEnd = MicrosecondsSince(self.times_.frameEnd, now);
    elapsed = self.frame_.endSeen && sinceEnd <= active ? sinceEnd : elapsed - active;
    lines -= self.exposure_.fixedBlanking ? kFixedActiveLines : frame.sifrOn > 0 ? height : height / 2;
  }
  lines -= static_cast<std::int32_t>(sensor->LatchPointLineCountGet(kind)) + kGuardLines;
  return Saturate<std::uint32_t>(sensor->LineTimeGet() * lines - elapsed);
}
