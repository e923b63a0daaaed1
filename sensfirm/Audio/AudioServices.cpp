#include "sensfirm/Vnx/app/Services.h"
#include "sensfirm/Vnx/service/VnxService.h"

// UNBUILT: what the two services do; the host finds them, but they make no sound and hear none

VnxService* Services::voiceTrigger() {
  static VnxService service;
  return &service;
}

VnxService* Services::audio() {
  static VnxService service;
  return &service;
}
