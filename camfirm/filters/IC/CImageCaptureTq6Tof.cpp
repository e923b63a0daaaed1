// Time of flight: joins the frame sequencer to the stream, the laser, the timers and the module's calibration.

#include <algorithm>
#include <cstring>
#include <utility>

#include "camfirm/bases/CStrobeDriver.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/drivers/LPDP/CLPDPTq11.h"
#include "camfirm/drivers/NVMParser/CNVStorage.h"
#include "camfirm/drivers/TIMER/CISPTimer.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "camfirm/filters/IC/CImageCaptureTq6.h"
#include "camfirm/filters/IC/IcTime.h"
#include "camfirm/filters/IC/Tof/sTofChannel.h"

namespace {

constexpr char kLogSource[] = "filters/IC/CImageCaptureTq6Tof";

constexpr std::uint32_t kFrameRate = 30 * 256;
constexpr std::uint32_t kTimeoutFrames = 32;
constexpr std::uint8_t kCalibrationWithFrameIntensity = 64;  // From this layout on, the frames set the laser.
constexpr std::uint32_t kLaserStandby = 1;                   // Answers of ProjectorState.
constexpr std::uint32_t kLaserTorchOn = 4;
constexpr std::int32_t kFirstReportedFrame = 2;
constexpr std::int32_t kFirstMonitoredFrame = 11;

// The self-test of differential non-linearity (DNL).
constexpr std::uint16_t kDnlFrameId = 0xcc00;
constexpr std::uint32_t kDnlPhases = 4;
constexpr std::uint32_t kDnlFramesPerPhase = 100;
constexpr std::uint64_t kDnlPeriodNs = 200'000'000;

// The start of each frame.
struct sFrameHeader {
  std::uint32_t reserved0;
  std::uint16_t id;
  std::uint16_t reserved6;
  std::uint8_t temperatureCode;
  std::uint8_t reserved9[3];
  std::uint16_t vbdMonitor;
};

std::uint64_t NanosecondsOf(std::uint64_t ticks) { return ticks * 1000 / kIcTicksPerUs; }

// Returns false if the system has no timer left.
bool TimerStart(CISPTimer*& timer, std::uint64_t nanoseconds, CISPTimer::Callback callback, sTofChannel& channel) {
  if (!timer) timer = CSystemConfigurator::instance->ISPTimerGet();
  if (!timer) return false;
  timer->Stop();
  return timer->Start(Saturate<std::uint32_t>(nanoseconds), 1, callback, &channel) == 0;
}

void TofTimerISRCallBack(std::uint64_t, void* argument) {
  auto& channel = *static_cast<sTofChannel*>(argument);
  channel.lastSyncTime = IspTimeCodeGet();
  KS_ISRsignal(channel.syncTrigger);
}

void bankRepConfigTimerISR(std::uint64_t, void* channel) {
  KS_ISRsignal(static_cast<sTofChannel*>(channel)->bankTrigger);
}

// The period counts from the last callback, so that the task's delay does not add up.
void SyncTimerRestart(sTofChannel& channel, std::uint64_t periodNs) {
  const std::uint64_t now = IspTimeCodeGet();
  const std::uint64_t spentNs = NanosecondsOf(now - channel.lastSyncTime + channel.startLatency);
  TimerStart(channel.syncTimer, periodNs - std::min(periodNs, spentNs), TofTimerISRCallBack, channel);
  channel.startLatency = IspTimeCodeGet() - now;
}

}  // namespace

void CImageCaptureTq6::TofFrameSeqInit() {
  auto* sensor = static_cast<CTOFSensor*>(devices_.sensor);
  if (sensor == devices_.tof) return;
  TofRelease();
  tof_.channel = new sTofChannel(*this, *sensor, devices_.strobe, sensor->LayoutVersionGet());
  FFW_ASSERT(tof_.channel != nullptr);
  tof_.channel->syncTrigger = Trigger(IC_TRIGGER_TOF_FSYNC_TIMER);
  tof_.channel->bankTrigger = Trigger(IC_TRIGGER_TOF_BANK_TIMER);
  devices_.tof = sensor;
  stream_.initFrameRate = kFrameRate;
  stream_.timeoutFrames = kTimeoutFrames;
  TofInitModuleNVM();
}

void CImageCaptureTq6::TofTimersRelease() {
  if (!tof_.channel) return;
  IspTimerRelease(tof_.channel->syncTimer);
  IspTimerRelease(tof_.channel->bankTimer);
}

void CImageCaptureTq6::TofRelease() {
  TofTimersRelease();
  delete tof_.channel;
  tof_ = {};
  devices_.tof = nullptr;
}

// Without a module memory, the voltage loop stays off.
void CImageCaptureTq6::TofInitModuleNVM() {
  sTofChannel& channel = *tof_.channel;
  if (CNVStorage* memory = devices_.nvStorage) {
    const std::uint32_t bytes = memory->GetSize();
    channel.moduleMemory = static_cast<std::uint8_t*>(_ffwCalloc(std::max(bytes, sTofChannel::kModuleMemoryBytes), 1));
    channel.calibrated = channel.moduleMemory && memory->Read(0, channel.moduleMemory, bytes);
  }
  if (channel.calibrated) {
    devices_.tof->TofSetExternalNVM(channel.moduleMemory);
    channel.calibrated = devices_.tof->TofCalDataGet(&channel.calibration) == 0;
  }

  CStrobeDriver* laser = devices_.strobe;
  if (!laser) return;
  laser->TofSetLaserIntensityScale(channel.calibration.scale);
  float millivolts = 0;
  if (channel.calibration.layoutVersion >= kCalibrationWithFrameIntensity)
    channel.sequencer.usesFrameIntensity = true;
  else if (laser->MiscOutputParamGet(PROJECTOR_SUPPLY_MILLIVOLTS, &millivolts) != 0 && CPowerSupply::instance)
    CPowerSupply::instance->MiscOutputSet(POWER_OUTPUT_LASER, millivolts, -1, ~0ull);
}

void CImageCaptureTq6::TofInitCtrlLoop() {
  if (tof_.channel->calibrated) tof_.channel->loop.Load(tof_.channel->calibration);
  devices_.tof->SpecialFn(kTofFnVbdMonitor, 0, 0, 0);
}

void CImageCaptureTq6::TofUpdateTempMeasurements() {
  if (!devices_.strobe) return;
  sProjectorTemperature temperatures;
  devices_.strobe->ProjectorTemperatureReadGet(&temperatures);
  if (temperatures.overTemperature) frame_.errors |= IcFrameState::kOvercurrent;

  auto* section = HostMetaDataOf(buffers_.hostMetadata).Get<sCIspMetaDataSharedProjector>();
  if (!section || !hostMeta_.IsEnabled(kHostMetaProjector)) return;
  constexpr float kUnit = 1 << sCIspMetaDataSharedProjector::kTemperatureBits;
  section->version = section->kVersion;
  section->fired = 1;
  section->ntcActive = Saturate<std::int32_t>(temperatures.ntc.active * kUnit);
  section->dieActive = Saturate<std::int32_t>(temperatures.die.active * kUnit);
  if (projector_.Has(IcProjectorState::kTraceTemperatures))
    CLogger::Log("TofProjectorTemp: %d - %0.3f, %0.3f\n", frame_.count, section->ntcActive / kUnit,
                 section->dieActive / kUnit);
}

// The host's frames and sequences

int CImageCaptureTq6::TofPreloadFrame(const sCIspTofBankCommandParams* bank, const sCIspTofFrameConfig* frame,
                                      bool derate) {
  return tof_.channel->sequencer.Preload(*bank, *frame, derate);
}

int CImageCaptureTq6::TofFrameSeqAddFrame(const sCIspTofBankCommandParams* bank, const sCIspTofFrameConfig* frame,
                                          std::uint32_t id, bool derate) {
  return tof_.channel->sequencer.store.AddFrame(*bank, *frame, id, derate, devices_.tof->IsStreaming());
}

int CImageCaptureTq6::TofFrameSeqAddOffsetFrame(const sCIspTofBankCommandParams* bank,
                                                const sCIspTofBankXyShiftParams* shift, const std::uint8_t* spots,
                                                const sCIspTofGlobalConfig* global, std::uint32_t id,
                                                std::uint32_t flags) {
  return tof_.channel->sequencer.store.AddOffsetFrame(*bank, *shift, spots, *global, id, flags);
}

int CImageCaptureTq6::TofFrameSeqCreateSequence(const sCIspTofFrameSequences* sequences) {
  CTofSequencer& sequencer = tof_.channel->sequencer;
  int result = sequencer.CreateSequence(*sequences);
  if (result != 0 && sequencer.IsActive()) return result;  // The old sequences go on.
  tof_.complianceMode = IcTofState::kComplianceOff;
  if (sequencer.IsActive() && devices_.tof->IsStreaming()) result = TofFrameSeqConfigureHW();
  if (result != 0) sequencer.Deactivate();
  tof_.sequencing = sequencer.IsActive();
  return result;
}

int CImageCaptureTq6::TofConfigureBuiltinSequence(std::uint32_t id, std::uint32_t intensity, std::uint32_t a,
                                                  std::uint32_t b, std::uint32_t bank) {
  constexpr std::uint32_t kExternallySynced = 102;
  const auto sequences = tof_.channel->sequencer.BuiltinFramesAdd(id, intensity, a, b, bank);
  if (!sequences) return 1;
  TofFrameSeqCreateSequence(&*sequences);
  TofEnableInternalFSync(id != kExternallySynced);
  return 0;
}

void CImageCaptureTq6::TofStartComplianceMode(std::uint32_t mode, bool oneShot) {
  sTofChannel& channel = *tof_.channel;
  channel.compliance = channel.sequencer.ComplianceFramesAdd(mode);
  channel.oneShot = oneShot;
  channel.complianceStarts = true;
  TofFrameSeqCreateSequence(&channel.compliance.sequences);
  if (tof_.sequencing) tof_.complianceMode = static_cast<int>(mode);
  TofEnableInternalFSync(true);
  if (devices_.tof->IsStreaming()) TofStartInternalFSyncTimer();
}

void CImageCaptureTq6::TofUseFrameConfigLaserIntensity(bool use) { tof_.channel->sequencer.usesFrameIntensity = use; }

// Execution

std::uint32_t CImageCaptureTq6::TofFrameSeqConfigureHW() {
  CTOFSensor& sensor = *devices_.tof;
  if (CStrobeDriver* laser = devices_.strobe; laser && !sensor.IsStreaming()) {
    const std::uint32_t state = laser->ProjectorState(false, nullptr);
    laser->Reset();
    if (state == kLaserTorchOn) laser->LEDTorchControl(0);
  }
  if (tof_.channel->clockingPending) TofAgileClockingParamsUpdate();

  bool paused = false;
  const int result = tof_.channel->sequencer.ConfigureHW(&paused);
  if (result == 0) TofInitCtrlLoop();
  if (paused && tof_.channel->syncTimer) {  // A sync that has come due meanwhile goes with its timer.
    tof_.channel->syncTimer->Stop();
    KS_pend(tof_.channel->syncTrigger);
  }
  if (paused) sensor.TofPauseStreaming(false);
  if (paused && result == 0 && sensor.SyncModeGet() == SENSOR_SYNC_SOFTWARE) TofStartInternalFSyncTimer();
  return result;
}

std::uint32_t CImageCaptureTq6::TofFrameSeqOnFrameDone() {
  if (!devices_.tof) return 0;
  sTofChannel& channel = *tof_.channel;
  CTOFSensor& sensor = *devices_.tof;
  auto* header = BufferRecord<sFrameHeader>(buffers_.raw);
  const std::span image(BufferRecord<std::uint8_t>(buffers_.raw), header ? buffers_.raw->size[0] : 0);
  const std::uint32_t metadataOffset = sensor.StreamInfoGet(stream_.config)->streams[1].size;

  if (!tof_.sequencing) {
    if (!HasTofEmitter() || !header || header->id != (kDnlFrameId | channel.dnlPhase)) return 0;
    channel.sequencer.DnlMetadataWrite(image, metadataOffset, channel.dnlPhase, channel.loop.VSPAD());
    header->temperatureCode = sensor.SelfTestTemperatureGet();
    CLogger::Print("DNL BIST FrameId=%d\n", header->id);
    if (sensor.SpecialFn(kTofFnDnlEnabled, 0, 0, 0) == 0) return 0;
    channel.dnlHolds = ++channel.dnlFrames % kDnlFramesPerPhase != 0;
    if (!channel.dnlHolds) channel.dnlPhase = (channel.dnlPhase + 1) % kDnlPhases;
    return 0;
  }

  const auto done =
      channel.sequencer.OnFrameDone(image, metadataOffset, frame_.count >= kFirstReportedFrame, channel.loop.VSPAD());
  if (!done.processed) return done.result;
  if (done.repetitionNs != 0) ScheduleBankRepConfigISR(times_.frameEnd, done.repetitionNs);

  const bool oneShotEnds = sensor.SyncModeGet() == SENSOR_SYNC_SOFTWARE && IsTofComplianceModeEnabled() &&
                           channel.oneShot && done.id == channel.compliance.oneShotId;
  if (oneShotEnds && devices_.strobe && devices_.strobe->ProjectorState(false, nullptr) != kLaserStandby) {
    CLogger::Print("One shot compliance sequence done, turning off projector\n");
    devices_.strobe->Standby(true);
  }
  if (header) {
    channel.loop.ProcessNewFrameTemp(header->vbdMonitor, 0, header->temperatureCode, tof_.control);
    if (frame_.count >= kFirstMonitoredFrame) sensor.SpecialFn(kTofFnVbdMonitor, 1, header->vbdMonitor, 0);
  }
  TofUpdateTempMeasurements();
  if (channel.clockingPending && channel.sequencer.IsAtQueueStart()) {
    TofAgileClockingParamsUpdate();
    channel.sequencer.MetadataSyncLost();
  }
  return done.result;
}

// A bank that repeats may be written only when its first repetition is over.
void CImageCaptureTq6::ScheduleBankRepConfigISR(std::uint64_t frameDoneTime, std::uint64_t durationNs) {
  const std::uint64_t spentNs = 2 * NanosecondsOf(IspTimeCodeGet() - frameDoneTime);
  sTofChannel& channel = *tof_.channel;
  if (spentNs >= durationNs || !TimerStart(channel.bankTimer, durationNs - spentNs, bankRepConfigTimerISR, channel))
    applyNextFrameConfig();
}

void CImageCaptureTq6::applyNextFrameConfig() {
  if (tof_.sequencing && fsm_.Get() != IC_STATE_IDLE && fsm_.Get() != IC_STATE_STOPPING)
    tof_.channel->sequencer.NextFrameProgram();
}

// The firmware's own frame sync

void CImageCaptureTq6::TofEnableInternalFSync(bool on) {
  devices_.tof->SetSyncMode(on ? SENSOR_SYNC_SOFTWARE : SENSOR_SYNC_EXTERNAL);
}

void CImageCaptureTq6::TofSetInternalFSyncFPS(std::uint32_t rate) { tof_.channel->syncRate = rate; }

std::uint32_t CImageCaptureTq6::TofGetInternalFSyncFPS() const { return tof_.channel->syncRate; }

bool CImageCaptureTq6::IsDnlActive() { return tof_.dnlActive = devices_.tof->SpecialFn(kTofFnDnlActive, 0, 0, 0) != 0; }

void CImageCaptureTq6::TofStartInternalFSyncTimer() {
  sTofChannel& channel = *tof_.channel;
  if (IsDnlActive() || IsTofComplianceModeEnabled()) {
    TimerStart(channel.syncTimer, 0, TofTimerISRCallBack, channel);
  } else if (tof_.sequencing) {
    devices_.tof->TofFrameSyncPeriodSet(Saturate<std::uint32_t>(channel.sequencer.FrameSyncDelayNs(channel.syncRate)));
    devices_.tof->TriggerManualSync();
  }
}

void CImageCaptureTq6::TofOnFakeFSyncTimer() {
  sTofChannel& channel = *tof_.channel;
  if (!devices_.tof->IsStreaming()) return;
  if (IsTofComplianceModeEnabled()) {
    const bool first = std::exchange(channel.complianceStarts, false);
    SyncTimerRestart(channel, (first ? channel.compliance.firstPeriodMs : channel.compliance.periodMs) * 1'000'000ull);
  } else if (IsDnlActive()) {
    if (!channel.dnlHolds) channel.dnlPhase = devices_.tof->SpecialFn(kTofFnDnlSelect, channel.dnlPhase, 0, 0);
    SyncTimerRestart(channel, kDnlPeriodNs);
  }
  devices_.tof->TriggerManualSync();
}

// Changes of the modulation clock

int CImageCaptureTq6::TofCurrAgileFreqArraySet(std::uint32_t, const std::uint32_t* values, std::uint32_t count) {
  sTofChannel& channel = *tof_.channel;
  if (count != sizeof channel.clocking / sizeof *values || values[0] == 0 || values[0] > 0xffff) return 1;
  std::memcpy(&channel.clocking, values, sizeof channel.clocking);
  channel.clockingPending = true;
  if (!devices_.tof->IsStreaming()) devices_.tof->TofPllVtMpySet(channel.clocking.pll, false);
  return 0;
}

void CImageCaptureTq6::TofAgileClockingParamsUpdate() {
  CTOFSensor& sensor = *devices_.tof;
  const sCIspTofAgileClockingParams& clocking = tof_.channel->clocking;
  const auto& p = clocking.periods;
  tof_.channel->clockingPending = false;
  CLogger::Print("%s: Agile clocking update: PLL=%u, B0=%u,%u, B1=%u,%u, B2=%u,%u, B3=%u,%u\n", Name(), clocking.pll,
                 p[0][0], p[0][1], p[1][0], p[1][1], p[2][0], p[2][1], p[3][0], p[3][1]);

  const bool streaming = sensor.IsStreaming();
  const bool restarts = streaming && clocking.pll != sensor.TofPllVtMpyGet();
  if (restarts) {
    sensor.StreamingStop();
    KS_delay(0, 1);
  }
  tof_.channel->sequencer.TofFrameSeqUpdateFramesDuration(clocking);
  if (restarts) {
    if (devices_.lpdp) devices_.lpdp->LinkTraining(channel_, stream_.config, sensor.GetLPDPChannelAssignment(channel_));
    sensor.TofPllVtMpySet(clocking.pll, true);
    sensor.LpdpLinkTraining();
    sensor.TofTbcConfigSet(kTofBanks, 0);
    sensor.StreamingStart();
  }
  if (streaming && sensor.SyncModeGet() == SENSOR_SYNC_SOFTWARE) TofStartInternalFSyncTimer();
}
