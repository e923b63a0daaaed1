// Creates the services of the motion library, and the modules of its main one.

#include "sensfirm/Motion/Pelko/Vnx/QvmActivityEngine.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmAlarms.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmBufferSampler.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmCompassCalibration.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmElevation.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmForwarders.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmGyroBiasModules.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmOnBodyDetector.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmProviders.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmVnxDMProvider.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmVnxDMService.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmVnxGestureService.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmVnxOrientationService.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmVnxSensorFusionOIS.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmVnxService.h"
#include "sensfirm/Vnx/app/Services.h"

namespace {

template <typename Module>
Module* module() {
  static Module instance;
  return &instance;
}

}  // namespace

VnxService* Services::qvma() {
  // In this order they start, get the host's commands, and are served by their run loop.
  static QvmServiceModule* const modules[] = {
      module<QvmStepForwarder>(),      module<QvmVnxDMContainer>(),
      module<QvmOnBodyDetector>(),     module<QvmVnxSensorFusionOISWithGravity>(),
      module<QvmActivityEngine>(),     module<QvmAlarms>(),
      module<QvmBufferSampler>(),      module<QvmFastGyroProvider>(),
      module<QvmElevation>(),          module<QvmGyroProvider>(),
      module<QvmPressureProvider>(),   module<QvmCourseForwarder>(),
      module<QvmCompassCalibration>(), module<QvmGyroBiasModelModule>(),
      module<QvmActivityForwarder>(),  module<QvmCompassProvider>(),
      module<QvmGyroBiasFitModule>(),  module<QvmGyroBiasReporter>(),
  };
  static QvmVnxService service(modules, *module<QvmAlarms>());
  return &service;
}

VnxService* Services::gesture() {
  static QvmVnxGestureService service;
  return &service;
}

VnxService* Services::orientation() {
  static QvmVnxOrientationService service;
  return &service;
}

VnxService* Services::deviceMotion() {
  static QvmVnxDMService service(QvmVnxDMService::kWithCompass);
  return &service;
}

VnxService* Services::deviceMotion6() {
  static QvmVnxDMService service(QvmVnxDMService::kWithoutCompass);
  return &service;
}

VnxService* Services::deviceMotion10() {
  static QvmVnxDMService service(QvmVnxDMService::kWithCompassAndCourse);
  return &service;
}
