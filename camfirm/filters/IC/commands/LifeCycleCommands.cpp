// Commands that start and stop the capture, and those about stills, replay and time of flight.

#include <algorithm>

#include "camfirm/bases/CAutoFocusDevice.h"
#include "camfirm/bases/CStrobeDriver.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/IC/ExposureRecords.h"
#include "camfirm/filters/IC/IcCommand.h"

namespace {
// Starts and stops the capture and takes in the settings for stills, replay and time of flight.
// Much of the work is not done in the handlers: they set fields that later steps read and post
// events to the filter's state machines. Streaming can be requested while the start task is still
// running, in which case the request is remembered and its reply held back. Stopping ends the
// session, replay and flash, and puts back what replay had changed. Some replies are deferred in
// one command and released in another method, so each path must release what it owes.
constexpr char kLogSource[] = "filters/IC/CImageCaptureTq6Cmd";
constexpr float kShortCaptureSeconds = 0.3f;

// A sensor without a context of its own for stills takes them in the preview's.
bool IsServedBy(CImageSensor* sensor, eCICQudraFullCaptureMode mode) {
  // Without a sensor, or for a mode other than QUADRA_ON_DEMAND, there is nothing to check and the
  // mode is accepted.
  if (!sensor || mode != QUADRA_ON_DEMAND) return true;
  eContextSwitchConfiguration used = CONTEXT_NONE;
  const std::uint32_t config = sensor->IsContextSwitchRequired(CONTEXT_NORMAL, CONTEXT_FULL_RES, &used);
  // Finding a configuration is not enough. The sensor must also have chosen the full-resolution
  // context; if it settles for another one, the answer is false and the handler stores QUADRA_OFF.
  return config != CImageSensor::kNoConfig && used == CONTEXT_FULL_RES;
}

}  // namespace

std::span<const IcCommand> CImageCaptureTq6::LifeCycleCommands() {
  using ic::Ignored, ic::Immediate, ic::Queued;
  using Ic = CImageCaptureTq6;
  static constexpr IcCommand kTable[] = {
      Queued([](Ic& ic, const ICCmd::Trigger&) { ic.fsm_.Post(IC_EVENT_TRIGGER); }),
      Queued([](Ic& ic, const ICCmd::Reset&) { ic.fsm_.Post(IC_EVENT_RESET); }),
      Ignored(ICCmd::CaptureSet::kCode, IcCommand::kQueued),
      Immediate([](Ic& ic, const ICCmd::CaptureStart&) { ic.CmdCaptureStart(); }),
      Immediate([](Ic& ic, const ICCmd::StreamingStart&) { ic.CmdStreamingStart(); }),
      Immediate([](Ic& ic, const ICCmd::PostStreamingStart&) {
        if (ic.IsReplaying()) ic.ReplayStart(&ic.replay_.control);
      }),
      Immediate([](Ic& ic, const ICCmd::CaptureStop&) { ic.CmdCaptureStop(); }),
      Queued([](Ic& ic, const ICCmd::StreamingModeSet& c) { ic.CmdStreamingModeSet(c.value); }),
      Immediate([](Ic& ic, const ICCmd::StreamingModeGet& c) { *c.value = ic.Mode(); }),
      Queued([](Ic& ic, const ICCmd::WarmStartupSet& c) { ic.stream_.fastRestart = c.value; }),
      Immediate([](Ic& ic, const ICCmd::RawReprocessGo&) { ic.fsm_.Post(IC_EVENT_RAW_REPROCESS_GO); }),
      Immediate([](Ic& ic, const ICCmd::ISPConfigured& c) {
        // One command, two events: the value decides whether the context switch still has to wait
        // for frames.
        ic.contextSwitchFsm_.Post(c.value ? eCsEvent::IspConfiguredWaitFrames : eCsEvent::IspConfigured);
      }),
      Immediate([](Ic& ic, const ICCmd::RegisterBankOpModeSet& c) { ic.stream_.bankOpMode = c.value; }),
      Immediate([](CImageSensor& sensor, const ICCmd::SensorStreamingStandby& c) {
        // A sensor that is not streaming is left alone.
        if (sensor.IsStreaming()) sensor.Standby(c.value);
      }),
      Immediate([](Ic& ic, const ICCmd::WaitDeviceReady& c) {
        const bool busy = ic.module_.boot.IsRunning() || ic.stream_.startTask.IsRunning();
        // The reply is held back just for the sensor, and just while its boot or the start task
        // runs. In other cases the command is answered at once, as nothing would come later to
        // release it.
        if (c.value == CIC_DEVICE_SENSOR && ic.devices_.sensor && busy) ic.ReplyDefer(eIcReply::DeviceReady);
      }),
      Immediate([](Ic& ic, const ICCmd::PropertyWrite& c) { ic.PropertyAccess(c.id, c.value, true); }),
      Immediate([](Ic& ic, ICCmd::PropertyRead& c) { c.value = ic.PropertyAccess(c.id, c.value, false); }),

      // Only the wrapper of a pair serves these two. The last three codes are not in use any more.
      Ignored(ICCmd::DistortionDataGet::kCode),
      Ignored(ICCmd::MasterSlaveParamsSet::kCode),
      Ignored(99),
      Ignored(114),
      Ignored(115),

      // Stills.
      Queued([](Ic& ic, const ICCmd::QudraFullResCaptureEnable& c) {
        // An unsupported mode is replaced by QUADRA_OFF without an error to the host.
        ic.stream_.quadraFullResMode = IsServedBy(ic.devices_.sensor, c.value) ? c.value : QUADRA_OFF;
      }),
      Queued([](Ic& ic, const ICCmd::QuadraFullResCaptureConfig& c) { ic.context_.fullResCapture = c.value; }),
      Immediate([](Ic& ic, const ICCmd::CaptureNow& c) { ic.CmdCaptureNow(c.value); }),
      Queued([](Ic& ic, const ICCmd::CapturePrepare& c) { ic.CmdCapturePrepare(c.value); }),
      Immediate([](Ic& ic, const ICCmd::UBCaptureFramePropertySet& c) {
        IcExposureState::FrameProperties& properties = ic.exposure_.frameProperties;
        // The count is limited to the size of the command's array, and both copies below use the
        // limited count, so a count that is too large cannot make them read past the end.
        properties.count = std::min<std::uint8_t>(c.count, std::size(c.frameTypes));
        std::copy_n(c.frameTypes, properties.count, properties.frameTypes);
        std::copy_n(c.reflow, properties.count, properties.reflow);
      }),

      // Replay.
      Immediate([](Ic& ic, const ICCmd::Replay& c) { ic.CmdReplay(c); }),
      Immediate([](Ic& ic, const ICCmd::ReplayPixelFormatGet& c) {
        const sReplayControl& replay = ic.replay_.control;
        *c.format = static_cast<eFEPixelFormat>(replay.format.pixelFormat);
        *c.packing = static_cast<eFEPixelPackType>(replay.format.packing);
        *c.companded = replay.format.compressed;
        *c.compandType = static_cast<eDMACompandExpandType>(replay.format.compandType);
      }),
      Immediate([](Ic&, const ICCmd::ReplaySifDMAEn&) {}),  // nothing depends on it

      // Time of flight.
      Immediate([](Ic& ic, const ICCmd::TofPreloadFrameSet& c) {
        // Without a time-of-flight device this command and the four after it do nothing and report
        // nothing.
        if (ic.devices_.tof) ic.TofPreloadFrame(c.bank, c.frame, true);
      }),
      Immediate([](Ic& ic, const ICCmd::TofFrameSet& c) {
        if (ic.devices_.tof) ic.TofFrameSeqAddFrame(c.bank, c.frame, c.id, true);
      }),
      Immediate([](Ic& ic, const ICCmd::TofOffsetFrameSet& c) {
        if (ic.devices_.tof) ic.TofFrameSeqAddOffsetFrame(c.bank, c.shift, c.spots, c.global, c.id, c.flags);
      }),
      Immediate([](Ic& ic, const ICCmd::TofFrameSequenceSet& c) {
        if (ic.devices_.tof) ic.TofFrameSeqCreateSequence(c.value);
      }),
      Immediate([](Ic& ic, const ICCmd::TofComplianceModeSet& c) {
        if (ic.devices_.tof) ic.TofStartComplianceMode(c.mode, c.oneShot);
      }),
      Immediate([](Ic& ic, const ICCmd::TofBuiltinSequenceSet& c) {
        if (ic.devices_.tof) ic.TofConfigureBuiltinSequence(c.id, c.intensity, c.paramA, c.paramB, c.bank);
      }),
  };
  return kTable;
}

void CImageCaptureTq6::CmdCaptureStart() {
  // A start task that is running or done is worth a log line but does not stop the command.
  if (stream_.startTask.state != eIcTaskState::Idle)
    CLogger::Print("%s capture start task already %s!\n", Name(), stream_.startTask.IsRunning() ? "STARTED" : "DONE");
  // The lens controller's start has reset the actuator, and out of standby nothing else moves it.
  if (stream_.streaming && devices_.focus) LensMove(devices_.focus->PositionGet(), 0);
  // Cleared before the start event, so that a streaming request left from an earlier capture does
  // not carry over into this one.
  stream_.streamingStartRequested = false;
  fsm_.Post(IC_EVENT_START);
}

void CImageCaptureTq6::CmdStreamingStart() {
  // Taken before the early return, as CmdCaptureStop measures the length of the capture from here
  // for memory input too.
  stream_.startTime = IspTimeCodeGet();
  if (IsMemoryInput()) return;
  // A finished start task lets streaming begin now. A running one defers it, and an idle one
  // leaves nothing to do here.
  if (stream_.startTask.IsDone()) {
    StartStreaming();
  } else if (stream_.startTask.IsRunning()) {
    // The request is noted together with the deferred reply, so that the host is not told of a
    // start that has not happened.
    stream_.streamingStartRequested = true;
    ReplyDefer(eIcReply::StreamingStart);
  }
}

void CImageCaptureTq6::CmdCaptureStop() {
  // Ticks divided by the timer's frequency give seconds, counted from CmdStreamingStart and not
  // from CmdCaptureStart. A stop after 0.2 seconds is below the limit of 0.3 and brings a warning,
  // but the stop itself goes on as usual.
  const float seconds = static_cast<float>(IspTimeCodeGet() - stream_.startTime) / IspTimestampFrequency();
  if (seconds < kShortCaptureSeconds && projector_.runState != IcProjectorState::kStopRequested && LogsWarnings())
    FFW_WARNING("%s: very short start-stop duraton  (%f seconds, fc %d)!", Name(), seconds, frame_.count);

  pair_.sessionActive = false;
  ReplayFrameForget();
  FlashPost(eFlashEvent::Cancel);
  fsm_.Post(IC_EVENT_STOP);
  if (IsReplaying()) ReplayStop(&replay_.control);
  // Zero means that no timeout was saved. A saved one is put back once, and the exchange clears
  // it, so a second stop does not overwrite a timeout set in the meantime.
  if (const std::uint32_t frames = std::exchange(replay_.sensorTimeoutFrames, 0)) stream_.timeoutFrames = frames;
  DevicesAttach();
}

void CImageCaptureTq6::DevicesAttach() {
  // The flag is cleared as it is read, so the bus controllers are restored once for each
  // detachment and repeated calls return here.
  if (!std::exchange(replay_.devicesDetached, false)) return;
  for (CDeviceDriverPeripheral* device :
       std::initializer_list<CDeviceDriverPeripheral*>{devices_.sensor, devices_.focus, devices_.strobe})
    if (device) device->BusControllerRestore();
}

void CImageCaptureTq6::CmdStreamingModeSet(eStreamingMode mode) {
  // A busy source is logged, yet the mode changes all the same and the reply is released.
  if (CheckBusySource()) CLogger::Log("SIF for %s still busy!", Name());
  stream_.format.frameOrigin = mode;
  ReplyRelease(eIcReply::StreamingMode);
}

void CImageCaptureTq6::CmdCaptureNow(const sCICCaptureNowOptions& options) {
  // A request with no countdown belongs to a bracketing capture and blocks this command. Captures
  // asked for here raise the countdown, so two in a row take it from 0 to 1 to 2 and both are
  // accepted.
  if (exposure_.captureCountdown == 0 && exposure_.captureRequest != IcExposureState::kNoCapture) {
    CLogger::Log("%s: Quadra full res capture now cmd not supported during bracketing capture\n", Name());
    return;
  }
  if (options.mode != 0) return;
  // The on-the-fly modes are refused just when a full-resolution mode is set; with QUADRA_OFF the
  // capture goes ahead.
  if (stream_.quadraFullResMode != QUADRA_OFF && (Mode() == STREAMING_OTF || Mode() == STREAMING_DMA_OTF)) {
    CLogger::Log("%s: Full res still capture not supported in OTF mode\n", Name());
    return;
  }
  // The count and the request change together: a request left with a count of 0 would be taken for
  // bracketing by the test above.
  ++exposure_.captureCountdown;
  exposure_.captureRequest = IcExposureState::kCaptureWanted;
}

void CImageCaptureTq6::CmdCapturePrepare(eCICStillCapturePrepareType type) {
  // A still that is under way needs what was recorded before it for its own way back.
  if (type == STILL_PREPARE_QUADRA && HasStillContext() && !context_.captureRestore && record_)
    SaveEitParams(exposure_.restore, record_->ae, record_->af.targetPosition, 0, 0);
  // The reply waits for the flash if one is active and no context switch is. Otherwise it is
  // released on the next line.
  flash_.acknowledgeAfterFlash = flashFsm_.IsActive() && !contextSwitchFsm_.IsActive();
  if (!flash_.acknowledgeAfterFlash) ReplyRelease(eIcReply::CapturePrepare);
}

void CImageCaptureTq6::CapturePrepareAcknowledge() {
  // Reading clears the flag, so the reply is released once, and a call with nothing owed does
  // nothing.
  if (std::exchange(flash_.acknowledgeAfterFlash, false)) ReplyRelease(eIcReply::CapturePrepare);
}
