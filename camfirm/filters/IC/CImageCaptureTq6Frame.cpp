// The work for each frame: preparing it when the one before has ended, and finishing it.

#include <iterator>

#include "camfirm/bases/CAutoFocusDevice.h"
#include "camfirm/bases/CStrobeDriver.h"
#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/TunableManager.h"
#include "camfirm/drivers/FE/CDMADrv.h"
#include "camfirm/drivers/FE/CSensorInterface.h"
#include "camfirm/drivers/FE/IspTypes.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/IC/CImageCaptureTq6.h"
#include "camfirm/filters/IC/IcTime.h"

namespace {

// Carries a frame from preparation to completion. NewFrameProcessing fills the current record,
// settles the read-out and posts the event that arms the capture state machine. OneFrameDone
// completes the metadata, sends the frame, releases its buffers and posts the event for the next
// one. Both work on record_ and on the shared buffers_, frame_ and times_ state, so the order of
// their steps matters: the status goes in before a send, and the release follows it. In a replay
// the frame counters advance here, and the end of the replay is detected here too.
constexpr char kLogSource[] = "filters/IC/CImageCaptureTq6";

// The table is indexed by the numeric value of the mode, so its order has to follow the
// enumeration. A value of 4 gives IC_EVENT_GO_DMA_OTF, and one past the end, such as 8, falls back
// to IC_EVENT_GO_OTF.
eIcEvent ModeEvent(eStreamingMode mode) {
  constexpr eIcEvent kEvents[] = {IC_EVENT_GO_STANDBY, IC_EVENT_GO_DMA, IC_EVENT_GO_OTF, IC_EVENT_GO_OTF,
                                  IC_EVENT_GO_DMA_OTF, IC_EVENT_GO_OTF, IC_EVENT_GO_OTF, IC_EVENT_GO_SIF_DMA};
  return mode < std::size(kEvents) ? kEvents[mode] : IC_EVENT_GO_OTF;
}

}  // namespace

// Reads the current record, so record_ must be set, and the flash state must have been copied into
// it before the answer counts.
bool CImageCaptureTq6::IsCaptureRequested() const {
  return record_->ae.bktValid || record_->ae.bktStartsNext || record_->flashActive;
}

bool CImageCaptureTq6::IsFrameWanted() const { return IsCaptureRequested() || IsFlashing(); }

void CImageCaptureTq6::ProcessAtSOF() {
  CImageSensor& sensor = *devices_.sensor;
  frame_.sensorTemperature = sensor.SensorTemperatureReadGet();
  record_->exposureGainA = record_->exposureGainB = kUnityGain;
  // The frame rate has 8 fraction bits, hence the factor 256. With a clock of 24000000 Hz and 30
  // frames per second, stored as 7680, the period is 24000000 * 256 / 7680 = 800000 ticks.
  // FrameRecordFill forecasts the next timestamp from it.
  frame_.periodTicks = Saturate<std::uint32_t>(Quotient(IspTimestampFrequency() * 256, stream_.frameRate));

  // The curve is needed when the frame itself is linearised or when just the statistics are. The
  // sensor's own HDR configuration is renewed in the first case alone.
  if (record_->slinEnable || blackLevel_.statsUseSlin) {
    sSensorHDRInfo info;
    if (Mode() != STREAMING_OTF_ALT)
      sensor.HDRConfigGet(stream_.config, Mode() == STREAMING_SIF_DMA ? record_->hdrRatio : sensor.HdrRatioGet(),
                          &info);
    if (record_->slinEnable) sensor.HDRConfigUpdate();
    HDRSlinCurveUpdate(&info);
  }

  const bool stopped = fsm_.Get() == IC_STATE_STOP_LENS_PARK || fsm_.Get() == IC_STATE_STOP_SENSOR;
  // With frame skipping, a missing buffer matters only on the frame that is due. An interval of 1
  // means that no frame is skipped.
  const bool wanted = IsCaptureRequested() && !stopped && (pair_.skipInterval == 1 || pair_.frameDue);
  if (Mode() == STREAMING_DMA && !buffers_.raw && wanted && LogsErrors())
    FFW_ERROR("%s: Raw buffer unavailable!\n", Name());
}

// Fills record_ step by step, and later steps read what earlier ones wrote. FrameEventChoose comes
// near the end because it lays out the windows from the finished record and the chosen read-out.
void CImageCaptureTq6::NewFrameProcessing(eStreamingMode mode) {
  TracePoint(KTRACE_EVENT_ENTER_NFP);
  sMetaData& record = *record_;
  record.syncTag = pair_.syncTag;
  record.statMS = pair_.statMS;
  record.prevMS = pair_.prevMS;
  ManualExposureFollow();
  // Has to precede IsFrameWanted, which reads flashActive from the record to decide whether a
  // capture is requested.
  if (Mode() == STREAMING_SIF_DMA) {
    record.flash = flash_.status;
    record.flashActive = flash_.mainFlashFrame;
  }
  record.rawPixelInfo = stream_.format;  // Commands may have changed it since the record was taken.
  if (IsReplaying()) ++frame_.count;
  // Taken after a replay has advanced the count, so that it holds the number of the frame being
  // prepared.
  frame_.preparedAtCount = frame_.count;
  // Cleared before FrameEventChoose, because UpdateZoomParam may set it again for this very frame.
  frame_.forceStandby = false;
  if (record.ae.csTransition == CONTEXT_FULL_RES) record.frameType = kFrameTypeNone;
  FrameBinningApply();
  if (frame_.startupCountdown > 0) --frame_.startupCountdown;
  ++frame_.newFrameCount;
  if (!HoldsUpdates()) AEUpdateTrigger(false);
  // A requested capture or a flash overrides the mode that the caller passed, for instance
  // standby. The standby conditions further down still win over it.
  if (IsFrameWanted()) mode = Mode();
  // The output DMA of a channel has the channel's number in the bandwidth budget.
  if (TunableManager* tunables = TunableManager::GetInstance())
    tunables->ConfigRTDma(channel_, mode != STREAMING_STANDBY, channel_, 0);
  UpdateAFDelayedList();
  // Judged before the countdown moves. At 2 the frame is marked as moving and 1 is left; at 1 it
  // already counts as settled and 0 is left.
  record.af.moveInProgress = focus_.framesUntilValid > 1;
  if (focus_.framesUntilValid > 0) --focus_.framesUntilValid;
  FrameLensPositionRecord();
  FrameRecordFill();

  const bool secondReadOut =
      devices_.sensor->SifrSkipRatioGet() > 0 || !devices_.sensor->OmitsIdleSifr() || IsReplaying();
  // RawPathProgram reads this flag when it sets the source height and the crop, so it must be
  // settled before FrameEventChoose leads there.
  sifr_.stacked = secondReadOut && IsSifrRead() && sifr_.enabled;
  record.sideData = sifr_.stacked;
  devices_.sensorInterface->SifrEnable(sifr_.stacked);

  // Called even when standby is forced, since it also requests buffers and updates the windows of
  // the record. Its event is then replaced, including IC_EVENT_SKIP_FRAME.
  const eIcEvent event = FrameEventChoose(mode);
  fsm_.Post(stream_.flags & IcStreamState::kForcedStandby ? IC_EVENT_GO_STANDBY : event);
  TracePoint(KTRACE_EVENT_EXIT_NFP);
}

// A full-resolution still of a quadra sensor suspends the binning of the preview.
void CImageCaptureTq6::FrameBinningApply() {
  const auto [sensorWidth, sensorHeight] = stream_.sensorSize;
  // These two modes switch the binning off. The DMA region and the sensor interface go back to the
  // full sensor size only if binning was requested, as they were not changed otherwise.
  if (stream_.quadraFullResMode == 2 || stream_.quadraFullResMode == 3) {
    if (stream_.binningRequested) {
      devices_.dmaOut->RegionSet(0, 0, sensorWidth, sensorHeight);
      devices_.sensorInterface->BinConfig(false, sensorWidth, sensorHeight);
    }
    stream_.binningActive = false;
    record_->frameType = kFrameTypeNone;
    record_->quadraFullRes = true;
    return;
  }
  record_->quadraFullRes = false;
  if (!stream_.binningRequested) return;
  devices_.dmaOut->RegionSet(0, 0, stream_.outputSize.width, stream_.outputSize.height);
  devices_.sensorInterface->BinConfig(true, sensorWidth, sensorHeight);
  stream_.binningActive = true;
  const sBTRect& crop = stream_.crop;
  if (geometry_.explicitWindow.width == 0)
    record_->fsclCrop = {crop.x / 2, crop.y / 2, crop.width / 2, crop.height / 2};
}

// Until auto-focus has reported a position, the actuator is asked. At high frame rates there is no time for that. A
// lens on its way is recorded where it will rest, because a bracket sequence returns it to the recorded position.
void CImageCaptureTq6::FrameLensPositionRecord() {
  // In the same units with 8 fraction bits, 60 frames per second is 15360. A stream at exactly
  // that rate already skips the query.
  constexpr std::uint32_t kHighRate = 60 * 256;
  constexpr std::uint32_t kFirstFrames = 5;
  sAFMetaData& af = record_->af;
  // A target of 0 may be a real position. It counts as unknown only while auto-focus has neither a
  // valid result nor a finished one-shot run.
  const bool unknown =
      record_->frameNumber < kFirstFrames || (af.targetPosition == 0 && !af.afValid && !af.oneShotDone);
  if (stream_.frameRate >= kHighRate || !devices_.focus || !unknown) return;
  af.targetPosition = focusFsm_.IsActive() ? focus_.move.targetPosition : devices_.focus->PositionGet();
}

void CImageCaptureTq6::FrameRecordFill() {
  CImageSensor& sensor = *devices_.sensor;
  const sCImageSensorConfig& mode = SensorMode();
  sMetaData& record = *record_;
  record.frameNumber = static_cast<std::uint32_t>(frame_.number);
  // A forecast: the last start plus one period. FrameStamp puts the measured start in its place
  // when the frame is sent.
  record.timestamp = times_.frameStart + frame_.periodTicks;
  sensor.ImageDataRegionGet(stream_.config, &record.imageDataRegion);
  record.frameWidth = mode.outputWidth;
  // With a second read-out the height comes from the image data region, so that region is fetched
  // first. The read-out time below follows from this height: 3000 lines of 10 microseconds take
  // 30000.
  record.frameHeight = IsSifrRead() ? record.imageDataRegion.height : mode.outputHeight;
  record.configIndex = stream_.config;
  record.cameraControlRoi = stream_.controlRoi;
  record.readoutTime = Saturate<std::uint32_t>(sensor.LineTimeGet() * static_cast<float>(record.frameHeight));
  record.pdpParams = static_cast<const PDAF::ISP::PDP*>(sensor.PDPPresetGet(stream_.config));
  record.engineSourceMode = Number(SensorInterfaceSource(static_cast<std::uint32_t>(port_)));
  // Describes the frame with the size in force so far. RawPathProgram corrects width and height if
  // the read-out window changes during this preparation.
  frame_.descriptor = {.frameNumber = record.frameNumber,
                       .width = stream_.outputSize.width,
                       .height = stream_.outputSize.height,
                       .programmed = Trigger(IC_TRIGGER_ACK_READY),
                       .notProgrammed = Trigger(IC_TRIGGER_ACK_READY2)};
}

eIcEvent CImageCaptureTq6::FrameEventChoose(eStreamingMode mode) {
  // Without a buffer for the metadata the frame is skipped before buffers are requested or windows
  // changed, so pending zoom updates wait for a later frame.
  if (!buffers_.outputMetadata) return IC_EVENT_SKIP_FRAME;
  MiscBufferRequest();
  if (IsReplaying()) ReplayFrameMetaInputSetup(&replay_.control, record_);
  UpdateZoomParam();
  // Evaluated after UpdateZoomParam, which sets forceStandby when the sensor cannot move its
  // read-out window while streaming.
  return ModeEvent(frame_.forceStandby || projector_.pulsePaused ? STREAMING_STANDBY : mode);
}

// Runs at the frame boundary. The split-PD switch comes first, while the side-data state still
// belongs to the frame that has ended, and the event for the next frame is posted last, after the
// buffers have been given back.
void CImageCaptureTq6::OneFrameDone() {
  if (sideData_.HasSideData()) SplitPdSwitch();
  CaptureRequestProcess();
  // A compressed input was started through another switch of the DMA than a plain one, so the
  // format decides which of them is turned off.
  if (IsReplaying() && devices_.dmaIn)
    stream_.format.compressed ? devices_.dmaIn->CmpEnable(false) : devices_.dmaIn->Enable(false);
  if (buffers_.raw && buffers_.hostMetadata) SifCompressedSizeProcess(buffers_.hostMetadata);

  // The status goes in before the frame is sent: its receivers may be more urgent than this task.
  FrameStatusReport();
  if (Mode() == STREAMING_SIF_DMA) SifDmaFrameSend();
  if (Mode() == STREAMING_DMA_OTF) devices_.dmaOut->Enable(false);
  if (Mode() == STREAMING_DMA) MemoryFrameSend();
  if (sideData_.HasSideData()) SplitPdInfoRecord();

  BuffersRelease();
  // A replay keeps its side buffer from frame to frame.
  if (!IsReplaying()) buffers_.sideBuffer.Reset();
  NextFrameEventPost();
}

void CImageCaptureTq6::SplitPdSwitch() {
  CImageSensor& sensor = *devices_.sensor;
  const auto log = [this](const char* format) {
    CLogger::Log(format, frame_.count, IcNowUs(), IcMicroseconds(times_.dmaDone), IcMicroseconds(times_.frameStart),
                 IcMicroseconds(times_.frameEnd));
  };
  // The two requests are carried out here, between frames, and then become the settled states
  // kSplitPdOff and kSplitPdOn.
  if (sideData_.splitPd == IcSideDataState::kSplitPdTurnOff) {
    sensor.SplitPdEnable(false);
    sideData_.splitPdActive = false;
    sideData_.splitPd = IcSideDataState::kSplitPdOff;
    log("Disable SplitPD: %d @%llu %llu (%llu, %llu)\n");
  } else if (sideData_.splitPd == IcSideDataState::kSplitPdTurnOn) {
    // The sensor is not touched during a replay. If it is not enabled, splitPd stays at
    // kSplitPdTurnOn, so the next completed frame tries again.
    sideData_.splitPdActive = !IsReplaying() && sensor.SplitPdEnable(true) == 0;
    if (sideData_.splitPdActive) {
      sideData_.splitPd = IcSideDataState::kSplitPdOn;
      sideData_.path |= IcSideDataState::kSplitPdJustOn;
    }
    log("Enable SplitPD: %d @%llu %llu (%llu, %llu)\n");
  }
}

void CImageCaptureTq6::SplitPdInfoRecord() {
  sSplitPdFrameInfo& info = record_->splitPd;
  // Cleared first, so that an inactive split PD does not leave the values of an earlier frame in a
  // record that is used again.
  info = {};
  if (sideData_.splitPdActive) devices_.sensor->SplitPdFrameInfoGet(&info);
  if (debug_.Traces(IcDebugState::kSplitPd))
    CLogger::Print("%s spd meta data[%d]: %s {%d, %d, %d, %d} ofst {%d, %d} delt %llu\n", Name(), frame_.count,
                   info.enabled ? "ON" : "OFF", info.roi.x, info.roi.y, info.roi.width, info.roi.height, info.offsetX,
                   info.offsetY, IcNowUs() - times_.frameStartUs);
}

// When the frame was armed its time was only a forecast.
void CImageCaptureTq6::FrameStamp(sMetaData& record) const {
  record.timestamp = times_.frameStart;
  record.rawPixelInfo = stream_.format;
  // Must follow the copy of the whole format, which would overwrite it.
  record.rawPixelInfo.frameOrigin = STREAMING_DMA;
  record.startingUp = frame_.startupCountdown > 0;
}

// A camera that skips frames on purpose does not drop them.
void CImageCaptureTq6::FrameDropCount() {
  if (pair_.skipInterval == 1) ++frame_.dropped;
}

void CImageCaptureTq6::MemoryFrameSend() {
  devices_.dmaOut->Enable(false);
  // In this mode the frame leaves with the previous record, not with record_. Its reference is
  // dropped after sending, so the same record cannot go out twice.
  auto* record = BufferRecord<sMetaData>(buffers_.previousMetadata);
  if (!buffers_.raw || !record) return FrameDropCount();
  FrameStamp(*record);
  CaptureDataSend(buffers_.previousMetadata);
  buffers_.previousMetadata.Reset();
  frame_.sent = false;
}

// The frame takes the current record with it, so it leaves only if there is a buffer for the next one.
void CImageCaptureTq6::SifDmaFrameSend() {
  // Only answers whether the pool can deliver. MetaBufferGet fetches the record for the next frame
  // once this one has been sent.
  const bool hasNextRecord = static_cast<bool>(BufferTake(CIC_POOL_META));
  DmaOutDisable();
  if (!hasNextRecord || !buffers_.raw) return FrameDropCount();
  FrameStamp(*record_);
  frame_.descriptor.programmed = 0;
  CaptureDataSend(buffers_.outputMetadata);
  frame_.sent = false;
  MetaBufferGet();
}

void CImageCaptureTq6::FrameStatusReport() {
  constexpr std::uint32_t kLaserFrameDone = 6;
  constexpr std::uint8_t kNoStrobe = 0xff;
  if (devices_.tof && HasTofEmitter() && devices_.strobe->IsPowerOn())
    devices_.strobe->LEDTorchControl(kLaserFrameDone);

  // One of these records leaves with this frame, and the other is written again before it leaves with the next.
  for (CBuffer* buffer : {buffers_.previousMetadata.Get(), buffers_.outputMetadata.Get()})
    if (auto* record = BufferRecord<sMetaData>(buffer))
      record->projectorFault = (frame_.errors & IcFrameState::kOvercurrent) != 0;

  // The errors are not cleared on this path, so they add up until a frame with host metadata can
  // report them.
  if (!buffers_.hostMetadata) return;
  if (hostMeta_.sections[kHostMetaProjector].enabled) ProjectorMetaUpdate(false);
  const HostMetaData host = HostMetaDataOf(buffers_.hostMetadata);
  if (auto* input = host.Get<sCIspMetaDataSharedInput>()) {
    input->strobePulseCount =
        devices_.strobe ? static_cast<std::uint8_t>(devices_.strobe->StrobePulseCountGet(false)) : kNoStrobe;
    // Copied before the mask below removes bits, so the host sees the complete set once.
    input->captureErrors = frame_.errors;
  }
  FrameEndReport(host);
  // With the control bit set and a device error present, the two projector bits survive into the
  // next frame and the others go. A device error plus overcurrent leaves just the device error.
  // Without either condition, nothing is kept.
  const bool lasting = (projector_.controlBits & IcProjectorState::kFilterErrorsEachFrame) &&
                       (frame_.errors & IcFrameState::kProjectorDeviceError);
  frame_.errors &= lasting ? IcFrameState::kProjectorInterrupt | IcFrameState::kProjectorDeviceError : 0;
}

void CImageCaptureTq6::NextFrameEventPost() {
  sReplayControl& replay = replay_.control;
  // Without looping, a replay of 10 frames ends as soon as frameIndex reaches 10. No event goes to
  // the capture state machine then; the replay's own machine gets Done instead.
  const bool replayDone = IsReplaying() && !replay.loop && replay.frameIndex >= replay.frameCount;
  if (replayDone) {
    replay.hostMetadata.Reset();
    replay.raw.Reset();
    buffers_.replayExtra.Reset();  // The host gets a frame once nobody holds its metadata.
    ReplayReplyRelease(replay);
    replayFsm_.Post(eReplayEvent::Done);
    return;
  }

  if (IsReplaying()) ++frame_.number;
  const eIcEvent next = sideData_.HasSideData() ? IC_EVENT_NEXT_FRAME : IC_EVENT_FRAME_COMPLETE;
  // A requested context switch takes the place of the next-frame event. Posting both would start a
  // frame in the old context.
  if (contextSwitchFsm_.Get() == kCsRequested) {
    fsm_.Post(IC_EVENT_CONTEXT_SWITCH);
    contextSwitchFsm_.Post(eCsEvent::Start);
  } else if (IsReplaying()) {
    // A replay receives the event as an argument, so ReplayFrameBegin has control over how the
    // next frame starts.
    ReplayFrameBegin(next);
  } else {
    fsm_.Post(next);
  }
}
