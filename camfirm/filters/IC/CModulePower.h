#pragma once

#include <cstdint>
#include <initializer_list>

#include "camfirm/drivers/POWER/CPowerSupply.h"

// Switches supply rails of a camera module on for as long as it lives, and off again in the reverse order.
// Without a power supply it does nothing.
class CModulePower {
 public:
  // Returns true if there is a supply and it has the rail switched off.
  static bool IsOff(std::uint64_t channel, ePowerRail rail) {
    return CPowerSupply::instance && !CPowerSupply::instance->IsPowerOn(channel, rail);
  }

  // Takes one or two rails. They are left alone unless they are `needed`.
  CModulePower(std::uint64_t channel, bool needed, std::initializer_list<ePowerRail> rails) : channel_(channel) {
    if (!needed || !CPowerSupply::instance) return;
    for (ePowerRail rail : rails) CPowerSupply::instance->TurnOnPower(channel_, rails_[count_++] = rail);
  }
  CModulePower(const CModulePower&) = delete;
  CModulePower& operator=(const CModulePower&) = delete;
  ~CModulePower() {
    while (count_ != 0) CPowerSupply::instance->TurnOffPower(channel_, rails_[--count_]);
  }

  // Powers the sensor and the emitter unless the whole module is on.
  static CModulePower ForEmitter(std::uint64_t channel) {
    return {channel, IsOff(channel, RAIL_ALL), {RAIL_SENSOR, RAIL_STROBE}};
  }

  bool SwitchedOn() const { return count_ != 0; }

 private:
  std::uint64_t channel_;
  ePowerRail rails_[2] = {};
  std::size_t count_ = 0;
};
