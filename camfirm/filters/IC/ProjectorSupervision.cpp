/*
 * Counts projector pulses while a hazard lasts, and judges flood pulses before they fire. The
 * radar and depth reports fill one shared hazard record, which Check then weighs against what the
 * driver says, so the reports must come before it in a frame. Separately, PulseRecord feeds a ring
 * of recent pulses and the current flood run, and FloodPulseCheck compares the next latch time
 * with both. The debug flags gate the reports as they arrive, and the flood checks.
 */
#include "camfirm/filters/IC/ProjectorSupervision.h"

#include <algorithm>

#include "camfirm/bases/CStrobeDriver.h"
#include "camfirm/bases/FloodPulses.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/IC/IcTime.h"

void ProjectorSupervision::Reset() {
  hazard_ = {};
  spec_ = {};
  // One bit is enough: the flood checks need theirs set, while depth and radar supervision run as
  // long as theirs are clear.
  debugFlags_ = kFloodChecks;
}

void ProjectorSupervision::StreamBegin() {
  history_ = {};
  next_ = 0;
  floodRun_ = {};
}

void ProjectorSupervision::StreamEnd(CStrobeDriver& emitter) {
  emitter.EnterProtectionMode(false, 0);
  hazard_.times = {};
}

int ProjectorSupervision::SpecRead(CStrobeDriver& emitter) { return emitter.GetProjectorSpec(&spec_); }

void ProjectorSupervision::RadarReport(bool inPocket, std::uint64_t detectedUs) {
  hazard_.inPocket = inPocket && !Has(kRadarSupervisionOff);
  if (hazard_.inPocket) hazard_.times.earliest = std::min(hazard_.times.earliest, detectedUs);
}

void ProjectorSupervision::DepthReport(std::uint8_t tooClose, std::uint16_t mode, std::uint64_t detectedUs) {
  hazard_.tooClose = Has(kDepthSupervisionOff) ? 0 : tooClose;
  if (!hazard_.tooClose) return;
  hazard_.depthMode = mode;
  hazard_.times.earliest = std::min(hazard_.times.earliest, detectedUs);
}

ProjectorSupervision::eVerdict ProjectorSupervision::Check(CStrobeDriver& emitter, std::uint32_t frameRate) {
  Hazard& h = hazard_;
  if (!h.tooClose && !h.inPocket) {
    if (h.pulses == 0) return eVerdict::Safe;
    if (h.protection == Hazard::kOff)
      CLogger::Log("Pulses resumed. Projector Back On. %llu\n", IcPrintable(IspMicrosecondsGet()));
    h.dotLimit = h.floodLimit = Hazard::kNoLimit;
    h.protection = Hazard::kNormal;
    h.pulses = 0;
    h.times.earliest = Hazard::kNever;
    emitter.EnterProtectionMode(false, 0);
    return eVerdict::Safe;
  }

  bool flood = h.tooClose && h.depthMode == PATTERN_FLOOD;
  ++(h.tooClose ? h.depthFrames : h.radarFrames);
  std::uint32_t allowed = 0;
  // Frames in protection or without firing return before the count, so `pulses` counts only frames
  // that fire under a hazard.
  if (emitter.IsInProtectionMode() || !emitter.ProjectorIsFiring(frameRate, &flood, &allowed)) return eVerdict::Dark;

  if (h.pulses == 0) h.times.atFirstPulse = h.times.earliest;
  // The driver got `flood` by address, so the limit is chosen only after that call.
  std::uint16_t& limit = flood ? h.floodLimit : h.dotLimit;
  limit = Saturate<std::uint16_t>(allowed);
  h.pulses = Saturate<std::uint16_t>(h.pulses + 1);
  if (Has(kTraceSafety))
    CLogger::Print("ProjSafetyChk: %d max(f %d r %d) @%llu\n", h.pulses, h.floodLimit, h.dotLimit, IcNowUs());
  h.protection = Hazard::kCounting;
  // The pulse that reaches the limit switches off: with a limit of 4, pulses 1 to 3 are Counted
  // and the fourth enters protection.
  if (h.pulses < limit) return eVerdict::Counted;

  emitter.EnterProtectionMode(true, frameRate);
  h.protection = Hazard::kOff;
  h.times.lastDetected = h.times.atFirstPulse;
  h.times.lastOff = IspMicrosecondsGet();
  ++h.offCount;
  CLogger::Log("Pulses exceed limit. Projector Off. {%d %d, %d %d}\n", h.pulses, limit, h.tooClose, h.inPocket);
  return eVerdict::SwitchedOff;
}

void ProjectorSupervision::PulseRecord(const Pulse& pulse) {
  history_[next_] = pulse;
  next_ = (next_ + 1) % history_.size();
  // A record without a pattern leaves the run alone; the gap it makes in the strobe times is what
  // can end the run.
  if (Has(kFloodChecks) && pulse.pattern != PATTERN_NONE) FloodRunCount(pulse);
}

// Also dots, dark frames and a pause of the stream end a run.
void ProjectorSupervision::FloodRunCount(const Pulse& pulse) {
  const bool flood = pulse.pattern == PATTERN_FLOOD;
  const bool hasRested = pulse.strobeTime - floodRun_.last >= kFloodRunLeadUs;
  if (!flood || hasRested || pulse.leadUs >= kFloodRunLeadUs) floodRun_ = {};
  if (!flood) return;
  if (floodRun_.count == 0) floodRun_.start = pulse.strobeTime;
  // Stops at 255, as a wrap to 0 would look like a new run.
  if (floodRun_.count < 0xff) ++floodRun_.count;
  floodRun_.last = pulse.strobeTime;
}

std::uint8_t ProjectorSupervision::FloodPulseCheck(unsigned long long latchTime) {
  if (!Has(kFloodChecks)) return 0;
  const ProjectorSpec::Limits& limits = spec_.flood;
  const Pulse& last = LastPulse();
  std::uint8_t faults = 0;
  // A gap equal to the minimum is still too short: with 1000, a pulse 1000 after the last one is a
  // fault and 1001 is not.
  if (last.pattern == PATTERN_FLOOD && latchTime - last.strobeTime <= limits.minInterval) {
    CLogger::Log("Potential DC error on flood: %llu - %llu vs %d\n", latchTime, last.strobeTime, limits.minInterval);
    faults |= kTooSoon;
  }
  const bool rests = latchTime - floodRun_.last >= kFloodRunLeadUs;
  if (floodRun_.count >= limits.pulses && !rests) {
    CLogger::Log("Potential flood PC error: {%llu %llu} {%d, %d}\n", floodRun_.start, latchTime, floodRun_.count,
                 limits.pulses);
    faults |= kTooMany;
  }
  if (faults) pulseRefused_ = true;
  return faults;
}
