#pragma once

#include <cstdint>

#include "camfirm/bases/FrameMessages.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"

class CISPTimer;
struct _clkblk;

// Every buffer reference that a capture filter holds.
struct IcBuffers {
  // Held from the arming of a frame to its end.
  CBufferRef raw;
  CBufferRef rawReference;  // The raw image once more, for the history of stills.
  CBufferRef splitPd;       // A view into the raw image.
  CBufferRef secondRaw;     // The highlight-recovery thumbnail.
  CBufferRef sideData;
  CBufferRef hostMetadata;
  CBufferRef auxiliaryA;  // Memory for the two statistics units.
  CBufferRef auxiliaryB;

  // Frame records. Arming a frame makes the output record the previous one, and takes a new one for the next frame.
  CBufferRef outputMetadata;
  CBufferRef previousMetadata;

  // The algorithms' latest results, held until newer ones come or the stream stops.
  CBufferRef lsc;
  CBufferRef previousLsc;  // The last one that was passed on.
  CBufferRef ltm;
  CBufferRef hrLtmSetting;
  CBufferRef sideBuffer;
  CBufferRef replayExtra;
};

// The frame loop of one stream.
struct IcFrameStream {
  // Bits of `errors`, which the host metadata reports for each frame.
  static constexpr std::uint16_t kMipiError = 1u << 0;
  static constexpr std::uint16_t kOvercurrent = 1u << 4;
  static constexpr std::uint16_t kProjectorInterrupt = 1u << 5;
  static constexpr std::uint16_t kProjectorGulVashError = 1u << 6;
  static constexpr std::uint16_t kProjectorDeviceError = 1u << 7;
  static constexpr std::uint16_t kProjectorThrottle = 1u << 8;
  static constexpr std::uint16_t kProjectorHazard = 1u << 12;  // It still fires, although something may be too close.
  static constexpr std::uint16_t kProjectorError = 1u << 13;
  static constexpr std::uint16_t kFloodDutyCycle = 1u << 14;
  static constexpr std::uint16_t kFloodPulseCount = 1u << 15;

  static constexpr std::uint32_t kStartupFrames = 3;

  std::int32_t count = -1;            // Frame starts since the start, from 0. The interrupt counts them.
  std::int32_t processedCount = -1;   // Those that the task has seen.
  std::int32_t number = 0;            // `count` at the last frame start that the task served.
  std::int32_t preparedAtCount = -1;  // `count` when the frame in flight was prepared.
  std::uint32_t newFrameCount = 0;    // Frames that were prepared.
  std::uint32_t startupCountdown = kStartupFrames;
  std::uint32_t recoveryCountdown = 0;
  std::uint32_t periodTicks = 0;
  bool sent = false;
  bool endSeen = false;
  bool forceStandby = false;  // For the frame that is being prepared.
  std::uint16_t errors = 0;
  std::uint16_t rawStride = 0;      // Bytes; 0 without a raw buffer.
  sFrameExtraInfo descriptor = {};  // Travels with the frame's buffers.
  std::uint32_t dropped = 0;

  bool lscPending = false;
  std::uint32_t lscCounter = 0;
  std::uint32_t ltmCounter = 0;
};

struct IcFrameState : IcFrameStream {
  float sensorTemperature = 25.0f;               // °C.
  float fovScale[4] = {2.0f, 0.5f, 2.0f, 0.5f};  // Between the cameras of a pair: a / 512, 1024 / a, and b likewise.
};

// Time codes of the last events. Interrupt handlers write most of them.
struct IcTimes {
  std::uint64_t hardwareFrameStart = 0;  // As the sensor interface latched it.
  std::uint64_t frameStart = 0;
  std::uint64_t frameStartUs = 0;
  std::uint64_t frameEnd = 0;
  std::uint64_t dmaDone = 0;
  std::uint64_t go = 0;  // The sensor interface was armed.
};

struct IcErrorCounters {
  std::uint32_t recoveries = 0;

  // A reset reports and clears these.
  std::uint32_t sif = 0;
  std::uint32_t motionPacket = 0;
  std::uint32_t lpdp = 0;
  std::uint32_t missedArm = 0;
  std::uint32_t projector = 0;
  std::uint32_t throttle = 0;
  static constexpr std::uint32_t kNewThrottle = 1u << 31;  // Marks a value that the host has not seen.

  bool reportSifErrors = false;  // IC_PROPERTY_REPORT_SIF_ERRORS
  std::uint32_t sifStatus = 0;   // Of the last error interrupt.

  enum eAxi : int { kReadFE, kReadBE, kWriteFE, kWriteFE2, kWriteBE, kGeneric, kGeneric2, kAxiWords };
  std::uint32_t axi[kAxiWords] = {};
};

// What the frame timer waits for.
enum class eFrameTimer {
  None,
  Frame,         // The sensor counts as silent if it has begun no frame by then.
  Stop,          // A step of a stop goes on without the frame or the lens that it waits for.
  PauseEnd,      // The sensor has finished its frame, and may start again.
  ReplayBuffer,  // The host may have lent a buffer for the next frame of a replay.
};

struct IcTimers {
  _clkblk* frameTimeout = nullptr;
  eFrameTimer framePurpose = eFrameTimer::None;
  _clkblk* flash = nullptr;

  // Borrowed from the system configurator, which has only four: any may be null.
  CISPTimer* focus = nullptr;
  CISPTimer* ois = nullptr;
  CISPTimer* aps = nullptr;
  CISPTimer* auxiliary = nullptr;  // Injects receiver errors.
  CISPTimer* projector = nullptr;
};

struct IcDebugState {
  // Bits of `flags`, each of which turns a trace on.
  static constexpr std::uint32_t kSideBand = 1u << 0;
  static constexpr std::uint32_t kSplitPd = 1u << 1;
  static constexpr std::uint32_t kTarvek = 1u << 3;
  static constexpr std::uint32_t kDepthSafety = 1u << 6;
  static constexpr std::uint32_t kPause = 1u << 31;

  bool Traces(std::uint32_t flag) const { return (flags & flag) != 0; }

  std::uint32_t flags = 0;
  bool crossTrigger = false;  // IC_PROPERTY_CROSS_TRIGGER: each frame start is signalled to the trace hardware.
};
