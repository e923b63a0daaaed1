// The part of the synchronisation that both pairs share.

#include <algorithm>
#include <utility>

#include "camfirm/common/misc/Records.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/IC/CImageCapturePair.h"
#include "camfirm/filters/IC/CImageCaptureTq11Stub.h"
#include "camfirm/filters/IC/CModulePower.h"
#include "camfirm/filters/IC/IcProperties.h"

namespace {

constexpr char kLogSource[] = "filters/IC/CImageCapturePair";

constexpr std::uint32_t kEventRing = 32;
constexpr std::uint32_t kCaptureOneFrame = 1;  // A mode of CaptureNow.
constexpr std::uint32_t kMissedFramesMax = 2;  // of the master, before a slave counts as silent

}  // namespace

CImageCapturePair::CImageCapturePair(const char* name, CObject* parent, int priority, std::uint64_t baseChannel,
                                     std::uint64_t cameras, const sCFSMElem* masterTable, const sCFSMElem* slaveTable)
    : CImageCaptureWrapper(name, parent, priority, baseChannel, cameras) {
  FFW_ASSERT(cameras == std::size(sync_));
  master_.Create(masterTable, *this, "MASTER", this, kEventRing);
  for (std::uint32_t index : {kMaster, kSlave}) {
    CameraSync& sync = sync_[index];
    sync.pair = this;
    sync.index = index;
    sync.fsm.Create(slaveTable, *this, "SLAVE", &sync, kEventRing);
  }
}

int CImageCapturePair::Info() const {
  const int result = CImageCaptureWrapper::Info();
  master_.Log(outputter_);
  for (const CameraSync& sync : sync_) sync.fsm.Log(outputter_);
  return result;
}

bool CImageCapturePair::CaptureFrameDueGet(std::uint64_t index) {
  FFW_ASSERT(index < std::size(sync_));
  return sync_[index].captureDue || sync_[index].flashDue;
}

// Exposure control may have ended a pause, in which the slave's sensor is left alone.
void CImageCapturePair::DataProcessor(std::uint64_t input, std::uint64_t length, void* data) {
  CImageCaptureWrapper::DataProcessor(input, length, data);
  SlavePartRenew();
}

// The image flow waits for its pools to fill.
void CImageCapturePair::ChannelStopped(std::uint64_t index) {
  SequenceEnd(index);
  CImageCaptureWrapper::ChannelStopped(index);
}

CImageSensor* CImageCapturePair::SensorOf(std::uint32_t index) const { return CameraAt(index).Devices().sensor; }

bool CImageCapturePair::Streams(std::uint32_t index) const { return CameraAt(index).Streams(); }
bool CImageCapturePair::IsInSession(std::uint32_t index) const { return CameraAt(index).IsInSession(); }

bool CImageCapturePair::HasFrames(std::uint64_t index) const {
  return index != kSlave || !SlaveFollows() || Streams(kMaster);
}

// Until the slave's first frame nothing is queued, unless that frame is overdue.
bool CImageCapturePair::AwaitsSlaveStart() const {
  return slavePart_ == eSlavePart::Joining && Streams(kSlave) && !CameraAt(kSlave).IsSilent();
}

bool CImageCapturePair::HasSlaveBegun() const {
  const eSlaveState state = sync_[kSlave].fsm.Get();
  return state != kSlaveIdle && state != kSlaveAwaitFirstSync;
}

// A sensor that follows has no frames after its master has stopped, so it starts again alone. So does one that the host
// has set apart, that would begin without its master, or that waits for it when it is asked to stop, since a stop needs
// a frame. When the master is about to start, a sensor that runs alone stops for the pair to start it in step.
void CImageCapturePair::SlavePartRenew(bool isLost) {
  CImageCaptureTq11Stub& slave = CameraAt(kSlave);
  const bool streams = slave.Streams();
  const bool joins = IsSynchronised() && slave.IsInSession();
  const bool masterIsOff = !IsInSession(kMaster) && !Streams(kMaster);
  if (!slave.IsStarted()) {
    slavePart_ = eSlavePart::Off;
    sync_[kSlave].ownFrameLength = 0;
  } else if (slavePart_ == eSlavePart::Off && (streams || joins)) {
    slavePart_ = streams ? eSlavePart::Alone : eSlavePart::Joining;
  } else if (SlaveFollows() && streams && HasSlaveBegun()) {
    slavePart_ = eSlavePart::InStep;
  }

  if (isLost) {
    slavePart_ = eSlavePart::Recovering;
    return SlaveRestart();
  }
  const bool mayJoin =
      slavePart_ == eSlavePart::Alone && streams && joins && IsInSession(kMaster) && !slave.IsPausing();
  const bool starves = SlaveFollows() && (masterIsOff || !IsSynchronised() || !(streams || joins));
  if (!(mayJoin || starves) || !slave.MayRestart()) return;
  slavePart_ = mayJoin ? eSlavePart::Joining : eSlavePart::Alone;
  SlaveRestart();
}

// Some sensors forget their part in the synchronisation when they stop. In step, the pair starts the sensor.
void CImageCapturePair::SlaveRestart() {
  CameraSync& sync = sync_[kSlave];
  CImageCaptureTq11Stub& slave = CameraAt(kSlave);
  const bool alone = slavePart_ == eSlavePart::Alone;
  if (alone) {
    SkipIntervalSet(kSlave, 1);
    if (slave.Streams() && sync.ownFrameLength != 0) slave.FrameRecord().ae.vFrameSize = sync.ownFrameLength;
    if (pendingBracketing_ && bracketingCamera_ == kSlave) sync.heldAe = std::move(pendingBracketing_);
  }
  sync.fsm.Post(kSyncSlaveExit);
  SensorOf(kSlave)->StreamingStop();
  if (!alone) sync.fsm.Post(kSyncHardwareStart);
  slave.SensorRenew();
  if (alone) return slave.StartStreaming();

  // The host finds its frames' places anew.
  slave.ExposureCarryOver();
  if (slavePart_ == eSlavePart::Joining) slave.PairState().session.frameCount = sCIspMultiCamSession::kNoFrame;
}

// A camera that flashes leads until it has fired, since the other one has measured nothing for that.
void CImageCapturePair::LeadRenew() {
  if (lead_ == reference_ || CameraAt(lead_).IsFlashing()) return;
  lead_ = reference_;
  LeadBegin();
}

// A camera that stops gives up its part. Exposure control ends only when its buffers are back.
void CImageCapturePair::SequenceEnd(std::uint32_t index) {
  if (index == bracketingCamera_) pendingBracketing_.Reset();
  static_cast<CameraSequence&>(sync_[index]) = {};
}

sAEMetaData& CImageCapturePair::PendingExposure(std::uint32_t index) const { return CameraAt(index).PendingExposure(); }

// A sequence for several cameras that has no list for the channel gives its first list.
const EITUpdateParams* CImageCapturePair::BracketListOf(const sAEMetaDataExt& request, std::uint64_t channel) {
  for (std::uint32_t i = 0; i < std::min(request.bktChannelCount, kAEBracketChannelsMax); ++i)
    if (request.bktChannel[i].channelId == channel) return request.bktChannel[i].records;
  return request.bktChannel[0].records;
}

// Commands

int CImageCapturePair::CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) {
  const int result = CommandServe(code, length, replyCapacity, data);
  LeadRenew();
  SlavePartRenew();
  return result;
}

int CImageCapturePair::CommandServe(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) {
  const CChannelCmd command(data);
  if (code == ICCmd::CaptureStop::kCode && CaptureStop(command.Channel()) != 0) return kFailed;
  if (code == ICCmd::PropertyWrite::kCode) {
    auto property = command.Get<ICCmd::PropertyWrite>();
    if (PropertyWrite(command.Channel(), property.id, property.value)) return 0;
    command.Reply(property);
  } else if (code == ICCmd::PropertyRead::kCode) {
    if (auto property = command.Get<ICCmd::PropertyRead>(); PropertyRead(property.id, property.value)) {
      command.Reply(property);
      return 0;
    }
  } else if (code == ICCmd::MasterSlaveParamsSet::kCode) {
    std::uint32_t master = command.Get<ICCmd::MasterSlaveParamsSet>().master.masterChannel;
    PropertyWrite(command.Channel(), PAIR_PROPERTY_REFERENCE, master);
  } else if (code == ICCmd::CaptureNow::kCode && static_cast<std::int64_t>(command.Channel()) < 0) {
    if (command.Get<ICCmd::CaptureNow>().value.mode == kCaptureOneFrame) {
      framesPerRequest_ = 1;
      master_.Post(kSyncCaptureRequest);
    }
    return 0;
  }
  return CImageCaptureWrapper::CmdProcessor(code, length, replyCapacity, data);
}

int CImageCapturePair::CaptureStop(std::uint64_t index) {
  if (index > kSlave) {
    if (LogsErrors()) FFW_ERROR("invalid channel %zu\n", index);
    return kFailed;
  }
  StepEnd();
  SequenceEnd(index);
  RecordClear(PendingExposure(index));
  pendingZoom_[index].pending = false;
  return 0;
}

bool CImageCapturePair::PropertyRead(std::uint32_t id, std::uint32_t& value) const {
  switch (id) {
    case PAIR_PROPERTY_SYNC_CONTROL:
      value = syncMode_;
      return true;
    case PAIR_PROPERTY_REFERENCE:
      value = reference_;
      return true;
    case PAIR_PROPERTY_LONG_EXPOSURE:
      value = longExposure_;
      return true;
  }
  return false;
}

bool CImageCapturePair::PropertyWrite(std::uint32_t index, std::uint32_t id, std::uint32_t& value) {
  FFW_ASSERT(index < std::size(sync_));
  switch (id) {
    case PAIR_PROPERTY_SENSOR_INTERFACE:
      // The running stream's interrupts belong to the old unit.
      if (value >= CImageCaptureTq6::kChannels || CameraAt(index).IsStarted()) return true;
      SelectSifInterface(index, value);
      CameraAt(index).PortSet(value);
      return true;
    case PAIR_PROPERTY_SYNC_CONTROL:
      SyncControl(value);
      return true;
    case PAIR_PROPERTY_LONG_EXPOSURE:
      sync_[kSlave].aeUpdateRequested = true;
      longExposure_ = value != 0;
      return true;
    case IC_PROPERTY_GAIN_CAP:
    case IC_PROPERTY_MAX_EXPOSURE:
      sync_[index].aeUpdateRequested = true;
      return false;
    case PAIR_PROPERTY_EXPOSURE_RATIO:
    case PAIR_PROPERTY_SECOND_EXPOSURE_RATIO:
    case PAIR_PROPERTY_CLOCK_MASTER:
    case PAIR_PROPERTY_OBSOLETE:
      return true;
  }
  return false;
}

void CImageCapturePair::SyncControl(std::uint32_t control) {
  if (control == kControlStop) {
    syncMode_ = kSyncOff;
    SyncStop();
  } else if (control == kControlCapture) {
    framesPerRequest_ = 0;
    syncMode_ = kSyncCapture;
    master_.Post(kSyncCaptureRequest);
  } else if (LogsErrors()) {
    FFW_ERROR("wrong value ! \n");
  }
}

void CImageCapturePair::SyncStart(std::uint16_t defaultInterval) {
  if (!SensorOf(kMaster)) return;
  // Only a new start of the cameras counts from 0. While the pair recovers a silent sensor, or forms anew, the count
  // goes on, since auto-exposure skips frames whose tags have fallen back.
  if (!master_.IsActive() && !CameraAt(kMaster).IsStarted() && !CameraAt(kSlave).IsStarted()) syncState_ = 0;
  master_.Post(kSyncHardwareStart);
  if (SensorOf(kSlave)) sync_[kSlave].fsm.Post(kSyncHardwareStart);
  SkipIntervalSet(lead_, 1);
  SkipIntervalRestore(1 - lead_, defaultInterval);
}

// A series that was about to begin in both cameras goes to the one whose exposure control has made it, since that waits
// for it.
void CImageCapturePair::SyncStop() {
  if (pendingBracketing_) sync_[bracketingCamera_].heldAe = std::move(pendingBracketing_);
  sync_[kSlave].fsm.Post(kSyncSlaveExit);
  for (std::uint32_t index : {kMaster, kSlave}) {
    SkipIntervalSet(index, 1);
    FlashShareEnd(index);
  }
  master_.Post(kSyncMasterExit);
}

void CImageCapturePair::SkipIntervalSet(std::uint32_t index, std::uint16_t interval) {
  IcPairState& state = CameraAt(index).PairState();
  state.skipInterval = interval;
  if (interval == 1) state.skipPhase = 0;
}

void CImageCapturePair::SkipIntervalRestore(std::uint32_t index, std::uint16_t defaultInterval) {
  const std::uint16_t configured = CameraAt(index).PairState().configuredSkipInterval;
  SkipIntervalSet(index, configured ? configured : defaultInterval);
}

bool CImageCapturePair::AeResultIntercept(std::uint32_t index, CBuffer* result) {
  const auto* ae = BufferRecord<sAEMetaDataExt>(result);
  if (!ae) return false;
  if (!IsSynchronised()) {
    if (ae->updateFlags == 0 || !(master_.IsActive() || sync_[index].fsm.IsActive())) return false;
    sync_[index].heldAe = CBufferRef::Share(result);
    return true;
  }
  if (!ae->bktValid || !QueuesExposures() || !IsInSession(index)) return false;
  pendingBracketing_ = CBufferRef::Share(result);
  bracketingCamera_ = index;
  framesPerRequest_ = ae->bktCount + ae->bktFocusMoveCount + 1;
  return true;
}

// Actions

void CImageCapturePair::FSMMasterHWSyncTrigger() {
  framesPerRequest_ = 0;
  SensorOf(kMaster)->SetSyncMode(SENSOR_SYNC_MASTER);
}

void CImageCapturePair::FSMMasterCaptureFrame() {
  for (CameraSync& sync : sync_) sync.captureRequested = true;
}

void CImageCapturePair::FSMMasterSyncingRising() { sync_[kMaster].frameTime = SensorOf(kMaster)->FrameTimeGet(); }

void CImageCapturePair::FSMMasterSyncExit() { SyncLeave(sync_[kMaster]); }
void CImageCapturePair::FSMSlaveSyncExit(CameraSync& sync) { SyncLeave(sync); }

void CImageCapturePair::FSMSlaveHWSyncTrigger(CameraSync& sync) {
  SensorOf(sync.index)->SetSyncMode(SENSOR_SYNC_SLAVE);
}

void CImageCapturePair::FSMSlaveSyncingRising(CameraSync& sync) {
  sync.frameTime = SensorOf(sync.index)->FrameTimeGet();
}

void CImageCapturePair::FSMSlaveSyncProcessFrame(CameraSync& sync) {
  CaptureCountdown(sync);
  if (!sync.captureDue && !IsSynchronised()) sync.fsm.Post(kSyncSlaveExit);
}

// Auto-exposure waits for each of its results to be echoed, so the last one must still be applied.
void CImageCapturePair::SyncLeave(CameraSync& sync) {
  CImageCaptureTq11Stub& camera = CameraAt(sync.index);
  sAEMetaData& pending = PendingExposure(sync.index);
  if (!sync.heldAe && pending.updateFlags && Streams(sync.index)) ExposureEnque(sync.index, pending);
  pending.updateFlags = 0;
  sync.captureDue = sync.flashDue = false;
  if (const CBufferRef held = std::move(sync.heldAe)) camera.SeriesEnque(*BufferRecord<sAEMetaDataExt>(held));
  SensorOf(sync.index)->SetSyncMode(SENSOR_SYNC_OFF);
  camera.PairState().statMS = camera.PairState().prevMS = 1;
  camera.PairState().syncTag = 0;
}

// Steps of the work for each frame

void CImageCapturePair::CaptureRequestsCount() {
  for (CameraSync& sync : sync_)
    if (std::exchange(sync.captureRequested, false)) sync.framesToCapture += framesPerRequest_;
}

void CImageCapturePair::CaptureCountdown(CameraSync& sync) {
  sync.captureDue = sync.framesToCapture != 0;
  if (sync.captureDue && !HoldsUpdates(kMaster) && !HoldsUpdates(kSlave)) --sync.framesToCapture;
}

void CImageCapturePair::CaptureDueUpdate(std::uint32_t leader) {
  CameraSync& follower = sync_[1 - leader];
  follower.captureDue = follower.framesToCapture != 0;
  CaptureCountdown(sync_[kMaster]);
  if (!sync_[kMaster].captureDue && !IsSynchronised()) master_.Post(kSyncMasterExit);
}

// Nobody is to wait for the frames of a camera that pauses, or whose sensor has died.
std::uint32_t CImageCapturePair::Delivers(std::uint32_t index) const {
  const CImageCaptureTq11Stub& camera = CameraAt(index);
  return !camera.IsSilent() && !camera.Pauses() && !camera.AwaitsFrame() &&
         (camera.PairState().skipPhase == 0 || sync_[index].framesToCapture != 0 || sync_[index].flashDue);
}

std::uint32_t CImageCapturePair::SyncWord(std::uint32_t cameras) const {
  return (syncState_ & sMetaData::kSyncTagMask) | (cameras & 0xf) << 24 |
         (IsSynchronised() ? sMetaData::kSyncTagValid : 0);
}

// One flash lights both cameras' frames, and both must deliver the frame that it lights.
void CImageCapturePair::FlashShare(std::uint32_t from, bool lit) {
  FlashShareEnd(from);
  const sFlashMetaData& source = CameraAt(from).FlashStatus();
  CImageCaptureTq11Stub& other = CameraAt(1 - from);
  other.MainFlashFrameSet(lit);
  other.FlashStatus().frameCount = source.frameCount;
  other.FlashStatus().option = source.option;
  for (CameraSync& sync : sync_) sync.flashDue = lit;
}

// Outside its own main flash, a camera has the mark of a lit frame from the other one, which may no longer flash for
// both.
void CImageCapturePair::FlashShareEnd(std::uint32_t index) {
  CImageCaptureTq11Stub& camera = CameraAt(index);
  if (camera.FlashStatus().strobePhase == PHASE_MAIN_FLASH) return;
  camera.MainFlashFrameSet(false);
  camera.FlashStatus().frameCount = 0;
}

void CImageCapturePair::ExposureEnque(std::uint32_t index, sAEMetaData& ae) {
  CameraAt(index).AEUpdateSplitAndEnque(&ae, true, nullptr, nullptr, nullptr);
}

void CImageCapturePair::BracketWorkPrepare(const sAEMetaData& request, std::uint32_t slave) {
  RecordClear(slaveWork_);
  RecordClear(leaderWork_);
  for (sAEMetaData* work : {&slaveWork_, &leaderWork_}) {
    work->flickerFreq = request.flickerFreq;
    work->bktHostByte = request.bktHostByte;
    work->sensorDigitalGain = work->sifrSensorDigitalGain = kUnityGain;
  }
  slaveWork_.bktValid = 1;
  slaveWork_.bktMode = request.bktMode;
  slaveWork_.sequenceNumber = request.sequenceNumber;
  slaveWork_.requestId = request.requestId;
  slaveWork_.hdrExposureRatio = request.hdrExposureRatio;
  slaveWork_.evMinusGain = request.evMinusGain;
  slaveWork_.binningFactor = CameraAt(slave).FrameRecord().ae.binningFactor;
}

void CImageCapturePair::PendingUpdatesDrop() {
  for (std::uint32_t index : {kMaster, kSlave}) PendingExposure(index).updateFlags = 0;
  pendingBracketing_.Reset();
}

// The slave's next frame comes with the master's, however long that one takes. Its sensor may miss some, and its first
// frame passes. Returns true if the slave waits on.
bool CImageCapturePair::SlaveWaitsForMaster(std::uint32_t index) const {
  const CImageCaptureTq11Stub& master = CameraAt(kMaster);
  CImageCaptureTq11Stub& slave = CameraAt(kSlave);
  if (index != kSlave || !SlaveFollows() || !Streams(kMaster) || master.IsSilent()) return false;
  const std::uint64_t waitsSince = std::max(slave.Times().frameStart, slave.Stream().startTime);
  const std::uint64_t allowed = std::uint64_t{kMissedFramesMax} * master.Frame().periodTicks;
  if (master.Times().frameStart > waitsSince + allowed) return false;
  if (slave.IsStopping() && allowed > IspTimestampFrequency() / 2) return false;  // The host waits for the stop.
  slave.FrameAwait();
  return true;
}

void CImageCapturePair::FrameTimeoutReport(std::uint32_t index) const {
  if (CameraAt(index).IsReplaying()) return;
  if (LogsErrors())
    FFW_ERROR("%s: SYNC \033[31m Frame done timeout!\033[0m frameCount = %d", Name(), CameraAt(index).Frame().count);
  for (std::uint32_t i : {kMaster, kSlave})
    if (SensorOf(i) && (i == index || IsSynchronised())) SensorOf(i)->EventDump();
}
