#pragma once

#include <cstdint>

#include "sensfirm/Vnx/service/Vnx_status.h"

// Before the services start: pads and pins of the board, then what services need to have running.
void Vnx_platform_setup();
void Vnx_platform_start_services();

// The host's processor, for boards that wake it by themselves. This one doesn't.
VnxStatus Vnx_ap_force_wake(bool wake);
void Vnx_ap_power_hook(std::uint32_t hostState);
