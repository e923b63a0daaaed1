#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "camfirm/bases/CaptureReplies.h"
#include "camfirm/bases/ProjectorMode.h"
#include "camfirm/bases/ProjectorRecords.h"
#include "camfirm/filters/IC/ProjectorSequence.h"

// What limits the pulses while something may be too close to the projector. Times are microseconds of the processor.
struct IcProjectorHazard {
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

// The pulses of the current stream. Times are microseconds of the ISP's time code.
struct IcProjectorPulses {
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

  // Pulses of one kind in a row.
  struct Run {
    void Extend(unsigned long long time) {
      if (count == 0) start = time;
      if (count < 0xff) ++count;
      last = time;
    }

    std::uint8_t count = 0;
    unsigned long long start = 0;
    unsigned long long last = 0;
  };

  const Pulse& Last(std::uint32_t age = 0) const { return history[(next + history.size() - 1 - age) % history.size()]; }

  std::array<Pulse, 16> history;
  std::uint32_t next = 0;
  Run floodRun;
  Run dotRun;
  sProjectorUsage::Counters usage;
  unsigned long long idleSince = 0;  // 0 while the projector fires.
  unsigned long long firstStrobeTime = 0;
  unsigned long long frameStart = 0;
  unsigned long long latchTime = 0;       // When the next pulse begins.
  unsigned long long programmedTime = 0;  // When the control table last gave one.
  bool dumpPending = false;
  bool refusalDumped = false;
  bool radarNotified = false;  // The radar's processor is awake, and can read the module's second sensor.
};

// What the radar has been told of the projector's pulses. It measures in the windows between them.
struct IcRadarState {
  enum eState : std::uint32_t { kOff = 0, kOn = 1, kWindowEnd = 2, kWindowStart = 3, kOnAgain = 0xfe };
  static constexpr std::uint32_t kNoSignal = 0xff;

  bool started = false;
  std::uint32_t pendingSignal = kNoSignal;
  std::uint32_t lastSignal = kNoSignal;
  std::uint32_t lastLeadUs = 0;
  std::uint16_t openWindows = 0;
  std::uint32_t timerOffsetUs = 0;  // From the start of the frame to that of the timer.
  unsigned long long timerStartUs = 0;
  volatile unsigned long long timerFiredUs = 0;
};

// The structured-light projector and its supervision.
//
// Each pulse is latched at the start of the frame before it. So without frames nothing fires, and what a command has to
// end at a frame start can wait for the next one. Every state ends, whether frames come or not:
//
// State                          | Ends with
// -------------------------------|--------------------------------------------------------------------------------------
// runState: kStopped             | ProjectorStart, with the next stream
// kRunning                       | kStopRequested, when the stream is to stop; without frames, ProjectorStop at its end
// kPowerOffRequested             | the next frame start, being switched on again, or the stream's end
// kStopRequested                 | the next frame start, or the stream's end
// sequenceActive                 | being switched off, an empty sequence, or the stream's end
// an illuminator from exposure   | exposure's next one or its end, a sequence that is switched off or emptied, or the
//                                | stream's end
// pulseRefused                   | the next illuminator from exposure, a new sequence, or an entry of it without flood
// pulsePaused                    | the first frame start after the pause. The frame that it had left dark is not sent.
// protection: kCounting, kOff    | the first frame without a hazard, or the stream's end
// overcurrentFrames              | 60 frames, or rarer errors
//
// Besides, the driver disarms the emitter when its watchdog expires, when the host forces it off and when the chip
// reports a fault, and cuts its current when it overheats.
struct IcProjectorState {
  enum eRunState : std::uint32_t { kStopped = 0, kRunning = 1, kStopRequested = 2, kPowerOffRequested = 4 };

  // Bits of `errorLatch`.
  static constexpr std::uint32_t kErrorHandled = 1u << 0;  // The interrupt stays masked until the projector is reset.
  static constexpr std::uint32_t kInterruptUnused = 1u << 1;

  static constexpr std::uint32_t kFilterErrorsEachFrame = 1u << 0;  // Of `controlBits`.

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

  static constexpr std::uint32_t kWindowBiasUs = 1020;  // What the radar needs of a window for itself.
  static constexpr std::uint32_t kDefaultWindowUs = 2020;
  static constexpr std::uint32_t kWindowOff = 7u << 28;  // Of `tarvekWindow`.
  static constexpr std::uint32_t kNoStatus = 0xffffffff;
  static constexpr std::uint32_t kReadInterrupts = 0xffffffff;  // As the code for the error filter.

  bool Has(eDebugFlag flag) const { return (debugFlags & flag) != 0; }

  eRunState runState = kStopped;
  bool hold = false;  // Frame starts do not step the control table.
  bool timerRunning = false;
  std::uint32_t errorLatch = 0;
  std::uint32_t controlBits = 0;            // Property 0x5a1.
  std::uint32_t debugFlags = kFloodChecks;  // Property 0x5a2.
  std::uint32_t frameTimeUs = 0;
  std::uint64_t interruptTimeUs = 0;

  // Auto-exposure's settings for the first frame.
  std::uint32_t initialStrobeType = 0;
  std::uint16_t initialExposureUs = 0;
  std::uint16_t initialFrameRate = 0;
  std::uint16_t initialGain = 0;

  ProjectorSpec spec;
  std::uint32_t minExposure = 0;       // Ticks of the pixel clock.
  std::uint32_t sensorExposureUs = 0;  // As last written.
  std::uint32_t floodLevel = 0xff;
  std::uint32_t strobeTimeUs = 0;
  ProjectorMode exposureMode;  // As the last exposure update gave it.

  // The host's sequence. The filter's lock guards every change of a table.
  std::unique_ptr<ic::ProjectorSequence> sequence;  // Null without a projector.
  std::uint8_t interleave = 0;                      // Dark frames before each entry of the sequence.
  bool sequenceActive = false;
  bool reportsMode = false;  // The next frame's record has to say what the emitter does, though no table runs.
  ic::ProjectorTable table;
  ic::ProjectorTable script;  // Loaded, and not yet in use.
  IRProjectorControl live;    // The entry of the current frame.

  struct MiscScript {
    std::unique_ptr<ic::MiscScriptStep[]> steps;
    std::uint32_t count = 0;
    std::uint32_t position = 0;
    std::uint16_t pendingFrameRate = 0;
    std::uint16_t pendingGain = 0;
  } misc;

  // The supervision.
  IcProjectorHazard hazard;
  IcProjectorPulses pulses;
  IcRadarState radar;
  std::uint32_t tarvekWindow = kDefaultWindowUs;  // The shortest that is announced.
  std::uint32_t computedTarvekWindow = 0;
  bool pulseRefused = false;  // It has disarmed the emitter, until ProjectorRearm.
  bool pulsePaused = false;   // The next frame stays dark, and goes to nobody.
  bool checksStatus = false;  // The flood module's status was read when the projector came on.
  std::uint32_t lastStatus = kNoStatus;
  std::uint32_t errorWords[2] = {};  // Since the last frame.
  std::uint32_t overcurrentErrors = 0;
  std::uint32_t overcurrentFrames = 0;  // 0 while none are tracked.
};
