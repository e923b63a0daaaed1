// The wiring of the sensor processor's board: its pins, its buses, and the sequences for the two amplifiers.

#include "sensfirm/Vnx/board/TargetConfig.h"
#include "sensfirm/Vnx/bus/QuarnSMBDevice.h"
#include "sensfirm/kernel/drivers/MVK_pmgr.h"

namespace {

constexpr std::uint8_t kNone = TargetConfig::kUnset;
constexpr TargetConfig::Settings kPins{31,    28, kNone, 7,     8,     kNone, 47,   26,
                                       kNone, 15, kNone, kNone, kNone, kNone, kNone};

// An audio amplifier; it has no pin that tells of data.
class Amplifier {
 public:
  Amplifier(SCMController* controller, std::uint16_t address, std::uint16_t sequence)
      : device_(controller, {&sequence_, 1}, {.registerWidth = 4}) {
    sequence_.init(address, sequence, nullptr, 0, &device_);
  }
  QuarnSMBDevice* device() { return &device_; }

 private:
  QuarnSMBSequence sequence_;
  QuarnSMBDevice device_;
};

class XWQTargetConfig final : public TargetConfig {
 public:
  XWQTargetConfig()
      : TargetConfig(kPins, {Bus{kSequencerBus, &_mvk_scm_i2cm0}, Bus{kSequencerBus, &_mvk_scm_i2cm1}, Bus{}}) {}

  VnxStatus routing(std::uint32_t item, Route* route) const override {
    static constexpr Route kRoutes[] = {{6, 2}, {3, 0}, {kNone, 7}};
    *route = itemValid(item) ? kRoutes[item] : Route{};
    return itemValid(item) ? VNX_ST_OK : VNX_ST_UNSUPPORTED;
  }

  bool itemValid(std::uint32_t item) const override { return item <= kI2CService; }

  I2CController* itemController(std::uint32_t item) const override {
    return item > kI2CService ? busController(kSecondSensorBus) : nullptr;
  }

  MVK_device* itemDevice(std::uint32_t item) const override {
    static constexpr MVK_device* kDevices[] = {&_mvk_scm_i2cm0, &_mvk_scm_i2cm0, &_mvk_scm_i2cm0, &_mvk_scm_i2cm1,
                                               nullptr,         &_mvk_scm_i2cm1, &_mvk_pmgr};
    return item < std::size(kDevices) ? kDevices[item] : nullptr;
  }

  QuarnSMBDevice* itemSequencerDevice(std::uint32_t item) override {
    if (item == kAmplifier) return amplifiers_[0].device();
    return item == kSecondAmplifier ? amplifiers_[1].device() : nullptr;
  }

 private:
  Amplifier amplifiers_[2]{{sequencerController(&_mvk_scm_i2cm1), 0x42, 6},
                           {sequencerController(&_mvk_scm_i2cm1), 0x40, 7}};
};

}  // namespace

TargetConfig* TargetConfig::shared() {
  static XWQTargetConfig config;
  return &config;
}
