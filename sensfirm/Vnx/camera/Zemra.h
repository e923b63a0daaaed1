#pragma once

#include "sensfirm/Vnx/runloop/GpioRunLoopEventSource.h"
#include "sensfirm/Vnx/runloop/TimerRunLoopEventSource.h"
#include "sensfirm/Vnx/service/VnxService.h"

// The service "zemra": tells the host when the flood illuminator's connector has come off. That is never forgotten.
class Zemra : public VnxService {
 public:
  enum Property : std::uint32_t {
    kDetected = 208,
    kSimulate = 209,       // whether it is off
    kSimulateAfter = 210,  // seconds
  };

  explicit Zemra(std::uint16_t connector) : connector_(connector) {}  // as the host knows it

  VnxStatus start(RunLoop* runLoop) override;
  void announce(RunLoop* runLoop) override;
  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) override;
  VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) override;

 private:
  void check();  // actions of the sources
  void repeat();
  void simulateOff();

  void simulate(bool isOff);
  void report(bool isOff) const;

  std::uint16_t connector_;
  bool isDetected_ = false;
  bool isSimulated_ = false;
  std::uint64_t eventTime_ = 0;  // microseconds
  GpioRunLoopEventSource pin_;
  TimerRunLoopEventSource repeat_;
  TimerRunLoopEventSource simulation_;
};
