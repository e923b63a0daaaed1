#pragma once

#include <cstdint>

#include "standins/hostrt/Value.h"

// The display's frame buffer, and its service in the device registry.

bool PexoranGetMainDisplay(std::uint32_t* display);
std::uint32_t PexoranGetServiceObject(std::uint32_t display);  // 0: none

hostrt::Value registryProperty(std::uint32_t service, const char* name);
