#pragma once

#include <cstdint>

#include "sensfirm/Vnx/runloop/TimerRunLoopEventSource.h"
#include "sensfirm/Vnx/util/ScopedLock.h"

struct VnxPacketHeader;
struct VnxServiceRow;

// The face module's light disturbs the radar. While it has a session, it opens windows for the radar's scans. Its
// messages come on any thread, the radar asks on its own.
class TarvekTolvinCoexManager {
 public:
  using Time = unsigned long long;  // microseconds

  struct [[gnu::packed]] Snapshot {
    std::uint8_t isSessionOn;
    std::uint8_t sessionType;
    std::uint8_t isWindowOpen;
    std::uint64_t sessionStart;
    std::uint64_t sessionEnd;
    std::uint64_t windowOpened;
    std::uint64_t windowClosed;
  };
  static_assert(sizeof(Snapshot) == 35);

  // The trigger makes the radar scan.
  explicit TarvekTolvinCoexManager(TimerRunLoopEventSource& trigger) : trigger_(trigger) {}

  // A VnxDataCallback whose context is the manager.
  static void onPacket(void* self, VnxServiceRow* row, const VnxPacketHeader* header, std::uint32_t headerLength,
                       const void* data, std::uint32_t length, std::uint32_t flags);
  void session(bool on, std::uint8_t type, Time time, Time period);
  void window(bool open, Time time, Time duration);

  bool isSessionOn();
  void schedule(Time scanPeriod, Time scanDuration);  // the next scan, if another one fits into the window
  bool accepts(Time scanStart, Time scanEnd);         // and counts the scan; false: the face module disturbed it
  Snapshot snapshot();

 private:
  struct Session {
    bool isOn = false;
    std::uint8_t type = 0;
    Time start = 0;
    Time end = 0;
    Time period = 0;
  };
  struct Window {
    bool isOpen = false;
    Time opened = 0;
    Time closed = 0;
    Time ends = 0;
  };
  struct Scans {
    Time period = 0;
    Time start = 0;  // of the counting
    std::uint32_t count = 0;
  };

  bool mayScanNow(Time now) const;
  void plan(Time now);
  void fire();

  TimerRunLoopEventSource& trigger_;
  MVK_lock lock_;
  Session session_;
  Window window_;
  Scans scans_;
  Time scanDuration_ = 0;
};
