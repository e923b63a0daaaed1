#pragma once

#include "sensfirm/Vnx/imu/VorteAccelGyroCombo.h"
#include "sensfirm/Vnx/util/TypedRecordWriter.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_log.h"

// A sensor that is one half of an inertial chip. Without a chip it doesn't start.
template <typename Sensor, VorteAccelGyroCombo::Component kComponent, VorteAccelGyroCombo::Setting kRangeSetting>
class ComboSensor : public Sensor {
 public:
  void bind(VorteAccelGyroCombo* chip) { chip_ = chip; }

  VnxStatus start(RunLoop*) override {
    if (chip_) return VNX_ST_OK;
    Vnx_log_failure("ComboSensor", __LINE__, VNX_ST_NO_DEVICE);
    return VNX_ST_NO_DEVICE;
  }

  VnxStatus setEnabled(bool on) override { return chip_->setEnabled(kComponent, on); }
  VnxStatus setActive(bool on) override { return chip_->setActive(kComponent, on); }
  VnxStatus configure(std::uint32_t interval, std::uint32_t batch) override {
    return chip_->configure(kComponent, interval, batch);
  }
  VnxStatus readRegister(std::uint32_t address, void* buffer, std::uint32_t length) override {
    return chip_->readRegister(address, buffer, length);
  }
  VnxStatus writeRegister(std::uint32_t address, const void* data, std::uint32_t length) override {
    return chip_->writeRegister(address, data, length);
  }
  std::span<const std::uint8_t> registerList() const override { return chip_->registerList(); }
  std::int32_t ditherAmplitude(std::uint32_t level) override { return chip_->ditherAmplitude(kComponent, level); }
  VnxStatus readTestResult(void* out, std::uint32_t* length) override { return chip_->readPowerModes(out, length); }
  void dumpState(std::uint32_t kind, TypedRecordWriter& writer) override {
    if (kind == 0) chip_->dumpState(writer);
    Sensor::dumpState(kind, writer);
  }

  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) override {
    if (key == VorteAccelGyroCombo::kRateCalibration) return chip_->getProperty(key, out, length, extra);
    if (key == kRange) return getSetting(kRangeSetting, out, length);
    if (key == kRanges) return getSupported(kRangeSetting, out, length);
    return Sensor::getProperty(key, out, length, extra);
  }

  VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) override {
    if (const VnxStatus status = this->checkLocked(key)) return status;
    if (key == VorteAccelGyroCombo::kRateCalibration || key == VorteAccelGyroCombo::kClientTest)
      return chip_->setProperty(key, data, length, extra);
    if (key != kRange) return Sensor::setProperty(key, data, length, extra);
    std::uint32_t range = 0;
    return Vnx_read(data, length, &range) ? applyRange(range) : VNX_ST_BAD_ARGUMENT;
  }

 protected:
  VnxStatus applyRange(std::uint32_t range) override {
    const VnxStatus status = chip_->set(kRangeSetting, &range);
    if (status == VNX_ST_OK) this->startRange(range);
    return status;
  }

  VnxStatus getSetting(VorteAccelGyroCombo::Setting setting, void* out, std::uint32_t* length) {
    std::uint32_t value = 0;
    if (const VnxStatus status = chip_->get(setting, &value)) return status;
    return this->answer(out, length, value);
  }

  VnxStatus getSupported(VorteAccelGyroCombo::Setting setting, void* out, std::uint32_t* length) {
    return this->answerKeys(out, length, chip_->supported(setting));
  }

  VorteAccelGyroCombo* chip() const { return chip_; }

 private:
  enum Property : std::uint32_t { kRange = 6, kRanges = 54 };

  VorteAccelGyroCombo* chip_ = nullptr;
};
