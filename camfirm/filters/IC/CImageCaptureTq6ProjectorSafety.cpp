// The projector's supervision: the limit on pulses while something may be too close, the driver's error interrupts, the
// timing of each pulse, and the signals by which the radar keeps out of the pulses.

#include <algorithm>
#include <cstring>
#include <utility>

#include "camfirm/bases/CStrobeDriver.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/TIMER/CISPTimer.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "camfirm/filters/IC/CImageCaptureTq6.h"
#include "camfirm/filters/IC/IcTime.h"
#include "camfirm/filters/MotionCapture/CMotionCaptureXWQ.h"
#include "camfirm/service/CMotionService.h"

namespace {

using State = IcProjectorState;
using Pulse = ProjectorSupervision::Pulse;

constexpr char kLogSource[] = "filters/IC/CImageCaptureTq6Projector";

// Codes of the host's error notification.
constexpr std::uint32_t kNotifyFirstWord = 3;
constexpr std::uint32_t kNotifySecondWord = 4;
constexpr std::uint32_t kNotifyPukko = 5;
constexpr std::uint32_t kNotifyGulVash = 6;

constexpr std::uint8_t kPukkoDutyCycle = 1 << 3;
constexpr std::uint8_t kPukkoPulseCount = 1 << 4;
constexpr std::uint32_t kOvercurrentRegister = 0x7c;
constexpr std::uint32_t kOvercurrentBits = 0x03;
constexpr std::uint32_t kTrackedFrames = 60;
constexpr std::uint32_t kRareErrorFrames = 11;     // For each error.
constexpr std::uint32_t kFrequentErrorFrames = 4;  // For each error.
constexpr std::uint32_t kFramesBeforeAlarm = 10;

constexpr std::uint32_t kHighCurrentMa = 1250;
constexpr std::uint32_t kWidthToleranceUs = 50;
constexpr std::uint32_t kMaxJitterUs = 3000;
constexpr std::uint32_t kLatchMarginUs = 100;
constexpr std::uint32_t kTrackToleranceUs = 8000;
constexpr std::uint32_t kFullLevel = 0xff;

constexpr std::int64_t kStartTimerUs = 7000;  // What the stream's first timer takes of a window.
constexpr std::uint32_t kMinTimerWindowUs = 200;
constexpr std::int64_t kMinRestUs = 100;
constexpr std::uint32_t kMaxResponseUs = 1000;
constexpr std::uint64_t kFnGulVash = 9, kFnCapacitance = 3, kCapacitanceStart = 1, kCapacitanceCollect = 2;

// The answer to the host's query, as seven words.
struct [[gnu::packed]] sProjectorSafetyRecord {
  std::uint32_t depthFrames;
  std::uint32_t radarFrames;
  std::uint64_t lastOff;
  std::uint64_t lastDetected;
  std::uint32_t delay;
};
static_assert(sizeof(sProjectorSafetyRecord) == 28);

bool Differ(std::uint32_t widthUs, std::uint32_t exposureUs) {
  return AbsoluteDifference(widthUs, exposureUs) >= kWidthToleranceUs;
}

void UsageCount(sProjectorUsage::Counters& usage, const Pulse& pulse) {
  const auto [a, b, c, d, e] = pulse.currents;
  if (a) (a >= kHighCurrentMa ? usage.highA : usage.lowA) += pulse.widthUs;
  if (b) (b >= kHighCurrentMa ? usage.highB : usage.lowB) += pulse.widthUs;
  if (c) usage.c += pulse.widthUs;
  if (d) usage.d += pulse.widthUs;
  if (e) usage.e += pulse.widthUs;
}

}  // namespace

// Hazards

// A radar that cannot be read keeps its last verdict.
void CImageCaptureTq6::TarvekSafetyUpdate() {
  ProjectorSupervision& supervision = projector_.supervision;
  if (projector_.Has(State::kRadarSupervisionOff) || !CMotionService::instance)
    return supervision.RadarReport(false, 0);
  sTarvekState state;
  if (CMotionService::instance->GetLatestTarvekState(&state, TARVEK_MESSAGE_PROXIMITY) != 0) return;
  if (projector_.Has(State::kTraceSafety))
    CLogger::Print("TarvekSafe: %x @ %llu\n", state.flags, IcPrintable(state.time));
  if (state.IsInPocket())
    CLogger::Log("%s: Tarvek in pocket state detected\n", Name());
  else if (supervision.HazardGet().inPocket)
    CLogger::Log("%s: Tarvek in pocket state cleared\n", Name());
  supervision.RadarReport(state.IsInPocket(), state.time);
}

bool CImageCaptureTq6::ProjectorSafetyCheck() {
  using eVerdict = ProjectorSupervision::eVerdict;
  TarvekSafetyUpdate();
  const eVerdict verdict = projector_.supervision.Check(*devices_.strobe, stream_.frameRate);
  if (verdict == eVerdict::Counted) frame_.errors |= IcFrameState::kProjectorHazard;
  if (verdict == eVerdict::Dark || verdict == eVerdict::SwitchedOff) frame_.errors |= IcFrameState::kProjectorError;
  return verdict != eVerdict::SwitchedOff;
}

void CImageCaptureTq6::ProjectorSafetyQuery(std::uint32_t* state, std::uint32_t* offCount, std::uint32_t* record,
                                            std::uint64_t) {
  const ProjectorSupervision::Hazard& h = projector_.supervision.HazardGet();
  const sProjectorSafetyRecord answer = {h.depthFrames, h.radarFrames, h.times.lastOff, h.times.lastDetected,
                                         static_cast<std::uint32_t>(h.times.lastOff - h.times.lastDetected)};
  if (state) *state = h.protection;
  if (offCount) *offCount = h.offCount;
  if (record) std::memcpy(record, &answer, sizeof answer);
  if (projector_.Has(State::kTraceSafetyQuery))
    CLogger::Print(
        "ProjectorSafety(%d): Off times %d (tolvin %d, tarvek %d), last detected %llu, last off %llu, delta %d\n",
        h.protection, h.offCount, h.depthFrames, h.radarFrames, IcPrintable(h.times.lastDetected),
        IcPrintable(h.times.lastOff), answer.delay);
}

// Errors

void CImageCaptureTq6::ProjectorErrorFilter(std::uint32_t code) {
  if (code == State::kReadInterrupts) code = devices_.strobe->InterruptCheck();
  if (code) ProjectorErrorsDecode();
  OvercurrentTrack(code);
}

void CImageCaptureTq6::ProjectorErrorsDecode() {
  ProjectorError e;
  devices_.strobe->GetProjectorErrors(&e);
  ++errors_.projector;
  frame_.errors |= IcFrameState::kProjectorInterrupt;
  ProjectorErrorNotify(kNotifyFirstWord, projector_.errorWords[0] = e.FirstWord());
  ProjectorErrorNotify(kNotifySecondWord, projector_.errorWords[1] = e.SecondWord());

  if (e.Has(ProjectorError::kGulVash)) {
    frame_.errors |= IcFrameState::kProjectorGulVashError;
    ProjectorErrorNotify(kNotifyGulVash, e.gulVashStatus);
    if (LogsErrors()) FFW_ERROR("GVZ ERROR DETECTED! %02x%02x\n", e.gulVashStatus >> 8, e.gulVashStatus & 0xff);
  }
  const std::uint8_t pukko = e.Has(ProjectorError::kPukko) ? e.pukkoStatus : 0;
  if (e.Has(ProjectorError::kPukko)) {
    frame_.errors |= IcFrameState::kProjectorDeviceError;
    ProjectorErrorNotify(kNotifyPukko, pukko);
    if (LogsErrors()) FFW_ERROR("PKZ ERROR DETECTED! %02x%02x\n", 0, pukko);
  }
  if (e.Has(ProjectorError::kThrottleA) || e.Has(ProjectorError::kThrottleB)) {
    frame_.errors |= IcFrameState::kProjectorThrottle;
    errors_.throttle = (e.throttle[0] | IcErrorCounters::kNewThrottle) + e.throttle[1];
    if (LogsErrors()) FFW_ERROR("THROTTLE DETECTED!\n");
  }
  if ((e.Has(ProjectorError::kPulseCount) || (pukko & kPukkoPulseCount)) && LogsErrors())
    FFW_ERROR("PC error occurred\n");

  const IcProjectorPulses& pulses = projector_.pulses;
  if ((e.Has(ProjectorError::kDutyCycleA) || e.Has(ProjectorError::kDutyCycleB) || (pukko & kPukkoDutyCycle)) &&
      LogsErrors()) {
    if (pulses.latchTime == 0)
      FFW_ERROR("STRANGE! DC error at the 1st frame !\n");
    else
      FFW_ERROR("ERR: DC error: fc %d, fr %x, {ls %llu rv %llu cs %d}\n", frame_.count, stream_.frameRate,
                pulses.latchTime, pulses.frameStart,
                static_cast<int>(pulses.latchTime - projector_.supervision.LastPulse().strobeTime));
  }
  ProjectorConfigCheck(eProjectorCheck::Dump);
}

// Single overcurrent errors are false alarms, so what counts is how often they come.
void CImageCaptureTq6::OvercurrentTrack(std::uint32_t code) {
  std::uint32_t &frames = projector_.overcurrentFrames, &errors = projector_.overcurrentErrors;
  if (frames) {
    const std::uint32_t framesPerError = Quotient(++frames, errors);
    if (frames >= kTrackedFrames || framesPerError >= kRareErrorFrames) {
      CLogger::Log("%d falses over %d frames. OVERCURRENT TRACKING CLEARED. @ %llu\n", errors, frames, IcNowUs());
      frames = errors = 0;
    } else if (frames >= kFramesBeforeAlarm && framesPerError < kFrequentErrorFrames) {
      CLogger::Log("TOO MANY PROJECTOR ERRORS! %d out of %d @ %llu\n", errors, frames, IcNowUs());
      CLogger::Log("STREAMING SHUTTING DOWN.\n");
    }
  }

  if ((code >> 8 & 0xff) != kOvercurrentRegister || !(code & kOvercurrentBits)) return;
  if (++errors == 1) {
    frames = 1;
    CLogger::Log("OVERCURRENT ERROR DETECTED! START TRACKING. %02x @ %llu\n", code & 0xff, IcNowUs());
  } else {
    CLogger::Log("OVERCURRENT ERROR DETECTED! %x {%d out of %d} @ %llu\n", code, errors, frames, IcNowUs());
  }
}

// The timing of the pulses

void CImageCaptureTq6::ProjectorConfigCheck(eProjectorCheck phase) {
  if (!HasProjector()) return;
  if (phase == eProjectorCheck::NextPulse) return ProjectorNextPulseCheck();
  if (phase != eProjectorCheck::LastPulse) return ProjectorHistoryDump(phase == eProjectorCheck::Dump);

  ProjectorPulseRecord();
  devices_.strobe->StrobePulseCountGet(true);
  if (projector_.runState == State::kPowerOffRequested) {
    projector_.sequenceActive = false;
    ProjectorDeviceControl(false, EMISSION_LOAD);
    projector_.runState = State::kRunning;
  } else if (projector_.runState == State::kStopRequested) {
    ProjectorStop();
  }
}

// A pulse ends where its frame's read-out starts.
void CImageCaptureTq6::ProjectorPulseRecord() {
  IcProjectorPulses& pulses = projector_.pulses;
  const ProjectorMode mode = projector_.pulsePaused ? ProjectorMode{} : ProjectorModeGet();
  const std::uint32_t width = mode.pulseWidth, exposure = projector_.supervision.LastPulse().exposureUs;
  if (exposure && width > kWidthToleranceUs && Differ(width, exposure))
    CLogger::Log("PW & Exp not the same! frm #%d - %d vs %d\n", frame_.count, width, exposure);

  Pulse pulse = {.strobeTime = times_.frameStartUs - width,
                 .previousFrameStart = std::exchange(pulses.frameStart, times_.frameStartUs),
                 .widthUs = width,
                 .leadUs = projector_.frameTimeUs,
                 .exposureUs = projector_.sensorExposureUs,
                 .frame = static_cast<std::uint16_t>(frame_.count)};
  for (std::uint32_t i = 0; i < ProjectorMode::kGroups; ++i)
    pulse.currents[i] = static_cast<std::uint16_t>(mode.groups[i].current);
  devices_.strobe->IsPDECompatible(&mode, nullptr, &pulse.pattern, nullptr);
  projector_.supervision.PulseRecord(pulse);

  UsageCount(pulses.usage, pulse);
  if (std::exchange(pulses.dumpPending, false))
    CLogger::Print("pr %d, fr %d - %d %llu %d %llu\n", projector_.runState, frame_.count, width, pulse.strobeTime,
                   pulse.leadUs, pulses.frameStart);
}

void CImageCaptureTq6::ProjectorNextPulseCheck() {
  State& p = projector_;
  IcProjectorPulses& pulses = p.pulses;
  CStrobeDriver& strobe = *devices_.strobe;
  const ProjectorMode mode = ProjectorModeGet();
  const std::uint32_t width = mode.pulseWidth;
  const unsigned long long now = IcNowUs(), frameStart = times_.frameStartUs;
  if (p.runState != State::kStopped && now - frameStart > kMaxJitterUs && LogsWarnings())
    FFW_WARNING("A big jitter detected frm %d @%llu, %llu\n", frame_.count, now, frameStart);
  if (p.Has(State::kTraceConfiguration)) ProjectorModePrint("ProjectorConfig", mode);

  pulses.latchTime = frameStart - width + p.frameTimeUs;
  if (pulses.latchTime < pulses.programmedTime + kLatchMarginUs)
    CLogger::Log("Strobe Latch Time too close to next pulse start! %llu vs %llu}\n", pulses.programmedTime,
                 pulses.latchTime);
  if (p.Has(State::kTraceConfiguration))
    CLogger::Print("frm %d: ld %d, fr %x exp %d @%llu\n", frame_.count, p.frameTimeUs, stream_.frameRate, width, now);
  if (!p.Has(State::kHeldOn)) {
    const bool paused = Mode() == STREAMING_STANDBY;
    if (std::exchange(p.pulsePaused, paused) != paused)
      strobe.LEDTorchControl(paused ? EMISSION_OUTPUTS_OFF : EMISSION_OUTPUTS_ON);
    strobe.LEDTorchControl(EMISSION_LATCH);
  }

  bool flood = false;
  if (!strobe.ProjectorIsFiring(stream_.frameRate, &flood, nullptr)) {
    if (pulses.idleSince == 0) pulses.idleSince = now;
    return;
  }
  if (pulses.idleSince) pulses.usage.idle += static_cast<std::uint32_t>(now - std::exchange(pulses.idleSince, 0));
  if (const std::uint32_t exposure = p.supervision.LastPulse().exposureUs; Differ(width, exposure))
    CLogger::Log("frm %d: Proj config may missed! PW & exp not match! {%u vs %u} @ %llu %llu\n", frame_.count, width,
                 exposure, now, frameStart);

  const std::uint8_t faults = flood ? p.supervision.FloodPulseCheck(pulses.latchTime) : 0;
  if (!faults) return;
  if (faults & ProjectorSupervision::kTooSoon) frame_.errors |= IcFrameState::kFloodDutyCycle;
  if (faults & ProjectorSupervision::kTooMany) frame_.errors |= IcFrameState::kFloodPulseCount;
  strobe.ProjectorModeControl(STROBE_NONE, 0, kFullLevel, width, &FrameRecord().ae.projector);
  ProjectorDeviceControl(false, EMISSION_OFF);
  // A sequence may have a pulse refused each time round. Pauses in the dump would cost both cameras frames.
  if (!std::exchange(pulses.refusalDumped, true)) ProjectorConfigCheck(eProjectorCheck::DumpAtOnce);
}

// The pauses let the host drain the log.
void CImageCaptureTq6::ProjectorHistoryDump(bool withPauses) {
  IcProjectorPulses& pulses = projector_.pulses;
  const ProjectorMode mode = ProjectorModeGet();
  CLogger::Log("Frm(%d): st %llu, pw %d, fl %d, nexp %d, {%d, %d, %d}, prj @ %llu rv @ %llu err @ %llu\n", frame_.count,
               pulses.latchTime, mode.pulseWidth, projector_.frameTimeUs, projector_.sensorExposureUs,
               mode.groups[0].current, mode.groups[1].current, mode.groups[2].current, pulses.programmedTime,
               pulses.frameStart, IcPrintable(projector_.interruptTimeUs));

  unsigned long long following = pulses.latchTime;
  for (std::uint32_t age = 0; age < ProjectorSupervision::kPulsesKept; ++age) {
    const Pulse& pulse = projector_.supervision.LastPulse(age);
    if (pulse.strobeTime && AbsoluteDifference(following, pulse.strobeTime) > pulse.leadUs + kTrackToleranceUs)
      CLogger::Log("missing track of strobes! %llu - %llu\n", following, pulse.strobeTime);
    if (Differ(pulse.widthUs, pulse.exposureUs))
      CLogger::Log("pulse width unexpected! %d vs %d\n", pulse.widthUs, pulse.exposureUs);
    CLogger::Log("    -%02d: st %llu, pw %d, fl %d, nexp %d, {%d, %d, %d}, fc %d, rv %llu\n", age, pulse.strobeTime,
                 pulse.widthUs, pulse.leadUs, pulse.exposureUs, pulse.currents[0], pulse.currents[1], pulse.currents[2],
                 pulse.frame, pulse.previousFrameStart);
    following = pulse.strobeTime;
    if (withPauses && age % 4 == 3) KS_delay(0, 8);
  }
  pulses.dumpPending = true;
}

// The radar

int CImageCaptureTq6::ProjectorTarvekSignal(std::uint32_t signal, std::uint32_t state, std::uint32_t lead) {
  using Radar = IcRadarState;
  Radar& radar = projector_.radar;
  sMetaData& frame = FrameRecord();
  const unsigned long long now = IcNowUs(), fired = radar.timerFiredUs;
  if (state <= Radar::kOn && signal == frame.tarvekSignal && state == frame.tarvekState) return 0;
  if (state == Radar::kWindowStart && frame.tarvekState == Radar::kOff) return kFailed;
  if (state == Radar::kWindowEnd && (frame.tarvekState == Radar::kOff || radar.openWindows == 0)) return kFailed;
  if (state == Radar::kOnAgain) state = Radar::kOn;

  frame.tarvekSignal = state == Radar::kOff ? Radar::kNoSignal : signal;
  if (state == Radar::kOff) {
    if (timers_.projector) timers_.projector->Stop();
    radar.openWindows = 0;
  } else if (state == Radar::kWindowStart) {
    if (radar.openWindows && LogsWarnings())
      FFW_WARNING("%d qorwin stop skipped {stop %llu rv %llu @ %llu}\n", frame_.count, fired,
                  IcPrintable(times_.frameStartUs), now);
    radar.openWindows = 1;
  } else if (state == Radar::kWindowEnd) {
    --radar.openWindows;
    if (now - fired > kMaxResponseUs && LogsWarnings())
      FFW_WARNING("%d Big delay while response win stop! {%llu %llu}\n", frame_.count, fired, now);
  } else if (state == Radar::kOn) {
    projector_.pulses.radarNotified = true;
  }

  if (projector_.Has(State::kTraceTables))
    CLogger::Print("ProjectorTarvekSignal %d %d %d @ %llu\n", signal, state, lead, now);
  frame.tarvekState = state;
  if (!projector_.Has(State::kRadarMessagesOff) && CMotionCaptureXWQ::instance)
    CMotionCaptureXWQ::instance->SendTolvinSignalToTarvek(signal, state, lead);
  return 0;
}

bool CImageCaptureTq6::UsesTimerWindow() const {
  const State& p = projector_;
  return p.Has(State::kTimerWindow) && (p.tarvekWindow & State::kWindowOff) == State::kWindowOff && timers_.projector &&
         p.computedTarvekWindow >= kMinTimerWindowUs;
}

int CImageCaptureTq6::ProjectorTimerStart(std::int64_t microseconds) {
  return timers_.projector->Start(Saturate<std::uint32_t>(microseconds * 1000), 1, ProjectorTimerISRCallBack, this);
}

void CImageCaptureTq6::RadarEmissionAnnounce() {
  IcRadarState& radar = projector_.radar;
  const std::uint32_t lead = projector_.frameTimeUs, signal = FrameRecord().tarvekSignal;
  if (radar.pendingSignal != IcRadarState::kNoSignal)
    ProjectorTarvekSignal(std::exchange(radar.pendingSignal, IcRadarState::kNoSignal), IcRadarState::kOn, lead);
  else if (signal == IcRadarState::kNoSignal)
    ProjectorTarvekSignal(1, IcRadarState::kOn, lead);
  else if (lead != radar.lastLeadUs || signal != radar.lastSignal)
    ProjectorTarvekSignal(signal, IcRadarState::kOnAgain, lead);
  radar.lastLeadUs = lead;
  radar.lastSignal = FrameRecord().tarvekSignal;
}

// The window lasts from now to the next pulse, less the radar's margin. A timer ends it.
void CImageCaptureTq6::ProjectorUpdateTarvekWindow() {
  State& p = projector_;
  if (UsesTimerWindow()) return ProjectorTimerWindowUpdate();
  if (p.Has(State::kRadarWindowOff)) return;
  if (devices_.strobe->ProjectorIsFiring(stream_.frameRate, nullptr, nullptr)) RadarEmissionAnnounce();

  const unsigned long long now = IcNowUs(), frameStart = times_.frameStartUs;
  const auto elapsed = static_cast<std::int64_t>(now - frameStart);
  const std::int64_t gap =
      std::int64_t{p.frameTimeUs} - ProjectorModeGet().pulseWidth - elapsed - (p.timerRunning ? kStartTimerUs : 0);
  if (gap < std::max(p.tarvekWindow, State::kWindowBiasUs)) return;
  const std::uint32_t window = p.computedTarvekWindow = static_cast<std::uint32_t>(gap - State::kWindowBiasUs);
  if (!timers_.projector || !record_) return;

  const std::uint32_t signal = record_->tarvekSignal == IcRadarState::kNoSignal ? 0 : record_->tarvekSignal;
  if (ProjectorTarvekSignal(signal, IcRadarState::kWindowStart, window) != 0) return;
  if (ProjectorTimerStart(window) != 0 && LogsWarnings())
    FFW_WARNING("%s qorwin overlapped: rv0 %llu %d {%d %d}, st %llu rv1 %llu\n", Name(),
                p.supervision.LastPulse().previousFrameStart, p.frameTimeUs, p.radar.timerOffsetUs, window,
                p.radar.timerStartUs, frameStart);
  p.radar.timerOffsetUs = static_cast<std::uint32_t>(elapsed);
  p.radar.timerStartUs = now;
}

// A test mode, in which the timer starts a measurement of the optics' capacitance at a fixed time in each frame.
void CImageCaptureTq6::ProjectorTimerWindowUpdate() {
  State& p = projector_;
  if (p.radar.openWindows) devices_.strobe->SpecialFn(kFnGulVash, kFnCapacitance, kCapacitanceCollect, 0);
  const unsigned long long elapsed = IcNowUs() - times_.frameStartUs;
  const std::int64_t rest = p.computedTarvekWindow - static_cast<std::int64_t>(elapsed);
  if (rest > kMinRestUs) {
    ProjectorTimerStart(rest);
  } else {
    CLogger::Print("Late GVZ req @ %u + %llu\n", p.computedTarvekWindow, elapsed);
    KS_signal(Trigger(IC_TRIGGER_PROJECTOR_TIMER));
  }
  ++p.radar.openWindows;
}

void CImageCaptureTq6::ProjectorTimerISRCallBack(std::uint64_t, void* filter) {
  auto& self = *static_cast<CImageCaptureTq6*>(filter);
  self.projector_.radar.timerFiredUs = IcNowUs();
  KS_ISRsignal(self.Trigger(IC_TRIGGER_PROJECTOR_TIMER));
}

void CImageCaptureTq6::OnProjectorTimer() {
  projector_.timerRunning = false;
  if (UsesTimerWindow()) {
    CLogger::Print("GVZCAP req @ %llu - %llu\n", IcNowUs(), IcPrintable(times_.frameStartUs));
    devices_.strobe->SpecialFn(kFnGulVash, kFnCapacitance, kCapacitanceStart, 0);
  } else {
    ProjectorTarvekSignal(FrameRecord().tarvekSignal, IcRadarState::kWindowEnd, 0);
  }
}
