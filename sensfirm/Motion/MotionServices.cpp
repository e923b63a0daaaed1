#include "sensfirm/Motion/QvmVnxService.h"
#include "sensfirm/Vnx/app/Services.h"

VnxService* Services::qvma() {
  static QvmVnxService service;
  return &service;
}

// UNBUILT: the results of these five services

VnxService* Services::gesture() {
  static VnxService service;
  return &service;
}

VnxService* Services::orientation() {
  static VnxService service;
  return &service;
}

VnxService* Services::deviceMotion() {
  static VnxService service;
  return &service;
}

VnxService* Services::deviceMotion6() {
  static VnxService service;
  return &service;
}

VnxService* Services::deviceMotion10() {
  static VnxService service;
  return &service;
}
