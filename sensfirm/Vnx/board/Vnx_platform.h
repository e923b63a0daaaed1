#pragma once

#include <cstdint>

// Pads, pins and buses of the board, and what of the services has to do with them. Comes before the services start.
void Vnx_platform_setup();

// Keeps the host's processor awake. Boards that wake it by themselves do it with this.
void Vnx_ap_power_hook(std::uint32_t hostState);
