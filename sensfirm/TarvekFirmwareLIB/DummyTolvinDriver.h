#pragma once

#include <cstdint>

#include "sensfirm/TarvekFirmwareLIB/TarvekTolvinCoexManager.h"
#include "sensfirm/Vnx/service/Vnx_status.h"

// Plays the face module's part, for tests without one.
class DummyTolvinDriver {
 public:
  struct Request {
    std::uint8_t enable;
    std::uint8_t sessionType;
    std::uint8_t rate;  // Hz
    std::uint8_t duty;  // percent of the time that windows are open
  };

  explicit DummyTolvinDriver(TarvekTolvinCoexManager& manager);

  VnxStatus control(const Request& request);

 private:
  using Time = TarvekTolvinCoexManager::Time;

  void cycle();

  TarvekTolvinCoexManager& manager_;
  TimerRunLoopEventSource timer_;
  MVK_lock lock_;
  Time opened_ = 0;
  Time period_ = 0;
  Time duration_ = 0;
  bool isOpen_ = false;
  bool isEnabled_ = false;
};
