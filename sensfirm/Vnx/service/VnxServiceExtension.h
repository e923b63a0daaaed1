#pragma once

#include <cstdint>

#include "sensfirm/Vnx/service/Vnx_status.h"

class RunLoop;

// Adds properties and commands to any service. The first extension that answers anything but VNX_ST_UNSUPPORTED
// decides.
class VnxServiceExtension {
 public:
  virtual VnxStatus init(RunLoop*) { return VNX_ST_OK; }
  virtual VnxStatus processCommand(std::uint32_t /*code*/, const void* /*input*/, std::uint32_t /*inputLength*/,
                                   void* /*out*/, std::uint32_t* /*length*/) {
    return VNX_ST_UNSUPPORTED;
  }
  virtual VnxStatus getProperty(std::uint32_t /*key*/, void* /*out*/, std::uint32_t* /*length*/, void* /*extra*/) {
    return VNX_ST_UNSUPPORTED;
  }
  virtual VnxStatus setProperty(std::uint32_t /*key*/, const void* /*data*/, std::uint32_t /*length*/,
                                void* /*extra*/) {
    return VNX_ST_UNSUPPORTED;
  }
  virtual VnxStatus getPropertyByName(const char* /*name*/, void* /*out*/, std::uint32_t* /*length*/, void* /*extra*/) {
    return VNX_ST_UNSUPPORTED;
  }
  virtual VnxStatus setPropertyByName(const char* /*name*/, const void* /*data*/, std::uint32_t /*length*/,
                                      void* /*extra*/) {
    return VNX_ST_UNSUPPORTED;
  }

  VnxServiceExtension* next = nullptr;
};
