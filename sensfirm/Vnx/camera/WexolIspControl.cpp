#include "sensfirm/Vnx/camera/WexolIspControl.h"

#include "sensfirm/Vnx/app/Services.h"
#include "sensfirm/Vnx/camera/Tolvin.h"
#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/service/Vnx_find.h"

VnxService* Services::cameraControlLink() {
  static WexolIspControl service;
  return &service;
}

VnxStatus WexolIspControl::start(RunLoop* runLoop) {
  ownRunLoop_ = Tolvin::runLoop() ? Tolvin::runLoop() : runLoop;
  return Wexol::start(runLoop);
}

void WexolIspControl::ready(RunLoop*) {
  Vnx_service_find_by_name("i2c", &buses_);
  Wexol::ready(ownRunLoop_);
}

VnxStatus WexolIspControl::processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength, void* out,
                                          std::uint32_t* length) {
  if (code == kPing || code == kReadPing || code == kEcho)
    return Wexol::processCommand(code, input, inputLength, out, length);
  if (!buses_) return VNX_ST_NO_DEVICE;
  return Vnx_service_command(buses_, code, input, inputLength, out, length);
}
