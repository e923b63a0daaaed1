#pragma once

#include <cstdint>
#include <memory>

#include "camfirm/bases/CaptureReplies.h"
#include "camfirm/bases/ProjectorMode.h"
#include "camfirm/bases/ProjectorRecords.h"
#include "camfirm/filters/IC/ProjectorSequence.h"
#include "camfirm/filters/IC/ProjectorSupervision.h"

// The timing of the pulses in the current stream, in microseconds of the ISP's time code.
struct IcProjectorPulses {
  sProjectorUsage::Counters usage;
  unsigned long long idleSince = 0;  // 0 while the projector fires.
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

// The structured-light projector. ProjectorSupervision keeps it harmless to eyes.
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
// supervision: a refused pulse   | the next illuminator from exposure, a new sequence, or an entry of it without flood
// pulsePaused                    | the first frame start after the pause. The frame that it had left dark is not sent.
// supervision: protection        | the first frame without a hazard, or the stream's end
// overcurrentFrames              | 60 frames, or rarer errors
struct IcProjectorState {
  enum eRunState : std::uint32_t { kStopped = 0, kRunning = 1, kStopRequested = 2, kPowerOffRequested = 4 };

  // Bits of `errorLatch`.
  static constexpr std::uint32_t kErrorHandled = 1u << 0;  // The interrupt stays masked until the projector is reset.
  static constexpr std::uint32_t kInterruptUnused = 1u << 1;

  static constexpr std::uint32_t kFilterErrorsEachFrame = 1u << 0;  // Of `controlBits`.

  using eDebugFlag = ProjectorSupervision::eDebugFlag;
  using enum ProjectorSupervision::eDebugFlag;

  static constexpr std::uint32_t kWindowBiasUs = 1020;  // What the radar needs of a window for itself.
  static constexpr std::uint32_t kDefaultWindowUs = 2020;
  static constexpr std::uint32_t kWindowOff = 7u << 28;  // Of `tarvekWindow`.
  static constexpr std::uint32_t kNoStatus = 0xffffffff;
  static constexpr std::uint32_t kReadInterrupts = 0xffffffff;  // As the code for the error filter.

  bool Has(eDebugFlag flag) const { return supervision.Has(flag); }
  // A sequence that is switched off keeps its table, but neither light nor exposure.
  bool RunsSequence() const { return sequenceActive && table; }

  eRunState runState = kStopped;
  bool hold = false;  // Frame starts do not step the control table.
  bool timerRunning = false;
  std::uint32_t errorLatch = 0;
  std::uint32_t controlBits = 0;  // IC_PROPERTY_PROJECTOR_CONTROL
  std::uint32_t frameTimeUs = 0;
  std::uint64_t interruptTimeUs = 0;

  // Auto-exposure's settings for the first frame.
  std::uint32_t initialStrobeType = 0;
  std::uint16_t initialExposureUs = 0;
  std::uint16_t initialFrameRate = 0;
  std::uint16_t initialGain = 0;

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

  ProjectorSupervision supervision;
  IcProjectorPulses pulses;
  IcRadarState radar;
  std::uint32_t tarvekWindow = kDefaultWindowUs;  // The shortest that is announced.
  std::uint32_t computedTarvekWindow = 0;
  bool pulsePaused = false;   // The next frame stays dark, and goes to nobody.
  bool checksStatus = false;  // The flood module's status was read when the projector came on.
  std::uint32_t lastStatus = kNoStatus;
  std::uint32_t errorWords[2] = {};  // Since the last frame.
  std::uint32_t overcurrentErrors = 0;
  std::uint32_t overcurrentFrames = 0;  // 0 while none are tracked.
};
