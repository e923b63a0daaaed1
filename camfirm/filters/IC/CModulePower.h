#pragma once

#include <cstdint>
#include <initializer_list>

#include "camfirm/drivers/POWER/CPowerSupply.h"

// Switches supply rails of a camera module on for as long as it lives, and off again in the reverse order. Rails that
// are on stay as they are. Without a power supply it does nothing.
class CModulePower {
 public:
  // Takes one or two rails.
  CModulePower(std::uint64_t channel, std::initializer_list<ePowerRail> rails) : channel_(channel) {
    for (ePowerRail rail : rails) {
      if (rail != RAIL_ALL || IsOff(channel_, RAIL_STROBE)) {
        TurnOn(rail);
      } else {  // A torch may burn although the camera is off.
        for (ePowerRail part : {RAIL_SENSOR, RAIL_SENSOR_AUX, RAIL_FOCUS}) TurnOn(part);
      }
    }
  }
  CModulePower(const CModulePower&) = delete;
  CModulePower& operator=(const CModulePower&) = delete;
  ~CModulePower() {
    while (count_ != 0) CPowerSupply::instance->TurnOffPower(channel_, rails_[--count_]);
  }

  bool SwitchedOn() const { return count_ != 0; }

  // The rail that all modules share may be off while this one is in use.
  static bool IsOff(std::uint64_t channel, ePowerRail rail) {
    const CPowerSupply* supply = CPowerSupply::instance;
    return supply && !supply->IsPowerOn(channel, rail == RAIL_ALL ? RAIL_SENSOR : rail);
  }

 private:
  void TurnOn(ePowerRail rail) {
    if (!IsOff(channel_, rail)) return;
    CPowerSupply::instance->TurnOnPower(channel_, rail);
    rails_[count_++] = rail;
  }

  std::uint64_t channel_;
  ePowerRail rails_[4] = {};
  std::size_t count_ = 0;
};
