#include "camfirm/drivers/SENSOR/SensorProbe.h"

#include "camfirm/drivers/I2C/CSMBusController.h"

CSensorProbe::CSensorProbe(const SensorFamily::Model& model, CSMBusController* bus, std::uint64_t channel)
    : model_(model), bus_(bus), channel_(channel), rails_(SensorFamily::ProbePowerOn(model, channel)) {}

bool CSensorProbe::IdentityRead(std::uint16_t reg, std::span<std::uint8_t> identity) const {
  if (bus_->ReadRegisters(model_.address, reg, identity.data(), identity.size()) == BUS_OK) return true;
  bus_->ErrorCountAdd(-1);
  PowerOff();
  return false;
}

CImageSensor* CSensorProbe::Finish(CImageSensor* driver) const {
  if (!driver) return nullptr;
  driver->AuxWordSet(channel_);
  driver->PowerRailUpdate(&rails_);
  return driver;
}
