// The structured-light projector. At the start of each frame the filter gives the driver the mode of the next pulse,
// and the sensor the exposure of the pulse after that. The modes come from a table, which is built from the host's
// sequence or from its script.

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <utility>

#include "camfirm/bases/CStrobeDriver.h"
#include "camfirm/common/framework/CRPCClient.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/ffw64_rtxc/board/SharedWindow.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/ffw64_rtxc/ffw/CWired.h"
#include "camfirm/filters/IC/CImageCaptureTq6.h"
#include "camfirm/filters/IC/IcTime.h"
#include "camfirm/filters/MotionCapture/CMotionCaptureXWQ.h"

namespace {

using State = IcProjectorState;
using Sequence = ic::ProjectorSequence;

constexpr char kLogSource[] = "filters/IC/CImageCaptureTq6Projector";

constexpr std::uint32_t kFullLevel = 0xff;
constexpr std::uint32_t kGoodStatus = 0x15;  // Of the flood module.
constexpr int kPowerOnTries = 100;
constexpr int kTriesPerCommand = 16;
constexpr std::uint32_t kTracedSlots = 16;
constexpr std::uint32_t kTemperatureErrorShift = 9;  // From the driver's fault flags to the frame's error word.
constexpr std::uint32_t kRoundingUs = 2;             // Of an exposure in ticks.
constexpr std::uint32_t kNotifyNtc = 8;
constexpr std::uint32_t kNotifyPukko = 9;

// The states through which the chip has passed while it came on.
class StateLog {
 public:
  void Add(std::uint8_t state) {
    if (count_ < kEntries) entries_[count_++] = {state, static_cast<std::uint32_t>(IcNowUs())};
  }

  // Prints each entry once. The pauses let the host drain the log.
  void PrintNew() {
    for (; printed_ < count_; ++printed_) {
      CLogger::Print("   %02x @ %u\n", entries_[printed_].state, entries_[printed_].microseconds);
      if (printed_ % 8 == 7) KS_delay(0, 8);
    }
  }

 private:
  static constexpr std::uint32_t kEntries = 104;
  struct {
    std::uint8_t state;
    std::uint32_t microseconds;
  } entries_[kEntries];
  std::uint32_t count_ = 0;
  std::uint32_t printed_ = 0;
};

// Completes a trace line with the first four groups.
#define GROUPS_FORMAT "{%d %d, %d}, {%d, %d, %d}, {%d, %d, %d}, {%d, %d, %d}\n"
#define GROUP_FIELDS(mode, i) (mode).groups[i].current, (mode).groups[i].delay, (mode).groups[i].pulseWidth
#define GROUPS_FIELDS(mode) GROUP_FIELDS(mode, 0), GROUP_FIELDS(mode, 1), GROUP_FIELDS(mode, 2), GROUP_FIELDS(mode, 3)

bool HasOnlyDots(const ProjectorMode& mode) {
  return mode.HasMainCurrent() && mode.groups[ProjectorMode::FLOOD].current == 0;
}

void SequenceTrace(const char* name, const Sequence& sequence) {
  CLogger::Print("%s: Projector Modes:\n", name);
  for (std::uint32_t i = 0; i <= Sequence::kModes; ++i) {
    const IRProjectorControl& entry = i < Sequence::kModes ? sequence.modes[i] : sequence.dark;
    CLogger::Print("    #%02d:  %x, %d, " GROUPS_FORMAT, i, entry.mode.widthMarker, entry.exposureUs,
                   GROUPS_FIELDS(entry.mode));
  }
  char pattern[kTracedSlots * sizeof " 65535.65535,"] = "";
  for (const Sequence::Slot& slot : std::span(sequence.slots, kTracedSlots)) {
    const std::size_t used = std::strlen(pattern);
    std::snprintf(pattern + used, sizeof pattern - used, " %d.%d,", slot.mode, slot.repeat);
  }
  CLogger::Print("\n    Pattern: [%s]\n\n", pattern);
}

std::uint32_t StrobeTypeOf(std::uint16_t pattern) {
  constexpr std::uint32_t kTypes[] = {0,           STROBE_SPARSE, STROBE_DENSE, STROBE_SPARSE_LOW, STROBE_DENSE_LOW,
                                      STROBE_DENSE};
  return pattern == PATTERN_FLOOD ? STROBE_FLOOD : pattern < std::size(kTypes) ? kTypes[pattern] : 0;
}

void TemperaturesReport(const sProjectorTemperature& from, sCIspMetaDataSharedProjector& to) {
  const auto fixed = [](float celsius) {
    return FloatToFixed<sCIspMetaDataSharedProjector::kTemperatureBits>(celsius);
  };
  to.ntcIdle = fixed(from.ntc.idle);
  to.ntcActive = fixed(from.ntc.active);
  to.ntcStandby = fixed(from.ntc.standby);
  to.dieIdle = fixed(from.die.idle);
  to.dieActive = fixed(from.die.active);
  to.dieStandby = fixed(from.die.standby);
  to.pukko = fixed(from.pukko);
}

}  // namespace

// Life cycle

void CImageCaptureTq6::ProjectorReset() {
  State& p = projector_;
  p.sequence.reset();
  p.table = {};
  p.script = {};
  p.misc = {};
  p.live = {};
  p.supervision.Reset();
  p.sequenceActive = p.checksStatus = false;
  p.interleave = 0;
  p.runState = State::kStopped;
  p.errorLatch &= ~State::kErrorHandled;
  p.errorWords[0] = p.errorWords[1] = p.overcurrentErrors = p.overcurrentFrames = 0;
  errors_.projector = errors_.throttle = 0;
  p.tarvekWindow = State::kDefaultWindowUs;
  p.lastStatus = State::kNoStatus;
}

void CImageCaptureTq6::ProjectorInit() {
  CStrobeDriver& strobe = *devices_.strobe;
  projector_.supervision.SpecRead(strobe);
  FrameRecord().tarvekSignal = IcRadarState::kNoSignal;

  struct Defaults : ffwAllocated {
    ProjectorMode modes[Sequence::kModes];
  };
  const std::unique_ptr<Defaults> defaults(new Defaults);
  projector_.sequence.reset(defaults ? new Sequence : nullptr);
  if (!projector_.sequence) return;
  const int count = strobe.GetProjectorDefaultLUT(defaults->modes, Sequence::kModes);
  for (int i = 0; i < count; ++i) ProjectorLUTUpdate(&defaults->modes[i], i, defaults->modes[i].pulseWidth);

  IRProjectorControl& dark = projector_.sequence->dark;
  dark.mode = defaults->modes[0];
  dark.mode.widthMarker = ProjectorMode::kExplicitWidth;
  dark.mode.pulseWidth = dark.exposureUs = strobe.GetPrimaryPulseWidth(&dark.mode);
  projector_.live = dark;
}

void CImageCaptureTq6::ProjectorRelease() {
  IspTimerRelease(timers_.projector);
  ProjectorReset();
}

bool CImageCaptureTq6::RadarSupervises() const {
  return !projector_.Has(State::kRadarSupervisionOff) && CMotionCaptureXWQ::instance;
}

void CImageCaptureTq6::ProjectorStart() {
  State& p = projector_;
  p.checksStatus = false;
  if (!HasProjector()) return;
  CStrobeDriver& strobe = *devices_.strobe;
  if (!timers_.projector) {
    timers_.projector = CSystemConfigurator::instance->ISPTimerGet();
    CLogger::Log("Projector timer: %p (%zu %f %llu)\n", static_cast<void*>(timers_.projector), IspMicrosecondsGet(),
                 IspSecondsGet(), IcNowUs());
  }

  FrameRecord().tarvekSignal = p.radar.lastSignal = p.radar.pendingSignal = IcRadarState::kNoSignal;
  p.radar.lastLeadUs = 0;
  p.table.Rewind();
  p.reportsMode = p.pulsePaused = false;
  p.pulses = {};
  p.supervision.StreamBegin();
  if (p.Has(State::kTraceConfiguration)) CLogger::Print("ProjectorStart - @ %llu uS\n", IcNowUs());

  strobe.Reset();
  p.errorLatch &= ~State::kErrorHandled;
  if (p.Has(State::kSetsErrorRecovery)) strobe.SetErrorRecovery(p.Has(State::kErrorRecovery));
  sProjectorTemperature temperatures;
  temperatures.readPukko = CMotionCaptureXWQ::instance && !p.Has(State::kRadarMessagesOff);
  strobe.ProjectorTemperatureReadGet(&temperatures);

  const bool unpowered = p.sequenceActive && !strobe.TorchOnGet();
  if (!unpowered) ProjectorFirstModeApply();
  ProjectorDeviceControl(true, EMISSION_ARM);
  if (!unpowered) p.minExposure = ExposureTicks(p.supervision.Spec().minExposure);

  if (RadarSupervises()) {
    p.radar.started = true;
    CMotionCaptureXWQ::instance->SendTolvinCmdToXWQ(TOLVIN_CMD_REPORT_SUBSCRIBE);
    if (p.sequenceActive && p.table) ProjectorTarvekSignal(1, IcRadarState::kOn, p.frameTimeUs);
  }
  p.runState = State::kRunning;
  strobe.StrobePulseCountGet(true);
}

void CImageCaptureTq6::ProjectorFirstModeApply() {
  sAEMetaData& ae = FrameRecord().ae;
  projector_.sensorExposureUs = ae.exposureTime;
  if (!projector_.sequenceActive || !projector_.table) {
    if (projector_.Has(State::kTraceConfiguration))
      CLogger::Print(" %s ProjectorStart: s %x f %x e %d g %x\n", Name(), projector_.initialStrobeType,
                     projector_.initialFrameRate, projector_.initialExposureUs, projector_.initialGain);
    devices_.strobe->ProjectorModeControl(STROBE_NONE, 0, kFullLevel, ProjectorExposureUs(), &ae.projector);
    return;
  }
  const IRProjectorControl& entry = projector_.table.Current();
  ae.projector = entry.mode;
  devices_.strobe->ProjectorModeControl(&ae.projector);
  if (!ProjectorExposureSet(entry.exposureUs) && LogsErrors()) FFW_ERROR("ProjectorStart ExposureTimeUpdate FAILed.\n");
}

std::uint32_t CImageCaptureTq6::ProjectorExposureUs() {
  return initial_.exposureUs == IcInitialSettings::kUnset ? FrameRecord().ae.exposureTime : initial_.exposureUs;
}

bool CImageCaptureTq6::ProjectorExposureSet(std::uint32_t microseconds) {
  if (devices_.sensor->ExposureTimeUpdate(microseconds) != 0) return false;
  initial_.exposureUs = projector_.sensorExposureUs = microseconds;
  return true;
}

bool CImageCaptureTq6::ProjectorDecidesExposure() const {
  return HasProjector() && projector_.RunsSequence() && initial_.exposureUs != IcInitialSettings::kUnset;
}

// While no sequence ran, exposure control has written the sensor.
void CImageCaptureTq6::ProjectorExposureForget() {
  if (projector_.runState != State::kStopped) initial_.exposureUs = IcInitialSettings::kUnset;
}

void CImageCaptureTq6::ProjectorStop() {
  State& p = projector_;
  if (!HasProjector() || p.runState == State::kStopped) return;
  {
    const CResourceLock lock(lock_);
    ProjectorErrorFilter(State::kReadInterrupts);
    p.supervision.StreamEnd(*devices_.strobe);
    ProjectorDeviceControl(false, EMISSION_OFF);
    p.table = {};
    p.sequenceActive = false;
    p.live.flags = 0;
  }
  if ((std::exchange(p.radar.started, false) || RadarSupervises()) && CMotionCaptureXWQ::instance) {
    const std::uint32_t signal = FrameRecord().tarvekSignal;
    if (signal != IcRadarState::kNoSignal) ProjectorTarvekSignal(signal, IcRadarState::kOff, 0);
    CMotionCaptureXWQ::instance->SendTolvinCmdToXWQ(TOLVIN_CMD_REPORT_UNSUBSCRIBE);
  }
  p.runState = State::kStopped;
  IspTimerRelease(timers_.projector);
}

// The stream goes on, and with it the supervision: exposure may light the next frame, and the host give a new sequence.
// Without a table, an illuminator that is lit is exposure's.
void CImageCaptureTq6::ProjectorSequenceStop() {
  State& p = projector_;
  if (!HasProjector() || p.runState == State::kStopped || !p.table) return;
  ProjectorDeviceControl(false, EMISSION_LOAD);
  p.reportsMode = true;
  p.table = {};
  p.sequenceActive = false;
  p.live.flags = 0;
  if (const std::uint32_t signal = FrameRecord().tarvekSignal; signal != IcRadarState::kNoSignal)
    ProjectorTarvekSignal(signal, IcRadarState::kOff, 0);
}

// A projector that was not allowed when its stream began is still disarmed.
void CImageCaptureTq6::ProjectorAllow() {
  CStrobeDriver& strobe = *devices_.strobe;
  const bool wasAllowed = strobe.PermissionGet() == CStrobeDriver::ON_ALLOWED;
  strobe.AllowOn();
  const bool runs = projector_.runState == State::kRunning || projector_.runState == State::kPowerOffRequested;
  if (wasAllowed || !runs || strobe.PermissionGet() != CStrobeDriver::ON_ALLOWED) return;
  ProjectorDeviceControl(true, EMISSION_ARM);
  projector_.reportsMode = true;  // Exposure may have taken frames for lit before.
}

void CImageCaptureTq6::ProjectorRearm() {
  if (projector_.supervision.IsPulseRefused()) ProjectorDeviceControl(true, EMISSION_REARM);
}

void CImageCaptureTq6::ProjectorPowerOn() {
  const CResourceLock lock(lock_);
  ProjectorAllow();
  ProjectorRearm();
  if (projector_.runState == State::kPowerOffRequested) projector_.runState = State::kRunning;
  projector_.reportsMode = true;  // Exposure may have taken frames for lit since the projector was switched off.
  if (!projector_.table) ProjectorBuildCtrlTbl();
  if (!projector_.sequenceActive) ProjectorExposureForget();
  projector_.sequenceActive = true;
}

// A projector that runs finishes its pulse first. One that does not must not come on with the next stream.
void CImageCaptureTq6::ProjectorPowerOff() {
  const CResourceLock lock(lock_);
  if (projector_.runState == State::kRunning)
    projector_.runState = State::kPowerOffRequested;
  else if (projector_.runState != State::kPowerOffRequested)
    projector_.sequenceActive = false;
  projector_.live.flags = 0;
  ManualLightForget();
}

// The driver

void CImageCaptureTq6::ProjectorDeviceControl(bool on, std::uint32_t command) {
  State& p = projector_;
  CStrobeDriver& strobe = *devices_.strobe;
  if (!on) {
    if (std::exchange(p.checksStatus, false)) {
      p.lastStatus = strobe.GetProjectorStatus(COMPONENT_FLOOD, false);
      if (p.lastStatus != kGoodStatus && LogsErrors()) FFW_ERROR("%d INVALID GVZ status %x\n", command, p.lastStatus);
    }
    strobe.Standby(command != EMISSION_OFF);
    const sMetaData& frame = FrameRecord();
    if (!p.Has(State::kRadarSupervisionOff) && frame.tarvekState > IcRadarState::kOn) {
      ProjectorTarvekSignal(frame.tarvekSignal, IcRadarState::kOff, 0);
      p.radar.lastSignal = p.radar.pendingSignal = IcRadarState::kNoSignal;
    }
    return;
  }

  strobe.LEDTorchControl(command);
  if (command == EMISSION_ARM || command == EMISSION_REARM) p.supervision.EmitterArmed();
  if (command == EMISSION_ARM) return ProjectorPowerOnWait();
  const bool stopped = p.runState == State::kStopped || p.runState == State::kStopRequested;
  const ProjectorMode* mode = strobe.GetCurrentMode();
  if (!stopped || command > EMISSION_REARM || !mode || !mode->HasMainCurrent()) return;
  CLogger::Print("trying to config projector in OFF state!\n");
  ProjectorModePrint("ProjectorDeviceControl", *mode);
}

void CImageCaptureTq6::ProjectorModePrint(const char* label, const ProjectorMode& mode) {
  const ProjectorMode::Group* g = mode.groups;
  CLogger::Print("%s: expo %d {%d, %d, %d, %d, %d} - @ %llu uS\n", label, mode.pulseWidth, g[0].current, g[1].current,
                 g[2].current, g[3].current, g[4].current, IcNowUs());
}

void CImageCaptureTq6::ProjectorPowerOnWait() {
  CStrobeDriver& strobe = *devices_.strobe;
  const unsigned long long start = IcNowUs();
  StateLog log;
  std::uint8_t value = 0;
  const auto stateRead = [&](bool dump) {
    const std::uint32_t state = strobe.ProjectorState(dump, &value);
    log.Add(value);
    return state;
  };

  std::uint32_t state = PROJECTOR_STATE_OFF;
  for (int tries = 1; tries <= kPowerOnTries; ++tries) {
    KS_delay(0, 1);
    state = stateRead(false);
    if (state == PROJECTOR_STATE_ON) {
      const std::uint32_t status = strobe.GetProjectorStatus(COMPONENT_FLOOD, false);
      if (status != kGoodStatus && LogsErrors()) FFW_ERROR("enable INVALID GVZ status %x\n", status);
      projector_.checksStatus = true;
      return;
    }
    if (state != PROJECTOR_STATE_STARTING && state != PROJECTOR_STATE_ACTIVE) {
      if (LogsErrors()) FFW_ERROR("INVALID ProjectorState %x\n", state);
      stateRead(true);
      KS_delay(0, 1);
      stateRead(true);
      log.PrintNew();
    }
    if (tries % kTriesPerCommand == 0) strobe.LEDTorchControl(EMISSION_ARM);
  }

  if (LogsErrors())
    FFW_ERROR("Projector state invalid! %x. (%d %d) (%llu - %llu\n", value, state, kPowerOnTries, IcNowUs(), start);
  if (strobe.PermissionGet() != CStrobeDriver::ON_ALLOWED) {
    CLogger::Print("Projector on not allowed!\n");
    return;
  }
  stateRead(true);
  log.PrintNew();
  ProjectorError errors;
  strobe.GetProjectorErrors(&errors);
  unsigned long long words[2];
  std::memcpy(words, &errors, sizeof words);
  if (LogsErrors()) FFW_ERROR("Projector error: 0x%016llx 0x%016llx\n", words[0], words[1]);
  ProjectorErrorFilter(State::kReadInterrupts);
}

// Tables

void CImageCaptureTq6::ProjectorLUTUpdate(const ProjectorMode* request, std::uint32_t index, std::uint32_t parameter) {
  if (!projector_.sequence) return;
  if (index >= Sequence::kModes) {
    if (LogsErrors()) FFW_ERROR("%s: Invalid projector mode index %d\n", Name(), index);
    return;
  }
  projector_.supervision.SpecRead(*devices_.strobe);
  const CResourceLock lock(lock_);
  ProjectorMode mode = *request;
  const bool hasGroups = !(mode.widthMarker & ProjectorMode::kKeepsGroups);
  if (hasGroups && !Sequence::PlaceholdersResolve(mode, projector_.supervision.Spec()) && LogsErrors())
    FFW_ERROR("Vastrel max current unavailable. Set as ZERO.\n");
  projector_.sequence->Update(index, mode, devices_.strobe->GetPrimaryPulseWidth(&mode),
                              static_cast<std::uint16_t>(parameter));
  if (const IRProjectorControl& entry = projector_.sequence->modes[index]; projector_.Has(State::kTraceModes))
    CLogger::Print("%s - [%d]:  %d, " GROUPS_FORMAT, __func__, index, entry.exposureUs, GROUPS_FIELDS(entry.mode));
}

void CImageCaptureTq6::ProjectorSequenceEnd(std::uint32_t slot) {
  const CResourceLock lock(lock_);
  if (projector_.sequence) projector_.sequence->slots[slot] = {};
}

void CImageCaptureTq6::ProjectorSeqCreate(bool activate) {
  const CResourceLock lock(lock_);
  ProjectorBuildCtrlTbl();
  if (activate && projector_.table) projector_.sequenceActive = true;
}

void CImageCaptureTq6::ProjectorCtrlTblRebuild() {
  const CResourceLock lock(lock_);
  if (projector_.table) ProjectorBuildCtrlTbl();
}

void CImageCaptureTq6::ProjectorBuildCtrlTbl() {
  State& p = projector_;
  if (!p.sequence) return;
  if (p.sequence->FrameCount(p.interleave) == 0) {
    if (p.runState != State::kStopRequested) ProjectorSequenceStop();
    p.table = {};
    return;
  }
  if (p.Has(State::kTraceTables)) SequenceTrace(Name(), *p.sequence);
  ProjectorCtrlUpdate(p.sequence->Build(p.interleave));
}

// The old table's next entry still runs, since a sequence that is on has already given the sensor its exposure. Without
// an old table the sensor has exposure control's settings, and a dark frame gives a longer one time to shrink.
void CImageCaptureTq6::ProjectorCtrlUpdate(ic::ProjectorTable table) {
  if (!table) {
    if (LogsErrors()) FFW_ERROR("%s: projector table is empty or too long; the current one stays.\n", Name());
    return;
  }
  if (projector_.table) {
    table.StartWith(projector_.table.Current());
  } else if (frame_.count >= 0) {
    ProjectorExposureForget();
    if (table.Current().exposureUs < std::max(FrameRecord().ae.exposureTime, projector_.sensorExposureUs)) {
      IRProjectorControl lead = table.Current();
      for (ProjectorMode::Group& group : lead.mode.groups) group.current = 0;
      table.StartWith(lead);
    }
  }
  projector_.table = std::move(table);
  ProjectorRearm();

  if (!projector_.Has(State::kTraceTables)) return;
  int number = 0;
  for (const IRProjectorControl& entry : projector_.table.Entries())
    CLogger::Print("%s - %d:  %x, %d, " GROUPS_FORMAT, __func__, number++, entry.mode.widthMarker, entry.exposureUs,
                   GROUPS_FIELDS(entry.mode));
}

// Each frame

void CImageCaptureTq6::ProjectorControl() {
  State& p = projector_;
  {
    const CResourceLock lock(lock_);
    if (p.overcurrentFrames) ++p.overcurrentFrames;
    ProjectorSafetyCheck();
    if (p.controlBits & State::kFilterErrorsEachFrame) ProjectorErrorFilter(State::kReadInterrupts);
    if (p.table) ProjectorTableStep();
  }

  sProjectorTemperature temperatures;
  temperatures.readPukko = !p.Has(State::kRadarMessagesOff) && CMotionCaptureXWQ::instance &&
                           (std::exchange(p.pulses.radarNotified, false) || p.table);
  devices_.strobe->ProjectorTemperatureReadGet(&temperatures);
  frame_.errors |= (temperatures.faults & 7) << kTemperatureErrorShift;
  FrameRecord().projectorTemperature = temperatures.ntc.active;
}

// The pulse lasts as long as the exposure, so an entry that allows less than the sensor has does not fire. The emitter
// would then repeat its latest pulse, unless it is given a dark one.
void CImageCaptureTq6::ProjectorTableStep() {
  State& p = projector_;
  const std::uint32_t frames = p.live.frameCounter;
  p.live = p.table.Current();
  p.live.frameCounter = frames + 1;
  p.live.flags &= ~IRProjectorControl::kFired;
  ProjectorMode& mode = FrameRecord().ae.projector = p.live.mode;

  if (const std::uint32_t exposure = ProjectorExposureUs(); p.sequenceActive && p.live.exposureUs >= exposure) {
    mode.widthMarker = ProjectorMode::kExplicitWidth;
    mode.pulseWidth = exposure;
    devices_.strobe->ProjectorModeControl(&mode);
    if (mode.groups[ProjectorMode::FLOOD].current == 0) ProjectorRearm();
    ProjectorDeviceControl(true, EMISSION_LOAD);
    p.pulses.programmedTime = IcNowUs();
    // The driver may have refused.
    if (ProjectorModeGet().HasMainCurrent()) p.live.flags |= IRProjectorControl::kFired;
  } else if (p.sequenceActive) {
    devices_.strobe->ProjectorModeControl(STROBE_NONE, 0, kFullLevel, exposure, &mode);
    ProjectorDeviceControl(true, EMISSION_LOAD);
  }

  p.table.Advance();
  if (!p.sequenceActive) return;  // Exposure control has the sensor.

  // Exposure control measures no frames with dots. What it has written before them must not stay in the sensor.
  const IRProjectorControl& next = p.table.Current();
  const bool isAmongDots = HasOnlyDots(ProjectorModeGet()) && HasOnlyDots(next.mode);
  const std::uint32_t current = isAmongDots ? p.sensorExposureUs : initial_.exposureUs;
  if (next.exposureUs && next.exposureUs != current && !ProjectorExposureSet(next.exposureUs))
    CLogger::Print("ProjectorControl ExposureTimeUpdate FAILed.\n");
}

// Host metadata

void CImageCaptureTq6::ProjectorMetaUpdate(bool modeRecord) {
  if (!HasProjector() || IsReplaying()) return;
  auto* section = HostMetaDataOf(buffers_.hostMetadata).Get<sCIspMetaDataSharedProjector>();
  if (!section) return;
  if (modeRecord) return ProjectorModeReport(*section);

  section->throttle = errors_.throttle & IcErrorCounters::kNewThrottle ? errors_.throttle : 0;
  errors_.throttle &= ~IcErrorCounters::kNewThrottle;
  for (int i = 0; i < 2; ++i) section->errors[i] = std::exchange(projector_.errorWords[i], 0);
  if ((section->throttle || section->errors[0] || section->errors[1]) && projector_.Has(State::kTraceMetadata))
    CLogger::Print("ProjectorError Meta: %x %08x%08x\n", section->throttle, section->errors[0], section->errors[1]);
}

void CImageCaptureTq6::ProjectorModeReport(sCIspMetaDataSharedProjector& out) {
  using Section = sCIspMetaDataSharedProjector;
  const State& p = projector_;
  CStrobeDriver& strobe = *devices_.strobe;
  sAEMetaData& ae = FrameRecord().ae;
  const ProjectorMode mode = ProjectorModeGet();

  out = {};
  out.version = Section::kVersion;
  strobe.IsPDECompatible(&mode, nullptr, &out.pattern, &out.auxiliary);
  FrameRecord().projectorProbeMode = out.auxiliary;
  const bool isRefused = p.supervision.IsPulseRefused();
  if (std::exchange(projector_.reportsMode, false) || isRefused || p.table) {
    FrameRecord().projectorMode = out.pattern;
    FrameRecord().projectorActive = out.pattern != PATTERN_NONE && out.pattern != PATTERN_FLOOD;
    // The frame has the exposure that the sensor was given last. If it is lit, its pulse tells the time.
    const std::uint32_t sensorUs = p.supervision.LastPulse().exposureUs;
    const std::uint32_t exposureUs = mode.HasMainCurrent() && mode.pulseWidth != 0 ? mode.pulseWidth : sensorUs;
    if (exposureUs != 0) ae.exposureTime = exposureUs;
    if (sensorUs != 0 && AbsoluteDifference(ExposureMicroseconds(ae.exposure), sensorUs) > kRoundingUs)
      ae.exposure = ExposureTicks(sensorUs);
    // Exposure takes all light that the host has set by hand for flood, and measures it.
    const bool isByHand = ae.strobe.type == STROBE_FLOOD && mode.HasMainCurrent() && !isRefused && !p.RunsSequence();
    if (!isByHand) ae.strobe.type = StrobeTypeOf(out.pattern);
  }
  // Exposure may ask for light that the host doesn't allow.
  out.fired = (p.sequenceActive && (p.live.flags & IRProjectorControl::kFired)) ||
              (ae.strobe.type != 0 && mode.HasMainCurrent());
  out.kind = out.pattern == PATTERN_NONE    ? Section::kNone
             : out.pattern == PATTERN_FLOOD ? Section::kFlood
                                            : Section::kDots;
  if (out.fired && p.live.repeat) out.index = static_cast<std::uint16_t>(p.live.index);
  out.inserted = (p.live.flags & IRProjectorControl::kInserted) != 0;
  out.pulseWidth = mode.pulseWidth;
  for (std::uint32_t i = 0; i < 3; ++i) out.mainCurrents[i] = mode.groups[i].current;
  for (std::uint32_t i = 0; i < 2; ++i) out.auxCurrents[i] = mode.groups[ProjectorMode::IOUT3 + i].current;

  sProjectorTemperature t;
  t.useLastReading = 1;
  strobe.ProjectorTemperatureReadGet(&t);
  TemperaturesReport(t, out);
  const auto biased = [](std::int32_t value) { return static_cast<std::uint32_t>(value) ^ 0x8000'0000; };
  if (t.faults & sProjectorTemperature::kNtcFault) ProjectorErrorNotify(kNotifyNtc, biased(out.ntcActive));
  if (t.faults & sProjectorTemperature::kPukkoFault) ProjectorErrorNotify(kNotifyPukko, biased(out.pukko));

  if (p.Has(State::kTraceTemperatures))
    CLogger::Print("ProjectorTemp: %d - {%0.3f, %0.3f, %0.3f}, {%0.3f, %0.3f, %0.3f}, %0.1f, %0.1f @%llu\n",
                   frame_.count, t.ntc.standby, t.ntc.idle, t.ntc.active, t.die.standby, t.die.idle, t.die.active,
                   t.pukko, FrameRecord().projectorTemperature, IcNowUs());
  if (p.Has(State::kTraceMetadata))
    CLogger::Print("ProjectorCntl Meta(%d): %d - %d, %d, %d, {%d, %d, %d, %d, %d}, %x, %d\n", frame_.count, out.fired,
                   out.kind, out.index, out.pulseWidth, out.mainCurrents[0], out.mainCurrents[1], out.mainCurrents[2],
                   out.auxCurrents[0], out.auxCurrents[1], out.pattern, out.auxiliary);
}

ProjectorMode CImageCaptureTq6::ProjectorModeGet() const {
  const ProjectorMode* mode = devices_.strobe->GetCurrentMode();
  return mode ? *mode : ProjectorMode{};
}

void CImageCaptureTq6::ProjectorErrorNotify(std::uint32_t code, std::uint32_t value) const {
  if (CRPCClient::instance) CRPCClient::instance->ErrorNotification(code, value, static_cast<std::uint32_t>(channel_));
}

// Scripts

int CImageCaptureTq6::CmdProjectorScriptSet(std::uint32_t address, std::uint32_t length) {
  constexpr int kInvalidParameters = -5;
  if (length == 0 || address == 0 || !InSharedWindow(address, length)) {
    CLogger::Print("%s ERROR: ch %lu, script parameters invalid %x %u\n", Name(), channel_, address, length);
    return kInvalidParameters;
  }
  const std::unique_ptr<char, decltype(&_ffwFree)> text(static_cast<char*>(_ffwCalloc(std::size_t{length} + 2, 1)),
                                                        _ffwFree);
  if (!text) {
    CLogger::Print("%s ERROR: cannot allocate memory.\n", Name());
    return kFailed;
  }
  {
    const auto* hostText = reinterpret_cast<const void*>(std::uintptr_t{address});
    const CWired wired(hostText, length);
    std::memcpy(text.get(), hostText, length);
  }
  ProjectorScriptLoad(text.get());
  return 0;
}

void CImageCaptureTq6::ProjectorScriptLoad(const char* text) {
  State& p = projector_;
  const CResourceLock lock(lock_);
  if (p.script || p.misc.count)
    CLogger::Print("%s ERROR: Script of ch %lu not cleared yet, will dump anyway.\n", Name(), channel_);
  p.script = {};
  p.misc = {};
  if (ic::IsMiscScript(text)) {
    CLogger::Print("%s misc script.\n", Name());
    p.misc.steps.reset(new ic::MiscScriptStep[ic::ScriptLineCount(text)]);
    if (p.misc.steps) p.misc.count = ic::MiscScriptParse(text, p.misc.steps.get());
  } else if (HasProjector()) {
    p.script = ic::ProjectorScriptParse(text, *devices_.strobe);
  }

  if (!p.Has(State::kTraceTables)) return;
  CLogger::Print("%s: %d proj params loaded.\n", Name(), static_cast<int>(p.misc.count + p.script.Entries().size()));
  for (const ic::MiscScriptStep& step : std::span(p.misc.steps.get(), p.misc.count))
    CLogger::Print("#%d: %x, %x, %x, %x, %x, %x\n", step.number, step.frameRate, step.gain, step.values[0],
                   step.values[1], step.values[2], step.values[3]);
  int number = 0;
  for (const IRProjectorControl& entry : p.script.Entries()) {
    const ProjectorMode::Group* g = entry.mode.groups;
    CLogger::Print("#%d: %x, %d, %d, %d, %d, %d\n", number++, entry.mode.widthMarker, g[0].current, g[1].current,
                   g[2].current, g[0].delay, g[0].pulseWidth);
  }
}

void CImageCaptureTq6::ProjectorScriptEnable() {
  const CResourceLock lock(lock_);
  if (HasProjector()) ProjectorCtrlUpdate(std::exchange(projector_.script, {}));
}

// A gain shows in the frame after the one in which it is written. So does a frame rate, if the sensor delays its
// timing.
void CImageCaptureTq6::TestMiscUpdate(bool start) {
  State::MiscScript& misc = projector_.misc;
  if (!misc.count || !devices_.sensor) return;
  if (start) {
    if (misc.steps[0].frameRate) misc.pendingFrameRate = misc.steps[0].frameRate;
    if (misc.steps[0].gain) misc.pendingGain = misc.steps[0].gain;
    misc.position = 0;
    return;
  }

  CImageSensor& sensor = *devices_.sensor;
  sMetaData& frame = FrameRecord();
  if (misc.pendingGain) frame.ae.analogGain = misc.pendingGain;
  if (const std::uint16_t gain = misc.steps[misc.position].gain) {
    sensor.AnalogGainUpdate(gain);
    misc.pendingGain = gain;
  }
  const bool rateFollows = sensor.ExposureUpdateDelayGet() != 0;
  if (rateFollows && misc.pendingFrameRate) stream_.frameRate = misc.pendingFrameRate;
  frame.frameRate = static_cast<std::uint16_t>(stream_.frameRate);
  frame.ae.vFrameSize = sensor.TotalVGet();

  misc.position = (misc.position + 1) % misc.count;
  if (const std::uint16_t rate = misc.steps[misc.position].frameRate) {
    misc.pendingFrameRate = sensor.FrameRateSet(std::min(rate, SensorMode().maxFrameRate));
    if (!rateFollows) stream_.frameRate = misc.pendingFrameRate;
  }
  if (projector_.Has(State::kTraceConfiguration))
    CLogger::Print("TestMiscUpdate[%d] %x {%x %x} @%llu uS\n", misc.position, frame.frameRate, misc.pendingFrameRate,
                   misc.pendingGain, IcNowUs());
}
