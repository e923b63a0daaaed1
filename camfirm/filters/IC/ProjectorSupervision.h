#pragma once

#include <array>
#include <cstdint>

#include "camfirm/bases/ProjectorMode.h"
#include "camfirm/bases/ProjectorRecords.h"

class CStrobeDriver;

// What keeps the structured-light projector harmless to eyes. Three things must never happen:
//
// - The projector goes on firing at something that may be too close. The radar and the depth engine report such a
//   hazard, and Check counts the pulses meanwhile. At the driver's limit it puts the driver into its protection mode,
//   which throttles the pulses until the first frame without a hazard, or the stream's end.
// - Flood pulses follow each other too soon, or too many come in a row. FloodPulseCheck judges each by the limits of
//   the module before it fires. The caller disarms the emitter if there is a fault.
// - A check is off that nobody has switched off. Each has a bit in the debug flags. Only DebugFlagsSet writes them, for
//   the host's property and the debug tool, and Reset, which switches all checks on.
//
// A hazard lasts until its source takes it back. So a radar that cannot be read keeps its last verdict, and a hazard
// that outlasts a stream goes on counting in the next one.
//
// Besides, the driver disarms the emitter when its watchdog expires, when the host forces it off and when the chip
// reports a fault, and cuts its current when it overheats.
class ProjectorSupervision {
 public:
  enum eDebugFlag : std::uint32_t {
    kTraceConfiguration = 1u << 0,
    kTraceModes = 1u << 1,
    kTraceTables = 1u << 2,
    kRadarMessagesOff = 1u << 3,
    kTraceMetadata = 1u << 4,
    kTraceTemperatures = 1u << 5,
    kTraceSafety = 1u << 6,
    kTraceSafetyQuery = 1u << 7,
    kErrorRecovery = 1u << 8,
    kSetsErrorRecovery = 1u << 9,
    kFloodChecks = 1u << 10,
    kDepthSupervisionOff = 1u << 16,
    kRadarSupervisionOff = 1u << 17,
    kRadarWindowOff = 1u << 18,
    kHeldOn = 1u << 19,  // The settings are not latched in each frame.
    kTimerWindow = 1u << 28,
  };

  // Times are microseconds of the processor.
  struct Hazard {
    enum eProtection : std::uint8_t { kNormal = 0, kCounting = 1, kOff = 3 };
    static constexpr std::uint64_t kNever = ~std::uint64_t{0};
    static constexpr std::uint16_t kNoLimit = 0xffff;

    bool inPocket = false;      // The radar's verdict.
    std::uint8_t tooClose = 0;  // The depth engine's.
    std::uint16_t depthMode = 0;

    eProtection protection = kNormal;
    std::uint16_t pulses = 0;
    std::uint16_t dotLimit = kNoLimit;
    std::uint16_t floodLimit = kNoLimit;

    struct Times {
      std::uint64_t earliest = kNever;  // of the current episode
      std::uint64_t atFirstPulse = 0;   // `earliest` when counting began
      std::uint64_t lastDetected = 0;
      std::uint64_t lastOff = 0;
    } times;
    std::uint32_t depthFrames = 0;
    std::uint32_t radarFrames = 0;
    std::uint32_t offCount = 0;
  };

  static constexpr std::uint32_t kPulsesKept = 16;

  // Times are microseconds of the ISP's time code.
  struct Pulse {
    unsigned long long strobeTime = 0;  // The start of the frame less the pulse width.
    unsigned long long previousFrameStart = 0;
    std::uint32_t widthUs = 0;
    std::uint32_t leadUs = 0;
    std::uint32_t exposureUs = 0;  // What the sensor had been given for the next frame.
    std::uint16_t currents[ProjectorMode::kGroups] = {};
    std::uint16_t frame = 0;
    std::uint16_t pattern = PATTERN_NONE;
  };

  enum class eVerdict : std::uint8_t {
    Safe,         // There is no hazard.
    Dark,         // There is one, but the projector doesn't fire, or is protected.
    Counted,      // The projector still fires, within its limit.
    SwitchedOff,  // It has just reached the limit.
  };

  // Bits of FloodPulseCheck's answer.
  static constexpr std::uint8_t kTooSoon = 1u << 0;  // The chip would report an error of the duty cycle (DC).
  static constexpr std::uint8_t kTooMany = 1u << 1;  // The chip would report an error of the pulse count (PC).

  ProjectorSupervision() = default;
  ProjectorSupervision(const ProjectorSupervision&) = delete;
  ProjectorSupervision& operator=(const ProjectorSupervision&) = delete;

  // The life cycle. Reset is for a projector that comes or goes: no hazard, no limits, and all checks on.
  void Reset();
  void StreamBegin();                      // Forgets the pulses of the last stream.
  void StreamEnd(CStrobeDriver& emitter);  // Lifts the protection, and forgets when hazards were seen.

  // What may switch a check off: the whole word of IC_PROPERTY_PROJECTOR_DEBUG_FLAGS.
  void DebugFlagsSet(std::uint32_t flags) { debugFlags_ = flags; }
  std::uint32_t DebugFlags() const { return debugFlags_; }
  bool Has(eDebugFlag flag) const { return (debugFlags_ & flag) != 0; }

  // Takes what the module may emit, and with it the limits of flood, from its driver. Returns non-zero if it has none.
  int SpecRead(CStrobeDriver& emitter);
  const ProjectorSpec& Spec() const { return spec_; }

  // What the two sources say now. While a source's check is off, it reports no hazard. Without one, `detectedUs` is not
  // read.
  void RadarReport(bool inPocket, std::uint64_t detectedUs);
  void DepthReport(std::uint8_t tooClose, std::uint16_t mode, std::uint64_t detectedUs);
  const Hazard& HazardGet() const { return hazard_; }

  // To be called once in each frame, after the reports. `frameRate` is in 8.8 fixed point.
  eVerdict Check(CStrobeDriver& emitter, std::uint32_t frameRate);

  // Keeps the pulse of the frame that starts now.
  void PulseRecord(const Pulse& pulse);
  const Pulse& LastPulse(std::uint32_t age = 0) const {
    return history_[(next_ + history_.size() - 1 - age) % history_.size()];
  }
  std::uint32_t NextPulseIndex() const { return next_; }  // in the history, for the debug tool

  // Returns what is wrong with a flood pulse that would begin at `latchTime`; 0 lets it fire. One with a fault is
  // refused until the emitter is armed again.
  std::uint8_t FloodPulseCheck(unsigned long long latchTime);
  bool IsPulseRefused() const { return pulseRefused_; }
  void EmitterArmed() { pulseRefused_ = false; }  // To be called after each command to arm it.

 private:
  // Flood pulses in a row.
  struct FloodRun {
    std::uint8_t count = 0;
    unsigned long long start = 0;
    unsigned long long last = 0;
  };

  void FloodRunCount(const Pulse& pulse);

  std::uint32_t debugFlags_ = kFloodChecks;
  Hazard hazard_;
  ProjectorSpec spec_;
  std::array<Pulse, kPulsesKept> history_;
  std::uint32_t next_ = 0;
  FloodRun floodRun_;
  bool pulseRefused_ = false;
};
