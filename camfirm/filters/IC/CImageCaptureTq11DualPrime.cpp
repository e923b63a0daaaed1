#include "camfirm/filters/IC/CImageCaptureTq11DualPrime.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/Records.h"
#include "camfirm/common/misc/sConnectivity.h"
#include "camfirm/drivers/Algorithm/3A/Focus/CAMSAFWrapper.h"
#include "camfirm/drivers/Distortion/CDistDrv.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/Algorithm/3A/CAWBVorte.h"
#include "camfirm/filters/IC/ExposureRecords.h"
#include "camfirm/filters/IC/IcProperties.h"
#include "camfirm/service/CTuningParamService.h"

namespace {

constexpr char kLogSource[] = "filters/IC/CImageCaptureTq11DualPrime";

constexpr float kEqualExposureRatio = 0.001f;  // A ratio below this asks for the same exposure on both cameras.

using Prime = CImageCaptureTq11DualPrime;

std::uint32_t LinesFor(float microseconds, const CImageSensor& sensor) {
  return Saturate<std::uint32_t>(std::ceil(Quotient(microseconds, sensor.LineTimeGet())));
}

float TimeOf(std::uint32_t lines, const CImageSensor& sensor) {
  return static_cast<float>(lines) * sensor.LineTimeGet();
}

}  // namespace

// What ends each state. The host ends any of them by separating the cameras. The tele camera's sensor takes its frames
// from the wide one's. While that is stopped, it runs alone.
//
//   state             goes on until                       and if that doesn't come
//   Syncing (master)  the cameras are separated           no set of frames waits for a camera that pauses or is silent
//   AwaitFirstSync    the tele camera's first frame       after its time-out the wide camera goes on alone
//   Syncing (slave)   the cameras are separated           its frame's end waits for the wide one's until the time-out
constinit const sCFSMElem Prime::MasterFSMDefinition[] = {
    sCFSMElem::Header("MasterFSMDefinition"),
    sCFSMElem::State(kMasterIdle),
    On(kSyncHardwareStart, kMasterSyncing, MasterAction<Prime, &Prime::FSMMasterHWSyncTrigger>),
    sCFSMElem::State(kMasterSyncing),
    On(kSyncCaptureRequest, kMasterSyncing, MasterAction<Prime, &Prime::FSMMasterCaptureFrame>),
    On(kSyncMasterFrameDone, kMasterSyncing, MasterAction<Prime, &Prime::FSMMasterSyncProcessFrame>),
    On(kSyncMasterFrameStart, kMasterSyncing, MasterAction<Prime, &Prime::FSMMasterSyncingRising>),
    On(kSyncMasterExit, kMasterIdle, MasterAction<Prime, &Prime::FSMMasterSyncExit>),
    sCFSMElem::End()};

constinit const sCFSMElem Prime::SlaveFSMDefinition[] = {
    sCFSMElem::Header("SlaveFSMDefinition"),
    sCFSMElem::State(kSlaveIdle),
    On(kSyncHardwareStart, kSlaveAwaitFirstSync, SlaveAction<Prime, &Prime::FSMSlaveHWSyncTrigger>),
    sCFSMElem::State(kSlaveSyncing),
    On(kSyncSlaveFrameEnd, kSlaveSyncing, SlaveAction<Prime, &Prime::FSMSlaveSyncProcessFrame>),
    On(kSyncSlaveFrameStart, kSlaveSyncing, SlaveAction<Prime, &Prime::FSMSlaveSyncingRising>),
    On(kSyncSlaveRestarted, kSlaveAwaitFirstSync),
    On(kSyncSlaveExit, kSlaveIdle, SlaveAction<Prime, &Prime::FSMSlaveSyncExit>),
    sCFSMElem::State(kSlaveAwaitFirstSync),
    On(kSyncSlaveExit, kSlaveIdle, SlaveAction<Prime, &Prime::FSMSlaveSyncExit>),
    On(kSyncSlaveFrameStart, kSlaveSyncing, SlaveAction<Prime, &Prime::FSMSlaveFirstSyncingRising>),
    sCFSMElem::End()};

CImageCaptureTq11DualPrime::CImageCaptureTq11DualPrime(const char* name, CObject* parent, int priority,
                                                       std::uint64_t baseChannel, std::uint64_t cameras)
    : CImageCapturePair(name, parent, priority, baseChannel, cameras, MasterFSMDefinition, SlaveFSMDefinition) {
  DistortionCreate();
  estimator_ = new CAMSAFWrapper("AMSAFDrv", this);
  FFW_ASSERT(estimator_ != nullptr);
}

CImageCaptureTq11DualPrime::~CImageCaptureTq11DualPrime() {
  delete distortion_;
  delete estimator_;
}

void CImageCaptureTq11DualPrime::GetSensorHandles(CImageSensor** first, CImageSensor** second) const {
  if (first) *first = SensorOf(kMaster);
  if (second) *second = SensorOf(kSlave);
}

const char* CImageCaptureTq11DualPrime::CameraName(std::uint64_t index, const sConnectivity& connectivity) const {
  if (connectivity.name[0] && strnlen(connectivity.name, kNameBytes) < kNameBytes) return connectivity.name;
  return index == 0 ? "BackWide" : "BackTele";
}

void CImageCaptureTq11DualPrime::AllChannelsReady() {
  for (std::uint32_t index : {kMaster, kSlave}) CalibrationLoad(index, true);
  EstimatorDefaultsRead();
}

// Commands

int CImageCaptureTq11DualPrime::CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity,
                                             void* data) {
  const CChannelCmd command(data);
  const std::uint64_t index = command.Channel();
  switch (code) {
    case ICCmd::ConfigurationSet::kCode: {
      const int result = CImageCapturePair::CmdProcessor(code, length, replyCapacity, data);
      if (const auto* mode = CameraAt(index).SensorModeGet(command.Get<ICCmd::ConfigurationSet>().value))
        DistortionSizeSet(index, *mode);
      return result;
    }
    case ICCmd::CaptureStart::kCode:
      DistortionReset();
      // It may have run alone before it was stopped.
      if (index == kSlave && SensorOf(kSlave) && IsSynchronised() && slavePart_ == eSlavePart::Off)
        sync_[kSlave].fsm.Post(kSyncHardwareStart);
      break;
    case ICCmd::DistortionInfoGet::kCode:
      if (index <= kSlave) DistortionInfoGet(index, command.Get<ICCmd::DistortionInfoGet>().value);
      return 0;
    case ICCmd::DistortionDataGet::kCode:
      return index <= kSlave ? DistortionDataGet(index, command.Get<ICCmd::DistortionDataGet>().value) : 0;
  }
  return CImageCapturePair::CmdProcessor(code, length, replyCapacity, data);
}

bool CImageCaptureTq11DualPrime::PropertyWrite(std::uint32_t index, std::uint32_t id, std::uint32_t& value) {
  switch (id) {
    case PAIR_PROPERTY_SKIP_INTERVAL:
      if (value == 0 && IsSynchronised()) value = kDefaultInterval;
      return false;
    case PAIR_PROPERTY_EXPOSURE_RATIO:
      exposureRatio_ = static_cast<float>(value) / 256;
      return true;
    case PAIR_PROPERTY_SECOND_EXPOSURE_RATIO:
      secondExposureRatio_ = static_cast<float>(value) / 256;
      return true;
    case PAIR_PROPERTY_REFERENCE:
      if (value > kSlave) return true;
      reference_ = value;
      if (lead_ == value) LeadBegin();
      return true;
  }
  return CImageCapturePair::PropertyWrite(index, id, value);
}

void CImageCaptureTq11DualPrime::LeadBegin() {
  sync_[HasStatisticsMaster() ? kMaster : Leader()].aeUpdateRequested = true;
}

void CImageCaptureTq11DualPrime::SyncControl(std::uint32_t control) {
  if (control != kControlStart) return CImageCapturePair::SyncControl(control);
  syncMode_ = kSyncMatched;
  SyncStart(kDefaultInterval);
}

void CImageCaptureTq11DualPrime::SyncStop() {
  HeldSlaveSignalsRun();
  CImageCapturePair::SyncStop();
}

void CImageCaptureTq11DualPrime::BufferProcessor(std::uint64_t input, std::uint64_t count, CBuffer** buffers,
                                                 std::uint64_t contextLength, void* context) {
  CBuffer* first = count ? buffers[0] : nullptr;
  switch (input % kCICInputs) {
    case CIC_INPUT_PDE:
      PrincipalOffsetTake(context, contextLength);
      return BuffersRelease({buffers, count});
    case CIC_INPUT_AF:
      if (const auto* af = BufferRecord<sAFMetaData>(first); af && af->flashFocusDone) {
        for (std::uint32_t index : {kMaster, kSlave})
          if (Streams(index)) CameraAt(index).SignalFlashAFDone(af->flashFocusDone);
      }
      break;
    case CIC_INPUT_AE:
      if (!AeResultIntercept(PinChannelGet(input), first)) break;
      if (IsSynchronised() && BufferRecord<sAEMetaDataExt>(first)->bktMode == kAEBracketModeSilent)
        framesPerRequest_ = 1;
      return BuffersRelease({buffers, count});
  }
  CImageCapturePair::BufferProcessor(input, count, buffers, contextLength, context);
}

// Signals

int CImageCaptureTq11DualPrime::SignalProcessor(SemaphoreId semaphore) {
  const bool masterEnds = semaphore == CameraAt(kMaster).Trigger(IC_TRIGGER_FALLING_VSYNC);
  bool releasesSlave = false;
  if (masterEnds) DistortionFrameUpdate();
  if (IsSynchronised()) {
    const std::uint32_t shown = RunningInsteadOf(lead_);
    if (semaphore == CameraAt(shown).Trigger(IC_TRIGGER_RISING_VSYNC)) ApplySynchronizedZoom();
    if (masterEnds) {
      releasesSlave = MasterFrameEndPair();
      CropWindowsUpdate();
    }
    if (SlaveSignalHold(semaphore)) return 0;
  }

  for (std::uint32_t index : {kMaster, kSlave}) {
    const eIcTrigger trigger = CameraAt(index).TriggerOf(semaphore);
    if (trigger == IC_TRIGGER_FALLING_VSYNC) {
      index == kMaster ? master_.PostIfActive(kSyncMasterFrameDone) : sync_[index].fsm.PostIfActive(kSyncSlaveFrameEnd);
    } else if (trigger == IC_TRIGGER_RISING_VSYNC) {
      const bool slaveIsNew = CameraAt(kSlave).Frame().count <= 0 && !slaveFrameEndHeld_;
      if (slaveIsNew || (index == kSlave && HasSlaveMissedFrame())) pairingCount_ = 0;
      index == kMaster ? master_.PostIfActive(kSyncMasterFrameStart)
                       : sync_[index].fsm.PostIfActive(kSyncSlaveFrameStart);
    } else if (trigger == IC_TRIGGER_FRAME_TIMEOUT) {
      if (CameraAt(index).IsFrameOverdue() && SlaveWaitsForMaster(index)) return 0;
      HeldSlaveSignalsRun();
      FrameTimeoutReport(index);
    }
  }

  int result = CImageCapturePair::SignalProcessor(semaphore);
  if (releasesSlave) result = HeldSlaveSignalsRun();
  LeadRenew();
  SlavePartRenew();
  return result;
}

// Returns true if a frame end of the slave is held. It can be the previous frame's: a frame that the master leaves out
// ends before the slave's has begun. Then this frame's is still to come, and must not be held for another frame.
bool CImageCaptureTq11DualPrime::MasterFrameEndPair() {
  const bool slaveHasEnded =
      slaveFrameEndHeld_ && CameraAt(kSlave).Times().frameEnd >= CameraAt(kMaster).Times().frameStart;
  pairingCount_ = slavePart_ == eSlavePart::InStep && Streams(kSlave) && !slaveHasEnded;
  return slaveFrameEndHeld_;
}

// Asked when a frame of the slave begins: returns true if it had none together with the master's last one, whose end
// would otherwise still be waited for. The master is in its next frame then, whereas a frame that it leaves out has
// already ended. A slave that has yet to finish its own last frame has missed none.
bool CImageCaptureTq11DualPrime::HasSlaveMissedFrame() const {
  const IcTimes& master = CameraAt(kMaster).Times();
  const IcFrameState& slave = CameraAt(kSlave).Frame();
  return master.frameStart > master.frameEnd && slave.count == slave.preparedAtCount + 1;
}

// The master's frame end decides what both cameras do next, so the slave's must not be served before it.
bool CImageCaptureTq11DualPrime::SlaveSignalHold(SemaphoreId semaphore) {
  const CImageCaptureTq11Stub& slave = CameraAt(kSlave);
  if (slave.IsReplaying()) return false;
  if (semaphore == slave.Trigger(IC_TRIGGER_DMA_DONE) && slaveFrameEndHeld_) return slaveFrameDoneHeld_ = true;
  if (semaphore != slave.Trigger(IC_TRIGGER_FALLING_VSYNC)) return false;

  const bool masterHasEnded = std::exchange(pairingCount_, 0) != 0;
  const bool masterIsLost = slaveFrameEndHeld_ || !Streams(kMaster);
  HeldSlaveSignalsRun();
  return slaveFrameEndHeld_ = !masterHasEnded && !masterIsLost;
}

int CImageCaptureTq11DualPrime::HeldSlaveSignalsRun() {
  if (!std::exchange(slaveFrameEndHeld_, false)) return 0;
  CImageCaptureTq11Stub& slave = CameraAt(kSlave);
  const int result = slave.SignalProcessor(slave.Trigger(IC_TRIGGER_FALLING_VSYNC));
  sync_[kSlave].fsm.PostIfActive(kSyncSlaveFrameEnd);
  return std::exchange(slaveFrameDoneHeld_, false) ? slave.SignalProcessor(slave.Trigger(IC_TRIGGER_DMA_DONE)) : result;
}

// The work for each frame

bool CImageCaptureTq11DualPrime::HasStatisticsMaster() const {
  const CSystemConfigurator& configurator = *CSystemConfigurator::instance;
  return configurator.StatsMasterModeGet() != 0 && configurator.StatsMasterGet() == kMaster;
}

// While a camera is stopped or pauses, the other one does its part.
std::uint32_t CImageCaptureTq11DualPrime::RunningInsteadOf(std::uint32_t wanted) const {
  return Streams(wanted) && !CameraAt(wanted).Pauses() ? wanted : 1 - wanted;
}

std::uint32_t CImageCaptureTq11DualPrime::Leader() const {
  return RunningInsteadOf(HasStatisticsMaster() ? kMaster : lead_);
}

void CImageCaptureTq11DualPrime::FrameSkippingUpdate(std::uint32_t index) {
  CImageCaptureTq11Stub& camera = CameraAt(index);
  CTuningParamService* service = CTuningParamService::instance;
  CSensorTuningParam* tuning = service ? service->TuningParamsByChannel(camera.Channel()) : nullptr;
  const bool focusNeedsFrames = tuning && tuning->AFFrameSkippingOverrideSupported(camera.Stream().config) &&
                                camera.FrameRecord().af.pairFocusing;
  const bool isReference = index == RunningInsteadOf(lead_);
  camera.PairState().prevMS = isReference;
  if (isReference || focusNeedsFrames || (index == kMaster && HasStatisticsMaster()))
    SkipIntervalSet(index, 1);
  else
    SkipIntervalRestore(index, kDefaultInterval);
}

void CImageCaptureTq11DualPrime::FSMMasterSyncProcessFrame() {
  for (std::uint32_t index : {kMaster, kSlave}) FrameSkippingUpdate(index);
  CaptureRequestsCount();

  const std::uint32_t leader = Leader();
  CImageCaptureTq11Stub& leading = CameraAt(leader);
  CImageCaptureTq11Stub& following = CameraAt(1 - leader);
  leading.PairState().statMS = 1;
  following.PairState().statMS = 0;

  const std::uint32_t flashing = RunningInsteadOf(lead_);
  // The tele camera's next frame begins when the wide one's ends.
  const IcFrameState& tele = CameraAt(kSlave).Frame();
  const bool startIsServed = flashing == kMaster || tele.number == tele.count;
  FlashShare(flashing, CameraAt(flashing).IsMainFlashNext(startIsServed));
  if (leading.Mode() != STREAMING_SIF_DMA && following.Mode() != STREAMING_SIF_DMA && following.IsStarted())
    SlaveAWBMatching(&following.FrameRecord(), &leading.FrameRecord());

  const std::uint32_t word = SyncWord(MasterSlaveSynchronousUpdate(leader));
  for (const std::uint32_t index : {kMaster, kSlave}) {
    IcPairState& state = CameraAt(index).PairState();
    state.syncTag = state.sessionActive ? word : 0;
  }
  CaptureDueUpdate(leader);
}

void CImageCaptureTq11DualPrime::SlaveAWBMatching(sMetaData* slave, const sMetaData* reference) {
  FFW_ASSERT(slave->chIndex < sAWBMetaData::kSlaves);
  const sSlaveCameraAWBParam& entry = reference->awb.slaves[slave->chIndex];
  if (!entry.valid) return;
  CAWBVorte::SlaveSettingApply(slave, entry);
  slave->awbMatched = 1;
}

// Queues both cameras' exposures, and returns the number of cameras that deliver the frame.
std::uint32_t CImageCaptureTq11DualPrime::MasterSlaveSynchronousUpdate(std::uint32_t leader) {
  ++syncState_;
  if (master_.Get() != kMasterSyncing || !IsSynchronised()) return 0;
  if (IsSlaveReadyToStart()) SlaveStart(leader);
  // A series has the exposures of the camera whose exposure control has made it and waits for its end. That camera may
  // have lost the lead since, or pause.
  if (PendingBrackets()) leader = Streams(bracketingCamera_) ? bracketingCamera_ : 1 - bracketingCamera_;
  sAEMetaData& pending = PendingExposure(leader);
  if (AwaitsSlaveStart() || !Streams(leader) || pending.exposure == 0) return 0;

  // An update that the pair sends again has no number of its own. If it had the last result's, auto-exposure would wait
  // for ever for that of a series in between.
  if (pending.updateFlags == 0) pending.sequenceNumber = CameraAt(leader).UpdateNumberDue();
  FrameLengthFit(leader);
  if (sAEMetaDataExt* request = PendingBrackets())
    LeaderBracketsUpdate(leader, *request);
  else
    LeaderUpdate(leader);
  std::uint32_t delivering = Delivers(leader);

  if (IsInSession(kMaster) && IsInSession(kSlave) && Streams(1 - leader)) {
    MasterSlaveSyncForAF(leader);
    if (syncMode_ == kSyncMatched) FollowerUpdate(leader);
    delivering += Delivers(1 - leader);
  }
  PendingUpdatesDrop();
  return delivering;
}

// The leader's frame must be long enough for both sensors, and returns to its own length when the other one stops.
void CImageCaptureTq11DualPrime::FrameLengthFit(std::uint32_t leader) {
  sAEMetaData& pending = PendingExposure(leader);
  std::uint32_t& own = sync_[leader].ownFrameLength;
  if (pending.updateFlags & kAEUpdateFrameSize)
    own = pending.vFrameSize;
  else if (pending.updateFlags)  // It leaves the frames as they are.
    own = pending.vFrameSize = CameraAt(leader).FrameLengthDue();
  const bool hasFollower = Streams(1 - leader);
  if (std::exchange(hasFollower_, hasFollower) != hasFollower && own != 0) {
    pending.vFrameSize = own;
    pending.updateFlags |= kAEUpdateFrameSize;
  }
  if (!hasFollower) return;

  const CImageSensor &sensor = *SensorOf(leader), &other = *SensorOf(1 - leader);
  float shortest = other.MinFrameTimeGet();
  if (leader == kMaster && syncMode_ == kSyncMatched)
    shortest = std::max(shortest, std::ceil(TimeOf(kSyncMarginLines, other)));
  if (TimeOf(pending.vFrameSize, sensor) < shortest) pending.vFrameSize = LinesFor(shortest, sensor);
}

// The slave's first frame gets the exposure that matches the master's current one. A slave that has been leading alone
// keeps its own, since the master has yet to find one. So does one whose own updates are still queued, as they count on
// what was written before them; the master's exposure follows behind them.
void CImageCaptureTq11DualPrime::SlaveStart(std::uint32_t leader) {
  CImageCaptureTq11Stub& slave = CameraAt(kSlave);
  const sAEMetaData& masterAe = CameraAt(kMaster).FrameRecord().ae;
  sAEMetaData& first = slaveWork_;

  RecordClear(first);
  SaveExposureParams(first, masterAe, slave.FrameRecord().af.targetPosition);
  first.updateFlags = pendingBracketing_ ? kAEUpdateFocusPosition : 0;
  first.vFrameSize = std::min(first.vFrameSize, SensorOf(kMaster)->TotalVGet());  // The last frame may have been long.
  sifrSkipRatio_ = masterAe.sifrOn;
  ExposureMatching(kMaster, kSlave, masterAe, first, false, RatioFrom(leader));
  const bool ranAlone = slave.Frame().count >= 0;
  const bool leads = lead_ == kSlave && !HasStatisticsMaster();
  if (ranAlone && (leads || slave.HasUpdates())) {
    const std::uint32_t frameLength = std::max(first.vFrameSize, slave.FrameRecord().ae.vFrameSize);
    SaveExposureParams(first, slave.FrameRecord().ae, slave.FrameRecord().af.targetPosition);
    first.vFrameSize = frameLength;
    sync_[leads ? kMaster : kSlave].aeUpdateRequested = true;  // The other one follows it from here.
  }

  SensorOf(kSlave)->SifrSkipRatioSet(first.sifrOn);
  SensorOf(kSlave)->AnalogGainUpdate(first.analogGain, first.sifrAnalogGain);
  slave.FrameRecord().ae.sifrOn = first.sifrOn;
  slave.StartStreamingSlave(first.vFrameSize, first.exposure, first.analogGain);

  // A result that is waiting keeps the frame length that its exposure needs. Without one, the exposure that the cameras
  // go on from is the leader's own: while it ran alone, its results didn't pass through here.
  if (sAEMetaData& pending = PendingExposure(leader); pending.updateFlags == 0) {
    CameraAt(leader).ExposureCarryOver();
    pending.vFrameSize = leader == kMaster ? SensorOf(kMaster)->TotalVGet()
                                           : LinesFor(SensorOf(kMaster)->FrameTimeGet(), *SensorOf(leader));
  }
  EstimatorStart();
  sync_[kSlave].fsm.Post(kSyncSlaveRestarted);
}

// The second exposure is read only from frames that are shown or captured.
void CImageCaptureTq11DualPrime::LeaderUpdate(std::uint32_t leader) {
  sAEMetaData& pending = PendingExposure(leader);
  CameraSync& sync = sync_[leader];
  const bool isReference = CameraAt(leader).PairState().prevMS;
  const bool hasResult = pending.updateFlags != 0;
  if (hasResult || sync_[1 - leader].aeUpdateRequested) sifrSkipRatio_ = pending.sifrOn;
  if (!isReference && sync.framesToCapture == 0) pending.sifrOn = 0;
  if (std::exchange(sync.aeUpdateRequested, false)) {
    if (isReference && !hasResult) pending.sifrOn = sifrSkipRatio_;
    pending.updateFlags |= kAEUpdateAnalogGain;
  }
  if (pending.updateFlags) ExposureEnque(leader, pending);
}

// A series begins behind the updates that are queued already. `framesPerRequest_` allows for one of them.
void CImageCaptureTq11DualPrime::SeriesAwait(std::uint32_t index) {
  sync_[index].framesToCapture = framesPerRequest_ + std::max(CameraAt(index).AEUpdatesPending(false), 1u) - 1;
}

void CImageCaptureTq11DualPrime::LeaderBracketsUpdate(std::uint32_t leader, sAEMetaDataExt& request) {
  if (request.bktMode != kAEBracketModeSilent) SeriesAwait(leader);
  const CImageSensor& sensor = *SensorOf(leader);
  const CImageSensor* other = SensorOf(1 - leader);
  if (other && request.bktMode == kAEBracketModeMultiChannel) {
    // Exposure control has given all cameras as many lines, but those of the other one may last longer.
    const std::uint32_t fewestLines = LinesFor(other->MinFrameTimeGet(), sensor);
    for (sAEBracketChannel& block : request.bktChannel)
      if (block.channelId == baseChannel_ + leader)
        for (EITUpdateParams& entry : block.records) entry.vFrameSize = std::max(entry.vFrameSize, fewestLines);
  } else if (other) {
    const float shortest =
        std::max({TimeOf(other->GetMinVSizeForBracketing() + kSyncMarginLines, *other), other->MinFrameTimeGet(),
                  TimeOf(sensor.GetMinVSizeForBracketing(), sensor), sensor.MinFrameTimeGet()});
    const std::uint32_t fewestLines = LinesFor(shortest, sensor);
    for (std::uint32_t k = 0; k < std::min<std::uint32_t>(request.bktCount, kAEBracketsMax); ++k) {
      const std::uint32_t lines = sensor.FrameSizeQuery(std::max(request.bktPrimary[k].vFrameSize, fewestLines), true);
      request.bktPrimary[k].vFrameSize = request.bktSecondary[k].vFrameSize = lines;
    }
  }
  CameraAt(leader).SeriesEnque(request);
}

// Both cameras' series begin with the same frame, also if one of the sensors has to change over first. But the last
// frame of an earlier series must be followed by the update that ends it, or it would come again.
bool CImageCaptureTq11DualPrime::HoldsUpdates(std::uint64_t index) const {
  return QueuesExposures() && CameraAt(1 - index).AwaitsSeriesContext() && !CameraAt(index).FrameRecord().ae.bktValid;
}

void CImageCaptureTq11DualPrime::FollowerUpdate(std::uint32_t leader) {
  const std::uint32_t follower = 1 - leader;
  CameraSync& sync = sync_[follower];
  sAEMetaData& source = PendingExposure(leader);
  sAEMetaData& matched = PendingExposure(follower);
  const sAEMetaDataExt* request = PendingBrackets();
  const bool silent = request && request->bktMode == kAEBracketModeSilent;
  if (request) {
    if (!silent) SeriesAwait(follower);
    ProcessBracketingRequest(leader, follower, *request);
  }

  // After brackets, this returns the follower to the preview's exposure.
  if (source.updateFlags || request || sync.aeUpdateRequested) {
    SaveExposureParams(matched, source, CameraAt(follower).FrameRecord().af.targetPosition);
    matched.updateFlags = request ? kAEUpdateFocusPosition : 0;
    matched.sequenceNumber = source.sequenceNumber;
    if (exposureRatio_ < kEqualExposureRatio) {
      AdjustSlaveExposure(leader, follower, matched);
    } else if (!silent) {
      source.sifrOn = sifrSkipRatio_;
      ExposureMatching(leader, follower, source, matched, true, RatioFrom(leader));
    }
  }
  sync.aeUpdateRequested = false;
}
