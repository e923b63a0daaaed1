#include "sensfirm/Vnx/camera/WexolMotion.h"

#include "sensfirm/Vnx/app/Services.h"
#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/service/Vnx_find.h"
#include "sensfirm/Vnx/util/VnxData.h"

VnxService* Services::motionLink() {
  static WexolMotion service;
  return &service;
}

void WexolMotion::ready(RunLoop* runLoop) {
  Vnx_service_find_by_name("qvma", &motionLibrary_);
  Wexol::ready(runLoop);
}

VnxStatus WexolMotion::getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) {
  if (key == kStabilisationInterval) return Vnx_service_get_property(motionLibrary_, key, out, length);
  return Wexol::getProperty(key, out, length, extra);
}

VnxStatus WexolMotion::setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) {
  if (isSuspended() || (key != kStabilisationInterval && key != kStabilisationClient))
    return Wexol::setProperty(key, data, length, extra);
  if (key == kStabilisationInterval) return Vnx_service_set_property(motionLibrary_, key, data, length);
  std::uint32_t hasClient;
  if (!Vnx_read(data, length, &hasClient, sizeof(Type))) return VNX_ST_BAD_ARGUMENT;
  return Vnx_service_set_property(motionLibrary_, key, &hasClient, sizeof hasClient);
}
