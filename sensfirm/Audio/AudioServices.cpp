#include "sensfirm/Vnx/app/Services.h"
#include "sensfirm/Vnx/service/VnxService.h"

// Both are there for the host to find, but make no sound and hear none yet.

VnxService* Services::voiceTrigger() {
  static VnxService service;
  return &service;
}

VnxService* Services::audio() {
  static VnxService service;
  return &service;
}
