#pragma once

#include "camfirm/ffw64_rtxc/kernel/KernelIds.h"
#include "camfirm/filters/IC/Tof/CTofSequencer.h"
#include "camfirm/filters/IC/Tof/CTofVbdCtrlLoop.h"

class CISPTimer;

// What a capture filter has only while its sensor measures time of flight.
struct sTofChannel : ffwAllocated {
  static constexpr std::uint32_t kModuleMemoryBytes = 16384;  // The sensor's driver reads this far.

  sTofChannel(const CObject& owner, CTOFSensor& sensor, CStrobeDriver* laser, std::uint16_t layoutVersion)
      : sequencer(owner, sensor, laser, layoutVersion) {}
  ~sTofChannel() { _ffwFree(moduleMemory); }

  CTofSequencer sequencer;
  CTofVbdCtrlLoop loop;
  std::uint8_t* moduleMemory = nullptr;  // The sensor's driver refers to it.
  sTofCalData calibration;
  bool calibrated = false;

  // The timers are borrowed while the stream runs.
  CISPTimer* syncTimer = nullptr;
  CISPTimer* bankTimer = nullptr;
  SemaphoreId syncTrigger = 0;
  SemaphoreId bankTrigger = 0;
  std::uint32_t syncRate = 30;     // Frames per second.
  std::uint64_t lastSyncTime = 0;  // A time code.
  std::uint64_t startLatency = 0;  // Ticks that it took to start the timer.

  CTofSequencer::Compliance compliance = {};
  bool complianceStarts = false;
  bool oneShot = false;  // The laser goes off after one pulse train.

  std::uint8_t dnlPhase = 0;
  std::uint32_t dnlFrames = 0;
  bool dnlHolds = false;

  sCIspTofAgileClockingParams clocking = {};
  bool clockingPending = false;
};
