// The results of auto-exposure: they are fitted to what the sensor can do, and then queued.

#include <algorithm>

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/filters/IC/CImageCaptureTq6.h"
#include "camfirm/filters/IC/ExposureRecords.h"
#include "camfirm/filters/IC/GainSplit.h"

namespace {

constexpr std::uint8_t kMainFlashFollows = 2;  // A value of `preflashDone`.
constexpr std::uint32_t kSilentFrames = 10;    // A capture that has had no update for so long gets none.

bool HasSecondExposure(const sAEMetaData& ae) { return ae.sifrEnabled && (ae.sifrOn != 0 || ae.sifrHeld); }

std::uint32_t BracketCount(const sAEMetaDataExt& ae) { return std::min<std::uint32_t>(ae.bktCount, kAEBracketsMax); }

}  // namespace

void CImageCaptureTq6::AeControl(std::uint64_t, void* aeRecord, bool force) {
  if (!record_ || !aeRecord) return;
  auto& ae = *static_cast<sAEMetaDataExt*>(aeRecord);
  switch (ae.aeSequenceMode) {
    case kAESequenceRegular:
    case kAESequenceReadoutSync:
      ic::IspGainMoveToSensor(ae);
      [[fallthrough]];
    case kAESequenceManual:
      AeControlRegular(ae, force);
      break;
    case kAESequenceList:
      AeControlSequence(ae, force);
      break;
    default:
      AeControlRepeatIREnque(ae);
  }

  record_->noGelThreshold = ois_.noGel.threshold;
  sAEMetaData& frame = record_->ae;
  frame.status &= ~kAEUpdateFlashParams;
  static_cast<sAEMeasurements&>(frame) = ae;
  if (ae.meteringRegion.width != 0) {
    frame.meteringRegion = ae.meteringRegion;
    frame.meteringRegionWeight = ae.meteringRegionWeight;
  }
}

void CImageCaptureTq6::AeControlRegular(sAEMetaDataExt& ae, bool force) {
  TracePoint(KTRACE_EVENT_GETAEIRQ);
  const std::uint16_t firstNumber = ae.sequenceNumber;
  const bool isUpdate = ae.updateFlags != 0;

  if (ae.updateFlags & kAEUpdateFlashParams) flash_.aeParams = ae.flashParams;
  flash_.mainFlashWait = ae.csTransition == CONTEXT_NORMAL || ae.csTransition == CONTEXT_LOW_LIGHT || HasStillContext();
  if (ae.preflashDone) flashFsm_.Post(eFlashEvent::AEResult);

  if (IsMemoryInput()) {
    InputExposureReport(ae);
  } else if (!contextSwitchFsm_.IsActive() && !AeContextRequestPost(ae)) {
    if (stream_.quadraFullResMode == 0 || !ae.bktValid || !ic::BracketsOf(ae, channel_)) {
      context_.capture.bktCount = 0;
    } else {
      exposure_.captureRequest = IcExposureState::kCaptureWanted;
      if (HasStillContext()) context_.capture = ae;
    }
    AeEntriesEnque(ae, force);
  }
  exposure_.lastUpdateCounter = firstNumber + ae.bktCount;
  if (isUpdate) RepeatingIRNumberFollow();
}

// Returns true if the result asks for another context of the sensor. The switch then applies the result.
// A main flash that has been cancelled in the meantime asks for none.
bool CImageCaptureTq6::AeContextRequestPost(const sAEMetaDataExt& ae) {
  eCtxEvent event;
  if (ae.csTransition != kAENoContextTransition) {
    event = ae.csTransition == CONTEXT_NORMAL ? eCtxEvent::Normal : eCtxEvent::LowLight;
  } else if (ae.preflashDone == kMainFlashFollows && HasStillContext() && flashFsm_.Get() == kFlashMainAE) {
    event = eCtxEvent::FullResStill;
  } else {
    return false;
  }
  context_.saved = ae;
  contextsFsm_.Post(event);
  return true;
}

// Queues an ordinary result, or each entry of a bracket sequence in turn. The record's head is used as scratch.
void CImageCaptureTq6::AeEntriesEnque(sAEMetaDataExt& ae, bool force) {
  const EITUpdateParams* brackets = ae.bktValid ? ic::BracketsOf(ae, channel_) : nullptr;
  const std::uint32_t count = !ae.bktValid ? 1 : brackets ? BracketCount(ae) : 0;
  const std::uint16_t firstNumber = ae.sequenceNumber;
  const std::uint16_t sensorDigitalGain = ae.sensorDigitalGain;
  const bool manual = ae.aeSequenceMode == kAESequenceManual;
  const bool captureWanted = exposure_.captureRequest == IcExposureState::kCaptureWanted;

  for (std::uint32_t k = 0; k < count; ++k) {
    if (brackets) {
      BracketEntryTake(ae, brackets[k], k);
      if (manual) {
        ae.sensorDigitalGain = sensorDigitalGain;
      } else {
        ic::IspGainMoveToSensor(ae);
      }
    }
    if (ae.bktFirst) {
      sAEMetaData& restore = exposure_.restore;
      SaveEitParams(restore, record_->ae, record_->af.targetPosition, ae.updateFlags, ae.irFixedExposure);
      AdjustExposureHelper(&restore.exposure, &restore.analogGain, restore.vFrameSize, !manual, restore.updateFlags,
                           restore.splitPd);
    }

    const bool alreadyExposed = (ae.updateFlags & kAEUpdateBracketMarker) && ae.bktIndex == 0;
    if (!alreadyExposed) {
      if (brackets && ae.bktFocusMove) FocusMoveFrameEnque(ae, force);
      if (!manual) ae.sifrEnabled = record_->ae.sifrEnabled;
      AdjustExposure(&ae, !manual);
      AdjustAEGains(&ae);
      UpdateRequestNote(ae.updateFlags);
      if (!(captureWanted && HasStillContext())) {
        ae.sequenceNumber = firstNumber + k;
        AEUpdateSplitAndEnque(&ae, force, nullptr, nullptr, nullptr);
      }
    }

    if (brackets && ae.bktLast == 1 && !captureWanted && ae.bktMode != kAEBracketModeSilent) {
      exposure_.restore.sequenceNumber = ae.sequenceNumber + 1;
      AEUpdateSplitAndEnque(&exposure_.restore, force, nullptr, nullptr, nullptr);
    }
    InputExposureReport(ae);
  }
}

void CImageCaptureTq6::BracketEntryTake(sAEMetaDataExt& ae, const EITUpdateParams& entry, std::uint32_t index) {
  // Only the IR camera's filter sets this flag, and its records have the table.
  const bool hasProjectorModes = entry.updateFlags & kAEUpdateProjectorMode;
  const ProjectorMode* projector = hasProjectorModes ? &static_cast<sAEMetaDataIR&>(ae).bktProjector[index] : nullptr;
  GetEitParams(entry, ae, record_->af.targetPosition, projector, &ae.bktStrobe[index]);
  ae.sifrSensorDigitalGain = kUnityGain;
  if (devices_.sensor) ae.vFrameSize += devices_.sensor->SensorExtraVBGet();
}

// Queues an extra frame with a bracket's settings, during which the lens reaches the bracket's position.
void CImageCaptureTq6::FocusMoveFrameEnque(sAEMetaData& ae, bool force) {
  exposure_.work = ae;
  exposure_.work.bktDuplicate = 1;
  if (ae.bktFirst == 1) ae.bktFirst = 0;
  AEUpdateSplitAndEnque(&exposure_.work, force, nullptr, nullptr, nullptr);
}

void CImageCaptureTq6::UpdateRequestNote(std::uint16_t updateFlags) {
  record_->ae.updateFlags |= updateFlags;
  record_->ae.status |= updateFlags;
  exposure_.lastUpdateMask = updateFlags;
}

// The exposure of a frame from memory cannot change, so the result is reported in that frame's host metadata.
void CImageCaptureTq6::InputExposureReport(const sAEMetaData& ae) {
  if (auto* section = HostMetaDataOf(buffers_.replayExtra).Get<sCIspMetaDataSharedAE>(); section && devices_.sensor) {
    section->inputExposureTime = ExposureMicroseconds(ae.exposure);
    section->inputAnalogGain = ae.analogGain;
    section->inputIspGain = ae.ispGain;
    section->inputSensorDigitalGain = ae.sensorDigitalGain;
  }
  buffers_.replayExtra.Reset();
}

// Puts out the illuminator that exposure has lit, after the updates that are already queued. A sequence of the host's
// has the projector for itself.
void CImageCaptureTq6::AeLightEnd() {
  if (!record_ || !stream_.streaming || projector_.RunsSequence()) return;
  sAEMetaData& dark = exposure_.work = record_->ae;
  dark.updateFlags = kAEUpdateStrobe;
  dark.strobe.type = 0;
  dark.aeSequenceMode = kAESequenceRegular;
  dark.sequenceNumber = static_cast<std::uint16_t>(exposure_.lastUpdateCounter);
  dark.bktValid = dark.bktFirst = dark.bktLast = 0;
  AEUpdateSplitAndEnque(&dark, false, nullptr, nullptr, nullptr);
}

// Takes the light out of the exposures by hand that still wait for their frames. These keep their time and gains, and a
// series keeps its light.
void CImageCaptureTq6::ManualLightForget() {
  for (std::uint64_t i = 0; CMsgQueue::sEntry* command = commands_.frameQueue.PeekByIndex(i); ++i) {
    using Lit = ICCmd::ManualExposureGainProjectorSet;
    using Dark = ICCmd::ManualExposureGainSet;
    if (command->type != eCListMsgCmdType::Command || command->first != Lit::kCode) continue;
    const CChannelCmd block(command->data);
    const auto lit = block.Get<Lit>();
    block.Reply(Dark{lit.microseconds, lit.analogGain, lit.ispGain, lit.sensorDigitalGain, lit.frameRate, lit.tag});
    command->first = Dark::kCode;
  }

  // An illuminator is armed one entry before the frame that it lights.
  sUpdateEntry arming, frame;
  for (std::uint32_t i = 0; exposure_.mainQueue.UpdatePeek(frame, i + 1); ++i) {
    exposure_.mainQueue.UpdatePeek(arming, i);
    const auto* strobe = arming.Get<sStrobeUnit>();
    auto* meta = frame.Get<sFrameMetaUnit>();
    if (!strobe || strobe->kind != sStrobeUnit::kProjector || !meta || meta->bktValid) continue;
    *arming.units[kUpdateUnitStrobe] = {};
    meta->updateFlags &= ~kAEUpdateProjectorMode;
  }
}

void CImageCaptureTq6::AeControlSequence(sAEMetaDataExt& ae, bool force) {
  const std::uint16_t firstNumber = ae.sequenceNumber;
  exposure_.lastUpdateMask = ae.updateFlags;
  for (std::uint32_t k = 0; k < BracketCount(ae); ++k) {
    BracketEntryTake(ae, ae.bktPrimary[k], k);
    ae.sifrEnabled = record_->ae.sifrEnabled;
    AdjustExposure(&ae, true);
    ic::IspGainMoveToSensor(ae);
    AdjustAEGains(&ae);
    UpdateRequestNote(ae.updateFlags);
    ae.sequenceNumber = firstNumber + k;
    AEUpdateSplitAndEnque(&ae, force, nullptr, nullptr, nullptr);
  }
  exposure_.lastUpdateCounter = ae.sequenceNumber;
}

std::uint32_t CImageCaptureTq6::LineLength(bool splitPd) const {
  return splitPd ? devices_.sensor->SplitPdLineLengthGet() : SensorMode().lineLength;
}

std::uint32_t CImageCaptureTq6::GetMinExposure(std::uint32_t config) const {
  if (!devices_.sensor) return 0;
  return std::max(devices_.sensor->MinEITGet(config), HasProjector() ? projector_.minExposure : 0);
}

std::uint32_t CImageCaptureTq6::GetMaxExposure(std::uint32_t config) const {
  return devices_.sensor ? devices_.sensor->MaxIntegrationTimeGet(config) : 0;
}

// Limits an exposure to what fits into a frame. An update that gives no frame length has no limit.
std::uint32_t CImageCaptureTq6::ExposureLimit(std::uint32_t exposure, std::uint32_t frameLength,
                                              std::uint32_t lineLength) const {
  if (frameLength == 0) return exposure;
  const std::uint32_t lines = frameLength - std::min(frameLength, devices_.sensor->IntegrationMarginGet());
  return static_cast<std::uint32_t>(std::min<std::uint64_t>(exposure, std::uint64_t{lines} * lineLength));
}

std::uint32_t CImageCaptureTq6::ExposureRealise(std::uint32_t exposure) const {
  return std::max(devices_.sensor->SensorShutterValueQuery(exposure), GetMinExposure(stream_.config));
}

std::uint32_t CImageCaptureTq6::AdjustExposure(std::uint32_t exposure, std::uint32_t frameLength) const {
  if (!devices_.sensor) return exposure;
  return ExposureRealise(ExposureLimit(exposure, frameLength, devices_.sensor->TotalHGet()));
}

void CImageCaptureTq6::AdjustExposureHelper(std::uint32_t* exposure, std::uint16_t* gain, std::uint32_t frameLength,
                                            bool compensateGain, std::uint16_t updateFlags, bool splitPd) const {
  if (!devices_.sensor || (updateFlags == 0 && *exposure == 0 && *gain == 0)) return;
  const std::uint32_t realised = ExposureRealise(ExposureLimit(*exposure, frameLength, LineLength(splitPd)));
  if (compensateGain) {
    const std::uint64_t compensated = QuotientNearest(std::uint64_t{*exposure} * *gain, realised);
    *gain = std::max(Saturate<std::uint16_t>(compensated), kUnityGain);
  }
  *exposure = realised;
}

// The second exposure has the frame's last `sifrBlankLines` lines, and the main exposure the others.
void CImageCaptureTq6::AdjustExposure(sAEMetaData* ae, bool compensateGain) const {
  if (!devices_.sensor) return;
  if (HasSecondExposure(*ae)) {
    ae->sifrBlankLines = devices_.sensor->SifrReadoutOffsetQuery(ae->sifrBlankLines);
    AdjustExposureHelper(&ae->sifrExposure, &ae->sifrAnalogGain, ae->sifrBlankLines, compensateGain, ae->updateFlags,
                         ae->splitPd);
  } else {
    ae->sifrExposure = ae->sifrBlankLines = 0;
  }
  AdjustExposureHelper(&ae->exposure, &ae->analogGain, ae->vFrameSize - ae->sifrBlankLines, compensateGain,
                       ae->updateFlags, ae->splitPd);
}

void CImageCaptureTq6::AdjustAEGainsHelper(std::uint16_t* analog, std::uint16_t* isp, std::uint16_t* sensorDigital,
                                           std::uint16_t minIsp, float analogCeiling) const {
  ic::GainLimits limits = {module_.sensorInfo.maxAnalogGain, exposure_.maxIspGain};
  if (analogCeiling > 1.0f)
    limits.maxAnalog = std::min(limits.maxAnalog, Saturate<std::uint32_t>(analogCeiling * kUnityGain));
  const ic::Gains gains = ic::GainsSplit({*analog, *isp, *sensorDigital}, minIsp, limits, [this](std::uint16_t gain) {
    devices_.sensor->SensorAnalogGainQuery(gain);
    return gain;
  });
  *analog = gains.analog;
  *isp = gains.isp;
  *sensorDigital = gains.sensorDigital;
}

// Of two exposures, the one with the higher analog gain is split first, and the other gets at least its ISP gain.
void CImageCaptureTq6::AdjustAEGains(sAEMetaData* ae) {
  if (!devices_.sensor) return;
  const auto splitMain = [&](std::uint16_t minIsp) {
    AdjustAEGainsHelper(&ae->analogGain, &ae->ispGain, &ae->sensorDigitalGain, minIsp, ae->analogGainCeiling);
  };
  const auto splitSecond = [&](std::uint16_t minIsp) {
    AdjustAEGainsHelper(&ae->sifrAnalogGain, &ae->sifrIspGain, &ae->sifrSensorDigitalGain, minIsp,
                        ae->analogGainCeiling);
  };
  if (!HasSecondExposure(*ae)) {
    splitMain(0);
  } else if (ae->analogGain >= ae->sifrAnalogGain) {
    splitMain(0);
    splitSecond(ae->ispGain);
  } else {
    splitSecond(0);
    splitMain(ae->sifrIspGain);
  }
  if (ae->updateFlags & kAEUpdateGains) ae->updateFlags |= kAEUpdateGains;
}

void CImageCaptureTq6::CaptureRequestProcess() {
  IcExposureState& state = exposure_;
  switch (state.captureRequest) {
    case IcExposureState::kNoCapture:
      return;
    case IcExposureState::kCaptureWanted:
      if (HasStillContext()) contextsFsm_.Post(eCtxEvent::FullResStill);
      state.captureRequest = IcExposureState::kCaptureRunning;
      state.framesWithoutUpdate = 0;
      return;
    case IcExposureState::kCaptureRunning:
      if (state.captureCountdown == 0) {
        sUpdateEntry next;
        const bool hasNext = state.mainQueue.UpdatePeek(next);
        const auto* meta = hasNext ? next.Get<sFrameMetaUnit>() : nullptr;
        if (meta && meta->bktLast) state.captureCountdown = 1;  // The last frame has yet to be read out.
        state.framesWithoutUpdate = hasNext ? 0 : state.framesWithoutUpdate + 1;
        const bool hasPassed = !hasNext && record_ && record_->ae.bktLast;
        if (!hasPassed && state.framesWithoutUpdate < kSilentFrames) return;
      } else if (--state.captureCountdown != 0) {
        return;
      }
      [[fallthrough]];
    case IcExposureState::kCaptureOver:
      // A capture that has been cancelled may be over before the sensor has reached the still's context.
      state.captureRequest = IcExposureState::kCaptureOver;
      if (HasStillContext() && contextSwitchFsm_.IsActive()) return;
      if (HasStillContext()) contextsFsm_.Post(eCtxEvent::StillDone);
      state.captureRequest = IcExposureState::kNoCapture;
  }
}

void CImageCaptureTq6::AEUpdatesFlush(bool ir) { (ir ? exposure_.irQueue : exposure_.mainQueue).UpdateFlush(); }

std::uint32_t CImageCaptureTq6::AEUpdatesPending(bool ir) const {
  return (ir ? exposure_.irQueue : exposure_.mainQueue).UpdateQueueSize();
}
