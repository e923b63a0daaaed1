// The accelerometer and the gyroscope are services of their own, and the chip that has both is a third one.

#include "sensfirm/Vnx/app/Services.h"
#include "sensfirm/Vnx/bus/SPISCMController.h"
#include "sensfirm/Vnx/imu/BMI262.h"
#include "sensfirm/Vnx/imu/ComboAccel.h"
#include "sensfirm/Vnx/imu/ComboGyro.h"
#include "sensfirm/Vnx/imu/FilteringAccelController.h"

namespace {

ComboAccel* accel() {
  static ComboAccel service;
  static FilteringAccelController controller(&service);
  return &service;
}

ComboGyro* gyro() {
  static ComboGyro service;
  static SensorController controller(&service);
  return &service;
}

}  // namespace

VnxService* Services::accelerometer() { return accel(); }

VnxService* Services::gyroscope() { return gyro(); }

VnxService* Services::imu() {
  static SPISCMController bus(&_mvk_scm_spi0);
  static BMI262 service(&bus, accel(), gyro());
  return &service;
}
