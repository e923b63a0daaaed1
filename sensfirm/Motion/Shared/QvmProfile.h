#pragma once

#include <cstdint>

#include "sensfirm/Vnx/profile/Vnx_profile_event.h"

// Records an event for the motion library's profiler, with the current time.
template <typename... Values>
void QvmProfile(std::uint32_t code, Values... values) {
  Vnx_profile_event(VNX_PROFILE_LEVEL, code, 0, {static_cast<std::uint32_t>(values)...});
}
