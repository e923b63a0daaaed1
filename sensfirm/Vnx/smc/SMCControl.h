#pragma once

#include "sensfirm/Vnx/endpoint/Doorbell.h"
#include "sensfirm/Vnx/service/VnxService.h"

class InterruptSharedMemoryEndpoint;

// The service "smc-control": the host connects the system management controller to the service "smc" through it. The
// rings are either the firmware's, whose place the host reads, or in memory that it names.
class SMCControl : public VnxService {
 public:
  enum Property : std::uint32_t {
    kEnabled = 208,
    kPlace = 209,     // a LinkRecord
    kWritePin = 210,  // of the controller: the level, then which pin
  };

  VnxStatus start(RunLoop* runLoop) override;
  void ready(RunLoop* runLoop) override;
  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) override;
  VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) override;

 private:
  VnxStatus giveRings(void* out, std::uint32_t* length);
  VnxStatus connect(const void* data, std::uint32_t length);
  VnxStatus enable(const void* data, std::uint32_t length);

  InterruptSharedMemoryEndpoint* link_ = nullptr;
  RunLoop* runLoop_ = nullptr;
  Doorbell doorbell_{0x2'3e43'0000};
};
