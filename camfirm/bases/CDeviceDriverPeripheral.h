#pragma once

#include <cstdint>

#include "camfirm/bases/CDeviceDriver.h"

class CSMBusController;

// The system GPIOs that switch a module's supply rails. Which rail is which is known to the module's driver.
struct sPowerRailInfo {
  static constexpr std::uint16_t kNone = 0xFFFF;

  std::uint16_t gpio[10] = {kNone, kNone, kNone, kNone, kNone, kNone, kNone, kNone, kNone, kNone};
};
static_assert(sizeof(sPowerRailInfo) == 20);

// The driver of a part that is reached through a bus controller.
class CDeviceDriverPeripheral : public CDeviceDriver {
 public:
  CDeviceDriverPeripheral(const char* name, CObject* parent, std::uint64_t registerBase,
                          CSMBusController* bus = nullptr)
      : CDeviceDriver(name, parent, registerBase), bus_(bus), defaultBus_(bus) {}
  CDeviceDriverPeripheral(const char* name, CObject* parent, sDeviceId id, CSMBusController* bus = nullptr)
      : CDeviceDriver(name, parent, id), bus_(bus), defaultBus_(bus) {}

  // A part that is switched to the dummy controller stops touching its hardware until it is restored.
  virtual void BusControllerSet(CSMBusController* controller) { bus_ = controller; }
  virtual void BusControllerRestore() { bus_ = defaultBus_; }
  CSMBusController* BusControllerGet() const { return bus_; }

  virtual void PeripheralHook() {}
  virtual void PowerRailUpdate(const sPowerRailInfo*) {}
  virtual void PowerOn() {}
  virtual void PowerOff() {}

 protected:
  CSMBusController* bus_;
  CSMBusController* defaultBus_;
};
