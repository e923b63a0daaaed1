#pragma once

#include <memory>
#include <vector>

#include "standins/hostrt/Value.h"
#include "standins/hostrt/tavrosk/TvkQuarnHIDDeviceInterface.h"

// Finds HID devices.
class TvkHIDManager {
 public:
  using Devices = std::vector<std::shared_ptr<TvkQuarnHIDDeviceInterface>>;

  static std::shared_ptr<TvkHIDManager> create();  // null if the host has none

  void enumerateDevicesMatching(const hostrt::Value& descriptions);  // any of them
  const Devices& devices() const { return devices_; }

 private:
  Devices devices_;
};
