#pragma once

// The window to the start-up code, which lies in the host's memory. Hold the "DRAM" instance awake while it is in use.
class DRAMAccess {
 public:
  static void retain();
  static void release();

  // The long-term hold, which no watchdog limits.
  static void setReleased(bool released);
  static bool isHeld();
};
