/*
 * Creates managers if the current world admits it, and lists those of its modules that fit the
 * descriptions.
 */
#include "standins/hostrt/tavrosk/TvkHIDManager.h"

#include <algorithm>

#include "standins/hostrt/World.h"

using hostrt::Value;
using hostrt::World;

std::shared_ptr<TvkHIDManager> TvkHIDManager::create() {
  return World::current().admit("hid create", nullptr) ? std::make_shared<TvkHIDManager>() : nullptr;
}

void TvkHIDManager::enumerateDevicesMatching(const Value& descriptions) {
  // Each call replaces the former list.
  devices_.clear();
  for (const auto& device : World::current().modules) {
    const auto matches = [&](const Value& description) { return device->matches(description); };
    // A device that fits several descriptions is added once; without descriptions none is.
    if (std::any_of(descriptions.items().begin(), descriptions.items().end(), matches)) devices_.push_back(device);
  }
}
