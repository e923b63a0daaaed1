#pragma once

#include "sensfirm/Vnx/runloop/TimerRunLoopEventSource.h"
#include "sensfirm/Vnx/service/VnxService.h"

// The service "VnxApp": the host's handle on the firmware as a whole. It reaches other services by id or name, holds
// power, and provokes what is to be tested.
class PelkoApp final : public VnxService {
 public:
  static inline void (*hook)(const void* request, std::uint32_t length) = nullptr;  // gets command 42

  VnxStatus start(RunLoop* runLoop) override;
  void ready(RunLoop* runLoop) override;
  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) override;
  VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) override;
  VnxStatus processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength, void* out,
                           std::uint32_t* length) override;
  void dispatchCommand(MVK_argument input, MVK_argument inputLength, MVK_argument out, MVK_argument outLength,
                       VnxRequest* request, void* extra) override;

 private:
  static constexpr char kSource[] = "PelkoApp";
  static VnxStatus fail(int line, VnxStatus status);

  VnxStatus getServiceRecords(void* out, std::uint32_t* length) const;
  VnxStatus setServiceRecords(const void* data, std::uint32_t length) const;
  VnxStatus setOfService(const void* data, std::uint32_t length) const;
  VnxStatus setStayAwake(std::uint32_t mode);
  VnxStatus requestPower(const void* data, std::uint32_t length);

  VnxStatus control(std::uint32_t code, const void* input, std::uint32_t length);
  VnxStatus holdMemory(const void* input, std::uint32_t length);
  VnxStatus setFlags(const void* input, std::uint32_t length);
  VnxStatus loadService(const void* input, std::uint32_t length);
  VnxStatus forward(const void* input, std::uint32_t inputLength, void* out, std::uint32_t* length) const;

  void wakeHost();
  void stop();
  void burden();
  void beginMemoryHold();
  void endMemoryHold();
  static void limitMemoryHold(void* self);

  TimerRunLoopEventSource wake_;
  TimerRunLoopEventSource panic_;
  TimerRunLoopEventSource load_;  // belongs to the run loop of `loaded_`
  TimerRunLoopEventSource memoryHold_;
  TimerRunLoopEventSource memoryRelease_;

  RunLoop* runLoop_ = nullptr;
  VnxServiceRow* haptics_ = nullptr;  // may be missing

  VnxServiceRow* loaded_ = nullptr;
  std::uint32_t loadTime_ = 0;  // microseconds
  bool loadMasksInterrupts_ = false;

  bool staysAwake_ = false;
  std::uint32_t powerRequests_ = 0;
  std::uint32_t memoryHoldSeconds_ = 0;
  std::uint32_t flags_ = 0;
};
