/*
 * Forms the abstract base for drivers of ambient-light sensors. It overrides the service's entry
 * points itself and leaves interrupts, integration time, calibration, enabling, report interval,
 * gain and wake-up to pure virtual functions, which a concrete driver must supply. Register access
 * is virtual too but has a version here. Derived classes reach the sample stream and the log
 * directly, while names and residency are private behind setNames and updatePowerResidency.
 */
#pragma once

#include <cstdint>

#include "sensfirm/Vnx/bus/SampleStream.h"
#include "sensfirm/Vnx/service/VnxService.h"
#include "sensfirm/Vnx/util/PowerStateLog.h"
#include "sensfirm/XWQALSDrivers/ALSLog.h"
#include "sensfirm/kernel/MVK_lock.h"

struct VnxPacketHeader;

// What services of ambient-light sensors have in common: their bus, names, registers, and how long they are on.
class ALSXWQDriver : public VnxService {
 public:
  ALSXWQDriver();

  virtual VnxStatus readRegister(std::uint32_t address, void* buffer, std::uint32_t length);
  virtual VnxStatus writeRegister(std::uint32_t address, const void* data, std::uint32_t length);
  virtual void handleInterrupt() = 0;  // takes what the sensor has measured
  virtual std::uint32_t integrationTime() const = 0;
  virtual VnxStatus loadALSCalibrationData(const void* block, std::uint32_t length) = 0;
  virtual VnxStatus setSensorEnabled(bool on) = 0;
  virtual VnxStatus setALSReportInterval(std::uint32_t interval) = 0;
  virtual VnxStatus updateGain() = 0;
  virtual void alsWakeUpCallback() = 0;  // the device is about to be used

  VnxStatus init(RunLoop* runLoop) override;
  void ready(RunLoop* runLoop) override;
  VnxStatus getDescriptor(void* out, std::uint32_t capacity, std::uint32_t* length) override;
  bool matchUsage(std::uint32_t page, std::uint32_t usage) override;
  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) override;
  VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) override;
  VnxStatus processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength, void* out,
                           std::uint32_t* length) override;

 protected:
  void setNames(std::uint32_t chip, const char* module, const char* part, const char* revision);
  void updatePowerResidency(bool on);

  SampleStream device_;
  ALSLog log_;

 private:
  // Static, so there is no this: the object has to come in through self.
  static std::uint64_t reportResidency(void* self, std::uint32_t state, std::uint64_t* entries);
  static void wake(void* source, VnxServiceRow*, const VnxPacketHeader*, std::uint32_t, const void*, std::uint32_t,
                   std::uint32_t);
  void registerResidency();

  std::uint32_t chip_ = 0;
  // These are bare pointers, so the text they point to has to outlive the driver.
  const char* module_ = "";
  const char* part_ = "";  // this and the next one are for a debugger
  const char* revision_ = "";

  RunLoopEventSource wake_;
  MVK_lock residencyLock_;
  PowerStateLog::State residencyStates_[2] = {};
  // Has to stay below residencyStates_: members are built in the order of their declaration, and
  // this one is handed the array.
  PowerStateLog residency_{residencyStates_};
};
