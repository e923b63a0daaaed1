#pragma once

#include <cstdint>

#include "camfirm/bases/CaptureReplies.h"
#include "camfirm/bases/ProjectorMode.h"
#include "camfirm/bases/ProjectorRecords.h"

// The structured-light projector and its supervision.
struct IcProjectorState {
  enum eRunState : std::uint32_t { kStopped = 0, kRunning = 1, kStopRequested = 2, kPowerOffRequested = 4 };

  // Bits of `errorLatch`.
  static constexpr std::uint32_t kErrorHandled = 1u << 0;  // The interrupt stays masked until the projector is reset.
  static constexpr std::uint32_t kInterruptUnused = 1u << 1;

  static constexpr std::uint32_t kFilterErrorsEachFrame = 1u << 0;  // Of `controlBits`.
  static constexpr std::uint32_t kDepthSupervisionOff = 1u << 16;   // Of `debugFlags`.

  eRunState runState = kStopped;
  bool hold = false;  // Frame starts do not step the control table.
  bool timerRunning = false;
  bool hasMiscScript = false;
  std::uint32_t errorLatch = 0;
  std::uint32_t controlBits = 0;     // Property 0x5a1.
  std::uint32_t debugFlags = 0x400;  // Property 0x5a2.
  std::uint32_t frameTimeUs = 0;
  std::uint64_t interruptTimeUs = 0;

  // Auto-exposure's settings for the first frame.
  std::uint32_t initialStrobeType = 0;
  std::uint16_t initialExposureUs = 0;
  std::uint16_t initialFrameRate = 0;
  std::uint16_t initialGain = 0;

  // The radar.
  std::uint32_t pendingTarvekSignal = 0xff;  // 0xff: none.
  std::uint32_t lastTarvekSignal = 0xff;
  std::uint32_t lastTarvekState = 0;

  // The depth engine's verdict.
  std::uint8_t tooClose = 0;
  std::uint16_t depthMode = 0;
  std::uint32_t depthDetection = 0;
  std::uint64_t earliestHazardUs = ~std::uint64_t{0};

  ProjectorSpec spec;
  std::uint32_t minExposure = 0;  // Ticks of the pixel clock.
  std::uint32_t floodLevel = 0xff;
  std::uint32_t strobeTimeUs = 0;
  ProjectorMode exposureMode;   // As the last exposure update gave it.
  std::uint8_t interleave = 0;  // Dark frames before each entry of the sequence.
  std::uint32_t pattern[2] = {};
  std::uint32_t patternPhase = 0;
  std::uint32_t tarvekWindow = 2020;  // Microseconds; bits 28-30 switch the window off.
  std::uint32_t computedTarvekWindow = 0;

  // What the supervision has seen.
  struct Pulse {
    unsigned long long frameStart = 0;
    unsigned long long lightStart = 0;
    unsigned long long exposureStart = 0;
    std::uint32_t widthUs = 0;
  };
  std::uint32_t pulseCount = 0;
  Pulse lastPulse;
  std::uint32_t lastStatus = 0;
  sProjectorUsage::Counters usage;
};
